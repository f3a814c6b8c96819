/*
 * Lets the user choose an icon from a program, library or .ico file and turns it into a block of
 * bytes padded for a self-extractor's icon slot. pick counts the icons, asks AskIcon unless the
 * choice is settled, and copies what slotBytes builds into the caller's buffer. The length stays
 * in pickedSize, so GetIconSize belongs after a successful ShowIconListDialog; a failed one leaves
 * the earlier length there. The other functions read icon sizes and images from programs without a
 * dialog.
 */
#include <algorithm>
#include <exception>

#include "addons/iconpicker/icon_list_dialog.h"
#include "common/archives/bytes.h"
#include "common/base/guarded.h"
#include "common/look/message_box.h"
#include "common/modules/icon_picker.h"
#include "common/text/names.h"

namespace {

constexpr int32_t nothing = -1;
int32_t pickedSize = 0;

// The last image that fits, filled up: the stub's length must not change.
std::string slotBytes(const IconGroup& group, uint32_t slotSize) {
    constexpr int side = 32;
    const bool is16Colours = slotSize == IconSlot16Colours;
    const size_t room = (is16Colours ? IconSlot16Colours : IconSlot256Colours) - IconDirectorySize;
    // Goes from the back, so of two fitting images the later one wins. A 16-colour slot takes
    // depths up to 4, any other slot size depths up to 8; a 32-bit or PNG image fits neither.
    for (auto last = group.rbegin(); last != group.rend(); ++last) {
        IconImage image = *last;
        if (image.isPng || image.width != side || image.height != side || image.depth == 0) continue;
        if (image.depth > (is16Colours ? 4 : 8) || image.bytes.size() > room) continue;
        image.bytes.resize(room);
        return ByteWriter().text(image.bytes).u16(0).u16(1).u16(1).text(IconDirectoryEntry(image)).u32(1).bytes;
    }
    return {};
}

// How many icons the file has; 0 for one that is not read.
size_t countIcons(QWidget* owner, const std::filesystem::path& file) {
    const std::string extension = FoldCase(file.extension().string());
    // An .ico file counts as one icon, however many images it holds.
    if (extension == ".ico") return ReadIcoFile(file) ? 1 : 0;
    if (extension != ".exe" && extension != ".dll") return 0;
    const std::optional<size_t> count = CountIconGroups(file);
    if (!count) AppMessageBox(Str::NoIconsFrom16BitModules, Box::Warning, owner);
    return count.value_or(0);
}

int32_t pick(QWidget* owner, const std::filesystem::path& file, char* buffer, int32_t choice, size_t selected,
             uint32_t slotSize) {
    const size_t count = countIcons(owner, file);
    const bool isIconFile = EqualNoCase(file.extension().string(), ".ico");
    const IconAt iconAt = [&](size_t index) {
        return isIconFile ? ReadIcoFile(file) : ReadIconGroupByIndex(file, index);
    };
    // A program with one icon leaves nothing to choose. A lone .ico still goes through the dialog,
    // which shows its picture.
    if (choice == nothing && count == 1 && !isIconFile) choice = 0;
    // A given choice is good for one round. With choice 3 and an unusable icon, Retry sets
    // selected to 3 and the loop clears choice, so the list opens at row 3.
    for (; count > 0; choice = nothing) {
        const std::optional<size_t> index = choice == nothing ? AskIcon(owner, count, selected, iconAt) : choice;
        const std::optional<IconGroup> group = index ? iconAt(*index) : std::nullopt;
        if (!group) break;
        if (const std::string bytes = slotBytes(*group, slotSize); !bytes.empty()) {
            pickedSize = static_cast<int32_t>(bytes.copy(buffer, bytes.size()));
            return static_cast<int32_t>(*index);
        }
        if (AppMessageBox(Str::IconNotUsableForSelfExtractor, Box::RetryCancel | Box::Warning, owner,
                          {.caption = "Replace Icon"}) != Button::Retry)
            break;
        selected = *index;
    }
    return nothing;
}

}  // namespace

// The buffer must have room for the whole padded block. A selected of -1 becomes a huge size_t,
// for which the list starts at row 0.
int32_t ShowIconListDialog(QWidget* owner, const char* path, char* buffer, int32_t choice, int32_t selected,
                           uint32_t slotSize) {
    return guarded(nothing, [&] { return pick(owner, path, buffer, choice, static_cast<size_t>(selected), slotSize); });
}

uint16_t ReplaceIconGetVersion() {
    return IconPickerVersion;
}

int32_t GetIconSize() {
    return pickedSize;
}

uint32_t GetSFXIconSize(const char* stub) {
    return guarded(0u, [&] {
        const std::optional<IconGroup> group = ReadIconGroupByIndex(stub, 0);
        // An unreadable stub gives 0; otherwise the directory counts along with the bytes of each
        // image in the first icon.
        size_t size = group ? IconDirectorySize : 0;
        for (const IconImage& image : group.value_or(IconGroup())) size += image.bytes.size();
        return static_cast<uint32_t>(size);
    });
}

bool GetIconImage(const char* program, int32_t index, int32_t size, int32_t mostBits, IconImage* image) {
    return guarded(false, [&] {
        IconGroup group = ReadIconGroupByIndex(program, static_cast<size_t>(index)).value_or(IconGroup());
        std::erase_if(group, [&](const IconImage& one) {
            return one.width != size || one.height != size || one.depth > mostBits;
        });
        // BestIconImage's result is dereferenced, so the group must not be empty here. Without a
        // match *image stays as it was.
        if (!group.empty()) *image = *BestIconImage(group, size);
        return !group.empty();
    });
}
