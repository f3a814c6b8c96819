/*
 * Puts a SiteError into words for the user: line() and message() join the general text of the
 * code, from textOf(), with the detail, each in its own way. LocalError() and ServerWords() turn a
 * system's or server's report into text fit for such a detail.
 */
#include "ftp/client/site_error.h"

#include <algorithm>

#include "common/base/disk_full.h"
#include "common/text/texts.h"
#include "ftp/client/name_coding.h"

namespace {

// Empty for None and Other, so an Other without detail gives an empty line.
std::string textOf(SiteError::Code code) {
    switch (code) {
        case SiteError::Timeout:
            return GetText(Str::ErrorTimeout);
        case SiteError::Refused:
            return GetText(Str::ErrorExtendedFromServer);
        case SiteError::NameNotResolved:
            return GetText(Str::ErrorServerNameNotResolved);
        case SiteError::WrongUser:
            return GetText(Str::ErrorWrongUserName);
        case SiteError::WrongPassword:
            return GetText(Str::ErrorWrongPassword);
        case SiteError::LoginFailed:
            return GetText(Str::ErrorLoginFailed);
        case SiteError::CannotConnect:
            return GetText(Str::ErrorCannotConnect);
        case SiteError::Aborted:
            return GetText(Str::ErrorConnectionAborted);
        case SiteError::Reset:
            return GetText(Str::ErrorConnectionReset);
        case SiteError::TryAgain:
            return GetText(Str::ErrorForceRetry);
        case SiteError::TransferBroken:
            return GetText(Str::ErrorFtpSessionDropped);
        case SiteError::NoPassiveMode:
            return GetText(Str::ErrorNoPassiveMode);
        case SiteError::Cut:
            return "サーバーがファイルの一覧をすべて返さないため、見えないファイルがあります。";
        case SiteError::Cancelled:
        case SiteError::Stopped:
            return GetText(Str::ErrorOperationCancelled);
        case SiteError::None:
        case SiteError::Other:
            break;
    }
    return {};
}

}  // namespace

std::string SiteError::line() const {
    if (detail.empty()) return textOf(code);
    return code == Other || code == Refused ? detail : textOf(code) + " (" + detail + ")";
}

std::string SiteError::message() const {
    // Negative codes, such as Cut with -3, get no number. A Timeout begins with "Error: 12002",
    // and Refused has its general text before the detail here, unlike in line().
    if (code < None) return line();
    return "Error: " + std::to_string(code) + "\n\n" + textOf(code) + (detail.empty() ? "" : "\n" + detail);
}

SiteError LocalError(const std::error_code& reason) {
    // Other whatever the reason, so concernsItem() holds and isOfLine() does not.
    return {SiteError::Other, SystemErrorText(reason), isDiskFull(reason)};
}

std::string ServerWords(const std::string& bytes) {
    // Counts the server's bytes before decoding; the decoded text may be longer.
    constexpr size_t longest = 300;
    const std::string start = bytes.substr(0, longest);
    std::string text = DecodeText(start, DetectNameEncoding(start));
    // Compared as unsigned: where char is signed, bytes from 0x80 up would be negative and blanked
    // too.
    std::replace_if(
        text.begin(), text.end(), [](unsigned char byte) { return byte < ' '; }, ' ');
    return text;
}
