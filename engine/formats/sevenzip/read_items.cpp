#include <sys/stat.h>

#include <algorithm>
#include <optional>

#include "common/files/hash.h"
#include "common/process/parallel.h"
#include "common/text/texts.h"
#include "engine/formats/sevenzip/archive.h"
#include "engine/formats/sevenzip/handler.h"
#include "engine/formats/sevenzip/outcome.h"
#include "engine/formats/sevenzip/password_proof.h"
#include "engine/formats/sevenzip/position.h"
#include "engine/formats/sevenzip/settings.h"
#include "engine/frontend/attributes.h"
#include "engine/frontend/entry_sink.h"
#include "engine/frontend/links_alone.h"
#include "engine/frontend/program_report.h"
#include "engine/frontend/selection.h"

namespace sz {

namespace {

constexpr EntryWords words = {"Extracting  ", "Testing     ", "Skipping    ", "CreateDir   "};

// Takes the contents of one item, also for its digest when there is one to compare with. A file that cannot take them
// is no reason to keep the others from theirs.
class Destination final : public Served<SequentialOutStream> {
public:
    Destination(EntrySink& sink, const OutputItem& item, CCalcHash* hash) : file(sink, item), m_hash(hash) {}
    Result Write(const void* data, uint32_t size, uint32_t* processed) override {
        return guarded([&] {
            const std::string_view bytes(static_cast<const char*>(data), size);
            if (processed) *processed = size;
            if (m_hash) m_hash->Update(bytes);
            file.write(bytes);
            return Ok;
        });
    }
    EntrySink::File file;

private:
    CCalcHash* const m_hash;
};

// The same for a test.
class Digesting final : public Served<SequentialOutStream> {
public:
    explicit Digesting(CCalcHash& hash) : m_hash(hash) {}
    Result Write(const void* data, uint32_t size, uint32_t* processed) override {
        if (processed) *processed = size;
        m_hash.Update({static_cast<const char*>(data), size});
        return Ok;
    }

private:
    CCalcHash& m_hash;
};

// What the engine calls while it reads the wanted items; possibly on threads of its own, but for one item at a time.
class Reading final : public Served<ExtractCallback, ReadPassword> {
public:
    Reading(EngineRun& run, const Archive& archive, EntrySink& sink, const std::vector<uint32_t>& items,
            const LinksAlone& linksAlone)
        : wantedItems(static_cast<uint32_t>(items.size())),
          m_run(run),
          m_archive(archive),
          m_sink(sink),
          m_linksAlone(linksAlone) {
        m_comesAgain.resize(archive.count());
        for (const uint32_t index : items) {
            const auto links = linksAlone.find(index);
            if (links != linksAlone.end()) {
                for (const uint32_t link : links->second) m_comesAgain[link] = sink.expect(archive.path(link));
            } else if (archive.value(index, IsFolder).asTruth()) {
                sink.expectFolder(archive.path(index), index, archive.facts(index).mode);
            } else {
                m_comesAgain[index] = sink.expect(archive.path(index));
            }
        }
    }

    Result SetTotal(uint64_t bytes) override { return m_position.total(bytes, wantedItems); }
    Result SetCompleted(const uint64_t* bytes) override { return m_position.reached(bytes); }

    Result GetStream(uint32_t index, SequentialOutStream** stream, int32_t mode) override {
        return guarded([&] {
            *stream = nullptr;
            m_item = {};
            m_destination = {};
            m_wanted = mode != Skip;
            if (!m_wanted || state() != Ok) return state();
            const auto links = m_linksAlone.find(index);
            describe(links == m_linksAlone.end() ? index : links->second[0]);
            m_run.item(m_item.path);
            if (links == m_linksAlone.end())
                prepare(index);
            else
                prepareFor(links->second, index);
            *stream = Ref<SequentialOutStream>(m_destination.get()).release();
            if (m_wanted && m_sink.isTesting() && hasDigest()) *stream = make<Digesting>(m_hash).release();
            return state();
        });
    }

    Result PrepareOperation(int32_t) override { return state(); }

    Result SetOperationResult(int32_t outcome) override {
        return guarded([&] {
            const Ref<Destination> written = std::exchange(m_destination, {});
            if (!std::exchange(m_wanted, false)) return state();
            // Nothing tells a wrong password from damaged data but that another item could be read with it.
            if (outcome != Good && outcome != UnsupportedMethod && m_isEncrypted && !accepted) {
                locked = m_item.index;
                return Aborted;
            }
            if (outcome == Good && m_isEncrypted && !accepted && password && m_item.size > 0) {
                m_run.passwordAccepted(*password);
                accepted = true;
            }
            finish(outcome, written);
            return state();
        });
    }

