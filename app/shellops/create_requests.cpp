#include "app/shellops/create_requests.h"

#include <QGuiApplication>
#include <algorithm>
#include <charconv>
#include <filesystem>
#include <iostream>
#include <set>
#include <unordered_set>

#include "app/core/volumes.h"
#include "app/dialogs/archive_name.h"
#include "app/dialogs/archive_name_dialog.h"
#include "app/dialogs/log_window.h"
#include "app/document/work_archives.h"
#include "app/operations/create_archive.h"
#include "app/shellops/reports.h"
#include "common/files/disk_names.h"
#include "common/files/folders.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"
#include "common/text/names.h"
#include "common/text/path_words.h"

namespace fs = std::filesystem;

namespace {

using enum CompressFormat;
constexpr CompressFormat plainFormats[] = {Lzh,     Zip,   Cab,    Tar, TarGz,    TarBz2,
                                           TarLzma, TarXz, TarZst, Rar, SevenZip, Dgca};
constexpr CompressFormat otherFormats[] = {LzhSfx, ZipSfx, CabSfx, CabVolumes, RarSfx, SevenZipSfx};

bool isOn(const Setting& setting) {
    return GetProfileInt(setting) != 0;
}

bool isFolder(const std::string& path) {
    std::error_code ignored;
    return fs::is_directory(path, ignored);
}

bool isLink(const std::string& path) {
    std::error_code ignored;
    return fs::is_symlink(fs::symlink_status(path, ignored));
}

// The format of "/A:", else that of the settings. Nothing, and a message, for a number that is none we can make.
std::optional<CompressFormat> wantedFormat(const CFromExt& job) {
    const std::string text = job.value("/A:").value_or(std::to_string(GetProfileInt({"Option", "SHCompressType"})));
    int number = -1;
    const bool isNumber =
        std::from_chars(text.data(), text.data() + text.size(), number).ptr == text.data() + text.size();
    const auto format = static_cast<CompressFormat>(isNumber ? number : -1);
    if (std::ranges::count(plainFormats, format) || std::ranges::count(otherFormats, format)) return format;
    RefuseRequest("/A:" + text, "この形式の書庫は作成できません。");
    return std::nullopt;
}

// What all forms share. The items begin at `first` of the job's names. Nothing when none of them is there: the user is
// told. Otherwise a missing one is named with those that cannot be read, when the rest is stored.
std::optional<CompressPlan> planOf(const CFromExt& job, size_t first) {
    const std::span<const std::string> given = std::span(job.names).subspan(first);
    if (std::ranges::none_of(given, [](const std::string& item) { return IsThere(item); })) {
        const std::string reason = SystemErrorText(std::make_error_code(std::errc::no_such_file_or_directory));
        for (const std::string& item : given) RefuseRequest(item, reason);
        return std::nullopt;
    }
    std::vector<std::string> items;
    std::set<std::string> known, followed;  // patterns of a shell often name an item twice
    for (const std::string& one : given) {
        const fs::path path = FullPath(one);
        const std::string item = path.has_filename() ? path : path.parent_path();
        if (known.insert(item).second) items.push_back(item);
        if (!path.has_filename() && isLink(item)) followed.insert(item);
    }
    CompressPlan plan = ProposeArchive(items);
    plan.choices.followed = followed;
    if (job.has("/P")) plan.choices.encrypt = true;
    if (job.has("/del") || job.form == "-m")
        plan.sourcesGo = isOn({"ShellExt", "MoveToRecycled"}) ? CompressPlan::ToTrash : CompressPlan::Delete;
    plan.open = !isOn({"Option", "SaveArcName"});
    return plan;
}

// The folder of the archive in which the items of a list keep their paths below the folder in front of the list. The
// next call may list what lies in another folder, and files of one name must not replace each other.
std::string placeBelowBase(const CFromExt& job, const CompressPlan& plan) {
    if (job.baseFolder.empty()) return {};
    fs::path base = FullPath(fs::path(job.baseFolder) / "").parent_path();
    fs::path folder = FolderOfAll({plan.sources.begin(), plan.sources.end()});
    std::error_code isGone;
    if (!IsBelow(folder, base)) {  // a shell's "$PWD" names the links that lead there, and "." does not
        base = fs::canonical(base, isGone);
        folder = fs::canonical(folder, isGone);
    }
    return folder != base && IsBelow(folder, base) ? folder.lexically_relative(base) : fs::path();
}

// Nobody who asks for a password gets an open archive.
bool canKeepSecret(const CompressPlan& plan, ArchiveTypeCode type) {
    if (!plan.choices.encrypt.value_or(false) || canEncrypt(type)) return true;
    RefuseRequest("/P", "この形式の書庫は暗号化できません。");
    return false;
}

// An archive of several items is named after the first one, as the menu says.
std::string baseNameOf(const fs::path& first) {
    return isFolder(first) ? first.filename() : first.stem();
}

ArchiveNaming namingOf(const CompressPlan& plan) {
    const fs::path first = plan.sources.front();
    const bool isFile = !isFolder(first);
    ArchiveNaming naming{.format = *plan.choices.format,
                         .longTar = isOn({"Tar32", "TarExt"}),
                         .folder = plan.folder,
                         .base = baseNameOf(first),
                         .oneFile = isFile && plan.sources.size() == 1 ? first.filename().string() : std::string()};
    if (plan.oneEach && naming.base.size() < 2) naming.base = first.filename();  // "x.doc.zip" says more than "x.zip"
    if (naming.base.empty()) naming.base = "newarc";
    const bool followsName = GetProfileInt({"ShellExt", "CharLower"}) < 0;
    naming.extension =
        followsName && !ToQString(naming.base).front().isUpper() ? LetterCase::Lower : ExtensionCase(naming.base);
    return naming;
}

// A free name from the first item, which the user may change. False when that was cancelled.
bool nameArchive(const CFromExt& job, CompressPlan& plan) {
    const ArchiveNaming naming = namingOf(plan);
    plan.name = ExpandArchiveNameDate(naming);
    if (!HasDisplay() || !job.has("/A:") || !isOn({"ShellExt", "InputArcName"})) return true;
    ArchiveNameRequest request{naming.format, plan.folder, plan.name, ArchiveExtension(naming)};
    const std::string inner = fs::path(naming.oneFile).extension();
    if (plan.name.ends_with(inner + request.extension)) request.innerExtension = inner;
    if (!ArchiveNameDlgProc(nullptr, request)) return false;
    plan.name = request.name;
    plan.existing = request.existing;
    return true;
}

// A DGCA archive with a recovery record is called ".dgcr".
void markRecoveryRecord(CompressPlan& plan) {
    if (plan.choices.format != Dgca || !EqualNoCase(fs::path(plan.name).extension().string(), ".dgc")) return;
    if (plan.choices.recoveryPercent.value_or(static_cast<int>(GetProfileInt({"Ungca32", "RecoveryRec"}))) <= 0) return;
    plan.name = MakeUniqueName(plan.folder, plan.name + (plan.name.ends_with('c') ? "r" : "R"));
    plan.existing = CompressPlan::New;
}

// What a script reads of one archive.
int tellStored(const std::string& archive, const StoredFiles& stored) {
    const ArcResult& result = stored.result;
    const bool isTold = stored.sources.names.empty() && result.code != ArcCancelled;  // that there was nothing to add
    if (isTold) return exitFailed;
    if (result.code == ArcPasswordWrong && result.failures.empty())
        return FailRequest(archive, "パスワードが必要です。");
    const bool nothingNew = result.code == ArcNothingToDo;
    // Scripts go on and delete the sources. An item that fails each night must not hide what else has stayed out.
    for (const std::string& missing :
         {TextOfNotNewer(result), TextOfTooOld(stored.sources), TextOfBareLinks(stored.sources)}) {
        if (stored.isThrough() && !missing.empty()) std::cerr << "Kavoro: " << archive << ": " << missing << '\n';
    }
    if (!nothingNew && !stored.done()) return FinishRequest(archive, result);
    TellRequest(nothingNew ? archive + ": 新しい項目はありません。"
                           : std::to_string(result.files) + " 個のファイルを " + archive + " に格納しました。");
    if (result.skipped > 0)
        TellRequest(std::to_string(result.skipped) + " 個の項目は、書庫にあるものをそのまま残しました。");
    return exitDone;
}

using Entries = std::vector<std::string>;

// Who names a file of a folder that the archive has means its entry there, but it goes in above that folder. False:
// there is none.
bool tellEntryBelow(const std::string& archive, const ArcSources& sources, const std::string& inside,
                    const Entries& entries) {
    const std::string& last = sources.names.back().path;  // as good as the others: all come from one folder
    const std::string name = PathIn(inside, last), file = fs::path(sources.baseFolder) / last;
    const auto below = std::ranges::find_if(
        entries, [&](const std::string& entry) { return entry.size() > name.size() && file.ends_with("/" + entry); });
    if (below == entries.end()) return false;
    std::cerr << "Kavoro: " << archive << ": 「" << name << "」として格納しました。「" << *below
              << "」は元のままです。置き換えるには、書庫を作ったときと同じ項目か、それだけを入れたフォルダ「"
              << below->substr(0, below->find('/'))
              << "」を指定してください。ほかのプログラムが作った ZIP 書庫は、定型圧縮で更新できます。\n";
    return true;
}

// The same of new files and folders. Above their folder they can take the place of those from another one that lies
// beside it, as when of several machines that name their files by the hour, or their folders by the day, only one has
// delivered any.
void tellFolderBelow(const std::string& archive, const ArcSources& sources, const Entries& entries, bool sourcesStay) {
    const std::string place = fs::path(sources.baseFolder) / "";
    std::set<std::string> folders;
    for (const std::string& entry : entries) {
        std::string folder = FolderOf(entry);
        while (!folder.empty() && folders.insert(folder + "/").second) folder = FolderOf(folder);
    }
    size_t begin = 1;  // of the longest that the place ends with
    while (begin < place.size() && !folders.contains(place.substr(begin))) begin = place.find('/', begin) + 1;
    const std::string own = place.substr(begin);
    if (own.empty() || IsThere(place + own)) return;  // a project often holds a folder of its own name
    const fs::path around = place.substr(0, begin);
    const auto liesBeside = [&](const std::string& folder) {
        return !folder.starts_with(own) && (!sourcesStay || IsThere(around / folder));  // moved ones have gone
    };
    if (std::ranges::none_of(folders, liesBeside)) return;
    std::cerr << "Kavoro: " << archive << ": 「" << sources.names.back().path
              << "」として格納しました。書庫のフォルダ「" << own
              << "」の中ではないため、ほかのフォルダから来た同じ名前のファイルと置き換わることがあります。"
              << "フォルダの中に入れるには、書庫を作ったときと同じ項目を指定してください。\n";
}

// Other programs store what is in "." without the name of its folder, which goes in here: an archive of theirs then has
// everything twice.
void tellFolderTwice(const std::string& archive, const ArcSources& sources, const Entries& entries) {
    const std::string_view first = sources.names.front().path, folder = first.substr(0, first.find('/'));
    std::unordered_set<std::string_view> inFolder;
    for (const ArcName& name : sources.names) {
        const std::string_view path = name.path;
        if (path.starts_with(folder) && path.substr(folder.size()).starts_with('/'))
            inFolder.insert(path.substr(folder.size() + 1));
    }
    Entries twice;
    std::ranges::copy_if(entries, std::back_inserter(twice),
                         [&](const std::string& entry) { return inFolder.contains(entry); });
    if (twice.size() < 2 || twice.size() <= sources.files / 2) return;  // files like a README have one name everywhere
    std::cerr << "Kavoro: " << archive << ": フォルダ「" << folder << "」として格納しました。フォルダ名のない「"
              << twice.front() << "」などは元のままです。置き換えるには、「" << folder
              << "」ではなく、その中の項目を指定してください。\n";
}

// Where files went in that a script has added, when it may mean another place.
void tellPlaces(const std::string& archive, const ArcSources& sources, const CompressPlan& plan) {
    const bool sourcesStay = plan.sourcesGo == CompressPlan::Keep;
    const bool areFiles =
        std::ranges::none_of(sources.names, [](const ArcName& name) { return !UpToLastPart(name.path).empty(); });
    if (sources.names.empty()) return;
    std::error_code trouble;
    const Entries entries = GetArc().FindSetupEntry(GetArc().GetArcType(archive, trouble), "*");
    const bool isTold = sourcesStay && tellEntryBelow(archive, sources, plan.inside, entries);
    if (!plan.inside.empty()) return;  // they are where the list's folder puts them
    if (!isTold) tellFolderBelow(archive, sources, entries, sourcesStay);
    if (sourcesStay && !areFiles) tellFolderTwice(archive, sources, entries);
}

// Scripts run at night, when nobody sees on which disk the archive lies.
void tellMissingDisks(const CompressPlan& plan) {
    std::vector<std::string> places = plan.sources;
    places.push_back(plan.folder);
    if (const std::string missing = TextOfMissingDisks(places); !missing.empty())
        std::cerr << "Kavoro: " << missing << '\n';
}

enum class Naming { Given, ByItem, ByDialog };

int compress(CFromExt& job, const CompressPlan& plan, Naming naming) {
    int exitCode = exitDone;
    const bool adds = plan.existing == CompressPlan::Add && IsThere(plan.archive());
    if (!HasDisplay()) {
        tellMissingDisks(plan);
        for (const std::string& note : TextsOfLeftJournals(plan.sources)) std::cerr << "Kavoro: " << note << '\n';
    }
    CreationSteps steps;
    steps.settle = [&](CompressPlan& one) {
        if (naming == Naming::ByItem && !nameArchive(job, one)) return false;
        if (naming != Naming::Given) markRecoveryRecord(one);
        return true;
    };
    steps.begins = [&](const std::string& archive) { job.placeIcon(archive); };
    steps.stored = [&](const std::string& archive, const StoredFiles& stored) {
        const int told = tellStored(archive, stored);
        if (adds && stored.done() && !HasDisplay()) tellPlaces(archive, stored.sources, plan);
        const bool isSecret = adds && !HasDisplay() && plan.choices.encrypt.value_or(false);
        const std::string open = isSecret && stored.isThrough() ? TextOfOpenEntries(archive) : std::string();
        if (!open.empty()) std::cerr << "Kavoro: " << archive << ": " << open << '\n';
        if (naming != Naming::ByDialog) exitCode = std::max(exitCode, told);  // the dialog may be a second try
    };
    ArcOperation operation;
    operation.kind = adds ? OperationKind::Add : OperationKind::Create;
    const auto create = naming == Naming::ByDialog ? CreateByDialog : CreateArchives;
    const CreatedArchives created = create(nullptr, plan, operation, steps);
    const bool isSingle = !plan.oneEach && created.made.size() <= 1;
    if (HasDisplay() && isSingle && isOn({"Option", "LogOut"}) && !operation.log.empty())
        ShowLogWindow(nullptr, {.text = operation.log, .counts = operation.counts});
    if (created.done && naming != Naming::Given) PlayCompletionSound();
    job.toOpen = created.toOpen;
    const bool nothingNew =
        naming == Naming::Given && operation.result.code == ArcNothingToDo && plan.sourcesGo == CompressPlan::Keep;
    return created.done || nothingNew ? exitCode : exitFailed;
}

// The format that the extension of a new archive names.
std::optional<CompressFormat> formatByName(const CompressPlan& plan) {
    const Finding named = byExtension(plan.name);
    const bool onlyRead = named.type == ArchiveTypeCode::SevenZip && named.format != SevenZipFormatId::SevenZip;
    const bool isOneFile = plan.sources.size() == 1 && !isFolder(plan.sources.front());
    for (const CompressFormat format : plainFormats) {
        if (onlyRead || archiveType(format) != named.type) continue;
        const auto fits = [&](bool bare) { return tarKind(format, bare) == named.tarKind; };
        if (named.type != ArchiveTypeCode::Tar || fits(false) || fits(isOneFile)) return format;
    }
    RefuseRequest(plan.archive(),
                  "この名前からは、作成できる書庫の形式が分かりません。.zip や .7z などの拡張子を付けてください。");
    return std::nullopt;
}

// As "$NAME.zip" of a variable without a value, and "$FOLDER.zip" of "docs/": there the archive would lie hidden in the
// folder that it packs, and go with it when a script deletes that afterwards.
bool isOnlyExtension(const std::string& name) {
    const bool isOne = name.starts_with('.') && (name.find('.', 1) == name.npos || name.starts_with(".tar."));
    return isOne && byExtension(name).type != ArchiveTypeCode::Unknown;
}

// The questions of a drop on an archive's icon.
bool confirmAdding(const CFromExt& job, CompressPlan& plan, ArchiveTypeCode type) {
    if (!HasDisplay()) return true;
    const bool isZip = type == ArchiveTypeCode::Zip;
    if (isZip && QGuiApplication::queryKeyboardModifiers() == Qt::ControlModifier) plan.choices.encrypt = true;
    const Str question = plan.choices.encrypt.value_or(false) ? Str::WillCompressEncrypted : Str::AddFilesQuestion;
    if (isOn({"Option", "AppendMsg"}) && AppMessageBox(question, Box::YesNo | Box::Question) != Button::Yes)
        return false;
    const BoxExtras texts{.caption = "確認", .helpTopic = {}, .yes = "はい(&Y)", .no = "中止(&A)"};
    return job.form != "-m" || AppMessageBox("圧縮後、圧縮元ファイルは削除されます。\n\nよろしいですか？",
                                             Box::YesNo | Box::Warning, nullptr, texts) == Button::Yes;
}

}  // namespace

