/*
 * Turns failed commands and unreadable archives into messages for the user. TellFailures serves a
 * command that has run: it drops the outcomes that need no word, picks a text by the result code
 * if no failures are listed, and otherwise shows the list. If the result also points to a missing
 * library, the text goes to CNotDLLMsg instead of a plain box. The other functions serve the
 * listing of an archive and the gathering of files to pack.
 */
#include "app/archiver/messages.h"

#include "app/archiver/missing.h"
#include "common/archives/failures.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/look/tell_at_end.h"
#include "common/text/path_words.h"

namespace {
// The result code decides first, and the command letter only for codes that the switch leaves
// open: 'a' and 'f' give the words for compressing, 'x' those for extracting, any other letter the
// general ones.
std::string reasonOf(const ArcCommand& command, int code) {
    switch (code) {
        case ArcNoSuchFile:
            return FormatText(Str::NamedItemNotFound, command.archive);
        case ArcDataError:
        case ArcTableError:
        case ArcHeaderError:
        case ArcDamaged:
        case ArcDgcaError:
            return command.archive + "\n\n" + GetText(Str::ArchiveIsBroken);
        case ArcImpossible:
            return "'" + command.archive + "'\n\nこの形式の書庫では、この操作はできません。";
        default:
            break;
    }
    const bool adds = command.letter == 'a' || command.letter == 'f';
    if (adds || command.letter == 'x')
        return command.archive + "\n\n" + GetText(adds ? Str::CouldNotCompress : Str::CouldNotExtract);
    return FormatText(Str::UnsupportedOrBrokenArchive, command.archive);
}

// Looks only at the first failure. No reason at all, or one of the two general ones, adds nothing
// to the standard text.
bool sayLittle(const std::vector<ArcFailure>& failures) {
    const std::string reason = failures.empty() ? "" : failures.front().reason;
    return reason.empty() || reason == GetText(Str::NotRecognisedAsArchive) || reason == GetText(Str::ArchiveIsBroken);
}

// The failures name each missing file, unless the run broke off, as on a full disk: then only the one it stopped at.
std::string whatIsMissing(const ArcResult& result) {
    if (result.files == 0) return GetText(Str::CouldNotExtract);
    return result.code == ArcFailed ? "途中で解凍が止まりました。残りの項目は解凍されていません。"
                                    : "解凍できなかった項目があります。";
}

constexpr const char* allFiltered =
    "除外フィルタ (除外ファイルまたは指定日時) により、選択した項目のファイルはすべて対象外になりました。";

}  // namespace

void TellUnreadable(const std::string& archive, const std::error_code& reason) {
    ShowSystemErrorBox(reason, ToQString(archive));
}

void TellUnsupported(const std::string& archive, const std::vector<ArcFailure>& failures) {
    if (!sayLittle(failures)) return TellDamaged(archive, failures);
    AppMessageBox(Tr(Str::UnsupportedOrBrokenArchive, archive), Box::Error);
}

void TellDamaged(const std::string& archive, const std::vector<ArcFailure>& failures) {
    // With an empty list a failure is made up from the archive's path, so front() is not called on
    // an empty vector.
    const ArcFailure reason = failures.empty() ? ArcFailure{archive, GetText(Str::ArchiveIsBroken)} : failures.front();
    AppMessageBox(ToQString(reason.path + "\n\n" + reason.reason), Box::Warning);
}

std::string FailuresToTell(const std::vector<ArcFailure>& failures) {
    return FailureLines(failures, HasDisplay() ? MostFailuresInBox : failures.size());
}

void TellNothingToAdd(const std::vector<ArcFailure>& left, bool isAllFiltered) {
    std::string text = GetText(Str::NothingToCompress);
    if (isAllFiltered) text += std::string("\n\n") + allFiltered + "\n" + WhereFiltersAreSet;
    if (!left.empty()) text += "\n\n" + FailuresToTell(left);
    AppMessageBox(ToQString(text), Box::Warning);
}

bool MayAddOnlyFolders() {
    const QString text = QString(allFiltered) + "\n書庫には、フォルダだけが入ります。\n" + WhereFiltersAreSet;
    // Only here is there a question, with Cancel as the default button. Otherwise the same text is
    // shown as a plain warning and the caller goes on.
    if (HasDisplay() && !IsToldAtEnd())
        return AppMessageBox(text + "\n\n続けますか？", Box::OkCancel | Box::Warning | Box::SecondDefault) ==
               Button::Ok;
    AppMessageBox(text, Box::Warning);
    return true;
}

bool TellFailures(const ArcCommand& command, const ArcResult& result, bool isShown, const std::string& notice) {
    if (result.code == ArcCancelled || result.code == ArcNothingToDo) return false;
    const std::string beginning = notice.empty() ? "" : notice + "\n\n";
    if (result.failures.empty()) {
        // A sound LZH without end mark is the test's business, and whoever gave no password knows it.
        if (result.code == ArcDone || result.code == ArcEndMarkMissing || result.code == ArcPasswordWrong ||
            result.code == ArcSomeFailed)
            return false;
        AppMessageBox(ToQString(beginning + reasonOf(command, result.code)), Box::Error);
        return true;
    }
    // The message grows from the back: the failures, before them the summary of an extraction,
    // then the notice, and in front of it all the archive's name if it is still needed.
    std::string text = FailuresToTell(result.failures);
    if (command.letter == 'x') text = whatIsMissing(result) + "\n\n" + text;
    text.insert(0, beginning);
    // The first failure serves as the name only if it is about the archive itself and no notice
    // stands above it.
    const bool isNamed =
        isShown || !HasDisplay() || (notice.empty() && result.failures.front().path == command.archive);
    if (command.letter == 'x' && !isNamed) text = "'" + LastPart(command.archive) + "'\n\n" + text;
    if (std::optional<MissingPart> part = FindMissingPart(result)) {
        part->text = text + "\n\n" + part->text;
        CNotDLLMsg::tell(*part);
        return true;
    }
    AppMessageBox(ToQString(text), Box::Warning);
    return true;
}
