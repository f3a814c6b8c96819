/*
 * Extracts or tests the items of a RAR archive. The directory is read first and gives a fixed
 * list; then the wanted items are chosen and their paths announced to the sink. After that one or
 * more passes read the archive from its beginning and match what the reader gives with the list by
 * path. Damage or a new password ends a pass, and the next one opens a new reader and goes on
 * behind, or at, that item. At the end the outcome is worked out from the failures, the damage and
 * the state of the directory.
 */
#include <sys/stat.h>

#include <algorithm>

#include "common/archives/volumes.h"
#include "common/process/parallel.h"
#include "common/text/texts.h"
#include "engine/bridge/library.h"
#include "engine/codecs/inflate.h"
#include "engine/formats/rar/rar_handler.h"
#include "engine/formats/rar/unrar_library.h"
#include "engine/frontend/entry_sink.h"
#include "engine/frontend/links_alone.h"
#include "engine/frontend/program_report.h"
#include "engine/frontend/selection.h"

namespace {

constexpr EntryWords words = {"Extracting  ", "Testing    ", "skipped    "};

// Holds the state of one run across its passes. An item is known by its place in `m_items`, and
// `m_wanted` and `m_comesAgain` use the same places, so the list must not change once the
// directory is read.
class Job {
public:
    explicit Job(EngineRun& run) : m_run(run), m_sink(run, words, WorkerCount()), m_testing(m_sink.isTesting()) {}

    // A damaged directory is no reason to stop: what was found in it is still read, and finish()
    // adds the damage to the result. Any other failure is returned at once.
    int all() {
        const int code = ReadRarDirectory(m_run, m_items, m_password);
        if (code != ArcDone && code != ArcDamaged) return code;
        // A password that is known already has opened the headers, so damage found later is not
        // blamed on it.
        m_accepted = m_password.has_value();
        m_isDirectorySound = code == ArcDone;
        m_run.log((m_testing ? "Processing archive : " : "Extracting from archive : ") + m_run.command.archive + "\n");
        if (const std::string note = LeadingDataNote(m_run.file()); m_testing && !note.empty()) m_run.log(note);
        const uint64_t bytes = choose();
        m_run.start(bytes, static_cast<uint32_t>(std::count(m_wanted.begin(), m_wanted.end(), true)));
        if (!m_sink.begin() || !m_sink.hasRoom(bytes)) return ArcFailed;
        m_comesAgain.resize(m_items.size());
        // All paths are announced before the first is written, so the sink can tell for each
        // whether it comes again. Where a file is read just for its links, their names are
        // announced instead of its own.
        for (uint32_t index = 0; index < m_items.size(); ++index) {
            const RarItem& item = m_items[index];
            if (!m_wanted[index]) continue;
            const auto links = m_linksAlone.find(index);
            if (links != m_linksAlone.end()) {
                for (const uint32_t link : links->second) m_comesAgain[link] = m_sink.expect(m_items[link].path);
            } else if (item.isFolder()) {
                m_sink.expectFolder(item.path, index, item.facts.mode);
            } else {
                m_comesAgain[index] = m_sink.expect(item.path);
            }
        }
        // A pass answers with the place to go on at, or with the size of the list when there is
        // nothing left to do.
        for (size_t first = 0; first < m_items.size() && !m_run.cancelled();) first = pass(first);
        m_sink.finish();
        return finish(code);
    }

private:
    uint64_t choose() {
        Selection selection(m_run.command.names, [this](uint32_t index) { return !m_items[index].isFolder(); });
        std::vector<std::string_view> paths;
        for (const RarItem& item : m_items) paths.push_back(item.path);
        selection.settle(paths);
        std::vector<uint32_t> chosen;
        for (uint32_t index = 0; index < m_items.size(); ++index) {
            // An item that is left out stays so even when it is named.
            if (!m_items[index].isLeftOut && selection.wants(m_items[index].path, index)) chosen.push_back(index);
        }
        ReportNotFound(m_run, selection.notFound());
        // When everything is wanted, the file with the contents is extracted anyway and its links
        // can refer to it.
        if (!selection.everything())
            m_linksAlone = TakeLinksAlone(chosen, paths, [this](uint32_t index) {
                return m_items[index].isHardLink ? m_items[index].link : std::string();
            });
        for (auto& [file, links] : m_linksAlone)  // no copy may become another name of the first one
            std::stable_partition(links.begin(), links.end(), [this](uint32_t link) { return !m_items[link].isCopy; });
        m_wanted.resize(m_items.size());
        uint64_t bytes = 0;
        for (const uint32_t index : chosen) {
            m_wanted[index] = true;
            // A size below zero is unknown and counts as nothing.
            const uint64_t size = static_cast<uint64_t>(std::max<int64_t>(m_items[index].facts.size, 0));
            // Stops at the largest number instead of wrapping round: with 5 left to the limit, an
            // item of 10 bytes adds 5.
            bytes += std::min(size, UINT64_MAX - bytes);
        }
        return bytes;
    }

