#include "app/security/signature.h"

#include <system_error>

#include "common/process/process.h"

Signature CheckSignature(const std::string& program) {
    std::error_code trouble;
    // No question to a server about revoked certificates: a double click must not wait for the network.
    const ConsoleResult verdict = RunConsoleTool({"osslsigncode", "verify", "-ignore-cdp", "-in", program},
                                                 {.environment = {{"LC_ALL", "C"}}}, trouble);
    const auto says = [&](const char* words) { return verdict.output.find(words) != std::string::npos; };
    if (verdict.exitCode == 0) return Signature::Valid;
    if (says("MISMATCH")) return Signature::Broken;
    return says("No signature found") ? Signature::Missing : Signature::Unproved;
}
