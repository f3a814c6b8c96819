/*
 * Tests reading parts of files, inflating, parallel work and writing behind the caller, mostly at
 * their edges: refused system calls, a file that grows, cut or damaged data, and callbacks that
 * stop or throw. Files live in memory through memfd_create, so nothing is left on disk.
 * RunWithRefusedCall runs a piece of a test while a system call fails with a chosen error. readAll
 * drains a source and gives an empty text on damage, so damage cannot pass for a shorter text.
 */
#include <gtest/gtest.h>
#include <libdeflate.h>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <stdexcept>
#include <thread>

#include "common/base/descriptor.h"
#include "common/files/safe_file.h"
#include "common/process/parallel.h"
#include "common/testing/refused_call.h"
#include "engine/codecs/file_part.h"
#include "engine/codecs/inflate.h"
#include "engine/codecs/text_source.h"
#include "engine/codecs/write_behind.h"

namespace {

// Everything the source gives; nothing when it reports damage.
std::string readAll(ByteSource& source, size_t room) {
    std::string all, buffer(room, 0);
    while (const ptrdiff_t got = source.read(buffer.data(), room)) {
        if (got < 0) return {};
        all.append(buffer, 0, static_cast<size_t>(got));
    }
    return all;
}

}  // namespace

TEST(FilePart, WhatStandsAroundABadSectorIsReadPageByPage) {
    const Descriptor file(memfd_create("part", MFD_CLOEXEC));
    const std::string text = std::string(3 * DiskPage, 'a') + "end";
    std::error_code reason;
    ASSERT_TRUE(WriteAll(file.get(), text, reason));
    // All but the first byte: the range begins within a page and ends with the three bytes behind
    // the last whole one.
    std::string bytes(text.size() - 1, 0);
    RunWithRefusedCall(
        SYS_pread64, EIO, [&] { EXPECT_TRUE(ReadAt(file.get(), 1, bytes.data(), bytes.size())); }, DiskPage + 1);
    EXPECT_TRUE(bytes == text.substr(1));
}

// Between the look that finds no more and the one that finds the file longer.
TEST(FilePart, AFileThatGrowsAtThatMomentIsRead) {
    constexpr uint64_t size = 300'000;
    const Descriptor file(memfd_create("log", MFD_CLOEXEC));
    // Declared after `file`, so it is joined before the descriptor is closed. Single bytes move
    // the end as often as possible while the loop below reads.
    std::jthread writer([&] {
        for (uint64_t at = 0; at < size && write(file.get(), "x", 1) == 1;) ++at;
    });
    char bytes[DiskPage];
    for (uint64_t at = 0; at < size;) {
        const ptrdiff_t got = ReadBeforeEnd(file.get(), at, bytes, sizeof bytes);
        ASSERT_GE(got, 0) << "at " << at;
        // 0 means that the reader has caught up with the writer; it just asks again.
        at += static_cast<uint64_t>(got);
    }
}

TEST(Inflate, ReadsStreamsInAnyPieces) {
    std::string text;
    // Each hundredth number is followed by 300 dashes, more than one deflate match can cover, as
    // that ends at 258 bytes.
    for (int i = 0; i < 50'000; ++i) text += std::to_string(i * 7919) + (i % 100 ? "," : std::string(300, '-'));
    std::string packed(text.size(), 0);
    libdeflate_compressor* packer = libdeflate_alloc_compressor(6);
    packed.resize(libdeflate_deflate_compress(packer, text.data(), text.size(), packed.data(), packed.size()));
    libdeflate_free_compressor(packer);
    // The first number cuts up the packed bytes, the second is the room for text. With 7 bytes of
    // room the output stops within matches, and 1 << 20 holds all of the text at once.
    for (const auto& [piece, room] : {std::pair<size_t, size_t>{1, 1 << 20}, {100'000, 7}, {5000, 5000}}) {
        TextSource source(packed, piece);
        InflateSource inflated(source);
        EXPECT_TRUE(readAll(inflated, room) == text) << piece << ' ' << room;
    }
    // Text may come out before the cut is noticed, but readAll drops it when the source answers
    // -1.
    TextSource cut(std::string_view(packed).substr(0, packed.size() / 2), 5000);
    InflateSource inflated(cut);
    EXPECT_EQ(readAll(inflated, 5000), "");
    // The lowest three bits of 0xFF announce a last block of type 3, which deflate does not allow.
    TextSource noise("\xFF\xFF\xFF\xFF", 4);
    InflateSource damaged(noise);
    EXPECT_EQ(readAll(damaged, 100), "");
}

TEST(Parallel, DoesEachItemOnceAndPassesTroubleOn) {
    std::atomic<size_t> sum = 0;
    RunParallel(1000, 8, [&](size_t item, unsigned) { return sum += item, true; });
    // The sum from 0 to 999 is 999 * 1000 / 2; an item left out or done twice would nearly always
    // change it.
    EXPECT_EQ(sum, 499'500u);
    std::atomic<int> count = 0;
    RunParallel(1'000'000, 4, [&](size_t, unsigned) { return ++count < 10; });
    // Other threads may still be at work when the tenth call says stop, so the limit is loose, yet
    // far below the million.
    EXPECT_LT(count, 1000);
    EXPECT_THROW(
        RunParallel(100, 4,
                    [](size_t item, unsigned) -> bool { return item < 50 ? true : throw std::runtime_error("x"); }),
        std::runtime_error);
}

TEST(WriteBehind, KeepsOrderAndStopsWhenNothingMoreIsWanted) {
    const auto send = [](WriteBehind& output) {
        for (int i = 0; i < 100; ++i) {
            char* room = output.room();
            if (!room) return false;
            *room = static_cast<char>(i);
            output.put(1);
        }
        return output.finish();
    };
    const auto check = [&] {
        std::string all;
        WriteBehind good([&](std::string_view bytes) { return all += bytes, true; });
        EXPECT_TRUE(send(good));
        ASSERT_EQ(all.size(), 100u);
        for (int i = 0; i < 100; ++i) EXPECT_EQ(all[i], i);
        WriteBehind full([&](std::string_view bytes) { return bytes[0] < 10; });
        // The refusal may show as a null room() or only in finish(), depending on the threads;
        // `send` gives false either way.
        EXPECT_FALSE(send(full));
        WriteBehind broken([](std::string_view) -> bool { throw std::runtime_error("x"); });
        // Ends only when room() gives null, so the exception must stop the output. It comes out of
        // finish(), in the caller's thread.
        while (char* room = broken.room()) {
            *room = 0;
            broken.put(1);
        }
        EXPECT_THROW(broken.finish(), std::runtime_error);
    };
    check();
    RunWithRefusedCall(SYS_clone3, EAGAIN, check);  // where no more threads can be made
}
