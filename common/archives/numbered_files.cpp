#include "common/archives/numbered_files.h"

#include <fcntl.h>

#include <algorithm>
#include <filesystem>
#include <set>
#include <string_view>

#include "common/archives/carried_archives.h"
#include "common/archives/rar_volume.h"
#include "common/archives/split_script.h"
#include "common/archives/volumes.h"
#include "common/base/descriptor.h"
#include "common/files/folders.h"

namespace fs = std::filesystem;
using namespace std::string_view_literals;

namespace {

bool isWholeZip(const ProbedFile& file) {
    const std::optional<ZipPlace> zip = findZipFromEnd(file);
    return zip && zip->begin == 0 && zip->endsFile;
}

bool isWholeSevenZip(const ProbedFile& file) {
    return endOfSevenZip(file, 0) == file.size();
}

bool isWholeCabinet(const ProbedFile& file) {
    constexpr size_t sizeAt = 8;
    return file.head().u32(sizeAt) <= file.size();  // a signature may follow
}

template <size_t Count>
bool endsWithZeros(const ProbedFile& file) {
    return file.size() >= Count && file.read(file.size() - Count, Count) == std::string(Count, '\0');
}

// The last entry has only this name. Zeros fill up the archive.
bool endsLikeCpio(const ProbedFile& file) {
    constexpr uint64_t longestFilling = 64 * 1024;
    std::string end = file.read(file.size() - std::min(file.size(), longestFilling), longestFilling);
    end.resize(end.find_last_not_of('\0') + 1);
    return end.ends_with("TRAILER!!!");
}

bool isTar(const ProbedFile& file) {
    return isTarHeader(file.head());
}

bool isDisc(const ProbedFile& file) {
    return discImage(file).has_value();
}

// Its own volumes may be numbered like this, too.
bool isNoRarVolume(const ProbedFile& file) {
    return !ReadRarVolume(file.head()).isVolume;
}

bool isLzhMethod(const ProbedFile& file) {
    return file.head().has(6, "-");  // "-lh5-"
}

// All headers have one mark.
bool isFirstArjHeader(const ProbedFile& file) {
    return file.head().has(10, "\2");
}

// What else begins like an archive of that kind, so that a piece may do so, too.
enum class Also : uint8_t {
    Nothing,  // but by chance
    Files,    // one of that kind that lies unpacked in an archive of another kind
    Entries,  // each entry of the archive
};

using Test = bool (*)(const ProbedFile&);

struct Kind {
    size_t markAt;
    std::string_view mark;
    Also also;
    Test begins = nullptr;   // what must be true besides the mark
    Test isWhole = nullptr;  // the headers say that all of the archive is in this file
    Test hasEnd = nullptr;   // the end mark, which the last piece has, too, and other data may look like
    bool isPacked = false;   // from its beginning to its end, so that no piece is text
};

constexpr Kind packed(std::string_view mark) {
    return {0, mark, Also::Files, nullptr, nullptr, nullptr, true};
}

constexpr Kind kinds[] = {
    {0, "PK\3\4", Also::Entries, nullptr, isWholeZip},
    {0, "7z\xBC\xAF\x27\x1C", Also::Files, nullptr, isWholeSevenZip},
    {0, "MSCF", Also::Files, nullptr, isWholeCabinet},
    {0, "Rar!\x1A\7", Also::Nothing, isNoRarVolume},
    {0, "\x60\xEA", Also::Nothing, isFirstArjHeader},  // ARJ
    {2, "-lh", Also::Entries, isLzhMethod, nullptr, endsWithZeros<1>},
    {0, "07070", Also::Entries, nullptr, nullptr, endsLikeCpio},
    {0, "\xC7\x71", Also::Entries, nullptr, nullptr, endsLikeCpio},
    {0, "\x71\xC7", Also::Entries, nullptr, nullptr, endsLikeCpio},
    {0, "MSWIM\0\0\0"sv, Also::Nothing},
    {0, "xar!", Also::Nothing},
    {0, "hsqs", Also::Nothing},
    {0, "!<a", Also::Files},  // ar
    {0, "DGC", Also::Files},
    packed("\x1F\x8B\x08"),  // gzip
    packed("\x1F\x9D\x90"),  // compress
    packed("BZh"),
    packed("\xFD\x37z"),      // xz
    packed("\x28\xB5\x2F"),   // zstd
    packed("\x50\x2A\x4D"),   // pzstd
    packed("\x5D\0\0"sv),     // lzma
    packed("\x04\x22M\x18"),  // lz4
    packed("LZIP"),
    packed("\x89LZO"),
    {0, "", Also::Entries, isTar, nullptr, endsWithZeros<1024>},
    {0, "", Also::Nothing, isDisc},
};

const Kind* kindOf(const ProbedFile& file) {
    const auto kind = std::ranges::find_if(kinds, [&](const Kind& one) {
        return file.head().part(one.markAt, one.mark.size()) == one.mark && (!one.begins || one.begins(file));
    });
    return kind == std::end(kinds) ? nullptr : kind;
}

bool holds(Test test, const ProbedFile& file) {
    return test && test(file);
}

// Programs cut a file into pieces of one size, which is a round number, and the last one is what remains.
bool mayBePieces(const ProbedFile& before, const ProbedFile& next) {
    const bool isRound = before.size() % 512 == 0 || before.size() % 1000 == 0;
    return isRound && next.size() <= before.size();
}

class OpenedFile {
public:
    explicit OpenedFile(const std::string& path)
        : m_opened(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK)), m_file(m_opened.get()) {}
    explicit operator bool() const { return static_cast<bool>(m_opened); }
    const ProbedFile& operator*() const { return m_file; }

private:
    Descriptor m_opened;
    ProbedFile m_file;
};

