#include "engine/formats/sevenzip/update.h"

#include <unordered_set>

#include "common/text/texts.h"
#include "engine/formats/sevenzip/position.h"

namespace sz {

namespace {

// What the engine calls while it writes.
class Writing final : public Served<UpdateCallback, WritePassword, ReadPassword> {
public:
    Writing(EngineRun& run, const Archive* old, const ChangePlan& plan, const std::optional<std::string>& password)
        : run(run), old(old), plan(plan), password(password), taken(plan.items.size()) {}

    Result SetTotal(uint64_t bytes) override { return position.total(bytes, plan.items.size()); }
    Result SetCompleted(const uint64_t* bytes) override { return position.reached(bytes); }

    Result GetUpdateItemInfo(uint32_t index, int32_t* newData, int32_t* newProperties, uint32_t* oldIndex) override {
        const ChangePlan::Item& item = plan.items[index];
        const bool isFresh = item.fresh != ChangePlan::None;
        if (newData) *newData = isFresh;
        if (newProperties) *newProperties = isFresh || item.renamed != ChangePlan::None;
        if (oldIndex) *oldIndex = item.old;
        return state();
    }

    Result GetProperty(uint32_t index, uint32_t property, Value* value) override {
        return guarded([&] {
            const ChangePlan::Item& item = plan.items[index];
            if (property == IsAnti)
                OwnValue::set(*value, false);
            else if (item.fresh != ChangePlan::None)
                give(plan.fresh[item.fresh], property, *value);
            else if (property == Path && item.renamed != ChangePlan::None)
                OwnValue::set(*value, std::string_view(plan.paths[item.renamed]));
            else if (old)
                return (*old)->GetProperty(item.old, property, value);
            return Ok;
        });
    }

    Result GetStream(uint32_t index, SequentialInStream** stream) override {
        return guarded([&] {
            *stream = nullptr;
            const NewItem& item = plan.fresh[plan.items[index].fresh];
            run.item(item.path);
            if (item.isFolder || state() != Ok) return state();
            Ref<SequentialInStream> source;
            if (item.source.empty() || !item.linkTarget.empty()) {
                source = Ref<SequentialInStream>(make<TextReader>(item.linkTarget).get());
            } else {
                std::error_code reason;
                reading = FileReader::open(item.source, reason);
                if (!reading) {
                    run.failed(item.source, SystemErrorText(reason));
                    left.insert(index);
                    return item.replaces ? Failed : Left;  // the old entry is not given away for nothing
                }
                current = index;
                reading->countInto(taken[index]);
                source = Ref<SequentialInStream>(reading.get());
            }
            *stream = source.release();
            return Ok;
        });
    }

    Result SetOperationResult(int32_t) override { return state(); }

    Result CryptoGetTextPassword2(int32_t* isDefined, Text* text) override {
        *isDefined = password.has_value();
        return CryptoGetTextPassword(text);
    }
    Result CryptoGetTextPassword(Text* text) override {
        return guarded([&] {
            *text = newText(password.value_or(""));
            return Ok;
        });
    }

    // The archive is complete. Empty files and folders have no stream, so nothing was told of them before.
    void tell() const {
        for (uint32_t index = 0; index < plan.items.size(); ++index) {
            if (plan.items[index].fresh == ChangePlan::None || left.contains(index)) continue;
            const NewItem& item = plan.fresh[plan.items[index].fresh];
            const bool isFile = !item.isFolder && !item.source.empty() && item.linkTarget.empty();
            const uint64_t size = isFile ? taken[index] : item.size;
            run.done({"Compressing  ", item.path, item.isFolder ? "/" : ""},
                     item.isFolder ? EngineRun::Kind::Folder : EngineRun::Kind::File, size);
            // It is in the archive as it was read. Files that the system makes up say 0.
            if (size != item.size && item.size) run.failed(item.source, SourceChangedText);
        }
    }

    // The source that could not be read to its end.
    bool reportSource() const {
        if (!reading || !reading->trouble()) return false;
        run.failed(plan.fresh[plan.items[current].fresh].source, SystemErrorText(reading->trouble()));
        return true;
    }

private:
    Result state() const { return position.state(); }

    static void give(const NewItem& item, uint32_t property, Value& value) {
        switch (property) {
            case Path:
                return OwnValue::set(value, std::string_view(item.path));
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

    EngineRun& run;
    const Archive* const old;
    const ChangePlan& plan;
    const std::optional<std::string>& password;
    std::vector<uint64_t> taken;  // bytes of each item's source
    Ref<FileReader> reading;
    uint32_t current = 0;
    std::unordered_set<uint32_t> left;  // items whose source could not be opened
    Position position{run};
};

}  // namespace

bool writeArchive(EngineRun& run, const Ref<OutArchive>& writer, const Archive* old, const ChangePlan& plan,
                  const std::optional<std::string>& password, const Ref<FileWriter>& out) {
    const auto callback = make<Writing>(run, old, plan, password);
    const Result result = writer->UpdateItems(out.get(), static_cast<uint32_t>(plan.items.size()), callback.get());
    if (result == Ok) callback->tell();
    if (result == Ok || run.cancelled()) return result == Ok;
    if (out->trouble())
        run.failed(run.command.archive, SystemErrorText(out->trouble()));
    else if (!callback->reportSource())
        run.failed(run.command.archive, GetText(Str::SomeErrorOccurred));
    return false;
}

}  // namespace sz