    // Reads what is wanted from item `first` on. Answers with the item at which the next pass goes on: a reader that
    // met damage or a wrong password is of no more use.
    size_t pass(size_t first) {
        const auto reader = OpenRar(m_run, m_password, RarWalk::Contents);
        RarItem found;
        // The new reader starts at the front, so the count does too. Items before `first` are
        // walked over again but neither written nor reported twice.
        size_t index = 0;
        // In a solid archive even passing over the rest would take long.
        const auto end = static_cast<size_t>(m_wanted.rend() - std::find(m_wanted.rbegin(), m_wanted.rend(), true));
        // `end` is one behind the last wanted item, and 0 when nothing is wanted. An item that is
        // cut also stops the loop, and miss() reports it below.
        for (; reader && index < end && !m_items[index].isCut && !m_run.cancelled(); ++index) {
            RarStep step = reader->next(found);
            // Here the reader failed between items and cannot name one, so all that is still
            // wanted is handled as missed.
            if (step == RarStep::End || step == RarStep::Damaged || step == RarStep::Cut) break;
            if (step == RarStep::Good) {
                // If the reader gives the item three places further on, the three in between were
                // lost and are reported before this one is taken.
                for (const size_t place = placeOf(found, index); index < place; ++index) miss(index, first);
                if (index < first || !m_wanted[index]) continue;
                step = take(*reader, found, static_cast<uint32_t>(index));
            }
            const std::string& path = m_items[index].path;
            // As long as no password has opened anything, damage in an encrypted item may just
            // mean a wrong password.
            const bool mayBeLocked = m_items[index].isEncrypted() && !m_accepted;
            if (step == RarStep::Locked || (step == RarStep::Damaged && mayBeLocked))
                return unlock(index) ? index : index + 1;
            if (step == RarStep::Stopped) return index + 1;
            if (step == RarStep::Cut) {
                refuse(path, VolumeMissingText);
                // This item has been reported, so the loop at the end must begin behind it.
                ++index;
                break;
            }
            if (step == RarStep::Unsupported) {
                m_run.lacks("UnRAR64.dll");
                refuse(path, "暗号化されています。");
            }
            if (step != RarStep::Damaged) continue;
            // A stored item needs no decoder, so a failure there is real damage even without the
            // library.
            if (lacksDecoder() && m_items[index].method != RarMethodText(0)) {
                needLibrary(path);
            } else {
                refuse(path, GetText(m_items[index].isEncrypted() ? Str::BrokenOrWrongPassword : Str::ArchiveIsBroken));
                m_damaged = true;
            }
            constexpr int mostPasses = 100;
            // Each new pass walks over everything in front again, so an archive with very many
            // damaged items would take ever longer. After the hundredth the rest is given up as
            // missed.
            if (++m_passes < mostPasses) return index + 1;
            ++index;
            break;
        }
        // Also reached when no reader could be opened; `index` is then 0 and every wanted item
        // from `first` on is reported.
        for (; index < m_items.size() && !m_run.cancelled(); ++index) miss(index, first);
        return m_items.size();
    }

    // What the reader gave stands here in the list, which may have more items.
    size_t placeOf(const RarItem& found, size_t from) const {
        // The search is short, so one odd name cannot make a great part of the list count as lost.
        // Without a match the item is taken for the one at `from`. Of equal paths the nearest
        // wins.
        constexpr size_t furthest = 100;
        for (size_t at = from; at < m_items.size() && at - from < furthest; ++at) {
            if (m_items[at].path == found.path) return at;
        }
        return from;
    }

    void miss(size_t index, size_t first) {
        if (index < first || !m_wanted[index]) return;
        // The order goes from the surest reason to the vaguest: a missing volume, a missing
        // decoder, and damage only when neither explains it.
        if (m_items[index].isCut) return refuse(m_items[index].path, VolumeMissingText);
        if (lacksDecoder()) return needLibrary(m_items[index].path);
        refuse(m_items[index].path, GetText(Str::ArchiveIsBroken));
        m_damaged = true;
    }

