/*
 * Builds tiny archives, disks and programs byte by byte, writes them to a temporary folder and
 * checks what the prober reports about type, format, offset and the files that belong together.
 * The builders at the top return plain strings, so that a test can join, cut or damage their bytes
 * before anything reaches the disk. Tables of cases then go through the fixture's probe(), which
 * also checks what must hold for each file. Tests about numbered parts write several files
 * themselves, since there the neighbours in the folder decide the answer.
 */
#include "common/archives/probe.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <zlib.h>

#include <filesystem>
#include <fstream>

#include "common/archives/program_file.h"
#include "common/archives/volumes.h"
#include "common/settings/profile.h"
#include "common/testing/refused_call.h"

using namespace std::string_literals;

namespace {

using Type = ArchiveTypeCode;
using Tar = TarArchiveKind;
using Format = SevenZipFormatId;

// `what` behind so many zero bytes, and some more of them, so that no test runs into the file's end.
std::string at(size_t offset, const std::string& what, size_t rest = 64) {
    // The third argument can fill up to a fixed place: at(3, "NTFS    ", 499) has 3 + 8 + 499 =
    // 510 bytes, so that 55 AA joined to it lands at 510, where a boot sector has it.
    return std::string(offset, '\0') + what + std::string(rest, '\0');
}

// Lowest byte first, as the headers below want their numbers. Each step keeps eight bits, so
// higher ones that do not fit the width are dropped: little(0x8664, 2) gives 64 86. The width must
// not exceed 8, as a shift by 64 bits is undefined.
std::string little(uint64_t number, int width) {
    std::string bytes;
    for (int i = 0; i < width; ++i) bytes += static_cast<char>(number >> (8 * i));
    return bytes;
}

// Overwrites in place without moving what follows; only a string that is too short grows, with
// zeros in the gap. A plain literal ends at its first zero when it becomes a std::string, so marks
// with zeros inside need the s suffix.
void put(std::string& bytes, size_t offset, const std::string& what) {
    if (bytes.size() < offset + what.size()) bytes.resize(offset + what.size());
    bytes.replace(offset, what.size(), what);
}

uint32_t crcOf(const std::string& bytes) {
    return static_cast<uint32_t>(
        ::crc32(0, reinterpret_cast<const Bytef*>(bytes.data()), static_cast<uInt>(bytes.size())));
}

// GoogleTest makes a new object for each test, so each has a folder of its own and names from one
// test cannot turn up as neighbours or parts in another.
class Probe : public testing::Test {
protected:
    Probe() {
        // mkdtemp writes the final name over the six X in this very buffer, so it has to be a
        // string that can be changed, not a literal.
        std::string pattern = testing::TempDir() + "probeXXXXXX";
        folder = mkdtemp(pattern.data());
    }
    ~Probe() override { std::filesystem::remove_all(folder); }

    ArcFile probe(const std::string& name, const std::string& bytes, ProbeDepth depth = ProbeDepth::Full) {
        const std::string path = folder + "/" + name;
        // The unnamed stream is closed at the end of this statement, so the bytes are in the file
        // before it is probed. Opening it also empties an existing file, so a test may use a name
        // again. A name with a folder in it needs that folder to be there already.
        std::ofstream(path, std::ios::binary) << bytes;
        std::error_code trouble;
        ArcFile found = probeArchive(path, depth, trouble);
        EXPECT_FALSE(trouble) << name;
        // Size and stamp have to be right even for a file whose type stays unknown, so they are
        // checked here and not in the tables.
        EXPECT_EQ(found.size, bytes.size());
        EXPECT_EQ(found.stamp, fileStamp(path));
        return found;
    }

    std::string folder;
};

// One block of an old tar, without the "ustar" mark, so that only the checksum can tell what it
// is. The file it names has length 0, so no data has to follow.
std::string tarHeader() {
    std::string block(512, '\0');
    put(block, 0, "readme.txt");
    put(block, 100, "0000644");
    put(block, 124, "00000000000");
    // The sum is taken as if its own field held eight spaces, so they must be there before the
    // loop runs. Here the bytes add up to 2154, written in octal as "004152"; these six digits
    // then replace the first six spaces.
    put(block, 148, "        ");
    uint32_t sum = 0;
    for (const char byte : block) sum += static_cast<uint8_t>(byte);
    char text[8];
    std::snprintf(text, sizeof text, "%06o", sum);
    put(block, 148, text);
    return block;
}

// The oldest two compressors in their plainest form: every byte has a code of its own.
std::string compressed(const std::string& bytes) {
    // The third byte, 0x90, allows codes of up to 16 bits and the use of code 256, which empties
    // the table.
    std::string out = "\x1F\x9D\x90";
    unsigned held = 0, bits = 0, inGroup = 0;
    // Packs codes of nine bits, lowest bit first, and writes each byte as soon as it is full.
    // After the first code eight bits are out and one waits in held; the next code is put above
    // it.
    const auto code = [&](unsigned number) {
        held |= number << bits;
        for (bits += 9; bits >= 8; bits -= 8, held >>= 8) out += static_cast<char>(held);
    };
    for (const char byte : bytes) {
        code(static_cast<uint8_t>(byte));
        // Readers take codes in groups of eight, and go on at the next group after a 256. Seven
        // bytes and this code fill a group exactly, 8 * 9 = 72 bits or 9 bytes, so no padding is
        // needed.
        if (++inGroup % 7 == 0) code(256);  // forget the table: codes stay nine bits wide
    }
    // Up to seven bits may still wait. If none do, this adds a zero byte, which is too short to be
    // read as another code.
    out += static_cast<char>(held);
    return out;
}

std::string packed(const std::string& bytes) {
    // Eight levels of codes: seven are empty and the last has 256, a count that is stored less
    // two, as FE. The bytes 0 to 254 take the first 255 codes in order, so each is its own code,
    // and FF is left for the end. Text with a byte FF in it would therefore stop there.
    std::string out = "\x1F\x1E" + std::string(4, '\0') + "\x08" + std::string(7, '\0') + "\xFE";
    for (int i = 0; i < 255; ++i) out += static_cast<char>(i);
    return out + bytes + "\xFF";
}

std::string gzipped(const std::string& bytes) {
    // deflate is called just once with Z_FINISH, so the room must suffice from the start. The 100
    // bytes more are for gzip's header and trailer, 18 bytes, and for short text that grows when
    // packed.
    std::string out(bytes.size() + 100, '\0');
    z_stream stream{};
    // Adding 16 to the window bits asks zlib for a gzip wrapper instead of its own.
    deflateInit2(&stream, 6, Z_DEFLATED, 16 + MAX_WBITS, 8, Z_DEFAULT_STRATEGY);
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(bytes.data()));
    stream.avail_in = static_cast<uInt>(bytes.size());
    stream.next_out = reinterpret_cast<Bytef*>(out.data());
    stream.avail_out = static_cast<uInt>(out.size());
    deflate(&stream, Z_FINISH);
    out.resize(stream.total_out);
    deflateEnd(&stream);
    return out;
}

