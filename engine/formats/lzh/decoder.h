#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string_view>

#include "engine/codecs/stream.h"
#include "engine/formats/lzh/header.h"

enum class LzhDataState { Good, BadData, Cut, Stopped };

// Unpacks the data of members. One object serves any number of them, one after another.
class LzhDecoder {
public:
    LzhDecoder();
    ~LzhDecoder();
    using Sink = std::function<bool(std::string_view)>;  // false: stop
    // Gives `size` bytes, or a few more when the last match goes beyond it. `crc` is that of all bytes given.
    LzhDataState run(LzhMethod method, ByteSource& packed, uint64_t size, const Sink& sink, uint16_t& crc);

private:
    struct Room;
    std::unique_ptr<Room> m_room;
};
