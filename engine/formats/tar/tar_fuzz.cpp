/*
 * Feeds libFuzzer's inputs to the tar handler. The mutator changes an input and mends the
 * checksums of its headers; the test function writes all but the first byte to a file in memory
 * and runs the handler on that file's path, once to list and once to test.
 */
#include <sys/mman.h>
#include <unistd.h>

#include <cstdlib>

#include "common/files/safe_file.h"
#include "engine/formats/tar/tar_handler.h"
#include "engine/formats/tar/tar_header.h"

extern "C" size_t LLVMFuzzerMutate(uint8_t* data, size_t size, size_t room);

// Gives changed headers of plain archives the right sum, since nothing is read of the others.
extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t room, unsigned) {
    size = LLVMFuzzerMutate(data, size, room);
    // Blocks begin at 1, 513 and so on, because the byte at 0 chooses the kind and is not part of
    // the archive.
    for (size_t at = 1; at + TarBlockSize <= size; at += TarBlockSize) {
        std::string header(reinterpret_cast<const char*>(data) + at, TarBlockSize);
        if (header.compare(257, 5, "ustar") != 0) continue;
        WriteTarNumber(header, 148, 8, TarHeaderChecksum(header));
        header.copy(reinterpret_cast<char*>(data) + at, header.size());
    }
    return size;
}

// Lists, checks and tests whatever the bytes say. The first byte chooses the kind, so that the coders are reached, too.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static const int file = memfd_create("tar", 0);
    static const std::string path = "/proc/self/fd/" + std::to_string(file);
    constexpr TarArchiveKind kinds[] = {TarArchiveKind::Tar,    TarArchiveKind::TarGz, TarArchiveKind::TarZ,
                                        TarArchiveKind::TarBz2, TarArchiveKind::TarXz, TarArchiveKind::TarLzma,
                                        TarArchiveKind::TarZst, TarArchiveKind::Gz,    TarArchiveKind::Xz,
                                        TarArchiveKind::Zst};
    if (size == 0) return 0;
    std::error_code reason;
    // One file serves all inputs. Cutting it to nothing does not move the write position, so
    // without the seek the next input would land behind a gap of zeros.
    if (ftruncate(file, 0) != 0 || lseek(file, 0, SEEK_SET) != 0) abort();
    if (!WriteAll(file, {reinterpret_cast<const char*>(data) + 1, size - 1}, reason)) abort();

    ArcCommand command;
    command.type = ArchiveTypeCode::Tar;
    // A first byte of 12 gives 12 % 10 = 2, a TarZ. Changing the order or number of kinds gives
    // saved inputs another meaning.
    command.tarKind = kinds[data[0] % std::size(kinds)];
    command.archive = path;
    for (const char letter : {'L', 't'}) {
        command.letter = letter;
        ArcResult result;
        EngineRun run(command, nullptr, result);
        EntryBatch batch(run, nullptr, [](void*, const ArcListItem*, uint32_t) { return 0; });
        if (letter == 'L')
            tarHandler.list(run, batch);
        else
            tarHandler.run(run);
    }
    return 0;
}