// Each file is empty and named "a": 31 bytes for its header and 47 in the directory, with 22 for
// the end record. One entry thus makes 100 bytes and three make 256; some tests cut or patch at
// places that follow from this.
std::string zipArchive(uint64_t entries = 1) {
    std::string files, directory;
    for (uint64_t i = 0; i < entries; ++i) {
        // The directory entry comes first because files.size() is still the offset at which this
        // file's header is about to be put.
        directory +=
            "PK\1\2" + std::string(24, '\0') + little(1, 2) + std::string(12, '\0') + little(files.size(), 4) + "a";
        files += "PK\3\4" + std::string(22, '\0') + little(1, 2) + std::string(2, '\0') + "a";
    }
    return files + directory + "PK\5\6" + std::string(4, '\0') + little(entries, 2) + little(entries, 2) +
           little(directory.size(), 4) + little(files.size(), 4) + std::string(2, '\0');
}

std::string sevenZipArchive() {
    // The next header is said to lie 100 bytes behind the first 32 and to have 20 bytes. With the
    // 120 letters below the archive ends just there, at 152. A test that cuts it or adds something
    // makes the file differ from what this header announces.
    const std::string start = little(100, 8) + little(20, 8) + little(0, 4);
    return "7z\xBC\xAF\x27\x1C" + "\0\4"s + little(crcOf(start), 4) + start + std::string(120, 'x');
}

std::string lzhArchive() {
    // A header of level 0 for a stored file "a" of three bytes. It has 23 bytes, not counting the
    // two in front that hold its size and its sum modulo 256.
    std::string header =
        "-lh0-" + little(3, 4) + little(3, 4) + std::string(4, '\0') + "\x20" + "\0"s + "\1a" + "\0\0"s;
    uint8_t sum = 0;
    for (const char byte : header) sum = static_cast<uint8_t>(sum + static_cast<uint8_t>(byte));
    // Braces make a string of these two characters; parentheses would take the first as a count.
    // The zero at the end is where the next header's size would be, and closes the archive.
    return std::string{static_cast<char>(header.size()), static_cast<char>(sum)} + header + "abc" + "\0"s;
}

std::string cabArchive() {
    // The length in the header has to agree with the bytes: 30 written here and 170 zeros are the
    // 200 it tells. The first file's entry is at 44, behind 36 bytes of header and 8 for the
    // single folder.
    return "MSCF" + little(0, 4) + little(200, 4) + little(0, 4) + little(44, 4) + little(0, 4) + "\3\1" +
           little(1, 2) + little(1, 2) + std::string(170, '\0');
}

// A program of 1,024 bytes with one section.
std::string peProgram(uint16_t flags = 0x0102) {
    // The PE header is at 0x80, and the section table follows its 24 bytes and the optional
    // header's 240, at 392. The section takes 512 bytes from 512 on, so the program ends at 1024
    // and whatever a test appends begins there. Flag 0x2000 makes it a DLL.
    std::string program(1024, '\0');
    put(program, 0, "MZ");
    put(program, 0x3C, little(0x80, 4));
    put(program, 0x80, "PE\0\0"s + little(0x8664, 2) + little(1, 2));
    put(program, 0x80 + 20, little(240, 2) + little(flags, 2));
    put(program, 0x80 + 60, little(512, 4));
    put(program, 0x80 + 88, little(0x1234, 4));
    put(program, 0x80 + 24 + 240 + 16, little(512, 4) + little(512, 4));
    return program;
}

std::string elfProgram(uint16_t type) {
    std::string program(256, '\0');
    // The mark is split in two because \x7F followed by an E would be read as one longer
    // hexadecimal number.
    put(program, 0, "\x7F" + "ELF\2\1\1"s);
    put(program, 16, little(type, 2));
    // The section table begins at 64 and has three entries of 64 bytes, so it ends at 256, which
    // is also the program's end. Type 2 is a program, 3 a shared library.
    put(program, 40, little(64, 8));
    put(program, 58, little(64, 2) + little(3, 2));
    return program;
}

}  // namespace

TEST_F(Probe, OwnFamilies) {
    // The four bytes behind 5D give a dictionary of 0x00800000, a single bit and so a size that
    // isLzma accepts. Eight times FF is a length that is not known.
    const std::string lzma = "\x5D\0\0\x80\0"s + std::string(8, '\xFF') + std::string(20, '\0');
    // What a row leaves out must come back as Unknown and None. The names have no extension, so
    // only the bytes can decide. Streams that break before giving a byte become NotTar, while
    // short text that unpacks well keeps the kind of its compressor. In the row of pzstd the first
    // frame takes 8 + 4 bytes, so the real one is looked for at 12.
    const struct {
        const char* name;
        std::string bytes;
        Type type;
        Tar tar = Tar::Unknown;
        Format format = Format::None;
    } cases[] = {
        {"ustar", at(257, "ustar", 300), Type::Tar, Tar::Tar},
        {"tar by its checksum", tarHeader(), Type::Tar, Tar::Tar},
        {"zip", "PK\3\4" + std::string(60, '\0'), Type::Zip},
        {"zip volume", "PK\7\10PK\3\4" + std::string(60, '\0'), Type::Zip},
        {"zip from a split one", "PK00PK\3\4" + std::string(60, '\0'), Type::Zip},
        {"rar", "Rar!\x1A\7\0 "s, Type::Rar, Tar::Unknown, Format::Rar},
        {"rar5", "Rar!\x1A\7\1\0 "s, Type::Rar, Tar::Unknown, Format::Rar5},
        {"7z", sevenZipArchive(), Type::SevenZip, Tar::Unknown, Format::SevenZip},
        {"cab", cabArchive(), Type::Cab},
        {"installshield", "ISc(\0\0\0\1"s, Type::InstallShield},
        {"lzh", lzhArchive(), Type::Lzh},
        {"lzh of PMarc", "xx-pm2-" + std::string(20, '\0'), Type::Lzh},
        {"arj", "\x60\xEA\x2B\0\x22\x0B\1\x0B\x10\0\2"s, Type::Arj},
        {"dgca", "DGCA 1"s, Type::Dgca},
        {"gca", "GCA1xx\0\0"s, Type::Gca},
        {"bga", "xx\0\0BZ2"s, Type::Bga},
        {"bga with gzip", "xx\0\0GZI"s, Type::Bga},
        {"ace", "xxxxx\0x**ACE**"s, Type::Ace},
        {"yz1", "yz01xxxx\0"s, Type::Unassigned},
        {"gzip", gzipped("text"), Type::Tar, Tar::Gz},
        {"gzip with tar", gzipped(tarHeader()), Type::Tar, Tar::TarGz},
        {"compress", compressed("text, a little longer"), Type::Tar, Tar::Z},
        {"compress with tar", compressed(tarHeader()), Type::Tar, Tar::TarZ},
        {"pack with tar", packed(tarHeader()), Type::Tar, Tar::TarZ},
        {"pack", packed("text"), Type::Tar, Tar::NotTar},
        {"broken gzip", "\x1F\x8B" + std::string(40, 'x'), Type::Tar, Tar::NotTar},
        {"broken bzip2", "BZh9" + std::string(40, 'x'), Type::Tar, Tar::NotTar},
        {"broken xz", "\xFD" + "7zXZ\0"s + std::string(40, 'x'), Type::Tar, Tar::NotTar},
        {"of pzstd", "\x50\x2A\x4D\x18\4\0\0\0size\x28\xB5\x2F\xFD"s + std::string(40, '\xFF'), Type::Tar, Tar::NotTar},
        {"broken zstd", "\x28\xB5\x2F\xFD" + std::string(40, '\xFF'), Type::Tar, Tar::NotTar},
        {"lzma", lzma, Type::Tar, Tar::Lzma},
        {"text", "Some text about PK and -lh5- and 7z.", Type::Unknown},
    };
    for (const auto& c : cases) {
        const ArcFile found = probe(c.name, c.bytes);
        EXPECT_EQ(found.type, c.type) << c.name;
        EXPECT_EQ(found.tarKind, c.tar) << c.name;
        EXPECT_EQ(found.headerKind, c.format) << c.name;
        // These archives begin with the file, even where the mark is further in, such as "ustar"
        // at 257.
        EXPECT_EQ(found.dataOffset, 0u) << c.name;
    }
}

