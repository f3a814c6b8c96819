#pragma once

#include <chrono>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "ftp/client/name_coding.h"
#include "ftp/client/remains.h"
#include "ftp/client/remote_path.h"
#include "ftp/client/session.h"

// A site as its users see it: paths (remote_path.h) have readable names whatever the server's coding, and the
// connection is made again when it was lost. What was listed is remembered until the next command begins.
class Site {
public:
    using Folder = std::map<std::string, SiteEntry>;  // by name

    Site() = default;
    Site(const Site&) = delete;
    Site& operator=(const Site&) = delete;

    // Every command begins with this. It keeps a living connection to the same account, else makes one; a login that
    // the user typed comes back in `login`. An SFTP site is never reached by FTP. The user must live until end().
    SiteError begin(SiteLogin& login, SiteUser& user);
    void end();
    void resume();  // after a question, over which the server may have hung up and others have changed the site
    // Once the line was lost all else fails until the command ends, unless this makes a new one. After a wait that was
    // in vain it does not.
    SiteError reconnect();
    void disconnect();

    SiteUser& user() const { return *m_patience.user; }
    const SiteLogin& login() const { return m_login; }
    NameCoder& names() { return m_names; }
    std::string home() const { return m_names.readPath(m_home); }
    bool hasOwnLineEnds();

    // A folder above the home folder that may not be listed shows the way there. After a Cut `entries` are those that
    // came. The pointers are valid until the folder changes or the command ends.
    SiteError list(const std::string& folder, const Folder*& entries);
    SiteError listingText(const std::string& folder, std::string& text);
    SiteError find(const std::string& path, const SiteEntry*& entry);  // null: its folder has no such entry
    // What would be in the way of a new entry, seconds ago at most. The server is asked for the name unless the folder
    // was listed whole, when the name begins with a dot, as those do that many servers hide, and when it may take
    // another name there for the same; a link to a folder may then count as one.
    SiteError findTaken(const std::string& path, std::optional<RemoteItem>& there);
    // What the server has under that name at this moment.
    SiteError look(const std::string& path, std::optional<RemoteItem>& there);
    // Refused unless the path leads to a folder; `real` is its path without links, as far as the server tells.
    SiteError resolveFolder(const std::string& path, std::string& real);

    SiteError download(const std::string& path, bool asText, int64_t expected, const ByteSink& sink);
    SiteError upload(const std::string& path, bool asText, uint32_t mode, const ByteSource& source);
    // Whether others are likely to come upon a file of that size before all of it has arrived.
    bool takesLong(uint64_t size) const;
    SiteError removeFile(const std::string& path);
    SiteError removeFolder(const std::string& path);
    SiteError makeFolder(const std::string& path);
    // As far as the server tells before it is tried, and false once it has refused to rename what was sent there.
    bool mayRename(const std::string& folder);
    void noteKeptNames(const std::string& folder) {
        m_mayRename[folder] = false;
        m_keepsNames = true;
    }
    // It has refused so in any folder: each further new file might be sent twice, and its first copy stay.
    bool keepsNames() const { return m_keepsNames; }
    SiteError rename(const std::string& path, const std::string& target);
    SiteError changeMode(const std::string& path, uint32_t mode);
    SiteError changeTime(const std::string& path, FileTime time);  // only by SFTP
    // Makes the item's time exact. A link gets time and size of its file. Unchanged where the server does not tell.
    SiteError readTime(const std::string& path, RemoteItem& item);
    // FTP listings tell the minute of a change alone. The second, of files that were lately opened or put back here, is
    // kept between commands. NoTime: what is known is of an older state.
    void noteSecond(const std::string& path, FileTime exact);
    std::optional<FileTime> secondOf(const std::string& path) const;
    // The user has given an item this name. What was known of its files holds for them there.
    void noteMoved(const std::string& path, const std::string& target);

    void forget(const std::string& folder);  // its next listing comes from the server

    // site_repairs.cpp. What these leave undone because the line is lost, the next connection does.