int CompressFromShell(CFromExt& job) {
    const bool isHere = job.has("/h");
    const bool asks = job.has("/ct") || (!isHere && HasDisplay() && isOn({"ShellExt", "ShowCompDlg"}));
    std::optional<CompressPlan> plan = planOf(job, isHere ? 1 : 0);
    if (!plan) return exitFailed;
    if (isHere)
        plan->folder = FindablePlace(FullPath(job.names.front()), plan->sources.front(), {"Folders", "SaveDir"});
    if (!asks || job.has("/A:")) {
        plan->choices.format = wantedFormat(job);
        if (!plan->choices.format) return exitWrongCall;
    }
    if (asks && !HasDisplay()) return FailWithoutDisplay("-a /ct");
    if (asks && isHere) plan->name = baseNameOf(plan->sources.front());
    if (asks) return compress(job, *plan, Naming::ByDialog);

    if (!canKeepSecret(*plan, archiveType(*plan->choices.format))) return exitFailed;
    if (plan->folder.empty()) plan->folder = fs::path(plan->sources.front()).parent_path();
    plan->belowFolder = plan->sources.size() == 1 && isOn({"ShellExt", "NotDirContained"});
    return compress(job, *plan, Naming::ByItem);
}

int CompressWithLibrary(CFromExt& job) {
    const std::optional<CompressFormat> format = wantedFormat(job);
    if (!format) return exitWrongCall;
    const bool isBeside = job.has("/beside");
    std::optional<CompressPlan> plan = planOf(job, isBeside ? 0 : 1);
    if (!plan || !canKeepSecret(*plan, archiveType(*format))) return exitFailed;
    plan->folder = isBeside ? std::string() : FullPath(job.names.front()).native();
    plan->choices.format = format == CabVolumes ? Cab : *format;
    plan->oneEach = true;
    plan->belowFolder = isOn({"ShellExt", "NotDirContained"});
    plan->open = false;
    const int exitCode = compress(job, *plan, Naming::ByItem);
    if (isOn({"Option", "UseOldCompress"})) WriteProfileInt({"Option", "SHCompressType"}, static_cast<int>(*format));
    return exitCode;
}