TEST_F(Probe, FormatsOfTheSevenZipEngine) {
    // Without a name of its own a row is probed as "file", so its bytes must do; the short marks
    // at the end count only with the right extension, as FWS in "film.txt" shows. Marks in a
    // trailer are counted from the end: "koly" and "conectix" begin 512 bytes before it. The disk
    // with both FAT16 and a partition has its entry at 54 + 5 + 387 = 446, and this entry makes it
    // an Mbr.
    const struct {
        Format format;
        std::string bytes;
        const char* name = "file";
    } cases[] = {
        {Format::Nsis, at(4, "\xEF\xBE\xAD\xDENullsoftInst")},
        {Format::Compound, "\xD0\xCF\x11\xE0\xA1\xB1\x1A\xE1"},
        {Format::Dmg, std::string(1000, 'x') + at(0, "koly\0\0\0\4\0\0\2\0"s, 500)},
        {Format::Dmg, "\x78\xDA\x63\x60\x18\x05\x43\x18"},
        {Format::Dmg, "BZh9" + std::string(1000, 'x') + at(0, "koly\0\0\0\4\0\0\2\0"s, 500)},  // packed with bzip2
        {Format::Ppmd, "\x8F\xAF\xAC\x84"},
        {Format::Rpm, "\xED\xAB\xEE\xDB"},
        {Format::Ar, "!<arch>\n"},
        {Format::Cpio, "070701"},
        {Format::Cpio, "\xC7\x71"},
        {Format::Wim, "MSWIM\0\0\0"s},
        {Format::Chm, "ITSF\3\0\0\0\x60\0\0\0"s},
        {Format::Hxs, "ITOLITLS\1\0\0\0\x28\0\0\0"s},
        {Format::Xar, "xar!\0\x1C"s},
        {Format::SquashFs, "hsqs"},
        {Format::CramFs, at(16, "Compressed ROMFS")},
        {Format::Vmdk, "KDMV"},
        {Format::Vdi, at(64, "\x7F\x10\xDA\xBE")},
        {Format::Qcow, "QFI\xFB\0\0\0"s},
        {Format::Vhdx, "vhdxfile"},
        {Format::Vhd, std::string(1000, 'x') + at(0, "conectix", 504)},
        {Format::Gpt, at(510,
                         "\x55\xAA"
                         "EFI PART\0\0\1\0"s)},
        {Format::Ntfs, at(3, "NTFS    ", 499) + "\x55\xAA"},
        {Format::Ext, at(1080, "\x53\xEF")},
        {Format::Hfs, at(1024, "H+\0\4"s)},
        {Format::Fat, at(54, "FAT16", 451) + "\x55\xAA"},
        {Format::Fat, at(11, "\0\2\1\1\0\2\xE0\0\x40\x0B\xF0"s, 488) + "\x55\xAA"},  // of an old DOS
        {Format::Fat, at(11, "\0\4\1\1\0\2\xC0\0\xD0\4\xFE"s, 490)},                 // of PC-98 and X68000
        {Format::Mbr, at(510, "\x55\xAA")},
        {Format::Mbr,
         at(54, "FAT16", 387) + "\0\0\0\0\6\0\0\0\0\x08\0\0\0\x98\0\0"s + std::string(48, '\0') + "\x55\xAA"},
        {Format::MachO, "\xCF\xFA\xED\xFE"},
        {Format::Mub, "\xCA\xFE\xBA\xBE\0\0\0\2"s},
        {Format::UefiCapsule, "\xBD\x86\x66\x3B\x76\x0D\x30\x40\xB7\x0E\xB5\x51\x9E\x2F\xC5\xA0"},
        {Format::UefiVolume, at(16, "\xD9\x54\x93\x7A\x68\x04\x4A\x44\x81\xCE\x0B\xF6\x17\xD8\x90\xDF")},
        {Format::MsLz, "SZDD\x88\xF0\x27\x33\x41"},
        {Format::Flv, "FLV\1"},
        {Format::Swf, "FWS\x09", "film.swf"},
        {Format::None, "FWS\x09", "film.txt"},
        {Format::SwfCompressed, "CWS\x09", "film.SWF"},
        {Format::Te, "VZ", "a.te"},
        {Format::Apm, "ER", "a.apm"},
        {Format::Coff, "\x64\x86", "a.obj"},
    };
    for (const auto& c : cases) {
        const ArcFile found = probe(c.name, c.bytes);
        EXPECT_EQ(found.headerKind, c.format);
        EXPECT_EQ(found.type, c.format == Format::None ? Type::Unknown : Type::SevenZip) << static_cast<int>(c.format);
    }
}

