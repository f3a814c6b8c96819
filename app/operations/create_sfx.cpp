/*
 * Builds self-extracting programs along two paths that meet in MakeSfx. CreateSfxOfArchive starts
 * from the archive in the current tab: it checks that the archive can become one, writes edited
 * items back, asks for a name and then builds. PackAsSfx starts from a pack command: it lets the
 * engine pack into a nearby folder, lists the result and builds the program from that. Both begin
 * with a kind from ChosenSfxKind. The ending of the program's name can still switch that kind to
 * the other system, which SettleSfxModule stores in the choices.
 */
#include "app/operations/create_sfx.h"

#include <sys/stat.h>

#include <QApplication>
#include <algorithm>
#include <memory>
#include <optional>

#include "app/archiver/switches.h"
#include "app/core/desktop.h"
#include "app/core/file_dialogs.h"
#include "app/document/document.h"
#include "app/document/extract_place.h"
#include "app/document/running.h"
#include "app/document/work_archives.h"
#include "app/operations/archive_time.h"
#include "app/operations/write_back.h"
#include "app/security/arc_passwords.h"
#include "app/tools/sfx/make_sfx.h"
#include "common/files/fresh_stamp.h"
#include "common/files/nearby_folder.h"
#include "common/files/times.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"
#include "common/text/names.h"

namespace fs = std::filesystem;

namespace {

constexpr const char* noModuleText = "自己解凍モジュールが見つかりません。";

// The user's answer to the file dialog, complete only when a module exists for the name.
struct Wish {
    std::string path;
    SfxKind kind;
    FileStamp replaced;  // the file there that the user gives up
};

// Nothing when the user has been told that there is none for the system that the name promises.
std::optional<SfxKind> kindForName(QWidget* owner, const SfxKind& chosen, const fs::path& program) {
    const std::optional<SfxKind> kind = SfxKindForName(chosen, program.filename().string());
    if (!kind) {
        const QString text =
            "%2 用の自己解凍モジュールがないため、'%1' は作成できません。\n\n"
            "名前の最後を %3 にすると、%4 用の自己解凍書庫を作成します。";
        const QString own = chosen.forWindows ? "Windows" : "Linux", other = chosen.forWindows ? "Linux" : "Windows";
        AppMessageBox(text.arg(ToQString(program.filename()), other, QString(chosen.ending()), own), Box::Warning,
                      owner);
    }
    return kind;
}

std::optional<Wish> askNameAndKind(QWidget* owner, const TabData& tab, const SfxKind& usual) {
    const std::vector<SfxKind> kinds = SfxKinds(tab.type);
    const bool isInside = IsWorkCopy(tab.path);
    FileRequest request{.owner = owner, .title = Tr(Str::CreateSelfExtractorPromptAndTip).section('\n', 0, 0)};
    request.mode = FileRequest::Save;
    // A work copy lies in a folder of the application's own, so for an archive inside another one
    // the dialog starts where extraction would go, and the name is a neutral one.
    request.start = NearestFolder(isInside ? DefaultExtractFolder(tab) : fs::path(tab.path).parent_path().string());
    request.name = (isInside ? "NEWSFX" : fs::path(tab.path).stem().string()) + usual.ending();
    for (const SfxKind& kind : kinds) {
        // The size before the push is the index this kind is about to get: if the usual kind is
        // the second in the list, choice becomes 1.
        if (kind.number == usual.number) request.choice = static_cast<int>(request.choices.size());
        // ending() is a C string, so + 1 skips its first character and appends nothing.
        request.choices.push_back({kind.name, kind.ending() + 1});
    }
    // One for the other system may be typed, too.
    request.hasEnding = [](const std::string& name) { return MatchAnyPattern(name, "*.exe;*.run"); };
    const std::vector<std::string> chosen = ShowFileDialog(request);
    if (chosen.empty()) return std::nullopt;
    // Taken before any further message box and before the build, so that it describes the file the
    // user agreed to replace and not one that arrives later.
    const FileStamp replaced = FreshFileStamp(chosen.front());
    // The choices were filled in the order of kinds, so one index serves both lists. The typed
    // name has the last word and may turn the chosen kind into its counterpart.
    const auto kind = kindForName(owner, kinds[static_cast<size_t>(request.choice)], chosen.front());
    return kind ? std::optional(Wish{chosen.front(), *kind, replaced}) : std::nullopt;
}

// The modules of 7z make an empty file of a link, so the user may rather pack the files themselves as a self-extractor.
bool acceptsEmptyLinks(const TabData& tab, QWidget* owner) {
    const ArcEntryMap& entries = *tab.entries;
    uint32_t link = 0;
    while (link < entries.size() && !S_ISLNK(entries[link].mode)) ++link;
    // The search stops at the first link, or at entries.size() when there is none. Other formats
    // pass without a question.
    if (tab.type != ArchiveTypeCode::SevenZip || link == entries.size()) return true;
    const std::string text =
        "'" + entries.path(link) +
        "'\n\nこの書庫にはリンクがあります。7z の自己解凍書庫から取り出すと、リンクは空のファイルに"
        "なります。元のファイルから自己解凍書庫を作成すると、リンク先の内容が入ります。\n\n"
        "このまま続けますか？";
    return AppMessageBox(ToQString(text), Box::OkCancel | Box::Warning | Box::SecondDefault, owner) == Button::Ok;
}

void takeNewestTime(const std::string& program, const ArcEntryMap& entries) {
    std::error_code ignored;  // the program is whole without it
    SetFileTimes(program, NewestEntryTime(entries), NoTime, ignored);
}

// Nothing when the shown archive cannot become one, as the user has been told, or when he does not want it.
std::optional<SfxKind> usualKind(CKAVORODoc& document, QWidget* owner) {
    // This operation ends with the function, before CreateSfxOfArchive writes items back and
    // starts an operation of its own.
    RunningOperation running(document, OperationKind::Other);
    if (!running || !running.awaitDisk()) return std::nullopt;
    const TabData& tab = *running.tab;
    const std::optional<SfxKind> usual = ChosenSfxKind(tab.type);
    if (!usual) AppMessageBox(noModuleText, Box::Warning, owner);
    // The order keeps the user from being asked in vain: without a module neither check runs, and
    // the question about links comes only for an archive that passed the first check.
    const bool canBecomeOne = usual && CanBecomeSfx(owner, tab, *tab.entries) && acceptsEmptyLinks(tab, owner);
    return canBecomeOne ? usual : std::nullopt;
}

}  // namespace

