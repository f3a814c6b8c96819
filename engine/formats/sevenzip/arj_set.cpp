#include "engine/formats/sevenzip/arj_set.h"

#include <algorithm>
#include <vector>

#include "common/archives/volumes.h"
#include "engine/bridge/values.h"
#include "engine/formats/sevenzip/arj_headers.h"
#include "engine/formats/sevenzip/outcome.h"
#include "engine/formats/sevenzip/streams.h"

namespace sz {

namespace {

struct Volume {
    Ref<InArchive> archive;
    ArjHeaders headers;
    uint32_t firstItem = 0;  // the set's number of this volume's first item
};

struct Item {
    size_t volume = 0, lastVolume = 0;  // in the later ones it is the first item
    uint32_t index = 0;                 // within its first volume
    bool isWhole = true;
};

// Stands between the engine, which reads volume after volume, and the caller, who knows only whole items.
class Joining final : public Served<ExtractCallback> {
public:
    Joining(const std::vector<Item>& items, ExtractCallback* caller) : items(items), caller(caller) {}

    void beginVolume(size_t number, uint32_t firstItem) {
        volume = number;
        first = firstItem;
        before = done;
    }

    Result SetTotal(uint64_t) override { return Ok; }
    Result SetCompleted(const uint64_t* bytes) override {
        if (bytes) done = before + *bytes;
        return caller->SetCompleted(&done);
    }
    Result GetStream(uint32_t index, SequentialOutStream** stream, int32_t mode) override {
        item = &items[first + index];
        if (isContinued()) {
            *stream = Ref<SequentialOutStream>(out.get()).release();
            return Ok;
        }
        outcome = Good;
        const Result result = caller->GetStream(first + index, stream, mode);
        out = Ref<SequentialOutStream>(*stream);
        return result;
    }
    Result PrepareOperation(int32_t mode) override { return isContinued() ? Ok : caller->PrepareOperation(mode); }
    Result SetOperationResult(int32_t result) override {
        if (outcome == Good) outcome = result;
        if (volume < item->lastVolume) return Ok;
        out = {};
        return caller->SetOperationResult(outcome == Good && !item->isWhole ? DataUnavailable : outcome);
    }

private:
    bool isContinued() const { return item->volume < volume; }

    const std::vector<Item>& items;
    ExtractCallback* const caller;
    const Item* item = nullptr;
    Ref<SequentialOutStream> out;
    size_t volume = 0;
    uint32_t first = 0;
    uint64_t before = 0, done = 0;
    int32_t outcome = Good;
};

class JoinedArchive final : public Served<InArchive> {
public:
    void add(Volume volume) {
        const std::vector<ArjHeaders::Item>& headers = volume.headers.items;
        const size_t number = volumes.size();
        for (uint32_t index = 0; index < headers.size(); ++index) {
            const bool isContinued = index == 0 && number > 0 && continues(volume);
            if (isContinued) {
                items.back().lastVolume = number;
            } else {
                if (index == 0 && !items.empty() && goesOn()) items.back().isWhole = false;
                items.push_back({number, number, index, headers[index].begin == 0});
            }
            if (index == 0) volume.firstItem = static_cast<uint32_t>(items.size() - 1);
        }
        volumes.push_back(std::move(volume));
    }
    void finish() {
        if (!items.empty() && goesOn()) items.back().isWhole = false;
    }

    Result Open(InStream*, const uint64_t*, OpenCallback*) override { return Failed; }  // it is
    Result Close() override {
        for (const Volume& volume : volumes) volume.archive->Close();
        return Ok;
    }
    Result GetNumberOfItems(uint32_t* count) override {
        *count = static_cast<uint32_t>(items.size());
        return Ok;
    }
    Result GetArchiveProperty(uint32_t property, Value* value) override {
        return volumes.front().archive->GetArchiveProperty(property, value);
    }

