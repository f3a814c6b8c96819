#include <algorithm>
#include <cmath>
#include <cstdio>
#include <ctime>
#include <set>
#include <utility>

#include "common/text/names.h"
#include "common/text/texts.h"
#include "ftp/client/ftp_control.h"
#include "ftp/client/remote_path.h"
#include "ftp/client/session.h"

namespace {

constexpr size_t pieceSize = 1 << 18;
constexpr int zoneStep = 15;  // All zones lie whole quarters of an hour from Greenwich.
constexpr int minutesPerHour = 60, secondsPerMinute = 60, unreachable = 425, unknownCommand = 500, unavailable = 550;

// 257 "/a ""quoted"" name" is the current directory
std::string quotedPath(const FtpReply& reply) {
    const std::string line = reply.line + "\n" + reply.more;
    std::string path;
    const size_t first = line.find('"');
    for (size_t at = first + 1; first != line.npos && at < line.size(); ++at) {
        if (line[at] == '"' && line[++at] != '"') break;
        path += line[at];
    }
    return path;
}

// 227 Entering Passive Mode (127,0,0,1,200,10), or 229 Entering Extended Passive Mode (|||51210|). 0 for no port.
uint16_t passivePort(const std::string& line) {
    unsigned high = 0, low = 0;
    if (const size_t bars = line.find("|||"); bars != line.npos)
        return std::sscanf(line.c_str() + bars, "|||%5u", &low) == 1 && low <= UINT16_MAX ? low : 0;
    const size_t numbers = line.find_first_of("0123456789", 3);
    if (numbers == line.npos || std::sscanf(line.c_str() + numbers, "%*3u,%*3u,%*3u,%*3u,%3u,%3u", &high, &low) != 2)
        return 0;
    return high <= UINT8_MAX && low <= UINT8_MAX ? static_cast<uint16_t>(high << 8 | low) : 0;
}

std::string portCommand(const Endpoint& own) {
    std::string host = own.host();
    if (own.isIpv6()) return "EPRT |2|" + host + "|" + std::to_string(own.port()) + "|";
    std::replace(host.begin(), host.end(), '.', ',');
    return "PORT " + host + "," + std::to_string(own.port() >> 8) + "," + std::to_string(own.port() & 0xFF);
}

// Why a server takes no login now, whatever the password, or nothing. Some take only encrypted ones, which FTP is not
// here; each has its own words for that. ProFTPD answers the password so when too many are connected. Others repeat the
// user's name, which may be Kessler.
std::string obstacleToLogins(const FtpReply& reply, const std::string& user) {
    std::string words = FoldCase(reply.line + "\n" + reply.more);
    const std::string name = FoldCase(user);
    for (size_t at = 0; !name.empty() && (at = words.find(name, at)) != words.npos;)
        words.replace(at, name.size(), " ");
    const auto hasAny = [&](std::initializer_list<std::string_view> signs) {
        return std::ranges::any_of(signs, [&](std::string_view sign) { return words.find(sign) != words.npos; });
    };
    if (hasAny({"encrypt", "cleartext", "tls", "ssl"}))
        return "このサーバーは、暗号化した FTP (FTPS) だけを受け付けます。SFTP を使用できるか、"
               "サーバーの説明を確認してください。";
    if (hasAny({"already connected"}))
        return "サーバーへの接続の数が上限に達しています。ほかの接続が終わってから、もう一度試してください。";
    return {};
}

class FtpSession : public SiteSession {
public:
    FtpSession(const SiteLogin& login, const Patience& patience)
        : m_patience(patience),
          m_control(patience),
          m_passive(login.passive),
          m_siteZone(login.timeZone * minutesPerHour) {}

    SiteError open(const SiteLogin& login) {
        FtpReply reply;
        if (SiteError error = m_control.connect(login.host, login.port, reply)) return error;
        m_mayTellOwnTime = reply.line.find("vsFTPd") != reply.line.npos;
        m_peer = Endpoint::ofPeer(m_control.socket());
        m_extended = m_peer.isIpv6();
        reply = {};
        SiteError error = logIn(login, reply);
        const std::string obstacle = error ? obstacleToLogins(reply, login.user) : "";
        if (!obstacle.empty()) return {SiteError::LoginFailed, obstacle + "\n" + error.detail};
        if (!error) error = m_control.ask("PWD", reply);
        if (error) return error;
        m_home = quotedPath(reply);
        if (!m_home.starts_with('/')) m_home = "/";
        return {};
    }

