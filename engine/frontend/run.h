#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "common/archives/command.h"
#include "common/archives/host.h"
#include "common/archives/probe.h"
#include "common/files/times.h"

class ArcContentsTaker;

// The reason of a source that has another length than when its adding began.
inline constexpr const char* SourceChangedText = "読み込み中にファイルが変更されました。";

// How the log tells of an entry. Whatever its path holds, it cannot begin another line.
struct EntryLine {
    static constexpr uint32_t InOrder = UINT32_MAX;
    std::string_view before, path, after = {};
    uint32_t index = InOrder;  // its place in the archive, when several threads read: see settleLog()
};

// One command under way: its request, the road to the host, progress and result. Handlers and their workers share it;
// everything may be called from any thread.
class EngineRun {
public:
    // The host may be null and may know fewer callbacks than this engine. `file` is what the probe says of the archive.
    EngineRun(const ArcCommand& command, const ZelborHost* host, ArcResult& result, ArcFile file = {});
    EngineRun(const EngineRun&) = delete;
    EngineRun& operator=(const EngineRun&) = delete;

    const ArcCommand& command;
    ArcContentsTaker* contentsTaker = nullptr;  // gets what is extracted, in place of the disk
    const ArcFile& file() const { return m_archive; }
    // As it was found at the beginning. Who asks the disk again may get no answer, as from a share that is just being
    // connected anew, and would take the archive for a new one.
    bool hasArchive() const { return m_archive.stamp != FileStamp{}; }

    bool has(std::string_view word) const;                          // "-j"
    std::optional<std::string> value(std::string_view word) const;  // "-mm=" gives what stands behind it
    int64_t number(std::string_view word, int64_t otherwise) const;

    // Each item takes time of its own, however small it is. Where all of them are told to item(), each counts as
    // `itemWork` bytes more: a bar of bytes alone would promise hours while the small files before a film are done.
    static constexpr uint64_t ItemWork = 32 * 1024;
    void start(uint64_t bytes, uint32_t items, uint64_t itemWork = 0);
    FileTime started() const { return m_started; }  // files that are newer were not there when the work was planned
    void advance(uint64_t bytes);                   // so many more are done
    void item(std::string_view path);               // the next one begins; once for each
    void status(const std::string& text, bool mayCancel);

    bool cancelled() const { return m_stop.load(std::memory_order_relaxed); }
    void cancel() { m_stop = true; }
    bool cancelledLately() {  // asks the host when that is due: in work that makes no progress
        advance(0);
        return cancelled();
    }
    bool cancelledNow();  // asks the host without delay: before what cannot be taken back

    // The one way in which entries are counted and logged, whatever the command does with them.
    enum class Kind : bool { File, Folder };
    void done(const EntryLine& line, Kind kind, uint64_t bytes);
    void refused(const EntryLine& line, std::string_view reason);  // a failure, too
    void told(const EntryLine& line);                              // neither done nor a failure
    void settleLog();                                              // all are told: their lines get the archive's order

    void log(std::string_view line);                              // without line end
    void expectLog(size_t bytes);                                 // spares a very long one its growing
    void failed(std::string_view path, std::string_view reason);  // this item; the others go on
    void abort(std::string_view path, std::string_view reason);   // nothing more can work, as on a full disk; told once
    void count(bool folder, uint64_t bytes);
    void gaveWay(uint64_t bytes);  // a file that was done has lost its place to another entry
    void skipped();
    void notNewer(const std::string& path);  // skipped, too: a file to be added that is another state of its entry
    void renamed(const std::string& source, const std::string& path);  // a file got another path than its own
    void archiveGone();                    // the last entry was deleted and the file with it
    void lacks(std::string_view library);  // an item needed it; by its logical name
    void lacksRoom();                      // on the disk
    void headersDamaged();                 // though the entries are whole
    void filesUnsure();                    // damaged data may stand in files that came out as whole ones

    // Questions to the host, one at a time. Nobody listening gives the harmless answer.
    enum class Answer { Given, Skip, Cancel };
    // The command's password first, then what the host knows or asks for. `tried` is what just did not fit. An item
    // that is skipped is in the failures already.
    // Where new entries are to stay readable nobody is asked, unless the password is for what the archive has.
    enum class PasswordFor { Any, OldEntries };
    Answer password(std::string_view item, const std::optional<std::string>& tried, std::string& password,
                    PasswordFor use = PasswordFor::Any);
    void passwordAccepted(const std::string& password);  // the first one that opens an item is told to the host
    bool hasOpened(const std::string& password) const;   // whether it is the last one of which that is known
    std::vector<std::string> knownPasswords() const;     // the command's and the host's so far
    int overwrite(const ZelborItem& there, const ZelborItem& coming, std::string* newName);  // a ZelborAnswer
    int codePage(std::string_view bytes);                              // 0: the user chose none, -1: nobody was asked
    std::optional<std::string> nextVolume(const std::string& wanted);  // nothing also when there is none
    // A message box of the system: its flags and answers are numbered as everywhere. -1 when nobody answers.
    // `yes` and `no` are other texts for these buttons.
    // With a help topic the box gets a Help button.
    int message(int flags, const std::string& text, const char* help = nullptr, const std::string& yes = {},
                const std::string& no = {});
    // An error box with Yes and No; true only for Yes. It stands on the button that does no harm, because it presses
    // that one when nobody answers for long.
    enum class StandsOn { Yes, No };
    bool confirm(const std::string& question, StandsOn harmless);
    void comment(const std::string& text);  // shows it
    // The text that shall take the old one's place, at most so many bytes; nothing when the user cancelled. When
    // it is an entry's, the host is told that entry's name right before.
    std::optional<std::string> editComment(const std::string& old, size_t longest, const std::string& entry = {});

    // The result's code from what happened: cancelled, some failed, or done.
    int outcome() const;
    int failure() const;  // the same for work that broke off, so that nothing is done
    void end(int code);   // the last word to the host

private:
    void tellPosition();
    void tellName();
    void write(const EntryLine& line);
    void unsettle(size_t begin, uint32_t index);

    ZelborHost m_host{};
    ArcResult& m_result;
    ArcFile m_archive;
    std::atomic<bool> m_stop = false, m_broken = false, m_withoutPassword = false;
    std::atomic<uint64_t> m_doneBytes = 0;
    uint64_t m_itemWork = 0;
    FileTime m_started = NoTime;
    std::mutex m_nameLock;  // for the next two
    std::string m_untold;   // the item that began last, until the host has heard of it
    uint32_t m_itemsBegun = 0;
    // An answer may become a failure, so the second is taken while the first is held, and never the other way round.
    mutable std::mutex m_askLock, m_resultLock;
    struct LogPart {
        uint32_t index;  // of the entry that it tells of
        size_t begin, length;
    };
    std::vector<LogPart> m_unsettled;                         // the end of the log
    std::atomic<int64_t> m_nextPosition = 0, m_nextName = 0;  // milliseconds
    std::vector<std::string> m_passwords;                     // the command's, then the host's answers
    size_t m_fitting = 0;                                     // the one of them that opened an item last
    std::map<std::thread::id, size_t> m_begun;                // where each worker began to try them
    bool m_passwordTold = false, m_hasFitting = false;
};
