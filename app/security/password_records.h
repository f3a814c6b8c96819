#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>

// One remembered password and what tells its archive from others, wherever it lies.
struct CArcPass {
    std::string password;
    std::string digest = {};  // empty when the archive could not be read
    int kind = 0;             // 0 or 1; only carried along
    bool operator==(const CArcPass&) const = default;
};
using PasswordRecords = std::map<std::string, CArcPass>;  // by the archive's path, links followed

// XXH64 of the size and of samples of the contents, as 16 digits; empty for a file that is empty or cannot be read.
std::string ArchiveDigest(const std::string& path);

// The record of the archive that lies at the path now: the one with its contents, else the one with its path.
PasswordRecords::const_iterator FindPasswordRecord(const PasswordRecords& records, const std::string& path,
                                                   const std::string& digest);

// The plain text of password.dat: for each record the path, the kind digit with the digest, and the password, each on a
// line. A path that holds a line break or is no UTF-8 is written as a "file://" address. Such a password is
// percent-encoded too, and a "%" at the end of the second line says so.
std::string FormatPasswordData(const PasswordRecords& records);
// A record begins at a line that is an absolute path, here or on Windows. Nothing when the text is no UTF-8.
std::optional<PasswordRecords> ParsePasswordData(std::string_view text);

// The text of an export: UTF-16 with its mark, CR LF, no digests, and an empty line after each record. Earlier exports,
// which the master password opens, are left out: who gets a part of the text must not find that in it.
std::string FormatPasswordExport(const PasswordRecords& records, const std::string& master);
std::optional<PasswordRecords> ParsePasswordExport(std::string_view bytes);  // nothing without the mark

// Before records are stored: gives a digest to those without, and drops those whose archive is gone and whose contents
// and password another record has.
void TidyPasswordRecords(PasswordRecords& records);