    const std::string& home() const override { return m_home; }

    SiteError ping() override {
        FtpReply reply;
        return m_control.ask("NOOP", reply);
    }

    bool hasOwnLineEnds() override { return !system().empty() && system().find("UNIX") == std::string::npos; }
    bool isWindows() override { return system().find("Windows") != std::string::npos; }

    // Windows' own server has old clients in mind and has to be asked. The oldest ones refuse.
    bool useUtf8(bool wanted) override {
        FtpReply reply;
        if (wanted == m_wantsUtf8 || !isWindows()) return m_hasUtf8;
        m_wantsUtf8 = wanted;
        if (!m_control.ask(wanted ? "OPTS UTF8 ON" : "OPTS UTF8 OFF", reply) && reply.isDone()) m_hasUtf8 = wanted;
        return m_hasUtf8;
    }

    // The folder is entered and not named in the command, where servers would take "*" and "-" for more than letters.
    SiteError list(const std::string& folder, std::vector<RemoteItem>& items, std::string& text) override {
        if (SiteError error = m_control.run("CWD " + folder)) return error;
        SiteError error = m_listsHidden != false ? listAll(text) : readListing("LIST", text);
        if (!m_listsHidden && !text.empty() && !error) m_listsHidden = true;
        // Some servers refuse the option, others look for a file of that name.
        if (!m_listsHidden && (!error || error.concernsItem())) {
            error = readListing("LIST", text);
            if (!error && !text.empty()) m_listsHidden = false;
        }
        items = ParseListing(text, {FromUnixTime(std::time(nullptr)), m_zone});
        if (!error && items.empty() && m_listsHidden != false && !holdsItself(text)) error = findUnread(folder);
        if (!error) error = findUntold(text, items);
        if (error && error.code != SiteError::Cut) return error;
        const int assumed = m_zone;
        if (SiteError learning = learnZone(folder, items)) return learning;
        if (m_zone != assumed) items = ParseListing(text, {FromUnixTime(std::time(nullptr)), m_zone});
        if (tellsOwnTime(items)) {
            m_zone = m_toldZone = m_siteZone;
            items = ParseListing(text, {FromUnixTime(std::time(nullptr)), m_zone});
        }
        return !error && items.size() >= MostListed ? SiteError{SiteError::Cut} : error;
    }

    SiteError look(const std::string& path, std::optional<RemoteItem>& item) override {
        FtpReply reply;
        if (SiteError error = m_control.ask("MLST " + path, reply)) return error;
        if (reply.isDone()) item = ParseFacts(reply.more);
        if (reply.isDone() || reply.code == unavailable) return {};
        if (reply.code < unknownCommand) return reply.as(SiteError::Refused);
        // An older server: it tells the size of a file, and a folder can be entered.
        RemoteItem file;
        if (SiteError error = readSize(path, file)) return error;
        if (file.size >= 0) {
            item = file;
            return {};
        }
        const SiteError entering = m_control.run("CWD " + path);
        if (!entering) item = {.kind = RemoteItem::Folder};
        return entering.concernsItem() ? SiteError{} : entering;
    }

    // Some servers find no path that holds a blank, but every name in the current folder.
    SiteError readOwner(const std::string& path, RemoteItem& item) override {
        FtpReply reply;
        if (SiteError error = m_control.run("CWD " + RemoteParent(path)))
            return error.concernsItem() ? SiteError{} : error;
        if (SiteError error = m_control.ask("STAT " + LastPart(path), reply)) return error;
        const std::vector<RemoteItem> found = ParseListing(reply.more, {});
        if (!reply.isDone() || found.size() != 1 || found.front().kind != RemoteItem::File) return {};
        item.owner = found.front().owner;
        item.group = found.front().group;
        item.permissions = found.front().permissions;
        return {};
    }

