#include "app/operations/create_archive.h"

#include <algorithm>
#include <filesystem>
#include <iterator>
#include <optional>

#include "app/core/file_jobs.h"
#include "app/core/volumes.h"
#include "app/dialogs/archive_name.h"
#include "app/dialogs/compress_dialog.h"
#include "app/document/work_archives.h"
#include "app/operations/archive_place.h"
#include "app/operations/batch.h"
#include "app/operations/create_sfx.h"
#include "app/operations/may_lack_edits.h"
#include "app/operations/test_report.h"
#include "app/security/arc_passwords.h"
#include "app/tools/split/split_dialog.h"
#include "common/files/folders.h"
#include "common/look/controls.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/look/tell_at_end.h"
#include "common/look/worker.h"
#include "common/settings/profile.h"

namespace fs = std::filesystem;

namespace {

// What lies in the given folders, and files that were given themselves. So is a folder that cannot be read: whoever
// packs it tells why.
std::vector<std::string> contentsOf(const std::vector<std::string>& sources) {
    std::vector<std::string> items;
    for (const std::string& source : sources) {
        std::error_code reason;
        for (fs::directory_iterator at(source, reason), end; !reason && at != end; at.increment(reason))
            items.push_back(at->path());
        if (reason) items.push_back(source);
    }
    return items;
}

// What the archives of one run share.
struct Batch {
    const CreationSteps& steps;
    CreatedArchives created = {};
    TestReport tests = {};
    std::optional<bool> mayRemove = {};  // the user's answer about the sources
    StoredFiles all = {};                // only what stayed out, told once: a message would stop the rest

    void noteStayedOut(const StoredFiles& stored) {
        if (!stored.isThrough()) return;
        all.result.code = ArcDone;
        if (all.result.notNewer == 0) all.result.firstNotNewer = stored.result.firstNotNewer;
        all.result.notNewer += stored.result.notNewer;
        all.sources.files += stored.sources.files;
        if (stored.sources.files > 0) all.sources.tooOld += stored.sources.tooOld;
        std::ranges::copy(stored.sources.links, std::back_inserter(all.sources.links));
    }
};

// One archive.
class Creation {
public:
    Creation(QWidget* owner, const CompressPlan& plan, ArcOperation& running, Batch& batch)
        : m_owner(owner), m_plan(plan), m_running(running), m_batch(batch), m_place(owner, plan, running) {}

    bool make() {
        if (!mayReplaceSource()) return false;
        const std::vector<std::string> items = m_plan.belowFolder ? contentsOf(m_plan.sources) : m_plan.sources;
        m_running.choices = m_plan.choices;
        StoredFiles stored;
        ArcFile archive{.path = m_plan.archive()};
        const bool adds = m_plan.existing == CompressPlan::Add && IsThere(archive.path);
        if (!adds && !m_plan.choices.format)
            return refuse(std::make_error_code(std::errc::no_such_file_or_directory), archive.path);
        if (!adds) archive = PlannedArchive(*m_plan.choices.format, items, archive.path);
        const bool isMade = adds ? addTo(archive, items, stored) : makeNew(archive, items, stored);
        // An archive that did not reach its place is no success, whatever the engine said.
        if (!isMade && stored.done()) stored.result.code = ArcFailed;
        if (m_batch.steps.stored) m_batch.steps.stored(archive.path, stored);
        m_batch.noteStayedOut(stored);
        if (adds && stored.isThrough()) tellOpenEntries(archive.path);
        return isMade && finish(archive, m_plan.sources, stored);
    }

private:
    // A preset job encrypts the older ones itself, and scripts read it among what was stored.
    void tellOpenEntries(const std::string& archive) const {
        if (!HasDisplay() || m_batch.steps.collect || !m_plan.choices.encrypt.value_or(false)) return;
        const std::string open = TextOfOpenEntries(archive);
        if (!open.empty()) AppMessageBox(ToQString("'" + archive + "'\n\n" + open), Box::Warning, m_owner);
    }

    // A packed file has no folders.
    std::string insideOf(const ArcFile& archive) const {
        return isSingleStream(archive.tarKind) ? std::string() : m_plan.inside;
    }

