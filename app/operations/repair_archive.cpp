#include "app/operations/repair_archive.h"

#include <algorithm>
#include <filesystem>
#include <iostream>

#include "app/archiver/arc.h"
#include "app/archiver/engine.h"
#include "app/archiver/messages.h"
#include "app/archiver/rar_program.h"
#include "app/core/file_dialogs.h"
#include "app/dialogs/log_window.h"
#include "app/document/document.h"
#include "app/document/running.h"
#include "app/document/work_archives.h"
#include "app/operations/test_report.h"
#include "common/archives/password_wanted.h"
#include "common/archives/repaired_path.h"
#include "common/archives/volumes.h"
#include "common/archives/zip_header_errors.h"
#include "common/files/disk_names.h"
#include "common/files/move_file.h"
#include "common/files/safe_file.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/settings/profile.h"

namespace fs = std::filesystem;

namespace {

int tell(const QString& text, int flags, QWidget* owner) {
    return AppMessageBox(text, flags | Box::Help, owner, {.helpTopic = "REPAIR.htm"});
}

// Good news, so a script finds it on standard output.
void tellSound(QWidget* owner, bool lacksPassword) {
    QString text = Tr(Str::ZipHeaderNoErrors);
    if (lacksPassword) text += "\n\n暗号化された項目のデータは、パスワードがないため確認していません。";
    if (HasDisplay())
        tell(text, Box::Information, owner);
    else
        std::cout << FromQString(text) << "\n";
}

// A test of a ZIP archive ends where the user has no password. One without any finds what is damaged behind that, and
// what the first had opened before counts, too.
void testWithoutPassword(ArcCommand test, ArcOperation& operation, ArcResult& tested) {
    test.password = "";
    std::vector<ArcFailure> damaged = std::exchange(tested, GetArc().Command(test, operation)).failures;
    for (ArcFailure& other : tested.failures)
        if (!std::ranges::count(damaged, other.path, &ArcFailure::path)) damaged.push_back(std::move(other));
    std::erase_if(damaged, [wrong = GetText(Str::WrongPassword)](const ArcFailure& one) {
        return one.reason == PasswordWantedText || one.reason == wrong;
    });
    tested.failures = std::move(damaged);
}

// Sound headers need no repair, and cannot help data that are damaged. Without a password only those of entries that
// need none can be found so.
int tellOfData(const ArcFile& file, ArcOperation& operation, QWidget* owner) {
    const OperationKind kind = std::exchange(operation.kind, OperationKind::Test);  // the failures are told here
    const ArcCommand test = GetArc().MakeCommand(OperationKind::Test, file);
    ArcResult tested = GetArc().Command(test, operation);
    const bool lacksPassword = tested.code == ArcPasswordWrong;
    if (lacksPassword && file.type == ArchiveTypeCode::Zip) testWithoutPassword(test, operation, tested);
    operation.kind = kind;
    if (tested.code == ArcCancelled) return ArcCancelled;
    if (isSound(tested) || (lacksPassword && tested.failures.empty())) {
        tellSound(owner, lacksPassword);
        return ArcNothingToDo;
    }
    const std::string text = "ヘッダは正常ですが、データが壊れている項目があります。修復することはできません。\n\n";
    tell(ToQString(text + FailuresToTell(tested.failures)), Box::Warning, owner);
    return ArcDamaged;
}

std::vector<std::string> possibleResults(const ArcFile& file) {
    if (file.type == ArchiveTypeCode::Rar) return ResultsOfRarRepair(file.path);
    return {RepairedPath(file.path)};
}

// The program rar saves damaged data as they are and says nothing of them. Without the library for them nor the
// password nobody can say more.
void addDamaged(const std::string& repaired, ArcOperation& operation, ArcResult& result) {
    if (!RunOnWorker([&] { return IsWholeRar(repaired); })) return;
    std::error_code trouble;
    const ArcFile file = RunOnWorker([&] { return GetArc().GetArcType(repaired, trouble); });
    const OperationKind kind = std::exchange(operation.kind, OperationKind::Test);  // the failures are told later
    const ArcResult tested = GetArc().Command(GetArc().MakeCommand(OperationKind::Test, file), operation);
    operation.kind = kind;
    if (!tested.missing.empty() || tested.code == ArcPasswordWrong || tested.code == ArcCancelled) return;
    result.failures.insert(result.failures.end(), tested.failures.begin(), tested.failures.end());
}

// False: there is nothing to repair or the user does not want it, and has been told.
bool confirmZipRepair(const ArcFile& file, ArcOperation& operation, QWidget* owner) {
    constexpr int sound = 1;
    if (!GetArc().CheckDll(file.type, &operation)) return false;
    // The repair says what it is, and whether the data of sound headers are damaged.
    if (file.isEmpty || RunOnWorker([&] { return GetArc().CheckArchive(file); }) == sound) return true;
    if (file.container != ArcFile::Plain) return true;  // the repair refuses it with the reason
    const auto kind = static_cast<uint16_t>(LoadEngine()->headerError());
    const QString error = kind ? QString("\n\nError: ") + ZipHeaderErrorText(kind) : QString();
    return tell(Tr(Str::ZipHeaderErrorsRepairQuestion) + error, Box::YesNo | Box::Warning, owner) == Button::Yes;
}

std::string chooseArchive(QWidget* owner) {
    const std::vector<std::string> chosen = ShowFileDialog({.owner = owner,
                                                            .title = Tr(Str::ChooseArchiveToRepairTitle),
                                                            .types = {{"zip, cab, rar", "*.zip *.cab *.rar"}}});
    return chosen.empty() ? std::string() : chosen.front();
}

// What lies beside the copy of an entry goes with it, so the user says where the repaired archive is to be. Without an
// answer it stays where it is, and is offered again when the outer archive is closed.
std::string broughtHome(const std::string& repaired, QWidget* owner) {
    if (!HasNoOwnPlace(repaired) || !HasDisplay()) return repaired;
    const fs::path name = fs::path(repaired).filename();
    const std::string folder = NearestFolder(GetProfileString({"Folders", "SaveDir"}));
    const std::vector<std::string> chosen =
        ShowFileDialog({.owner = owner,
                        .title = "修復した書庫の保存先",
                        .start = folder,
                        .types = {{"書庫ファイル", "*" + ToQString(name.extension())}},
                        .mode = FileRequest::Save,
                        .name = MakeUniqueName(folder, name)});
    if (chosen.empty()) return repaired;
    const bool replaces = IsThere(chosen.front());  // which the user has agreed to
    std::error_code trouble;
    const bool isMoved = RunOnWorker([&] {
        TakeRightsOfPlace(repaired, chosen.front());
        if (replaces && !FlushFile(repaired, trouble)) return false;  // the rename may reach the disk before it
        return MoveFile(repaired, BehindLinks(chosen.front()), replaces, trouble);
    });
    if (isMoved) return chosen.front();
    ShowSystemErrorBox(trouble, ToQString(chosen.front()), owner);
    return repaired;
}

}  // namespace

