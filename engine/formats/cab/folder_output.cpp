#include "engine/formats/cab/folder_output.h"

#include <algorithm>
#include <list>

#include "common/text/texts.h"
#include "engine/formats/cab/cab_handler.h"

namespace {

constexpr uint32_t small = 4 * 1024 * 1024;  // up to here contents are complete before anything is on disk

class FolderOutput {
public:
    FolderOutput(EngineRun& run, Extraction& output, const Cabinet& cabinet, std::vector<uint32_t> files)
        : run(run), output(output), cabinet(cabinet) {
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
            finish(stretch);
            ++next;
        }
        position += piece.size();
        run.advance(piece.size());
        return !run.cancelled();
    }

    void giveUp(const std::string& reason) {
        opened.clear();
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
            store(index, {});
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
        return item;
    }

    void write(const Stretch& stretch, std::string_view bytes) {
        if (stretch.size <= small) {
            if (bytes.size() == stretch.size)
                whole = bytes;  // no need to collect it
            else
                whole = collected.append(bytes);
            return;
        }
        if (!isOpen) {
            isOpen = true;
            for (const uint32_t index : stretch.files) {
                run.item(cabinet.files()[index].path);
                if (auto file = output.create(itemOf(index)))
                    opened.push_back({index, std::move(*file)});
                else
                    run.log("Skipped  " + cabinet.files()[index].path);
            }
        }
        std::erase_if(opened, [&](Opened& each) {
            std::error_code reason;
            if (each.file.write(bytes, reason)) return false;
            refuse(each.index, SystemErrorText(reason));
            return true;
        });
    }

    void finish(const Stretch& stretch) {
        if (stretch.size <= small) {
            for (const uint32_t index : stretch.files) store(index, whole);
            collected.clear();
            return;
        }
        for (Opened& each : opened) {
            std::error_code reason;
            if (each.file.keep(reason))
                run.log("Extracted   " + cabinet.files()[each.index].path);
            else
                refuse(each.index, SystemErrorText(reason));
        }
        opened.clear();
        isOpen = false;
    }

    void store(uint32_t index, std::string_view contents) {
        const OutputItem item = itemOf(index);
        run.item(item.path);
        run.log((output.store(item, contents) ? "Extracted   " : "Skipped  ") + item.path);
    }

    void refuse(uint32_t index, const std::string& reason) {
        if (run.cancelled()) return;
        run.failed(cabinet.files()[index].path, reason);
        run.log("error!   " + cabinet.files()[index].path + " (deleted)");
    }

    struct Opened {
        uint32_t index;
        OutputFile file;
    };

    EngineRun& run;
    Extraction& output;
    const Cabinet& cabinet;
    std::vector<Stretch> stretches;
    size_t next = 0;
    uint64_t position = 0;
    std::string collected;     // of a small stretch
    std::string_view whole;    // all of it
    std::list<Opened> opened;  // of a large one
    bool isOpen = false;
};

}  // namespace

std::string CabTroubleText(CabData trouble) {
    return GetText(trouble == CabData::Unsupported ? Str::FormatNotSupported : Str::ArchiveIsBroken);
}

void ExtractCabFolder(EngineRun& run, Extraction& output, const Cabinet& cabinet, size_t folder,
                      std::vector<uint32_t> files) {
    FolderOutput target(run, output, cabinet, std::move(files));
    if (target.length() == 0) return;
    const CabFolder& data = cabinet.folders()[folder];
    CabBlockReader blocks(cabinet, data);
    const CabData end =
        UnpackCabFolder(blocks, data, target.length(), [&](std::string_view piece) { return target.take(piece); });
    if (end != CabData::Good) target.giveUp(CabTroubleText(end));
}
