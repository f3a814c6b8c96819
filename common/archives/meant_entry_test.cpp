/*
 * Checks FindNamedEntry with a table of cases. They share one name, listed at index 5 with size
 * 10, time 100 s and checksum 7, or the same name without its checksum. Each row gives the
 * archive's state and the entries there now, and expects a position in that list, not an archive
 * index.
 */
#include "common/archives/meant_entry.h"

#include <gtest/gtest.h>

namespace {

// That the stamps differ is what counts: rows with `before` match by index alone, even where the
// size is another, and rows with `now` match by contents.
constexpr FileStamp before{1, 1, 100, 1}, now{1, 2, 90, 2};
constexpr FileTime second = 1'000'000'000;

ArcEntry entry(uint32_t index, int64_t size, FileTime time, uint32_t crc) {
    ArcEntry made{};
    made.archiveIndex = index;
    made.size = size;
    made.writeTime = time;
    made.crc = crc;
    return made;
}

}  // namespace

TEST(MeantEntry, AnEntryIsKnownAgainByWhatWasListedOfIt) {
    const ArcName name = NameOfEntry("doc", entry(5, 10, 100 * second, 7), before);
    ArcName unchecked = name;
    // Without a checksum the time decides: 101 s is within the two seconds allowed, 103 s is not.
    unchecked.crc = 0;
    const struct {
        const char* what;
        ArcName name;
        FileStamp state;
        std::vector<ArcEntry> there;
        std::optional<size_t> meant;
    } cases[] = {
        {"the archive is as it was", name, before, {entry(4, 1, 0, 1), entry(5, 2, 0, 2)}, 1},
        {"moved up, another one has its place", name, now, {entry(4, 10, 100 * second, 7), entry(5, 11, 0, 8)}, 0},
        {"other contents of the same size", name, now, {entry(5, 10, 100 * second, 8)}, std::nullopt},
        {"only its time was set", name, now, {entry(5, 10, 900 * second, 7)}, 0},
        {"the one with its time", name, now, {entry(4, 10, 900 * second, 7), entry(5, 10, 100 * second, 7)}, 1},
        {"copies stand for each other", name, now, {entry(2, 10, 100 * second, 7), entry(3, 10, 100 * second, 7)}, 0},
        {"no checksum: a rounded time", unchecked, now, {entry(5, 10, 101 * second, 0)}, 0},
        {"no checksum: another time", unchecked, now, {entry(5, 10, 103 * second, 0)}, std::nullopt},
        {"nobody can say which", unchecked, now, {entry(4, 10, 100 * second, 0), entry(5, 10, 100 * second, 0)}, {}},
        {"gone", name, now, {}, std::nullopt},
    };
    for (const auto& one : cases) EXPECT_EQ(FindNamedEntry(one.name, one.state, one.there), one.meant) << one.what;
}
