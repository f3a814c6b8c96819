/*
 * Fetches HTTPS locations through libcurl, into memory or a file, or just to see whether they
 * open. Each public call passes through fetch, which sets up the handles on first use, hands the
 * arriving pieces to a sink and turns the outcome into a FetchResult. perform moves the transfer
 * along in short steps so that the stop flag is seen. The requests share one easy handle, whose
 * options last from one to the next, so a session takes one request at a time.
 */
#include "update/web/inet.h"

#include <curl/curl.h>
#include <sys/utsname.h>

#include <algorithm>

#include "common/files/safe_file.h"
#include "common/modules/update_site.h"
#include "common/secrets/proxy_login.h"
#include "common/settings/profile.h"
#include "common/text/texts.h"

namespace {

// The longest that a quiet connection keeps perform from looking at the stop flag again.
constexpr int pollMilliseconds = 50;
constexpr long mostRedirections = 5;
constexpr long longestTest = 3000;  // milliseconds; the user waits for a help page meanwhile

std::string agentText() {
    utsname system{};
    uname(&system);
    return std::string("Freshkit.dll/1.07 ") + system.sysname + " " + system.machine +
           (GetUiLanguage() ? " [JP]" : " [EN]");
}

std::string addressOf(std::string location) {
    if (location.starts_with('/')) location.erase(0, 1);
    return location.starts_with("https://") ? location : "https://" + location;
}

std::string wordsFor(CURLcode code) {
    switch (code) {
        case CURLE_OPERATION_TIMEDOUT:
            return GetText(Str::ErrorTimeout);
        case CURLE_URL_MALFORMAT:
        case CURLE_UNSUPPORTED_PROTOCOL:
            return GetText(Str::ErrorInvalidUrl);
        case CURLE_PEER_FAILED_VERIFICATION:
            return "サーバーの証明書を確認できません。";
        case CURLE_HTTP_RETURNED_ERROR:
        case CURLE_PARTIAL_FILE:
            return GetText(Str::DataNotReceived);
        default:
            return GetText(Str::CouldNotConnect);
    }
}

// Three cases: no proxy, the one from the environment, or the one from the profile. Only the last
// needs a login, and a login that cannot be loaded fails the whole set-up.
FetchResult setUpProxy(CURL* easy) {
    const bool usesProxy = GetProfileInt({"Freshkit", "UseProxy"}) != 0;
    if (usesProxy && GetProfileInt({"Freshkit", "UseBrowserConfig"}) != 0) return {};  // libcurl reads https_proxy
    const std::string host = usesProxy ? GetProfileString({"Freshkit", "ProxyURL"}) : "";
    // Set even when there is no host: an empty proxy keeps libcurl from taking one out of the
    // environment.
    curl_easy_setopt(easy, CURLOPT_PROXY, host.c_str());
    if (host.empty()) return {};
    curl_easy_setopt(easy, CURLOPT_NOPROXY, "");
    curl_easy_setopt(easy, CURLOPT_PROXYPORT,
                     std::strtol(GetProfileString({"Freshkit", "ProxyPORT"}).c_str(), nullptr, 10));
    std::string reason;
    const auto login = LoadProxyLogin(reason);
    if (!login) return {FetchResult::Failed, reason};
    if (!login->user.empty() && !login->password.empty()) {
        curl_easy_setopt(easy, CURLOPT_PROXYUSERNAME, login->user.c_str());
        curl_easy_setopt(easy, CURLOPT_PROXYPASSWORD, login->password.c_str());
    }
    return {};
}

}  // namespace

// Lives on the heap because libcurl keeps the addresses of `detail` and `reload` without copying
// them. Moving the unique_ptr leaves both in place.
struct CMyInet::Handles {
    ~Handles() {
        // The easy handle goes before the multi handle, and the header list only once no handle
        // can use it.
        curl_easy_cleanup(easy);
        curl_multi_cleanup(multi);
        curl_slist_free_all(reload);
    }
    CURL* const easy = curl_easy_init();
    CURLM* const multi = curl_multi_init();
    curl_slist* const reload = curl_slist_append(nullptr, "Cache-Control: no-cache");
    char detail[CURL_ERROR_SIZE] = {};
};

