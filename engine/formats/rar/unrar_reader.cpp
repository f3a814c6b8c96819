/*
 * Reads RAR archives through the user's installed UnRAR library, behind the RarReader interface.
 * Opening happens in the reader's constructor; then next() steps to an item and describes it, and
 * read() may send that item's contents to a sink before the following next(). While the library
 * works it calls back into answer() for contents, passwords and volumes. Those callbacks leave
 * flags in the reader, which stepOf() puts before the library's own result codes. The table of
 * library functions is shared by the whole process and kept under a lock.
 */
#include <sys/stat.h>

#include <algorithm>
#include <chrono>
#include <cwchar>
#include <mutex>
#include <utility>

#include "common/archives/volumes.h"
#include "common/files/times.h"
#include "common/modules/modules.h"
#include "common/text/texts.h"
#include "engine/bridge/values.h"
#include "engine/formats/rar/rar_reader.h"
#include "engine/formats/rar/unrar_library.h"
#include "engine/frontend/attributes.h"
#include "engine/frontend/name_code_page.h"
#include "engine/frontend/selection.h"

namespace {

constexpr size_t commentRoom = 16 * 1024, linkRoom = 2048;

constexpr uint32_t storing = 0x30;  // the first method

// The order matters: systemNumber() uses these values as indexes into its table.
enum System : uint32_t { MsDos, Os2, Windows, Unix, MacOs, BeOs };

// Widens the high half before shifting, as shifting 32 bits by 32 is undefined. High 1 and low 5
// give 4294967301.
uint64_t joined(uint32_t high, uint32_t low) {
    return uint64_t{high} << 32 | low;
}

// Texts in the library's records, whose members need not lie where their type wants it.
std::string textOf(const wchar_t* text, size_t room) {
    return sz::fromWide({text, wcsnlen(text, room)});
}

// A file that goes on in the next volume has the sum of its first part there, and RAR 5 disguises that of an encrypted
// one.
bool isCrcOfContents(const UnrarHeader& header) {
    // An encrypted item that needs version 29 keeps its sum; one that needs 50 does not.
    constexpr uint32_t rar5 = 50;
    return !(header.flags & UnrarItemGoesOn) && !(header.flags & UnrarItemEncrypted && header.neededVersion >= rar5);
}

// The library gets the address of this object as the owner for callbacks, so the object must stay
// where it was built until the archive is closed. The library table and the run are only referred
// to and must outlive it.
class UnrarReader final : public RarReader {
public:
    UnrarReader(const UnrarLibrary& library, EngineRun& run, const std::optional<std::string>& password, RarWalk walk)
        : m_library(library), m_run(run), m_password(password), m_commentText(commentRoom, 0), m_linkText(linkRoom, 0) {
        UnrarArchive opening;
        opening.path = run.file().path.c_str();
        opening.mode = walk == RarWalk::Headers ? UnrarList : UnrarExtract;
        opening.comment = m_commentText.data();
        opening.commentRoom = static_cast<uint32_t>(commentRoom);
        opening.callback = answer;
        opening.owner = reinterpret_cast<long>(this);
        // Opening may already call answer(), for a password say. That works because the members
        // are initialised before this body runs.
        m_archive = library.open(&opening);
        m_opened = opening.result == UnrarGood ? RarStep::Good : stepOf(static_cast<int>(opening.result));
        m_namesEncrypted = opening.flags & UnrarNamesEncrypted;
        // The buffer has its full size until here. It is cut at the first zero byte, or emptied
        // where the state tells of no comment.
        m_commentText.resize(opening.commentState == 1 ? lengthOf(m_commentText) : 0);
    }
    ~UnrarReader() override {
        if (m_archive) m_library.close(m_archive);
    }

    // An archive that wants a password counts as open even without a handle, so that next() can
    // report Locked instead of the caller getting no reader at all.
    bool isOpen() const { return m_archive || m_opened == RarStep::Locked; }

    std::string comment() const override { return NameCoding().comment(m_commentText); }

