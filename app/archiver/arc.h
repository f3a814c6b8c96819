#pragma once

#include <memory>
#include <string>
#include <system_error>
#include <vector>

#include "app/archiver/entries.h"
#include "app/archiver/operation.h"
#include "common/archives/probe.h"

class ArcContentsTaker;
struct CMyFtp;

struct ArcSources {
    std::string baseFolder;
    std::vector<ArcName> names;
    std::vector<std::string> targets;  // paths in the archive for the names at the same places; empty: their own
    std::vector<ArcFailure> left;      // what cannot go in, and why
    std::vector<ArcRenamed> renamed;   // known once they are stored
    std::vector<std::string> links;    // given by name and kept as links to what does not go in
    std::vector<std::string> hollow;   // links to nothing or an empty folder, where what they lead to was to go in
    uint64_t bytes = 0;
    uint32_t files = 0;
    uint32_t filtered = 0;  // files and whole folders that only the filters keep out
    uint32_t tooOld = 0;    // of these: files from before the set time
    bool isAllFiltered() const { return files == 0 && filtered > 0; }
};

// The only place that talks to archiver libraries. What takes an operation runs on a worker while the window lives, and
// is called from the window's thread; the other questions only read headers and may come from any thread.
class CArc {
public:
    // recognising and asking
    ArcFile GetArcType(const std::string& path, std::error_code& trouble);
    int CheckArchive(const ArcFile& file);  // 1 sound, 0 header errors, 0x8000 cannot be checked, -1 no such archive
    int IsEncrypted(const ArcFile& file);   // 0 no, 1 contents, 2 names too, -1 unreadable
    // Entries whose last part matches one of the patterns ("setup.exe;install.exe;").
    std::vector<std::string> FindSetupEntry(const ArcFile& file, const std::string& patterns);

    // Before the first question of whatever writes into an existing archive. False: the user was told why not, or has
    // stopped it while the disk was asked. The backup copy that the settings ask for is made by Command, when the
    // change begins.
    bool MayChange(const ArcFile& file, ArcOperation& operation);

    // Reads the archive's table and puts it into `entries` whole; the old one stays when the user cancels or nothing
    // can be read. A broken archive gives what was readable and ArcDamaged. Probes the file first unless its stamp is
    // right. Every failure has been told when it returns.
    int ReadArchiveList(ArcFile& file, ArcOperation& operation, std::shared_ptr<ArcEntryMap>& entries,
                        std::vector<std::string> switches = {});
    void ForgetArchive(const std::string& path);  // it is closed: what the engine keeps for the next command goes
    std::string RunListCommand(const ArcFile& file, ArcOperation& operation);

    // The folder into which a whole archive goes: `folder` itself or one below it that is named after the archive.
    // False when the user cancelled.
    bool ResolveExtractFolder(const ArcFile& file, const ArcEntryMap* entries, std::string& folder,
                              ArcOperation& operation);
    // Letter and switches from the settings and a dialog's choices. The caller adds folders and names.
    ArcCommand MakeCommand(OperationKind kind, const ArcFile& file, const ArcChoices& choices = {});
    // The complete list of what goes into the archive. Folders are walked, links followed where the archive keeps none;
    // the filters leave files out. No names: cancelled, or nothing was found and the user was told.
    ArcSources CollectFiles(const std::vector<std::string>& paths, const ArcFile& target, ArcOperation& operation);
    // The only way to the engine. Questions and failures have been shown when it returns. What is extracted goes to the
    // taker, where there is one, and not to the disk.
    ArcResult Command(const ArcCommand& command, ArcOperation& operation, ArcContentsTaker* taker = nullptr);
    // Which of the sources stand whole in the finished archive, in `folder` there. Only what is not among the failures
    // may be deleted; these carry the names as the sources have them, and the user is told them, unless the archive was
    // there before and takes no more files. Without `isNew` it had some of them before: its data are tested, too.
    ArcResult VerifyStored(const ArcFile& file, const ArcSources& sources, const std::string& folder,
                           ArcOperation& operation, bool isNew = true);
    ArcResult RepairZip(const ArcFile& file, ArcOperation& operation);  // also CAB and RAR; 12: nothing to repair

    // sites; their listings and commands go through the functions above
    void SetCurrentFtpSite(const CMyFtp& site);  // for the tab that is going to open its path
    void DisconnectFtp();                        // the next command connects again
    // Command `a`, also for a site that no tab shows. A login that the user types goes into the record.
    ArcResult FtpUpload(CMyFtp& site, const ArcCommand& command, ArcOperation& operation);

    // Whether what serves the type is there; with an operation the user is told what is missing.
    bool CheckDll(ArchiveTypeCode type, ArcOperation* operation = nullptr);
};
CArc& GetArc();

// The password for what is put into an archive. One that exists is asked for its own; a new one for a password when the
// settings or choices want it encrypted. The answer also goes into the operation, so that MakeCommand and Command need
// nothing more. An empty text: not encrypted.
struct ArcPassword {
    bool cancelled = false, encryptNames = false;
    std::string text, method;
};
ArcPassword QueryArcPassword(const ArcFile& file, ArcOperation& operation);