    // readTime() before the time decides which of two files stays. Where only a fresh file shows what time the server
    // tells, one is made for a moment.
    SiteError readTimeToCompare(const std::string& path, RemoteItem& item);
    int zone() const { return m_session ? m_session->zone() : 0; }  // SiteSession::zone()
    // Puts a file in the place of another, which stays when that fails.
    SiteError replace(const std::string& path, const std::string& target);
    // Where files lie that were replaced, but that the server lets nobody delete. Each is told once.
    std::vector<std::string> takeOldVersions() { return std::exchange(m_oldVersions, {}); }
    // Gives a new file the owner, group and mode of the one that it is to replace. Refused where the server cannot do
    // that; then mayAdopt() is false for every such file.
    SiteError adopt(const std::string& path, const RemoteItem& old);
    bool mayAdopt(const RemoteItem& old) const;
    // With which a file must begin that is to replace one not everybody may read; 0: with the usual one.
    uint32_t privateMode(const RemoteItem& old) const;
    // Removes what a broken upload left, which has at most so many bytes. Also after the user has cancelled.
    void cleanUp(const std::string& path, uint64_t most);
    bool isHalf(const std::string& path, const RemoteItem& there);  // what a broken upload left and nobody may remove
    // Before a file is written to, and when that has ended: should this program be killed meanwhile, the next
    // connection gives the file what it held, from a copy on this computer. The writer holds a lock on that copy, and
    // touches it while he writes. The new contents have `size` bytes, and the former ones are of `written`.
    void noteWriting(const std::string& path, const std::filesystem::path& copy, int64_t size, FileTime written);
    void noteWritten(const std::filesystem::path& former);
    // The same for a file that is sent under a name of its own, which the next connection removes. The sender holds a
    // lock on that other file here.
    void noteSending(const std::string& part, const std::filesystem::path& locked);
    // Gives a file what it held before a broken upload wrote into it, from a copy on this computer. False: not yet, and
    // the copy must stay.
    bool putBack(const std::string& path, const std::filesystem::path& copy, uint64_t sent, FileTime written);
    // Gives the item of a file that was put back the time of its contents, unless somebody has written there since.
    SiteError readFormerTime(const std::string& path, RemoteItem& item);

private:
    SiteError ping();  // without an answer the session is given up
    SiteError connect();
    SiteError open();
    void agreeOnNames();
    SiteError bytesOf(const std::string& path, std::string& bytes);
    SiteError call(const std::string& path, const std::function<SiteError(const std::string& bytes)>& work);
    // The session's own work, whose names are bytes already.
    SiteError call(const std::function<SiteError()>& work) {
        return call("/", [&](const std::string&) { return work(); });
    }
    void settleRemains();
    SiteError settle(const Remain& remain, bool& isWritten);  // true: the server may have a part of what is put back
    SiteError exchange(const Remain& exchanged, bool isResumed);
    SiteError removeHalf(const std::string& bytes);
    SiteError readHalf(Remain& half);
    SiteError isStillHalf(const Remain& remain, bool& isHalf);
    SiteError learnClock(const std::string& path);  // from a fresh file beside that one, where that is needed
    SiteError tryAgain(const Remain& remain);
    void leaveUndone(const Remain& remain);
    void forgetRemains(const std::string& bytes);  // of what had that name before something whole got it
    void noteAdded(const std::string& path, const std::string& bytes, RemoteItem item);
    void noteGone(const std::string& path);

    SiteLogin m_login;
    Patience m_patience;
    double m_uploadSpeed = 0;  // bytes a second; 0: not known yet
    std::unique_ptr<SiteSession> m_session;
    SiteError m_lost;  // why there is no session for the rest of this command
    std::string m_home = "/";
    NameCoder m_names;
    // By account. Tabs of several sites take turns, and the folder that gets a new name may have none that shows the
    // site's coding.
    std::map<std::string, NameCoder> m_namesOfOthers;
    struct Listed {
        Folder entries;
        SiteError trouble;  // Cut, or why there are no entries
        std::chrono::steady_clock::time_point seen = std::chrono::steady_clock::now();
        std::chrono::steady_clock::duration took = {};
        std::map<std::string, FileTime> likeNames = {};  // times by NameWithoutCase; made when they are needed

        bool isOld() const;
        std::optional<FileTime> timeOfNamesake(const std::string& name);
    };

    std::map<std::string, Listed> m_listed;
    std::map<std::string, RemoteItem> m_newFiles;  // by folder: owner, group and permissions that a new file has there
    std::set<std::string> m_notAdopted;            // owners, groups and permissions that new files cannot get
    std::map<std::string, bool> m_mayRename;       // by folder: servers deny it in some and allow it in others
    bool m_keepsNames = false;
    std::vector<std::string> m_oldVersions;
    std::map<std::string, std::string> m_folderBytes;  // of folders' names that are not ASCII; kept between commands
    std::map<std::string, FileTime> m_seconds;
    std::map<std::pair<std::string, int>, int> m_zones;  // by host and port: what learnClock() has found
    std::set<std::pair<std::string, int>> m_keepsFresh;  // where its file could not be removed: one there is enough
};

// The same for all names that are one to Windows' and Macs' disks.
std::string NameWithoutCase(const std::string& name);

// A name beside `path` for a file that is there only for a moment.
std::string TemporaryRemotePath(const std::string& path);