    // libarchive knows only a part of RAR's methods, and fails for the others as it does for damage.
    bool lacksDecoder() const { return m_isDirectorySound && !UnrarLibrary::find(); }

    void needLibrary(const std::string& path) {
        m_run.lacks("UnRAR64.dll");
        refuse(path, "UnRAR ライブラリがないため、展開も破損の確認もできません。");
    }

    // Another password, or everything encrypted is left out from here on.
    bool unlock(size_t index) {
        std::string next;
        if (m_run.password(m_items[index].path, m_password, next) == EngineRun::Answer::Given) {
            m_password = std::move(next);
            return true;
        }
        // pass() goes on behind `index`, so the later encrypted items are settled here. Taking
        // them off the wanted ones keeps the user from being asked again for each.
        for (size_t other = index + 1; other < m_items.size() && !m_run.cancelled(); ++other) {
            if (!m_wanted[other] || !m_items[other].isEncrypted()) continue;
            m_wanted[other] = false;
            m_run.skipped();
            m_run.failed(m_items[other].path, GetText(Str::WrongPassword));
        }
        return false;
    }

    void refuse(const std::string& path, const std::string& reason) {
        m_run.refused({"Error !  ", path, "  " + reason}, reason);
    }

    OutputItem describe(uint32_t index) const {
        const RarItem& item = m_items[index];
        OutputItem described;
        described.path = item.path;
        described.index = index;
        described.size = item.facts.size;
        described.writeTime = item.facts.writeTime;
        described.timeKind = item.facts.timeKind;
        described.mode = item.facts.mode;
        described.attributes = item.facts.attributes;
        described.comesAgain = m_comesAgain[index];
        described.isCopy = item.isCopy;
        return described;
    }

    // `item` comes from the directory and `found` from the reader. Contents are read only for what
    // is neither a folder nor a link with a known target.
    RarStep take(RarReader& reader, const RarItem& found, uint32_t index) {
        const RarItem& item = m_items[index];
        if (const auto links = m_linksAlone.find(index); links != m_linksAlone.end())
            return takeForLinks(reader, item, links->second);
        OutputItem described = describe(index);
        m_run.item(item.path);
        if (item.isFolder()) {
            m_sink.folder(described);
            return RarStep::Good;
        }
        // Links of older archives are known by only one of the two, and an encrypted target by none.
        const RarItem& link = item.link.empty() && !item.isEncrypted() ? found : item;
        // The library gives no target for such a link. Writing its contents would leave an
        // ordinary file in its place, so it is refused; testing writes nothing and may go on.
        if (link.link.empty() && S_ISLNK(item.facts.mode) && reader.checksContents() && !m_testing) {
            refuse(item.path, "リンク先を読み取れませんでした。");
            return RarStep::Good;
        }
        if (link.link.empty()) return takeContents(reader, item, described);
        // This target comes from a reader that does not check contents, so it has to fit the
        // directory's entry. Otherwise a damaged target would become a link to somewhere else.
        if (&link == &found && !reader.checksContents() && !found.isHardLink && !found.isTargetOf(item))
            return RarStep::Damaged;
        if (link.isHardLink)
            m_sink.hardLink(described, link.link);
        else
            m_sink.link(described, link.link);
        return RarStep::Good;
    }

    // Gives the contents to the first link and makes the others from it. With "b" as a hard link
    // and "c" as a copy of "a", "b" is written from the data of "a", and "c" then follows as a
    // copy of "b".
    RarStep takeForLinks(RarReader& reader, const RarItem& file, const std::vector<uint32_t>& links) {
        OutputItem first = describe(links[0]);
        // The contents are those of the file, so its size counts and not that of the link's entry.
        first.size = file.facts.size;
        m_run.item(first.path);
        const RarStep step = takeContents(reader, file, first);
        // After a failure there is no first file that the others could refer to.
        for (size_t other = 1; step == RarStep::Good && other < links.size(); ++other)
            m_sink.hardLink(describe(links[other]), first.path);
        return step;
    }

