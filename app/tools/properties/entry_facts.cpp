/*
 * Condenses archive entries into the display texts and flags of one EntryFacts, which the property
 * page shows without going back to the entry map. DescribeEntries sums sizes, counts and
 * attributes over the selection; type, method, system and time details are filled in only when a
 * single entry is selected. DescribeTop fills the same struct from the list's totals. The archive
 * type has to be in the facts before describeOne runs, because the CRC width and the version texts
 * depend on it.
 */
#include "app/tools/properties/entry_facts.h"

#include <algorithm>
#include <iterator>

#include "app/views/columns.h"
#include "app/views/entry_texts.h"
#include "app/widgets/file_types.h"
#include "common/files/folders.h"
#include "common/look/text.h"
#include "common/text/sizes.h"

namespace {

// Compared with madeBy, which for LZH is the header level: an entry of level 0 or 1 makes the
// selection uneditable.
constexpr uint8_t firstEditableLzhLevel = 2;
constexpr size_t mostNames = 500;  // nobody reads more in one line
constexpr uint16_t changeableAttributes = AttributeReadOnly | AttributeHidden | AttributeSystem | AttributeArchive;

// The number is an index into the table, so 2 gives "UNIX". Numbers past its 26 names give "--",
// and systemOfArchive relies on that for UINT8_MAX.
QString systemName(uint8_t number) {
    static constexpr const char* names[] = {
        "MS-DOS",    "PRIMOS",    "UNIX",   "AMIGA",        "MAC-OS", "OS/2",   "APPLE GS", "ATARI ST", "NEXT",
        "VAX VMS",   "others",    "OS9",    "OS/68K",       "OS/386", "HUMAN",  "CP/M",     "FLEX",     "Runser",
        "WindowsNT", "Windows95", "TOPS20", "Windows NTFS", "QDOS",   "VFAT95", "MVS",      "BEBOX"};
    return number < std::size(names) ? names[number] : "--";
}

// "1,025 KB (1,048,577 バイト)", or only the bytes for who wants sizes so.
QString sizeText(uint64_t bytes) {
    const std::string shown = FormatSizeText(bytes, SizeForm::Column), unit = GetText(Str::BytesUnit);
    // A text with a "B" in it already carries its unit, so the exact byte count follows in
    // brackets. Without one it is a bare number and gets the unit appended.
    const bool hasUnit = shown.find('B') != std::string::npos;
    return ToQString(hasUnit ? shown + " (" + FormatThousands(bytes) + " " + unit + ")" : shown + " " + unit);
}

// 20 becomes "2.0" and 63 becomes "6.3". Zero gives an empty text, for which the page adds no row.
QString zipVersion(uint8_t tenths) {
    return tenths ? QString("%1.%2").arg(tenths / 10).arg(tenths % 10) : QString();
}

// The archive's own system is that of its first entry.
uint8_t systemOfArchive(const ArcEntryMap& entries) {
    for (uint32_t entry = 0; entry < entries.size(); ++entry) {
        // Made-up folders are skipped because they come from the paths of files and not from a
        // stored entry.
        if (entries[entry].archiveIndex != MadeUpEntry) return entries[entry].osType;
    }
    // No stored entry at all: this lies past the end of systemName's table and shows as "--".
    return UINT8_MAX;
}

void tellSizes(EntryFacts& facts, uint64_t size, uint64_t packed) {
    // 250 packed bytes of 1000 give 25.0. An original size of 0 is caught here so that nothing is
    // divided by zero.
    const double percent = size ? 100.0 * static_cast<double>(packed) / static_cast<double>(size) : 0;
    facts.originalSize = sizeText(size);
    facts.packedSize = packed ? sizeText(packed) : "--";
    // A packed size of 0 counts as unknown, so both texts are "--". One that IsSizeOfBlock accepts
    // is still shown as a size but gets no ratio.
    const bool hasRatio = packed && !IsSizeOfBlock(static_cast<int64_t>(packed), static_cast<int64_t>(size));
    facts.ratio = hasRatio ? QString::number(percent, 'f', 1) + "%" : "--";
}

void addTotals(EntryFacts& facts, const ArcEntryMap& entries, const std::vector<uint32_t>& selected) {
    uint64_t size = 0, packed = 0;
    // ofAll starts full and is narrowed by AND, ofSome starts empty and is widened by OR. With one
    // entry read-only and archive and another only archive, ofAll ends as archive and ofSome as
    // both: archive is common, read-only is mixed.
    uint16_t ofAll = changeableAttributes, ofSome = 0;
    for (const uint32_t entry : selected) {
        if (entries.isFolder(entry)) {
            const ListTotals below = entries.totals(entry);
            size += below.size;
            packed += below.packedSize;
            facts.files += below.files;
            // The one more is the selected folder itself, which its totals do not count.
            facts.folders += below.folders + 1;
            facts.hasFolder = true;
        } else {
            // A negative size counts as 0; cast to unsigned it would become a huge number and
            // spoil the sum.
            size += static_cast<uint64_t>(std::max<int64_t>(entries[entry].size, 0));
            packed += static_cast<uint64_t>(std::max<int64_t>(entries[entry].packedSize, 0));
            // A single file keeps both counts at 0, and by that the page knows to leave out the
            // row about contents.
            if (selected.size() > 1) ++facts.files;
        }
        // A made-up folder adds to the sizes and counts above but has no stored attributes, which
        // would otherwise clear bits in ofAll.
        if (entries[entry].archiveIndex == MadeUpEntry) continue;
        ofAll &= entries[entry].attributes;
        ofSome |= entries[entry].attributes & changeableAttributes;
    }
    // With nothing but made-up folders ofAll is still full; the AND with the empty ofSome turns
    // that into no attributes.
    facts.attributes = ofAll & ofSome;
    facts.mixedAttributes = ofSome & ~ofAll;
    tellSizes(facts, size, packed);
}

// Needs facts.archiveType. For a made-up folder it stops after icon and type, so the other texts
// stay empty and the times stay NoTime.
void describeOne(EntryFacts& facts, const ArcEntryMap& entries, uint32_t number) {
    const ArcEntry& entry = entries[number];
    facts.isVirtual = entry.archiveIndex == MadeUpEntry;
    facts.isLink = IsLink(entry);
    facts.icon = IsFolder(entry) ? ColourIcon("folder") : FileTypeIcon(entries.name(number), true);
    facts.type = facts.isVirtual ? Tr(Str::VirtualFolder) : ColumnText(entries, number, Column::Type);
    if (facts.isVirtual) return;
    if (facts.isLink) facts.icon = LinkIcon(FileTypeIcon(entries.linkTarget(number), true));
    // A known target is shown even if the entry does not count as a link; a link without a known
    // target gets question marks.
    if (entry.linkAt || facts.isLink)
        facts.type += " > " + (entry.linkAt ? OneLine(ToQString(entries.linkTarget(number))) : "????");

    facts.method = IsFolder(entry) ? "Stored" : ToQString(entries.method(number));
    // LZH stores a CRC of 16 bits, the others one of 32: 0x1A2B is shown as "1A2B" there and as
    // "00001A2B" here. A CRC of 0 leaves the text empty, and the page then has no row for it.
    const int crcDigits = facts.archiveType == ArchiveTypeCode::Lzh ? 4 : 8;
    if (entry.crc) facts.crc = QString::asprintf("%0*X", crcDigits, entry.crc);
    facts.hostSystem = systemName(entry.osType);
    facts.archiveSystem = systemName(systemOfArchive(entries));
    facts.modified = entry.writeTime;
    facts.created = entry.createTime;
    facts.timeKind = entry.timeKind;
    if (facts.archiveType == ArchiveTypeCode::Lzh) facts.madeBy = QString("Lv.%1").arg(entry.madeBy);
    if (facts.archiveType == ArchiveTypeCode::Zip) {
        facts.madeBy = zipVersion(entry.madeBy);
        facts.neededBy = zipVersion(entry.neededBy);
    }
}

// One stored entry is enough, so made-up folders in the selection do not prevent editing. For LZH,
// however, a single stored entry with an old header blocks the whole selection.
bool isEditable(const ArcFile& archive, const ArcEntryMap& entries, const std::vector<uint32_t>& selected) {
    using Type = ArchiveTypeCode;
    if (archive.type != Type::Lzh && archive.type != Type::Zip && archive.type != Type::Cab &&
        archive.type != Type::CabSfx)
        return false;
    const auto isStored = [&](uint32_t entry) { return entries[entry].archiveIndex != MadeUpEntry; };
    const auto hasOldHeader = [&](uint32_t entry) {
        return isStored(entry) && entries[entry].madeBy < firstEditableLzhLevel;
    };
    if (std::ranges::none_of(selected, isStored)) return false;
    if (archive.type == Type::Lzh && std::ranges::any_of(selected, hasOldHeader)) return false;
    return archive.access == Access::Changeable;
}

}  // namespace