TEST_F(Probe, DiscImagesComeBeforeDisks) {
    // The first mark is at 32768, sector 16 of 2048 bytes. The 55 AA at 510 would make the file a
    // partitioned disk if discs were not looked for first.
    std::string image = at(510, "\x55\xAA", 32768 - 512) + "\1CD001" + std::string(4096, '\0');
    EXPECT_EQ(probe("boot.iso", image).headerKind, Format::Iso);
    // The two marks of UDF go into the next two sectors, and it then counts before the ISO 9660
    // that is still there.
    put(image, 32768 + 2048, "\0BEA01"s);
    put(image, 32768 + 4096, "\0NSR02"s);
    const ArcFile found = probe("film", image);
    EXPECT_EQ(found.type, Type::Iso);
    EXPECT_EQ(found.headerKind, Format::Udf);
    // Sector 16 is blank here and only the one behind it can be read. That must suffice, and the
    // ZIP archive at the end must not win.
    const std::string scratched = std::string(32768 + 2048, '\0') + "\2CD001" + std::string(2048, '\0');
    EXPECT_EQ(probe("copy.bin", scratched + zipArchive()).type, Type::Iso);
    // 150 sectors of silence, 307,200 bytes, stand in front of the image, and the offset has to
    // point behind them.
    const std::string pause(150 * 2048, '\0');
    const ArcFile burnt = probe("copy.nrg", pause + image + zipArchive() + "NER5");
    EXPECT_EQ(burnt.headerKind, Format::Udf);
    EXPECT_EQ(burnt.dataOffset, pause.size());
}

TEST_F(Probe, NamesHelpWithoutSignature) {
    const struct {
        const char* name;
        Type type;
        Tar tar = Tar::Unknown;
        Format format = Format::None;
    } cases[] = {
        {"a.LZH", Type::Lzh},
        {"a.lha", Type::Lzh},
        {"a.zip", Type::Zip},
        {"a.7z", Type::SevenZip, Tar::Unknown, Format::SevenZip},
        {"a.cbt", Type::Tar, Tar::Tar},
        {"a.tgz", Type::Tar, Tar::TarGz},
        {"a.tar.gz", Type::Tar, Tar::TarGz},
        {"a.log.gz", Type::Tar, Tar::Gz},
        {"a.img", Type::Iso},
        {"a.gza", Type::Bga},
        {"a.deb", Type::SevenZip, Tar::Unknown, Format::Ar},
        {"a.001", Type::SevenZip, Tar::Unknown, Format::Split},
        {"a.ex_", Type::SevenZip, Tar::Unknown, Format::MsLz},
        {"notes_", Type::Unknown},
        {"mailed.zip_", Type::Unknown},
        {"folder.zip/notes", Type::Unknown},
        {"notes.txt", Type::Unknown},
    };
    // One row puts its file in this folder: the folder's ".zip" must not be taken for the file's
    // extension.
    std::filesystem::create_directory(folder + "/folder.zip");
    for (const auto& c : cases)
        for (const ProbeDepth depth : {ProbeDepth::Full, ProbeDepth::Quick}) {
            const ArcFile found = probe(c.name, "nothing known", depth);
            EXPECT_EQ(found.type, c.type) << c.name;
            EXPECT_EQ(found.tarKind, c.tar) << c.name;
            EXPECT_EQ(found.headerKind, c.format) << c.name;
        }
    // A full probe lets the bytes win over a wrong name; a quick one answers by the name here.
    EXPECT_EQ(probe("renamed.lzh", zipArchive()).type, Type::Zip);
    EXPECT_EQ(probe("renamed.lzh", zipArchive(), ProbeDepth::Quick).type, Type::Lzh);
}

TEST_F(Probe, ArchivesInPrograms) {
    const std::string config = ";!@Install@!UTF-8!\n;!@InstallEnd@!\r\n";
    const std::string stub = peProgram(), elf = elfProgram(2);
    // The header tells 188 bytes in the last of two pages: 512 + 188 = 700, which is where the
    // archive behind this program has to be found.
    const std::string dos = "MZ" + little(188, 2) + little(2, 2) + std::string(694, 'x');  // 700 bytes, in two pages
    // 40 bytes are the whole entry of 31 and nine bytes of the directory. Without the end record
    // it can only be found from its beginning, at the program's end.
    const std::string cutZip = zipArchive().substr(0, 40);
    // skipped is what lies between the program's end and the archive. With the own block for LZH
    // it is 7 + 505 = 512, so behind the stub of 1024 bytes the offset is 1536. Only rows with own
    // set may give a block to ReadSfxBlock.
    const struct {
        const char* name;
        std::string program, carried;
        Type type;
        size_t skipped = 0;
        bool own = false;
    } cases[] = {
        {"zip", stub, zipArchive(), Type::Zip},
        {"zip behind ELF", elf, zipArchive(), Type::Zip},
        {"zip that was cut", stub, cutZip, Type::Zip},
        {"zip that was cut behind DOS program", dos, cutZip + lzhArchive(), Type::Zip},
        {"7z", stub, sevenZipArchive(), Type::SevenZip},
        {"7z with configuration", stub, config + sevenZipArchive(), Type::SevenZip},
        {"lzh", stub, lzhArchive(), Type::Lzh},
        {"lzh.com", "\xEB\x20" + std::string(1300, '\x90'), lzhArchive(), Type::Lzh},
        {"cab", elf, std::string(100, 'x') + cabArchive(), Type::CabSfx, 100},
        {"own lzh", stub, "BUDLHA3" + std::string(505, '\0') + lzhArchive(), Type::Lzh, 512, true},
        {"own zip", stub, "BUDZIP3U" + std::string(988, '\0') + zipArchive(), Type::Zip, 996, true},
        {"own cab", stub, "BUDCAB3U" + std::string(988, '\0') + cabArchive(), Type::CabSfx, 996, true},
    };
    for (const auto& c : cases) {
        const ArcFile found = probe(c.name, c.program + c.carried);
        EXPECT_EQ(found.type, c.type) << c.name;
        EXPECT_EQ(found.container, ArcFile::SelfExtractor) << c.name;
        EXPECT_EQ(found.dataOffset, c.program.size() + c.skipped) << c.name;
        EXPECT_EQ(ReadSfxBlock(found).has_value(), c.own) << c.name;
    }
    // The cabinet is now inside the section, from 600 to 800, and does not count at first. It does
    // once the resources hold the name "CABINET", as a length of 7 and letters of two bytes, at
    // 540.
    std::string setup = peProgram();
    put(setup, 0x80 + 24 + 240, ".rsrc");
    put(setup, 600, cabArchive());
    EXPECT_EQ(probe("driver.exe", setup).headerKind, Format::Pe) << "a program may have a cabinet for itself";
    put(setup, 540, "\7\0C\0A\0B\0I\0N\0E\0T\0"s);
    const ArcFile found = probe("setup.exe", setup + "certificate");
    EXPECT_EQ(found.type, Type::CabSfx);
    EXPECT_EQ(found.container, ArcFile::SelfExtractor);
    EXPECT_EQ(found.dataOffset, 600u);
    EXPECT_EQ(probe("carrier.exe", setup + sevenZipArchive()).type, Type::SevenZip)
        << "behind a program it counts first";
    EXPECT_EQ(probe("tool.AppImage", elf + "hsqs" + sevenZipArchive()).headerKind, Format::Elf);
    EXPECT_EQ(probe("library.so", elfProgram(3) + zipArchive()).headerKind, Format::Elf);
    EXPECT_EQ(probe("library.dll", peProgram(0x2000) + zipArchive()).headerKind, Format::Pe);
    EXPECT_EQ(probe("plain.exe", stub).headerKind, Format::Pe);
    ASSERT_TRUE(WriteProfileInt({"Option", "OpenPE"}, 0));
    EXPECT_EQ(probe("plain.exe", stub).type, Type::Unknown);
    // Profile values outlast the test's folder, so this one is taken back for the tests that
    // follow. The check above is an EXPECT, which goes on after a failure, so this line is still
    // reached.
    DeleteProfileValue({"Option", "OpenPE"});
}

