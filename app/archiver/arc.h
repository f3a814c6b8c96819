#pragma once

#include <memory>
#include <string>
#include <system_error>
#include <vector>

#include "app/archiver/entries.h"
#include "app/archiver/operation.h"
#include "common/archives/probe.h"

struct ArcSources {
    std::string             baseFolder;
    std::vector<ArcName>    names;
    std::vector<ArcFailure> left;                // what cannot go in, and why
    uint64_t                bytes = 0;
    uint32_t                files = 0;
};

class CArc {
public:
    // recognising and asking
    ArcFile     GetArcType(const std::string& path, std::error_code& trouble);
    int         CheckArchive(const ArcFile& file);
    int         IsEncrypted(const ArcFile& file);
    bool        IsArcUnicode(const ArcFile& file);
    int64_t     GetFileCount(const ArcFile& file);
    bool        MayChange(const ArcFile& file, ArcOperation& operation);
    // reading the table
    int         ReadArchiveList(ArcFile& file, ArcOperation& operation, std::shared_ptr<ArcEntryMap>& entries);
    std::string RunListCommand(const ArcFile& file, ArcOperation& operation);
    std::vector<std::string> FindSetupEntry(const ArcFile& file, const std::string& patterns);
    // doing something
    bool        ResolveExtractFolder(const ArcFile& file, const ArcEntryMap* entries, std::string& folder, ArcOperation& operation);
    ArcCommand  MakeCommand(OperationKind kind, const ArcFile& file, const ArcChoices& choices = {});
    ArcSources  CollectFiles(const std::vector<std::string>& paths, const ArcFile& target, ArcOperation& operation);
    ArcResult   Command(const ArcCommand& command, ArcOperation& operation);
    ArcResult   VerifyStored(const ArcFile& file, const ArcSources& sources, const std::string& folder, ArcOperation& operation);
    ArcResult   RepairZip(const ArcFile& file, ArcOperation& operation);
    // beside the engine
    bool        CheckDll(ArchiveTypeCode type, bool forWriting, ArcOperation* operation = nullptr);
    uint32_t    GetDllVersion(ArchiveTypeCode type);
    void        SetCurrentFtpSite(const CMyFtp& site);
    void        DisconnectFtp();               // passwords: 5.7, uploads: 5.9
};
CArc& GetArc();
