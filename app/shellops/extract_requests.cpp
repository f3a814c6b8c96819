#include "app/shellops/extract_requests.h"

#include <algorithm>
#include <filesystem>
#include <set>
#include <span>

#include "app/archiver/arc.h"
#include "app/core/desktop.h"
#include "app/core/file_dialogs.h"
#include "app/dialogs/extract_dialog.h"
#include "app/dialogs/log_window.h"
#include "app/document/work_archives.h"
#include "app/operations/batch.h"
#include "app/operations/extract_command.h"
#include "app/operations/may_lack_edits.h"
#include "app/shellops/reports.h"
#include "common/archives/volumes.h"
#include "common/base/places.h"
#include "common/files/disk_names.h"
#include "common/files/folders.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/look/tell_at_end.h"
#include "common/settings/profile.h"
#include "common/text/names.h"

namespace fs = std::filesystem;

namespace {

bool isOn(const Setting& setting) {
    return GetProfileInt(setting) != 0;
}

std::string placeHere(const std::string& here, const std::string& archive) {
    return FindablePlace(here, FullPath(archive), {"Folders", "ExtractDir"});
}

ExtractPlan proposal(const ArcFile& archive) {
    ExtractPlan plan;
    plan.folder = GetProfileString({"Folders", "ExtractDir"});
    // Beside the copy of one from inside another archive nobody would find the files.
    const bool isBeside = isOn({"Folders", "EAddress"}) && !HasNoOwnPlace(archive.path);
    if (plan.folder.empty() || isBeside) plan.folder = fs::path(archive.path).parent_path();
    plan.folderPerArchive = isOn({"Option", "MkDirfromExt"});
    plan.opensFolder = isOn({"Option", "ExplorfromExt"});
    return plan;
}

// With the extraction dialog, or with the plain folder chooser for who has switched that off. The answer also holds for
// so many other archives.
bool AskExtractDestination(const ArcFile& archive, size_t others, ExtractPlan& plan) {
    if (isOn({"Option", "ExtractMsg"})) {
        plan.folder = BrowseForFolder(nullptr, Tr(Str::ChooseExtractFolderTitle), plan.folder);
        return !plan.folder.empty();
    }
    const Shown<CMeltDlg> dialog(nullptr, CMeltDlg::Request, archive, plan);
    if (others) {
        dialog->setWindowTitle(QString("解凍先の指定 (%1 ほか %2 個の全解凍)")
                                   .arg(ToQString(fs::path(archive.path).filename()), QString::number(others)));
    }
    if (!dialog.ask(0)) return false;
    plan = dialog->plan();
    return true;
}

// "a.zip.001" for "a.zip.002", a piece that does not tell by itself what it is. Documents have numbers, too.
std::string firstPieceOfArchive(const std::string& item) {
    const std::string first = SetNameOf(item);
    const std::string_view number = ".001";
    const bool isOfArchive =
        first.ends_with(number) &&
        byExtension(first.substr(0, first.size() - number.size())).type != ArchiveTypeCode::Unknown;
    return isOfArchive ? first : std::string();
}

// Whether it is called like an archive of a kind that nobody reads here. "a.tar.ab" may be a piece behind "a.tar.aa".
bool isOfUnreadableKind(const std::string& item) {
    constexpr std::string_view kinds = "*.ab;*.ace;*.alz;*.arc;*.egg;*.hqx;*.lrz;*.lz4;*.lzo;*.sit;*.sitx;*.zoo";
    return MatchAnyPattern(item, kinds) && !IsThere(fs::path(item).replace_extension(".aa"));
}

// A selection in a file manager may hold other things too: whoever selects all in a folder does not mean his letters
// and programs. What is called like an archive, or is missing, is not passed over: extracting it tells what is wrong.
std::vector<std::string> archivesAmong(std::span<const std::string> items) {
    std::vector<std::string> archives, others;
    std::set<std::string> lost;
    std::string reason;
    for (const std::string& item : items) {
        const bool isNamedSo =
            byExtension(item).type != ArchiveTypeCode::Unknown || isOfUnreadableKind(item) || !IsThere(item);
        const std::optional<ArcFile> file = isNamedSo ? std::nullopt : FindRequestedArchive(item, reason);
        if (isNamedSo || file)
            (file && IsDocumentOrProgram(*file) ? others : archives).push_back(item);
        else if (const std::string first = firstPieceOfArchive(item); !first.empty() && lost.insert(first).second)
            archives.push_back(item);
    }
    if (archives.empty()) archives = others;
    if (archives.empty()) archives.push_back(items.front());
    return archives;
}

// The archives of one request. A password and "overwrite all" serve all of them.
class Extractions {
public:
    // With a plan the user is not asked where to.
    Extractions(const CFromExt& job, std::span<const std::string> items, std::optional<ExtractPlan> given)
        : m_job(job),
          m_archives(EncryptedLast(OneNameForEachSet(
              job.hasList() || HasDisplay() ? archivesAmong(items) : std::vector(items.begin(), items.end())))),
          m_plan(std::move(given)),
          m_oneDestination(m_plan || isOn({"Option", "ManyArc"})),
          m_showsLogs(HasDisplay() && isOn({"Option", "LogOut"})) {
        m_operation.kind = OperationKind::ExtractAll;
    }

