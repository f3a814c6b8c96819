#include "app/operations/open_entry.h"

#include <QMimeDatabase>
#include <algorithm>
#include <filesystem>
#include <fstream>
#include <unordered_set>

#include "app/archiver/arc.h"
#include "app/dialogs/program_chooser.h"
#include "app/document/document.h"
#include "app/document/running.h"
#include "app/operations/run_guard.h"
#include "app/operations/work_copies.h"
#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/files/laid_folder.h"
#include "common/look/message_box.h"
#include "common/process/process.h"
#include "common/settings/profile.h"
#include "common/text/path_words.h"

namespace {

namespace fs = std::filesystem;

// By name and, where that says nothing, by the file's beginning.
std::string typeOf(const std::string& file) {
    std::string start(4096, '\0');
    std::ifstream stream(file, std::ios::binary);
    stream.read(start.data(), static_cast<std::streamsize>(start.size()));
    start.resize(static_cast<size_t>(stream.gcount()));
    const QString name = ToQString(fs::path(file).filename());
    return QMimeDatabase().mimeTypeForFileNameAndData(name, QByteArray::fromStdString(start)).name().toStdString();
}

// The desktop's own program. Where an ending has several types, as .stl has once a slicer has brought one along, the
// programs may be known for another one of them. But a file whose contents tell its type is of no other: a translation
// (.mo) is no text.
std::optional<AssociatedProgram> programFor(const std::string& file, const std::string& itsType,
                                            const std::vector<AssociatedProgram>& ofItsType) {
    if (!ofItsType.empty()) return ofItsType.front();
    const QMimeDatabase types;
    if (types.mimeTypeForFile(ToQString(file), QMimeDatabase::MatchContent).name().toStdString() == itsType)
        return std::nullopt;
    for (const QMimeType& type : types.mimeTypesForFileName(ToQString(fs::path(file).filename()))) {
        const std::vector<AssociatedProgram> programs = FindAssociatedProgram(type.name().toStdString());
        if (!programs.empty()) return programs.front();
    }
    return std::nullopt;
}

// From now on other programs may save the files, or what lies in the folders, at any time.
void noteLent(const std::vector<std::string>& paths) {
    for (const std::string& path : paths) LaidFolder::around(path).lend();
}

void start(QWidget* owner, const std::string& file) {
    std::error_code trouble;
    // What a link leads to is not ours to change.
    if (!fs::is_symlink(file, trouble)) fs::permissions(file, fs::perms::owner_exec, fs::perm_options::add, trouble);
    if (!trouble && StartProgram({file}, fs::path(file).parent_path(), trouble)) return;
    ShowSystemErrorBox(trouble, ToQString(file), owner);
}

// Programs in the machine's own code and scripts have nobody who opens them.
bool isStartedDirectly(const std::string& file, const std::string& type) {
    return RunsByItself(file) && type != "application/x-desktop" && type != "application/x-java-archive" &&
           type != "application/java-archive";
}

bool isArchive(const std::string& file) {
    std::error_code trouble;
    const ArcFile found = GetArc().GetArcType(file, trouble);
    return !trouble && found.type != ArchiveTypeCode::Unknown;
}

// They burn a disc image, mount it or write it to a drive. Those of GNOME belong to no category.
bool isForDrives(const AssociatedProgram& program) {
    return program.isOfCategory("DiscBurning") || program.id.starts_with("gnome-disk-image-");
}

// Whether the desktop would show an archive in a program other than this one. A file manager does not count: it would
// unpack the copy inside our work folder. That a program shows folders does not make it one: KDE's viewer does, too.
// Nor do programs count that burn or mount a disc image: who opens one that came in a stranger's archive wants to look
// inside first.
bool isOtherArchiver(const std::vector<AssociatedProgram>& programs) {
    return !programs.empty() && programs.front().id != "kavoro.desktop" &&
           !programs.front().isOfCategory("FileManager") && !isForDrives(programs.front());
}

// The copy itself is opened, so that its changes are offered to the archive it came from. Without tabs that needs a
// second window, because the copy lives only as long as its parent is open.
void openHere(CKAVORODoc& document, QWidget* owner, const std::string& file) {
    constexpr int tabWindow = 2;
    if (GetProfileInt({"Option", "ManyInstance"}) == tabWindow) return document.openWhenIdle(file);
    noteLent({file});
    std::error_code trouble;
    if (!StartProgram({GetProgramFolder() / "kavoro", "--own", "--", file}, {}, trouble))
        ShowSystemErrorBox(trouble, ToQString(file), owner);
}

void openFile(CKAVORODoc& document, QWidget* owner, const std::string& file) {
    std::error_code trouble;
    // Only a link that leads out of the archive can be a folder here.
    if (fs::is_directory(file, trouble)) return OpenFolderWindow(ResolveLinkTarget(file).value_or(file));
    const std::string type = typeOf(file);
    if (isStartedDirectly(file, type)) {
        noteLent({file});
        return start(owner, file);
    }
    const std::vector<AssociatedProgram> programs = FindAssociatedProgram(type);
    if (!isOtherArchiver(programs) && isArchive(file)) return openHere(document, owner, file);
    noteLent({file});
    std::optional<AssociatedProgram> program = programFor(file, type, programs);
    if (!program) program = ChooseProgram(owner, fs::path(file).filename());
    if (program && !program->open({file}, trouble)) ShowSystemErrorBox(trouble, program->name, owner);
}

// A folder link of another archive family, or one that leads out: the copy is a link without a target.
bool isThere(QWidget* owner, const std::string& file) {
    std::error_code trouble;
    if (fs::exists(file, trouble)) return true;
    AppMessageBox("Target path for the SymLink could not be obtained.", Box::Warning, owner);
    return false;
}

// Signatures take a while to check, and the copies go with their tab.
bool mayOpen(CKAVORODoc& document, QWidget* owner, const std::weak_ptr<TabData>& source,
             const std::vector<std::string>& files) {
    RunningOperation running(document, OperationKind::Other);
    running.tab = document.findTab(source);
    return running && running.tab &&
           std::ranges::all_of(files, [&](const std::string& file) { return MayRun(owner, file); });
}

std::vector<std::string> takeOut(CKAVORODoc& document, QWidget* owner, const std::vector<uint32_t>& entries,
                                 OpenFor purpose) {
    const std::weak_ptr<TabData> source = document.current().weak_from_this();
    const std::shared_ptr<ArcEntryMap> table = document.current().entries;
    std::vector<std::string> paths;
    for (const uint32_t entry : entries) paths.push_back(table->path(entry));
    paths = MayTakeOut(owner, std::move(paths));
    const std::unordered_set<std::string> allowed(paths.begin(), paths.end());
    std::vector<uint32_t> trusted = entries;
    std::erase_if(trusted, [&](uint32_t entry) { return !allowed.contains(table->path(entry)); });
    // The archive may have been read again during a question; the numbers then mean other entries.
    if (trusted.empty() || table != document.current().entries) return {};
    std::vector<std::string> files = purpose == OpenFor::Trial
                                         ? std::vector{OpenedCopyAmongAll(document, trusted.front())}
                                         : OpenedCopies(document, trusted);
    std::erase_if(files, [&](const std::string& file) { return file.empty() || !isThere(owner, file); });
    const bool isAllowed = purpose == OpenFor::Showing || files.empty() || mayOpen(document, owner, source, files);
    return isAllowed ? files : std::vector<std::string>();
}

}  // namespace

