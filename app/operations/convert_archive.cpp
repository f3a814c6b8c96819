/*
 * Turns an archive into one of another format by extracting it to a stage folder and packing the
 * extracted files anew. The questions come in two rounds: what the list, the type and the
 * archive's comment reveal is asked before extraction, and what only the files on disk show is
 * asked after it. A tar that only changes its packing takes a shorter way, in which its entries
 * are never unpacked. One ArcOperation passes through all steps and carries the password, choices,
 * result and comment from one command to the next, so their order matters. `place` is called last,
 * once everything before it has succeeded.
 */
#include "app/operations/convert_archive.h"

#include <algorithm>
#include <climits>
#include <filesystem>

#include "app/archiver/may_change.h"
#include "app/archiver/tab.h"
#include "app/core/file_dialogs.h"
#include "app/core/stage_folder.h"
#include "app/operations/secret_entries.h"
#include "app/operations/store_files.h"
#include "app/operations/store_secret_files.h"
#include "app/views/entry_names.h"
#include "common/files/disk_names.h"
#include "common/files/passing_comment.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"

namespace fs = std::filesystem;

namespace {

// Looks at every level of the tree, so a folder that holds nothing but an empty folder is found
// through its child.
bool hasEmptyFolder(const ArcEntryMap& entries) {
    for (uint32_t entry = 0; entry < entries.size(); ++entry) {
        if (entries.isFolder(entry) && entries.children(entry).empty()) return true;
    }
    return false;
}

// NAME_MAX counts bytes, not characters. Where it is 255, a UTF-8 name of 85 kana at three bytes
// each still fits, and one of 86 has 258 bytes and does not.
bool hasNameTooLongForDisks(const ArcEntryMap& entries) {
    for (uint32_t entry = 0; entry < entries.size(); ++entry) {
        if (entries.name(entry).size() > NAME_MAX) return true;
    }
    return false;
}

// Decides both what the user is asked and whether the new archive gets `encryptNames`, so the two
// cannot disagree.
bool canHideNames(ArchiveTypeCode type) {
    return type == ArchiveTypeCode::SevenZip || type == ArchiveTypeCode::Rar;
}

// Anything but OK counts as a refusal, also when the box is just closed.
bool acceptsLoss(const QString& question, QWidget* owner) {
    return AppMessageBox(question, Box::OkCancel | Box::Warning | Box::SecondDefault, owner) == Button::Ok;
}

// Asks about what an archive of that type cannot hold.
bool acceptsLosses(const TabData& tab, ArchiveTypeCode type, bool isEncrypted, bool hidesNames, QWidget* owner) {
    if (isEncrypted && !AcceptsLostSecrecy(type, hidesNames, owner)) return false;
    return type != ArchiveTypeCode::Cab || !hasEmptyFolder(*tab.entries) ||
           acceptsLoss("この形式では空のフォルダを保存できません。空のフォルダを除いて保存しますか？", owner);
}

// `what` is the switch that tells the archiver how much to unpack. Any result but ArcDone ends the
// conversion, so that no incomplete archive is placed. After a cancel no box appears, since the
// user knows of it.
bool extractAll(const TabData& tab, const fs::path& folder, const char* what, ArcOperation& operation, QWidget* owner) {
    ArcChoices choices;
    choices.overwrite = Overwrite::Rename;  // so that of several entries with one name all arrive
    choices.faithful = true;
    ArcCommand command = GetArc().MakeCommand(OperationKind::ExtractAll, tab, choices);
    command.outputFolder = folder;
    command.switches.push_back(what);
    if (GetArc().Command(command, operation).code == ArcDone) return true;
    if (!operation.cancel) AppMessageBox("解凍できない項目があるため、保存していません。", Box::Warning, owner);
    return false;
}

// For a tar alone; that of a plain one is Tar.
TarArchiveKind packingOf(TarArchiveKind tar) {
    using enum CompressFormat;
    // Finds the format whose kind without the flag is the wanted one and gives the same format's
    // kind with the flag set. A plain Tar matches none of the five and falls through to the end.
    for (const CompressFormat format : {TarGz, TarBz2, TarLzma, TarXz, TarZst}) {
        if (tarKind(format, false) == tar) return tarKind(format, true);
    }
    return TarArchiveKind::Tar;
}

// Pieces of one are none.
bool staysTar(const ArcFile& file, const ArcFile& made) {
    // Equal kinds give false, and so do the pieces of a split archive. Both then take the long way
    // through extracted entries.
    const auto isTar = [](const ArcFile& one) {
        return one.type == ArchiveTypeCode::Tar && !isSingleStream(one.tarKind);
    };
    return isTar(file) && isTar(made) && file.tarKind != made.tarKind && !IsSplitArchive(file);
}

// No disk keeps all that a tar archive knows of its entries, as their owners, devices and pipes. So the tar itself is
// only packed in another way.
bool repackTar(const TabData& tab, ArcFile& made, const fs::path& folder, ArcOperation& operation, QWidget* owner) {
    // A plain tar is packed straight from the user's own file, which is only read. One that is
    // packed is first unpacked into `folder`, which the caller has just created empty.
    std::string tar = tab.path;
    if (tab.tarKind != TarArchiveKind::Tar) {
        if (!extractAll(tab, folder, "--unpacked", operation, owner)) return false;
        std::error_code ignored;
        tar = fs::directory_iterator(folder, ignored)->path();
    }
    made.tarKind = packingOf(made.tarKind);
    operation.choices = {.filter = {0, 0}};
    if (made.tarKind != TarArchiveKind::Tar) return StoreFiles(made, {tar}, {}, operation).done();
    // Nothing is left to pack, so the caller is pointed to the unpacked tar. It is never the
    // user's own file: staysTar wants two different kinds, so a plain target means that the source
    // was packed and extractAll has run.
    made.path = tar;
    return true;
}

// A format without links gets what they lead to. Those that lead nowhere, out of the archive or to a folder around them
// are left out; gives their names.
std::vector<std::string> leaveOutStrayLinks(const fs::path& files) {
    std::error_code reason;
    const std::string root = fs::canonical(files, reason) / "";
    std::vector<fs::path> strays;
    for (fs::recursive_directory_iterator at(files, reason), end; !reason && at != end; at.increment(reason)) {
        std::error_code trouble;
        if (!at->is_symlink(trouble)) continue;
        // The empty last part adds a slash, so that only whole names match: "/a/b/" is no
        // beginning of "/a/bc/". For a link that leads nowhere `target` stays empty and fails the
        // test against `root`, even though the next call resets `trouble`. A link in d/e that
        // leads to d is caught by the last test, because "…/d/e/" starts with "…/d/"; following it
        // would never end.
        const std::string target = fs::canonical(at->path(), trouble) / "";
        const std::string place = fs::canonical(at->path().parent_path(), trouble) / "";
        if (trouble || !target.starts_with(root) || place.starts_with(target)) strays.push_back(at->path());
    }
    std::vector<std::string> names;
    for (const fs::path& link : strays) {
        // Links are removed only after the walk, so that the iterator does not lose its footing.
        // Removing one changes the time of its folder, which is put back because the files are
        // stored faithfully. A link that could not be removed is not named.
        const fs::file_time_type time = fs::last_write_time(link.parent_path(), reason);
        if (reason || !fs::remove(link, reason)) continue;
        names.push_back(link.lexically_relative(files));
        fs::last_write_time(link.parent_path(), time, reason);
    }
    return names;
}

// That of the archive itself. In LZH archives only the entries have some, and take them along.
std::string commentOf(const TabData& tab, ArcOperation& operation) {
    constexpr ArchiveTypeCode withComment[] = {ArchiveTypeCode::Zip, ArchiveTypeCode::Rar, ArchiveTypeCode::Arj};
    if (!std::ranges::count(withComment, tab.type)) return {};
    // Reads into a copy and a list of its own, so the tab keeps what it shows. The comment arrives
    // in `operation`.
    ArcFile old = tab;
    std::shared_ptr<ArcEntryMap> entries;
    GetArc().ReadArchiveList(old, operation, entries);
    return operation.comment;
}

// Of the formats that are made here only ZIP has room for one, and RAR's may be longer than that.
bool canHoldComment(ArchiveTypeCode type, const std::string& comment) {
    // ZIP stores the comment's length in 16 bits: 65535 bytes still fit, 65536 count as a loss.
    return comment.empty() || (type == ArchiveTypeCode::Zip && comment.size() <= UINT16_MAX);
}

// `room` is in bytes. With 0, any comment at all is too long.
bool haveCommentsOver(size_t room, const fs::path& files) {
    std::error_code reason;
    for (fs::recursive_directory_iterator at(files, reason), end; !reason && at != end; at.increment(reason)) {
        if (PassingComment(at->path()).size() > room) return true;
    }
    return false;
}

// Both lists run in parallel, one pair for each entry at the top level. A name that gives no
// usable path still gets a place, the folder itself, so that the later pairs do not shift.
std::unordered_set<std::string> readableIn(const ArcEntryMap& entries, const fs::path& files) {
    std::vector<ArcName> names;
    std::vector<std::string> places;
    const DiskRules rules = DiskRulesOf(files);
    for (const uint32_t entry : entries.children(ArcEntryMap::None)) {
        names.push_back(entries.nameOf(entry));
        places.push_back(files / SanitizeExtractPath(names.back().path, rules).value_or(""));
    }
    return ReadableFiles(entries, names, places);
}

// True also when there is nothing to add or the format cannot hold it, which the user has accepted
// by then. False means that the command failed.
bool addComment(const std::string& comment, const ArcFile& made, ArcOperation& operation) {
    if (comment.empty() || !canHoldComment(made.type, comment)) return true;
    ArcCommand command = GetArc().MakeCommand(OperationKind::Comment, made);
    command.targets = {comment};
    return GetArc().Command(command, operation).code == ArcDone;
}

}  // namespace

