#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "common/modules/download.h"

// Packages, as docs/updates.md describes them. Where there is a `reason`, it says in words what went wrong.

constexpr uint64_t LargestPackage = 1 << 30;
constexpr size_t SignatureSize = 64;

// Whether the signature is the Ed25519 signature of the whole file by that public key (64 hexadecimal digits).
bool VerifyPackageSignature(const std::filesystem::path& file, std::string_view signature, const std::string& key);

// What package.txt says.
struct PackageFacts {
    enum Kind { Program, Module, Library };
    Kind kind = Program;
    std::string name;  // of the file that is installed; for the self-extractors a pattern
    std::string version, processor;
    std::string program;  // of a module: the version of the program that it was built with
    bool isBeta = false;
};
std::optional<PackageFacts> ReadPackageFacts(const std::filesystem::path& package, std::string& reason);

// Why it does not fit this installation: another processor, another program, or older than what is there; or why it is
// not what was offered, if that is given.
std::optional<std::string> ReasonAgainstPackage(const PackageFacts& facts, const OfferedPackage* offer);

// Its regular files, with their execute bits; each replaces an older one by a rename. This does without the engine,
// which may be the very thing that is missing or broken.
bool UnpackPackage(const std::filesystem::path& package, const std::filesystem::path& folder, std::string& reason);