    int run() {
        if (!MayLackEdits(nullptr, m_archives, ArchivesGo::Nowhere)) return exitFailed;
        if (m_archives.size() > 1) {
            TellAtEnd([&] { extractAll(); });
        } else {
            extractAll();
        }
        showLog();
        if (!m_folderToOpen.empty() && HasDisplay()) OpenFolderWindow(m_folderToOpen);
        if (m_showsLogs && m_archives.size() > 1)
            ShowLogWindow(nullptr, {.text = m_summary, .type = LogWindowType::Output});
        return m_exitCode;
    }

private:
    enum class Result { Done, Failed, Cancelled };

    void extractAll() {
        for (const std::string& given : m_archives) {
            m_summary += "'" + given + "'  ==> ";
            const Result result = extract(given);
            if (result != Result::Done) m_exitCode = exitFailed;
            const bool isLast = &given == &m_archives.back();
            if (!m_oneDestination) showLog();
            if (!isLast && !GoesOnWithRemaining(nullptr, m_operation)) {
                m_summary += "break,\n\n" + GetText(Str::OperationStopped) + "\n";
                m_exitCode = exitFailed;  // also when this archive was done before the cancel came
                break;
            }
            m_summary += result == Result::Done     ? "No error.\n"
                         : result == Result::Failed ? "Error !\n"
                                                    : "Canceled.\n";
            if (!m_plan && m_oneDestination && result == Result::Cancelled) break;
        }
    }

    Result extract(const std::string& given) {
        const std::optional<ArcFile> archive = OpenRequestedArchive(given);
        if (!archive) return Result::Failed;
        if (!m_plan || !m_oneDestination) {
            ExtractPlan wanted = proposal(*archive);
            const size_t others = m_oneDestination ? m_archives.size() - 1 : 0;
            if (HasDisplay() && isOn({"Option", "BrowseFolder"}) && !AskExtractDestination(*archive, others, wanted))
                return Result::Cancelled;
            m_plan = wanted;
        }
        m_operation.result = {};
        const ExtractPlan its = planOfItsOwn(*archive);
        placeIcons(*archive, its);
        if (WasCancelled(m_operation)) return Result::Cancelled;  // when it asked for the password
        const ExtractOutcome outcome = ExtractByPlan(nullptr, *archive, nullptr, {}, its, m_operation);
        GetArc().ForgetArchive(archive->path);  // the decoded copies of many tars would fill the disk
        if (m_plan->folderPerArchive) m_operation.received.insert(outcome.shown);
        finish(*archive, outcome);
        if (outcome.done)
            return FinishExtractRequest(given, outcome.folder, m_operation) == exitDone ? Result::Done : Result::Failed;
        if (outcome.text.isEmpty()) return Result::Cancelled;  // at a question before the work
        FailRequest(given, FromQString(outcome.text));
        return WasCancelled(m_operation) ? Result::Cancelled : Result::Failed;
    }

    // Of "a.zip" and "a.7z" the second one gets "a (1)": their entries must not meet. Where the request has an
    // "a (1).zip", too, that folder would seem to be this one's.
    ExtractPlan planOfItsOwn(const ArcFile& archive) const {
        const auto placeOf = [&](const std::string& path) {
            return m_job.has("/beside") ? placeHere(fs::path(path).parent_path(), path) : m_plan->folder;
        };
        ExtractPlan its = *m_plan;
        its.folder = placeOf(archive.path);
        if (!its.folderPerArchive) return its;
        const auto ownOf = [&](const std::string& path) {
            return MakeArchiveFolderPath(path, placeOf(path), its.choices.withoutNumber.value_or(false));
        };
        const std::string own = ownOf(archive.path);
        if (!HasReceived(m_operation, own)) return its;
        std::set<std::string> taken;
        for (const std::string& each : m_archives) taken.insert(ownOf(each));
        its.folderPerArchive = false;
        int number = 0;
        do {
            its.folder = own + " (" + std::to_string(++number) + ")";
        } while (taken.contains(its.folder) || IsThere(its.folder));
        return its;
    }

