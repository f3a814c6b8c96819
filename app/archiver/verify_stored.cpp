#include <QScopedValueRollback>
#include <algorithm>
#include <filesystem>
#include <iterator>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <unordered_map>

#include "app/archiver/arc.h"
#include "app/archiver/messages.h"
#include "app/archiver/site_commands.h"
#include "common/archives/contents_crc.h"
#include "common/archives/kinds.h"
#include "common/archives/stored_source.h"
#include "common/files/folders.h"
#include "common/files/hash.h"
#include "common/look/worker.h"
#include "common/text/coding.h"
#include "common/text/names.h"
#include "common/text/texts.h"

namespace fs = std::filesystem;

namespace {

// The sums of decoded entries, in place of copies: these may be more than the disk of the home folder can take, and
// some accounts have no home.
class DecodedSums final : public ArcContentsTaker {
public:
    explicit DecodedSums(const std::vector<ArcName>& names) {
        for (const ArcName& name : names) m_sums.try_emplace(name.path);
    }
    // Only what came whole can be equal.
    bool equals(const std::string& path, const fs::path& source, const std::atomic<bool>& cancel) const {
        const auto found = m_sums.find(path);
        if (found == m_sums.end()) return false;
        std::error_code reason;
        const auto& [sum, target] = found->second;
        return target.empty() ? sum && sum == Crc32Of(source, &cancel) : fs::read_symlink(source, reason) == target;
    }

private:
    std::unique_ptr<ArcContentsReader> open(const ArcContentsItem& item) override {
        const auto sum = m_sums.find(std::string(item.path));
        if (sum == m_sums.end()) return nullptr;
        return std::make_unique<ContentsCrc>([&sum = sum->second.contents](uint32_t crc) { sum = crc; });
    }
    void hardLink(const ArcContentsItem&, std::string_view) override {}
    void link(const ArcContentsItem& item, std::string_view target) override {
        const auto sum = m_sums.find(std::string(item.path));
        if (sum != m_sums.end()) sum->second.linkTarget = target;
    }

    struct Sum {
        std::optional<uint32_t> contents;
        std::string linkTarget;  // of a link, in place of contents
    };
    std::unordered_map<std::string, Sum> m_sums;  // by paths; nobody adds any while they are read
};

class Verification {
public:
    Verification(const ArcEntryMap& entries, const ArcSources& sources, const std::string& folder, bool hasStates,
                 bool hasCrc32, bool isNew, const std::atomic<bool>& cancel)
        : m_entries(entries),
          m_sources(sources),
          m_folder(folder),
          m_hasStates(hasStates),
          m_hasCrc32(hasCrc32),
          m_isNew(isNew),
          m_cancel(cancel) {
        for (const ArcRenamed& one : sources.renamed)
            m_renamed.emplace(fs::path(one.source).lexically_normal(), one.path);
    }

    // The archive keeps no name of its one file and calls it after itself.
    void takeOnlyEntry() { m_renamed.emplace(sourceOf(m_sources.names.front()).lexically_normal(), m_entries.path(0)); }

    // What has no checksum in the archive has to be decoded and compared.
    void compare(std::vector<ArcFailure>& missing) {
        for (const ArcName& name : m_sources.names) {
            if (m_cancel) return;
            uint32_t entry = entryOf(name);
            const StoredState state = compareAll(name, entry);
            if (state == StoredState::Undecided) m_undecided.push_back({name, entry});
            if (state == StoredState::Missing) missing.push_back(whyMissing(name));
            if (state == StoredState::InUse) missing.push_back({name.path, InUseText});
            if (state == StoredState::Stored && !m_isNew && m_entries[entry].size > 0) m_equal.push_back({name, entry});
        }
    }

    // What the test of `namesToTest` has found. Where it doesn't say which of them are damaged, all may be.
    void takeTest(const ArcResult& test, std::vector<ArcFailure>& missing) const {
        if (test.code == ArcDone) return;
        std::set<std::string> damaged;
        for (const ArcFailure& failure : test.failures) damaged.insert(failure.path);
        const auto isDamaged = [&](const Found& one) { return damaged.contains(m_entries.path(one.entry)); };
        const auto named = static_cast<size_t>(std::ranges::count_if(m_equal, isDamaged));
        const char* const reason = test.code == ArcPasswordWrong ? NotStoredText : DamagedText;
        for (const Found& one : m_equal) {
            if (named == 0 || named < damaged.size() || isDamaged(one)) missing.push_back({one.name.path, reason});
        }
    }

