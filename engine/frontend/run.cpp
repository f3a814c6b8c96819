/*
 * Carries progress, questions, log lines and results between the threads that work on a command
 * and the host that asked for it. Workers report through atomics and a short name lock, and a
 * throttle lets few of these reports through to the host, whose answer of -1 stops the run.
 * Questions go out one at a time under m_askLock, while log, counts and failures are gathered
 * under m_resultLock. Log lines may arrive out of order and are sorted by settleLog() once all
 * entries are told. At the end outcome() turns the flags and failures into one code, and end()
 * hands a code to the host.
 */
#include "engine/frontend/run.h"

#include <strings.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <cstring>
#include <thread>
#include <utility>

#include "common/archives/password_wanted.h"
#include "common/text/password_spellings.h"
#include "common/text/texts.h"
#include "engine/frontend/log_name.h"

namespace {

constexpr int64_t pause = 200;  // milliseconds between two reports of one kind

int64_t now() {
    using namespace std::chrono;
    return duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
}

// True for one caller in each pause, whichever thread it runs on.
bool isDue(std::atomic<int64_t>& next) {
    const int64_t time = now();
    int64_t due = next.load(std::memory_order_relaxed);
    // Threads that read the same due time race for the exchange, and one wins. With 1000 due and
    // the clock at 1050, the winner sets 1250 and the others get false without waiting.
    return time >= due && next.compare_exchange_strong(due, time + pause, std::memory_order_relaxed);
}

// New spellings go to the end and none is ever removed, so that the indices in m_fitting and
// m_begun stay valid.
void learn(std::vector<std::string>& known, const std::string& password) {
    for (const std::string& spelling : PasswordSpellings(password)) {
        if (std::find(known.begin(), known.end(), spelling) == known.end()) known.push_back(spelling);
    }
}

}  // namespace

EngineRun::EngineRun(const ArcCommand& command, const ZelborHost* host, ArcResult& result, ArcFile file)
    : command(command), m_result(result), m_archive(std::move(file)) {
    // A host built with a shorter struct fills only its beginning. The callbacks behind that stay
    // null from m_host's initializer, as do all of them without a host, which is why each is
    // tested before its call.
    if (host) memcpy(&this->m_host, host, std::min<size_t>(host->size, sizeof *host));
    // An empty password is not learned, but its presence still counts in password(): it means that
    // nobody is to be asked.
    if (command.password && !command.password->empty()) learn(m_passwords, *command.password);
}

bool EngineRun::has(std::string_view word) const {
    return std::find(command.switches.begin(), command.switches.end(), word) != command.switches.end();
}

// The first switch that begins with the word decides: for "-mx=" the switch "-mx=7" gives "7".
std::optional<std::string> EngineRun::value(std::string_view word) const {
    for (const std::string& text : command.switches) {
        if (text.starts_with(word)) return text.substr(word.size());
    }
    return std::nullopt;
}