RepairedArchive RepairAndTell(const ArcFile& file, ArcOperation& operation, QWidget* owner) {
    if (file.type != ArchiveTypeCode::Zip && file.type != ArchiveTypeCode::Cab &&
        file.type != ArchiveTypeCode::CabSfx && file.type != ArchiveTypeCode::Rar) {
        tell(ToQString(file.path + "\n\n修復できるのは ZIP、CAB、RAR の書庫だけです。"), Box::Warning, owner);
        return {ArcImpossible};
    }
    std::vector<std::pair<std::string, FileStamp>> before;
    for (const std::string& path : possibleResults(file)) before.emplace_back(path, fileStamp(path));
    ArcResult result = GetArc().RepairZip(file, operation);
    operation.status.clear();  // the log is shown while the operation lasts
    if (operation.changed) operation.changed();
    RepairedArchive repaired{result.code};
    if (result.code == ArcNothingToDo) repaired.code = tellOfData(file, operation, owner);
    if (result.code != ArcDone && result.code != ArcSomeFailed) return repaired;
    for (const auto& [path, stamp] : before) {
        if (fileStamp(path) != stamp) repaired.path = path;
    }
    if (file.type == ArchiveTypeCode::Rar && !repaired.path.empty()) addDamaged(repaired.path, operation, result);
    if (!result.failures.empty()) repaired.code = ArcSomeFailed;
    if (!repaired.path.empty()) repaired.path = broughtHome(repaired.path, owner);
    QString verdict = repaired.path.empty() ? "修復できませんでした。"
                                            : "修復した書庫を '" + ToQString(fs::path(repaired.path).filename()) +
                                                  "' に保存しました。元の書庫は変更していません。";
    if (!result.failures.empty())
        verdict += QString("\n%1 個の項目は復元できませんでした。").arg(result.failures.size());
    else if (result.code == ArcSomeFailed && file.type == ArchiveTypeCode::Zip)
        verdict += "\n書庫の末尾が欠けているため、他にも項目があった可能性があります。";
    std::string text = result.log;
    for (const ArcFailure& failure : result.failures) text += failure.path + ": " + failure.reason + "\n";
    if (repaired.path.empty()) repaired.code = ArcFailed;
    ShowOrPrintLog(
        owner, {.text = text, .type = LogWindowType::Output, .verdict = verdict, .isGood = repaired.code == ArcDone});
    return repaired;
}

void OnRepairArchive(CKAVORODoc& document, QWidget* owner) {
    RunningOperation running(document, OperationKind::Repair);
    if (!running) return;
    const bool isShown = !running.tab->path.empty() && !running.tab->isSite() && !running.tab->isNew;
    const std::string path = isShown ? running.tab->path : chooseArchive(owner);
    if (path.empty()) return;
    std::error_code trouble;
    const ArcFile file = RunOnWorker([&] { return GetArc().GetArcType(path, trouble); });
    if (trouble) return TellUnreadable(path, trouble);
    if (file.type == ArchiveTypeCode::Zip && !confirmZipRepair(file, running, owner)) return;
    const RepairedArchive repaired = RepairAndTell(file, running, owner);
    if (!repaired.path.empty()) document.openWhenIdle(repaired.path);
}