TEST_F(Probe, ArchivesWithoutTheirBeginning) {
    std::string zip = zipArchive(3);
    // Without the first entry's mark the archive can only be found from its end record, through
    // the directory.
    zip.replace(0, 4, 4, '\0');
    for (const char* name : {"comic.cbz", "scores", "book.epub"}) {
        const ArcFile found = probe(name, zip);
        EXPECT_EQ(found.type, Type::Zip) << name;
        EXPECT_EQ(found.dataOffset, 0u) << name;
    }
    // The end record has 22 bytes, so 18 before the end is its fifth byte, the number of this
    // volume.
    const size_t diskAt = zip.size() - 18;
    zip[diskAt] = 1;
    EXPECT_EQ(probe("comic.cbz", zip).type, Type::Unknown) << "the last volume of a set says nothing about others";
}

TEST_F(Probe, ArchivesBehindOtherThings) {
    EXPECT_EQ(probe("picture.jpg", std::string(5000, 'x') + zipArchive()).dataOffset, 5000u);
    const ArcFile found = probe("letter", std::string(300000, 'x') + sevenZipArchive());
    EXPECT_EQ(found.type, Type::SevenZip);
    EXPECT_EQ(found.dataOffset, 300000u);
    // A PDF keeps what is attached to it, under any name.
    for (const std::string& attached : {zipArchive(), sevenZipArchive(), lzhArchive()})
        for (const char* name : {"offer.pdf", "poster.ai", "scan"})
            EXPECT_EQ(probe(name, "\r\n%PDF-1.6\n" + std::string(600, 'x') + attached + "\nendstream\n%%EOF\n").type,
                      Type::Unknown)
                << name;
    EXPECT_EQ(probe("both.pdf", "%PDF-1.6\n%%EOF\n" + zipArchive()).type, Type::Zip) << "joined to a PDF, not in it";
    // Of a damaged archive the name tells what it is, not what it holds.
    const std::string damaged(600, 'x'), rest(200, 'x');
    EXPECT_EQ(probe("backup.tar", damaged + zipArchive() + rest).type, Type::Tar);
    EXPECT_EQ(probe("backup.zip", damaged + sevenZipArchive() + rest).type, Type::Zip);
    EXPECT_EQ(probe("backup.zip", damaged + zipArchive() + rest).dataOffset, 0u);
    EXPECT_EQ(probe("backup.zip", damaged + zipArchive()).dataOffset, damaged.size());
    EXPECT_EQ(probe("backup.7z", damaged + sevenZipArchive() + rest).dataOffset, 0u);
    EXPECT_EQ(probe("backup.7z", damaged + sevenZipArchive()).dataOffset, damaged.size());
    EXPECT_EQ(probe("disc.iso", std::string(4096, 'x') + lzhArchive() + rest).type, Type::Iso);
    EXPECT_EQ(probe("backup.arj", damaged + zipArchive() + rest).type, Type::Arj);
    const std::string arjHeader = "\x60\xEA\7\0\x1E\x0B\1\x0B\x10\0\2\xC3\xA4\x03\xD8"s;
    EXPECT_EQ(probe("backup.arj", "\r\n" + arjHeader + rest).dataOffset, 2u)
        << "behind what a mail or a Mac puts there";
    EXPECT_EQ(probe("system.wim", damaged + sevenZipArchive() + rest).headerKind, Format::Wim);
    EXPECT_EQ(probe("router.img", std::string(4096, 'x') + zipArchive()).type, Type::Zip)
        << "behind its maker's header";
    EXPECT_EQ(probe("router.img", damaged + zipArchive() + rest).type, Type::Zip) << "with a signature";
    // 7 + 36 = 43 bytes, the 2B that other tests write out as the header's size. Here the sum
    // behind it is right, too.
    const std::string arjHead = "\x22\x0B\1\x0B\x10\0\2"s + std::string(36, '\0');
    const std::string arj = "\x60\xEA" + little(arjHead.size(), 2) + arjHead + little(crcOf(arjHead), 4);
    EXPECT_EQ(probe("download.arj", "\r\n" + arj).dataOffset, 2u) << "other archives open behind blank lines, too";
    EXPECT_EQ(probe("setup.ex_", "MZ" + damaged + lzhArchive()).type, Type::Lzh);
    EXPECT_EQ(probe("download.7z", "\r\n" + sevenZipArchive() + "\n").dataOffset, 2u) << "as some web sites send it";
    // What holds one that could not be packed any more.
    for (const std::string& mark : {"\x04\x22M\x18"s, "LZIP"s, "\x89LZO"s, "LRZI"s, "TAPE"s, "ANDROID BACKUP\n"s,
                                    "\x1A\x02MAPS.ZIP\0"s, "\0           \0\0\1\0"s})
        EXPECT_EQ(probe("backup.tar.lz4", mark + damaged + sevenZipArchive()).type, Type::Unknown) << mark;
    // Here the 13 bytes for the name have no zero among them, so isArc refuses the mark and the
    // search goes on to the 7z archive.
    EXPECT_EQ(probe("unknown", "\x1A\x02" + damaged + sevenZipArchive()).type, Type::SevenZip);
    // One level byte, an id and a length make the nine bytes that hasSeveralAttachments reads, and
    // two for the sum follow the data.
    const auto attribute = [](uint32_t id, const std::string& data) {
        return "\2" + little(id, 4) + little(data.size(), 4) + data + "\0\0"s;
    };
    const std::string beginning = attribute(0x00069002, "\1"s + std::string(13, '\0'));
    const std::string image = beginning + attribute(0x0006800F, rest) + attribute(0x00018010, "image001.png\0"s);
    const std::string inText = image + attribute(0x00069005, "\1\0\0\0\3\0\x14\x37\4\0\0\0"s);
    const std::string mail = "\x78\x9F\x3E\x22\1\0"s, zip = beginning + attribute(0x0006800F, zipArchive());
    // Three attachments begin here, but two are pictures that the text shows and are taken off
    // again: 3 - 2 = 1, so the ZIP archive is all there is. In the next line the picture has no
    // such property, which makes two files.
    EXPECT_EQ(probe("winmail.dat", mail + inText + zip + inText).type, Type::Zip);
    EXPECT_EQ(probe("winmail.dat", mail + zip + image).type, Type::Unknown) << "attached like any other file";
    // Disks on which one lies.
    const std::string number4096("\0\x10\0\0", 4), zeros(4096, '\0');
    const std::pair<size_t, std::string> disks[] = {
        {0, std::string("DOS\1", 4)},
        {8, number4096 + number4096 + std::string("\0\2\0\0\4\0\0\0\2\0\0\0\1\0\0\0", 16)},
        {32, std::string("\xB0\2\0\0", 4)},
        {1024, "BD"},
        {0, "ER" + std::string(510, '\0') + "PM"},
        {171, "DIFC HEADER"},
        {512, "\xFD\xFF\xFF"},
        {0, "TD\0"s},
        {0, "T98FDDIMAGE"},
        {0, "VFD1."},
        {0, "\x0E\x0F\0"s},
        {0, "XFSB"},
        {1024, "\xE2\xE1\xF5\xE0"}};
    for (const auto& [at, mark] : disks) {
        // The mark replaces as many zeros as it is long, so the LZH archive begins at 4096 in each
        // disk. It must not be found, as it is only a file on that disk.
        std::string disk = std::string(zeros).replace(at, mark.size(), mark) + lzhArchive();
        disk.resize(2 * zeros.size());
        EXPECT_EQ(probe("game", disk).type, Type::Unknown) << at;
    }
    // Two that merely look like disks: FE instead of FD at 512, and "FAT" at 54 with nothing else
    // to support it. In these the archive has to be found.
    const std::string quiet = "RIFF" + std::string(508, '\0') + "\xFE\xFF\xFF\xFF";
    EXPECT_EQ(probe("sound.wav", quiet + lzhArchive()).type, Type::Lzh);
    EXPECT_EQ(probe("game", std::string(54, '#') + "FAT" + zeros + lzhArchive()).type, Type::Lzh);
    // Marks alone are no archive.
    EXPECT_EQ(
        probe("text", std::string(100, ' ') + "MSCF and 7z\xBC\xAF\x27\x1C and -lh5-" + std::string(100, ' ')).type,
        Type::Unknown);
}

