#pragma once

// The formats that the 7-Zip engine reads. Of its own, 7z, only the beginning matters here, with numbers in
// little-endian order:
//
//    0   6  "7z" BC AF 27 1C
//    6   2  version
//    8   4  CRC-32 of the 20 bytes that follow
//   12   8  place of the directory, behind these 32 bytes
//   20   8  its size
//   28   4  its CRC-32
//
// The packed data stand between the two. The directory is mostly packed itself, and encrypted when the names are. Files
// are packed one behind another in solid blocks, so that reading one may mean to decode many.

#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "common/archives/entry.h"
#include "common/archives/split_script.h"
#include "engine/bridge/library.h"
#include "engine/bridge/values.h"
#include "engine/codecs/coders.h"
#include "engine/formats/sevenzip/archive_end.h"
#include "engine/formats/sevenzip/streams.h"
#include "engine/frontend/name_code_page.h"
#include "engine/frontend/run.h"

namespace sz {

// An archive of any format that the 7-Zip engine reads. Of a disk image or a package whose only item is an archive
// itself, down to the file system, that one is meant.
class Archive {
public:
    Archive() = default;
    Archive(const Archive&) = delete;
    Archive& operator=(const Archive&) = delete;
    ~Archive();

    // ArcDone, or another code with the reason in the failures. Encrypted names ask for the password here.
    int open(EngineRun& run);
    // Without a word to anybody; 0 sound, 1 its names are encrypted, -1 not of this type.
    int probe(const ArcFile& file);
    void tellWhatFollows(EngineRun& run) const;  // another archive behind this one is a failure: nobody reads it

    uint32_t count() const { return m_items; }
    bool isDamaged() const { return m_damaged; }  // the directory breaks off
    bool lacksEnd() const { return m_end.lacksEmptySectors; }
    const std::optional<std::string>& namesPassword() const { return m_password; }  // set when names are encrypted
    SevenZipFormatId format() const { return m_kind; }
    std::string comment() const;  // of the whole archive
    std::string comment(uint32_t index) const { return name(index, Comment); }

    // Not the top folder itself, a second stream of a file, a mark of something deleted, nor one for the Mac that
    // nobody wants. `path` is the item's own.
    bool isListed(uint32_t index, std::string_view path) const;
    std::string path(uint32_t index) const;
    std::string method(uint32_t index) const;
    ArcEntry facts(uint32_t index) const;
    bool needsPassword(uint32_t index) const;  // encrypted in a way that the engine can undo
    // In the image of a disk, a file that only its own system can read. The engine gives zeros or encrypted data for
    // it. Empty for all others.
    std::string whyUnreadable(uint32_t index) const;
    std::string linkTarget(uint32_t index) const;  // not of 7z: there it is the data
    std::string hardLinkTarget(uint32_t index) const;
    std::string text(uint32_t index, Property property) const { return value(index, property).asText(); }
    OwnValue value(uint32_t index, Property property) const;
    FileTime time(uint32_t index, Property property, uint8_t& kind) const;
    std::string_view raw(uint32_t index, Property property) const;  // valid as long as the archive
    const std::string& sha256() const { return m_split.sha256; }    // of the only item, where a script tells it
    // A package of Debian or Windows, or one whose contents could not be opened: packed files without sums around them.
    bool isPackage() const {
        using enum SevenZipFormatId;
        return m_kind == Ar || m_kind == Rpm || m_kind == Compound;
    }
    // Reads an item to its end, and unpacks one that is a packed file itself. Of a package of Windows: its cabinets.
    bool isReadable(EngineRun& run, uint32_t index) const;

    FileReader& file() const { return *m_stream.get(); }  // the outermost archive's
    InArchive* operator->() const { return m_archive.get(); }
    template <typename Interface>
    Ref<Interface> as() const {
        return m_archive.as<Interface>();
    }

private:
    struct Way {
        SevenZipFormatId format;
        uint64_t begin, search;
    };
    static std::vector<Way> waysTo(const ArcFile& file);
    bool tryOpen(const Library& library, const ArcFile& file, const Way& way, OpenCallback* callback,
                 std::error_code& reason);
    void take(Ref<InArchive> opened, SevenZipFormatId format);
    void findCpioLinks();
    bool lacksWimNames() const;
    bool isBesideItsFile(std::string_view companion) const;  // "._name", when "name" is there, too
    bool isDeletion(uint32_t index) const;  // a differential archive says that this is gone since the full one
    void tellWhatIsMissing(EngineRun& run) const;
    Ref<SequentialInStream> contents(uint32_t index) const;
    Ref<InStream> unpacked(EngineRun& run, const Ref<SequentialInStream>& packed, StreamCoding coding);
    Ref<InStream> mainItem(EngineRun& run);
    std::string decoded(std::string stored, Property property) const;
    std::string name(uint32_t index, Property property) const { return decoded(text(index, property), property); }
    bool goInside(const Library& library, EngineRun& run);

    Ref<FileReader> m_stream;
    std::vector<Ref<InArchive>> m_around;  // from the outermost on
    Ref<InArchive> m_archive;
    SevenZipFormatId m_kind = SevenZipFormatId::None;
    ArcFile m_file;
    SplitScript m_split;    // whose pieces these are, where their script tells: nobody goes inside
    std::string m_missing;  // the volume that should follow the last one here
    std::optional<std::string> m_password;
    EngineRun* m_asker = nullptr;               // null: nobody is asked about names
    mutable std::optional<NameCoding> m_names;  // where they are bytes, from the first that needs it on
    uint32_t m_items = 0;
    std::unordered_map<uint32_t, uint32_t> m_cpioLinks;  // empty items, and the one that has the file's contents
    bool m_damaged = false, m_withoutMac = false;
    ArchiveEnd m_end;
    mutable std::unordered_set<std::string> m_allPaths;  // from the first such name on
};

}  // namespace sz