    bool store(const ArcFile& archive, const std::vector<std::string>& items, StoredFiles& stored) {
        stored = m_batch.steps.collect ? StoreSources(archive, m_batch.steps.collect(archive), {}, m_running)
                                       : StoreFiles(archive, items, insideOf(archive), m_running);
        m_batch.created.needsPassword = stored.result.code == ArcPasswordWrong && stored.result.failures.empty();
        return stored.done();
    }

    // An archive does not go into the one that takes its place. Who has selected it may have wanted just that.
    bool mayReplaceSource() const {
        const auto isSource = [&](const auto& old) { return std::ranges::count(m_plan.sources, old.first) > 0; };
        if (!HasDisplay() || std::ranges::none_of(m_place.older(), isSource)) return true;
        const std::string question = "'" + m_plan.name +
                                     "'\n\nこの書庫は、圧縮する項目に含まれています。新しい書庫には入らず、"
                                     "新しい書庫に置き換えられます。\n\n続けますか？";
        constexpr int flags = Box::OkCancel | Box::Warning | Box::SecondDefault;
        return AppMessageBox(ToQString(question), flags, m_owner) == Button::Ok;
    }

    bool refuse(const std::error_code& reason, const std::string& what) {
        ShowSystemErrorBox(reason, ToQString(what), m_owner);
        return false;
    }

    // Where nothing can be added, a run that was killed before it removed the sources could else never be finished.
    bool hasAllAlready(const ArcFile& archive, const std::vector<std::string>& items, StoredFiles& stored) const {
        if (m_plan.sourcesGo == CompressPlan::Keep || archive.isEmpty || isWritable(archive.type)) return false;
        stored.sources = GetArc().CollectFiles(items, archive, m_running);
        if (stored.sources.names.empty() || !m_running.left.empty()) return false;
        constexpr bool isNew = false;  // the user is told that such an archive cannot be changed
        if (GetArc().VerifyStored(archive, stored.sources, insideOf(archive), m_running, isNew).code != ArcDone)
            return false;
        stored.result.code = ArcNothingToDo;
        return true;
    }

    // Also what the archive had already can go: an earlier run may have been called off before that.
    bool mayRemoveOld(const StoredFiles& stored) const {
        return m_plan.existing == CompressPlan::Add && m_plan.sourcesGo != CompressPlan::Keep && stored.isNothingNew();
    }

    bool addTo(ArcFile& archive, const std::vector<std::string>& items, StoredFiles& stored) {
        std::error_code trouble;
        archive = GetArc().GetArcType(archive.path, trouble);
        m_running.choices.format.reset();  // the archive has its own
        if (hasAllAlready(archive, items, stored)) return true;
        if (!GetArc().MayChange(archive, m_running)) return false;
        return store(archive, items, stored) || mayRemoveOld(stored);
    }

    bool makeNew(ArcFile& archive, const std::vector<std::string>& items, StoredFiles& stored) {
        std::error_code trouble;
        std::optional<NearbyFolder> privately;
        const std::string place = m_place.take(privately, trouble);
        if (trouble) return refuse(trouble, GetText(Str::CannotCreateWorkFile) + "\n" + place);
        if (m_batch.steps.begins) m_batch.steps.begins(m_plan.firstFile(place));
        archive.path = privately ? (privately->path / fs::path(place).filename()).string() : place;
        for (const auto& [file, stamp] : m_place.older()) m_running.choices.replaced.push_back(file);
        const bool isDone = store(archive, items, stored) || mayRemoveOld(stored);  // of what another run has made
        const std::string made = m_plan.firstFile(archive.path);
        archive.path = fs::path(place).parent_path() / fs::path(made).filename();
        // A self-extractor whose signing failed is whole, and the user has been told that it is there.
        const bool isUnsigned =
            stored.result.code == ArcSomeFailed && stored.result.failures.empty() && IsBuiltAsSfx(m_plan.choices);
        const bool isWhole = isDone || isUnsigned;
        // Volumes know one another by name, so an incomplete set cannot lie beside the one that it should replace.
        const bool canStay = !m_place.isForSet() || !m_place.holdsOlder();
        if (!isWhole && (stored.result.code != ArcSomeFailed || !canStay || !IsThere(made))) return false;
        if (!privately) return isDone;
        const std::string wanted = archive.path;
        if (!m_place.moveInto(made, isWhole, archive.path, trouble)) return refuse(trouble, archive.path);
        ArcPasswords().followMove(made, archive.path);
        if (!m_place.untold().isEmpty()) AppMessageBox(m_place.untold(), Box::Warning, m_owner);
        if (!m_place.holdsOlder() || archive.path == wanted) return isDone;
        stored.result.code = ArcSomeFailed;  // the user has been told that the old archive stayed
        return false;
    }