bool isText(const ProbedFile& file) {
    constexpr size_t enough = 200;  // packed bytes look like text for a while
    const std::string_view bytes = file.head().text();
    return bytes.size() >= enough && std::ranges::none_of(bytes, [](char byte) {
               return byte == '\x7F' || (byte >= 0 && byte < ' ' && "\t\n\f\r"sv.find(byte) == std::string_view::npos);
           });
}

// Whether this file of the row that begins with `row` is no piece. Those in front of it may be deleted already.
bool isAnother(const std::string& row, size_t number) {
    const OpenedFile file(SplitPiecePath(row, number)), first(row);
    if (!file) return false;
    const Kind *kind = kindOf(*file), *firstKind = first ? kindOf(*first) : nullptr;
    if (!kind) return firstKind && firstKind->isPacked && isText(*file);
    if (kind->also == Also::Nothing || holds(kind->isWhole, *file)) return true;
    if (kind->also == Also::Files && (!first || firstKind == kind)) return true;

    const OpenedFile before(SplitPiecePath(row, number - 1));
    if (!before) return holds(kind->hasEnd, *file);
    const Kind* former = kindOf(*before);
    return holds(kind->hasEnd, *before) || (former && holds(former->hasEnd, *before)) || !mayBePieces(*before, *file);
}

// "a.017" like "a.001".
bool isNumberedLike(std::string_view first, std::string_view name) {
    const size_t digitsAt = first.size() - 3;
    return name.size() == first.size() && name.substr(0, digitsAt) == first.substr(0, digitsAt) &&
           name.find_first_not_of("0123456789", digitsAt) == name.npos;
}

// Of all files that are numbered like this one.
std::set<size_t> numbersLike(const fs::path& first) {
    std::set<size_t> numbers;
    std::error_code ignored;
    const fs::path folder = first.parent_path();
    for (fs::directory_iterator at(folder.empty() ? "." : folder, ignored), end; at != end; at.increment(ignored)) {
        const std::string name = at->path().filename();
        if (isNumberedLike(first.filename().native(), name)) numbers.insert(std::stoul(name.substr(name.size() - 3)));
    }
    return numbers;
}

}  // namespace

bool IsCutBetween(const std::string& piece, const std::string& next) {
    const size_t number = std::stoul(next.substr(next.size() - 3));
    if (!IsThere(next) || isAnother(SplitPiecePath(next, 1), number)) return false;
    const OpenedFile file(piece);
    const Kind* kind = file ? kindOf(*file) : nullptr;
    return !kind || !holds(kind->isWhole, *file);
}

bool IsZipOfItsOwn(const std::string& path) {
    const OpenedFile file(path);
    return file && isWholeZip(*file);
}

std::string FirstPieceOf(const std::string& piece) {
    const std::string zero = SplitPiecePath(piece, 0), one = SplitPiecePath(piece, 1);
    const OpenedFile first(zero), second(one);
    return first && second && mayBePieces(*first, *second) && IsCutBetween(zero, one) ? zero : one;
}

std::vector<std::string> PiecesOfFile(const std::string& piece) {
    const std::string first = SplitPiecePath(piece, 1);
    std::vector<std::string> pieces;
    for (std::string next = first; IsThere(next); next = SplitPiecePath(first, pieces.size() + 1)) {
        if (!pieces.empty() && isAnother(first, pieces.size() + 1)) break;
        pieces.push_back(next);
    }
    return pieces;
}

// A row may have hundreds of files on a slow disk: they are opened only where a number is missing, and first the later
// ones, which often have no size of pieces.
std::string MissingPieceOfFile(const std::string& first) {
    if (!first.ends_with(".001")) return {};
    const std::set<size_t> numbers = numbersLike(first);
    size_t missing = 1;
    while (numbers.contains(missing)) ++missing;
    if (const size_t told = ReadSplitScript(first).pieces) return missing <= told ? SplitPiecePath(first, missing) : "";
    if (missing <= PiecesOfBatchFile(first)) return SplitPiecePath(first, missing);
    const OpenedFile begin(first);
    const auto isPiece = [&](size_t number) {
        const OpenedFile later(SplitPiecePath(first, number));
        const bool hasSize = later && ((*later).size() == (*begin).size() || mayBePieces(*begin, *later));
        return hasSize && !isAnother(first, number);
    };
    if (!begin || std::none_of(numbers.upper_bound(missing), numbers.end(), isPiece)) return {};
    const bool isRow = PiecesOfFile(first).size() + 1 == missing;  // no archive of its own is among them
    return isRow ? SplitPiecePath(first, missing) : "";
}
