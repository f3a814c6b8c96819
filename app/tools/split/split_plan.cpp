/*
 * Works out sizes, names and obstacles of a split from the plan's fields; it reads the folder but
 * changes nothing in it. The names build on stem(), which depends on the source, the disk's rules
 * and the way of joining, so changing one of these renames the pieces. inTheWay combines those
 * names with what is really there.
 */
#include "app/tools/split/split_plan.h"

#include <algorithm>

#include "app/tools/split/joiners.h"
#include "common/archives/split_script.h"
#include "common/files/folders.h"
#include "common/text/coding.h"
#include "common/text/names.h"
#include "common/text/texts.h"

uint64_t SplitPlan::frontSize() const {
    return joining == ByScript ? 0 : program.size() + SplitJoinHeaderSize;
}

// The number must lie from 1 to count(), as the subtraction is unsigned. With 262149 bytes in
// pieces of 131072, the third gets 262149 - 262144 = 5.
uint64_t SplitPlan::sizeOf(uint64_t number) const {
    return std::min(pieceSize, total() - (number - 1) * pieceSize);
}

std::string SplitPlan::stem() const {
    // Without its extension such a file would have the name of one of its pieces or scripts.
    const std::string extension = FoldCase(source.extension().string());
    // A dot and three digits: a.002 keeps its extension and gives a.002.001, while a.zip gives
    // a.001.
    const bool isNumber = extension.size() == 4 && extension.find_first_not_of("0123456789", 1) == extension.npos;
    std::string name = isNumber || extension == ".sh" || extension == ".bat" ? source.filename() : source.stem();
    if (disk == DiskRules::Windows) name = SanitizeExtractPath(name, disk).value_or("_");
    // The program knows names only in the old code page.
    return joining == ByScript ? name : DecodeText(EncodeText(name, TextCoding::Old), TextCoding::Old);
}

std::string SplitPlan::pieceName(uint64_t number) const {
    if (number == 1 && joining == ProgramInFirstPiece) return starter();
    return FormatTextValues("%s.%03d", {stem(), number});
}

std::string SplitPlan::starter() const {
    if (joining == ByScript) return stem() + ".sh";
    return joining == ProgramAlone ? "__" + stem() + ".exe" : stem() + "_001.exe";
}

std::string SplitPlan::batchFile() const {
    const std::string name = source.filename();
    const auto isRefused = [](unsigned char c) {
        return c < ' ' || std::string_view("\"*:<>?\\|").find(c) != std::string::npos;
    };
    // The source's whole name is tested rather than the stem, because the batch file gives that
    // name to the joined file.
    const bool fitsWindows = IsValidUtf8(name) && std::ranges::none_of(name, isRefused);
    return joining == ByScript && fitsWindows ? stem() + ".BAT" : "";
}

std::vector<std::string> SplitPlan::inTheWay(uint64_t first) const {
    std::vector<std::string> names;
    const auto look = [&](const std::string& name) {
        const bool isThere = !name.empty() && IsThere(folder / name);
        if (isThere) names.push_back(name);
        return isThere;
    };
    // Up to count() a gap doesn't end the search; beyond it the first missing number does. With
    // two new pieces and an older a.001 to a.004, it lists four and stops at a.005.
    for (uint64_t number = first; number <= MostPieces; ++number) {
        if (!look(pieceName(number)) && number > count()) break;
    }
    if (joining == ByScript || (joining == ProgramAlone && first == 1)) look(starter());  // a program comes first
    if (joining == ProgramInFirstPiece && first == 1) look(stem() + ".001");
    // Its scripts would tell another name and number for the new pieces.
    const std::string older = folder / (stem() + ".001");
    // This reads the older first piece, so the list has to be made before that piece is removed.
    if (joining == ProgramAlone && !ReadSplitScript(older).file.empty()) look(stem() + ".sh");
    if (joining == ProgramAlone && PiecesOfBatchFile(older) > 0) look(stem() + ".BAT");
    look(batchFile());
    return names;
}
