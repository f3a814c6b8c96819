/*
 * Tests the shown archive and opens the log window with a verdict in words. What the window needs
 * is gathered in `log` while the operation runs; the inner block ends that operation before the
 * window opens. No window comes when the user has cancelled, or when running.missing has something
 * in it.
 */
#include "app/operations/test_archive.h"

#include <algorithm>

#include "app/archiver/arc.h"
#include "app/archiver/missing.h"
#include "app/dialogs/log_window.h"
#include "app/document/document.h"
#include "app/document/running.h"
#include "app/document/work_archives.h"
#include "common/look/text.h"

namespace {

constexpr size_t mostNamed = 100;

QString verdictOf(const std::string& archive, const ArcResult& result) {
    // These two codes settle the verdict alone, even if failures came with them.
    if (result.code == ArcDone) return "書庫は正常です。";
    if (result.code == ArcEndMarkMissing) return Tr(Str::EndMarkMissing);
    if (result.failures.empty()) {
        return result.code == ArcPasswordWrong
                   ? "パスワードが入力されていないか、間違っているため、検査できませんでした。"
               : result.code == ArcSomeFailed ? "検査できなかった項目があります。"
                                              : Tr(Str::ArchiveIsBroken);
    }
    // One with the archive's own path tells of the whole, as that more may be missing.
    const auto items = std::ranges::count_if(result.failures, [&](const auto& each) { return each.path != archive; });
    // With three failures, one of them under the archive's own path, the text says 2. If that one
    // stands alone the count is 0, and the archive as a whole is called broken.
    QString text = items > 0 ? QString("%1 個の項目に問題があります。").arg(items) : Tr(Str::ArchiveIsBroken);
    // The limit is for the list only: the count above includes what is not named.
    for (size_t at = 0; at < result.failures.size() && at < mostNamed; ++at) {
        const ArcFailure& failure = result.failures[at];
        text += ToQString("\n" + (failure.path.empty() ? "" : failure.path + ": ") + failure.reason);
    }
    if (const auto part = FindMissingPart(result)) text += ToQString("\n\n" + WordsOf(*part));
    return text;
}

}  // namespace

void TestArchive(CKAVORODoc& document, QWidget* owner) {
    CLogWindowParam log{.type = LogWindowType::Test};
    {
        RunningOperation running(document, OperationKind::Test);
        if (!running) return;
        log.archive = running.tab->path;
        ArcResult result = GetArc().Command(GetArc().MakeCommand(running.kind, *running.tab), running);
        if (result.code == ArcCancelled || !running.missing.empty()) return;
        log.text = WithShownPaths(document, std::move(result.log));
        log.counts = running.counts;
        log.verdict = ToQString(running.tab->title) + "\n" + verdictOf(log.archive, result);
        // Stricter than isSound(): an archive without its end mark isn't shown as good here.
        log.isGood = result.code == ArcDone;
    }
    ShowLogWindow(owner, log);
}
