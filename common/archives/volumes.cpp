/*
 * Finds out which files make up one archive: where a set begins, which volume follows, and whether
 * a numbered neighbour belongs to it. Names lead to candidates, and the first bytes of the files
 * often decide, because an earlier backup may be numbered like the parts of a newer one. Nothing
 * is kept between calls, so an answer holds for the disk as it was then. Where a file does not
 * prove to be part of a set, its own path usually comes back.
 */
#include "common/archives/volumes.h"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <string_view>
#include <vector>

#include "common/archives/cabinet_header.h"
#include "common/archives/numbered_files.h"
#include "common/archives/rar_volume.h"
#include "common/files/folders.h"
#include "common/text/names.h"

namespace fs = std::filesystem;
using namespace std::string_view_literals;

namespace {

size_t beginOfNumber(const std::string& path, size_t end) {
    while (end > 0 && path[end - 1] >= '0' && path[end - 1] <= '9') --end;
    return end;
}

// False when nothing but nines stood there, which are zeros now.
bool countUp(std::string& path, size_t begin, size_t end) {
    while (end > begin) {
        // "09" becomes "10", while "99" becomes "00" and false, so that the caller can put a digit
        // in front or change the letter.
        if (path[--end] != '9') return ++path[end], true;
        path[end] = '0';
    }
    return false;
}

constexpr std::string_view wimMark("MSWIM\0\0\0", 8);

bool isNumber(std::string_view text) {
    return !text.empty() && text.find_first_not_of("0123456789") == text.npos;
}

// "002" of "a.7z.002"; empty when the name does not end like that.
std::string_view pieceNumber(std::string_view path) {
    if (path.size() < 4 || path[path.size() - 4] != '.') return {};
    const std::string_view number = path.substr(path.size() - 3);
    return isNumber(number) ? number : std::string_view();
}

// ".z01", and ".z100" behind ".z99".
bool isZipVolume(std::string_view extension) {
    return extension.size() >= 4 && (extension[1] == 'z' || extension[1] == 'Z') && isNumber(extension.substr(2));
}

std::string threeDigits(size_t number) {
    // 1000 + 7 is "1007", which leaves "007". From 1000 on nothing is cut off.
    return number < 1000 ? std::to_string(1000 + number).substr(1) : std::to_string(number);
}

bool isPartNumber(const std::string& volume, size_t begin, size_t end) {
    return begin < end && begin >= 5 && FoldCase(volume.substr(begin - 5, 5)) == ".part";
}

std::string beginningOf(const std::string& path) {
    std::error_code ignored;
    if (!fs::is_regular_file(path, ignored)) return {};  // opening a named pipe would wait for its writer
    // A shorter file leaves zeros at the end, so there are always 64 bytes to look at by position
    // once a mark has been found.
    std::string bytes(64, '\0');
    std::ifstream(path, std::ios::binary).read(bytes.data(), static_cast<std::streamsize>(bytes.size()));
    return bytes;
}

RarVolume rarVolume(const std::string& path) {
    return ReadRarVolume(Bytes(beginningOf(path)));
}

// Cabinets have to agree on both sides: the one names a next, the other a previous, the set is the
// same and the number one higher. All else is judged as RAR, where the next has to be a later
// volume, not just a file with the right name.
bool goesOnIn(const std::string& volume, const std::string& next) {
    const auto cabinet = CabinetHeaderOf({.path = volume, .type = ArchiveTypeCode::Cab}),
               following = CabinetHeaderOf({.path = next, .type = ArchiveTypeCode::Cab});
    if (cabinet)
        return !cabinet->next.empty() && following && !following->previous.empty() && following->set == cabinet->set &&
               following->number == cabinet->number + 1;
    return rarVolume(volume).isVolume && rarVolume(next).isLater;
}

// By the number of its last volume, which stands in the end record.
bool isWholeZip(const std::string& archive) {
    constexpr std::streamoff largestEnd = 22 + 0xFFFF, locator = 20;
    std::ifstream file(archive, std::ios::binary | std::ios::ate);
    const std::streamoff size = file ? static_cast<std::streamoff>(file.tellg()) : 0;
    // The record has 22 bytes and a comment of up to 65535, with the ZIP64 locator's 20 in front,
    // so the tail holds them wherever the record begins. A file that cannot be opened gives an
    // empty tail and false.
    std::string end(static_cast<size_t>(std::min(size, largestEnd + locator)), '\0');
    file.seekg(size - static_cast<std::streamoff>(end.size()));
    file.read(end.data(), static_cast<std::streamsize>(end.size()));
    const size_t record = end.rfind("PK\5\6");
    if (record == end.npos || end.size() - record < 22) return false;
    // Volumes count from 0 here, so 0 means that there is only one. FF FF leaves the answer to the
    // ZIP64 locator, whose number of volumes has to be 1.
    if (end.compare(record + 4, 2, "\xFF\xFF") != 0) return end.compare(record + 4, 2, "\0\0", 2) == 0;
    const size_t large = record - std::min<size_t>(record, locator);
    return end.compare(large, 4, "PK\6\7") == 0 && end.compare(large + 16, 4, "\1\0\0\0", 4) == 0;
}

// The first one that is there and says that others follow. A damaged one would keep these closed, and one that is whole
// belongs to another set. In a self-extractor a program stands in front.
std::string beginningOfArjSet(const std::string& volume) {
    const auto isFollowed = [](const std::string& path) {
        const std::string bytes = beginningOf(path);
        return IsFollowedArj(path).value_or(bytes.starts_with("MZ") || bytes.starts_with("\177ELF"));
    };
    std::string path = FirstArjVolume(volume);
    while (path != volume && !path.empty() && !isFollowed(path)) path = FollowingArjVolume(path);
    return path.empty() ? volume : path;
}

// a2.swm belongs to a.swm. All parts of a set have one identifier.
std::string beginningOfWimSet(const std::string& volume, std::string_view bytes) {
    constexpr size_t identifierAt = 24, partNumberAt = 40;
    const fs::path path = volume;
    const std::string stem = fs::path(path).replace_extension();
    const unsigned part = static_cast<uint8_t>(bytes[partNumberAt]) | static_cast<uint8_t>(bytes[partNumberAt + 1])
                                                                          << 8;
    const std::string number = std::to_string(part);
    // The number in the header must also end the name: part 2 in "a2.swm" leads to "a.swm", and
    // after another renaming the volume stands alone.
    if (part < 2 || !stem.ends_with(number)) return volume;
    const std::string first = stem.substr(0, stem.size() - number.size()) + path.extension().string();
    const size_t length = partNumberAt - identifierAt;
    const std::string other = beginningOf(first);
    const bool isSameSet = other.starts_with(wimMark) &&
                           bytes.substr(identifierAt, length) == std::string_view(other).substr(identifierAt, length);
    return isSameSet ? first : volume;
}

// What the first volume of a RAR set may be called, without its extension: with as many digits as this one, or fewer.
std::vector<std::string> firstRarNames(const std::string& volume) {
    const std::string stem = fs::path(volume).replace_extension();
    const size_t number = beginOfNumber(stem, stem.size());
    if (!isPartNumber(stem, number, stem.size())) return {stem};
    std::vector<std::string> names;
    // From "a.part012" come "a.part001", "a.part01" and "a.part1", in this order.
    for (size_t digits = stem.size() - number; digits > 0; --digits)
        names.push_back(stem.substr(0, number) + std::string(digits - 1, '0') + "1");
    return names;
}

}  // namespace