    void compareDecoded(const DecodedSums& decoded, std::vector<ArcFailure>& missing) const {
        for (const auto& [name, entry] : m_undecided) {
            if (m_cancel) return;
            if (!decoded.equals(m_entries.path(entry), sourceOf(name), m_cancel)) missing.push_back(whyMissing(name));
        }
    }

    std::vector<ArcName> namesToDecode() const { return entriesOf(m_undecided); }
    std::vector<ArcName> namesToTest() const { return entriesOf(m_equal); }

    static ArcFailure notStored(const ArcName& name) { return {name.path, NotStoredText}; }

private:
    static constexpr const char* DamagedText = "書庫の中のデータが壊れているため、元のファイルを残しました。";

    struct Found {
        ArcName name;  // of a source
        uint32_t entry;
    };

    std::vector<ArcName> entriesOf(const std::vector<Found>& sources) const {
        std::vector<ArcName> names;
        for (const Found& one : sources) names.push_back(m_entries.nameOf(one.entry));
        return names;
    }

    // What another run has moved into the archive meanwhile was not kept.
    ArcFailure whyMissing(const ArcName& name) const {
        if (IsThere(sourceOf(name))) return notStored(name);
        return {name.path, SystemErrorText(std::make_error_code(std::errc::no_such_file_or_directory))};
    }

    fs::path sourceOf(const ArcName& name) const { return fs::path(m_sources.baseFolder) / name.path; }

    std::string placeOf(const ArcName& name) const {
        if (!m_renamed.empty()) {
            const auto other = m_renamed.find(sourceOf(name).lexically_normal());
            if (other != m_renamed.end()) return other->second;
        }
        const size_t first = std::min(name.path.find_first_not_of('/'), name.path.size());
        return (m_folder.empty() ? "" : m_folder + "/") + name.path.substr(first);
    }

    uint32_t entryOf(const ArcName& name) const {
        const std::string path = placeOf(name);
        uint32_t entry = find(path);
        if (entry == ArcEntryMap::None && !IsAscii(path)) {
            for (const std::string& listed : NamesAsListed(path))
                if (entry == ArcEntryMap::None) entry = find(listed);
        }
        // Another name of a file that is in the archive already: that one has the contents.
        const bool isOtherName = entry != ArcEntryMap::None && m_entries[entry].kind & EntryHardLink;
        return isOtherName ? find(m_entries.linkTarget(entry)) : entry;
    }

    // Another computer's entry may have the same name in an old page: `entry` becomes the first that fits.
    StoredState compareAll(const ArcName& name, uint32_t& entry) const {
        for (uint32_t next = entry; next != ArcEntryMap::None;
             next = m_hasStates ? ArcEntryMap::None : m_entries.findNext(next)) {
            const StoredState state =
                CompareWithEntry(sourceOf(name), m_entries[next], m_entries.linkTarget(next), m_hasCrc32, m_cancel);
            if (state == StoredState::Missing) continue;
            entry = next;
            return state;
        }
        return StoredState::Missing;
    }

    // Of the states that a tar archive has of one file, the last is what an extraction brings.
    uint32_t find(std::string_view path) const {
        uint32_t entry = m_entries.find(path);
        for (uint32_t next = entry; m_hasStates && next != ArcEntryMap::None; next = m_entries.findNext(next))
            entry = next;
        return entry;
    }

