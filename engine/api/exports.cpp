/*
 * Offers the engine as plain functions that answer with numbers and pointers. Checks of pointers
 * and type numbers come before the work, which runs inside guarded with the answer for a failure
 * as its first argument. OpenArchive fills the session, the search functions move its current
 * entry, and functions such as ArcGetFileSizeEx read that entry. ArcSetData leaves a selection or
 * a change there for the next RetArc to use up, while commands given as a record go straight to
 * the engine.
 */
#include "engine/api/zelbor.h"

#include <unistd.h>
#include <algorithm>
#include <cstring>
#include <initializer_list>
#include <memory>
#include <optional>
#include <string>

#include "common/archives/probe.h"
#include "common/base/guarded.h"
#include "common/files/folders.h"
#include "common/text/coding.h"
#include "engine/api/commands.h"
#include "engine/api/handlers.h"
#include "engine/api/kept_password.h"
#include "engine/api/opened_archive.h"
#include "engine/api/text_run.h"
#include "engine/api/zip_request.h"
#include "engine/codecs/aes_block.h"
#include "engine/formats/tar/known_tars.h"
#include "engine/frontend/attributes.h"
#include "engine/frontend/handler.h"
#include "engine/frontend/name_code_page.h"

// The functions in the style of the common archiver libraries. They know one archive and one password at a time, and no
// exception leaves them.

namespace {

struct Session {
    std::unique_ptr<OpenedArchive> opened;
    // Set by ArcSetData and taken away by the next RetArc, as is the change below.
    std::vector<ArcEntryPlace> selection;
    // Sharing it here keeps the descriptor alive, and with it the path that ArcGetData hands out.
    // CloseArchive leaves it alone; the next OpenArchive drops it.
    std::shared_ptr<const Descriptor> decoded;  // of the packed tar that was opened last
    // Owns the characters that ArcGetData returns, so they outlast the call.
    std::string decodedPath;
    std::optional<EntryChange> change;
    uint16_t headerError = 0;
};

// One session serves the whole process, all its threads included; it is built at first use.
Session& session() {
    static Session one;
    return one;
}

using enum ArchiveTypeCode;

bool isOneOf(int type, std::initializer_list<ArchiveTypeCode> types) {
    return std::find(types.begin(), types.end(), static_cast<ArchiveTypeCode>(type)) != types.end();
}

// The types that may be opened and closed. Tar is among them, though ArcFindFirst and ArcFindNext
// refuse it.
bool isServed(int type) {
    return isOneOf(type, {Lzh, Zip, Tar, Cab, CabSfx, Dgca, Rar, SevenZip, Iso});
}

// Null while nothing is open, and also once a search has run past its last entry, so callers must
// check it.
const OpenedArchive::Item* currentItem() {
    return session().opened ? session().opened->current() : nullptr;
}

// Answers 2 for an entry whose times are of the Unix kind, 1 for other kinds and 0 if there is no
// time; with 0, *answer stays untouched.
int timeOf(FileTime time, uint8_t kind, uint64_t* answer) {
    if (time == NoTime || !answer) return 0;
    *answer = ToWindowsTime(time);
    return kind == TimeUnix ? 2 : 1;
}

// Reads a whole archive for one question about it.
int readOnce(OpenedArchive& archive, const char* path, int type, const ZelborHost* host = nullptr) {
    return path ? archive.read(path, type, host, KeptPassword().value_or("")) : ArcFailed;
}

// Tests an entry with the kept password and tells only whether that worked. The host can be asked
// for a better one, which reaches KeptPassword only if the caller has prepared the host with
// KeepAcceptedPassword.
bool provePassword(const char* path, int type, const OpenedArchive::Item& item, const ZelborHost& host) {
    ArcCommand test{.letter = 't', .archive = path, .password = KeptPassword()};
    test.type = actualType(path, type, test.tarKind);
    // Naming the one entry spares unpacking the rest. A Dgca archive gets no names, so its test is
    // not narrowed.
    if (test.type != ArchiveTypeCode::Dgca) test.names = {{item.path, ArcName::Entry, item.facts.archiveIndex}};
    ArcResult result;
    return runCommand(test, &host, result) == ArcDone;
}

// The engine may be newer or older than a program that runs since before an update, or than one that finds an updated
// engine beside its own. What lies behind the first field of the result is then unknown.
bool isOfAnotherBuild(const ArcCommand& command, ArcResult& result) {
    if (command.layout == ArcCommandLayout) return false;
    result.code = ArcFailed;
    return true;
}

}  // namespace

