#pragma once

#include <filesystem>
#include <string>
#include <system_error>
#include <unordered_set>
#include <vector>

#include "app/archiver/arc.h"
#include "app/core/stage_folder.h"
#include "app/operations/store_files.h"

struct RunningOperation;
struct Transfer;

// Entries of an archive on their way into another one, or as copies into the same one: as files in between.
class CarriedFiles {
public:
    struct Arrived {
        std::vector<ArcName> entries;
        std::vector<std::string> files;  // one for each entry
    };

    // `entries` lists the source as it is.
    CarriedFiles(const Transfer& transfer, const ArcFile& source, const ArcEntryMap& entries,
                 RunningOperation& running);

    // Looks for the transfer's entries in the source. False: one of them is missing; the user has been told.
    bool find();
    // Takes them out. False: not all have come.
    bool extract();
    // Whether those that have come are worth storing alone. Then the others are forgotten.
    bool mayGoWithoutRest();
    // Before the times decide what they replace in an archive.
    void fetchExactTimes();
    // A copied folder gets a name of its own beside its original, "docs (1)", as the engine gives one to a file. False:
    // it could not; the user has been told.
    bool renameFolders();

    // Exactly those that were copied, when these files are `whole` in the target: also those of a folder of which
    // something stays. The user knows what does.
    Arrived arrivedEntries(const std::unordered_set<std::string>& whole) const;
    // Whether a file may still be arriving on the site that it came from, so that it is not all here.
    bool mayBeArriving() const;

    const std::vector<ArcName>& names() const { return m_names; }
    const std::vector<std::string>& files() const { return m_files; }  // one for each name
    const std::string& baseFolder() const { return m_baseFolder; }     // in the source
    const std::filesystem::path& folder() const { return m_stage.path; }
    const std::error_code& reason() const { return m_stage.reason; }  // why there is no folder for them
    const EntryNames& entryNames() const { return m_entryNames; }     // of files that the disk calls otherwise
    bool hadSeveralPasswords() const { return m_hadSeveralPasswords; }

private:
    bool isFromSite() const { return m_source.type == ArchiveTypeCode::Ftp; }
    void takeNamelessFoldersApart();
    ArcCommand commandInto(const std::filesystem::path& folder) const;  // that takes out what it will name
    bool extract(const std::vector<size_t>& part, const std::filesystem::path& folder);
    bool extractApart(const std::vector<size_t>& part);
    bool isOnlyRestDamaged(const ArcResult& result) const;
    std::vector<std::string> otherStatesOfOneMinute() const;  // in `folder()`
    bool holdsRecentFile() const;
    bool hasGrown(size_t at) const;

    const Transfer& m_transfer;
    const ArcFile& m_source;
    const ArcEntryMap& m_entries;
    RunningOperation& m_running;
    const std::string m_baseFolder;
    const StageFolder m_stage{"stage"};
    std::vector<ArcName> m_names;
    std::vector<std::string> m_files;
    EntryNames m_entryNames;
    bool m_hadSeveralPasswords = false;
};