void CreateSfxOfArchive(CKAVORODoc& document, QWidget* owner) {
    TabData& tab = document.current();
    // Dialogs and the writing back run while tab is only a reference. This share keeps the object
    // alive until the end, even if the document lets go of it meanwhile.
    const std::shared_ptr<TabData> stays = tab.shared_from_this();
    const std::optional<SfxKind> usual = usualKind(document, owner);
    // What was edited belongs into the program, too, also in archives inside this one.
    if (!usual || !WriteBackOpenedItems(document, tab, WriteBackWhen::GivingAway)) return;
    RunningOperation running(document, OperationKind::Other);
    if (!running) return;
    // The operation is tied to the tab that was checked above, whichever one is current by now.
    running.tab = &tab;
    if (const std::optional<Wish> wish = askNameAndKind(owner, tab, *usual)) {
        std::error_code trouble;
        // Read after the writing back, so that the type and layout belong to the file as it is
        // now.
        const ArcFile archive = GetArc().GetArcType(tab.path, trouble);
        // Holds the listing that the program is built from, also if the tab gets another one
        // before its times are needed below.
        const std::shared_ptr<ArcEntryMap> entries = tab.entries;
        ShowSystemErrorBox(trouble, ToQString(tab.path), owner);
        const int code =
            trouble ? ArcFailed : MakeSfx(owner, archive, *entries, wish->kind, wish->path, wish->replaced, running);
        // With ArcSomeFailed there is a program too, so it gets the same aftercare as a complete
        // one.
        if (code == ArcDone || code == ArcSomeFailed) {
            if (HasOption(GetProfileString({"Option", "UserCompressOption"}), "-t1"))
                takeNewestTime(wish->path, *entries);
            RememberSfxKind(wish->kind);
            // A tab may be showing the file that was just replaced. It is refreshed after the time
            // has been set, so that it picks up the final state of the file.
            if (TabData* replaced = document.findTab(wish->path)) document.RefreshAfterChange(*replaced, running);
            if (GetProfileInt({"Option", "Exploler"})) OpenFolderWindow(wish->path);
        }
    }
    running.log.clear();  // the engine's lines about offsets are no result for the user
    running.finish();
}