uint16_t ZelborGetVersion() {
    return 488;
}

uint32_t ZelborGetLayout() {
    return ArcCommandLayout;
}

// The pointers are checked before the layout, because that check reads the command and writes to
// the result. Only a command of the same layout reaches the engine.
int RunArcCommand(const ArcCommand* command, const ZelborHost* host, ArcResult* result) {
    if (!command || !result || isOfAnotherBuild(*command, *result)) return ArcFailed;
    return guarded(ArcFailed, [&] { return runCommand(*command, host, *result); });
}

int ListArcEntries(const ArcCommand* command, const ZelborHost* host, void* owner, ArcListSink sink,
                   ArcResult* result) {
    if (!command || !sink || !result || isOfAnotherBuild(*command, *result)) return ArcFailed;
    return guarded(ArcFailed, [&] { return listEntries(*command, host, owner, sink, *result); });
}

int ReadArcContents(const ArcCommand* command, const ZelborHost* host, ArcContentsTaker* taker, ArcResult* result) {
    if (!command || !taker || !result || isOfAnotherBuild(*command, *result)) return ArcFailed;
    return guarded(ArcFailed, [&] { return readContents(*command, host, *taker, *result); });
}

// The engine keeps knowledge about archives between calls; this drops what it holds for one path.
// The 0 is there because guarded needs a value to return.
void ForgetArchive(const char* path) {
    guarded(0, [&] {
        ForgetTar(path ? path : "");
        ForgetNameCodePage(path ? path : "");
        return 0;
    });
}

int RetArc(ZelborOwner owner, const char* command, char* log, uint32_t logSize, int type) {
    return guarded(ArcFailed, [&] {
        // The change, and the selection below, are moved out of the session before the command
        // runs. They therefore serve one command, even if it fails, and cannot leak into the next.
        TextRun run{
            .host = owner, .log = log, .logSize = log ? logSize : 0, .change = std::exchange(session().change, {})};
        run.password = KeptPassword();
        run.selection = std::exchange(session().selection, {});
        return runText(command ? command : "", type, run);
    });
}

// A name in list->archive takes precedence over archive, yet archive itself must not be null. The
// list, the log, the password and the suffixes may be missing.
int CompZip(ZelborOwner owner, const char* archive, const CompZipOptions* options, const CompZipList* list, char* log,
            uint32_t logSize, const char* password, const char* storedSuffixes) {
    if (!archive || !options) return ArcFailed;
    return guarded(ArcFailed, [&] {
        ZipRequest request{.options = *options, .archive = archive, .password = password ? password : ""};
        if (list && list->archive) request.archive = list->archive;
        for (int i = 0; list && i < list->count; ++i) request.names.push_back(list->names[i]);
        if (storedSuffixes) request.storedSuffixes = storedSuffixes;
        ArcResult result;
        const int code = runZipRequest(request, owner, result);
        writeLog(log, logSize, result);
        return code;
    });
}

// All other options are zeroed by the empty braces; a null path is refused by CompZip.
int FixZip(const char* archive) {
    CompZipOptions options{};
    options.repair = 1;
    return CompZip(nullptr, archive, &options, nullptr, nullptr, 0, nullptr, nullptr);
}

// from and to run in parallel: from[i] is renamed to to[i], and both must hold count strings. A
// pending selection or change is not taken here and still waits for RetArc.
int ArcMoveFile(ZelborOwner owner, const char* command, const char16_t* const* from, const char16_t* const* to,
                int count, int type) {
    if (!isOneOf(type, {Lzh, Zip, Cab, CabSfx}) || !command || !from || !to) return ArcFailed;
    return guarded(ArcFailed, [&] {
        TextRun run{.host = owner, .password = KeptPassword()};
        for (int i = 0; i < count; ++i) run.moves.emplace_back(Utf16ToUtf8(from[i]), Utf16ToUtf8(to[i]));
        return runText(command, type, run);
    });
}

