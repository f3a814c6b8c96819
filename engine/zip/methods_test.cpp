/*
 * Tests unpacking of the ZIP methods by building packed data by hand, bit by bit, or by letting 7z
 * and our own encoder make it. The small encoders at the top return packed bytes, and some also
 * build the text that these stand for. writeEntry puts such bytes into an archive with the size
 * and CRC of the text, and the tests then run commands on it and compare the files. Several
 * archives are also given to 7z, unzip or bsdtar, which checks the handmade data independently of
 * our decoders.
 */
#include <openssl/evp.h>

#include <algorithm>
#include <map>
#include <random>
#include <set>

#include "engine/codecs/deflate64.h"
#include "engine/codecs/zip_strong.h"
#include "engine/frontend/archive_test.h"
#include "engine/zip/ppmd.h"
#include "engine/zip/reader.h"
#include "engine/zip/zip_maker.h"

namespace {

// Bits as ZIP's methods have them, the lowest of each byte first.
struct Bits {
    // Appends a zero byte whenever the last one is full, then sets bits from the lowest up. put(5,
    // 3) on an empty object gives the byte 0x05.
    Bits& put(unsigned value, unsigned count) {
        for (unsigned bit = 0; bit < count; ++bit, ++used) {
            if (used % 8 == 0) bytes += '\0';
            bytes.back() = static_cast<char>(bytes.back() | (value >> bit & 1) << used % 8);
        }
        return *this;
    }
    // code(6, 3) writes 1, 1, 0, so an empty object then holds the byte 0x03. Bits of the value
    // above `count` are ignored, which putSymbol relies on.
    Bits& code(unsigned value, unsigned count) {  // prefix codes begin with their highest bit
        while (count--) put(value >> count, 1);
        return *this;
    }
    std::string bytes;
    size_t used = 0;
};

std::string words(size_t size) {
    // The fixed seed gives the same text in each run. At most 3,000 different words make it
    // compressible, and it may end a little beyond `size`.
    std::mt19937 random(1);
    std::string text;
    while (text.size() < size) text += std::to_string(random() % 3000 * 7919) + ' ';
    return text;
}

// Goes byte by byte, so a copy may overlap what it writes: distance 1 and length 3 turn "a" into
// "aaaa". Places before the beginning count as zero bytes.
void appendCopy(std::string& text, size_t distance, size_t length) {
    while (length--) text += distance > text.size() ? '\0' : text[text.size() - distance];
}

// Clears the table whenever it is full.
std::string shrunk(const std::string& text) {
    // An escape is followed by 1 to widen the codes or 2 to clear. Strings get the codes from 257
    // to 8191, which makes 7,935 of them.
    constexpr unsigned escape = 256, widen = 1, clear = 2, codes = 8192;
    Bits bits;
    std::map<std::pair<unsigned, char>, unsigned> table;
    // Ordered, because the decoder hands out the lowest free code first and the encoder must
    // choose the same one.
    std::set<unsigned> free;
    for (unsigned code = escape + 1; code < codes; ++code) free.insert(code);
    // The text needs at least one byte; substr(1) below throws for an empty one.
    unsigned width = 9, current = static_cast<uint8_t>(text[0]);
    const auto emit = [&] {
        // The notice is still written in the old width: code 512 does not fit in 9 bits, so escape
        // and widen go out in 9 and the code itself in 10.
        for (; current >> width; ++width) bits.put(escape, width).put(widen, width);
        bits.put(current, width);
    };
    for (const char byte : text.substr(1)) {
        if (const auto known = table.find({current, byte}); known != table.end()) {
            current = known->second;
            continue;
        }
        // The code goes out before a clear, so it is read while the table still has its string.
        emit();
        if (free.empty()) {
            bits.put(escape, width).put(clear, width);
            // A clear drops the strings that no longer string builds on. Codes below 256 are not
            // in the table and thus stay.
            std::set<unsigned> parents;
            for (const auto& [string, code] : table) parents.insert(string.first);
            // The condition does two things: it puts the code among the free ones and, as that
            // succeeds for a code in use, has the row erased.
            std::erase_if(table,
                          [&](auto& row) { return !parents.contains(row.second) && free.insert(row.second).second; });
        }
        table[{current, byte}] = free.extract(free.begin()).value();
        current = static_cast<uint8_t>(byte);
    }
    // The last string is still pending when the text ends.
    emit();
    return bits.bytes;
}

// A complete code for 2^width values: the first has one bit less than that, the last two have one more.
void putTree(Bits& bits, unsigned width) {
    // Each byte describes a group: the upper half is the number of values less one, the lower half
    // their code length less one. Width 6 gives one value of 5 bits, 61 of 6 and two of 7, and
    // 1/32 + 61/64 + 2/128 is exactly 1.
    std::vector<unsigned> groups = {width - 2};
    // Half a byte can count up to 16 values, so the 61 become groups of 16, 16, 16 and 13.
    for (unsigned left = (1u << width) - 3; left; left -= std::min(left, 16u))
        groups.push_back((std::min(left, 16u) - 1) << 4 | (width - 1));
    groups.push_back(1 << 4 | width);
    bits.put(static_cast<unsigned>(groups.size()) - 1, 8);
    for (const unsigned group : groups) bits.put(group, 8);
}

void putSymbol(Bits& bits, unsigned value, unsigned width) {
    // Codes go downwards as values rise. For width 6, value 0 is 11111, value 1 is 111101, value
    // 61 is 000001, and 62 and 63 share the remaining 000000 with one more bit each.
    const unsigned values = 1u << width;
    if (value == 0)
        bits.code(~0u, width - 1);
    else if (value < values - 2)
        bits.code(~(value + 1), width);
    else
        bits.code(~(value + values), width + 1);
}

// Random bytes and copies; `text` becomes what they stand for.
std::string imploded(bool largeWindow, bool codedLiterals, std::string& text) {
    // `text` must come in empty, because the copies count their distances in what is already
    // there.
    std::mt19937 random(2);
    Bits bits;
    if (codedLiterals) putTree(bits, 8);
    putTree(bits, 6);
    putTree(bits, 6);
    const unsigned lowBits = largeWindow ? 7 : 6;
    while (text.size() < 600'000) {
        // Distances fill the whole window, 8,192 bytes for the large one and 4,096 for the small
        // one. Early copies may therefore reach before the beginning, where appendCopy takes
        // zeros.
        const unsigned byte = random() % 256, distance = random() % (64 << lowBits), length = random() % 64;
        bits.put(1, 1);
        codedLiterals ? putSymbol(bits, byte, 8) : void(bits.put(byte, 8));
        text += static_cast<char>(byte);
        // The low bits of the distance go out as they are, the upper six through the tree.
        bits.put(0, 1).put(distance, lowBits);
        putSymbol(bits, distance >> lowBits, 6);
        putSymbol(bits, length, 6);
        // Length 63 announces one more byte to add. With a byte of 200 the copy is 63 + 200 + 2 =
        // 265 long, or 266 with coded literals, whose shortest copy is one longer.
        if (length == 63) bits.put(byte, 8);
        appendCopy(text, distance + 1, length + (length == 63 ? byte : 0) + 2 + codedLiterals);
    }
    return bits.bytes;
}

std::string encryptedInCbc(const std::string& key, const std::string& vector, const std::string& text) {
    const auto bytes = [](const std::string& each) { return reinterpret_cast<const unsigned char*>(each.data()); };
    // Padding adds between 1 and 16 bytes: a text of 16 becomes 32. The result is cut to the true
    // length at the end.
    std::string result(text.size() + 16, 0);
    auto* const out = reinterpret_cast<unsigned char*>(result.data());
    int length = 0, last = 0;
    EVP_CIPHER_CTX* context = EVP_CIPHER_CTX_new();
    // The key's length picks the cipher: 16 bytes give "aes-128-cbc".
    EVP_EncryptInit(context, EVP_get_cipherbyname(("aes-" + std::to_string(key.size() * 8) + "-cbc").c_str()),
                    bytes(key), bytes(vector));
    EVP_EncryptUpdate(context, out, &length, bytes(text), static_cast<int>(text.size()));
    EVP_EncryptFinal(context, out + length, &last);
    EVP_CIPHER_CTX_free(context);
    return result.substr(0, static_cast<size_t>(length + last));
}

// An entry's data with its decryption header.
std::string stronglyEncrypted(uint16_t algorithm, uint16_t bits, const std::string& packed) {
    const std::string vector = "0123456789abcdef", random(32, 'r');
    // Twelve bytes and their CRC make 16, by which a reader can tell a wrong password.
    const std::string proof = ByteWriter().text("twelve bytes").u32(Crc32(0, "twelve bytes")).bytes;
    // The 32 random bytes are encrypted with the password's key; padding makes them 48, the number
    // written below.
    const std::string hidden = encryptedInCbc(ZipStrong::deriveKey("pass").substr(0, bits / 8), vector, random);
    ByteWriter out;
    out.u16(16)
        .text(vector)
        .u32(16 + 48 + 16)
        .u16(3)
        .u16(algorithm)
        .u16(bits)
        .u16(1)
        .u16(48)
        .text(hidden)
        .u32(0)
        .u16(16);
    // Proof and data form one chain under a second key, made from the vector and the random bytes,
    // so they must be encrypted together.
    return out.text(encryptedInCbc(ZipStrong::deriveKey(vector + random).substr(0, bits / 8), vector, proof + packed))
        .bytes;
}

class ZipMethods : public ArchiveTest {
protected:
    ZipMethods() : ArchiveTest(ArchiveTypeCode::Zip, "a.zip") {}

