#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <string>

#include "common/archives/command.h"
#include "ftp/client/site.h"

// One file on its way between this computer and a site.

// Which files travel as text, by the settings FtpSite/TransferType and Asccii.
struct TransferRules {
    enum Type { Automatic = 0, Binary = 1, Text = 2, ByName = 3 };
    Type type = Binary;
    std::string textPatterns = {};

    // With the switch "-ol", for copies between archives and sites, nothing is text.
    static TransferRules stored(const ArcCommand& command = {});
    // Automatic: the file's contents decide. Else Binary, or Text for what has no binary contents. Between systems with
    // the same line ends only the user's own choice makes anything text.
    Type typeOf(Site& site, const std::string& name) const;
};

// Tells the user of a transfer's mode and adds its bytes to `progress`.
struct TransferWatch {
    const TransferRules& rules;
    SiteProgress& progress;
};

// The target is replaced only by a file that came whole and is as long as the server listed it. What appears or is
// saved there only during the transfer stays, and that is an error. `mode` holds the permission bits that it is to get,
// or 0 for the usual ones.
SiteError DownloadFile(Site& site, const std::string& path, const RemoteItem& item, const std::filesystem::path& target,
                       uint32_t mode, const TransferWatch& watch);

// What is to be known of an upload that has succeeded.
struct UploadNotes {
    std::string notKept = {};                // of the old file's owner, group and mode
    std::optional<uint64_t> unchecked = {};  // the size of a small new file, for CheckUpload()
};

// `old` is what the site has under that name, if anything. A file there keeps owner, group and mode, and is replaced
// only by a whole one, or written to while a copy of its contents waits here. Of a broken upload nothing stays.
SiteError UploadFile(Site& site, const std::filesystem::path& source, const std::string& path,
                     const std::optional<RemoteItem>& old, const TransferWatch& watch, UploadNotes& notes);
// Fails when the site has only a part of a file that was sent, and removes that part. Where a listing already shows the
// whole size, this need not be asked.
SiteError CheckUpload(Site& site, const std::filesystem::path& source, const std::string& path, uint64_t size);

void ShowTransferMode(Site& site, bool asText, SiteProgress& progress);

// Decides about files that are in the way, and remembers "all" and "newer only" for the rest of the command.
class OverwriteRule {
public:
    explicit OverwriteRule(Overwrite rule) : m_rule(rule) {}

    bool asks() const { return m_rule == Overwrite::Ask; }
    // Whether decide() needs the items' exact times.
    bool comparesTimes() const { return m_rule == Overwrite::Ask || m_rule == Overwrite::Newer; }

    enum Verdict { Replace, Keep, KeepNewer, Cancel };
    Verdict decide(Site& site, const ZelborItem& there, const ZelborItem& coming);

private:
    Overwrite m_rule;
};

// Notes the failure of one item. False when the command cannot go on.
bool NoteFailure(ArcResult& result, const std::string& path, const SiteError& error);
// Ends a command that could not begin.
void NoteSiteFailure(ArcResult& result, const SiteError& error);
// Sets the result's code by its failures, and says how many items were not reached.
void FinishResult(ArcResult& result, size_t notReached = 0);
