/*
 * Collects the results of several tests into one log and one verdict. Each archive added puts its
 * text at the end of m_log and raises the counters, from which show() builds the summary and
 * isGood() decides. An archive counts as damaged or as untested, never as both, and a sound one as
 * neither.
 */
#include "app/operations/test_report.h"

#include "app/archiver/missing.h"
#include "app/dialogs/log_window.h"
#include "common/text/texts.h"

namespace {

// One archive's line in the log, with what is wrong below it.
std::string logLine(const std::string& archive, const ArcResult& result) {
    std::string text;
    switch (result.code) {
        case ArcDone:
            text = FormatText(Str::LogCheckOk, archive);
            // The archive still counts as sound; the note only follows its line.
            if (const std::string note = HeaderNote(result); !note.empty()) text += "    " + note + "\n";
            break;
        case ArcEndMarkMissing:
            text = "'" + archive + "'  ==> " + GetText(Str::EndMarkMissing) + "\n";
            break;
        case ArcCancelled:
            // Returns at once, so failures and a missing part found before the stop are not
            // listed.
            return "'" + archive + "'  ..break,\n\n" + GetText(Str::OperationStopped) + "\n";
        case ArcDataError:
            text = "'" + archive + "'  ==> crc error!\n";
            break;
        case ArcTableError:
            text = "'" + archive + "'  ==> broken huhhman code!\n";
            break;
        case ArcHeaderError: {  // ZIP archives have the same code for damaged data, and name the entries then
            // The first failure decides: with the path "a.txt" the line says crc error, with an
            // empty path or no failures at all it says header crc error.
            const bool namesEntries = !result.failures.empty() && !result.failures.front().path.empty();
            text = "'" + archive + (namesEntries ? "'  ==> crc error!\n" : "'  ==> header crc error!\n");
            break;
        }
        case ArcDamaged:
        case ArcDgcaError:
            text = FormatText(Str::LogArchiveBroken, archive);
            break;
        case ArcPasswordWrong:
            text = "'" + archive + "'  ==> パスワードが入力されていないか、間違っているため、検査できませんでした。\n";
            break;
        case ArcImpossible:
            text = FormatText(Str::LogTestNotSupported, archive);
            break;
        default:
            text = FormatText(Str::LogSomeErrorFound, archive);
    }
    // Runs after ArcDone too, so whatever failures a result carries get into the log, without a
    // limit on their number.
    for (const ArcFailure& failure : result.failures)
        text += "    " + (failure.path.empty() ? "" : failure.path + ": ") + failure.reason + "\n";
    if (const auto part = FindMissingPart(result)) text += "\n" + WordsOf(*part) + "\n\n";
    return text;
}

}  // namespace

std::string HeaderNote(const ArcResult& result) {
    if (!result.headersDamaged) return {};
    const std::string warning = GetText(Str::HeaderPartlyBroken);  // its other lines tell of the repair
    // Without a line break find_first_of() gives npos, and substr() then keeps the whole text.
    return warning.substr(0, warning.find_first_of("\r\n"));
}

void TestReport::add(const std::string& archive, const ArcResult& result) {
    m_log += logLine(archive, result);
    ++m_archives;
    // These codes say nothing about the contents, so they must not make the archive look damaged.
    const bool isUntested =
        result.code == ArcPasswordWrong || result.code == ArcImpossible || result.code == ArcCancelled;
    if (!isSound(result)) ++(isUntested ? m_untested : m_damaged);
}

// For an archive that has no ArcResult. It goes into the total as well, so the numbers in the
// verdict fit together.
void TestReport::addUntestable(const std::string& archive, const std::string& reason) {
    m_log += FormatText(Str::LogTestNotSupported, archive) + "    " + reason + "\n";
    ++m_archives;
    ++m_untested;
}

void TestReport::show(QWidget* owner) const {
    // Five archives with one damaged and two untested give "5 個の書庫のうち、1 個に問題があります。2
    // 個は検査できませんでした。". A report without archives is good as well, and only isEmpty() tells it from
    // a real success.
    QString verdict = QString("%1 個の書庫を検査しました。すべて正常です。").arg(m_archives);
    if (!isGood()) verdict = QString("%1 個の書庫のうち、").arg(m_archives);
    if (m_damaged) verdict += QString("%1 個に問題があります。").arg(m_damaged);
    if (m_untested) verdict += QString("%1 個は検査できませんでした。").arg(m_untested);
    ShowLogWindow(owner, {.text = m_log, .type = LogWindowType::Test, .verdict = verdict, .isGood = isGood()});
}
