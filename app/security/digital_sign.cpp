/*
 * Signs a program by running osslsigncode on it and letting the signed copy take its place.
 * SignWithTool turns the request into command words, runs the tool, examines the copy, gives it
 * the original's mode, flushes it and moves it last. A stamp taken at the start and compared
 * before the move keeps another program's changes from being overwritten. CDigitalSign loads and
 * saves the choices behind this, and the name of its certificate file decides which key switches
 * the tool gets.
 */
#include "app/security/digital_sign.h"

#include <cctype>

#include "common/archives/probe.h"
#include "common/files/move_file.h"
#include "common/files/nearby_folder.h"
#include "common/files/safe_file.h"
#include "common/process/process.h"
#include "common/process/signature.h"
#include "common/settings/profile.h"
#include "common/text/names.h"
#include "common/text/texts.h"

namespace fs = std::filesystem;

namespace {

// Makes a PKCS #11 address from a token's label. Bytes other than letters and digits are
// percent-encoded, so "My Key" becomes "pkcs11:token=My%20Key;type=private".
std::string keyAddress(const std::string& container) {
    if (container.starts_with("pkcs11:")) return container;
    std::string label;
    // Unsigned, because isalnum is undefined for the negative values that bytes above 127 may have
    // as plain char.
    for (const unsigned char c : container)
        label += isalnum(c) ? std::string(1, c) : FormatTextValues("%%%02X", {textValue(int{c})});
    return "pkcs11:token=" + label + ";type=private";
}

// Gives the words between "sign" and "-in". An empty value leaves out its switch as well, so the
// tool never sees a switch without its word.
std::vector<std::string> switchesOf(const SignRequest& request) {
    const CDigitalSign& with = request.with;
    std::vector<std::string> words = {"-h", with.sha2 ? "sha256" : "sha1"};
    const auto add = [&](const char* name, const std::string& value) {
        if (!value.empty()) words.insert(words.end(), {name, value});
    };
    // A PKCS #12 file brings its key along; otherwise certificates and key are named separately.
    if (with.certificateHoldsKey()) {
        add("-pkcs12", with.certificateFile);
    } else {
        add("-certs", with.certificateFile);
        // Naming the engine as well fails in version 2.5.
        if (!with.usesKeyFile) add("-pkcs11module", with.provider);
        // Without a key file the token is addressed. With one that has no name, the key is
        // expected in the certificate file itself.
        add("-key", !with.usesKeyFile      ? keyAddress(with.keyContainer)
                    : with.keyFile.empty() ? with.certificateFile
                                           : with.keyFile);
    }
    add("-n", request.description);
    add("-i", request.moreInfoUrl);
    add("-ts", with.timestampUrl);
    // The command line can be read by other processes, so the tool takes the password from its
    // standard input, which SignWithTool fills.
    if (!request.password.empty()) add("-readpass", "/dev/stdin");
    return words;
}

// osslsigncode waits for a time-stamp server as long as that keeps the connection.
std::chrono::milliseconds timeLimitFor(const SignRequest& request, const fs::path& file) {
    if (request.with.timestampUrl.empty()) return {};
    constexpr uintmax_t leastBytesInMillisecond = 10'000;
    std::error_code ignored;
    // Adds the time for the file at 10,000 bytes a millisecond: 50,000,000 bytes add 5 seconds to
    // the patience, which makes 65 seconds with the default minute.
    return request.patience + std::chrono::milliseconds(fs::file_size(file, ignored) / leastBytesInMillisecond);
}

// Reads the certificate's end from the output of VerifySignature. Where no end is found, the
// signer counts as not expired.
bool hasExpiredSigner(const fs::path& file) {
    const auto end = CertificateEnd(VerifySignature(file).output);
    return end && *end < std::chrono::system_clock::now();
}

}  // namespace