bool AcceptsLostSecrecy(ArchiveTypeCode type, bool hidNames, QWidget* owner, bool showsNames) {
    if (!canEncrypt(type)) return acceptsLoss("この形式では暗号化できません。暗号化せずに保存しますか？", owner);
    // No question if the names were visible before or stay hidden. With hidden names, a 7z that
    // shows its own asks with the first text below, and a type that cannot hide names with the
    // second.
    if (!hidNames || (canHideNames(type) && !showsNames)) return true;
    return acceptsLoss(canHideNames(type)
                           ? "追加先の書庫はファイル名を暗号化していません。ファイル名が見える状態で保存しますか？"
                           : "この形式ではファイル名を暗号化できません。ファイル名が見える状態で保存しますか？",
                       owner);
}

void TellOfCommonPassword(ArcOperation& operation, QWidget* owner) {
    AppMessageBox(
        "項目ごとに異なるパスワードが使われています。\n\n"
        "新しい保存先では、暗号化された項目はすべて同じ新しいパスワードになります。",
        Box::Information, owner);
    operation.password.reset();
}

bool ConvertArchive(const TabData& tab, int format, const std::string& name, const PlaceArchive& place,
                    ArcOperation& operation, QWidget* owner) {
    // The low 16 bits are the type, so 0x10005 would give type 5. For a tar, TarKindOf gets the
    // whole value, since the type alone does not tell the packing.
    ArcFile made{.type = static_cast<ArchiveTypeCode>(format & 0xFFFF)};
    if (made.type == ArchiveTypeCode::Tar) made.tarKind = TarKindOf(format);
    const bool isEncrypted = SelectionEncryption(*tab.entries, {}) != EncryptState::None;
    constexpr int namesToo = 2;
    const bool hidesNames = isEncrypted && RunOnWorker([&] { return GetArc().IsEncrypted(tab); }) == namesToo;
    if (!acceptsLosses(tab, made.type, isEncrypted, hidesNames, owner)) return false;
    // Comes after the first questions, so that nobody types a password for a conversion he then
    // declines.
    if (isEncrypted && QueryArcPassword(tab, operation).cancelled) return false;
    const std::string comment = commentOf(tab, operation);
    const bool losesComment = !canHoldComment(made.type, comment);
    if (losesComment &&
        !acceptsLoss("この形式では書庫のコメントを保存できません。コメントを除いて保存しますか？", owner))
        return false;
    // All entries pass through the disk, unless only the packing of a tar changes.
    if (!staysTar(tab, made) && hasNameTooLongForDisks(*tab.entries) &&
        !acceptsLoss("形式を変えると、長すぎる名前は短くなります。短い名前で保存しますか？", owner))
        return false;

    const StageFolder workshop("convert");
    std::error_code trouble = workshop.reason;
    // The entries get a folder of their own beside the new archive. Otherwise an entry with the
    // archive's name could collide with it.
    const fs::path files = workshop.path / "files";
    if (!trouble) fs::create_directory(files, trouble);
    if (trouble) {
        ShowSystemErrorBox(trouble, Tr(Str::CannotCreateFolder), owner);
        return false;
    }
    made.path = workshop.path / name;
    if (staysTar(tab, made)) return repackTar(tab, made, files, operation, owner) && place(made.path);
    if (!extractAll(tab, files, "--all", operation, owner)) return false;  // also what no list shows
    // Those of single entries are only known now. Who has agreed to lose the archive's own is not asked again.
    constexpr size_t longestInLzh = 2047;  // bytes
    // In LZH a comment of 2047 bytes passes and one of 2048 raises the question. ZIP is left out
    // of the check below.
    const size_t room = made.type == ArchiveTypeCode::Lzh ? longestInLzh : 0;
    if (!losesComment && made.type != ArchiveTypeCode::Zip &&
        RunOnWorker([&] { return haveCommentsOver(room, files); }) &&
        !acceptsLoss("この形式では項目のコメントを保存できません。コメントを除いて保存しますか？", owner))
        return false;
    // Must come after the extraction, which still needs the old passwords and finds out that there
    // are several, and before the storing, which needs the new one.
    if (operation.result.severalPasswords && canEncrypt(made.type)) TellOfCommonPassword(operation, owner);
    const bool holdsLinks = made.type != ArchiveTypeCode::Lzh && made.type != ArchiveTypeCode::Cab;
    // Has to happen before `items` is gathered, or a removed link at the top level would still be
    // handed to the archiver.
    const std::vector<std::string> left =
        holdsLinks ? std::vector<std::string>() : RunOnWorker([&] { return leaveOutStrayLinks(files); });
    std::vector<std::string> items;
    for (const fs::directory_entry& item : fs::directory_iterator(files, trouble)) items.push_back(item.path());
    // Replaces all choices of the extraction, so the encryption has to be set after this line.
    operation.choices = {.faithful = true, .filter = {0, 0}};
    if (isEncrypted) operation.choices.encrypt = canEncrypt(made.type);
    if (hidesNames) operation.choices.encryptNames = canHideNames(made.type);
    const std::unordered_set<std::string> readable = isEncrypted && canEncrypt(made.type) && !IsInSecret(tab)
                                                         ? RunOnWorker([&] { return readableIn(*tab.entries, files); })
                                                         : std::unordered_set<std::string>();
    // The comment is a command on the finished archive and therefore runs only when storing has
    // succeeded.
    if (!StoreSecretFiles(made, items, readable, {}, operation).done() || !addComment(comment, made, operation))
        return false;
    if (!place(made.path)) return false;
    // Said only after `place` has succeeded, because the text speaks of a saved archive.
    QString text = "この形式では次のリンクを保存できないため、除いて保存しました。\n";
    for (const std::string& link : left) text += "\n" + ToQString(link);
    if (!left.empty()) AppMessageBox(text, Box::Information, owner);
    return true;
}