int StoreFromShell(CFromExt& job) {
    const std::optional<CompressFormat> wanted = job.has("/A:") ? wantedFormat(job) : std::nullopt;
    if (job.has("/A:") && !wanted) return exitWrongCall;
    std::optional<CompressPlan> plan = planOf(job, 1);
    if (!plan) return exitFailed;
    if (!ReadOverwriteRule(job, plan->choices.overwrite)) return exitWrongCall;
    plan->inside = placeBelowBase(job, *plan);
    const fs::path path = FullPath(job.names.front());
    plan->folder = path.parent_path();
    plan->name = path.filename();
    plan->existing = CompressPlan::Add;  // also to what another run makes meanwhile

    ArchiveTypeCode type = ArchiveTypeCode::Unknown;
    if (IsThere(path)) {
        std::error_code trouble;
        type = GetArc().GetArcType(path, trouble).type;
        if (trouble) {
            ShowSystemErrorBox(trouble, Tr(Str::CannotOpenNamedFile, path.string()));
            return exitFailed;
        }
        if (type == ArchiveTypeCode::Unknown) {
            AppMessageBox(Tr(Str::UnsupportedOrBrokenArchive, path.string()), Box::Warning);
            return exitFailed;
        }
    } else if (isOnlyExtension(plan->name)) {
        RefuseRequest(path, "書庫の名前が拡張子だけです。変数が空か、フォルダの名前の最後に / が付いています。");
        return exitWrongCall;
    } else {
        plan->choices.format = wanted ? wanted : formatByName(*plan);
        if (!plan->choices.format) return exitFailed;
        type = archiveType(*plan->choices.format);
    }
    if (!canKeepSecret(*plan, type) || !confirmAdding(job, *plan, type)) return exitFailed;
    return compress(job, *plan, Naming::Given);
}