TEST_F(Probe, EmptyArchives) {
    EXPECT_TRUE(probe("new.lzh", "").isEmpty);
    EXPECT_TRUE(probe("one.lzh", "\0"s).isEmpty);
    EXPECT_TRUE(probe("end.zip", "PK\5\6" + std::string(18, '\0')).isEmpty);
    // The sum need not match the header, as two.7z has other numbers and the same sum and still
    // counts as empty. All zeros, however, are what an unfinished archive has.
    const std::string sevenZip = "7z\xBC\xAF\x27\x1C\0\4"s, anySum = "\x8D\x9B\xD5\x0F";
    // Offset 0, length 2 and a sum of zero, 20 bytes in all. The archive is empty only if the two
    // bytes are really there; cut.7z lacks them.
    const std::string twoBytes = std::string(8, '\0') + "\2" + std::string(11, '\0');  // stand behind the header
    EXPECT_TRUE(probe("end.7z", sevenZip + anySum + std::string(20, '\0')).isEmpty);
    EXPECT_TRUE(probe("two.7z", sevenZip + anySum + twoBytes + "\1\0"s).isEmpty);
    EXPECT_FALSE(probe("cut.7z", sevenZip + anySum + twoBytes).isEmpty);
    EXPECT_FALSE(probe("killed.7z", sevenZip + std::string(24, '\0')).isEmpty) << "7-Zip had only begun";
    EXPECT_FALSE(probe("last.zip", "PK\5\6\1\0\0\0\0\0\2"s + std::string(11, '\0')).isEmpty)
        << "its entries are in the other volumes";
    EXPECT_TRUE(probe("end.tar", std::string(10240, '\0')).isEmpty);
    EXPECT_FALSE(probe("half.tar", std::string(10240, '\0') + tarHeader()).isEmpty) << "adding would begin anew";
    EXPECT_FALSE(probe("full.zip", zipArchive()).isEmpty);
    EXPECT_EQ(probe("new.txt", "").type, Type::Unknown);
}

TEST_F(Probe, ATarThatCannotBeReadIsNotEmpty) {
    constexpr unsigned beyondHead = 4097;
    // 512 + 9728 = 10240 bytes, so the file goes on well beyond the 4097 above. probe() also
    // expects that no error is reported here.
    const std::string tar = tarHeader() + std::string(9728, '\0');
    RunWithRefusedCall(
        SYS_pread64, EIO, [&] { EXPECT_FALSE(probe("a.tar", tar).isEmpty) << "adding would begin anew"; }, beyondHead);
}

TEST_F(Probe, OtherPlaces) {
    std::error_code trouble;
    EXPECT_EQ(probeArchive("ftp://host/folder", ProbeDepth::Full, trouble).type, Type::Ftp);
    EXPECT_EQ(probeArchive("", ProbeDepth::Full, trouble).type, Type::Unknown);
    EXPECT_EQ(probeArchive(folder, ProbeDepth::Full, trouble).type, Type::Unknown);
    // Opening a pipe for reading waits for a writer, and this one has none: a probe that simply
    // opened it would hang.
    const std::string pipe = folder + "/pipe.zip";
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    EXPECT_EQ(probeArchive(pipe, ProbeDepth::Full, trouble).type, Type::Unknown);
    EXPECT_FALSE(trouble);
    probeArchive(folder + "/missing.zip", ProbeDepth::Full, trouble);
    EXPECT_EQ(trouble, std::errc::no_such_file_or_directory);
}