// Drops the earlier archive, its decoded tar and the password before anything can fail, so a
// failed call leaves nothing open. The session owns the archive; the pointer returned serves as a
// handle for CloseArchive.
void* OpenArchive(ZelborOwner owner, const char* path, int, int type) {
    return guarded<void*>(nullptr, [&]() -> void* {
        session().opened.reset();
        session().decoded.reset();
        KeptPassword().reset();
        if (!path || !isServed(type)) return nullptr;
        auto archive = std::make_unique<OpenedArchive>();
        ZelborHost host = quieterHost(owner, false, false);
        KeepAcceptedPassword(host);
        const std::string full = FullPath(path);  // the host may change its working folder before it closes the archive
        if (archive->read(full, type, &host, {}) != ArcDone) return nullptr;
        // Looked up only after the reading, which is what makes a packed tar known. Path and stamp
        // must both match; for other archives there is nothing to find.
        session().decoded = FindKnownTar({.path = full, .stamp = fileStamp(full)}).decoded;
        session().opened = std::move(archive);
        return session().opened.get();
    });
}

// An unserved type changes nothing. Otherwise the password is forgotten even if the handle turns
// out to be wrong.
int CloseArchive(void* archive, int type) {
    if (!isServed(type)) return -1;
    KeptPassword().reset();
    // The check for null is needed: with nothing open, opened.get() is null too and a null handle
    // would match.
    if (!archive || archive != session().opened.get()) return -1;
    session().opened.reset();
    return 0;
}

// The handle is ignored; the search always goes through the archive in the session.
int ArcFindFirst(void*, const char* pattern, ArcItemInfo* item, int type) {
    if (!isOneOf(type, {Lzh, Zip, Cab, CabSfx, Dgca, Rar, SevenZip, Iso}) || !item || !session().opened) return -1;
    return guarded(-1, [&] { return session().opened->findFirst(pattern ? pattern : "", *item); });
}

int ArcFindNext(void*, ArcItemInfo* item, int type) {
    if (!isOneOf(type, {Lzh, Zip, Cab, CabSfx, Dgca, Rar, SevenZip, Iso}) || !item || !session().opened) return -1;
    return guarded(-1, [&] { return session().opened->findNext(*item); });
}

// room counts UTF-16 units with the terminator. The name of a link is followed by its target as a
// second string behind the terminator, as far as there is space.
int ArcGetFileNameW(void*, char16_t* name, int room, int type) {
    const auto* item = currentItem();
    if (!isServed(type) || !item || !name || room <= 0) return -1;
    return guarded(-1, [&] {
        const auto put = [](std::u16string_view text, char16_t* at, size_t space) {
            // copy returns the number of units copied, which is where the terminator belongs.
            // space must be at least 1, or space - 1 would wrap around.
            at[text.copy(at, space - 1)] = 0;
            return text.size() < space;
        };
        const std::u16string path = Utf8ToUtf16(item->path);
        // The shortened name has been written by then, but the answer is still -1.
        if (!put(path, name, static_cast<size_t>(room))) return -1;
        // For "link" in a room of 16, 16 - 4 - 1 leaves 11 units from name + 5 on. A name that
        // just fits leaves 0, and then no target is written. A target cut short is not reported.
        const size_t left = static_cast<size_t>(room) - path.size() - 1;
        if (left && !item->linkTarget.empty()) put(Utf8ToUtf16(item->linkTarget), name + path.size() + 1, left);
        return 0;
    });
}

int ArcGetFileSizeEx(uint64_t* original, uint64_t* packed, int type) {
    const auto* item = currentItem();
    if (!isOneOf(type, {Lzh, Zip, Tar, Dgca, Rar, SevenZip, Iso}) || !item) return 0;
    // A negative size would turn into a huge unsigned number, so it is given as 0.
    if (original) *original = static_cast<uint64_t>(std::max<int64_t>(item->facts.size, 0));
    if (packed) *packed = static_cast<uint64_t>(std::max<int64_t>(item->facts.packedSize, 0));
    return 1;
}

int ArcGetWriteTimeEx(void*, uint64_t* time, int type) {
    const auto* item = currentItem();
    if (!isOneOf(type, {Lzh, Zip, Tar, Cab, CabSfx, Rar, SevenZip, Iso}) || !item) return 0;
    return timeOf(item->facts.writeTime, item->facts.timeKind, time);
}

int ArcGetCreateTimeEx(void*, uint64_t* time, int type) {
    const auto* item = currentItem();
    if (!isOneOf(type, {Lzh, Zip, Tar, Rar, SevenZip}) || !item) return 0;
    return timeOf(item->facts.createTime, item->facts.timeKind, time);
}