std::string FirstArjVolume(const std::string& volume) {
    const std::string kind = fs::path(volume).extension();
    if (kind.size() != 4 || !isNumber(kind.substr(2))) return volume;
    const std::string stem = volume.substr(0, volume.size() - kind.size());
    // The letter tells the first volume and its case: ".a05" belongs to ".arj", ".E05" to ".EXE".
    constexpr std::pair<char, const char*> firstOf[] = {{'a', ".arj"}, {'A', ".ARJ"}, {'e', ".exe"}, {'E', ".EXE"}};
    for (const auto& [letter, first] : firstOf) {
        if (kind[1] == letter) return stem + first;
    }
    for (const std::string first : {".000", ".001", ".arj", ".ARJ", ".a01", ".A01"}) {
        // Behind ".a99" comes ".100", so numbers from 100 on may belong to a set that began with
        // letters, while ".002" can only lead to ".000" or ".001".
        const bool mayLeadHere = first[1] == '0' ? first < kind : kind[1] != '0';  // letters count up to 99
        if (mayLeadHere && IsFollowedArj(stem + first).value_or(false)) return stem + first;
    }
    // All but the last one of a set say that others follow. A backup of its own is whole.
    return kind > ".001" && IsFollowedArj(volume).value_or(false) ? stem + ".001" : volume;
}