    Result CryptoGetTextPassword(Text* text) override {
        return guarded([&] {
            if (!password) {
                std::string answer;
                if (m_run.password(m_item.path, std::nullopt, answer) != EngineRun::Answer::Given) return Aborted;
                password = std::move(answer);
            }
            *text = newText(*password);
            return Ok;
        });
    }

    std::optional<std::string> password;
    bool accepted = false;           // it has opened an item
    std::optional<uint32_t> locked;  // the item that it did not open
    const uint32_t wantedItems;
    uint32_t errors = 0;

private:
    Result state() const { return m_position.state(); }

    void describe(uint32_t index) {
        const ArcEntry facts = m_archive.facts(index);
        m_item.path = m_archive.path(index);
        m_item.index = index;
        m_item.size = facts.size;
        m_item.writeTime = facts.writeTime;
        m_item.mode = facts.mode;
        m_item.attributes = facts.attributes;
        m_item.timeKind = facts.timeKind;
        m_item.comesAgain = m_comesAgain[index];
        if (m_run.has("-ol")) m_item.comment = m_archive.comment(index);
        m_isFolder = facts.kind & EntryFolder;
        m_isEncrypted = facts.encryption != EncryptState::None;
    }

    void prepare(uint32_t index) {
        if (m_isFolder) return passOver([&] { m_sink.folder(m_item); });
        const std::string unreadable = m_archive.whyUnreadable(index);
        if (!unreadable.empty()) return passOver([&] { refuse(unreadable, UnsupportedMethod); });
        if (m_sink.isTesting()) return;
        if (IsDeviceOrPipe(m_item.mode)) return passOver([&] { m_sink.special(m_item); });
        const std::string target = m_archive.linkTarget(index), other = m_archive.hardLinkTarget(index);
        if (!other.empty()) return passOver([&] { m_sink.hardLink(m_item, other); });
        if (!target.empty()) return passOver([&] { m_sink.link(m_item, target); });
        receive();
    }

    void prepareFor(const std::vector<uint32_t>& links, uint32_t file) {
        const OutputItem first = m_item;
        for (size_t other = 1; other < links.size(); ++other) {
            describe(links[other]);
            m_sink.hardLink(m_item, first.path);
        }
        m_item = first;
        m_item.size = m_archive.facts(file).size;
        if (!m_sink.isTesting()) receive();
    }

    void receive() {
        m_destination = make<Destination>(m_sink, m_item, hasDigest() ? &m_hash : nullptr);
        if (!m_destination->file.begin()) passOver([&] { m_destination = {}; });
    }

    template <typename Work>
    void passOver(Work work) {
        work();
        m_wanted = false;
    }

    void refuse(const std::string& reason, int32_t outcome) {
        m_sink.damaged(m_item, reason, m_sink.isTesting() ? words.tested : words.extracted,
                       std::string("\t\tError : ") + OutcomeWords(outcome));
        ++errors;
    }

    bool hasDigest() const { return !m_archive.sha256().empty(); }

    void finish(int32_t outcome, const Ref<Destination>& written) {
        if (outcome == Good && hasDigest() && m_hash.FinalHex() != m_archive.sha256()) outcome = SumWrong;
        // Cpio archives have sums of files alone, and the engine expects one of each link.
        if (outcome == SumWrong && m_archive.format() == SevenZipFormatId::Cpio && S_ISLNK(m_item.mode)) outcome = Good;
        // Recovered setup files are filled up to the end of their last cluster, behind the length that they name.
        if (outcome == DataFollow && m_archive.format() == SevenZipFormatId::MsLz) outcome = Good;
        if (outcome == Good && m_sink.isTesting() && m_archive.isPackage() &&
            !m_archive.isReadable(m_run, m_item.index))
            outcome = DataDamaged;
        if (outcome != Good) {
            refuse(OutcomeReason(outcome, m_isEncrypted), outcome);
        } else if (written) {
            written->file.keep();
        } else {
            m_sink.tested(m_item, m_item.size < 0 ? 0 : static_cast<uint64_t>(m_item.size));
        }
    }

