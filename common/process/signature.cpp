/*
 * Runs osslsigncode on a file and reduces its exit code and printed text to one verdict.
 * VerifySignature finds the tool, runs it, perhaps twice, and hands the result to
 * SignatureVerdict, which works on plain text and starts nothing. The report keeps the tool's
 * text, and CertificateEnd can read a date from it.
 */
#include "common/process/signature.h"

#include <algorithm>
#include <ctime>
#include <iomanip>
#include <locale>
#include <sstream>
#include <system_error>
#include <vector>

#include "common/modules/modules.h"
#include "common/process/process.h"
#include "common/settings/profile.h"

namespace {

bool contains(std::string_view text, std::string_view words) {
    return text.find(words) != std::string_view::npos;
}

// A wrong PE checksum is no such line: every program has one to which something was appended.
bool tellsOfChange(std::string_view line) {
    // "Calculated message digest : 530D MISMATCH!!!" counts, "Calculated PE checksum: 00005970
    // MISMATCH!!!" does not.
    if (line.starts_with("Calculated ")) return contains(line, "MISMATCH") && !contains(line, "PE checksum");
    if (line.starts_with('\t')) return false;  // texts of the signer's own choice
    return contains(line, "signature not at") || contains(line, ":signature failure:") ||
           contains(line, ":digest failure:");
}

}  // namespace

std::optional<std::filesystem::path> FindSignTool() {
    const std::string chosen = GetProfileString({"DigitalSign", "SignToolPath2"});
    // A relative path or an empty setting is not looked up; like a path that is not found, it
    // leads to the installed tool.
    const auto found = chosen.starts_with('/') ? FindArcLibrary(chosen) : std::nullopt;
    return found ? found : FindArcLibrary("osslsigncode");
}

Signature SignatureVerdict(int exitCode, std::string_view output) {
    if (exitCode == 0 && !output.empty()) return Signature::Valid;
    // Signs of change come before all other phrases, because a changed file prints "Signature
    // Index:" too, and version 2.9 says "No signature found" of a file with something appended.
    for (std::string_view rest = output; !rest.empty();) {
        const std::string_view line = rest.substr(0, rest.find('\n'));
        if (tellsOfChange(line)) return Signature::Broken;
        // The last line may lack its line break: for a rest of "ab" this removes 2 characters, not
        // 3, which would be undefined.
        rest.remove_prefix(std::min(line.size() + 1, rest.size()));
    }
    // Asked before the search for "No signature found", since a signer may put those words into
    // his description.
    if (contains(output, "Signature Index:")) return Signature::Unproved;
    return contains(output, "No signature found") || contains(output, "has no signature") ? Signature::Missing
                                                                                          : Signature::Unknown;
}

SignatureReport VerifySignature(const std::string& file, const std::filesystem::path& authorities) {
    const auto tool = FindSignTool();
    if (!tool) return {};
    std::vector<std::string> arguments = {*tool, "verify", "-in", file};
    if (!authorities.empty()) arguments.insert(arguments.end(), {"-CAfile", authorities, "-TSA-CAfile", authorities});
    const auto run = [&] {
        std::error_code ignored;
        // Version 2.5 takes a time stamp for local time.
        return RunConsoleTool(arguments, {.environment = {{"LC_ALL", "C"}, {"TZ", "UTC"}}}, ignored);
    };
    // A double click must not wait for the network. Versions that do not know the switch ask no server anyway.
    arguments.push_back("-ignore-cdp");
    ConsoleResult result = run();
    // The switch must still be the last argument here. run() holds the vector by reference, so the
    // second call goes without it.
    if (result.exitCode != 0 && contains(result.output, "Unknown option: -ignore-cdp")) {
        arguments.pop_back();
        result = run();
    }
    // Braces evaluate from left to right, so the verdict is reached before the text is moved away.
    return {SignatureVerdict(result.exitCode, result.output), std::move(result.output)};
}

std::optional<std::chrono::system_clock::time_point> CertificateEnd(std::string_view output) {
    // The tab belongs to the label: "/CN=notAfter : x" in a subject does not match.
    constexpr std::string_view label = "\tnotAfter : ";
    const size_t found = output.find(label);
    if (found == output.npos) return std::nullopt;
    std::istringstream date{std::string(output.substr(found + label.size(), 64))};
    date.imbue(std::locale::classic());
    std::tm time{};
    if (!(date >> std::get_time(&time, "%b %d %H:%M:%S %Y"))) return std::nullopt;
    // timegm takes the fields as UTC, which suits the TZ given to the tool; mktime would shift
    // them by the local zone.
    return std::chrono::system_clock::from_time_t(timegm(&time));
}
