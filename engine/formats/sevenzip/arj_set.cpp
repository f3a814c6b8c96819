/*
 * Joins the volumes of an ARJ set into one archive, in which a file split over several volumes is
 * a single item. CompleteArj goes from volume to volume by name and has each read by the engine
 * and by ReadArjHeaders, whose lists share their indices. JoinedArchive takes the volumes in
 * order, numbers their items through and prefers the headers where they know more. To extract, it
 * runs the engine on one volume after another, while Joining makes the pieces look like one file
 * to the caller. After the last volume endItem must follow, or a file without its end would count
 * as whole.
 */
#include "engine/formats/sevenzip/arj_set.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "common/archives/volumes.h"
#include "engine/bridge/values.h"
#include "engine/formats/sevenzip/arj_headers.h"
#include "engine/formats/sevenzip/outcome.h"
#include "engine/formats/sevenzip/streams.h"
#include "engine/frontend/tidy_path.h"

namespace sz {

namespace {

struct Volume {
    Ref<InArchive> archive;
    ArjHeaders headers;
    bool isDamaged = false;
    uint32_t firstItem = 0;  // the set's number of this volume's first item
};

// Spans the volumes from `volume` to `lastVolume`, both included. It is not whole when its first
// piece begins behind 0 or when no volume continues its last one.
struct Item {
    size_t volume = 0, lastVolume = 0;  // in the later ones it is the first item
    uint32_t index = 0;                 // within its first volume
    bool isWhole = true;
};

// Stands between the engine, which reads volume after volume, and the caller, who knows only whole items.
class Joining final : public Served<ExtractCallback> {
public:
    Joining(const std::vector<Item>& items, ExtractCallback* caller) : m_items(items), m_caller(caller) {}

    // Must be called before the engine extracts from a volume. The engine counts bytes anew there:
    // if 700 were done before, its 50 is passed on as 750.
    void beginVolume(size_t number, uint32_t firstItem) {
        m_volume = number;
        m_first = firstItem;
        m_before = m_done;
    }

    // JoinedArchive::Extract has told the caller the total of all volumes; the engine's is for
    // one.
    Result SetTotal(uint64_t) override { return Ok; }
    Result SetCompleted(const uint64_t* bytes) override {
        if (bytes) m_done = m_before + *bytes;
        return m_caller->SetCompleted(&m_done);
    }
    Result GetStream(uint32_t index, SequentialOutStream** stream, int32_t mode) override {
        m_item = &m_items[m_first + index];
        // The caller has already been asked about this item, so the piece goes to the same stream
        // as the one before. The engine gets a reference of its own to release.
        if (isContinued()) {
            *stream = Ref<SequentialOutStream>(m_out.get()).release();
            return Ok;
        }
        m_outcome = Good;
        const Result result = m_caller->GetStream(m_first + index, stream, mode);
        m_out = Ref<SequentialOutStream>(*stream);
        return result;
    }
    Result PrepareOperation(int32_t mode) override { return isContinued() ? Ok : m_caller->PrepareOperation(mode); }
    Result SetOperationResult(int32_t result) override {
        if (m_outcome == Good) m_outcome = result;
        // More pieces follow; the caller hears one result, at the last, and the first failure
        // among them stands.
        if (m_volume < m_item->lastVolume) return Ok;
        m_out = {};
        return m_caller->SetOperationResult(m_outcome == Good && !m_item->isWhole ? DataUnavailable : m_outcome);
    }

private:
    bool isContinued() const { return m_item->volume < m_volume; }

    const std::vector<Item>& m_items;
    ExtractCallback* const m_caller;
    const Item* m_item = nullptr;
    Ref<SequentialOutStream> m_out;
    size_t m_volume = 0;
    uint32_t m_first = 0;
    uint64_t m_before = 0, m_done = 0;
    int32_t m_outcome = Good;
};

class JoinedArchive final : public Served<InArchive> {
public:
    // The steps depend on their order: `continues` and `endItem` look at the volume added last, so
    // this one joins the list at the end.
    void add(Volume volume) {
        const std::vector<ArjHeaders::Item>& headers = volume.headers.items;
        const size_t number = m_volumes.size();
        const bool isContinued = continues(volume);
        if (isContinued)
            m_items.back().lastVolume = number;
        else
            endItem();
        // With 5 items so far, a volume that continues the last one gets 4: its item 0 is the
        // set's 4, its item 1 the set's 5.
        volume.firstItem = static_cast<uint32_t>(m_items.size() - isContinued);
        for (uint32_t index = isContinued; index < headers.size(); ++index)
            m_items.push_back({number, number, index, headers[index].begin == 0});
        m_volumes.push_back(std::move(volume));
    }
    // No more of the last item follows.
    void endItem() {
        if (goesOn()) m_items.back().isWhole = false;
    }

