#include "engine/formats/cab/folder_output.h"

#include <algorithm>
#include <list>

#include "common/text/texts.h"
#include "engine/formats/cab/cab_handler.h"

namespace {

class FolderOutput {
public:
    FolderOutput(EngineRun& run, EntrySink& sink, const Cabinet& cabinet, std::vector<uint32_t> files,
                 const std::vector<bool>& comesAgain)
        : run(run), sink(sink), cabinet(cabinet), comesAgain(comesAgain) {
        std::stable_sort(files.begin(), files.end(), [&](uint32_t a, uint32_t b) {
            const CabFile &first = cabinet.files()[a], &second = cabinet.files()[b];
            return std::pair(first.offset, first.size) < std::pair(second.offset, second.size);
        });
        for (const uint32_t index : files) place(index);
    }

    uint64_t length() const { return stretches.empty() ? 0 : stretches.back().end(); }

    bool take(std::string_view piece) {
        while (next < stretches.size() && stretches[next].at < position + piece.size()) {
            const Stretch& stretch = stretches[next];
            const uint64_t from = std::max(stretch.at, position), to = std::min(stretch.end(), position + piece.size());
            write(stretch, piece.substr(static_cast<size_t>(from - position), static_cast<size_t>(to - from)));
            if (to < stretch.end()) break;
            for (EntrySink::File& file : begun) file.keep();
            begun.clear();
            ++next;
        }
        position += piece.size();
        run.advance(piece.size());
        return !run.cancelled();
    }

    void giveUp(const std::string& reason) {
        begun.clear();
        for (; next < stretches.size(); ++next) {
            for (const uint32_t index : stretches[next].files) refuse(index, reason);
        }
    }

private:
    // A stretch of the folder's data. Some makers store equal files once.
    struct Stretch {
        uint64_t at;
        uint32_t size;
        std::vector<uint32_t> files;
        uint64_t end() const { return at + size; }
    };

    void place(uint32_t index) {
        const CabFile& file = cabinet.files()[index];
        if (file.size == 0) {
            whole(index, {});
        } else if (!stretches.empty() && stretches.back().at == file.offset && stretches.back().size == file.size) {
            stretches.back().files.push_back(index);
        } else if (file.offset < length()) {
            refuse(index, GetText(Str::ArchiveIsBroken));
        } else {
            stretches.push_back({file.offset, file.size, {index}});
        }
    }

    OutputItem itemOf(uint32_t index) const {
        const CabFile& file = cabinet.files()[index];
        const ArcEntry facts = CabFacts(file, index);
        OutputItem item;
        item.path = file.path;
        item.index = index;
        item.size = file.size;
        item.writeTime = facts.writeTime;
        item.timeKind = facts.timeKind;
        item.mode = facts.mode;
        item.attributes = facts.attributes;
        item.comesAgain = comesAgain[index];
        return item;
    }

    void write(const Stretch& stretch, std::string_view bytes) {
        if (bytes.size() == stretch.size) {  // no need to collect it
            for (const uint32_t index : stretch.files) whole(index, bytes);
            return;
        }
        if (begun.empty()) {
            for (const uint32_t index : stretch.files) {
                run.item(cabinet.files()[index].path);
                begun.emplace_back(sink, itemOf(index));
            }
        }
        for (EntrySink::File& file : begun) file.write(bytes);
    }

    void whole(uint32_t index, std::string_view contents) {
        const OutputItem item = itemOf(index);
        run.item(item.path);
        sink.whole(item, contents);
    }

    void refuse(uint32_t index, const std::string& reason) {
        if (!run.cancelled()) sink.damaged(itemOf(index), reason, "error!   ", " (deleted)");
    }

    EngineRun& run;
    EntrySink& sink;
    const Cabinet& cabinet;
    const std::vector<bool>& comesAgain;
    std::vector<Stretch> stretches;
    size_t next = 0;
    uint64_t position = 0;
    std::list<EntrySink::File> begun;  // of one stretch
};

}  // namespace

std::string CabTroubleText(CabData trouble) {
    return GetText(trouble == CabData::Unsupported ? Str::FormatNotSupported : Str::ArchiveIsBroken);
}

void ExtractCabFolder(EngineRun& run, EntrySink& sink, const Cabinet& cabinet, size_t folder,
                      std::vector<uint32_t> files, const std::vector<bool>& comesAgain) {
    FolderOutput target(run, sink, cabinet, std::move(files), comesAgain);
    if (target.length() == 0) return;
    const CabFolder& data = cabinet.folders()[folder];
    CabBlockReader blocks(cabinet, data);
    const CabData end =
        UnpackCabFolder(blocks, data, target.length(), [&](std::string_view piece) { return target.take(piece); });
    if (end != CabData::Good) target.giveUp(CabTroubleText(end));
}