    RarStep next(RarItem& item) override {
        if (!m_archive) return m_opened;
        // The library wants each header followed by a process call. If read() was not called for
        // the last item, it is skipped here; the exchange keeps it from being processed twice.
        if (std::exchange(m_hasItem, false)) {
            const int skipped = m_library.process(m_archive, UnrarSkip, nullptr, nullptr);
            // Skipping can run into a missing volume. The caller's item still describes the
            // skipped one here, so the mark must be set before describe() clears it.
            item.isCut = m_lacksVolume;
            if (skipped != UnrarGood) return stepOf(skipped);
        }
        // The record takes about 14 KB, so it lives on the heap. make_unique also zeroes it, as
        // the library expects of spare fields.
        auto header = std::make_unique<UnrarHeader>();
        // describeLink() reads this buffer later; without clearing it, a former item's target
        // could remain.
        m_linkText.assign(linkRoom, 0);
        header->link = m_linkText.data();
        header->linkRoom = static_cast<uint32_t>(linkRoom);
        const int result = m_library.header(m_archive, header.get());
        // With encrypted names a wrong password shows up as bad data in the header, so it is
        // reported as Locked, not as damage.
        if (result != UnrarGood) return m_namesEncrypted && result == UnrarBadData ? RarStep::Locked : stepOf(result);
        m_hasItem = true;
        ++m_items;
        describe(*header, item);
        item.restoreBytes();
        return RarStep::Good;
    }

    bool checksContents() const override { return true; }
    // Testing unpacks the item and checks its sum without writing a file; the contents arrive
    // through answer(). The sink is set only during that call, so data that comes at other times
    // is passed over.
    RarStep read(const Sink& sink) override {
        this->m_sink = &sink;
        m_hasItem = false;
        const int result = m_library.process(m_archive, UnrarTest, nullptr, nullptr);
        this->m_sink = nullptr;
        return stepOf(result);
    }

private:
    static size_t lengthOf(const std::string& text) { return std::min(text.find('\0'), text.size()); }

    // The order decides: a callback that refuses makes the library fail with some code of its own,
    // and the flags tell the real cause. Cancelling while a volume is sought sets both m_stopped
    // and m_lacksVolume, and gives Stopped.
    RarStep stepOf(int result) const {
        if (m_wantsPassword) return RarStep::Locked;
        if (m_stopped) return RarStep::Stopped;
        if (m_lacksVolume) return RarStep::Cut;
        switch (result) {
            case UnrarGood:
                return RarStep::Good;
            case UnrarEnd:
                return RarStep::End;
            case UnrarNoPassword:
            case UnrarBadPassword:
                return RarStep::Locked;
            default:
                return RarStep::Damaged;
        }
    }

    void describe(const UnrarHeader& header, RarItem& item) const {
        item = {};
        item.path = textOf(header.wideName, std::size(header.wideName));
        const bool isUnix = header.system == Unix || header.system == BeOs;
        // On Unix a backslash is an ordinary character in a name, so only names from other systems
        // are changed.
        if (!isUnix) std::replace(item.path.begin(), item.path.end(), '\\', '/');
        item.method = RarMethodText(header.method - storing);
        ArcEntry& facts = item.facts;
        facts.size = static_cast<int64_t>(joined(header.sizeHigh, header.sizeLow));
        facts.packedSize = static_cast<int64_t>(joined(header.packedHigh, header.packedLow));
        const uint64_t written = joined(header.writtenHigh, header.writtenLow);
        // The DOS time is coarser and serves only where the finer one is 0.
        facts.writeTime = written ? FromWindowsTime(written) : FromDosTime(header.dosTime);
        facts.timeKind = written ? TimeWindows : TimeDos;
        facts.createTime = FromWindowsTime(joined(header.createdHigh, header.createdLow));
        facts.crc = isCrcOfContents(header) ? header.crc : 0;
        facts.osType = systemNumber(header.system);
        if (isUnix)
            facts.mode = header.attributes;
        else
            facts.attributes = header.attributes & DosAttributes;
        if (header.flags & UnrarItemEncrypted)
            facts.encryption = m_namesEncrypted ? EncryptState::Strong : EncryptState::Encrypted;
        describeLink(header, item);
        const bool isFolder =
            header.flags & UnrarItemFolder || (isUnix ? S_ISDIR(header.attributes) : (header.attributes & 0x10) != 0);
        // A link to a folder may carry the folder mark too, but it stays a link. For real folders
        // -1 stands in place of sizes.
        if (isFolder && header.linkKind == 0) {
            facts.kind |= EntryFolder | EntryOwnFolder;
            facts.size = facts.packedSize = -1;
            item.method.clear();
        }
    }

