#include "app/presets/run_preset.h"

#include <QApplication>
#include <algorithm>

#include "app/archiver/messages.h"
#include "app/dialogs/log_window.h"
#include "app/operations/create_archive.h"
#include "app/presets/preset_sources.h"
#include "common/files/folders.h"
#include "common/files/ini_file.h"
#include "common/look/message_box.h"
#include "common/look/work_dialog.h"
#include "common/look/worker.h"
#include "common/secrets/cipher.h"
#include "common/secrets/user_secrets.h"
#include "common/settings/profile.h"
#include "common/text/names.h"

namespace fs = std::filesystem;

namespace {

constexpr std::pair<PresetJobOptions::Crypt, const char*> encryptionMethods[] = {
    {PresetJobOptions::ZipCrypto, "ZipCrypto"},
    {PresetJobOptions::Aes128, "AES128"},
    {PresetJobOptions::Aes256, "AES256"}};

class PrepareDialog : public WorkDialog {
public:
    PrepareDialog(QWidget* owner, std::atomic<bool>& cancel) : WorkDialog(owner, "定型圧縮"), cancel(cancel) {
        column->addWidget(new QLabel("圧縮の準備をしています。しばらくお待ちください..."));
        QPushButton* stop = makeStopButton();
        stop->setText("中止(&A)");
        column->addWidget(stop, 0, Qt::AlignRight);
    }

private:
    void showNews() override {}
    void showStopping() override { cancel = true; }