    Result Open(InStream*, const uint64_t*, OpenCallback*) override { return Failed; }  // it is
    Result Close() override {
        for (const Volume& volume : m_volumes) volume.archive->Close();
        return Ok;
    }
    Result GetNumberOfItems(uint32_t* count) override {
        *count = static_cast<uint32_t>(m_items.size());
        return Ok;
    }
    Result GetArchiveProperty(uint32_t property, Value* value) override {
        return m_volumes.front().archive->GetArchiveProperty(property, value);
    }

    Result GetProperty(uint32_t index, uint32_t property, Value* value) override {
        constexpr uint32_t hasUnixMode = 0x8000;
        constexpr uint16_t unixSeconds = 1;
        const Item& item = m_items[index];
        const ArjHeaders::Item& header = m_volumes[item.volume].headers.items[item.index];
        // A mode other than 0 means Unix, where the header's time counts seconds.
        if (property == WriteTime && header.mode) {
            OwnValue::setTime(*value, header.writeTime);
            value->precision = unixSeconds;
        } else if (property == Attributes && header.mode) {
            // A plain file with permissions 0644 has mode 0x81A4, which makes 0x81A48000.
            OwnValue::set(*value, header.mode << 16 | hasUnixMode);
        } else if (property == IsBesideFile) {
            // Also true of the labels that PastDamagedHeaders puts over damaged headers.
            OwnValue::set(*value, header.isLabel);
        } else if (property == (header.isHardLink ? HardLinkTarget : LinkTarget) && !header.target.empty()) {
            OwnValue::set(*value, header.isHardLink ? TidyPath(header.target) : header.target);
        } else if ((property == Size || property == PackedSize) && item.lastVolume > item.volume) {
            OwnValue::set(*value, sum(item, static_cast<Property>(property)));
        } else if (property != Crc || item.lastVolume == item.volume) {  // each piece has a checksum of its own
            return m_volumes[item.volume].archive->GetProperty(item.index, property, value);
        }
        return Ok;
    }

    Result Extract(const uint32_t* indices, uint32_t count, int32_t test, ExtractCallback* callback) override {
        return guarded([&] {
            uint64_t total = 0;
            for (uint32_t i = 0; i < count; ++i) total += sum(m_items[indices[i]], Size);
            Result result = callback->SetTotal(total);
            const auto joining = make<Joining>(m_items, callback);
            // Volumes go in ascending order, so the pieces of a file arrive from front to back. A
            // failure ends the loop.
            for (size_t number = 0; result == Ok && number < m_volumes.size(); ++number) {
                std::vector<uint32_t> wanted;
                for (uint32_t i = 0; i < count; ++i) {
                    const Item& item = m_items[indices[i]];
                    // An item 4 that spans volumes 0 and 1, whose first items are 0 and 4, is
                    // index 4 in the one and 0 in the other.
                    if (item.volume <= number && number <= item.lastVolume)
                        wanted.push_back(indices[i] - m_volumes[number].firstItem);
                }
                if (wanted.empty()) continue;
                joining->beginVolume(number, m_volumes[number].firstItem);
                result = m_volumes[number].archive->Extract(wanted.data(), static_cast<uint32_t>(wanted.size()), test,
                                                            joining.get());
            }
            return result;
        });
    }

private:
    bool goesOn() const {
        return !m_volumes.empty() && !m_volumes.back().headers.items.empty() &&
               m_volumes.back().headers.items.back().goesOn;
    }

    // Volumes of an older set may lie there, too.
    bool continues(const Volume& next) const {
        if (!goesOn() || next.headers.items.empty()) return false;
        OwnValue name, nextName;
        const Item& item = m_items.back();
        m_volumes[item.volume].archive->GetProperty(item.index, Path, &name);
        next.archive->GetProperty(0, Path, &nextName);
        // What is left of a file behind a lost volume begins in its midst.
        const uint64_t end = m_volumes[item.volume].headers.items[item.index].begin + sum(item, Size);
        // After pieces of 700 and 500 bytes from 0 on, the next must begin at 1200 and bear the
        // same name.
        return next.headers.items.front().begin == end && name.asText() == nextName.asText();
    }