    bool finish(const ArcFile& archive, const std::vector<std::string>& sources, const StoredFiles& stored) {
        m_batch.created.made.push_back(archive.path);
        if (m_plan.test && !m_place.isForSet() && !passesTest(archive)) return false;
        const SourcesGo how = m_plan.sourcesGo == CompressPlan::Delete ? SourcesGo::Deleted : SourcesGo::ToTrash;
        const bool gone = m_plan.sourcesGo == CompressPlan::Keep || !mayRemoveSources() ||
                          RemoveStoredSources(m_owner, archive, sources, stored, insideOf(archive), how, m_running);
        if (m_plan.oneEach) GetArc().ForgetArchive(archive.path);  // what was decoded to compare it takes room
        if (m_plan.split && !m_place.isForSet() && !m_running.cancel) split(archive.path);
        if (m_plan.open && !m_place.isForSet()) m_batch.created.toOpen.push_back(archive.path);
        return gone;
    }

    bool mayRemoveSources() {
        if (!HasDisplay() || !GetProfileInt({"ShellExt", "AskDelMsg"})) return true;
        if (m_batch.mayRemove) return *m_batch.mayRemove;
        QString question = ToQString("'" + fs::path(m_plan.sources.front()).filename().string() + "'");
        if (m_plan.sources.size() > 1) question += QString(" ほか %1 個の項目").arg(m_plan.sources.size() - 1);
        question += m_plan.sourcesGo == CompressPlan::Delete ? "\n\n圧縮した元のファイルを完全に削除しますか？"
                                                             : "\n\n圧縮した元のファイルをごみ箱へ移動しますか？";
        if (m_plan.oneEach) question += "\n※ 残りの項目も同じように扱います。";
        m_batch.mayRemove =
            AppMessageBox(question, Box::YesNo | Box::Question, m_owner, {.isSeenFirst = true}) == Button::Yes;
        return *m_batch.mayRemove;
    }

    // The archive is made, whatever the user does in that dialog.
    void split(const std::string& archive) const {
        const std::string folder = GetProfileString({"Folders", "ExtractDir"});
        ShowSplitDialog(m_owner, {.file = archive, .folder = folder, .closeAfterSplit = true});
    }

    // Its answer must hold for the disk, too: a stick is pulled out as soon as the user has read it.
    bool passesTest(const ArcFile& archive) {
        std::error_code trouble;
        if (!FlushVisibly(m_owner, m_plan.archive(), archive.path, trouble, &m_running.cancel))
            return refuse(trouble, archive.path);
        const OperationKind kind = std::exchange(m_running.kind, OperationKind::Test);  // the report tells the failures
        const ArcResult result = GetArc().Command(GetArc().MakeCommand(OperationKind::Test, archive), m_running);
        m_running.kind = kind;
        m_batch.tests.add(archive.path, result);
        return isSound(result);
    }

