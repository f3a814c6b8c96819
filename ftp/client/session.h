#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "common/archives/ftp.h"
#include "ftp/client/connection.h"
#include "ftp/client/listing.h"

// Takes the next bytes of a download; false stops it.
using ByteSink = std::function<bool(std::string_view bytes)>;
// Gives the next bytes of an upload, valid until the next call, and an empty text at its end; nothing stops it.
using ByteSource = std::function<std::optional<std::string_view>()>;

// A connection that is logged in, by FTP or SFTP. Paths are absolute and in the server's own bytes. After a failure
// that is not `concernsItem` the session is of no more use.
class SiteSession {
public:
    virtual ~SiteSession() = default;

    virtual const std::string& home() const = 0;  // the folder in which the login began
    virtual SiteError ping() = 0;
    virtual bool hasOwnLineEnds() = 0;  // whether the server's text files may differ from those here
    virtual bool isWindows() { return false; }
    // Asks a server for UTF-8 that else reads and lists names in its old page, or for that page again. Tells whether it
    // has agreed to UTF-8.
    virtual bool useUtf8(bool /*wanted*/) { return false; }

    // `text` is the listing as the server wrote it. After a Cut both hold what there is of it.
    virtual SiteError list(const std::string& folder, std::vector<RemoteItem>& items, std::string& text) = 0;
    // What the server has under that name, listed or not; nothing when there is nothing.
    virtual SiteError look(const std::string& path, std::optional<RemoteItem>& item) = 0;
    // Owner, group and permissions of a file, in the words of a listing; unchanged where the server does not tell.
    virtual SiteError readOwner(const std::string& path, RemoteItem& item) = 0;
    // Makes the item's time exact, whatever zone the listing is in. A link gets time and size of its file. Unchanged
    // where the server does not tell.
    virtual SiteError readTime(const std::string& path, RemoteItem& item) = 0;
    // Whether these times may be those of the server's own place, which only a fresh file shows, and that folder may
    // take one: true but once for each of a few folders.
    virtual bool needsFreshFile(const std::string&) { return false; }
    // Learns from a file that was made a moment ago what time the server tells.
    virtual SiteError learnClock(const std::string&) { return {}; }
    // By how many minutes times may differ that were listed before and after that; for the next session, too.
    virtual int zone() const { return 0; }
    virtual void assumeZone(int) {}
    // Refused unless the path leads to a folder; `real` is what the server calls that.
    virtual SiteError resolveFolder(const std::string& path, std::string& real) = 0;

    // With `asText` the bytes on the wire have CR LF for line ends. `expected` is the listed size, or -1.
    virtual SiteError download(const std::string& path, bool asText, int64_t expected, const ByteSink& sink) = 0;
    // A file that is made gets `mode` at once, unless that is 0. By FTP it begins with the usual one.
    virtual SiteError upload(const std::string& path, bool asText, uint32_t mode, const ByteSource& source) = 0;

    virtual SiteError removeFile(const std::string& path) = 0;
    virtual SiteError removeFolder(const std::string& path) = 0;
    virtual SiteError makeFolder(const std::string& path) = 0;
    virtual bool mayRename(const std::string& path) = 0;
    // Whether a file in the way is replaced is up to the server.
    virtual SiteError rename(const std::string& path, const std::string& target) = 0;
    virtual SiteError changeMode(const std::string& path, uint32_t mode) = 0;
    // By FTP a file keeps the time of its arrival: servers have too many ways for another.
    virtual SiteError changeTime(const std::string&, FileTime) { return {}; }
    virtual SiteError changeOwner(const std::string& path, const RemoteItem& model) = 0;  // and the group
};

// A listing above this size comes from a server that never ends.
constexpr size_t LongestListing = size_t{256} << 20;

// Both connect and log in. The patience must outlive the session.
SiteError OpenFtpSession(const SiteLogin& login, const Patience& patience, std::unique_ptr<SiteSession>& session);
// What kavsftp.so exports. An unknown host key is put to the user, a changed one refused.
extern "C" __attribute__((visibility("default"))) void SftpOpenSession(const SiteLogin* login, const Patience* patience,
                                                                       std::unique_ptr<SiteSession>* session,
                                                                       SiteError* error);