EntryFacts DescribeEntries(const ArcFile& archive, const ArcEntryMap& entries, const std::vector<uint32_t>& selected) {
    EntryFacts facts;
    facts.archiveType = archive.type;
    facts.selected = selected.size();
    // Of 501 selected entries the first 500 are named and ", ..." stands for the last. OneLine
    // keeps a name from breaking the joined line.
    for (size_t i = 0; i < std::min(selected.size(), mostNames); ++i)
        facts.name += (i ? ", " : "") + OneLine(ToQString(entries.name(selected[i])));
    if (selected.size() > mostNames) facts.name += ", ...";

    addTotals(facts, entries, selected);
    if (selected.size() == 1) {
        describeOne(facts, entries, selected.front());
    } else {
        facts.icon = ColourIcon("document-multiple");
        facts.type = Tr(Str::SeveralKinds);
    }
    facts.isEditable = isEditable(archive, entries, selected);
    // One entry with the older encryption locks the time of day for the whole selection. Methods
    // whose text starts with "AES" do not count, so their entries stay free.
    facts.isTimeLocked =
        archive.type == ArchiveTypeCode::Zip && std::ranges::any_of(selected, [&](uint32_t entry) {
            return entries[entry].encryption == EncryptState::Encrypted && !entries.method(entry).starts_with("AES");
        });
    return facts;
}

EntryFacts DescribeTop(const TabData& tab) {
    const ListTotals totals = tab.entries->totals(ArcEntryMap::None);
    EntryFacts facts;
    facts.archiveType = tab.type;
    // One selected but virtual makes isSingle() false, so the page leaves out times and systems.
    // As isEditable stays false too, the attributes are also missing.
    facts.selected = 1;
    facts.isVirtual = true;  // it has no entry of its own
    facts.name = OneLine(ToQString(tab.title));
    facts.icon = ArchiveIcon(tab.title);
    facts.type = FileTypeText(tab.title);
    facts.files = totals.files;
    facts.folders = totals.folders;
    tellSizes(facts, totals.size, totals.packedSize);
    return facts;
}
