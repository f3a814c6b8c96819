/*
 * Unpacks cabinet folders one behind another into a single file and notes for each where its data
 * begins and which stretches of it are sound. The first add creates the file and later ones write
 * on from where the last stopped, so m_size and the file position have to move together. A failure
 * to create, write or seek is told to the run by abort, not by the returned Data.
 */
#include "engine/formats/cab/unpacked_folders.h"

#include <fcntl.h>
#include <unistd.h>

#include <filesystem>

#include "common/files/folders.h"
#include "common/files/hash.h"
#include "common/files/safe_file.h"
#include "common/files/work_folders.h"
#include "common/text/texts.h"
#include "engine/frontend/disk_places.h"

UnpackedFolders::~UnpackedFolders() {
    std::error_code reason;
    // An empty name means that open never ran. With m_chosen set, the folder is not removed here.
    if (!m_name.empty() && !m_chosen) RemoveFolderTree(std::filesystem::path(m_name).parent_path(), reason);
}

bool UnpackedFolders::open() {
    std::error_code reason;
    const std::filesystem::path work = m_run.command.workFolder;
    if (work.empty())
        m_name = GetUniqueTempPath("decode", "folders", reason);
    else
        m_name = m_chosen.emplace(work / (Xxh64Text(m_run.command.archive) + ".cab"), reason).path / "folders";
    // O_EXCL refuses a file that is there already, and 0600 keeps other users out.
    if (!reason) m_file.reset(::open(m_name.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    if (!m_file && !reason) reason = lastError();
    if (reason) m_run.abort(m_run.command.archive, SystemErrorText(reason));
    return !reason;
}

UnpackedFolders::Data UnpackedFolders::add(const Cabinet& cabinet, uint32_t folder, uint64_t length) {
    Data data{m_size};
    if (!m_file && !open()) return data;
    CabBlockReader blocks(cabinet, cabinet.folders()[folder]);
    const auto take = [&](std::string_view piece) {
        std::error_code reason;
        if (!WriteAll(m_file.get(), piece, reason)) m_run.abort(m_run.command.archive, SystemErrorText(reason));
        data.sound.sound(piece.size());
        return !m_run.cancelled();
    };
    // A hole keeps the place of what is lost.
    const auto pass = [&](size_t lost) {
        // A seek alone does not lengthen the file: after a hole at the very end it stays shorter
        // than m_size until something is written behind it.
        if (lseek(m_file.get(), static_cast<off_t>(lost), SEEK_CUR) < 0)
            m_run.abort(m_run.command.archive, SystemErrorText(lastError()));
        data.sound.lost(lost);
    };
    UnpackCabFolder(blocks, cabinet.folders()[folder], length, take, pass);
    m_size += data.sound.length();
    return data;
}
