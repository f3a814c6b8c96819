#include "engine/formats/sevenzip/update.h"

#include <algorithm>
#include <mutex>
#include <unordered_map>
#include <unordered_set>

#include "common/base/last_error.h"
#include "common/files/file_stamp.h"
#include "common/files/open_below.h"
#include "common/files/sqlite_files.h"
#include "common/text/texts.h"
#include "engine/codecs/file_part.h"
#include "engine/formats/sevenzip/position.h"
#include "engine/frontend/read_source.h"

namespace sz {

namespace {

// What the engine calls while it writes.
class Writing final : public Served<UpdateCallback, WritePassword, ReadPassword> {
public:
    Writing(EngineRun& run, const Archive* old, const ChangePlan& plan, const std::optional<std::string>& password)
        : m_run(run), m_old(old), m_plan(plan), m_password(password), m_sources(plan.items.size()) {
        for (uint32_t index = 0; index < plan.items.size(); ++index) {
            if (plan.items[index].fresh == ChangePlan::None) continue;
            const NewItem& item = plan.fresh[plan.items[index].fresh];
            const auto isItsEnd = [&](std::string_view ending) { return item.source.ends_with(ending); };
            if (isFile(item) && std::ranges::any_of(SqliteChangesEndings, isItsEnd)) m_journals[item.source] = index;
        }
    }

    Result SetTotal(uint64_t bytes) override {
        return guarded([&] {
            if (m_position.total(bytes, m_plan.items.size()) == Ok) keepJournalsAlone();
            return state();
        });
    }
    Result SetCompleted(const uint64_t* bytes) override { return m_position.reached(bytes); }

    Result GetUpdateItemInfo(uint32_t index, int32_t* newData, int32_t* newProperties, uint32_t* oldIndex) override {
        const ChangePlan::Item& item = m_plan.items[index];
        const bool isFresh = item.fresh != ChangePlan::None;
        if (newData) *newData = isFresh;
        if (newProperties) *newProperties = isFresh || item.renamed != ChangePlan::None;
        if (oldIndex) *oldIndex = item.old;
        return state();
    }

    Result GetProperty(uint32_t index, uint32_t property, Value* value) override {
        return guarded([&] {
            const ChangePlan::Item& item = m_plan.items[index];
            if (item.fresh != ChangePlan::None)
                give(m_plan.fresh[item.fresh], property, *value);
            else if (property == Path && item.renamed != ChangePlan::None)
                OwnValue::set(*value, std::string_view(m_plan.paths[item.renamed]));
            else if (m_old)
                return (*m_old)->GetProperty(item.old, property, value);
            return Ok;
        });
    }

    Result GetStream(uint32_t index, SequentialInStream** stream) override {
        return guarded([&] {
            *stream = nullptr;
            const NewItem& item = m_plan.fresh[m_plan.items[index].fresh];
            std::error_code& reason = m_sources[index].trouble;
            Descriptor file = isFile(item) ? open(index, item, reason) : Descriptor();
            struct stat status {};
            const FileStamp begun = file && fstat(file.get(), &status) == 0 ? StampOf(status) : FileStamp{};
            m_run.item(item.path);
            if (item.isFolder || state() != Ok) return state();
            Ref<SequentialInStream> source;
            if (!isFile(item)) {
                source = Ref<SequentialInStream>(make<TextReader>(item.linkTarget).get());
            } else {
                // What Windows has encrypted on its disks opens, and only then refuses to be read.
                char first = 0;
                if (file && ReadSource(m_run, file.get(), 0, &first, 1) < 0) reason = lastError();
                const int database = file && IsSqliteDatabase(file.get()) ? file.get() : -1;
                const auto reader = reason ? Ref<FileReader>() : FileReader::of(std::move(file), reason);
                if (reason) {
                    m_left.insert(index);
                    return Left;
                }
                reader->noteIn(m_sources[index], begun);
                const auto end = [this, &item, index, database] {
                    m_sources[index].isChanged |= IsHalfWritten(m_run, database);
                    keepJournals(item.source);
                };
                if (database >= 0) reader->atEnd(end);
                source = Ref<SequentialInStream>(reader.get());
            }
            *stream = source.release();
            return Ok;
        });
    }

    Result SetOperationResult(int32_t) override { return state(); }

    Result CryptoGetTextPassword2(int32_t* isDefined, Text* text) override {
        // This one is for new entries. Old ones that are packed again stay encrypted without it.
        const bool staysPlain = m_run.command.password && m_run.command.password->empty();
        *isDefined = m_password && (!staysPlain || (m_old && m_old->namesPassword()));
        return CryptoGetTextPassword(text);
    }
    Result CryptoGetTextPassword(Text* text) override {
        return guarded([&] {
            *text = newText(m_password.value_or(""));
            return Ok;
        });
    }

    // Whatever could not be read goes out of the plan, and what it was to replace stays there. False when the archive
    // does not match: it holds the beginning of such a file, or lacks an old entry.
    bool settle(ChangePlan& plan) {
        std::vector<ChangePlan::Item> items;
        bool matches = true;
        for (uint32_t index = 0; index < plan.items.size(); ++index) {
            const ChangePlan::Item& item = plan.items[index];
            const std::error_code& trouble = m_sources[index].trouble;
            if (!trouble) {
                items.push_back(item);
                continue;
            }
            const NewItem& unread = plan.fresh[item.fresh];
            m_run.failed(unread.source, SystemErrorText(trouble));
            matches = matches && m_left.contains(index) && !unread.replaces;
            if (unread.replaces) items.push_back({.old = item.replaced});
            for (const uint32_t old : unread.namesakes) items.push_back({.old = old});
        }
        if (matches) tell();
        plan.items = std::move(items);
        return matches;
    }

private:
    Descriptor open(uint32_t index, const NewItem& item, std::error_code& reason) {
        {
            const std::lock_guard hold(m_turn);
            if (auto kept = m_kept.extract(index)) return std::move(kept.mapped());
        }
        return OpenFoundFile(item.source, item.followed, reason);
    }