std::string FollowingArjVolume(std::string volume) {
    const std::string kind = fs::path(volume).extension();
    // The first volume has no number yet: ".arj" is followed by ".a01", ".exe" and a name without
    // an extension by ".e01".
    if (kind.size() != 4 || !isNumber(kind.substr(2)))
        return fs::path(volume).replace_extension().string() + '.' + (kind.size() > 1 ? kind[1] : 'e') + "01";
    const size_t number = beginOfNumber(volume, volume.size());
    if (countUp(volume, number, volume.size())) return volume;
    // Counting has made "a00" of "a99", and these three characters become "100". Behind ".999"
    // there is nothing.
    return isNumber(kind.substr(1)) ? std::string() : volume.replace(number - 1, 3, "100");
}

std::optional<bool> IsFollowedArj(const std::string& volume) {
    constexpr size_t flagsAt = 8;
    constexpr char isFollowed = 4;
    const std::string bytes = beginningOf(volume);
    // A file of another kind, or none at all, gives neither yes nor no, and the caller chooses
    // what that means.
    if (!bytes.starts_with("\x60\xEA")) return std::nullopt;
    return (bytes[flagsAt] & isFollowed) != 0;
}

std::string CabVolumePath(const std::string& archive, size_t number) {
    char ending[32];
    snprintf(ending, sizeof ending, "%03zu.CAB", number);
    return fs::path(archive).replace_extension().string() + ending;
}

std::string FirstVolume(const std::string& archive, CompressFormat format) {
    if (format == CompressFormat::CabVolumes) return CabVolumePath(archive, 1);
    const fs::path path = archive;
    const std::string stem = fs::path(path).replace_extension();
    for (const char* number : {"1", "01", "001", "0001"}) {  // the more volumes, the longer
        const std::string part = stem + ".part" + number + path.extension().string();
        if (!IsThere(path) && IsThere(part)) return part;
    }
    return archive;
}

VolumePlaces FindVolumePlaces(const std::string& archive, CompressFormat format) {
    VolumePlaces places;
    const std::string first = FirstVolume(archive, format);
    std::string file = first;
    if (IsThere(first)) {
        do {
            places.set.push_back(file);
            // The chain ends where the headers do, even if a file with the next name exists. After
            // a set of three, an older fourth part lands in `others` below.
            file = FollowingVolume(file);
        } while (IsThere(file) && goesOnIn(places.set.back(), file));
    }
    // "a" and a number for a cabinet, "a.part" and a number for RAR
    const fs::path path = archive;
    const bool isCab = format == CompressFormat::CabVolumes;
    const std::string stem = path.stem().string() + (isCab ? "" : ".part");
    std::error_code ignored;
    for (fs::directory_iterator at(path.parent_path(), ignored), end; !ignored && at != end; at.increment(ignored)) {
        const fs::path name = at->path().filename();
        const std::string extension = name.extension(), beginning = name.stem();
        const bool isNamedSo = beginning.starts_with(stem) &&
                               isNumber(std::string_view(beginning).substr(stem.size())) &&
                               EqualNoCase(extension, isCab ? ".cab" : ".rar");
        // Made from the archive's own folder, so that it is spelled like the paths in the set and
        // the comparison finds it.
        const std::string other = path.parent_path() / name;
        if (isNamedSo && std::ranges::count(places.set, other) == 0) places.others.push_back(other);
    }
    return places;
}

std::string InCaseOnDisk(const std::string& volume) {
    std::string other = volume;
    for (size_t at = other.rfind('.') + 1; at < other.size(); ++at) {
        // This turns ".r01" into ".R01" and leaves digits alone. The other spelling is given only
        // when it alone exists.
        if (isalpha(static_cast<unsigned char>(other[at]))) other[at] = static_cast<char>(other[at] ^ ('a' ^ 'A'));
    }
    return !IsThere(volume) && IsThere(other) ? other : volume;
}