    std::atomic<bool>& cancel;
};

CompressPlan planOf(const PresetJobOptions& job, const PresetRun& run) {
    fs::path path = FullPath(fs::path(job.baseFolder) / ExpandNameMacros(job.arcName, std::time(nullptr)));
    if (path.has_extension() && !EqualNoCase(path.extension().string(), job.extension()))
        path.replace_extension(job.extension());
    CompressPlan plan;
    plan.folder = path.parent_path();
    plan.name = path.filename();
    plan.existing = run.create ? CompressPlan::Replace : CompressPlan::Add;
    ArcChoices& choices = plan.choices;
    choices.overwrite = GetProfileInt({"Option", "Update"}) == 0 ? Overwrite::All : Overwrite::Newer;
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
        : owner(owner), job(job), run(run), plan(planOf(job, run)) {}

    int start() {
        if (!foldersAreThere()) return ArcFailed;
        operation.kind = OperationKind::Create;
        const std::optional<std::string> known = storedPassword();
        operation.password = known;
        CreationSteps steps;
        steps.collect = [this](const ArcFile& archive) { return collect(archive); };
        steps.stored = [this](const std::string&, const StoredFiles& stored) { code = codeOf(stored); };
        CreateArchives(owner, plan, operation, steps);
        const bool encrypts = job.crypt != PresetJobOptions::NoCrypt;
        if (code == ArcDone && encrypts && operation.password && operation.password != known) storePassword();
        report();
        return code;
    }

private:
    // The archive's folder is not made: it may belong on a disk that is not mounted.
    bool foldersAreThere() const {
        std::error_code ignored;
        if (!job.baseFolder.empty() && !fs::is_directory(job.baseFolder, ignored)) {
            AppMessageBox(ToQString(job.baseFolder + "\n\n") + Tr(Str::BaseFolderMissing), Box::Error, owner);
            return false;
        }
        const fs::path folder = FixedFolderOf(FullPath(fs::path(job.baseFolder) / job.arcName));
        if (fs::is_directory(folder, ignored)) return true;
        AppMessageBox(ToQString(folder / "") + "\n\n" + Tr(Str::DeviceNotReady), Box::Error, owner);
        return false;
    }

    ArcSources collect(const ArcFile& archive) {
        std::optional<PrepareDialog> preparing;
        if (owner) preparing.emplace(owner, operation.cancel).start();
        ArcSources sources = CollectPresetFiles(job, archive, operation);
        missing = sources.left;
        foundNothing = sources.names.empty();
        return operation.cancel ? ArcSources() : sources;
    }

    int codeOf(const StoredFiles& stored) const {
        if (operation.cancel) return ArcCancelled;
        if (stored.sources.names.empty()) return ArcFailed;
        // On a terminal a missing password is no decision of the user's, and must be heard of.
        if (stored.result.code == ArcPasswordWrong && HasDisplay()) return ArcCancelled;
        return stored.result.code == ArcNothingToDo ? ArcDone : stored.result.code;  // all was up to date
    }

    std::optional<std::string> storedPassword() const {
        if (job.crypt == PresetJobOptions::NoCrypt || job.pass.empty()) return std::nullopt;
        std::string reason;
        const auto password = RunOnWorker([&] { return DecipherSecret(BlockFromText(job.pass).value_or(""), reason); });
        if (password && !password->empty()) return password;
        AppMessageBox(ToQString("保存されたパスワードを読み出せません。\n\n" + reason), Box::Warning, owner);
        return std::nullopt;
    }

    // The file is read again: the job may have been changed or moved while it ran.
    void storePassword() const {
        std::string reason;
        const auto block =
            RunOnWorker([&] { return EncipherSecret(*operation.password, SecretUse::Unattended, reason); });
        if (!block) {
            AppMessageBox(ToQString("パスワードを保存できません。\n\n" + reason), Box::Warning, owner);
            return;
        }
        ChangePresetIni(owner, [&](IniFile& file) {
            const std::vector<int> numbers = FindPresetJobs(file, {job});
            PresetJobOptions now = numbers.empty() ? PresetJobOptions() : ReadPresetJob(file, numbers.front());
            if (now.crypt == PresetJobOptions::NoCrypt) return false;
            now.pass = BlockToText(*block);
            for (const auto& [crypt, method] : encryptionMethods) {
                if (operation.choices.encryptionMethod == method) now.crypt = crypt;
            }
            WritePresetJob(file, numbers.front(), now);
            return true;
        });
    }

    void report() const {
        if (run.showsLog && code == ArcDone && job.format == PresetJobOptions::Lzh && HasDisplay())
            QApplication::beep();
        std::string log = operation.log;
        if (code == ArcDone && log.empty()) log = plan.archive() + ": 新しい項目はありません。\n";
        if (code == ArcDone) log += "\n--\nBackup completed successfully.\n";
        if (run.showsLog && !log.empty()) ShowOrPrintLog(owner, {.text = log, .type = LogWindowType::Output});
        const bool isTold = code == ArcSomeFailed;  // each item with its reason
        if (code == ArcDone || code == ArcCancelled || isTold) return;
        std::string text = "'" + plan.archive() + "'\n\n" + GetText(Str::CouldNotCompress);
        if (code == ArcPasswordWrong) text += "\nパスワードが入力されていないか、間違っています。";
        if (foundNothing) text += "\n" + GetText(Str::NothingToCompress) + "\n" + FailuresToTell(missing);
        AppMessageBox(ToQString(text), Box::Warning, owner);
    }

    QWidget* const owner;
    const PresetJobOptions& job;
    const PresetRun& run;
    const CompressPlan plan;
    ArcOperation operation;
    std::vector<ArcFailure> missing;
    bool foundNothing = false;
    int code = ArcFailed;
};

}  // namespace

int RunPresetJob(QWidget* owner, int number, const PresetJobOptions& job, const PresetRun& run) {
    if (!job.arcName.empty() && !job.files.empty()) return JobRun(owner, job, run).start();
    const Str lack = job.arcName.empty() ? Str::JobWithoutArchiveName : Str::JobWithoutFileList;
    const QString section = QString("[Compress%1]\n\n").arg(number);
    AppMessageBox(section + Tr(lack) + "\n" + Tr(Str::SettingsNotFound), Box::Warning, owner);
    return ArcFailed;
}
