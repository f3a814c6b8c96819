#include "app/presets/run_preset.h"

#include <sys/stat.h>

#include <QApplication>
#include <algorithm>
#include <iostream>

#include "app/archiver/file_filter.h"
#include "app/archiver/messages.h"
#include "app/core/volumes.h"
#include "app/dialogs/log_window.h"
#include "app/operations/create_archive.h"
#include "app/operations/may_lack_edits.h"
#include "app/operations/zip_encryption.h"
#include "app/presets/missing_disks.h"
#include "app/presets/older_archives.h"
#include "app/presets/preset_sources.h"
#include "common/files/folders.h"
#include "common/files/ini_file.h"
#include "common/look/message_box.h"
#include "common/look/work_dialog.h"
#include "common/look/worker.h"
#include "common/secrets/cipher.h"
#include "common/secrets/user_secrets.h"
#include "common/settings/profile.h"

namespace fs = std::filesystem;

namespace {

constexpr std::pair<PresetJobOptions::Crypt, const char*> encryptionMethods[] = {
    {PresetJobOptions::ZipCrypto, "ZipCrypto"},
    {PresetJobOptions::Aes128, "AES128"},
    {PresetJobOptions::Aes256, "AES256"}};

class PrepareDialog : public WorkDialog {
public:
    PrepareDialog(QWidget* owner, std::atomic<bool>& cancel) : WorkDialog(owner, "定型圧縮"), m_cancel(cancel) {
        column->addWidget(new QLabel("圧縮の準備をしています。しばらくお待ちください..."));
        QPushButton* stop = makeStopButton();
        stop->setText("中止(&A)");
        column->addWidget(stop, 0, Qt::AlignRight);
    }

private:
    void showNews() override {}
    void showStopping() override { m_cancel = true; }

    std::atomic<bool>& m_cancel;
};

CompressPlan planOf(const PresetJobOptions& job, const PresetRun& run) {
    const fs::path path = ExpandNameMacros(job.archivePath(), std::time(nullptr));
    CompressPlan plan;
    plan.folder = path.parent_path();
    plan.name = path.filename();
    plan.existing = run.create ? CompressPlan::Replace : CompressPlan::Add;
    ArcChoices& choices = plan.choices;
    choices.overwrite = GetProfileInt({"Option", "Update"}) == 0 ? Overwrite::All : Overwrite::Changed;
    choices.withoutFolders = !job.storesFolders;
    choices.encrypt = job.crypt != PresetJobOptions::NoCrypt;
    if (job.format == PresetJobOptions::Lzh) {
        const bool isKnown = job.method == 0 || job.method == 6 || job.method == 7;
        choices.format = CompressFormat::Lzh;
        choices.method = isKnown ? "lh" + std::to_string(job.method) : "lh5";
        return plan;
    }
    choices.format = CompressFormat::Zip;
    choices.zipBySevenZip = false;
    choices.level = job.level;
    for (const auto& [crypt, method] : encryptionMethods) {
        if (crypt == job.crypt) choices.encryptionMethod = method;
    }
    return plan;
}

class JobRun {
public:
    JobRun(QWidget* owner, const PresetJobOptions& job, const PresetRun& run)
        : m_owner(owner), m_job(job), m_run(run), m_plan(planOf(job, run)) {}

    int start() {
        if (!foldersAreThere()) return ArcFailed;
        std::vector<std::string> places{m_plan.folder};
        for (const std::string& entry : m_job.files) places.push_back(m_job.itemPath(entry));
        m_notes.push_back(RunOnWorker([&] { return TextOfMissingDisks(places); }));
        m_operation.kind = OperationKind::Create;
        const std::optional<std::string> known = storedPassword();
        m_operation.password = known;
        CreationSteps steps;
        steps.collect = [this](const ArcFile& archive) { return collect(archive); };
        steps.stored = [this](const std::string&, const StoredFiles& stored) {
            m_code = codeOf(stored);
            m_notes.push_back(TextOfNotNewer(stored.result));
        };
        CreateArchives(m_owner, m_plan, m_operation, steps);
        const bool encrypts = m_job.crypt != PresetJobOptions::NoCrypt;
        const bool isStored = m_operation.password && (m_code == ArcDone || m_code == ArcSomeFailed);
        if (isStored && encrypts && !m_run.create) encryptOlderEntries();
        if (m_code == ArcDone && encrypts && m_operation.password && m_operation.password != known) storePassword();
        report();
        return m_code;
    }

private:
    // A share that is not mounted leaves an empty folder of the computer's own in its place. One that is mounted on
    // demand comes only when somebody looks into that folder.
    bool lacksDisk(const fs::path& folder) const {
        if (m_job.disk.empty()) return false;
        std::error_code ignored;
        const fs::directory_iterator look(folder, ignored);
        return IsBelow(fs::canonical(folder, ignored), m_job.disk) &&
               VolumeOf(MountedVolumes(), m_job.disk).root != m_job.disk;
    }