int ArcGetAttribute(void*, int type) {
    const auto* item = currentItem();
    return isOneOf(type, {Lzh, Zip, SevenZip}) && item ? static_cast<int>(windowsAttributes(item->facts)) : -1;
}

// 0xFF stands for a system that is not known and becomes -1, like a missing entry.
int ArcGetOSType(void*, int type) {
    const auto* item = currentItem();
    return isOneOf(type, {Lzh, Zip, Rar, SevenZip}) && item && item->facts.osType != 0xFF ? item->facts.osType : -1;
}

// The first entry speaks for the whole archive, so no search has to come before. An empty archive
// has no first entry and gets -1.
int ArcGetArcOSType(void*, int type) {
    const OpenedArchive* archive = session().opened.get();
    if (!isOneOf(type, {Lzh, Zip, Rar, SevenZip}) || !archive || archive->items().empty()) return -1;
    const uint8_t system = archive->items().front().facts.osType;
    return system == 0xFF ? -1 : system;
}

// Reads the archive on its own and leaves the one in the session and its search alone. Ace and Rk
// answer -1, other types that are not counted answer 0.
int ArcGetFileCount(const char* path, int type) {
    if (isOneOf(type, {Ace, Rk})) return -1;
    if (!isOneOf(type, {Lzh, Zip, Tar, Cab, CabSfx, Dgca, Rar, SevenZip})) return 0;
    return guarded(-1, [&] {
        OpenedArchive archive;
        if (readOnce(archive, path, type) != ArcDone) return -1;
        const auto count = static_cast<int>(archive.items().size());
        // Three entries give 4 for ZIP and 3 elsewhere; an empty ZIP gives -1, not 1.
        return !isOneOf(type, {Zip}) ? count : count ? count + 1 : -1;  // hosts expect one more for ZIP
    });
}

// The type given by the caller is narrowed to a handler by actualType, and that handler does the
// check. GetErrType then returns the header error of the last check that got as far as a handler.
int CheckArchive(const char* path, int type, int) {
    if (!isOneOf(type, {Lzh, Zip, Cab, CabSfx, Dgca, Rar, SevenZip, Iso}) || !path) return 0;
    return guarded(0, [&] {
        std::error_code trouble;
        const ArcFile file = probeArchive(path, ProbeDepth::Full, trouble);
        TarArchiveKind kind{};
        const ArcHandler* handler = findHandler(actualType(path, type, kind));
        if (trouble || !handler) return 0;
        session().headerError = 0;
        // Callers see no negative verdict; it becomes 0, the same as a failed check.
        return std::max(handler->check(file, session().headerError), 0);
    });
}

int GetErrType() {
    return session().headerError;
}

// Answers 0 for no encrypted entry, 1 for some, 2 if not even the list can be read without the
// password, and -1 if it cannot tell. With a buffer the password must also be proved, and is then
// copied there; without one, the owner is not involved.
int IsArcEncrypted(ZelborOwner owner, const char* path, char* buffer, int type) {
    if (!isOneOf(type, {Zip, Dgca, Rar, SevenZip})) return 0;
    constexpr int unknown = -1;
    return guarded(unknown, [&] {
        ZelborHost host = quieterHost(buffer ? owner : nullptr, true, true);
        if (buffer) KeepAcceptedPassword(host);
        OpenedArchive archive;
        const int code = readOnce(archive, path, type, &host);
        if (code == ArcPasswordWrong) return 2;  // even the names are
        if (code != ArcDone) return unknown;
        const OpenedArchive::Item* item = archive.cheapestEncrypted();
        if (!item || !buffer) return static_cast<int>(item != nullptr);
        if (!provePassword(path, type, *item, host)) return unknown;
        // The buffer needs 256 bytes: up to 255 of the password and the terminator. A longer
        // password is cut.
        constexpr size_t longest = 255;
        buffer[KeptPassword().value_or("").copy(buffer, longest)] = 0;
        return 1;
    });
}

// One entry with a UTF-8 name is enough. An archive that cannot be read counts as having none.
int IsArcUnicode(const char* path, int type) {
    if (!isOneOf(type, {Zip, Cab, CabSfx, Rar, SevenZip, Iso})) return 0;
    return guarded(0, [&] {
        OpenedArchive archive;
        if (readOnce(archive, path, type) != ArcDone) return 0;
        if (isOneOf(type, {Rar, SevenZip, Iso})) return 1;  // these know nothing else
        const auto& items = archive.items();
        return static_cast<int>(std::any_of(items.begin(), items.end(), [](const auto& item) {
            return item.facts.nameCode == static_cast<uint8_t>(TextCoding::Utf8);
        }));
    });
}