    void describeLink(const UnrarHeader& header, RarItem& item) const {
        enum Kind : uint32_t { None, UnixLink, WindowsLink, Junction, HardLink, Copy };
        if (header.linkKind == None) return;
        item.link = textOf(m_linkText.data(), m_linkText.size());
        // A copy is marked as a hard link as well, but only a true hard link gets EntryHardLink
        // below.
        item.isHardLink = header.linkKind == HardLink || header.linkKind == Copy;
        item.isCopy = header.linkKind == Copy;
        if (header.linkKind == HardLink) item.facts.kind |= EntryHardLink;
        if (header.linkKind == Junction) item.facts.kind |= EntryFolderLink;
        if (header.linkKind != WindowsLink && header.linkKind != Junction) return;
        for (const std::string_view lead : {"\\??\\", "/?\?/"}) {
            if (item.link.starts_with(lead)) item.link.erase(0, lead.size());
        }
        // UNC\server\share becomes \\server\share and then //server/share, so this must come
        // before the slashes are turned.
        if (item.link.starts_with("UNC\\")) item.link.replace(0, 3, "\\");
        std::replace(item.link.begin(), item.link.end(), '\\', '/');
    }

    static uint8_t systemNumber(uint32_t system) {
        // Indexed by System: Unix, 3, gives 2. A system beyond the table gives 0xFF.
        constexpr uint8_t numbers[] = {0, 5, 18, 2, 4, 25};
        return system < std::size(numbers) ? numbers[system] : 0xFF;
    }

    // No exception may pass through the library's own frames, so each one becomes -1, which stops
    // the operation.
    static int answer(unsigned message, long owner, long first, long second) {
        try {
            return reinterpret_cast<UnrarReader*>(owner)->answer(message, first, second);
        } catch (...) {
            return -1;
        }
    }

    int answer(unsigned message, long first, long second) {
        constexpr int goOn = 1, stop = -1;
        switch (message) {
            case UnrarData:
                if (!m_sink || (!m_run.cancelled() &&
                                (*m_sink)({reinterpret_cast<const char*>(first), static_cast<size_t>(second)})))
                    return goOn;
                m_stopped = true;
                return stop;
            case UnrarWidePassword:
                if (m_password && givePassword(reinterpret_cast<wchar_t*>(first), static_cast<size_t>(second)))
                    return goOn;
                [[fallthrough]];
            case UnrarPassword:  // asked for when the wide one was not given
                m_wantsPassword = true;
                return stop;
            case UnrarWideVolume:
                // A second value of 0 asks for a volume that was not found; another value only
                // tells that the next one is being used.
                return second != 0 || giveVolume(reinterpret_cast<wchar_t*>(first)) ? goOn : stop;
            case UnrarVolume:
                return second != 0 ? goOn : stop;
            default:
                return 0;
        }
    }

    bool givePassword(wchar_t* room, size_t length) const {
        const std::wstring text = sz::toWide(*m_password);
        // The room includes the final zero: with 128, a password of 127 characters fits and one of
        // 128 is refused, not cut.
        if (text.size() >= length) return false;
        std::copy_n(text.c_str(), text.size() + 1, room);
        return true;
    }