    // 213 20240131120000.123, in Greenwich time but for the servers of tellsOwnTime
    SiteError readTime(const std::string& path, RemoteItem& item) override {
        FtpReply reply;
        if (SiteError error = item.kind == RemoteItem::Link ? readSize(path, item) : SiteError{}) return error;
        if (m_tellsTimes == false) return {};
        if (SiteError error = m_control.ask("MDTM " + path, reply)) return error;
        m_tellsTimes = reply.isDone() || (reply.code != unknownCommand && reply.code != unknownCommand + 2);
        tm parts{};
        if (reply.isDone() && strptime(reply.line.c_str() + 3, " %Y%m%d%H%M%S", &parts))
            item.time = FromUnixTime(timegm(&parts) - int64_t{m_toldZone} * secondsPerMinute);
        return {};
    }

    // Many a home folder takes no files, but those in it do. Where none does, not every folder has to say so.
    bool needsFreshFile(const std::string& folder) override {
        constexpr size_t mostTried = 3;
        return m_mayTellOwnTime && !m_hadFreshFile && m_triedFolders.size() < mostTried &&
               m_triedFolders.insert(folder).second;
    }

    SiteError learnClock(const std::string& fresh) override {
        m_hadFreshFile = true;
        RemoteItem made;
        if (SiteError error = readTime(fresh, made)) return error;
        if (made.time == NoTime) return {SiteError::Refused};
        const auto ahead = static_cast<double>(ToTimespec(made.time).tv_sec - std::time(nullptr));
        const int off = static_cast<int>(std::lround(ahead / secondsPerMinute / zoneStep)) * zoneStep;
        m_toldZone += off;
        if (m_knowsZone) m_zone += off;
        m_knowsClock = true;
        return {};
    }

    int zone() const override { return m_knowsClock ? m_toldZone : m_siteZone; }
    void assumeZone(int zone) override {
        m_toldZone = zone;
        m_knowsClock = true;
    }

    SiteError resolveFolder(const std::string& path, std::string& real) override {
        FtpReply reply;
        if (SiteError error = m_control.run("CWD " + path)) return error;
        if (SiteError error = m_control.ask("PWD", reply)) return error;
        real = quotedPath(reply);
        if (!real.starts_with('/')) real = path;
        return {};
    }

    SiteError download(const std::string& path, bool asText, int64_t, const ByteSink& sink) override {
        FtpReply ending;
        const SiteError error = receive("RETR " + path, asText, sink, ending);
        if (error.code != SiteError::Refused) return error;
        // Some servers give files only from the current folder.
        if (const SiteError entering = m_control.run("CWD " + RemoteParent(path)))
            return entering.concernsItem() ? error : entering;
        return receive("RETR " + LastPart(path), asText, sink, ending);
    }

    SiteError upload(const std::string& path, bool asText, uint32_t, const ByteSource& source) override {
        Descriptor data;
        if (SiteError error = beginTransfer("STOR " + path, asText, data)) return error;
        SiteError error;
        while (!error) {
            const std::optional<std::string_view> bytes = source();
            if (bytes && bytes->empty()) break;
            error = bytes ? SendAll(data.get(), *bytes, m_patience) : SiteError{SiteError::Stopped};
        }
        if (!error && shutdown(data.get(), SHUT_WR) == 0)
            error = WaitForDelivery(data.get(), m_control.socket(), m_patience);
        // An orderly end would tell the server that the file is whole.
        const linger abruptly{.l_onoff = 1, .l_linger = 0};
        if (error) setsockopt(data.get(), SOL_SOCKET, SO_LINGER, &abruptly, sizeof abruptly);
        FtpReply ending;
        return endTransfer(data, error, ending);
    }

    SiteError removeFile(const std::string& path) override { return m_control.run("DELE " + path); }
    SiteError removeFolder(const std::string& path) override {
        // Some servers do not remove the folder that the session is in.
        if (SiteError error = m_control.run("CWD " + m_home); error && !error.concernsItem()) return error;
        return m_control.run("RMD " + path);
    }
    SiteError makeFolder(const std::string& path) override { return m_control.run("MKD " + path); }

    // ProFTPD takes no other command until the name has come, so the item gets its own again.
    bool mayRename(const std::string& path) override {
        FtpReply reply, ignored;
        return !m_control.ask("RNFR " + path, reply) && reply.wantsMore() && !m_control.ask("RNTO " + path, ignored);
    }
    SiteError rename(const std::string& path, const std::string& target) override {
        FtpReply reply;
        if (SiteError error = m_control.ask("RNFR " + path, reply)) return error;
        return reply.wantsMore() ? m_control.run("RNTO " + target) : reply.as(SiteError::Refused);
    }