    QWidget* m_owner;
    const CompressPlan& m_plan;
    ArcOperation& m_running;
    Batch& m_batch;
    ArchivePlace m_place;
};

// Who packs the link on the desktop in place of its folder, or a database without the file that holds its last changes,
// may send or keep an archive that lacks what matters.
void tellMissingParts(QWidget* owner, const CompressPlan& plan, const Batch& batch) {
    if (!HasDisplay() || batch.created.made.empty()) return;
    std::string text = TextOfBareLinks(batch.all.sources);
    for (const std::string& note : RunOnWorker([&] { return TextsOfLeftJournals(plan.sources); }))
        text += (text.empty() ? "" : "\n\n") + note;
    if (!text.empty()) AppMessageBox(ToQString(text), Box::Warning, owner);
}

void makeOneEach(QWidget* owner, const CompressPlan& plan, ArcOperation& operation, Batch& batch) {
    CompressPlan one = plan;
    batch.created.done = true;
    operation.archivesAhead = plan.sources.size();
    for (const std::string& source : plan.sources) {
        --operation.archivesAhead;
        one.sources = {source};
        const std::string folder = plan.folder.empty() ? fs::path(source).parent_path().string() : plan.folder;
        one.folder = FindablePlace(folder, source, {"Folders", "SaveDir"});
        one.name = SourceArchiveName(one, source);
        one.existing = CompressPlan::New;
        const bool isWanted = GoesOnWithRemaining(owner, operation) && (!batch.steps.settle || batch.steps.settle(one));
        const std::optional<std::string> password = operation.password;
        if (!isWanted || !Creation(owner, one, operation, batch).make()) batch.created.done = false;
        if (!isWanted) break;
        if (batch.created.needsPassword) operation.cancel = true;
        if (one.existing == CompressPlan::Add) {
            operation.password = password;  // that archive's own password is not for the new ones
        } else if (operation.password) {    // what was chosen with the password holds for the others
            one.choices.encryptionMethod = operation.choices.encryptionMethod;
            one.choices.encryptNames = operation.choices.encryptNames;
        }
    }
}

}  // namespace

CompressPlan ProposeArchive(const std::vector<std::string>& sources) {
    CompressPlan plan;
    plan.sources = sources;
    // Without a folder the archive lies beside its sources. What came out of another archive has no place of its own.
    if (GetProfileInt({"Folders", "SAddress"}) != 1 || HasNoOwnPlace(sources.front()))
        plan.folder = GetProfileString({"Folders", "SaveDir"});
    return plan;
}

CreatedArchives CreateArchives(QWidget* owner, const CompressPlan& plan, ArcOperation& operation,
                               const CreationSteps& steps) {
    std::error_code trouble;
    if (LacksItsDisk(plan.folder)) {
        AppMessageBox(ToQString(plan.folder) + "\n\n" + Tr(Str::DeviceNotReady), Box::Error, owner);
        return {};
    }
    if (!plan.folder.empty() && !MakeFolderTree(plan.folder, trouble)) {
        ShowSystemErrorBox(trouble, Tr(Str::CannotCreateFolder) + "\n" + ToQString(plan.folder), owner);
        return {};
    }
    if (!steps.collect && !MayLackEdits(owner, plan.sources)) return {};  // a preset job notes it
    Batch batch{steps};
    const auto makeEach = [&] { makeOneEach(owner, plan, operation, batch); };
    if (plan.oneEach && owner) {  // beside a window the user works on, and its messages must not wait
        makeEach();
    } else if (plan.oneEach) {
        TellAtEnd(makeEach);
    } else if (CompressPlan one = plan; !steps.settle || steps.settle(one)) {
        batch.created.done = Creation(owner, one, operation, batch).make();
    }
    if (!batch.tests.isEmpty() && !operation.cancel) batch.tests.show(owner);
    if (!steps.collect) {
        TellStayedOut(owner, batch.all);
        tellMissingParts(owner, plan, batch);
    }
    return batch.created;
}

CreatedArchives CreateByDialog(QWidget* owner, const CompressPlan& proposed, ArcOperation& operation,
                               const CreationSteps& steps) {
    const Shown<CMyCompressShExt> dialog(owner, proposed);
    while (dialog.operator->() && dialog.ask(QDialog::Rejected) == QDialog::Accepted) {
        const CompressPlan plan = dialog->plan();
        const CreatedArchives created = CreateArchives(owner, plan, operation, steps);
        const bool again = created.needsPassword && !plan.oneEach &&
                           AppMessageBox(Str::EncryptedCreationStoppedGoBackQuestion, Box::YesNo | Box::Question,
                                         owner) == Button::Yes;
        if (!again) return created;
        operation.cancel = false;
    }
    return {};
}
