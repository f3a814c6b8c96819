/*
 * Finds the archives that a request names and tells the user how it went. With a display, refusals
 * are message boxes; without one, results go to the standard output and troubles to the error
 * output, so that a script can keep them apart. The functions that report a failure also return
 * the exit code, which lets a caller end with them in one step.
 */
#include "app/shellops/reports.h"

#include <algorithm>
#include <filesystem>
#include <iostream>
#include <set>

#include "app/archiver/arc.h"
#include "app/operations/extract_command.h"
#include "app/shellops/job.h"
#include "common/archives/volumes.h"
#include "common/files/folders.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/settings/store.h"
#include "common/text/texts.h"

namespace fs = std::filesystem;

namespace {

const char* reasonOf(const ArcResult& result) {
    if (result.code == ArcCancelled) return "処理を中止しました。";
    if (result.code == ArcPasswordWrong) return "パスワードが入力されていないか、間違っています。";
    // Some files were done although the whole failed, so the message speaks of items and not of
    // the archive.
    return result.code == ArcSomeFailed || result.files > 0 ? "処理できなかった項目があります。"
                                                            : "処理できませんでした。";
}

}  // namespace

std::optional<ArcFile> FindRequestedArchive(const std::string& given, std::string& reason) {
    std::error_code trouble;
    const std::string path = archiveOfPart(FullPath(given));
    ArcFile file;
    // A missing file leaves trouble clear, so the reason is put in by hand; a folder that can't be
    // searched sets it itself.
    if (fs::exists(path, trouble))
        file = GetArc().GetArcType(path, trouble);
    else if (!trouble)
        trouble = std::make_error_code(std::errc::no_such_file_or_directory);
    // An empty archive may have no known type and is accepted all the same. The reason is written
    // only on failure.
    if (!trouble && (file.type != ArchiveTypeCode::Unknown || file.isEmpty)) return file;
    reason = trouble                      ? SystemErrorText(trouble)
             : fs::is_fifo(path, trouble) ? "パイプからは読み込めません。先にファイルに保存してください。"
                                          : "書庫ファイルではないか、対応していない形式です。";
    return std::nullopt;
}

std::optional<ArcFile> OpenRequestedArchive(const std::string& given) {
    std::string reason;
    std::optional<ArcFile> file = FindRequestedArchive(given, reason);
    if (!file) RefuseRequest(given, reason);
    return file;
}

std::vector<std::string> OneNameForEachSet(std::span<const std::string> names) {
    std::vector<std::string> archives;  // of each name; on a slow share looking for it takes time
    for (const std::string& name : names) archives.push_back(archiveOfPart(FullPath(name)));
    // All archives must be known before the choice, since the beginning of a set may be named
    // after its other volumes.
    const std::set<std::string> given(archives.begin(), archives.end());
    std::set<std::string> taken;
    std::vector<std::string> sets;
    for (size_t at = 0; at < names.size(); ++at) {
        if (!taken.insert(archives[at]).second) continue;
        const std::string first = BeginningOfSet(archives[at]);
        // A later volume is dropped only if the beginning of its set was named, too; otherwise it
        // stays to stand for the set. What is returned is the name as given, not the path found
        // for it.
        if (first == archives[at] || !given.contains(first)) sets.push_back(names[at]);
    }
    return sets;
}

std::vector<std::string> EncryptedLast(std::vector<std::string> names) {
    if (!HasDisplay() || names.size() < 2) return names;
    RunOnWorker([&] {
        // True keeps a name in front. The order within both groups stays, and an archive that
        // can't be opened or judged counts as not encrypted, so that its trouble is reported in
        // its turn.
        std::stable_partition(names.begin(), names.end(), [](const std::string& name) {
            std::string reason;
            const std::optional<ArcFile> file = FindRequestedArchive(name, reason);
            using enum ArchiveTypeCode;  // others would be read whole for that, like a packed tar
            const bool mayBe = file && (file->type == Zip || file->type == SevenZip || file->type == Rar);
            return !mayBe || GetArc().IsEncrypted(*file) <= 0;
        });
    });
    return names;
}

void TellRequest(const std::string& line) {
    if (!HasDisplay()) std::cout << line << "\n";
}

int FailRequest(const std::string& what, const std::string& why) {
    std::cerr << "Kavoro: " << what << ": " << why << "\n";
    return exitFailed;
}

void TellOfDamagedSettings() {
    const std::string aside = HasDisplay() ? std::string() : SettingsStore::get().damagedFile();
    // Once the user has removed the damaged file, the message no longer appears.
    if (aside.empty() || !IsThere(aside)) return;
    std::cerr << "Kavoro: 設定ファイルが壊れていたので、除外するファイルなども最初の設定に戻りました。"
              << "壊れたファイル: " << aside << "\n";
}

int FailWithoutDisplay(const std::string& request) {
    return FailRequest(request, "ダイアログを開くにはディスプレイが必要です。");
}

// Gives exitFailed also for a wrong call; a caller that wants exitWrongCall returns that itself.
int RefuseRequest(const std::string& what, const std::string& why) {
    if (!HasDisplay()) return FailRequest(what, why);
    AppMessageBox(ToQString(what + "\n\n" + why), Box::Warning);
    return exitFailed;
}

int FinishRequest(const std::string& archive, const ArcResult& result) {
    return result.code == ArcDone ? exitDone : FailRequest(archive, reasonOf(result));
}

int FinishExtractRequest(const std::string& archive, const std::string& folder, const ArcOperation& operation) {
    // Renamed items are told first, because the returns below would skip them when the extraction
    // failed.
    const ArcResult& result = operation.result;
    // Who packs them again would have them beside the entries that they came from.
    if (!HasDisplay() && !result.renamed.empty())
        std::cerr << "Kavoro: " << archive << ": このディスクで使えない名前のため、" << result.renamed.size()
                  << " 個の項目を別の名前で解凍しました。例: " << result.renamed.front().path << "\n";
    if (HasDisplay() || result.code != ArcDone) return FinishRequest(archive, result);
    const std::string skipped = std::to_string(result.skipped) + " 個の項目を解凍しませんでした。";
    // Skipping is a success only where a rule for existing files was set. With 8 files done and 2
    // skipped, "/O:skip" gives both counts and exitDone; without a rule only the 2 are told, as a
    // failure.
    if (result.skipped > 0 && !operation.choices.overwrite) return FailRequest(archive, skipped);
    TellRequest(std::to_string(result.files) + " 個のファイルを " + folder + " に解凍しました。");
    if (result.skipped > 0) TellRequest(skipped);
    // A missing end mark is only a warning: what was there has been extracted, and the exit code
    // stays exitDone.
    if (LacksEndMark(operation.log))
        std::cerr << "Kavoro: " << archive << ": " << GetText(Str::EndMarkMissing)
                  << "後ろの項目が欠けているかもしれません。\n";
    return exitDone;
}