    // The archive's folder is not made: it may belong on a disk that is not mounted.
    bool foldersAreThere() const {
        std::error_code ignored;
        if (!m_job.baseFolder.empty() && !fs::is_directory(m_job.baseFolder, ignored)) {
            AppMessageBox(ToQString(m_job.baseFolder + "\n\n") + Tr(Str::BaseFolderMissing), Box::Error, m_owner);
            return false;
        }
        const fs::path folder = FixedFolderOf(m_job.archivePath());
        if (fs::is_directory(folder, ignored) && !RunOnWorker([&] { return lacksDisk(folder); })) return true;
        AppMessageBox(ToQString(folder / "") + "\n\n" + Tr(Str::DeviceNotReady), Box::Error, m_owner);
        return false;
    }

    ArcSources collect(const ArcFile& archive) {
        std::optional<PrepareDialog> preparing;
        if (m_owner) preparing.emplace(m_owner, m_operation.cancel).start();
        ArcSources sources = CollectPresetFiles(m_job, archive, m_operation, m_notes);
        for (const std::string& item : ItemsWithoutTheirDisk(m_job, sources.hollow, m_plan.archive())) {
            sources.left.push_back({item, GetText(Str::DeviceNotReady)});
            if (std::ranges::count(sources.hollow, item)) leaveOut(item, sources);
        }
        if (m_run.create && sources.tooOld > 0 && hasFilesLeftOutNow())
            sources.left.push_back(
                {m_plan.archive(), "この書庫には、オプションで指定した日時より古いファイルが入っています。"});
        m_operation.left = m_missing = sources.left;
        // A backup without files is none. But one that is updated has them all when the user has emptied the folders.
        m_isUpToDate = sources.files == 0 && sources.left.empty() && !m_run.create && IsThere(m_plan.archive());
        if (sources.files == 0 && !m_isUpToDate) sources.names.clear();
        m_foundNothing = sources.names.empty();
        std::vector<std::string> files;
        for (const ArcName& name : sources.names) files.push_back(fs::path(sources.baseFolder) / name.path);
        m_notes.push_back(TextOfMissingEdits(files));
        return m_operation.cancel ? ArcSources() : sources;
    }

    // A link alone must not take the place of what the archive has from behind it.
    static void leaveOut(const std::string& link, ArcSources& sources) {
        const auto isLink = [&](const ArcName& name) { return fs::path(sources.baseFolder) / name.path == link; };
        std::error_code unknown;
        const size_t count = std::erase_if(sources.names, isLink);
        if (!fs::is_directory(link, unknown)) sources.files -= static_cast<uint32_t>(count);
    }

    // The settings leave out old files by a date that may have been meant for something else. A backup that has them is
    // not replaced by one that lacks them.
    bool hasFilesLeftOutNow() const {
        const std::shared_ptr<ArcEntryMap> entries = ReadOlderArchive(m_plan.archive());
        const FileFilter filter(m_operation.choices.filter);
        for (uint32_t entry = 0; entries && entry < entries->size(); ++entry) {
            const ArcEntry& facts = (*entries)[entry];
            const bool isFile = !entries->isFolder(entry) && !S_ISLNK(facts.mode);
            if (isFile && facts.writeTime != NoTime && filter.isTooOld(facts.writeTime)) return true;
        }
        return false;
    }

    // What went into the archive before its job was to encrypt would stay readable for everybody.
    void encryptOlderEntries() {
        ArcFile archive{.path = m_plan.archive()};
        ArcOperation listing;
        std::shared_ptr<ArcEntryMap> entries;
        if (GetArc().ReadArchiveList(archive, listing, entries) != ArcDone || archive.type != ArchiveTypeCode::Zip)
            return;
        uint32_t entry = 0;
        while (entry < entries->size() &&
               (entries->isFolder(entry) || (*entries)[entry].encryption != EncryptState::None))
            ++entry;
        if (entry == entries->size()) return;
        const ArcResult result = ChangeZipPassword(archive, *m_operation.password, {}, m_operation);
        if (result.code != ArcDone) m_code = result.code;
    }

