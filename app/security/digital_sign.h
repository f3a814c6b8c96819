#pragma once

#include <atomic>
#include <chrono>
#include <filesystem>
#include <functional>
#include <string>
#include <system_error>
#include <vector>

// With what programs are signed: the section DigitalSign of the settings.
struct CDigitalSign {
    std::string certificateFile;  // PKCS #12 with its key, or certificates alone: SPC, DER or PEM
    bool usesKeyFile = true;
    std::string keyFile;       // PVK, DER or PEM
    std::string provider;      // the library of a PKCS #11 token
    std::string keyContainer;  // the token's label, or a whole "pkcs11:" address
    std::string timestampUrl;
    bool sha2 = true;  // else SHA-1
    bool verifies = false;

    static CDigitalSign LoadSettings();
    void SaveSettings() const;

    bool certificateHoldsKey() const;
};

struct SignRequest {
    CDigitalSign with;
    std::string password;  // of the key, or the token's PIN; reaches the tool through a pipe
    std::string description, moreInfoUrl;
    std::chrono::milliseconds patience = std::chrono::minutes(1);         // with a time-stamp server
    std::function<bool(const std::filesystem::path& copy)> isSound = {};  // asked before it takes the file's place
};

struct SignResult {
    bool isSigned = false;
    bool certificateHasExpired = false;  // nobody would accept the signature
    bool isUnreadable = false;           // the tool has written a damaged file
    std::string output;                  // what the tool wrote
    std::error_code reason;
};

// Has osslsigncode sign a copy, which then takes the file's place; on failure the file stays as it is. Blocks.
SignResult SignWithTool(const std::filesystem::path& file, const SignRequest& request, const std::atomic<bool>* cancel);