    // The reader has to pass also what is left out.
    RarStep takeContents(RarReader& reader, const RarItem& item, const OutputItem& described) {
        // libarchive takes what is encrypted for damaged. A password would be asked for again and again.
        if (item.isEncrypted() && !reader.checksContents()) return RarStep::Unsupported;
        // What is written counts only after keep(). Each early return below leaves it out, so no
        // damaged or half file stays.
        EntrySink::File file(m_sink, described);
        uint64_t length = 0;
        uint32_t crc = 0;
        // libarchive looks at this sum only where it has to decode. The UnRAR library always does, and for encrypted
        // items, whose sums depend on the password, there is no other reader.
        const bool hasOwnSum = !item.blake2sp.empty() && !reader.checksContents();
        const auto hasher = hasOwnSum ? sz::Library::find().blake2sp() : sz::Ref<sz::Hasher>();
        // Without a hasher the long sum is not compared, and the size and the short sum have to
        // do.
        if (hasher) hasher->Init();
        const RarStep step = reader.read([&](std::string_view piece) {
            m_run.advance(piece.size());
            length += piece.size();
            if (!reader.checksContents()) crc = Crc32(crc, piece);
            if (hasher) hasher->Update(piece.data(), static_cast<uint32_t>(piece.size()));
            // A failed write alone does not stop the reader; it stops when the run is cancelled as
            // well.
            return file.write(piece) || !m_run.cancelled();
        });
        if (step != RarStep::Good) return step;
        if (!reader.checksContents() && !isWhole(item, length, crc)) return RarStep::Damaged;
        if (hasher && !isSumOf(item, *hasher.get())) return RarStep::Damaged;
        // Older archives take any password for an empty item.
        if (length > 0 && item.isEncrypted() && m_password && !std::exchange(m_accepted, true))
            m_run.passwordAccepted(*m_password);
        file.keep();
        return RarStep::Good;
    }

    // Also false when a volume of a set is missing.
    static bool isWhole(const RarItem& item, uint64_t length, uint32_t crc) {
        const ArcEntry& facts = item.facts;
        // A size below zero is unknown and a sum of 0 means that none is given; neither is
        // compared.
        return (facts.size < 0 || length == static_cast<uint64_t>(facts.size)) && (facts.crc == 0 || crc == facts.crc);
    }

    static bool isSumOf(const RarItem& item, sz::Hasher& hasher) {
        // The buffer has the length of the hasher's digest, which Final() fills. A stored sum of
        // another length is unequal.
        std::string sum(hasher.GetDigestSize(), 0);
        hasher.Final(reinterpret_cast<uint8_t*>(sum.data()));
        return sum == item.blake2sp;
    }

    int finish(int code) {
        const int outcome = m_run.outcome();
        if (outcome == ArcCancelled) m_run.log("\naborted.");
        if (outcome == ArcPasswordWrong) m_run.log("\n" + GetText(Str::WrongPassword));
        // Files behind the damage are not even known. Without this only those that failed would seem to be lost.
        if (outcome == ArcSomeFailed && !m_isDirectorySound && m_run.command.names.empty())
            m_run.failed(m_run.command.archive, NamelessLossText);
        // All known items came out, but the directory was broken, so there may have been more.
        // Success would hide this.
        if (!m_testing && outcome == ArcDone && !m_isDirectorySound) {
            m_run.failed(m_run.command.archive, GetText(Str::ArchiveIsBroken));
            return ArcDamaged;
        }
        // For extracting the outcome is final here. Testing goes on, as there damage outweighs a
        // partial failure: one bad item gives ArcDamaged, where extracting gives ArcSomeFailed.
        if (!m_testing || outcome == ArcCancelled || outcome == ArcPasswordWrong) return outcome;
        if (m_damaged || code == ArcDamaged) {
            m_run.log("\n" + GetText(m_isDirectorySound ? Str::ArchiveIsBroken : Str::HeaderBroken));
            return ArcDamaged;
        }
        if (outcome == ArcDone) m_run.log("\n" + GetText(Str::NoErrors));
        return outcome;
    }

    EngineRun& m_run;
    EntrySink m_sink;
    // Declared behind the sink, because members are set up in this order and the value is asked
    // from the sink.
    const bool m_testing;
    std::vector<RarItem> m_items;
    std::vector<bool> m_wanted, m_comesAgain;
    LinksAlone m_linksAlone;
    // The password given last, which may still be wrong. `m_accepted` tells whether it has proved
    // itself.
    std::optional<std::string> m_password;
    bool m_accepted = false;  // the password has opened something
    bool m_isDirectorySound = true, m_damaged = false;
    // Counts the passes that ended with damage. Those that ended for a password are not counted.
    int m_passes = 0;
};

}  // namespace

int ReadRarItems(EngineRun& run) {
    return Job(run).all();
}
