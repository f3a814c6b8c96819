/*
 * Builds the texts about entries and archives for the status bar and the tool tips. SelectionText
 * and EntryTip add up sizes through sumOf and ask hasSize whether there is a size worth showing;
 * ArchiveTip and ArchiveTotalsText work from totals. The setting read by showsKilobytes decides
 * whether the unit of bytes is written out. OneLine and PlainTip then make text fit for display,
 * whatever characters it holds.
 */
#include "app/views/entry_texts.h"

#include <QStringList>
#include <algorithm>
#include <filesystem>

#include "app/views/columns.h"
#include "common/look/text.h"
#include "common/settings/profile.h"
#include "common/text/sizes.h"

namespace {

bool showsKilobytes() {
    return GetProfileInt({"Settings", "fFileSize"}) != 0;
}

QString sizeWithUnit(uint64_t bytes) {
    const QString text = ToQString(FormatSizeText(bytes, SizeForm::Column));
    return showsKilobytes() ? text : text + " bytes";
}

// A folder counts with the totals below it. A file with a negative size, which stands for an
// unknown one, adds 0; cast as it is, it would become a huge number.
ListTotals sumOf(const ArcEntryMap& entries, const std::vector<uint32_t>& selected) {
    ListTotals sum{};
    for (uint32_t entry : selected) {
        const ArcEntry& facts = entries[entry];
        if (IsFolder(facts)) {
            const ListTotals below = entries.totals(entry);
            sum.size += below.size;
            sum.packedSize += below.packedSize;
        } else {
            sum.size += static_cast<uint64_t>(std::max<int64_t>(facts.size, 0));
            sum.packedSize += static_cast<uint64_t>(std::max<int64_t>(facts.packedSize, 0));
        }
    }
    return sum;
}

// Nobody has counted what is in the folders of a site.
bool hasSize(const ArcEntry& facts, ArchiveTypeCode type) {
    return IsFolder(facts) ? type != ArchiveTypeCode::Ftp : facts.size >= 0;
}

}  // namespace

QString SelectionText(const ArcEntryMap& entries, const std::vector<uint32_t>& selected, ArchiveTypeCode type) {
    if (selected.empty()) return {};
    const ListTotals sum = sumOf(entries, selected);
    if (selected.size() == 1) {
        const ArcEntry& facts = entries[selected.front()];
        const QString size = hasSize(facts, type) ? sizeWithUnit(sum.size) : IsFolder(facts) ? "" : "???";
        return ToQString(entries.path(selected.front())) + (IsFolder(facts) ? "/    " : "  ") + size + "  " +
               TimeText(facts.writeTime);
    }
    const auto size = [](uint64_t bytes) { return FormatSizeText(bytes, SizeForm::Column); };
    const QString text = Tr(Str::SeveralSelectedStatus, selected.size(), size(sum.size), size(sum.packedSize));
    return showsKilobytes() ? QString(text).remove(" bytes") : text;
}

QString EntryTip(const ArcEntryMap& entries, uint32_t entry, ArchiveTypeCode type) {
    const ArcEntry& facts = entries[entry];
    // Such a folder has no entry of its own in the archive and is known only from the paths of
    // others, so it gets a kind of its own in the tip.
    const bool isMadeUp = IsFolder(facts) && !(facts.kind & EntryOwnFolder);
    const QString kind = isMadeUp ? Tr(Str::VirtualFolder) : ColumnText(entries, entry, Column::Type);
    QString text = ColumnText(entries, entry, Column::Name) + " (" + kind + ")";
    if (facts.linkAt) text += "\n => " + ToQString(entries.linkTarget(entry));
    if (facts.writeTime != NoTime) text += "\n" + TimeText(facts.writeTime);
    if (hasSize(facts, type)) text += "\n" + sizeWithUnit(sumOf(entries, {entry}).size);
    return text;
}

QString ArchiveTip(const ArcFile& archive, const std::string& shownPath, const ArcEntryMap& entries) {
    if (archive.path.empty() || entries.size() == 0 || archive.type == ArchiveTypeCode::Ftp) return {};
    const std::filesystem::path path = shownPath;
    const ListTotals totals = entries.totals(ArcEntryMap::None);
    const bool isProtected = archive.access == Access::ReadOnly;
    const std::string mark = isProtected ? " (" + GetText(Str::WriteProtectedMark) + ")" : std::string();
    return Tr(Str::ArchiveTip, path.filename().native(), mark,
              path.has_parent_path() ? path.parent_path().native() : "--",
              FromQString(TimeText(archive.stamp.writeTime)), FormatSizeText(archive.size, SizeForm::Short),
              std::to_string(totals.files + totals.folders));
}

QString ArchiveTotalsText(const ListTotals& totals) {
    // Packed size in percent of the full size: 50 of 200 bytes give 25. An empty total gives 0
    // instead of a division by zero.
    const double ratio =
        totals.size ? 100.0 * static_cast<double>(totals.packedSize) / static_cast<double>(totals.size) : 0;
    const QString text = Tr(Str::ArchiveTotalsStatus, FormatSizeText(totals.size, SizeForm::Scaled),
                            FormatSizeText(totals.packedSize, SizeForm::Scaled), ratio);
    return showsKilobytes() ? QString(text).replace(" byte(s) ", " ") : text;
}

QString OneLine(QString text) {
    for (QChar& c : text) {
        // The pictures of the control characters stand in Unicode in the same order from 0x2400
        // on, so a line feed, 0x0A, becomes 0x240A.
        if (c.unicode() < 0x20) c = QChar(char16_t(0x2400 + c.unicode()));
    }
    return WithoutTurns(text);
}

QString PlainTip(const QString& text) {
    if (text.isEmpty()) return text;
    constexpr int widest = 100;  // characters; left to itself the tip would break a path of half that length
    const QStringList lines = text.split('\n');
    const bool fits = std::ranges::all_of(lines, [](const QString& line) { return line.size() <= widest; });
    // Escaping keeps a name such as "<b>" from being read as markup. The style is filled in before
    // the text is added, so a "%1" within a name stays as it is.
    return QString("<p style='white-space:%1'>").arg(fits ? "pre" : "pre-wrap") + WithoutTurns(text).toHtmlEscaped() +
           "</p>";
}
