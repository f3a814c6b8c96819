#include "engine/formats/cab/unpacked_folders.h"

#include <fcntl.h>

#include <filesystem>

#include "common/files/folders.h"
#include "common/files/hash.h"
#include "common/files/safe_file.h"
#include "common/files/work_folders.h"
#include "common/text/texts.h"
#include "engine/frontend/disk_places.h"

UnpackedFolders::~UnpackedFolders() {
    std::error_code reason;
    if (!name.empty() && !chosen) RemoveFolderTree(std::filesystem::path(name).parent_path(), reason);
}

bool UnpackedFolders::open() {
    std::error_code reason;
    const std::filesystem::path work = run.command.workFolder;
    if (work.empty())
        name = GetUniqueTempPath("decode", "folders", reason);
    else
        name = chosen.emplace(work / (Xxh64Text(run.command.archive) + ".cab"), reason).path / "folders";
    if (!reason) file.reset(::open(name.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    if (!file && !reason) reason = lastError();
    if (reason) run.abort(run.command.archive, SystemErrorText(reason));
    return !reason;
}

UnpackedFolders::Data UnpackedFolders::add(const Cabinet& cabinet, uint32_t folder, uint64_t length) {
    Data data{size};
    if (!file && !open()) return data;
    CabBlockReader blocks(cabinet, cabinet.folders()[folder]);
    UnpackCabFolder(blocks, cabinet.folders()[folder], length, [&](std::string_view piece) {
        std::error_code reason;
        if (!WriteAll(file.get(), piece, reason)) run.abort(run.command.archive, SystemErrorText(reason));
        size += piece.size();
        return !run.cancelled();
    });
    data.length = size - data.at;
    return data;
}
