#pragma once

#include <memory>
#include <string>
#include <system_error>

#include "app/archiver/entries.h"
#include "app/archiver/operation.h"
#include "common/archives/probe.h"

// The only place that talks to archiver libraries. What takes an operation runs on a worker while the window lives, and
// is called from the window's thread; the other questions only read headers and may come from any thread.
class CArc {
public:
    // recognising and asking
    ArcFile GetArcType(const std::string& path, std::error_code& trouble);
    int CheckArchive(const ArcFile& file);       // 1 sound, 0 header errors, 0x8000 cannot be checked, -1 no such archive
    int IsEncrypted(const ArcFile& file);        // 0 no, 1 contents, 2 names too, -1 unreadable
    bool IsArcUnicode(const ArcFile& file);
    int64_t GetFileCount(const ArcFile& file);   // -1 when it cannot be read

    // Reads the archive's table and puts it into `entries` whole; the old one stays when the user cancels or nothing can
    // be read. A broken archive gives what was readable and ArcDamaged. Probes the file first unless its stamp is right.
    // Every failure has been told when it returns.
    int ReadArchiveList(ArcFile& file, ArcOperation& operation, std::shared_ptr<ArcEntryMap>& entries);
    void ForgetArchive(const std::string& path);  // it is closed: what the engine keeps for the next command goes
    std::string RunListCommand(const ArcFile& file, ArcOperation& operation);

    // The folder into which a whole archive goes: `folder` itself or one below it that is named after the archive. False
    // when the user cancelled.
    bool ResolveExtractFolder(const ArcFile& file, const ArcEntryMap* entries, std::string& folder, ArcOperation& operation);
    // Letter and switches from the settings and a dialog's choices. The caller adds folders and names.
    ArcCommand MakeCommand(OperationKind kind, const ArcFile& file, const ArcChoices& choices = {});
    // The only way to the engine. Questions and failures have been shown when it returns.
    ArcResult Command(const ArcCommand& command, ArcOperation& operation);

    // Whether what serves the type is there; with an operation the user is told what is missing.
    bool CheckDll(ArchiveTypeCode type, ArcOperation* operation = nullptr);
    uint32_t GetDllVersion(ArchiveTypeCode type);  // 0xFFFF when there is none
};
CArc& GetArc();