    void writeEntry(uint16_t method, uint16_t flags, const std::string& packed, const std::string& text,
                    const std::string& extra = {}) const {
        // The packed bytes go in as they are while size and CRC come from the text, so wrong
        // output fails the check.
        write(makeZip({{.name = "a",
                        .contents = packed,
                        .method = method,
                        .flags = flags,
                        .extra = extra,
                        .size = static_cast<uint32_t>(text.size()),
                        .crc = Crc32(0, text),
                        .isPacked = true}})
                  .all());
    }
    // The whole data gives the text, and half of it an error.
    void expectDecoded(uint16_t method, uint16_t flags, const std::string& packed, const std::string& text) {
        writeEntry(method, flags, packed.substr(0, packed.size() / 2), text);
        EXPECT_EQ(run('t'), ArcCrcErrors);
        writeEntry(method, flags, packed, text);
        EXPECT_EQ(run('x'), ArcDone) << failures();
        EXPECT_TRUE(read(out / "a") == text);
    }
    void makeWithSevenZip(const std::string& switches) const {
        // "7z a" would add to an archive that is still there.
        std::filesystem::remove(archive);
        ASSERT_EQ(
            std::system(("cd '" + source.string() + "' && 7z a -tzip " + switches + " ../a.zip . >/dev/null").c_str()),
            0);
    }
};

}  // namespace