    uint64_t sum(const Item& item, Property property) const {
        uint64_t bytes = 0;
        for (size_t number = item.volume; number <= item.lastVolume; ++number) {
            OwnValue value;
            // A later piece is the first item of its volume. A size that the engine doesn't give
            // counts as 0.
            m_volumes[number].archive->GetProperty(number == item.volume ? item.index : 0, property, &value);
            bytes += value.asNumber().value_or(0);
        }
        return bytes;
    }

    std::vector<Volume> m_volumes;
    std::vector<Item> m_items;
};

// Nothing when the headers are not those that the engine found.
std::optional<Volume> readVolume(const Ref<InArchive>& archive, InStream& stream) {
    uint32_t count = 0;
    archive->GetNumberOfItems(&count);
    Volume volume{archive, ReadArjHeaders(stream)};
    // Extra headers are dropped, but with fewer GetProperty would reach behind the end of the
    // list.
    if (volume.headers.items.size() < count) return std::nullopt;
    volume.headers.items.resize(count);
    return volume;
}

Ref<InArchive> open(const Library& library, const Ref<InStream>& stream) {
    const auto archive = library.object<InArchive>(SevenZipFormatId::Arj);
    // Allows no search for a beginning further on; ReadArjHeaders starts at 0, too.
    const uint64_t search = 0;
    return archive && archive->Open(stream.get(), &search, nullptr) == Ok ? archive : Ref<InArchive>();
}

// Of a damaged one with all that stands behind damaged headers.
std::optional<Volume> wholeVolume(const Library& library, const Ref<InArchive>& archive, FileReader& file) {
    if (!HasBrokenHeaders(*archive.get()) && !IsCutOff(*archive.get(), file)) return readVolume(archive, file);
    const Ref<InStream> stream = PastDamagedHeaders(Ref<InStream>(&file));
    const Ref<InArchive> more = open(library, stream);
    // The headers are read from the patched stream as well, so that both sides count the labels in
    // it and the indices agree.
    std::optional<Volume> volume = more ? readVolume(more, *stream.get()) : std::nullopt;
    if (!volume) volume = readVolume(archive, file);
    if (volume) volume->isDamaged = true;
    return volume;
}

std::optional<Volume> openVolume(const Library& library, const std::string& path) {
    std::error_code reason;
    const auto file = FileReader::open(path, reason);
    const Ref<InArchive> archive = file ? open(library, Ref<InStream>(file.get())) : Ref<InArchive>();
    return archive ? wholeVolume(library, archive, *file.get()) : std::nullopt;
}

}  // namespace

ArjSet CompleteArj(const Library& library, const Ref<InArchive>& first, FileReader& file, const std::string& path) {
    std::optional<Volume> volume = wholeVolume(library, first, file);
    if (!volume) return {first, {}, false};
    ArjSet set;
    set.isDamaged = volume->isDamaged;
    // The set was entered behind its first volume; that one is told as missing, and joining starts
    // here all the same.
    if (const std::string begin = FirstArjVolume(path); begin != path) set.missing = begin;
    const auto joined = make<JoinedArchive>();
    const uint32_t made = volume->headers.made;
    bool isFollowed = volume->headers.isFollowed;
    joined->add(std::move(*volume));
    // Behind a floppy disk that is lost the next ones still have files of their own.
    size_t mayBeLost = 100;
    std::string next = FollowingArjVolume(path);
    // Ends after a volume that says none follows. A lost one can't say so, and the search goes on
    // by names until 100 in all are lost.
    for (; isFollowed && mayBeLost > 0 && !next.empty(); next = FollowingArjVolume(next)) {
        volume = openVolume(library, next);
        if (!volume && set.missing.empty()) set.missing = next;
        // Without a gap the times are not compared. Behind one, a leftover from an older set is
        // passed over like a lost volume and doesn't end the search.
        const bool isOfOlderSet = volume && !set.missing.empty() && volume->headers.made < made;  // it had more volumes
        if (!volume || isOfOlderSet) {
            --mayBeLost;
            continue;
        }
        set.isDamaged = set.isDamaged || volume->isDamaged;
        isFollowed = volume->headers.isFollowed;
        joined->add(std::move(*volume));
    }
    // If the last volume says that its last file goes on, that file is incomplete, and extracting
    // it gives DataUnavailable unless a piece failed in another way.
    joined->endItem();
    set.archive = Ref<InArchive>(joined.get());
    return set;
}

}  // namespace sz