    SiteError changeMode(const std::string& path, uint32_t mode) override {
        char octal[16];
        std::snprintf(octal, sizeof octal, "%03o", mode & 07777);
        return m_control.run("SITE CHMOD " + std::string(octal) + " " + path);
    }
    SiteError changeOwner(const std::string&, const RemoteItem&) override { return {SiteError::Refused}; }

private:
    SiteError logIn(const SiteLogin& login, FtpReply& reply) {
        if (SiteError error = m_control.ask("USER " + login.user, reply)) return error;
        if (reply.isDone()) return {};
        if (!reply.wantsMore()) return reply.as(SiteError::WrongUser);
        if (SiteError error = m_control.ask("PASS " + login.password, reply)) return error;
        if (reply.isDone()) return {};
        return reply.as(reply.wantsMore() ? SiteError::LoginFailed : SiteError::WrongPassword);
    }

    // What the server calls its system; empty where it does not tell.
    const std::string& system() {
        FtpReply reply;
        if (!m_system) m_system = !m_control.ask("SYST", reply) && reply.isDone() ? reply.line : "";
        return *m_system;
    }

    SiteError readSize(const std::string& path, RemoteItem& item) {
        FtpReply reply;
        if (SiteError error = setType(false)) return error;
        if (SiteError error = m_control.ask("SIZE " + path, reply)) return error;
        if (reply.isDone()) item.size = std::strtoll(reply.line.c_str() + 3, nullptr, 10);
        return {};
    }

    // Servers list the time of their own place or that of Greenwich. What they tell of one file shows which.
    SiteError learnZone(const std::string& folder, const std::vector<RemoteItem>& items) {
        constexpr int farthest = 14 * minutesPerHour;
        const auto minutesOf = [](FileTime time) { return ToTimespec(time).tv_sec / secondsPerMinute; };
        const auto hasClock = [](const RemoteItem& item) {
            return item.kind == RemoteItem::File && item.time != NoTime && !item.tellsDayAlone;
        };
        const auto file = std::ranges::find_if(items, hasClock);
        RemoteItem exact;
        if (m_knowsZone || file == items.end()) return {};
        if (SiteError error = readTime(folder + (folder.ends_with('/') ? "" : "/") + file->name, exact)) return error;
        m_knowsZone = exact.time != NoTime || m_tellsTimes == false;
        if (exact.time == NoTime) return {};
        const auto zone =
            std::lround(static_cast<double>(minutesOf(file->time) + m_zone - minutesOf(exact.time)) / zoneStep) *
            zoneStep;
        if (std::abs(zone) <= farthest) m_zone = static_cast<int>(zone);
        return {};
    }

    // vsFTPd as Debian sets it up tells the time of its own place also where that of Greenwich is asked for. Files that
    // were changed in the last hours then seem to come from the future, and the site's setting explains them.
    bool tellsOwnTime(const std::vector<RemoteItem>& items) const {
        if (!m_mayTellOwnTime || m_knowsClock || !m_knowsZone || m_zone != 0 || m_siteZone <= 0) return false;
        constexpr int slack = minutesPerHour / 4;
        const FileTime now = FromUnixTime(std::time(nullptr));
        const auto later = [now](int minutes) {
            return now + FileTime{std::chrono::nanoseconds(std::chrono::minutes(minutes)).count()};
        };
        return std::ranges::any_of(items, [&](const RemoteItem& item) {
            return item.time > later(slack) && item.time <= later(m_siteZone + slack);
        });
    }

    SiteError listAll(std::string& text) {
        const SiteError error = readListing("LIST -a", text);
        if (error || m_listsItself) return error;
        const bool holds = holdsItself(text);
        if (holds || !ParseListing(text, {}).empty()) m_listsItself = holds;
        return error;
    }

    static bool holdsItself(const std::string& listing) {
        constexpr std::string_view itself = " .";
        for (size_t at = listing.find(itself); at != listing.npos; at = listing.find(itself, at + 1)) {
            const size_t start = listing.rfind('\n', at) + 1, end = std::min(listing.find('\n', at), listing.size());
            const std::optional<RemoteItem> item = ParseListingLine(listing.substr(start, end - start), {});
            if (item && item->name == ".") return true;
        }
        return false;
    }

