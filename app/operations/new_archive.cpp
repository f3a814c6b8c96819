/*
 * Gives a tab the archive it will later be saved as, either at once from the settings or after the
 * user has picked a format. Both ways end in startNewArchive, whose failure reaches the caller as
 * false or as Cancelled.
 */
#include "app/operations/new_archive.h"

#include "app/document/document.h"
#include "common/look/text.h"
#include "common/settings/profile.h"

bool StartUsualArchive(CKAVORODoc& document, TabData& tab) {
    ArchiveTypeCode type = ArchiveTypeCode::Zip;
    if (GetProfileInt({"Option", "UseOldCompress"})) {
        const auto stored = static_cast<ArchiveTypeCode>(GetProfileInt({"Option", "CompressType"}));
        // A stored value other than these three leaves Zip, so a number that means nothing does no
        // harm.
        const bool isMade =
            stored == ArchiveTypeCode::Lzh || stored == ArchiveTypeCode::Rar || stored == ArchiveTypeCode::SevenZip;
        if (isMade) type = stored;
    }
    return document.startNewArchive(tab, type);
}

FormatAnswer ChooseNewArchive(CKAVORODoc& document, QWidget* owner, TabData& tab, const std::string& oneFile,
                              bool mayName, ArcOperation& operation, const QString& note) {
    const QString question = Tr(Str::ChooseNewArchiveFormat) + note;
    const FormatAnswer answer = AskArchiveFormat(owner, question, !oneFile.empty(), mayName, operation.choices);
    if (answer != FormatAnswer::Chosen) return answer;
    const CompressFormat format = operation.choices.format.value_or(CompressFormat::Zip);
    const TarArchiveKind kind = tarKind(format, !oneFile.empty());
    // Only a single stream is named after its file, as "a.txt" plus the extension; other kinds
    // pass an empty name.
    const std::string name = isSingleStream(kind) ? oneFile + archiveExtension(format, true) : std::string();
    if (!document.startNewArchive(tab, archiveType(format), name)) return FormatAnswer::Cancelled;
    tab.tarKind = kind;
    return answer;
}