CMyInet::CMyInet(const std::atomic<bool>* stop) : m_stop(stop) {}

// Defined here, where Handles is complete, as unique_ptr needs that to delete it.
CMyInet::~CMyInet() = default;

// The handles are kept only when every step has worked, so a failed set-up is tried afresh by the
// next request. After a success the connection settings are not read again in this session.
FetchResult CMyInet::setUp() {
    if (m_handles) return {};
    const UpdateSite site = GetUpdateSite();
    auto handles = site.host.empty() ? nullptr : std::make_unique<Handles>();
    if (!handles || !handles->easy || !handles->multi) return {FetchResult::Failed, GetText(Str::CouldNotConnect)};
    CURL* const easy = handles->easy;
    const long limit = std::max<long>(GetProfileInt({"Freshkit", "TimeOut"}), 1);
    curl_easy_setopt(easy, CURLOPT_PROTOCOLS_STR, "https");
    curl_easy_setopt(easy, CURLOPT_FOLLOWLOCATION, 1L);
    curl_easy_setopt(easy, CURLOPT_MAXREDIRS, mostRedirections);
    // A status of 400 or more becomes an error code, and the body of the error page does not reach
    // the sink.
    curl_easy_setopt(easy, CURLOPT_FAILONERROR, 1L);
    curl_easy_setopt(easy, CURLOPT_FILETIME, 1L);
    // Keeps libcurl from using signals for its timeouts, which would not do on a worker thread.
    curl_easy_setopt(easy, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(easy, CURLOPT_QUICK_EXIT, 1L);  // a stop does not wait for a name server that hangs
    curl_easy_setopt(easy, CURLOPT_CONNECTTIMEOUT_MS, limit);
    curl_easy_setopt(easy, CURLOPT_LOW_SPEED_LIMIT, 1L);
    // This option takes whole seconds, so the limit is rounded up: 1500 gives 2, and 1 gives 1.
    // Rounding down could give 0, which turns the check off.
    curl_easy_setopt(easy, CURLOPT_LOW_SPEED_TIME, (limit + 999) / 1000);
    curl_easy_setopt(easy, CURLOPT_USERAGENT, agentText().c_str());
    curl_easy_setopt(easy, CURLOPT_ERRORBUFFER, handles->detail);
    if (!site.certificates.empty()) curl_easy_setopt(easy, CURLOPT_CAINFO, site.certificates.c_str());
    const FetchResult result = setUpProxy(easy);
    if (result) m_handles = std::move(handles);
    return result;
}

// The multi interface, because only it lets us look at the stop flag while a connection hangs.
int CMyInet::perform() {
    CURLM* const multi = m_handles->multi;
    curl_multi_add_handle(multi, m_handles->easy);
    // The flag is looked at before each step, so a stop that is already set sends nothing.
    // `running` falls to 0 when the transfer has ended, well or badly.
    for (int running = 1; !(m_stop && *m_stop) && curl_multi_perform(multi, &running) == CURLM_OK && running;)
        curl_multi_poll(multi, nullptr, 0, pollMilliseconds, nullptr);
    int waiting = 0;
    const CURLMsg* end = curl_multi_info_read(multi, &waiting);
    // A loop that was stopped leaves no message, and the error code stands in. The result is read
    // before the handle is removed, because removal invalidates the message.
    const CURLcode code = end ? end->data.result : CURLE_FAILED_INIT;
    curl_multi_remove_handle(multi, m_handles->easy);
    return code;
}

// The outcomes are judged in order: a stop first, then the sink's own refusal, then libcurl's
// code. A refusal also makes libcurl report a write error, which would hide the real reason if it
// were looked at earlier.
FetchResult CMyInet::fetch(const std::string& location, uint64_t most, bool mayBeCached, const Sink& sink) {
    FetchResult result = setUp();
    if (!result) return result;
    std::function<bool(std::string_view)> take = [&](std::string_view piece) {
        // `most` counts down. With 10 allowed and two pieces of 6, the first leaves 4 and the
        // second is TooLarge without reaching the sink. The subtraction then wraps, but the false
        // result ends the transfer.
        result = piece.size() > most ? FetchResult{FetchResult::TooLarge, GetText(Str::DataNotReceived)} : sink(piece);
        most -= piece.size();
        return static_cast<bool>(result);
    };
    // libcurl takes a plain function, so `take` travels as the untyped pointer. Returning a count
    // other than the one given aborts the transfer.
    const curl_write_callback write = [](char* bytes, size_t, size_t count, void* taker) -> size_t {
        return (*static_cast<decltype(take)*>(taker))({bytes, count}) ? count : 0;
    };
    CURL* const easy = m_handles->easy;
    curl_easy_setopt(easy, CURLOPT_URL, addressOf(location).c_str());
    // The null matters: it removes the header that an earlier request may have left on the handle.
    curl_easy_setopt(easy, CURLOPT_HTTPHEADER, mayBeCached ? nullptr : m_handles->reload);
    curl_easy_setopt(easy, CURLOPT_WRITEFUNCTION, write);
    curl_easy_setopt(easy, CURLOPT_WRITEDATA, &take);
    const auto code = static_cast<CURLcode>(perform());
    if (m_stop && *m_stop) return {FetchResult::Stopped};
    if (!result) return result;
    if (code != CURLE_OK) {
        long status = 0;  // stays 0 when it was the proxy that refused
        curl_easy_getinfo(easy, CURLINFO_RESPONSE_CODE, &status);
        // Any error status from the server counts, so a 500 is NotFound just as a 404 is.
        const bool refused = code == CURLE_HTTP_RETURNED_ERROR && status != 0;
        return {refused ? FetchResult::NotFound : FetchResult::Failed, wordsFor(code) + "\n" + m_handles->detail};
    }
    // Stays negative when the server gave no date.
    curl_off_t seconds = -1;
    curl_easy_getinfo(easy, CURLINFO_FILETIME_T, &seconds);
    return {.modified = seconds < 0 ? NoTime : FromUnixTime(seconds)};
}

// With 0 bytes allowed, the first piece of a body ends the fetch as TooLarge, which proves that
// the page opens. An empty page gives Done.
bool CMyInet::TestConnection(const std::string& location) {
    if (!setUp()) return false;
    curl_easy_setopt(m_handles->easy, CURLOPT_TIMEOUT_MS, longestTest);
    std::string ignored;
    const FetchResult::Code code = FetchToMemory(location, 0, ignored).code;
    // The handle is kept, so without this reset later downloads would be cut off after 3 seconds
    // too.
    curl_easy_setopt(m_handles->easy, CURLOPT_TIMEOUT_MS, 0L);
    return code == FetchResult::Done || code == FetchResult::TooLarge;
}

// A failure midway leaves the bytes received so far in `bytes`.
FetchResult CMyInet::FetchToMemory(const std::string& location, size_t most, std::string& bytes) {
    bytes.clear();
    return fetch(location, most, false, [&](std::string_view piece) {
        bytes += piece;
        return FetchResult();
    });
}

FetchResult CMyInet::FetchToFile(const std::string& location, uint64_t most, int file,
                                 const std::function<void(uint64_t)>& progress) {
    uint64_t received = 0;
    return fetch(location, most, GetProfileInt({"Freshkit", "ProxyCache"}) != 0, [&](std::string_view piece) {
        std::error_code reason;
        if (!WriteAll(file, piece, reason)) return FetchResult{FetchResult::Failed, SystemErrorText(reason)};
        // Reports the running total, on the calling thread and only after the piece is written.
        // Pieces written before a failure stay in the file.
        progress(received += piece.size());
        return FetchResult();
    });
}
