/*
 * A switch turns an archive type into the address of the handler that serves its family. Related
 * types share one handler, and the pointer does not carry the type, so code that has to tell such
 * types apart needs to keep the type beside it.
 */
#include "engine/api/handlers.h"

#include "engine/formats/cab/cab_handler.h"
#include "engine/formats/dgca/dgca_handler.h"
#include "engine/formats/disc/disc_handler.h"
#include "engine/formats/installshield/installshield_handler.h"
#include "engine/formats/lzh/lzh_handler.h"
#include "engine/formats/rar/rar_handler.h"
#include "engine/formats/sevenzip/handler.h"
#include "engine/formats/tar/tar_handler.h"
#include "engine/zip/zip_handler.h"

// Each family adds its line here.
const ArcHandler* findHandler(ArchiveTypeCode type) {
    switch (type) {
        case ArchiveTypeCode::Lzh:
            return &lzhHandler;
        case ArchiveTypeCode::Cab:
        case ArchiveTypeCode::CabSfx:
            return &cabHandler;
        case ArchiveTypeCode::Zip:
        case ArchiveTypeCode::ZipWrite:
            return &zipHandler;
        case ArchiveTypeCode::Tar:
        case ArchiveTypeCode::TarBz:
            return &tarHandler;
        // Arj has no handler of its own here and shares the one for 7z.
        case ArchiveTypeCode::SevenZip:
        case ArchiveTypeCode::Arj:
            return &sevenZipHandler;
        case ArchiveTypeCode::Dgca:
            return &dgcaHandler;
        case ArchiveTypeCode::Rar:
        case ArchiveTypeCode::RarConsole:
            return &rarHandler;
        case ArchiveTypeCode::InstallShield:
            return &installShieldHandler;
        case ArchiveTypeCode::Iso:
            return &discHandler;
        // Types without a case end here, so a caller has to check for null before it uses the
        // handler.
        default:
            return nullptr;
    }
}