// For 7z the module decides: an installer or a Windows module goes to the builder, while a plain
// Linux one, or none at all, gives false.
bool IsBuiltAsSfx(const ArcChoices& choices) {
    using enum CompressFormat;
    if (choices.format != SevenZipSfx)
        return choices.format == LzhSfx || choices.format == ZipSfx || choices.format == CabSfx;
    const std::optional<SfxKind> kind = ChosenSfxKind(ArchiveTypeCode::SevenZip, choices.sfxModule);
    return kind && (kind->isInstaller || kind->forWindows);
}

bool SettleSfxModule(const std::string& program, ArcChoices& choices) {
    if (!choices.format || !IsSfxFormat(*choices.format)) return true;
    const std::optional<SfxKind> chosen = ChosenSfxKind(archiveType(*choices.format), choices.sfxModule);
    if (!chosen) return true;  // those who make it tell what is missing
    const std::optional<SfxKind> kind =
        kindForName(HasDisplay() ? QApplication::activeWindow() : nullptr, *chosen, program);
    // Written only when the name asks for another module, so a choice that already fits stays as
    // it was. PackAsSfx later reads the module from the choices.
    if (kind && kind->module != chosen->module) choices.sfxModule = kind->moduleName();
    return kind.has_value();
}

ArcResult PackAsSfx(ArcCommand command, ArcOperation& operation) {
    QWidget* const owner = HasDisplay() ? QApplication::activeWindow() : nullptr;
    // Kept because command.archive is pointed at the private copy below.
    const std::string output = command.archive;
    const std::optional<SfxKind> kind = ChosenSfxKind(command.type, operation.choices.sfxModule);
    if (!kind) {
        AppMessageBox(noModuleText, Box::Warning, owner);
        return {.code = ArcFailed};
    }
    // Before the packing, which may take long.
    const auto isOtherMethod = [](const std::string& word) {
        // "-mm=Deflate64" passes by its prefix, while "-mm=BZip2" is caught.
        return word.starts_with("-mm=") && !word.starts_with("-mm=Deflate") && word != "-mm=Copy";
    };
    // Only Zip is checked, and "-mx=0" lets any method word through, because nothing is compressed
    // at that level.
    if (command.type == ArchiveTypeCode::Zip && std::ranges::any_of(command.switches, isOtherMethod) &&
        std::ranges::count(command.switches, "-mx=0") == 0) {
        AppMessageBox(Str::SelfExtractorMethodNotSupported, Box::Warning, owner);
        return {.code = ArcFailed};
    }
    std::error_code trouble;
    const NearbyFolder nearby(output + ".archive", trouble);
    ShowSystemErrorBox(trouble, ToQString(output), owner);
    if (trouble) return {.code = ArcFailed};
    // Only the folder changes: for an output "/x/a.exe" the engine packs to "a.exe" inside the
    // nearby folder, and nothing is at the output path until MakeSfx runs.
    command.archive = nearby.path / fs::path(output).filename();
    for (std::string& word : command.switches) {
        if (word.starts_with("-sfx=")) word = "-sfx";  // the module comes in front later
    }
    ArcResult result = GetArc().Command(command, operation);
    if (result.code != ArcDone && result.code != ArcSomeFailed) return result;

    // Listing and building use the same operation, so the log of the packing is saved first and
    // put back at the end.
    const std::string log = operation.log;
    ArcFile archive{.path = command.archive};
    std::shared_ptr<ArcEntryMap> entries;
    int code = GetArc().ReadArchiveList(archive, operation, entries);
    // What another run or program has put there since it was looked stays.
    if (code == ArcDone) code = MakeSfx(owner, archive, *entries, *kind, output, {}, operation);
    if (code == ArcDone && std::ranges::count(command.switches, "-stl")) takeNewestTime(output, *entries);
    if (operation.password) ArcPasswords().ForgetArcPassword(archive.path);  // the program has its own record
    // A failed build overrides the packing's code, but a good one does not hide it: packing with
    // ArcSomeFailed and then building with ArcDone still returns ArcSomeFailed.
    if (code != ArcDone) result.code = code;
    if (code == ArcCancelled) operation.cancel = true;
    operation.log = code == ArcDone ? log : "";
    // The counts reported are those of the packing, not what listing and building left in the
    // operation.
    operation.result = {.code = result.code, .failures = result.failures, .files = result.files, .bytes = result.bytes};
    return result;
}