TEST_F(Probe, PartsLeadToTheirArchive) {
    // These files are empty, so only names can lead from a part to its archive. Upper and lower
    // case do not matter: C.z01 belongs to C.ZIP.
    for (const char* name : {"a.zip", "a.z01", "a.z100", "b.7z.001", "b.7z.002", "alone.z01", "C.ZIP", "C.z01"})
        std::ofstream(folder + "/" + name);
    const std::pair<const char*, const char*> cases[] = {
        {"a.z01", "a.zip"}, {"b.7z.002", "b.7z.001"}, {"alone.z01", "alone.z01"}, {"b.7z.001", "b.7z.001"},
        {"a.zip", "a.zip"}, {"a.z100", "a.zip"},      {"none", "none"},           {"C.z01", "C.ZIP"}};
    for (const auto& [part, archive] : cases) EXPECT_EQ(archiveOfPart(folder + "/" + part), folder + "/" + archive);

    // Former backups may be numbered like the parts of the newest.
    const std::string backup = folder + "/a.z01";
    for (const std::string& whole : {backup, folder + "/a.z02"}) std::ofstream(whole, std::ios::binary) << zipArchive();
    EXPECT_EQ(archiveOfPart(backup), backup);
    // First a.zip is damaged while a.z01 is whole, then the other way round, as the last line of
    // this loop makes a.zip whole again. Either way one complete archive among them is enough to
    // keep the files apart.
    for (const std::string& damaged : {folder + "/a.zip", backup}) {
        std::ofstream(damaged) << "cut";
        for (const std::string& alone : {backup, folder + "/a.zip"}) {
            EXPECT_EQ(archiveOfPart(alone), alone);
            EXPECT_EQ(FilesOfSet({.path = alone, .type = Type::Zip}), std::vector{alone});
        }
        std::ofstream(folder + "/a.zip", std::ios::binary) << zipArchive();
    }
}

// As "split -d" makes them.
TEST_F(Probe, PiecesMayBeCountedFromZero) {
    const std::string begin = gzipped("one") + std::string(1000, '\1'), piece(512, '\2');
    const struct {
        const char* what;
        std::vector<std::string> row;  // what is in home.000 and so on
        const char* opened;            // the last digit of the file that each of them leads to
    } cases[] = {
        {"pieces", {begin.substr(0, 512), piece, piece, "end"}, "0000"},
        {"archives of their own", {zipArchive(), zipArchive()}, "01"},
        {"something else before the pieces", {std::string(512, 'a'), sevenZipArchive().substr(0, 32), "x"}, "011"},
        {"a short file before the pieces", {"note", piece, "end"}, "011"}};
    for (const auto& [what, row, expected] : cases) {
        std::string opened;
        const auto path = [&](size_t number) { return folder + "/home.00" + std::to_string(number); };
        // The longest row has four files. What it left would otherwise be taken for further pieces
        // of a shorter row.
        for (size_t at = 0; at < 4; ++at) std::filesystem::remove(path(at));
        for (size_t at = 0; at < row.size(); ++at) std::ofstream(path(at), std::ios::binary) << row[at];
        for (size_t at = 0; at < row.size(); ++at) opened += archiveOfPart(path(at)).back();
        EXPECT_EQ(opened, expected) << what;
    }
}

// "home.001" and "home.002" are pieces of one file, or former backups, each an archive of its own.
TEST_F(Probe, NumberedFilesTellWhetherTheyBelongTogether) {
    // The two ARJ headers differ in one byte: 2 marks the header of an archive, 0 that of a file
    // in it. Only the first can begin an archive; the second may well continue one.
    const std::string cpio = "070701" + std::string(104, '0') + "TRAILER!!!" + std::string(400, '\0'),
                      arj = "\x60\xEA\x2B\0\x22\x0B\1\x0B\x10\0\2"s + std::string(50, 'x'),
                      arjEntry = "\x60\xEA\x2B\0\x22\x0B\1\x0B\x10\0\0"s + std::string(50, 'x'),
                      tar = tarHeader() + std::string(1024, '\0'), text(300, 'a');
    const std::pair<const char*, std::string> kinds[] = {
        {"ZIP", zipArchive()},
        {"7z", sevenZipArchive()},
        {"cabinet", cabArchive()},
        {"tar", tar},
        {"LZH", lzhArchive()},
        {"cpio", cpio},
        {"ARJ", arj},
        {"RAR with secret names", "Rar!\x1A\7\1\0"s + text},
        {"WIM", "MSWIM\0\0\0"s + text},
        {"disc", std::string(16 * 2048, '\0') + "\1CD001"},
        {"ar", "!<arch>\n" + text},
        {"gzip", gzipped("one")},
        {"compress", compressed("one")},
        {"LZMA", "\x5D\0\0\x80\0"s + std::string(8, '\xFF')},
        {"lz4", "\x04\x22M\x18" + text},
        {"pzstd", "\x50\x2A\x4D\x18" + text},
    };
    using Row = std::vector<std::string>;  // what is in home.001 and so on; nothing: that one is missing
    // Which files the archive has that each of them belongs to: "12" are the first two, a point is a missing one.
    const auto sets = [&](const Row& row) {
        std::string told;
        const auto path = [&](size_t number) { return folder + "/home.00" + std::to_string(number + 1); };
        for (size_t at = 0; at < 3; ++at) {
            // A file of the former row must go even if this row has none at that place, as a gap
            // is part of what is tested.
            std::filesystem::remove(path(at));
            if (at < row.size() && !row[at].empty()) std::ofstream(path(at), std::ios::binary) << row[at];
        }
        for (size_t at = 0; at < row.size(); ++at) {
            told += at > 0 ? " " : "";
            if (row[at].empty()) told += ".";
            if (row[at].empty()) continue;
            const std::string opened = archiveOfPart(path(at));
            for (const std::string& file : FilesOfSet({.path = opened})) told += file.back();
            // The space between two answers keeps "1 2" from ending like "12", so only a set of
            // several files is expected to have more parts.
            EXPECT_EQ(hasMoreParts(opened), told.ends_with("12") || told.ends_with("123"));
        }
        return told;
    };
    for (const auto& [kind, whole] : kinds) {
        // Three quarters of the archive, at least 13 bytes and always an odd number: 100 bytes
        // become 75, and 200 become 151. Such a stump in front must not draw the whole archives
        // behind it into its set.
        const std::string broken = whole.substr(0, std::max<size_t>(whole.size() * 3 / 4, 13) | 1);
        const size_t third = whole.size() / 3;
        EXPECT_EQ(sets({whole, whole, whole}), "1 2 3") << kind;
        EXPECT_EQ(sets({"", whole, whole}), ". 2 3") << kind;
        EXPECT_EQ(sets({whole, "", whole}), "1 . 3") << kind;
        EXPECT_EQ(sets({tar, whole, tar}), "1 2 3") << kind << " between others";
        EXPECT_TRUE(kind == "disc"s || sets({broken, whole, whole}) == "1 2 3") << kind << " behind a broken one";
        // Cut in three, 100 bytes become 33, 33 and 34, and each piece has to lead to all of them.
        EXPECT_EQ(sets({whole.substr(0, third), whole.substr(third, third), whole.substr(2 * third)}), "123 123 123")
            << kind;
    }

    // Fills the piece up to 1024 bytes, a size at which a file may have been split. The entry must
    // not be longer than that, or the subtraction would wrap around.
    const auto cutBehind = [](std::string entry) { return entry.append(1024 - entry.size(), 'x'); };
    const struct {
        const char* what;
        Row row;
        const char* sets;
    } cases[] = {
        {"ZIP cut between two entries", {cutBehind("PK\3\4"), "PK\3\4" + zipArchive()}, "12 12"},
        {"tar cut between two entries", {cutBehind(tarHeader()), tarHeader()}, "12 12"},
        {"LZH cut between two entries", {cutBehind(lzhArchive()), lzhArchive()}, "12 12"},
        {"cpio cut between two entries", {cutBehind(cpio.substr(0, 110)), cpio}, "12 12"},
        {"ARJ cut between two entries", {arj, arjEntry}, "12 12"},
        {"tar cut in front of a compressed file", {cutBehind(tarHeader()), gzipped("2")}, "12 12"},
        {"RAR volumes", {"Rar!\x1A\7\1\0sum.\5\1\0\1\0"s, "Rar!\x1A\7\1\0sum.\6\1\0\3\1\0"s}, "12 12"},
        {"a letter behind a ZIP archive", {zipArchive(), "letter"}, "1 2"},
        {"a letter behind a compressed file", {gzipped("1"), text, gzipped("3")}, "1 2 3"},
        {"an archive behind a cut one", {cutBehind(gzipped("1")), "\1\2", gzipped("3")}, "12 12 3"},
    };
    for (const auto& [what, row, expected] : cases) EXPECT_EQ(sets(row), expected) << what;
}