std::string FollowingVolume(std::string volume) {
    const size_t point = volume.rfind('.');
    if (point == volume.npos || volume.find('/', point) != volume.npos) return {};
    std::string kind = FoldCase(volume.substr(point + 1));
    if (kind == "exe" || kind == "sfx") volume.replace(point + 1, 3, kind = "rar");  // only the first can be a program
    const size_t number = beginOfNumber(volume, point);
    if ((kind == "cab" && number < point) || isPartNumber(volume, number, point)) {
        // "a.part9" has become "a.part0" and gets a 1 in front: "a.part10". "a.part09" counts to
        // "a.part10" by itself.
        if (!countUp(volume, number, point)) volume.insert(number, "1");
        return InCaseOnDisk(volume);
    }
    // Only the two letters behind the first are replaced, so "a.RAR" leads to "a.R00" in its own
    // case.
    if (kind == "rar") return InCaseOnDisk(volume.replace(point + 2, 2, "00"));
    const bool isOldPart = kind.size() == 3 && kind[0] >= 'r' && beginOfNumber(volume, volume.size()) == point + 2;
    if (!isOldPart) return {};
    // ".r99" has become ".r00", and the next letter makes it ".s00".
    if (!countUp(volume, point + 2, volume.size())) ++volume[point + 1];
    return InCaseOnDisk(volume);
}

std::string BeginningOfSet(const std::string& volume) {
    const std::string bytes = beginningOf(volume);
    if (bytes.starts_with("\x60\xEA")) return beginningOfArjSet(volume);
    if (bytes.starts_with(wimMark)) return beginningOfWimSet(volume, bytes);
    if (!ReadRarVolume(Bytes(bytes)).isLater) return volume;
    // Longer numbers come first, and the first name that exists is taken without a look into it.
    // The volume itself comes back when there is none, which MissingRarBeginning() relies on.
    for (const std::string& first : firstRarNames(volume)) {
        for (const char* extension : {".rar", ".RAR", ".exe", ".EXE", ".sfx", ".run"}) {
            if (IsThere(first + extension)) return first + extension;
        }
    }
    return volume;
}

std::string MissingRarBeginning(const std::string& volume) {
    if (!rarVolume(volume).isLater || BeginningOfSet(volume) != volume) return {};
    const std::string first = firstRarNames(volume).front() + ".rar";
    return EqualNoCase(first, volume) ? "" : first;  // before version 3 the first one does not say that it is that
}

std::string archiveOfPart(const std::string& path) {
    const fs::path file = path;
    const std::string extension = file.extension();
    std::string archive = path.substr(0, path.size() - extension.size());
    const bool isOfZip = isZipVolume(extension);
    if (const std::string_view number = pieceNumber(path); !number.empty()) {
        const std::string first = FirstPieceOf(path);
        // Piece ".000" is a beginning itself. Another leads to the first piece only when
        // IsCutBetween() agrees.
        archive = number != "000" && IsCutBetween(first, path) ? first : path;
    } else if (isOfZip) {
        archive = InCaseOnDisk(archive + (extension[1] == 'z' ? ".zip" : ".ZIP"));
    } else {
        return path;
    }
    std::error_code ignored;
    if (!fs::is_regular_file(archive, ignored)) return path;
    // Former backups may be numbered like the parts of the newest, and one of them may be damaged.
    const bool isBackup = isOfZip && (isWholeZip(archive) || IsZipOfItsOwn(path));
    return isBackup ? path : archive;
}

