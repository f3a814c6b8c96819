#include "app/operations/virus_check.h"

#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <QTimer>
#include <QWidget>
#include <algorithm>
#include <filesystem>
#include <memory>

#include "app/archiver/may_change.h"
#include "app/archiver/missing.h"
#include "app/core/stage_folder.h"
#include "app/dialogs/log_window.h"
#include "app/dialogs/virus_report.h"
#include "app/document/document.h"
#include "app/document/running.h"
#include "app/operations/work_copies.h"
#include "common/base/descriptor.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/process/launch.h"
#include "common/process/process.h"
#include "common/settings/profile.h"

namespace {

bool isClamAv(const std::filesystem::path& scanner) {
    return scanner.filename() == "clamscan";
}

// Left to itself it passes over what lies in sub-folders, is large or is encrypted, and calls it clean. Since it tells
// of each limit that it reaches, an archive of many files must not reach one. Of folders that lie too deep it says
// nothing.
constexpr const char* wholeClamScan[] = {
    "--recursive",   "--max-dir-recursion=9999", "--max-filesize=2047M",    "--max-scansize=0",
    "--max-files=0", "--max-scantime=0",         "--alert-exceeds-max=yes", "--alert-encrypted-archive=yes"};

std::string outputOf(int file) {
    std::string text(static_cast<size_t>(std::max<off_t>(lseek(file, 0, SEEK_END), 0)), '\0');
    text.resize(static_cast<size_t>(std::max<ssize_t>(pread(file, text.data(), text.size(), 0), 0)));
    return text;
}

// Scanners with a window of their own write nothing. Those for the console would be heard by nobody.
void tellResult(QWidget* owner, const std::string& scanner, int status, const std::string& output) {
    const bool isGood = WIFEXITED(status) && WEXITSTATUS(status) == 0;
    if (isGood && output.empty()) return;
    const QString found = "ウイルスが見つかったか、検査に失敗しました (終了コード %1)。下の結果を確認してください。";
    const QString verdict = isGood              ? ToQString(scanner) + " は正常に終了しました。"
                            : WIFEXITED(status) ? found.arg(WEXITSTATUS(status))
                                                : Tr(Str::OperationStopped);
    ShowLogWindow(owner, {.text = output, .type = LogWindowType::Output, .verdict = verdict, .isGood = isGood});
}

// `contents` stays as long as the window: a scanner may have handed its work to another program when it ends.
bool StartVirusScanner(QWidget* owner, const std::vector<std::string>& arguments,
                       const std::shared_ptr<StageFolder>& contents) {
    constexpr int pause = 200;  // milliseconds
    const auto output = std::make_shared<Descriptor>(memfd_create("scanner", MFD_CLOEXEC));
    std::error_code trouble;
    const pid_t scanner = StartProcess({.arguments = arguments, .output = output->get()}, trouble);
    ShowSystemErrorBox(trouble, Tr(Str::VirusScannerNotStarted), owner);
    if (scanner <= 0) return false;
    auto* watch = new QTimer(owner);
    watch->callOnTimeout(owner, [owner, watch, scanner, output, contents, name = arguments.front()] {
        int status = 0;
        if (waitpid(scanner, &status, WNOHANG) == 0) return;
        watch->stop();
        QString text = ToQString(outputOf(output->get()));
        if (contents) text.remove(ToQString(contents->path / ""));  // what is left names the entry
        output->reset();
        tellResult(owner, name, status, FromQString(text));
    });
    watch->start(pause);
    return true;
}

// Empty when the user has cancelled or been told why not.
std::string takeOutAll(CKAVORODoc& document, const StageFolder& folder) {
    ShowSystemErrorBox(folder.reason, Tr(Str::CannotCreateFolder));
    if (folder.reason) return {};
    RunningOperation running(document, OperationKind::ToWorkFolder);
    if (!running) return {};
    const std::vector<std::string> all = ExtractToTemp(*running.tab, {}, folder.path, CopyPaths::OwnNames, running);
    return all.empty() ? std::string() : all.front();
}

// A scanner knows programs and documents as a whole: it may recognise none of the parts into which they are taken
// apart. And what stands in front of an archive, as the program of a self-extractor, is in none of its entries.
bool isMoreThanItsEntries(const ArcFile& file) {
    using enum SevenZipFormatId;
    return file.container != ArcFile::Plain || file.dataOffset != 0 || file.headerKind == Compound ||
           file.headerKind == Pe || file.headerKind == Elf;
}

// One is set, and it is not there.
void tellMissingScanner() {
    const std::vector<std::string> set = SplitArguments(GetProfileString({"Editor", "ScanProgram"}));
    if (!set.empty()) RequireProgram(set.front(), isClamAv(set.front()) ? "clamav" : "");
}

}  // namespace

bool CheckForVirus(CKAVORODoc& document, QWidget* owner) {
    const ArcFile archive = document.current();
    std::string target = archive.path;
    if (StartVirusUploader(owner, target)) return false;
    std::vector<std::string> arguments = FindVirusScanner();
    if (arguments.empty()) {
        tellMissingScanner();
        if (AppMessageBox(Str::ConnectToVirusTotalQuestion, Box::YesNo | Box::Question, owner) == Button::Yes)
            OpenVirusReportOfFile(target);
        return false;
    }

    std::shared_ptr<StageFolder> contents;
    // A scanner calls a single part of a split archive clean, whatever it belongs to.
    if (GetProfileInt({"Editor", "ScanMode"}) != 0 || RunOnWorker([&] { return IsSplitArchive(archive); })) {
        contents = std::make_shared<StageFolder>("scan");
        target = takeOutAll(document, *contents);
        if (target.empty()) return false;
    }
    if (isClamAv(arguments.front()))
        arguments.insert(arguments.end(), std::begin(wholeClamScan), std::end(wholeClamScan));
    for (std::string& option : SplitArguments(GetProfileString({"Editor", "ScanOption"})))
        arguments.push_back(std::move(option));
    arguments.push_back(target);
    if (contents && isMoreThanItsEntries(archive)) arguments.push_back(archive.path);
    return StartVirusScanner(owner, arguments, contents);
}