TEST_F(Probe, ArchivesGoOnInTheirParts) {
    for (const char* name :
         {"a.z01", "b.7z.002", "c.part02.rar", "d.r00", "e2.rar", "f.z01", "f.z02", "g.a01", "h.a01"})
        std::ofstream(folder + "/" + name);
    // The ninth byte of an ARJ file holds its flags. 0x14 has the bit 0x04, which says that
    // another volume follows; 0x10 lacks it, so h.a01 does not belong to h.arj.
    std::ofstream(folder + "/g.arj") << "\x60\xEA      \x14";
    std::ofstream(folder + "/h.arj") << "\x60\xEA      \x10";  // of an older set
    const std::pair<const char*, bool> cases[] = {{"a.zip", true}, {"b.7z.001", true}, {"c.part01.rar", true},
                                                  {"d.rar", true}, {"e1.rar", false},  {"other.zip", false},
                                                  {"z01", false},  {"a.z01", false},   {"f.z01", true},
                                                  {"g.arj", true}, {"h.arj", false}};
    for (const auto& [archive, goesOn] : cases) EXPECT_EQ(hasMoreParts(folder + "/" + archive), goesOn) << archive;

    // "a.z01" is left of an older one: the new archive ends where it began.
    const auto endRecord = [](char volume) {
        return "PK\5\6" + std::string({volume, 0, volume, 0}) + std::string(14, 0);
    };
    for (const char volume : {0, 1}) {
        // This record comes behind the archive's own and is the last in the file. Volume 0 means a
        // single file, so a.z01 does not count although it is there.
        std::ofstream(folder + "/a.zip", std::ios::binary) << zipArchive() << endRecord(volume);
        EXPECT_EQ(hasMoreParts(folder + "/a.zip"), volume == 1);
    }
}

TEST_F(Probe, OfficeDocuments) {
    EXPECT_EQ(probe("report.xlsx", zipArchive()).container, ArcFile::Office);
    EXPECT_EQ(probe("report.zip", zipArchive()).container, ArcFile::Plain);
    // The same bytes serve for both names below, so only the extension can tell a document from an
    // installer.
    const std::string compound = "\xD0\xCF\x11\xE0\xA1\xB1\x1A\xE1" + std::string(600, '\0');
    for (const char* name : {"report.xlsx", "report.zip"})
        EXPECT_EQ(IsDocumentOrProgram(probe(name, zipArchive())), name == "report.xlsx"s) << name;
    for (const char* name : {"report.doc", "setup.msi"})
        EXPECT_EQ(IsDocumentOrProgram(probe(name, compound)), name == "report.doc"s) << name;
}

TEST_F(Probe, HostileHeaders) {
    std::string program = peProgram();
    // The number of sections becomes 65535, far more than the file has room for, and the next line
    // gives the real one a start and a length of 0xFFFFFFFF, whose sum does not fit in 32 bits.
    // The program must still be recognised.
    put(program, 0x80 + 6, "\xFF\xFF\xFF\xFF");
    put(program, 0x80 + 24 + 240 + 16, std::string(8, '\xFF'));
    EXPECT_EQ(probe("sections beyond the end", program).headerKind, Format::Pe);
    std::string elf = elfProgram(2);
    // Both tables now begin at the highest 64-bit offset, and the next line sets the size and
    // number of their entries to 65535.
    put(elf, 32, std::string(16, '\xFF'));
    put(elf, 54, std::string(8, '\xFF'));
    EXPECT_EQ(probe("tables beyond the end", elf).headerKind, Format::Elf);
    std::string zip = "xx" + zipArchive();
    // Ten bytes before the end are the directory's length and offset, four bytes each.
    put(zip, zip.size() - 10, std::string(8, '\xFF'));
    EXPECT_EQ(probe("directory beyond the end", zip).type, Type::Unknown);
    // The 17 bytes below are repeated nearly 12,000 times, so a candidate turns up every few bytes
    // and each has to be refused. The x keeps a mark from standing at the very beginning.
    std::string marks = "x";
    while (marks.size() < 200000) marks += "\x05\x05-lh5-MSCF7z\xBC\xAF\x27\x1C";
    EXPECT_EQ(probe("nothing but marks", marks).type, Type::Unknown);
}
