#pragma once

#include <chrono>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

// What the Authenticode signature of a Windows program, cabinet or package says.
enum class Signature {
    Missing,   // the file has none
    Valid,     // the file is unchanged, and an authority that this system trusts vouches for the signer
    Unproved,  // it has one, and nobody we trust vouches for it
    Broken,    // the file was changed after it was signed
    Unknown,   // osslsigncode is not installed, or cannot read the file
};

// osslsigncode: the one that the user has named (DigitalSign, SignToolPath2), else the installed one.
std::optional<std::filesystem::path> FindSignTool();

struct SignatureReport {
    Signature verdict = Signature::Unknown;
    std::string output;  // all that the tool wrote
};

// Runs the tool; `authorities` is a PEM file that takes the place of the system's. No server is asked about revoked
// certificates. Blocks: for workers.
SignatureReport VerifySignature(const std::string& file, const std::filesystem::path& authorities = {});
inline Signature CheckSignature(const std::string& file) {
    return VerifySignature(file).verdict;
}

// What a run of "osslsigncode verify" means; versions 2.5 to 2.9 word it differently.
Signature SignatureVerdict(int exitCode, std::string_view output);

// When the signer's certificate ends, by the output of such a run; nothing when it does not tell.
std::optional<std::chrono::system_clock::time_point> CertificateEnd(std::string_view output);
