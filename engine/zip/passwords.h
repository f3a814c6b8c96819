#pragma once

#include <functional>
#include <optional>
#include <string>

#include "engine/frontend/run.h"
#include "engine/zip/reader.h"

// Reads encrypted entries, with each password that the run knows or is told until one fits. One for each thread.
class ZipPasswords {
public:
    ZipPasswords(EngineRun& run, ZipReader& reader) : m_run(run), m_reader(reader) {}

    // `contents` reads the entry and is called again for each password. Stopped: the entry is left out, and the result
    // says so already.
    ZipState read(const ZipEntry& entry, const std::string& path, const std::function<ZipState()>& contents);

    const std::string& accepted() const { return m_current; }  // as bytes; what opened the last encrypted entry

private:
    // Of an archive with several passwords, the one that has opened other entries may be wrong here and pass all the
    // same. Whether one of the others is right.
    bool fitsAnother(const std::function<ZipState()>& attempt);

    EngineRun& m_run;
    ZipReader& m_reader;
    std::string m_current, m_proven;        // as bytes; `proven` has opened an entry that holds data
    std::optional<std::string> m_unproven;  // the last one given, as long as it has not
};