    // The archive's own folder, or the only item at its top.
    void placeIcons(ArcFile archive, const ExtractPlan& its) {
        std::error_code ignored;
        if (!fs::equivalent(m_plan->folder, UserFolder(UserPlace::Desktop), ignored)) return;
        if (its.folder != m_plan->folder) return m_job.placeIcon(its.folder);
        if (m_plan->folderPerArchive) {
            const bool withoutNumber = m_plan->choices.withoutNumber.value_or(false);
            return m_job.placeIcon(MakeArchiveFolderPath(archive.path, m_plan->folder, withoutNumber));
        }
        // Listing a packed tar costs as much as extracting it.
        std::shared_ptr<ArcEntryMap> entries;
        if (archive.type == ArchiveTypeCode::Tar || !HasDisplay()) return;
        if (GetArc().ReadArchiveList(archive, m_operation, entries) != ArcDone || !entries) return;
        const auto top = entries->children(ArcEntryMap::None);
        const auto name =
            top.size() == 1 ? SanitizeExtractPath(entries->name(top.front()), fs::path(m_plan->folder)) : std::nullopt;
        if (name) m_job.placeIcon(fs::path(m_plan->folder) / *name);
    }

    // A destination that several archives share is shown once, at the end.
    void finish(const ArcFile& archive, const ExtractOutcome& outcome) {
        ExtractPlan now = *m_plan;
        if (m_oneDestination && m_archives.size() > 1 && std::exchange(now.opensFolder, false) && outcome.done)
            m_folderToOpen = now.folder;
        FinishExtraction(nullptr, archive, now, outcome);
    }

    void showLog() {
        const std::string log = std::exchange(m_operation.log, {});
        const LogCounts counts = std::exchange(m_operation.counts, {});
        if (m_showsLogs && m_job.form != "-weh" && !log.empty())
            ShowLogWindow(nullptr, {.text = log, .counts = counts});
    }

    const CFromExt& m_job;
    const std::vector<std::string> m_archives;
    std::optional<ExtractPlan> m_plan;
    const bool m_oneDestination, m_showsLogs;
    ArcOperation m_operation;
    std::string m_summary, m_folderToOpen;
    int m_exitCode = exitDone;
};

// What is called like an archive is one that is not there, not a folder that is still to be made.
bool isDestination(const std::string& given) {
    std::error_code ignored;
    return fs::is_directory(given, ignored) || given.ends_with('/') ||
           (!IsThere(given) && byExtension(given).type == ArchiveTypeCode::Unknown);
}

// The folder that stands in front of the archives.
ExtractPlan planFor(const CFromExt& job) {
    const fs::path folder = FullPath(job.names.front());
    ExtractPlan plan;
    plan.folder = placeHere(folder.has_filename() ? folder : folder.parent_path(), job.names.at(1));
    return plan;
}

// A folder that is named after its archive is left to the rules against a doubled folder.
int extractIntoNewFolder(const CFromExt& job) {
    ExtractPlan plan = planFor(job);
    const fs::path above = placeHere(fs::path(plan.folder).parent_path(), job.names.at(1));
    plan.folder = MakeFolderPath(above, fs::path(plan.folder).filename());
    job.placeIcon(plan.folder);
    if (job.names.size() == 2 && MakeArchiveFolderPath(job.names.back(), above) == plan.folder) {
        plan.folder = above;
        plan.folderPerArchive = true;
    }
    return Extractions(job, std::span(job.names).subspan(1), plan).run();
}

}  // namespace

int ExtractFromShell(CFromExt& job) {
    if (job.has("/m")) return extractIntoNewFolder(job);
    const bool isTurned = job.names.size() == 2 && !isDestination(job.names.front()) && isDestination(job.names.back());
    if (isTurned && !HasDisplay() && !job.hasList()) {  // a selection or "*" may hold folders
        RefuseRequest(job.names.back(), "解凍先は kavoro -e フォルダ 書庫 の順に指定してください。");
        return exitWrongCall;
    }
    if (job.form != "-e" || job.names.size() < 2 || !isDestination(job.names.front()))
        return Extractions(job, job.names, std::nullopt).run();
    const ExtractPlan plan = planFor(job);
    if (HasDisplay() && isOn({"Option", "AskMakeFolder"}) && !OfferToMakeFolder(nullptr, plan.folder))
        return exitFailed;
    return Extractions(job, std::span(job.names).subspan(1), plan).run();
}

int ExtractHereFromShell(CFromExt& job) {
    const bool isBeside = job.has("/beside");  // then each archive names its folder
    ExtractPlan plan = isBeside ? ExtractPlan() : planFor(job);
    plan.folderPerArchive = !job.has("/n");
    if (!ReadOverwriteRule(job, plan.choices.overwrite)) return exitWrongCall;
    return Extractions(job, std::span(job.names).subspan(isBeside ? 0 : 1), plan).run();
}