// Sets the password or, given null or an empty text, only asks for it. The pointer returned lasts
// until the password is changed or dropped.
const char* ArcGetPassWord(const char* password) {
    return guarded<const char*>(nullptr, [&]() -> const char* {
        std::optional<std::string>& kept = KeptPassword();
        // A password named by the host is tied to no archive. This must happen even if the same
        // text is kept already, or it would go on counting for the earlier archive only.
        if (password && *password) ArchiveOfKeptPassword().clear();
        // An equal password is not assigned again, so pointers handed out earlier stay valid.
        if (password && *password && (!kept || *kept != password)) kept = password;
        return kept ? kept->c_str() : nullptr;
    });
}

// With a record it notes a change of attributes and times, without one a selection of places.
// Either call discards the earlier selection, but a pending change survives a call without a
// record.
int ArcSetData(const ArcEntryChange* record, int entries, int, uint64_t, const void* selection) {
    session().selection.clear();
    if (!record) {
        const auto* places = static_cast<const ArcEntryPlace*>(selection);
        // The places are copied, so the caller may release its array. Without places the answer
        // only tells whether entries was other than 0.
        if (places && entries > 0)
            return guarded(0, [&] { return session().selection.assign(places, places + entries), 1; });
        return entries != 0;
    }
    // The most exact form given wins: Windows time, then Unix seconds, then the DOS time. Zero
    // means not given, so with all three at 0 the time stays unset.
    const auto time = [](uint32_t dos, int32_t seconds, const uint64_t* steps) -> std::optional<FileTime> {
        if (steps && *steps) return FromWindowsTime(*steps);
        if (seconds) return FromUnixTime(seconds);
        if (dos) return FromDosTime(dos);
        return std::nullopt;
    };
    EntryChange change;
    if (record->attributes != -1) change.attributes = static_cast<uint32_t>(record->attributes);
    change.writeTime = time(record->dosWriteTime, record->unixWriteTime, record->writeTime);
    change.createTime = time(record->dosCreateTime, record->unixCreateTime, record->createTime);
    session().change = change;
    return 1;
}

// The decoded tar is offered as a path through the open descriptor, such as /proc/1234/fd/7 for
// process 1234. With its number instead of "self", the path can lead there from another process
// too. The text is replaced by the next call.
const char* ArcGetData(const void*) {
    if (!session().decoded) return nullptr;
    return guarded<const char*>(nullptr, [] {
        session().decodedPath = "/proc/" + std::to_string(getpid()) + "/fd/" + std::to_string(session().decoded->get());
        return session().decodedPath.c_str();
    });
}

int TarGetArchiveType(const char* path) {
    return guarded(static_cast<int>(TarArchiveKind::NotTar), [&] {
        std::error_code trouble;
        const ArcFile file = probeArchive(path ? path : "", ProbeDepth::Full, trouble);
        return static_cast<int>(file.type == ArchiveTypeCode::Tar ? file.tarKind : TarArchiveKind::NotTar);
    });
}

int SetLanguageCode(ZelborOwner owner) {
    return owner && owner->codePage ? owner->codePage(owner->owner, "", 0) : 0;
}

// Mode 1 encrypts and any other mode decrypts. Returns the number of bytes written without the
// terminator, or -1 if the password or the block is refused.
int CryptAES(const char* password, const char* input, uint32_t length, char* output, uint32_t mode) {
    if (!password || !input || !output) return -1;
    return guarded(-1, [&] {
        std::optional<std::string> result;
        if (mode == 1) {
            result = EncryptAesBlock(password, {input, length});
        } else {
            // A block starts with its length in two bytes, the lower one first, and length counts
            // what follows them. With 0 it is taken from there: the bytes 26 and 0 mean 26. The
            // casts keep bytes above 127 from turning negative.
            if (length == 0)
                length = static_cast<uint8_t>(input[0]) | static_cast<uint32_t>(static_cast<uint8_t>(input[1])) << 8;
            result = DecryptAesBlock(password, {input + 2, length});
        }
        if (!result) return -1;
        // The terminator is copied along, so output needs one byte more than the number returned.
        memcpy(output, result->c_str(), result->size() + 1);
        return static_cast<int>(result->size());
    });
}
