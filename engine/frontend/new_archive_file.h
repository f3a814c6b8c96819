#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "common/files/safe_file.h"
#include "engine/frontend/run.h"

// Why an archive is not changed that ends before its file does.
inline constexpr const char* DataBehindText =
    "書庫の後ろに別のデータがあります。変更すると失われるため、この書庫は変更できません。";

// The archive that takes the old one's place: written beside it from front to end and put there by one rename. Until
// then the old one stays as it is, whatever happens. Every refusal is in the result already.
class NewArchiveFile {
public:
    // A repair leaves the old one alone: its result is a new file, the command's first target or one beside the
    // archive.
    // `closeOld` closes whatever the handler has open of the old archive (see SafeFile::commit). It is called when all
    // has been copied, and nothing is read from there afterwards.
    explicit NewArchiveFile(EngineRun& run, std::function<void()> closeOld = {});

    bool open();  // false also when the old archive must not be changed
    int descriptor() const { return m_file->descriptor(); }
    std::string path() const { return m_file->path(); }  // until commit()

    // The next bytes are [from, to) of an old archive. Stretches that follow one another are copied as one.
    bool copy(int old, uint64_t from, uint64_t to);
    bool write(std::string_view bytes);
    bool writeAt(uint64_t place, std::string_view bytes);  // a header whose numbers were not known before
    uint64_t position() const { return m_at + (m_copyTo - m_copyFrom); }
    bool rewind(uint64_t to);  // what stands from there on is dropped

    bool clearSignature();  // a changed program must not claim to be signed

    // Gives it the time that switches and settings want, and its place. `newest` is that of its newest entry.
    int commit(FileTime newest);
    int removeOld();  // nothing is left to store

private:
    bool copyAll();
    void backUp();  // the old one
    bool fail(const std::error_code& reason);

    EngineRun& m_run;
    const std::function<void()> m_closeOld;
    const bool m_isRepair;
    const std::string m_target;
    std::optional<SafeFile> m_file;
    bool m_exists = false;
    uint64_t m_at = 0;
    int m_copied = -1;  // the old archive whose bytes wait to be copied
    uint64_t m_copyFrom = 0, m_copyTo = 0;
};

// Letter j: the archive without the program in front. With a name, that file is the program and the command's archive
// is made. `isArchive` tells whether one of the family begins there.
int CutProgramOff(EngineRun& run, const std::function<bool(const std::string& path, uint64_t begin)>& isArchive);

// Whether the command's archive is still the one that the run began with, or still missing. Other programs know nothing
// of our lock, and what they stored meanwhile must not be replaced. False: the run is aborted with the reason.
bool IsArchiveUnchanged(EngineRun& run);