    const ArcEntryMap& m_entries;
    const ArcSources& m_sources;
    const std::string& m_folder;
    const bool m_hasStates;
    const bool m_hasCrc32;  // that can be relied on; LZH keeps a checksum of 16 bits
    const bool m_isNew;     // else checksums only tell what the data should be, not what has become of them
    const std::atomic<bool>& m_cancel;
    std::vector<Found> m_undecided;
    std::vector<Found> m_equal;                 // by their checksums, in an archive that had some of them before
    std::map<fs::path, std::string> m_renamed;  // entries by their sources
};

constexpr std::string_view UnpackedView = "--unpacked";

// A tar archive may have been packed as it is, "a.tar" into "a.tar.gz".
bool mayBeInnerTar(const ArcFile& file, const ArcSources& sources) {
    return file.type == ArchiveTypeCode::Tar && sources.names.size() == 1 &&
           EqualNoCase(fs::path(sources.names.front().path).extension().string(), ".tar");
}

bool isNameless(const ArcFile& archive, const ArcSources& sources, const ArcEntryMap& entries, bool isUnpacked) {
    const bool isOneFile = archive.type == ArchiveTypeCode::Tar && (isUnpacked || isSingleStream(archive.tarKind));
    const bool hasName = archive.tarKind == TarArchiveKind::Gz || archive.tarKind == TarArchiveKind::TarGz;
    return isOneFile && !hasName && entries.size() == 1 && sources.names.size() == 1;
}

// `view`: what of a packed tar archive counts as its contents.
ArcResult compareWith(const ArcFile& file, const ArcSources& sources, const std::string& folder,
                      ArcOperation& operation, bool isNew, std::string_view view) {
    const std::vector<std::string> everything{"--all", std::string(view)};  // whatever the settings hide
    ArcResult result;
    std::shared_ptr<ArcEntryMap> entries;
    ArcFile now = file;
    now.stamp = {};  // it has just been written
    const int listed = GetArc().ReadArchiveList(now, operation, entries, everything);
    if (listed != ArcDone || !entries) {
        result.code = listed == ArcDone ? ArcFailed : listed;
        for (const ArcName& name : sources.names) result.failures.push_back(Verification::notStored(name));
        return result;
    }
    // What has become of the data of an archive that may have been there for long only decoding tells.
    const bool hasCrc32 = now.type != ArchiveTypeCode::Lzh && (isNew || isWritable(now.type));
    const bool hasStates = now.type == ArchiveTypeCode::Tar;
    Verification verification(*entries, sources, folder, hasStates, hasCrc32, isNew, operation.cancel);
    if (isNameless(now, sources, *entries, view == UnpackedView)) verification.takeOnlyEntry();
    RunOnWorker(
        [&] {
            std::error_code reason;
            if (FlushArchive(now.path, reason)) {
                verification.compare(result.failures);
                return;
            }
            result.failures.push_back({now.path, SystemErrorText(reason)});
            for (const ArcName& name : sources.names) result.failures.push_back(Verification::notStored(name));
        },
        &operation.cancel);
    ArcCommand test = GetArc().MakeCommand(OperationKind::Test, now);
    test.names = verification.namesToTest();
    if (!test.names.empty() && !operation.cancel) {
        // Its failures are told with the others, and its log and counts are not those of what was stored.
        const QScopedValueRollback kind(operation.kind, OperationKind::Test);
        const QScopedValueRollback log(operation.log);
        const QScopedValueRollback counts(operation.counts);
        verification.takeTest(GetArc().Command(test, operation), result.failures);
    }
    ArcCommand decode = GetArc().MakeCommand(OperationKind::ToWorkFolder, now);
    decode.names = verification.namesToDecode();
    std::ranges::copy(everything, std::back_inserter(decode.switches));
    if (!decode.names.empty() && !operation.cancel) {
        DecodedSums decoded(decode.names);
        GetArc().Command(decode, operation, &decoded);
        RunOnWorker([&] { verification.compareDecoded(decoded, result.failures); }, &operation.cancel);
    }
    result.code = operation.cancel ? ArcCancelled : result.failures.empty() ? ArcDone : ArcSomeFailed;
    return result;
}

}  // namespace

ArcResult CArc::VerifyStored(const ArcFile& file, const ArcSources& sources, const std::string& folder,
                             ArcOperation& operation, bool isNew) {
    if (file.type == ArchiveTypeCode::Ftp) return VerifyUploaded(file, sources, folder, operation);
    if (mayBeInnerTar(file, sources)) {
        ArcResult result = compareWith(file, sources, folder, operation, isNew, UnpackedView);
        if (result.code == ArcDone || operation.cancel) return result;
    }
    ArcResult result = compareWith(file, sources, folder, operation, isNew, "--inside");
    const bool isTold = !isNew && !isWritable(file.type);  // that such an archive cannot be changed
    if (!isTold && result.code == ArcSomeFailed) TellFailures(MakeCommand(OperationKind::Test, file), result);
    return result;
}
