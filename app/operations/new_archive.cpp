#include "app/operations/new_archive.h"

#include "app/document/document.h"
#include "common/settings/profile.h"

bool StartUsualArchive(CKAVORODoc& document, TabData& tab) {
    ArchiveTypeCode type = ArchiveTypeCode::Zip;
    if (GetProfileInt("Option", "UseOldCompress")) {
        const auto stored = static_cast<ArchiveTypeCode>(GetProfileInt("Option", "CompressType"));
        const bool isMade = stored == ArchiveTypeCode::Lzh || stored == ArchiveTypeCode::Rar ||
                            stored == ArchiveTypeCode::SevenZip;
        if (isMade) type = stored;
    }
    return document.startNewArchive(tab, type);
}

bool ChooseNewArchive(CKAVORODoc& document, QWidget*, TabData& tab, ArcOperation&) {
    return StartUsualArchive(document, tab);
}