CDigitalSign CDigitalSign::LoadSettings() {
    CDigitalSign stored{.certificateFile = GetProfileString({"DigitalSign", "CertFile"}),
                        .usesKeyFile = GetProfileInt({"DigitalSign", "UsePvk"}) != 0,
                        .keyFile = GetProfileString({"DigitalSign", "PvkFile"}),
                        .provider = GetProfileString({"DigitalSign", "ProvName"}),
                        .keyContainer = GetProfileString({"DigitalSign", "KeyContName"}),
                        .timestampUrl = GetProfileString({"DigitalSign", "TimestampURL"}),
                        .sha2 = GetProfileInt({"DigitalSign", "Sha-2"}) != 0,
                        .verifies = GetProfileInt({"DigitalSign", "Verify"}) != 0};
    // A key file without a slash is taken for a token's label when none is stored: PvkFile
    // "MyToken" ends up in keyContainer, and keyFile becomes empty.
    if (stored.keyContainer.empty() && stored.keyFile.find('/') == std::string::npos)
        stored.keyContainer.swap(stored.keyFile);
    // A token is of use only with both a certificate file and a label, so without either of them
    // the stored UsePvk is overruled.
    if (stored.certificateFile.empty() || stored.keyContainer.empty()) stored.usesKeyFile = true;
    return stored;
}

void CDigitalSign::SaveSettings() const {
    WriteProfileString({"DigitalSign", "CertFile"}, certificateFile);
    WriteProfileString({"DigitalSign", "ProvName"}, provider);
    WriteProfileString({"DigitalSign", "KeyContName"}, keyContainer);
    WriteProfileString({"DigitalSign", "PvkFile"}, keyFile);
    WriteProfileString({"DigitalSign", "TimestampURL"}, timestampUrl);
    WriteProfileInt({"DigitalSign", "Sha-2"}, sha2);
    // Left alone where the tool is not found, so the earlier choice outlasts its absence.
    if (FindSignTool()) WriteProfileInt({"DigitalSign", "Verify"}, verifies);
    WriteProfileInt({"DigitalSign", "UsePvk"}, usesKeyFile);
}

bool CDigitalSign::certificateHoldsKey() const {
    // Goes by the file's name and not by its content.
    return MatchAnyPattern(fs::path(certificateFile).filename().string(), "*.pfx;*.p12");
}

// When isSigned stays false, the cause is in one of several places: `reason` for trouble with
// files, `output` for a refusal by the tool, or one of the two flags for a copy that was rejected.
SignResult SignWithTool(const fs::path& given, const SignRequest& request, const std::atomic<bool>* cancel) {
    SignResult result;
    const fs::path file = fs::canonical(given, result.reason);  // a link stays a link
    if (result.reason) return result;
    const NearbyFolder nearby(file, result.reason);
    if (result.reason) return result;
    const fs::path copy = nearby.path / file.filename();
    // Taken before the tool reads the file, so that a change during the signing shows.
    const FileStamp before = fileStamp(file);

    std::vector<std::string> words = switchesOf(request);
    words.insert(words.begin(), {FindSignTool().value_or("osslsigncode"), "sign"});
    words.insert(words.end(), {"-in", file, "-out", copy});
    const ConsoleResult run = RunConsoleTool(
        words, {.input = request.password, .cancel = cancel, .timeLimit = timeLimitFor(request, file)}, result.reason);
    result.output = run.output;
    if (run.exitCode != 0) return result;
    // Both checks look at the copy while the original is still untouched. Without an isSound
    // function the copy counts as readable.
    result.certificateHasExpired = hasExpiredSigner(copy);
    result.isUnreadable = request.isSound && !request.isSound(copy);
    if (result.certificateHasExpired || result.isUnreadable) return result;
    // The move brings the copy's own mode along, and without this step a program could lose its
    // executable bit.
    const fs::perms mode = fs::status(file, result.reason).permissions();
    std::error_code ignored;  // fails only on disks that keep no modes, like a file manager's share
    if (!result.reason) fs::permissions(copy, mode, ignored);
    // The content has to be on the disk before the move, or a crash could leave the file's name
    // with an incomplete copy.
    if (result.reason || !FlushFile(copy, result.reason)) return result;
    if (fileStamp(file) == before)
        result.isSigned = MoveFile(copy, BehindLinks(file), result.reason);
    else  // another program has changed it meanwhile
        result.reason = std::make_error_code(std::errc::device_or_resource_busy);
    return result;
}
