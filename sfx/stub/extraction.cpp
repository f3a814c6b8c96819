/*
 * Writes an archive's entries into a Destination. extractTo() goes through them, extract() settles
 * the path and whether an old file may be replaced, and store() unpacks and writes. The password
 * found last is kept in m_password for the entries that follow, and is asked for again when one
 * does not open with it. Trouble with a single entry is gathered and told at the end; other
 * failures and a cancel end the run at once.
 */
#include "sfx/stub/extraction.h"

#include <algorithm>

#include "common/files/sqlite_names.h"
#include "sfx/stub/safe_names.h"
#include "sfx/stub/text.h"

namespace {

constexpr int passwordTries = 3;
constexpr size_t mostNamed = 10, longestLinkTarget = 4096;
constexpr const char* wrongPasswordText = "パスワードが違います。";

// "photo.jpg" becomes "photo (1).jpg".
std::string freePathBeside(const std::string& path, const Destination& destination) {
    // Without a slash the name begins at 0. A dot in a folder's name or at the beginning of the
    // file's is no ending: "docs/.profile" becomes "docs/.profile (1)".
    const size_t name = path.rfind('/') + 1, dot = path.rfind('.');
    const size_t end = dot == path.npos || dot <= name ? path.size() : dot;
    std::string free = path;
    for (int number = 1; KindOfPath(destination.placeOf(free)) != PathKind::Nothing; ++number)
        free = path.substr(0, end) + " (" + std::to_string(number) + ")" + path.substr(end);
    return free;
}

bool isDatabase(const std::string& place) {
    const std::unique_ptr<Input> file = OpenInput(place);
    char beginning[SqliteBeginning.size()];
    return file && file->readAt(0, beginning, sizeof beginning) &&
           std::string_view(beginning, sizeof beginning) == SqliteBeginning;
}

// Looks at each level: for "a/b/c.txt" these are "a", "a/b" and the whole path.
bool hasExactPath(const std::string& path, const Destination& destination) {
    size_t end = 0;
    do {
        end = path.find('/', end + 1);
        if (!HasExactName(destination.placeOf(path.substr(0, end)))) return false;
    } while (end != path.npos);
    return true;
}

}  // namespace

StubExtraction::StubExtraction(StubArchive& archive, User& user, bool confirms)
    : m_archive(archive), m_user(user), m_confirms(confirms) {
    for (const StubEntry& entry : archive.entries) m_total += entry.size;
}

ExitCode StubExtraction::fail(size_t index, const std::string& reason) {
    m_user.tellTrouble(m_archive.entries[index].path + "\n" + reason);
    return ExitFailed;
}

// ExitDone lets the loop in extractTo() go on. Every entry is counted, but only the first ten are
// named.
ExitCode StubExtraction::leaveOut(size_t index, const std::string& reason) {
    if (++m_leftOutCount <= mostNamed) m_leftOut += "\n" + m_archive.entries[index].path + ": " + reason;
    return ExitDone;
}

// The old encryption lets one wrong password in 256 begin; only the whole entry proves it then.
bool StubExtraction::opens(size_t index, const std::string& candidate, bool wholeEntry) {
    // Without `wholeEntry` the sink stops at the first piece, and Stopped counts as opened. So
    // does Unsupported: store() reports that later, and another password would not help.
    const Unpacked state = m_archive.unpack(index, candidate, [&](std::string_view) { return wholeEntry; });
    return state != Unpacked::WrongPassword && (!wholeEntry || state != Unpacked::Damaged);
}

// An archive holds no word on how a password became bytes.
bool StubExtraction::accepts(size_t index, const std::string& typed, bool wholeEntry) {
    const std::string old = EncodeCp932(typed);
    // Tried only where CP932 gives other bytes than were typed; for plain ASCII the two are the
    // same.
    const bool oldOpens = !old.empty() && old != typed && opens(index, old, wholeEntry);
    // When the old bytes have opened the entry, the typed ones must pass the whole of it, or a
    // chance hit would push aside the right password.
    const bool typedOpens = opens(index, typed, wholeEntry || oldOpens);
    if (typedOpens || oldOpens) m_password = typedOpens ? typed : old;
    return typedOpens || oldOpens;
}