    // Servers list nothing for a folder that they may enter but not read, or have a line that says why, and call that a
    // success. One that lists "." in every other folder gives itself away.
    SiteError findUnread(const std::string& folder) {
        for (const std::string& other : {std::string("/"), m_home}) {
            if (m_listsItself || other == folder) continue;
            std::string ignored;
            SiteError error = m_control.run("CWD " + other);
            if (!error) error = listAll(ignored);
            if (error && !error.concernsItem()) return error;
        }
        return m_listsItself == true ? SiteError{SiteError::Cut, "このフォルダの内容は読み取れません。"} : SiteError{};
    }

    // ProFTPD can have a limit for the lines of a listing, mostly a round number, and does not say when it leaves
    // entries out. Its other kind of listing has them all. Hidden files don't count: many servers list them in one kind
    // only.
    SiteError findUntold(const std::string& text, const std::vector<RemoteItem>& items) {
        constexpr int roundNumber = 100;
        const auto lines = std::ranges::count(text, '\n');
        if (items.empty() || lines == 0 || lines % roundNumber != 0) return {};
        std::string facts;
        if (SiteError error = receiveListing("MLSD", facts)) return error.concernsItem() ? SiteError{} : error;
        const auto listed = std::ranges::count_if(items, [](const RemoteItem& item) { return item.name[0] != '.'; });
        ptrdiff_t there = 0;
        for (size_t start = 0, end; (end = facts.find('\n', start)) != facts.npos; start = end + 1) {
            const std::string_view line = std::string_view(facts).substr(start, end - start);
            const size_t name = line.find(' ') + 1;  // "type=file;size=1; name"
            const std::string about = FoldCase(line.substr(0, name));
            // The folder itself may come by its own name, and the one above it, too.
            const bool isInside = about.find("type=cdir") == about.npos && about.find("type=pdir") == about.npos;
            there += name != 0 && name < line.size() && line[name] != '.' && isInside;
        }
        return there > listed ? SiteError{SiteError::Cut} : SiteError{};
    }

    // Servers refuse now and then what they do a moment later. A line that ends early, but in good order, mostly leaves
    // half an entry at the end, or nothing; a folder that is empty is so again. Some servers never end the last entry.
    SiteError readListing(const std::string& command, std::string& text) {
        const SiteError error = receiveListing(command, text);
        const bool isWhole = text.ends_with('\n') || (m_endsListings == false && !text.empty());
        if (error ? error.code == SiteError::Cut || !error.concernsItem() : isWhole) return error;
        const std::string before = text;
        const SiteError again = receiveListing(command, text);
        if (again || text.ends_with('\n')) return again;
        if (text != before) return {SiteError::Cut};
        if (!m_endsListings && !text.empty()) m_endsListings = false;
        return {};
    }

    SiteError receiveListing(const std::string& command, std::string& text) {
        text.clear();
        FtpReply ending;
        const auto take = [&](std::string_view bytes) {
            text += bytes;
            m_patience.user->status(FormatText(Str::ReceivingBytes, text.size()));
            return text.size() <= LongestListing;
        };
        const SiteError error = receive(command, true, take, ending);
        if (!error && text.ends_with('\n')) m_endsListings = true;
        if (!error) return cutOf(ending);
        // Old servers have this refusal for an empty folder.
        if (error.code == SiteError::Refused && error.detail.find("No files") != error.detail.npos) return {};
        return error.code == SiteError::Stopped ? SiteError{SiteError::Aborted, "ファイルの一覧が長すぎます。"} : error;
    }

    // Pure-FTPd lists 10,000 entries of a folder and says so behind its options: "226 Output truncated to 10000
    // matches".
    static SiteError cutOf(const FtpReply& ending) {
        const std::string words = ending.line + "\n" + ending.more;
        const size_t mark = words.find("truncated");
        if (mark == words.npos) return {};
        const size_t start = words.rfind('\n', mark) + 1;
        return {SiteError::Cut, ServerWords(words.substr(start, words.find('\n', mark) - start))};
    }