    Result GetProperty(uint32_t index, uint32_t property, Value* value) override {
        constexpr uint32_t hasUnixMode = 0x8000;
        constexpr uint16_t unixSeconds = 1;
        const Item& item = items[index];
        const ArjHeaders::Item& header = volumes[item.volume].headers.items[item.index];
        if (property == WriteTime && header.mode) {
            OwnValue::setTime(*value, header.writeTime);
            value->precision = unixSeconds;
        } else if (property == Attributes && header.mode) {
            OwnValue::set(*value, header.mode << 16 | hasUnixMode);
        } else if ((property == Size || property == PackedSize) && item.lastVolume > item.volume) {
            OwnValue::set(*value, sum(item, static_cast<Property>(property)));
        } else if (property != Crc || item.lastVolume == item.volume) {  // each piece has a checksum of its own
            return volumes[item.volume].archive->GetProperty(item.index, property, value);
        }
        return Ok;
    }

    Result Extract(const uint32_t* indices, uint32_t count, int32_t test, ExtractCallback* callback) override {
        return guarded([&] {
            uint64_t total = 0;
            for (uint32_t i = 0; i < count; ++i) total += sum(items[indices[i]], Size);
            Result result = callback->SetTotal(total);
            const auto joining = make<Joining>(items, callback);
            for (size_t number = 0; result == Ok && number < volumes.size(); ++number) {
                std::vector<uint32_t> wanted;
                for (uint32_t i = 0; i < count; ++i) {
                    const Item& item = items[indices[i]];
                    if (item.volume <= number && number <= item.lastVolume)
                        wanted.push_back(indices[i] - volumes[number].firstItem);
                }
                if (wanted.empty()) continue;
                joining->beginVolume(number, volumes[number].firstItem);
                result = volumes[number].archive->Extract(wanted.data(), static_cast<uint32_t>(wanted.size()), test,
                                                          joining.get());
            }
            return result;
        });
    }

private:
    bool goesOn() const {
        const std::vector<ArjHeaders::Item>& last = volumes.back().headers.items;
        return !last.empty() && last.back().goesOn;
    }

    // Volumes of an older set may lie there, too.
    bool continues(const Volume& next) const {
        if (!goesOn()) return false;
        OwnValue name, nextName;
        const Item& item = items.back();
        volumes[item.volume].archive->GetProperty(item.index, Path, &name);
        next.archive->GetProperty(0, Path, &nextName);
        return next.headers.items.front().begin == sum(item, Size) && name.asText() == nextName.asText();
    }

    uint64_t sum(const Item& item, Property property) const {
        uint64_t bytes = 0;
        for (size_t number = item.volume; number <= item.lastVolume; ++number) {
            OwnValue value;
            volumes[number].archive->GetProperty(number == item.volume ? item.index : 0, property, &value);
            bytes += value.asNumber().value_or(0);
        }
        return bytes;
    }

    std::vector<Volume> volumes;
    std::vector<Item> items;
};

// False when the headers are not those that the engine found.
bool readVolume(const Ref<InArchive>& archive, InStream& stream, Volume& volume) {
    uint32_t count = 0;
    archive->GetNumberOfItems(&count);
    volume = {archive, ReadArjHeaders(stream)};
    return volume.headers.items.size() == count;
}

}  // namespace

ArjSet CompleteArj(const Library& library, const Ref<InArchive>& first, InStream& stream, const std::string& path) {
    Volume volume;
    if (!readVolume(first, stream, volume)) return {first, {}};
    const auto joined = make<JoinedArchive>();
    std::string missing;
    for (size_t number = 1; volume.archive; ++number) {
        const bool isFollowed = volume.headers.isFollowed;
        joined->add(std::exchange(volume, {}));
        if (!isFollowed) break;
        const std::string next = ArjVolumePath(path, number);
        std::error_code reason;
        const auto file = FileReader::open(next, reason);
        const auto archive = file ? library.object<InArchive>(SevenZipFormatId::Arj) : Ref<InArchive>();
        const uint64_t search = 0;
        if (!archive || archive->Open(file.get(), &search, nullptr) != Ok ||
            !readVolume(archive, *file.get(), volume)) {
            missing = next;
            volume = {};
        }
    }
    joined->finish();
    return {Ref<InArchive>(joined.get()), missing};
}

}  // namespace sz