TEST_F(ZipMethods, ShrinkReusesCodesAfterAClear) {
    // The words are long enough to use up the 7,935 codes. In the run of one byte a code is used
    // right after it was made, before the decoder has seen its last byte.
    const std::string text = words(400'000) + std::string(3000, 'a');
    expectDecoded(ZipMethodShrink, 0, shrunk(text), text);
    expectSound("7z t");
    expectSound("unzip -t");
}

TEST_F(ZipMethods, ImplodeWithEachWindowAndNumberOfTrees) {
    // Bit 1 means the large window and bit 2 coded literals, so these are all four combinations.
    for (const uint16_t flags : {0, 2, 4, 6}) {
        std::string text;
        const std::string packed = imploded(flags & 2, flags & 4, text);
        expectDecoded(ZipMethodImplode, flags, packed, text);
        expectSound("7z t");
    }
}

TEST_F(ZipMethods, ReduceWithEachFactor) {
    constexpr unsigned escape = 0x90;
    for (const unsigned factor : {1, 2, 3, 4}) {
        Bits bits;
        // The follower lists come first, from byte 255 down to 0, each as a count of 6 bits and
        // the followers.
        for (int byte = 255; byte >= 0; --byte) {  // "a" is usually followed by "x", "b" or "y", and "b" by "c"
            const std::string followers = byte == 'a' ? "xby" : byte == 'b' ? "c" : "";
            bits.put(static_cast<unsigned>(followers.size()), 6);
            for (const char follower : followers) bits.put(static_cast<unsigned>(follower), 8);
        }
        // A byte after one without followers takes 8 plain bits. After "a" a 0 bit says that a
        // follower comes, and 2 bits choose among three; the single follower of "b" still takes 1
        // bit.
        bits.put('a', 8).put(0, 1).put(1, 2).put(0, 1).put(0, 1);  // a, then its second follower, then that one's first
        // Here a 1 bit announces a plain byte although "a" has followers. An escape followed by 0
        // stands for the byte 0x90 itself.
        bits.put('a', 8).put(1, 1).put('z', 8).put(escape, 8).put(0, 8);
        std::string text = "abcaz\x90";
        // The lower 8 - factor bits hold the length, the upper ones the high part of the distance.
        // For factor 1 the longest is 127, and with the next byte the copy has 127 + 255 + 3 =
        // 385.
        const unsigned longest = 255 >> factor;
        for (int i = 0; i < 2000; ++i) {  // the longest copy, from 6 bytes back and from 258
            bits.put(escape, 8).put(longest, 8).put(255, 8).put(5, 8);
            // For factor 1 this is 129: length 1 + 3 and a high part of 1, so the distance is 256
            // + 1 + 1 = 258. None of the bytes in this loop is "a" or "b", so each takes 8 plain
            // bits.
            bits.put(escape, 8).put(longest + 2, 8).put(1, 8);
            appendCopy(text, 6, longest + 255 + 3);
            appendCopy(text, 258, 4);
        }
        expectDecoded(static_cast<uint16_t>(ZipMethodReduce1 + factor - 1), 0, bits.bytes, text);
    }
}

TEST_F(ZipMethods, Deflate64ReachesItsLimits) {
    const std::string start = words(70'000).substr(0, 65535);
    Bits bits;
    // Three header bits and five of padding, then the length and its complement.
    bits.put(0, 8).put(65535, 16).put(0, 16);  // a stored block
    for (const char byte : start) bits.put(static_cast<uint8_t>(byte), 8);
    bits.put(1, 1).put(1, 2).code(0x30 + 'x', 8);  // the last block, with the fixed codes
    // Now 65,536 bytes long, so the greatest distance reaches exactly the first one.
    std::string text = start + 'x';
    for (int i = 0; i < 80; ++i) {
        // Code 285 has 16 more bits here, 3 + 65535 = 65538, and distance code 31 has 14, 49153 +
        // 16383 = 65536.
        bits.code(0xC5, 8).put(65535, 16).code(31, 5).put(16383, 14);
        appendCopy(text, 65536, 65538);
    }
    bits.code(0, 7);
    expectDecoded(ZipMethodDeflate64, 0, bits.bytes, text);
    expectSound("unzip -t");
}

TEST(Deflate64, RefusesDamagedDataAndAlsoReadsPlainDeflate) {
    const auto decoded = [](const std::string& packed, DeflateKind kind) {
        MemorySource source(packed);
        const auto decoder = MakeDeflate64Decoder(source, kind);
        // The room is far smaller than the text, so the decoder has to stop and go on in the
        // middle of its work.
        std::string all, room(5000, 0);
        while (const ptrdiff_t got = decoder->read(room.data(), room.size())) {
            if (got < 0) return std::string("damaged");
            all.append(room, 0, static_cast<size_t>(got));
        }
        return all;
    };
    const std::string text = words(300'000) + std::string(5000, 'a');
    EXPECT_TRUE(decoded(deflated(text), DeflateKind::Plain) == text);
    // Begins a last block with the fixed codes and one literal, so the third damaged copy below,
    // with distance 2, has a single byte behind it.
    const auto fixed = [] { return Bits().put(1, 1).put(1, 2).code(0x30, 8); };
    const std::pair<const char*, Bits> damaged[] = {
        {"a stored block's lengths differ", Bits().put(1, 8).put(0, 16).put(0, 16)},
        {"block type 3", Bits().put(7, 8)},
        {"length code 286", fixed().code(0xC6, 8).put(0, 32)},
        {"a copy from before the beginning", fixed().code(1, 7).code(1, 5).code(0, 7)},
    };
    for (const auto& [what, bits] : damaged) EXPECT_EQ(decoded(bits.bytes, DeflateKind::Deflate64), "damaged") << what;
}

TEST_F(ZipMethods, ReadsWhatSevenZipWrites) {
    const std::string text = words(300'000), large = words(5000) + std::string(ZipReader::Small, 'x');
    put("words", text);
    put("large", large);
    command.password = "pass";
    for (const char* switches :
         {"-mm=Deflate64", "-mm=PPMd -mx=1", "-mm=PPMd -mx=1 -mem=AES256 -ppass", "-mm=Deflate64 -ppass"}) {
        makeWithSevenZip(switches);
        EXPECT_EQ(run('x'), ArcDone) << switches << failures();
        EXPECT_TRUE(read(out / "words") == text && read(out / "large") == large) << switches;
    }
}

TEST_F(ZipMethods, WritesPpmdWithTheModelOfEachLevel) {
    const std::string text = words(100'000), large = words(5000) + std::string(9'000'000, 'x');
    put("words", text);
    put("large", large);
    const std::pair<const char*, uint16_t> levels[] = {{"-mx=1", 0x0091}, {"-mx=5", 0x0317}, {"-mx=9", 0x0FFF}};
    for (const auto& [level, word] : levels) {
        std::filesystem::remove(archive);
        ASSERT_EQ(run('a', {{"words"}, {"large"}, {"run.sh"}}, {"-mm=PPMd", level, "-mtc=off"}), ArcDone) << failures();
        // "words" is the first entry and has five letters. The place is right as long as no extra
        // field stands between the name and the data.
        EXPECT_EQ(ByteReader(read(archive).substr(ZipLocalSize + 5, 2)).u16(), word) << level;
    }
    expectSound("bsdtar -xOf");
    command.password = "pass";
    ASSERT_EQ(run('E'), ArcDone);
    expectSound("7z t -ppass");
    EXPECT_EQ(run('x'), ArcDone) << failures();
    EXPECT_TRUE(read(out / "words") == text && read(out / "large") == large);

    // The words are stored with the low byte first: the second is 0x2091, which differs from the
    // one of level 1 above just in its top four bits.
    for (const char* word :
         {"\x90\x01", "\x91\x20", "\x91\x30"}) {  // order 1, and ways to restore the model that are none
        writeEntry(ZipMethodPpmd, 0, word + std::string(20, 'x'), "text");
        EXPECT_EQ(run('t'), ArcCrcErrors);
    }
}

TEST_F(ZipMethods, OpensStrongEncryptionWithItsPassword) {
    const struct {
        uint16_t algorithm, bits, method;
        std::string text;
    } cases[] = {{0x660E, 128, 0, "short"},
                 {0x660F, 192, 0, std::string(ZipReader::Small + 16, 'x')},
                 {0x6610, 256, ZipMethodDeflate, words(50'000) + std::string(ZipReader::Small, 'x')}};
    for (const auto& [algorithm, bits, method, text] : cases) {
        SCOPED_TRACE(bits);
        // The extra field's length of 8 covers the four numbers after it.
        const std::string extra = ByteWriter().u16(0x17).u16(8).u16(2).u16(algorithm).u16(bits).u16(1).bytes;
        const std::string data = stronglyEncrypted(algorithm, bits, method ? deflated(text) : text);
        writeEntry(method, ZipFlagEncrypted | ZipFlagStrong, data, text, extra);
        expectSound("7z t -ppass");
        command.password = "wrong";
        EXPECT_EQ(run('t'), ArcPasswordWrong);
        command.password = "pass";
        EXPECT_EQ(run('x'), ArcDone) << failures();
        EXPECT_TRUE(read(out / "a") == text);
        // Decrypts the archive in place; unzip then reads it without a password, and the field
        // about the encryption must be gone.
        EXPECT_EQ(run('D'), ArcDone) << failures();
        expectSound("unzip -t");
        EXPECT_EQ(read(archive).find(extra), std::string::npos);
    }
    // The algorithm's number stands for 256 bits but the header says 192. That must be reported as
    // unsupported, not as a wrong password.
    writeEntry(0, ZipFlagEncrypted | ZipFlagStrong, stronglyEncrypted(0x6610, 192, "text"), "text");
    EXPECT_EQ(run('t'), ArcSomeFailed);
    EXPECT_NE(failures().find("未対応"), std::string::npos) << failures();
}

TEST_F(ZipMethods, OpensPpmdUnderStrongEncryption) {
    const std::string text = words(1000);
    TextSink packed;
    const auto encoder = MakePpmdEncoder(packed, 1, text.size());
    ASSERT_TRUE(encoder->write(text) && encoder->finish());
    const std::string extra = ByteWriter().u16(0x17).u16(8).u16(2).u16(ZipStrongAes256).u16(256).u16(1).bytes;
    writeEntry(ZipMethodPpmd, ZipFlagEncrypted | ZipFlagStrong, stronglyEncrypted(ZipStrongAes256, 256, packed.text),
               text, extra);
    expectSound("7z t -ppass");
    command.password = "pass";
    EXPECT_EQ(run('x'), ArcDone) << failures();
    EXPECT_TRUE(read(out / "a") == text);
}

TEST_F(ZipMethods, AStopIsHeardWhileTheDataGivesNothing) {
    using namespace std::string_literals;
    // An empty block with fixed codes takes 10 bits, 3 of header and 7 of end code, so four of
    // them fill five bytes. The closing "\x03\0" is the same with the bit for the last block.
    std::string packed;
    while (packed.size() <= ZipReader::Small) packed += "\x02\x08\x20\x80\0"s;  // four empty blocks
    writeEntry(ZipMethodDeflate, 0, packed + "\x03\0"s, "");
    // The host asks to stop at its first call. As no byte is ever unpacked, a check tied to output
    // would miss it.
    host.position = [](void*, uint64_t) { return -1; };
    EXPECT_EQ(run('t'), ArcCancelled);
}
