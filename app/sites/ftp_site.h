#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "common/text/coding.h"

// One FTP or SFTP site, as the settings keep it in the section "FtpSite\<name>".
struct CMyFtp {
    static constexpr int FtpPort = 21, SftpPort = 22;

    std::string name, host;
    std::string user, password;              // empty until ReadSiteCredentials has opened them
    std::string sealedUser, sealedPassword;  // as stored, enciphered with the master password
    std::string keyFile;                     // for SFTP; known once the user is
    int port = FtpPort, timeZone = 0;
    bool passive = true, sftp = false;
    // Without a key file the server gets the password. That is never guessed: beside a key it is the passphrase.
    bool usesKeyFile = true;
    std::string uploadDir = "/";  // the folder opened first; in an open site the one that is shown
    std::string home;             // the folder in which the login began; known once the site is open
    // The web address and the local folder both stand for the remote base folder.
    std::string webUrl, baseDir, localDir;
    bool ssl = true, browser = true;
    TextCoding nameEncode = TextCoding::Guess;      // of the names that the site has
    TextCoding hostNameEncode = TextCoding::Guess;  // of new names

    std::string path() const { return "ftp://" + name; }  // of its tab

    // For paths on the site, with or without "/" in front.
    bool isInBaseDir(const std::string& remote) const;
    std::optional<std::string> localPathOf(const std::string& remote) const;
    std::string webUrlOf(const std::string& remote) const;  // empty without a web address
};

CMyFtp NewFtpSite();
std::vector<CMyFtp> LoadFtpSites();  // sorted by name
// Writes the login only as it is sealed. What was stored under `oldName` goes.
void SaveFtpSite(const CMyFtp& site, const std::string& oldName = {});
void DeleteFtpSite(const CMyFtp& site, const std::string& storedName);
void SaveFtpUploadDir(const CMyFtp& site);  // when the setting SaveUpDir wants it

// Finds the key file of an SFTP account, and its user when that is not known. False when it needs one that is not
// there.
bool LoadPrivateKeyPath(CMyFtp& site);

// "コピー ～ name", or with a number when that is taken.
std::string NameForSiteCopy(const std::string& name, const std::vector<std::string>& taken);