    // Writes the path of the next volume over the name that the library asked for. A path of 1024
    // characters or more counts as missing, since the final zero needs room too.
    bool giveVolume(wchar_t* name) {
        constexpr size_t room = 1024;  // what every version has
        const std::string wanted = textOf(name, room);
        const auto chosen = m_run.nextVolume(wanted);
        const std::wstring text = sz::toWide(chosen.value_or(""));
        m_stopped = m_run.cancelled();
        m_lacksVolume = !chosen || text.size() >= room;
        // Listing never reports the missing volume here, and cancelling does not either; the flags
        // still tell next() and read() why the library stopped.
        const bool wantsMore = m_run.command.letter != 'l' && MeanWholeFolders(m_run.command.names, m_items);
        if (m_lacksVolume && !m_stopped && wantsMore) m_run.failed(wanted, VolumeMissingText);
        if (!m_lacksVolume) std::copy_n(text.c_str(), text.size() + 1, name);
        return !m_lacksVolume;
    }

    const UnrarLibrary& m_library;
    EngineRun& m_run;
    const std::optional<std::string> m_password;
    std::string m_commentText;
    std::wstring m_linkText;
    void* m_archive = nullptr;
    RarStep m_opened = RarStep::Damaged;
    const Sink* m_sink = nullptr;
    size_t m_items = 0;  // so far
    // m_hasItem means that a header was read but its item not yet processed. The last three are
    // set by the callbacks for stepOf().
    bool m_hasItem = false, m_namesEncrypted = false, m_wantsPassword = false, m_stopped = false, m_lacksVolume = false;
};

std::optional<UnrarLibrary> installed() {
    ModuleTrouble trouble = ModuleTrouble::None;
    const auto module = LoadArcLibrary("UnRAR64.dll", nullptr, 0, trouble);
    if (!module) return std::nullopt;
    constexpr int leastVersion = 5;  // of the interface
    const auto version = module->function<int()>("RARGetDllVersion");
    const UnrarLibrary found = {module->function<void*(UnrarArchive*)>("RAROpenArchiveEx"),
                                module->function<int(void*, UnrarHeader*)>("RARReadHeaderEx"),
                                module->function<int(void*, int, wchar_t*, wchar_t*)>("RARProcessFileW"),
                                module->function<int(void*)>("RARCloseArchive")};
    // A library that lacks one of the functions is treated as not installed; the version is called
    // only once it is known to be there.
    const bool isWhole = version && found.open && found.header && found.process && found.close;
    return isWhole && version() >= leastVersion ? std::optional(found) : std::nullopt;
}

struct Known {
    std::mutex lock;
    std::optional<UnrarLibrary> installed;
    std::chrono::steady_clock::time_point nextLook;
    // Empty: use the installed library. Holding null: act as if there were none. Otherwise the
    // pointer is used in its place.
    std::optional<const UnrarLibrary*> standIn;
};

Known& known() {
    static Known all;
    return all;
}

}  // namespace

const UnrarLibrary* UnrarLibrary::find() {
    Known& here = known();
    const std::lock_guard hold(here.lock);
    if (here.standIn) return *here.standIn;
    // The user may install it meanwhile. Some callers ask for each item, and looking for it takes time.
    const auto now = std::chrono::steady_clock::now();
    // A failed search is repeated after a second at the earliest. A library once found is kept, so
    // the pointer returned below stays valid.
    if (!here.installed && now >= here.nextLook) {
        here.installed = installed();
        here.nextLook = now + std::chrono::seconds(1);
    }
    return here.installed ? &*here.installed : nullptr;
}

void UnrarLibrary::replace(const UnrarLibrary* other) {
    known().standIn = other;
}

// Gives null when the archive could not be opened for a reason other than a password.
std::unique_ptr<RarReader> OpenRarByUnrar(const UnrarLibrary& library, EngineRun& run,
                                          const std::optional<std::string>& password, RarWalk walk) {
    auto reader = std::make_unique<UnrarReader>(library, run, password, walk);
    if (!reader->isOpen()) return nullptr;
    return reader;
}