ExitCode StubExtraction::findPassword(size_t index) {
    // A script has one answer to give, so it gets one try.
    for (int tried = 0; tried < (m_user.isScript ? 1 : passwordTries); ++tried) {
        const auto typed =
            m_user.askPassword(std::string(tried ? wrongPasswordText : "") + "パスワードを入力してください。");
        if (!typed) return ExitCancelled;
        const std::string inner = WithoutOuterBlanks(*typed);
        const bool hasBlanks = inner != *typed;
        // Blanks may have come along with a copied password. As typed, it must pass the whole
        // entry, or a chance hit of " abc " would keep "abc" from being tried.
        if (accepts(index, *typed, hasBlanks) || (hasBlanks && accepts(index, inner, false))) return ExitDone;
    }
    m_user.tellTrouble(wrongPasswordText);
    return ExitFailed;
}

ExitCode StubExtraction::unlock() {
    const auto first = std::ranges::find_if(m_archive.entries, &StubEntry::encrypted);
    return first == m_archive.entries.end() ? ExitDone : findPassword(first - m_archive.entries.begin());
}

// Those of an older database, which a program has left that was killed, as by a power cut. The archive's own stay.
void StubExtraction::removeOldJournals(const std::string& database, const Destination& destination) const {
    for (const std::string_view ending : SqliteJournalEndings) {
        const std::string journal = database + std::string(ending);
        // m_stored has the paths in small letters, so a journal of the archive is known whatever
        // its case.
        if (!m_stored.contains(InSmallLetters(journal))) RemoveEntry(destination.placeOf(journal));
    }
}

// The user keeps his own database, and SQLite would put the archive's changes into it.
void StubExtraction::leaveOutJournals(const std::string& database) {
    for (const std::string_view ending : SqliteJournalEndings)
        m_foreignJournals.insert(InSmallLetters(database + std::string(ending)));
}

// Unpacks one entry to `path` and turns what went wrong into an exit code. `state` tells of the
// archive, `goesOn` of the user; when neither explains a failure, it was the destination's.
ExitCode StubExtraction::store(size_t index, const std::string& path, bool replaces, Destination& destination) {
    const StubEntry& entry = m_archive.entries[index];
    Unpacked state = Unpacked::Good;
    bool goesOn = true, isMade = false;
    std::string beginning;
    if (entry.kind == StubEntry::File) {
        isMade = destination.makeFile(path, entry.facts, replaces, [&](NewFile& file) {
            state = m_archive.unpack(index, m_password, [&](std::string_view piece) {
                // Gathers the first bytes even when they come in several pieces. Once it has
                // enough, the count is 0 and nothing is added.
                beginning += piece.substr(0, SqliteBeginning.size() - beginning.size());
                goesOn = m_user.progress(m_done += piece.size(), m_total);
                // A failed write stops the unpacking too, but leaves `goesOn` true, which tells it
                // from a cancel below.
                return goesOn && file.write(piece);
            });
            return state == Unpacked::Good;
        });
        // Only when the new database is in place, so that a failure leaves the old one with its
        // journals.
        if (isMade && beginning == SqliteBeginning) removeOldJournals(path, destination);
    } else {
        std::string target = entry.target;
        // Checked before unpacking, as the target is gathered in memory.
        if (entry.size > longestLinkTarget) return fail(index, DamagedText);
        if (target.empty())
            state = m_archive.unpack(index, m_password, [&](std::string_view piece) { return target += piece, true; });
        isMade = state == Unpacked::Good && destination.makeLink(path, target, replaces);
    }
    if (isMade) return ExitDone;
    // This comes before the switch, where a cancel would look like trouble with the disk.
    if (!goesOn) return ExitCancelled;
    switch (state) {
        case Unpacked::WrongPassword: {  // entries may have different ones
            const ExitCode code = findPassword(index);
            // findPassword() has put the new password into m_password, so the second attempt uses
            // it.
            return code == ExitDone ? store(index, path, replaces, destination) : code;
        }
        case Unpacked::Damaged:
            return fail(index, entry.encrypted ? "パスワードが違うか、書庫が壊れています。" : DamagedText);
        case Unpacked::Unsupported:
            return fail(index, "未対応の圧縮メソッドです。");
        default:
            // A link or a refused name concerns this entry alone, so the others go on. Other
            // trouble with the destination ends the run.
            return entry.kind == StubEntry::Link || destination.refusedName() ? leaveOut(index, destination.trouble())
                                                                              : fail(index, destination.trouble());
    }
}

