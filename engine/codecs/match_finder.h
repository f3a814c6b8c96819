/*
 * Finds earlier copies of the bytes at each place. start() sets the data and empties the tables;
 * after that every place goes through find() or skip(), which do the same work except that skip()
 * reports nothing. One table keeps the latest place for each hash of three bytes, another the root
 * of a search tree for each hash of four, and m_children holds the two links of each place in a
 * ring as large as the dictionary.
 */
#pragma once

#include <cstdint>
#include <cstring>
#include <vector>

template <typename Distance>
struct Match {
    uint16_t length;
    Distance distance;  // 0: the last byte
};

// Finds what repeats: for each place the nearest match of every length, from a binary tree of the strings before it.
template <typename Distance>
class MatchFinder {
public:
    static constexpr unsigned Longest = 256, Shortest = 3;

    explicit MatchFinder(unsigned dictionaryBits)
        : m_mask((1u << dictionaryBits) - 1),
          m_near(1u << hashBits3),
          m_heads(1u << hashBits4),
          m_children(2 * (m_mask + 1)) {}

    // `data` must be readable for 8 bytes beyond `size`.
    void start(const uint8_t* bytes, size_t length) {
        m_data = bytes;
        m_size = static_cast<int32_t>(length);
        std::fill(m_near.begin(), m_near.end(), -1);
        // m_children may keep its old contents: links are followed only from a head, and a place
        // gets both of its own written when it is taken in.
        std::fill(m_heads.begin(), m_heads.end(), -1);
    }

    // Takes the place in and writes its matches, longer and farther ones last. Places come one after another.
    Match<Distance>* find(int32_t at, Match<Distance>* matches) { return step<true>(at, matches); }
    void skip(int32_t at) { step<false>(at, nullptr); }

private:
    static constexpr unsigned hashBits3 = 14, hashBits4 = sizeof(Distance) > 2 ? 19 : 16;
    static constexpr int depth = 48, niceLength = 96;

    static uint32_t load(const uint8_t* at) {
        uint32_t value;
        memcpy(&value, at, sizeof value);
        return value;
    }
    static unsigned common(const uint8_t* a, const uint8_t* b, unsigned from, unsigned most) {
        while (from < most) {
            uint64_t x, y;
            memcpy(&x, a + from, 8);
            memcpy(&y, b + from, 8);
            if (x != y) {
                // On a little-endian machine the lowest bit that differs lies in the first byte
                // that differs: 18 equal bits mean 18 / 8 = 2 equal bytes.
                from += static_cast<unsigned>(__builtin_ctzll(x ^ y)) / 8;
                return from < most ? from : most;
            }
            from += 8;
        }
        return most;
    }

    template <bool Wanted>
    Match<Distance>* step(int32_t at, Match<Distance>* matches) {
        const uint8_t* const here = m_data + at;
        const auto most = static_cast<unsigned>(m_size - at < static_cast<int32_t>(Longest) ? m_size - at : Longest);
        if (most < 4) return matches;
        const uint32_t next = load(here);
        // Anything older has lost its links. With 16 bits the place 65,536 back uses the same pair
        // in m_children as `at` itself, so 65,535 back is the farthest that may be followed.
        const int32_t oldest = at - static_cast<int32_t>(m_mask);
        unsigned best = Shortest - 1;

        int32_t& same3 = m_near[((next & 0xFFFFFF) * 0x9E3779B1u) >> (32 - hashBits3)];
        if (Wanted && same3 >= 0 && same3 >= oldest && ((load(m_data + same3) ^ next) & 0xFFFFFF) == 0) {
            best = Shortest;
            *matches++ = {Shortest, static_cast<Distance>(at - same3 - 1)};
        }
        same3 = at;

        int32_t& head = m_heads[(next * 0x9E3779B1u) >> (32 - hashBits4)];
        int32_t node = head;
        head = at;
        int32_t* smaller = &m_children[2 * (static_cast<uint32_t>(at) & m_mask)];
        int32_t* greater = smaller + 1;
        unsigned atSmaller = 0, atGreater = 0, length = 0;
        // Not above `most`, so a match that reaches the end of the data leaves the loop before the
        // bytes behind it are compared.
        const unsigned enough = most < niceLength ? most : niceLength;
        for (int left = depth; node >= 0 && node >= oldest && left > 0; --left) {
            const uint8_t* const there = m_data + node;
            int32_t* const pair = &m_children[2 * (static_cast<uint32_t>(node) & m_mask)];
            length = common(here, there, length, most);
            if (Wanted && length > best) {
                best = length;
                *matches++ = {static_cast<uint16_t>(length), static_cast<Distance>(at - node - 1)};
            }
            if (length >= enough) {  // takes the node's place
                *smaller = pair[0];
                *greater = pair[1];
                return matches;
            }
            if (there[length] < here[length]) {
                *smaller = node;
                smaller = &pair[1];
                node = *smaller;
                atSmaller = length;
            } else {
                *greater = node;
                greater = &pair[0];
                node = *greater;
                atGreater = length;
            }
            // Nodes further down sort between the last smaller and the last greater string, so
            // they share at least what both have in common with this place. After 5 equal bytes on
            // one side and 7 on the other, comparing goes on from 5.
            length = atSmaller < atGreater ? atSmaller : atGreater;
        }
        *smaller = *greater = -1;
        return matches;
    }

    const uint8_t* m_data = nullptr;
    int32_t m_size = 0;
    const uint32_t m_mask;
    std::vector<int32_t> m_near, m_heads, m_children;
};
