/*
 * Deletes files from the disk after making sure that an archive holds them. The order matters: the
 * archive is tested, listed into a table, read where checksums are missing and flushed, and only
 * then do the sources go, from the last name to the first. Trouble before the deleting ends it all
 * with nothing removed. After that a failure concerns one name, which stays and is reported, while
 * the rest go on.
 */
#include "engine/api/remove_sources.h"

#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <memory>
#include <set>
#include <unordered_map>

#include "common/archives/contents_crc.h"
#include "common/archives/stored_source.h"
#include "common/base/last_error.h"
#include "common/files/disk_names.h"
#include "common/files/file_stamp.h"
#include "common/files/safe_file.h"
#include "common/text/coding.h"
#include "common/text/names.h"
#include "common/text/texts.h"
#include "engine/api/commands.h"
#include "engine/api/text_run.h"

namespace fs = std::filesystem;

namespace {

struct Listed {
    ArcEntry facts;
    std::string linkTarget;
};
using Table = std::unordered_map<std::string, Listed>;

int addToTable(void* owner, const ArcListItem* items, uint32_t count) {
    for (uint32_t at = 0; at < count; ++at)
        static_cast<Table*>(owner)->insert_or_assign(std::string(items[at].path),
                                                     Listed{items[at].facts, std::string(items[at].linkTarget)});
    return 0;
}

// Fills in the checksums that the archive does not tell: encrypted entries have none.
class Checksums final : public ArcContentsTaker {
public:
    explicit Checksums(Table& table) : m_table(table) {}

private:
    std::unique_ptr<ArcContentsReader> open(const ArcContentsItem& item) override {
        const auto entry = m_table.find(std::string(item.path));
        if (entry == m_table.end() || entry->second.facts.crc) return nullptr;
        // No other reader has this entry.
        return std::make_unique<ContentsCrc>([&facts = entry->second.facts](uint32_t crc) { facts.crc = crc; });
    }
    void hardLink(const ArcContentsItem&, std::string_view) override {}
    // ZIP keeps the target of a link as the entry's contents, so reading can tell it where the
    // listing did not.
    void link(const ArcContentsItem& item, std::string_view target) override {
        const auto entry = m_table.find(std::string(item.path));
        if (entry != m_table.end()) entry->second.linkTarget = target;
    }

    Table& m_table;
};

class Removal {
public:
    Removal(const ArcCommand& added, const std::vector<ArcName>& found, const ZelborHost* host, ArcResult& result)
        : m_added(added), m_found(found), m_host(host), m_result(result) {}

    void run() {
        std::error_code reason;
        if (!isSound() || !readTable()) return;
        // Deleting before the archive is on the disk could lose both copies in a power failure.
        if (!FlushFile(m_added.archive, reason)) return fail(m_added.archive, SystemErrorText(reason));
        const FileStamp archive = fileStamp(m_added.archive);
        const std::set<fs::path> links = findLinks();
        // Backwards, so that a folder named before its contents comes up when they are gone and
        // rmdir() can take it.
        for (auto name = m_added.names.rbegin(); name != m_added.names.rend(); ++name) {
            if (isBehindOneOf(links, name->path)) continue;
            const fs::path source = fs::path(m_added.baseFolder) / name->path;
            const FileStamp stamp = fileStamp(source);
            // Compared by inode and device, as the archive may be named by another path than its
            // own.
            if (stamp.inode == archive.inode && stamp.device == archive.device) continue;
            // The status is that of the link itself, so a link to a folder goes to unlink(). The
            // result of rmdir() is ignored: it refuses a folder that still holds something, which
            // is meant to stay.
            if (fs::is_directory(fs::symlink_status(source, reason)))
                rmdir(source.c_str());
            else if (!isStored(*name, source))
                fail(name->path, NotStoredText);
            else if (unlink(source.c_str()) != 0)
                fail(name->path, SystemErrorText(lastError()));
        }
    }

private:
    // Has to run before the first deletion, after which a removed link could no longer be
    // recognised.
    std::set<fs::path> findLinks() const {
        std::set<fs::path> links;
        std::error_code none;
        for (const ArcName& name : m_found) {
            if (fs::is_symlink(fs::path(m_added.baseFolder) / name.path, none)) links.insert(name.path);
        }
        return links;
    }

    // A link goes, not what it leads to.
    static bool isBehindOneOf(const std::set<fs::path>& links, const fs::path& path) {
        // Looks only at the folders above: "d/link/x" tests "d/link" and "d", while "d/link"
        // itself is not held back by being a link. The root has no relative path, which ends the
        // loop for absolute names.
        for (fs::path above = path.parent_path(); !links.empty() && above.has_relative_path();
             above = above.parent_path()) {
            if (links.contains(above)) return true;
        }
        return false;
    }

    void fail(const std::string& path, const std::string& reason) {
        m_result.failures.push_back({path, reason});
        m_result.code = ArcSomeFailed;
    }

    // Keeps the reasons when it went wrong.
    bool isDone(int code, ArcResult& look) const {
        if (code == ArcDone) return true;
        std::ranges::move(look.failures, std::back_inserter(m_result.failures));
        m_result.code = ArcSomeFailed;
        return false;
    }

    ArcCommand commandOf(char letter) const {
        ArcCommand command = m_added;
        command.letter = letter;
        command.names.clear();
        return command;
    }

    bool isSound() const {
        ArcResult look;
        return isDone(runCommand(commandOf('t'), m_host, look), look);
    }

    bool readTable() {
        ArcResult look;
        if (!isDone(listEntries(commandOf('l'), m_host, &m_table, addToTable, look), look)) return false;
        ArcCommand reading = commandOf('x');
        for (const auto& [path, entry] : m_table) {
            // A real checksum may be 0 too; such an entry is read once more, which costs only
            // time.
            if (entry.facts.crc == 0 && entry.facts.size > 0) reading.names.push_back({path});
        }
        // An empty list of names would mean the whole archive.
        if (reading.names.empty()) return true;
        const ZelborHost quiet = quieterHost(m_host, true, true);
        Checksums checksums(m_table);
        return isDone(readContents(reading, &quiet, checksums, look), look);
    }

    bool isStored(const ArcName& name, const fs::path& source) const {
        // With -j the archive has bare names, so "d/a.txt" is looked up as "a.txt".
        const bool isBare = std::ranges::count(m_added.switches, "-j") > 0;
        const std::string path =
            SanitizeExtractPath(isBare ? source.filename().string() : name.path, DiskRules::Unix).value_or("");
        auto entry = m_table.find(path);
        // A disk may give an accented letter as two characters where the archive has one. Names
        // beyond ASCII get a last try in the forms a listing may show.
        if (entry == m_table.end()) entry = m_table.find(NfdToNfcName(path, true));
        if (entry == m_table.end() && !IsAscii(path)) {
            for (const std::string& listed : NamesAsListed(path))
                if (entry == m_table.end()) entry = m_table.find(listed);
        }
        const std::atomic<bool> cancel = false;
        // Without an entry, or with any other outcome than Stored, the file stays.
        return entry != m_table.end() && CompareWithEntry(source, entry->second.facts, entry->second.linkTarget, true,
                                                          cancel) == StoredState::Stored;
    }

    const ArcCommand& m_added;
    const std::vector<ArcName>& m_found;
    const ZelborHost* m_host;
    ArcResult& m_result;
    Table m_table;
};

}  // namespace

void RemoveSources(const ArcCommand& added, const std::vector<ArcName>& found, const ZelborHost* host,
                   ArcResult& result) {
    Removal(added, found, host, result).run();
}