int64_t EngineRun::number(std::string_view word, int64_t otherwise) const {
    const std::string text = value(word).value_or("");
    int64_t number = otherwise;
    // Leaves `number` untouched when no digits stand there or the value does not fit, so a missing
    // or unreadable switch gives `otherwise`. Digits followed by other text still count.
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

void EngineRun::start(uint64_t bytes, uint32_t items, uint64_t itemWork) {
    m_doneBytes = 0;
    m_itemWork = itemWork;
    m_started = ChangeTimeNow();
    {
        const std::lock_guard hold(m_nameLock);
        m_itemsBegun = 0;
    }
    // The total must count item work just as item() adds it. Ten items of 32768 and 1000 bytes
    // make 328680, which the position reaches only if item() is called for each.
    if (m_host.started && m_host.started(m_host.owner, command.letter, bytes + items * itemWork, items) == -1) cancel();
}

void EngineRun::tellPosition() {
    if (m_host.position && m_host.position(m_host.owner, m_doneBytes.load(std::memory_order_relaxed)) == -1) cancel();
}

void EngineRun::advance(uint64_t bytes) {
    m_doneBytes.fetch_add(bytes, std::memory_order_relaxed);
    // Returns before any lock is touched, which keeps this cheap enough to call for small pieces.
    // advance(0) adds nothing but still asks the host when that is due.
    if (!isDue(m_nextPosition)) return;
    tellPosition();
    tellName();
}

bool EngineRun::cancelledNow() {
    // Goes past the throttle, so that a cancel pressed within the current pause is seen, too.
    if (!cancelled()) tellPosition();
    return cancelled();
}

void EngineRun::item(std::string_view path) {
    // The work of an item is credited when it begins, not when it ends.
    m_doneBytes.fetch_add(m_itemWork, std::memory_order_relaxed);
    if (!m_host.name) return;
    {
        const std::lock_guard hold(m_nameLock);
        // Replaces a name that was not told yet: of many quick items the host hears only some, but
        // the number counts them all.
        m_untold = path;
        ++m_itemsBegun;
    }
    tellName();
}

// A name that came too soon after the last one is told with a later position: its item may take minutes.
void EngineRun::tellName() {
    if (!m_host.name || !isDue(m_nextName)) return;
    std::unique_lock hold(m_nameLock);
    // Emptying the name keeps it from being told twice, and taking the number under the same lock
    // keeps the two together. The lock is released before the callback, so a slow host does not
    // hold up workers that begin other items.
    const std::string path = std::exchange(m_untold, {});
    const uint32_t number = m_itemsBegun;
    hold.unlock();
    if (!path.empty()) m_host.name(m_host.owner, path.c_str(), number);
}

void EngineRun::status(const std::string& text, bool mayCancel) {
    if (m_host.status) m_host.status(m_host.owner, text.c_str(), mayCancel);
}

// The caller holds m_resultLock, as the offsets are only right while nobody else appends.
void EngineRun::write(const EntryLine& line) {
    std::string& log = m_result.log;
    const size_t begin = log.size(), path = begin + line.before.size();
    log.append(line.before).append(line.path);
    // Runs before `after` is appended and begins at the path, so that only the path's own
    // characters are replaced.
    std::replace_if(log.begin() + static_cast<ptrdiff_t>(path), log.end(), IsLineEnd, '_');
    log.append(line.after).push_back('\n');
    unsettle(begin, line.index);
}

// What belongs to no entry stays behind the line before it.
void EngineRun::unsettle(size_t begin, uint32_t index) {
    // While no numbered entry has been written, such lines need no record, as they stand before
    // everything that will be sorted. After the first record every line gets one, so the parts
    // cover the log without gaps from there to its end.
    if (index == EntryLine::InOrder && m_unsettled.empty()) return;
    if (index == EntryLine::InOrder) index = m_unsettled.back().index;
    m_unsettled.push_back({index, begin, m_result.log.size() - begin});
}

void EngineRun::done(const EntryLine& line, Kind kind, uint64_t bytes) {
    const std::lock_guard hold(m_resultLock);
    write(line);
    ++(kind == Kind::Folder ? m_result.folders : m_result.files);
    m_result.bytes += bytes;
}

void EngineRun::refused(const EntryLine& line, std::string_view reason) {
    const std::lock_guard hold(m_resultLock);
    write(line);
    // After abort() the line is still logged, but the failures end with the one that broke the
    // work.
    if (!m_broken) m_result.failures.push_back({std::string(line.path), std::string(reason)});
}

void EngineRun::told(const EntryLine& line) {
    const std::lock_guard hold(m_resultLock);
    write(line);
}

// Call it when no more numbered lines will come. Parts that came with the indices 2, 0, 1 are
// written anew as 0, 1, 2.
void EngineRun::settleLog() {
    const std::lock_guard hold(m_resultLock);
    if (!std::ranges::is_sorted(m_unsettled, {}, &LogPart::index)) {
        // The sort must be stable: a line without an entry carries the index of the line before it
        // and has to stay behind that one.
        std::ranges::stable_sort(m_unsettled, {}, &LogPart::index);
        // After sorting, the first part is no longer the one that began first, so the start of the
        // tail is searched for.
        const size_t begin = std::ranges::min(m_unsettled, {}, &LogPart::begin).begin;
        const std::string text = m_result.log.substr(begin);
        m_result.log.resize(begin);
        for (const LogPart& part : m_unsettled) m_result.log.append(text, part.begin - begin, part.length);
    }
    // The offsets mean nothing once the text has moved, and a later batch begins anew.
    m_unsettled.clear();
}

void EngineRun::log(std::string_view line) {
    const std::lock_guard hold(m_resultLock);
    const size_t begin = m_result.log.size();
    m_result.log.append(line).push_back('\n');
    unsettle(begin, EntryLine::InOrder);
}

void EngineRun::expectLog(size_t bytes) {
    const std::lock_guard hold(m_resultLock);
    m_result.log.reserve(m_result.log.size() + bytes);
}

void EngineRun::failed(std::string_view path, std::string_view reason) {
    const std::lock_guard hold(m_resultLock);
    if (!m_broken) m_result.failures.push_back({std::string(path), std::string(reason)});
}

void EngineRun::abort(std::string_view path, std::string_view reason) {
    const std::lock_guard hold(m_resultLock);
    // Added before m_broken is set, as that flag would suppress this very failure. Of several
    // workers that hit the same full disk, the first to get the lock is the one that is told.
    if (!m_broken) m_result.failures.push_back({std::string(path), std::string(reason)});
    m_broken = true;
    // Makes cancelled() true, by which the other workers learn that they should end.
    m_stop = true;
}

void EngineRun::count(bool folder, uint64_t bytes) {
    const std::lock_guard hold(m_resultLock);
    ++(folder ? m_result.folders : m_result.files);
    m_result.bytes += bytes;
}

void EngineRun::gaveWay(uint64_t bytes) {
    const std::lock_guard hold(m_resultLock);
    --m_result.files;
    // Bounded so that the unsigned sum stops at zero and does not wrap around.
    m_result.bytes -= std::min(bytes, m_result.bytes);
}

void EngineRun::skipped() {
    const std::lock_guard hold(m_resultLock);
    ++m_result.skipped;
}

void EngineRun::notNewer(const std::string& path) {
    const std::lock_guard hold(m_resultLock);
    ++m_result.skipped;
    if (m_result.notNewer++ == 0) m_result.firstNotNewer = path;
}

void EngineRun::renamed(const std::string& source, const std::string& path) {
    const std::lock_guard hold(m_resultLock);
    m_result.renamed.push_back({source, path});
}

void EngineRun::archiveGone() {
    const std::lock_guard hold(m_resultLock);
    m_result.archiveGone = true;
}

void EngineRun::lacks(std::string_view library) {
    const std::lock_guard hold(m_resultLock);
    m_result.missing = library;
}

void EngineRun::lacksRoom() {
    const std::lock_guard hold(m_resultLock);
    m_result.diskFull = true;
}

void EngineRun::headersDamaged() {
    const std::lock_guard hold(m_resultLock);
    m_result.headersDamaged = true;
}

void EngineRun::filesUnsure() {
    const std::lock_guard hold(m_resultLock);
    m_result.filesUnsure = true;
}

EngineRun::Answer EngineRun::password(std::string_view item, const std::optional<std::string>& tried,
                                      std::string& password, PasswordFor use) {
    // Held while the host is asked, too. Other workers wait here and then find the new answer
    // among the known ones, where they would otherwise ask the same question again.
    const std::lock_guard hold(m_askLock);
    if (cancelled()) return Answer::Cancel;
    // The known ones come once each, first the one that fitted last when this worker began with the item. What another
    // worker was told while this one waited is the last of them.
    size_t& first = m_begun[std::this_thread::get_id()];
    // Remembered for each thread, because m_fitting may move while this one is still going through
    // the list, and it would then repeat or miss some.
    if (!tried) first = m_fitting;
    size_t next = first;
    // The order is `first`, then the others from the beginning, leaving out `first`. With a, b, c
    // known and b fitting last, the tries are b, a, c: after b comes index 0, after a index 1 is
    // passed over for 2, and after c index 3 is past the end, so the host is asked.
    if (tried) {
        const auto last = std::find(m_passwords.begin(), m_passwords.end(), *tried);
        const auto place = static_cast<size_t>(last - m_passwords.begin());
        next = place == first ? 0 : place + 1;
        if (next == first) ++next;
    }
    if (next < m_passwords.size()) {
        password = m_passwords[next];
        return Answer::Given;
    }
    // A command with an empty password wants no question for new entries; its item is then skipped
    // without m_withoutPassword being set.
    const bool wanted = use == PasswordFor::OldEntries || !command.password || !command.password->empty();
    std::vector<char> room(PasswordRoom);
    int answer = ZelborNo;
    if (wanted && m_host.password) {
        answer = m_host.password(m_host.owner, command.archive.c_str(), std::string(item).c_str(), tried.has_value(),
                                 room.data(), room.size());
    } else if (wanted) {
        m_withoutPassword = true;
    }
    // Ends the text even if the host filled the whole buffer.
    room.back() = 0;
    password = room.data();
    // Unlike a plain memset, this is not optimized away for a buffer that is about to be freed.
    explicit_bzero(room.data(), room.size());
    if (answer == ZelborCancel) {
        // Set along with the stop, so that outcome() gives ArcPasswordWrong and not ArcCancelled.
        m_withoutPassword = true;
        cancel();
        return Answer::Cancel;
    }
    if (answer == ZelborNo || password.empty()) {
        // The item counts as skipped and is a failure as well. Both calls take m_resultLock while
        // m_askLock is held, which is the permitted order.
        skipped();
        failed(item, tried ? GetText(Str::WrongPassword) : PasswordWantedText);
        return Answer::Skip;
    }
    learn(m_passwords, password);
    return Answer::Given;
}

void EngineRun::passwordAccepted(const std::string& password) {
    const std::lock_guard hold(m_askLock);
    const auto known = std::find(m_passwords.begin(), m_passwords.end(), password);
    if (known != m_passwords.end()) {
        const auto place = static_cast<size_t>(known - m_passwords.begin());
        // Before the first success m_fitting is 0 merely as the place to begin, so a difference
        // only means a second password once m_hasFitting is set.
        if (m_hasFitting && place != m_fitting) {
            const std::lock_guard holdResult(m_resultLock);
            m_result.severalPasswords = true;
        }
        m_fitting = place;
        m_hasFitting = true;
    }
    // The flag is set by the first call even when the host has no such callback; later calls end
    // here.
    if (std::exchange(m_passwordTold, true) || !m_host.passwordAccepted) return;
    m_host.passwordAccepted(m_host.owner, command.archive.c_str(), password.c_str());
}

bool EngineRun::hasOpened(const std::string& password) const {
    const std::lock_guard hold(m_askLock);
    // m_hasFitting is tested first, since the list may be empty and m_fitting would then point at
    // nothing.
    return m_hasFitting && m_passwords[m_fitting] == password;
}

std::vector<std::string> EngineRun::knownPasswords() const {
    const std::lock_guard hold(m_askLock);
    return m_passwords;
}

int EngineRun::overwrite(const ZelborItem& there, const ZelborItem& coming, std::string* newName) {
    const std::lock_guard hold(m_askLock);
    if (cancelled()) return ZelborCancel;
    if (!m_host.overwrite) {  // nobody chose to leave it out, so it is missing from the result
        failed(there.path ? there.path : "", SystemErrorText(std::make_error_code(std::errc::file_exists)));
        return ZelborNo;
    }
    std::array<char, 4096> room{};
    const int answer =
        m_host.overwrite(m_host.owner, &there, &coming, newName ? room.data() : nullptr, newName ? room.size() : 0);
    room.back() = 0;
    // Filled whatever the answer is; it becomes empty when the host wrote no name.
    if (newName) *newName = room.data();
    if (answer == ZelborCancel) cancel();
    return answer;
}

int EngineRun::codePage(std::string_view bytes) {
    const std::lock_guard hold(m_askLock);
    return m_host.codePage && !cancelled() ? m_host.codePage(m_host.owner, bytes.data(), bytes.size()) : -1;
}

std::optional<std::string> EngineRun::nextVolume(const std::string& wanted) {
    const std::lock_guard hold(m_askLock);
    if (cancelled() || !m_host.nextVolume) return std::nullopt;
    std::array<char, 4097> room{};
    // The host is told one byte less than there is, so the last one stays zero and ends the text.
    const int answer = m_host.nextVolume(m_host.owner, wanted.c_str(), room.data(), room.size() - 1);
    if (answer == ZelborCancel) cancel();
    return answer == ZelborYes ? std::optional(std::string(room.data())) : std::nullopt;
}

int EngineRun::message(int flags, const std::string& text, const char* help, const std::string& yes,
                       const std::string& no) {
    const std::lock_guard hold(m_askLock);
    if (!m_host.message) return -1;
    const auto orNull = [](const std::string& button) { return button.empty() ? nullptr : button.c_str(); };
    constexpr int helpButton = 0x4000;
    return m_host.message(m_host.owner, help ? flags | helpButton : flags, text.c_str(), help, orNull(yes), orNull(no));
}

bool EngineRun::confirm(const std::string& question, StandsOn harmless) {
    constexpr int errorWithYesNo = 0x14, secondButton = 0x100, yes = 6;
    // The box gives -1 when nobody answers, which is not `yes`, so that counts as No. The second
    // button is preselected only where No is the harmless one.
    return message(errorWithYesNo | (harmless == StandsOn::No ? secondButton : 0), question) == yes;
}

void EngineRun::comment(const std::string& text) {
    const std::lock_guard hold(m_askLock);
    // No buffer is passed, in contrast to editComment(), which expects a text back.
    if (m_host.comment) m_host.comment(m_host.owner, text.c_str(), nullptr, 0);
}

std::optional<std::string> EngineRun::editComment(const std::string& old, size_t longest, const std::string& entry) {
    const std::lock_guard hold(m_askLock);
    // Told directly, without the throttle, because the user must see whose comment is being
    // edited.
    if (!entry.empty() && m_host.name) m_host.name(m_host.owner, entry.c_str(), m_itemsBegun);
    std::string room(longest + 1, 0);
    if (cancelled() || !m_host.comment ||
        m_host.comment(m_host.owner, old.c_str(), room.data(), room.size()) != ZelborYes) {
        // Any answer but Yes stops the whole command, and so does a host that cannot edit
        // comments.
        cancel();
        return std::nullopt;
    }
    room.back() = 0;
    // Cut at the first zero: the buffer itself is always longest + 1 bytes long.
    return std::string(room.c_str());
}

int EngineRun::outcome() const {
    const std::lock_guard hold(m_resultLock);
    // The order matters, as several flags may be set together: abort() also sets m_stop, and so
    // does a cancelled password question. The more telling cause is tested first, and failures of
    // single items count only when nothing stopped the run.
    if (m_broken) return ArcFailed;
    if (m_withoutPassword) return ArcPasswordWrong;
    if (m_stop) return ArcCancelled;
    return m_result.failures.empty() ? ArcDone : ArcSomeFailed;
}

int EngineRun::failure() const {
    const int code = outcome();
    return code == ArcDone || code == ArcSomeFailed ? ArcFailed : code;
}

void EngineRun::end(int code) {
    // The last position is told without the throttle, which may have held back the final bytes.
    if (m_host.position && !cancelled()) tellPosition();
    if (m_host.ended) m_host.ended(m_host.owner, code);
}