    SiteError receive(const std::string& command, bool asText, const ByteSink& sink, FtpReply& ending) {
        Descriptor data;
        if (SiteError error = beginTransfer(command, asText, data)) return error;
        SiteError error;
        bool isEmpty = true;
        for (size_t count = 0; !error;) {
            error = Receive(data.get(), m_piece, count, m_patience, m_patience.deadline());
            if (error || count == 0) break;
            isEmpty = false;
            if (!sink({m_piece.data(), count})) error = {SiteError::Stopped};
        }
        error = endTransfer(data, error, ending);
        // Windows' server opens the line before it looks whether it may read the file.
        const bool isRefused = error.code == SiteError::TransferBroken && isEmpty && ending.code == unavailable;
        return isRefused ? ending.as(SiteError::Refused) : error;
    }

    // The address in the server's answer is not used: it is often wrong, and could send us to any other computer.
    SiteError connectPassively(Descriptor& data) {
        FtpReply reply;
        if (SiteError error = m_control.ask(m_extended ? "EPSV" : "PASV", reply)) return error;
        if (!reply.isDone() && !std::exchange(m_extended, true)) return connectPassively(data);
        uint16_t port = reply.isDone() ? passivePort(reply.line) : 0;
        if (reply.isDone() && !port && !reply.more.empty())  // the address may stand in the last of several lines
            port = passivePort(reply.more.substr(reply.more.rfind('\n', reply.more.size() - 2) + 1));
        return port ? Connect(m_peer.withPort(port), m_patience, data) : reply.as(SiteError::NoPassiveMode);
    }

    SiteError listenActively(Descriptor& listener) {
        if (SiteError error = Listen(Endpoint::ofOwn(m_control.socket()).withPort(0), listener)) return error;
        return m_control.run(portCommand(Endpoint::ofOwn(listener.get())));
    }

    SiteError setType(bool asText) {
        if (m_asText == asText) return {};
        const SiteError error = m_control.run(asText ? "TYPE A" : "TYPE I");
        if (!error) m_asText = asText;
        return error;
    }

    SiteError beginTransfer(const std::string& command, bool asText, Descriptor& data) {
        if (SiteError error = setType(asText)) return error;
        Descriptor listener;
        if (SiteError error = m_passive ? connectPassively(data) : listenActively(listener)) return error;
        FtpReply reply;
        if (SiteError error = m_control.ask(command, reply)) return error;
        // Servers open the file, and with that empty it, before they try to reach us.
        if (reply.code == unreachable) return reply.as(SiteError::TransferBroken);
        if (!reply.isPreliminary()) return reply.as(SiteError::Refused);
        return m_passive ? SiteError{} : Accept(listener.get(), m_peer, m_patience, data);
    }

    // Only the server's last word makes a transfer good; it also tells why the server broke one off.
    SiteError endTransfer(Descriptor& data, const SiteError& error, FtpReply& ending) {
        data.reset();
        if (error && error.code != SiteError::Reset) return error;
        if (SiteError reading = m_control.read(ending)) return reading;
        return ending.isDone() ? error : ending.as(SiteError::TransferBroken);
    }

    const Patience& m_patience;
    FtpControl m_control;
    const bool m_passive;
    const int m_siteZone;     // as the user has set it, in minutes
    int m_zone = m_siteZone;  // of the times in listings
    int m_toldZone = 0;       // of those that are told of one file
    bool m_knowsZone = false, m_mayTellOwnTime = false, m_hadFreshFile = false;
    std::set<std::string> m_triedFolders;  // for a fresh file
    bool m_knowsClock = false;             // m_toldZone was measured
    Endpoint m_peer;
    std::string m_home;
    bool m_extended = false;  // EPSV in place of PASV
    bool m_wantsUtf8 = false, m_hasUtf8 = false;
    // Learnt as they are needed.
    std::optional<std::string> m_system;
    std::optional<bool> m_asText, m_listsHidden, m_listsItself, m_endsListings, m_tellsTimes;
    std::vector<char> m_piece = std::vector<char>(pieceSize);
};

}  // namespace

SiteError OpenFtpSession(const SiteLogin& login, const Patience& patience, std::unique_ptr<SiteSession>& session) {
    auto opened = std::make_unique<FtpSession>(login, patience);
    const SiteError error = opened->open(login);
    if (!error) session = std::move(opened);
    return error;
}