// A neighbour with the right name is not enough. A ZIP must be incomplete and its neighbour no
// archive of its own, a RAR must not be whole, and "a2.swm" must lead back to "a.swm".
bool hasMoreParts(const std::string& archive) {
    const std::string stem = fs::path(archive).replace_extension();
    const std::string kind = FoldCase(archive.substr(stem.size()));
    if (kind == ".000" || kind == ".001") return IsCutBetween(archive, stem + (kind == ".000" ? ".001" : ".002"));
    if (kind == ".zip" || kind == ".z01") {
        const std::string other = InCaseOnDisk(stem + (kind == ".zip" ? ".z01" : ".z02"));
        const bool isWhole = kind == ".zip" ? isWholeZip(archive) : IsZipOfItsOwn(archive);
        return IsThere(other) && !isWhole && !IsZipOfItsOwn(other);
    }
    if (kind == ".arj") return IsFollowedArj(archive).value_or(false) && IsThere(FollowingArjVolume(archive));
    if (kind == ".swm") return BeginningOfSet(stem + "2" + archive.substr(stem.size())) == archive;
    return kind == ".rar" && IsThere(FollowingVolume(archive)) && !IsWholeRar(archive);
}

bool IsWholeRar(const std::string& archive) {
    return rarVolume(archive).isWhole;
}

// A key from the name alone, without a look at the disk, by which volumes of one set can be
// matched whatever their case. "a.part2.rar" gives "a.part", "a2.swm" "a.swm", "a.003" "a.001" and
// "a.s00" "a.rar"; a name of none of these kinds gives nothing.
std::string SetNameOf(const std::string& volume) {
    constexpr size_t digitsOfCabinet = 3;
    const std::string name = FoldCase(volume), extension = fs::path(name).extension();
    const std::string stem = name.substr(0, name.size() - extension.size());
    const size_t number = beginOfNumber(stem, stem.size());
    const bool isPart = isPartNumber(stem, number, stem.size());
    if (isPart && (extension == ".rar" || extension == ".exe" || extension == ".sfx")) return stem.substr(0, number);
    if (extension == ".swm" || (extension == ".cab" && stem.size() - number >= digitsOfCabinet))
        return stem.substr(0, number) + extension;
    if (extension == ".rar" || extension == ".zip" || extension == ".arj") return name;
    if (!pieceNumber(name).empty()) return stem + ".001";
    // This has to come before the letters from r on, or ".z01" would count as a volume of RAR.
    if (isZipVolume(extension)) return stem + ".zip";
    if (extension.size() != 4 || !isNumber(std::string_view(extension).substr(2))) return {};
    const char kind = extension[1];
    return kind == 'a' ? stem + ".arj" : kind >= 'r' ? stem + ".rar" : std::string();
}

std::string SplitPiecePath(const std::string& first, size_t number) {
    // The path has to end with three digits, which are replaced: "a.001" and 12 give "a.012".
    return first.substr(0, first.size() - 3) + threeDigits(number);
}

bool IsNamedBySplit(const std::string& path) {
    return path.ends_with(".aa") || path.ends_with(".00");
}

bool isSplitPiece(const std::string& path) {
    if (IsNamedBySplit(path)) {
        std::string next = path;
        ++next.back();
        std::error_code trouble;  // none of the later pieces is larger or begins alike, as a former backup may
        const uintmax_t size = fs::file_size(next, trouble);
        const std::string mark = beginningOf(path).substr(0, 4);
        const bool isMarked =
            mark.find_first_not_of('\0') != mark.npos;  // disc images begin with zeros, as any piece may
        // A second piece begins in the middle of the contents, so the same four bytes at both
        // beginnings speak for two whole files. Names in letters are not suspected of this.
        const bool isBackup = path.ends_with('0') && isMarked && beginningOf(next).starts_with(mark);
        return !trouble && size <= fs::file_size(path, trouble) && !isBackup;
    }
    const std::string_view digits = pieceNumber(path);
    if (digits.empty()) return false;
    const size_t number = std::stoul(std::string(digits));
    // For ".000" the number before wraps round, but that name is never asked for, as `number > 1`
    // stands first.
    const std::string before = SplitPiecePath(path, number - 1), next = SplitPiecePath(path, number + 1);
    // The last piece has no next one, so the cut in front of it has to show it.
    return IsCutBetween(path, next) || (number > 1 && IsThere(before) && IsCutBetween(before, path));
}

bool IsCutIntoPieces(const std::string& path) {
    const std::string_view digits = pieceNumber(path);
    // Here the mere existence of the next number is enough, without the questions that
    // isSplitPiece() asks.
    const bool hasNext = !digits.empty() && IsThere(SplitPiecePath(path, std::stoul(std::string(digits)) + 1));
    return hasNext || isSplitPiece(path);
}