    // The last changes of an SQLite database fit only the state of it that was just read. The engine sorts files by
    // their kinds, and asks for these much later: by then the database may have got them, and others stand there.
    void keepJournals(const std::string& database) {
        for (const std::string_view ending : SqliteChangesEndings) {
            const auto journal = m_journals.find(std::string(database).append(ending));
            if (journal != m_journals.end()) keep(journal->second);
        }
    }

    // Those of databases that are not read again, since the archive has their present state.
    void keepJournalsAlone() {
        if (m_journals.empty()) return;
        std::unordered_set<std::string_view> sources;
        for (const NewItem& item : m_plan.fresh) sources.insert(item.source);
        for (const auto& [journal, index] : m_journals) {
            const std::string database = DatabaseBeside(journal);
            if (!database.empty() && !sources.contains(database)) keep(index);
        }
    }

    void keep(uint32_t journal) {
        if (!mayKeepMore()) return;
        const NewItem& item = m_plan.fresh[m_plan.items[journal].fresh];
        std::error_code reason;  // then it is read in its turn, which tells why it cannot be
        const Descriptor file = OpenFoundFile(item.source, item.followed, reason);
        Descriptor copy = file ? CopyOfSource(m_run, file.get(), reason) : Descriptor();
        const std::lock_guard hold(m_turn);
        if (!reason) m_kept[journal] = std::move(copy);
    }

    bool mayKeepMore() {
        constexpr size_t mostOpen = 500;  // of the 1024 that a program usually may have
        const std::lock_guard hold(m_turn);
        return m_kept.size() < mostOpen;
    }

    // The archive is complete. Empty files and folders have no stream, so nothing was told of them before.
    void tell() {
        for (uint32_t index = 0; index < m_plan.items.size(); ++index) {
            if (m_plan.items[index].fresh == ChangePlan::None || m_sources[index].trouble) continue;
            const NewItem& item = m_plan.fresh[m_plan.items[index].fresh];
            const uint64_t size = isFile(item) ? m_sources[index].bytes : item.size;
            m_run.done({"Compressing  ", item.path, item.isFolder ? "/" : ""},
                       item.isFolder ? EngineRun::Kind::Folder : EngineRun::Kind::File, size);
            // It is in the archive as it was read. One that had grown by its turn, as a log does, is whole.
            const bool isMissing = isFile(item) && size == 0 && item.size == 0 && HasContents(item.source);
            if (size < item.size || isMissing || m_sources[index].isChanged)
                m_run.failed(item.source, SourceChangedText);
        }
    }

    static bool isFile(const NewItem& item) {
        return !item.isFolder && !item.source.empty() && item.linkTarget.empty();
    }

    Result state() const { return m_position.state(); }

    static void give(const NewItem& item, uint32_t property, Value& value) {
        switch (property) {
            case Path:
                return OwnValue::set(value, std::string_view(item.path));
            case IsAnti:
                return OwnValue::set(value, false);
            case IsFolder:
                return OwnValue::set(value, item.isFolder);
            case Size:
                return OwnValue::set(value, item.size);
            case Attributes:
                return OwnValue::set(value, item.attributes);
            case WriteTime:
                return OwnValue::setTime(value, item.writeTime);
            case CreateTime:
                return OwnValue::setTime(value, item.createTime);
            default:
                return;
        }
    }

    EngineRun& m_run;
    const Archive* const m_old;
    const ChangePlan& m_plan;
    const std::optional<std::string>& m_password;
    std::vector<FileReader::Outcome> m_sources;  // of each item
    std::unordered_set<uint32_t> m_left;         // items whose source could not be opened
    // What may belong to SQLite databases: its place by its source, and its copy from when the database was read.
    std::unordered_map<std::string, uint32_t> m_journals;
    std::unordered_map<uint32_t, Descriptor> m_kept;
    std::mutex m_turn;  // files of a ZIP archive are read by several threads
    Position m_position{m_run};
};

}  // namespace

bool writeArchive(EngineRun& run, const Ref<OutArchive>& writer, const Archive* old, ChangePlan& plan,
                  const std::optional<std::string>& password, const Ref<FileWriter>& out) {
    const auto adds = [&] {
        return std::ranges::any_of(plan.items, [](const auto& item) { return item.fresh != ChangePlan::None; });
    };
    const bool isToAdd = adds();
    constexpr int mostTries = 3;  // where files go all the time there would be no end to it
    for (int tries = 1;; ++tries) {
        const auto callback = make<Writing>(run, old, plan, password);
        Result result = writer->UpdateItems(out.get(), static_cast<uint32_t>(plan.items.size()), callback.get());
        const bool isMade = result == Ok && callback->settle(plan);
        if (result == Ok && isToAdd && !adds()) return false;
        if (isMade) return true;
        if (result == Ok && tries == mostTries) return false;
        if (result == Ok) result = out->SetSize(0);
        if (result == Ok) result = out->Seek(0, SEEK_SET, nullptr);
        if (result == Ok) continue;
        if (!run.cancelled())
            run.failed(run.command.archive,
                       out->trouble() ? SystemErrorText(out->trouble()) : GetText(Str::SomeErrorOccurred));
        return false;
    }
}

}  // namespace sz