uint32_t FollowLinks(const ArcEntryMap& entries, uint32_t entry) {
    constexpr int mostLinks = 40;
    for (int count = 0; count < mostLinks && entry != ArcEntryMap::None; ++count) {
        const std::string_view target = entries.linkTarget(entry);
        if (target.empty() || entries[entry].kind & EntryHardLink) return entry;
        const fs::path place = (fs::path(entries.path(entry)).parent_path() / target).lexically_normal();
        if (place.is_absolute()) return ArcEntryMap::None;
        entry = entries.find(WithoutSlash(place.string()));
    }
    return ArcEntryMap::None;
}

std::vector<uint32_t> FilesAmong(const ArcEntryMap& table, const std::vector<uint32_t>& entries) {
    std::vector<uint32_t> files;
    std::unordered_set<uint32_t> taken;
    for (const uint32_t entry : entries) {
        const uint32_t target = FollowLinks(table, entry), meant = target == ArcEntryMap::None ? entry : target;
        if (!table.isFolder(meant) && taken.insert(meant).second) files.push_back(meant);
    }
    return files;
}

bool MayOpenEach(CKAVORODoc& document, QWidget* owner, const std::vector<uint32_t>& files) {
    constexpr size_t mostUnasked = 15;
    if (files.size() <= mostUnasked) return true;
    const std::shared_ptr<ArcEntryMap> table = document.current().entries;
    const QString question = QString::number(files.size()) +
                             " 個のファイルを一度に開きますか？\n\n"
                             "※ 一つずつ別に開くため、しばらく操作できなくなることがあります。";
    const int answer = AppMessageBox(question, Box::YesNo | Box::Warning | Box::SecondDefault, owner);
    // The archive may have been read again during the question; the numbers then mean other entries.
    return answer == Button::Yes && table == document.current().entries;
}

std::vector<std::string> TakeOutForOpening(CKAVORODoc& document, QWidget* owner, const std::vector<uint32_t>& entries,
                                           OpenFor purpose) {
    std::vector<std::string> files = takeOut(document, owner, entries, purpose);
    noteLent(files);
    return files;
}

void RunItem(CKAVORODoc& document, QWidget* owner, uint32_t entry, RunMode mode) {
    const OpenFor purpose = mode == RunMode::Trial ? OpenFor::Trial : OpenFor::Running;
    for (const std::string& file : takeOut(document, owner, {entry}, purpose)) openFile(document, owner, file);
}

void RunItems(CKAVORODoc& document, QWidget* owner, const std::vector<uint32_t>& entries) {
    const std::weak_ptr<TabData> source = document.current().weak_from_this();
    if (!MayOpenEach(document, owner, entries)) return;
    for (const std::string& file : takeOut(document, owner, entries, OpenFor::Showing)) {
        if (mayOpen(document, owner, source, {file})) openFile(document, owner, file);
    }
}

void OpenWithProgram(CKAVORODoc& document, QWidget* owner, const std::vector<uint32_t>& entries,
                     const AssociatedProgram& program) {
    const std::vector<std::string> files = TakeOutForOpening(document, owner, entries);
    std::error_code trouble;
    if (!files.empty() && !program.open(files, trouble)) ShowSystemErrorBox(trouble, program.name, owner);
}