// Windows and many disks take "photo.JPG" and "photo.jpg" for one. The second must not cost the user the first. Where
// both are there, as an earlier run has left them on other disks, the second is just an old file.
bool StubExtraction::isTakenByAnother(size_t index, const std::string& path, const Destination& destination) const {
    const auto [first, last] = m_stored.equal_range(InSmallLetters(path));
    return std::any_of(first, last, [&](const auto& known) {
        const Stored& stored = known.second;
        // Both exact names on the disk mean that it tells them apart. With "photo.jpg" stored and
        // "photo.JPG" to come, a disk that does not has only one of them, and the second becomes
        // "photo (1).JPG".
        const bool areTwo =
            stored.path != path && hasExactPath(stored.path, destination) && hasExactPath(path, destination);
        // An archive may have the same path twice; the later entry then replaces the earlier one.
        return !areTwo && m_archive.entries[stored.index].path != m_archive.entries[index].path;
    });
}

ExitCode StubExtraction::extract(size_t index, Destination& destination) {
    const StubEntry& entry = m_archive.entries[index];
    if (!m_user.progress(m_done, m_total)) return ExitCancelled;
    std::optional<std::string> path = SafeRelativePath(entry.path, OnWindows);
    if (!path) return leaveOut(index, "解凍先の外を指す名前です。");
    // An empty path is the destination itself, which a folder may name but a file or link may not.
    if (path->empty()) return entry.kind == StubEntry::Folder ? ExitDone : leaveOut(index, "名前がありません。");
    // Must come before the looks at the disk below, as it refuses a way that leads through a link.
    if (!destination.makeWayTo(*path)) return leaveOut(index, destination.trouble());
    if (entry.kind == StubEntry::Folder)
        return destination.makeFolder(*path, entry.facts) ? ExitDone : leaveOut(index, destination.trouble());

    // Skipped bytes count as done, so that the progress can still reach its total.
    if (m_foreignJournals.contains(InSmallLetters(*path))) return m_done += entry.size, ExitDone;

    PathKind there = KindOfPath(destination.placeOf(*path));
    if (there == PathKind::Folder) return leaveOut(index, "同じ名前のフォルダがあります。");
    if (there != PathKind::Nothing && isTakenByAnother(index, *path, destination)) {
        path = freePathBeside(*path, destination);
        // The new name is free, so nobody is asked and nothing is replaced.
        there = PathKind::Nothing;
    }
    if (there != PathKind::Nothing && m_confirms) {
        const User::Answer answer = m_user.askToReplace(*path + " は既に存在します。上書きしますか？");
        if (answer == User::Cancel) return ExitCancelled;
        if (answer == User::No) {
            if (isDatabase(destination.placeOf(*path))) leaveOutJournals(*path);
            return m_done += entry.size, ExitDone;
        }
        // After "All" no question comes for the remaining entries.
        m_confirms = answer != User::All;
    }
    // Noted before store(), where removeOldJournals() looks up what belongs to the archive.
    m_stored.emplace(InSmallLetters(*path), Stored{index, *path});
    return store(index, *path, there != PathKind::Nothing, destination);
}

ExitCode StubExtraction::extractTo(Destination& destination) {
    // Links come last, so that nothing is written through one.
    for (const bool links : {false, true}) {
        for (size_t index = 0; index < m_archive.entries.size(); ++index) {
            if ((m_archive.entries[index].kind == StubEntry::Link) != links) continue;
            if (const ExitCode code = extract(index, destination); code != ExitDone) return code;
        }
    }
    if (m_leftOutCount == 0) return ExitDone;
    m_user.tellTrouble(std::to_string(m_leftOutCount) + " 個の項目を解凍できませんでした。" + m_leftOut);
    // Entries left out make the run a failure, although the others have been written and stay.
    return ExitFailed;
}
