#pragma once

#include <cstdint>
#include <string>

#include "ftp/client/site.h"

// How far a transfer of the flat SFTP functions is. The layout is fixed. These functions draw nothing: they advance
// `done`, and leave the controls to the caller.
#pragma pack(push, 1)
struct SftpProgressBlock {
    uint32_t scale;
    void *bar, *sizeText;
    const char16_t* totalText;
    int64_t done;
};
#pragma pack(pop)
static_assert(sizeof(SftpProgressBlock) == 36);

// What stands behind the flat SFTP functions, which the SFTP library exports and the add-on in part: a site with a
// current folder, and results as those functions have them.
class SftpCalls {
public:
    static constexpr int CannotEnter = 0xFFFF;

    explicit SftpCalls(Site& site) : m_site(site) {}

    // Only this one has somebody to ask.
    SiteError connect(const char* host, const char* user, const char* password, SiteUser* asked = nullptr);
    void disconnect();
    const char* home() const { return m_home.empty() ? nullptr : m_home.c_str(); }

    // These answer 1 when it is done, else 0.
    int setFolder(const char* path);  // or CannotEnter
    int getFolder(uint32_t room, char* buffer) const;
    int createFolder(const char* path);
    int deleteFile(const char* path);
    int removeFolder(const char* path);
    int move(const char* path, const char* target);
    int changePermission(const char* octal, const char* path);
    // "ls" or "ls <folder>". The entries follow two lines of heading; the text lives until closeList().
    int fileList(const char* command, const char** text);
    void closeList() { m_list.clear(); }

    // These answer 0 when it is done, ArcCancelled or -1. Without a remote name the local one is taken.
    int putFile(SftpProgressBlock* block, const char* local, const char* remote);
    int getFile(SftpProgressBlock* block, const char* remote, const char* local);

private:
    std::string pathOf(const char* path) const;
    SiteError run(const std::function<SiteError()>& work, SiteUser* asked = nullptr);

    Site& m_site;
    SiteLogin m_login;
    std::string m_home, m_current, m_list;
};
