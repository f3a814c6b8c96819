#pragma once

#include <functional>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/formats/cab/blocks.h"

enum class CabData { Good, Stopped, BadChecksum, Damaged, Cut, Unsupported };

// Unpacks the first `length` bytes of a folder. The sink answers false to stop. What it gets is right. After
// BadChecksum `blocks` tells of the bad one.
//
// With `lost`, damaged blocks of a method that can do without them don't end it: that function hears how many bytes are
// not known at this place, and the answer tells of the first damage. What neither of them got is not known either.
CabData UnpackCabFolder(CabBlockReader& blocks, const CabFolder& folder, uint64_t length,
                        const std::function<bool(std::string_view)>& sink,
                        const std::function<void(size_t)>& lost = {});

// Which files of a folder its data still gives whole. Is told of the data from the beginning on.
class CabSoundData {
public:
    void sound(size_t length);
    void lost(size_t length) { m_length += length; }
    uint64_t length() const { return m_length; }
    bool has(const CabFile& file) const;

private:
    std::vector<std::pair<uint64_t, uint64_t>> m_stretches;  // begin and end
    uint64_t m_length = 0;
};