    int codeOf(const StoredFiles& stored) const {
        if (m_operation.cancel) return ArcCancelled;
        if (stored.sources.names.empty()) return m_isUpToDate ? ArcDone : ArcFailed;
        // On a terminal a missing password is no decision of the user's, and must be heard of.
        if (stored.result.code == ArcPasswordWrong && HasDisplay()) return ArcCancelled;
        return stored.result.code == ArcNothingToDo ? ArcDone : stored.result.code;  // all was up to date
    }

    std::optional<std::string> storedPassword() const {
        if (m_job.crypt == PresetJobOptions::NoCrypt || m_job.pass.empty()) return std::nullopt;
        std::string reason;
        const auto password =
            RunOnWorker([&] { return DecipherSecret(BlockFromText(m_job.pass).value_or(""), reason); });
        if (password && !password->empty()) return password;
        AppMessageBox(ToQString("保存されたパスワードを読み出せません。\n\n" + reason), Box::Warning, m_owner);
        return std::nullopt;
    }

    // The file is read again: the job may have been changed or moved while it ran.
    void storePassword() const {
        std::string reason;
        const auto block =
            RunOnWorker([&] { return EncipherSecret(*m_operation.password, SecretUse::Unattended, reason); });
        if (!block) {
            AppMessageBox(ToQString("パスワードを保存できません。\n\n" + reason), Box::Warning, m_owner);
            return;
        }
        ChangePresetIni(m_owner, [&](IniFile& file) {
            const std::vector<int> numbers = FindPresetJobs(file, {m_job});
            PresetJobOptions now = numbers.empty() ? PresetJobOptions() : ReadPresetJob(file, numbers.front());
            if (now.crypt == PresetJobOptions::NoCrypt) return false;
            now.pass = BlockToText(*block);
            for (const auto& [crypt, method] : encryptionMethods) {
                if (m_operation.choices.encryptionMethod == method) now.crypt = crypt;
            }
            WritePresetJob(file, numbers.front(), now);
            return true;
        });
    }

    void report() const {
        if (m_run.showsLog && m_code == ArcDone && m_job.format == PresetJobOptions::Lzh && HasDisplay())
            QApplication::beep();
        std::string log = m_operation.log;
        if (m_code == ArcDone && log.empty()) log = m_plan.archive() + ": 新しい項目はありません。\n";
        if (m_code == ArcDone && GetProfileInt({"Option", "NewerOnly"}))  // the user may have forgotten it
            log += "\n※ オプションで指定した日時より古いファイルは格納していません。\n";
        for (const std::string& note : m_notes) {
            if (!note.empty() && HasDisplay()) log += "\n※ " + note + "\n";
            if (!note.empty() && !HasDisplay())  // also in a run that prints no log
                std::cerr << "Kavoro: " << m_plan.archive() << ": " << note << '\n';
        }
        if (m_code == ArcDone) log += "\n--\nBackup completed successfully.\n";
        if (m_run.showsLog && !log.empty()) ShowOrPrintLog(m_owner, {.text = log, .type = LogWindowType::Output});
        const bool isTold = m_code == ArcSomeFailed;  // each item with its reason
        if (m_code == ArcDone || m_code == ArcCancelled || isTold) return;
        std::string text = "'" + m_plan.archive() + "'\n\n" + GetText(Str::CouldNotCompress);
        if (m_code == ArcPasswordWrong) text += "\nパスワードが入力されていないか、間違っています。";
        if (m_foundNothing) text += "\n" + GetText(Str::NothingToCompress) + "\n" + FailuresToTell(m_missing);
        AppMessageBox(ToQString(text), Box::Warning, m_owner);
    }

    QWidget* const m_owner;
    const PresetJobOptions& m_job;
    const PresetRun& m_run;
    const CompressPlan m_plan;
    ArcOperation m_operation;
    std::vector<ArcFailure> m_missing;
    std::vector<std::string> m_notes;  // of databases, disks and files that the user may miss; empty ones say nothing
    bool m_foundNothing = false, m_isUpToDate = false;
    int m_code = ArcFailed;
};

}  // namespace

int RunPresetJob(QWidget* owner, int number, const PresetJobOptions& job, const PresetRun& run) {
    if (!job.arcName.empty() && !job.files.empty()) return JobRun(owner, job, run).start();
    const Str lack = job.arcName.empty() ? Str::JobWithoutArchiveName : Str::JobWithoutFileList;
    const QString section = QString("[Compress%1]\n\n").arg(number);
    AppMessageBox(section + Tr(lack) + "\n" + Tr(Str::SettingsNotFound), Box::Warning, owner);
    return ArcFailed;
}