    EngineRun& m_run;
    const Archive& m_archive;
    EntrySink& m_sink;
    const LinksAlone& m_linksAlone;
    std::vector<bool> m_comesAgain;
    OutputItem m_item;
    CCalcHash m_hash;  // of this one
    Ref<Destination> m_destination;
    bool m_wanted = false, m_isFolder = false, m_isEncrypted = false;
    Position m_position{m_run};
};

std::vector<uint32_t> choose(EngineRun& run, const Archive& archive, LinksAlone& linksAlone) {
    std::vector<std::string> paths;
    for (uint32_t index = 0; index < archive.count(); ++index) paths.push_back(archive.path(index));
    Selection selection(run.command.names, [&](uint32_t index) { return !(archive.facts(index).kind & EntryFolder); });
    if (!selection.everything()) selection.settle({paths.begin(), paths.end()});
    std::vector<uint32_t> chosen;
    for (uint32_t index = 0; index < archive.count(); ++index) {
        if (archive.isListed(index, paths[index]) && selection.wants(paths[index], index)) chosen.push_back(index);
    }
    ReportNotFound(run, selection.notFound());
    if (!selection.everything())
        linksAlone = TakeLinksAlone(chosen, {paths.begin(), paths.end()},
                                    [&](uint32_t index) { return archive.hardLinkTarget(index); });
    return chosen;
}

// The chapters of an ARJ archive hold states of its files, which must reach the disk in their order. Each has a label,
// "<<<001>>>". In other ARJ archives files of one name are several files, as where the paths were left out.
bool hasChapters(const Archive& archive) {
    if (archive.format() != SevenZipFormatId::Arj) return false;
    for (uint32_t index = 0; index < archive.count(); ++index) {
        if (archive.value(index, IsBesideFile).asTruth() && archive.text(index, Path).starts_with("<<<")) return true;
    }
    return false;
}

}  // namespace

// All items in one call, so that a solid block is decoded once. Only a password that does not fit makes another call,
// which goes on with the item where that showed.
int readItems(EngineRun& run) {
    Archive archive;
    const int code = archive.open(run);
    if (code != ArcDone) return code;
    if (archive.format() == SevenZipFormatId::SevenZip) {
        if (const auto settings = archive.as<Settings>()) readingSettings(run).apply(*settings.get());
    }
    run.log("Processing archive: " + run.command.archive + "\n");
    if (const std::string note = LeadingDataNote(run.file()); run.command.letter == 't' && !note.empty()) run.log(note);
    LinksAlone linksAlone;
    std::vector<uint32_t> items = choose(run, archive, linksAlone);
    const bool hasStates = hasChapters(archive);
    EntrySink sink(run, words, hasStates ? 0 : WorkerCount(), hasStates ? SamePath::NewerState : SamePath::Rivals);
    if (!sink.begin()) return ArcFailed;

    const auto reading = make<Reading>(run, archive, sink, items, linksAlone);
    reading->password = archive.namesPassword();
    reading->accepted = reading->password.has_value();
    const auto isEncrypted = [&](uint32_t index) { return archive.needsPassword(index); };
    if (!reading->password) {
        const auto first = std::find_if(items.begin(), items.end(), isEncrypted);
        if (first != items.end()) reading->locked = *first;
    }
    // Damage in the first encrypted item would look like a wrong password.
    if (archive.format() == SevenZipFormatId::SevenZip && !reading->locked) archive.file().readOn();
    while (!items.empty() && !run.cancelled()) {
        if (const auto locked = std::exchange(reading->locked, std::nullopt)) {
            std::string next;
            if (run.password(archive.path(*locked), reading->password, next) == EngineRun::Answer::Given) {
                reading->password = std::move(next);
            } else {  // then all encrypted ones are left out; the question has named this one
                for (const uint32_t item : items) {
                    if (run.cancelled() || item == *locked || !isEncrypted(item)) continue;
                    run.skipped();
                    run.failed(archive.path(item), GetText(Str::WrongPassword));
                }
                std::erase_if(items, isEncrypted);
                continue;
            }
        }
        const Result result =
            archive->Extract(items.data(), static_cast<uint32_t>(items.size()), sink.isTesting(), reading.get());
        if (!reading->locked) {
            const std::error_code& unread = archive.file().trouble();
            if ((result != Ok || unread) && !run.cancelled())
                run.failed(run.command.archive, unread ? SystemErrorText(unread) : GetText(Str::ArchiveIsBroken));
            break;
        }
        std::erase_if(items, [&](uint32_t item) { return item < *reading->locked; });  // these are done
        if (archive.format() == SevenZipFormatId::SevenZip && reading->password &&
            opensItsBlock(run, archive, *reading->locked, *reading->password)) {
            run.passwordAccepted(*reading->password);
            reading->accepted = true;
            reading->locked.reset();
        }
    }
    sink.finish();
    if (reading->errors && !run.cancelled()) run.log("\nErrors: " + std::to_string(reading->errors));
    if (!archive.isDamaged() || run.cancelled()) {
        if (run.outcome() != ArcDone || !archive.lacksEnd()) return ArcDone;
        run.log("\n" + GetText(Str::EndMarkMissing));
        return sink.isTesting() ? ArcEndMarkMissing : ArcDone;
    }
    run.log("\n" + GetText(Str::ArchiveIsBroken));
    run.failed(run.command.archive, GetText(Str::ArchiveIsBroken));
    return ArcDamaged;
}

}  // namespace sz
