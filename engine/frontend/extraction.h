#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "common/files/descriptor.h"
#include "common/files/disk_names.h"
#include "common/files/times.h"
#include "engine/frontend/run.h"

// What is known of an entry when it goes to disk.
struct OutputItem {
    std::string path;                 // as the archive lists it
    uint32_t index = UINT32_MAX;
    int64_t size = -1;
    FileTime writeTime = NoTime;
    uint32_t mode = 0;                // Unix mode with type bits, 0: none stored
    uint16_t attributes = 0;
};

// A file on its way to disk. It appears under its name only when keep() is called; otherwise nothing stays.
class OutputFile {
public:
    OutputFile(OutputFile&&) = default;
    ~OutputFile();
    bool write(std::string_view bytes, std::error_code& reason);
    int descriptor() const { return file.get(); }
    bool keep(std::error_code& reason);  // complete and its check is right

private:
    friend class Extraction;
    OutputFile() = default;
    Descriptor folder, file;
    std::string name, partName;
    OutputItem item;
    bool restoreMode = true, replace = false;
};

// Where the entries of one command arrive: below the output folder whatever they are called, by the command's overwrite
// rule. Every family extracts through this. Calls may come from several threads.
class Extraction {
public:
    explicit Extraction(EngineRun& run);
    bool ready() const { return static_cast<bool>(root); }  // else the reason is in the result

    // Nothing when the entry is left out: skipped, refused or cancelled; the result says so already.
    std::optional<OutputFile> create(const OutputItem& item);
    // For contents that are in memory and checked: one write, no intermediate name where none was before.
    bool store(const OutputItem& item, std::string_view contents);
    void folder(const OutputItem& item);
    void link(const OutputItem& item, std::string target);          // made last
    void hardLink(const OutputItem& item, std::string otherEntry);  // made last
    void finish();                                                  // links, then the times of folders

private:
    struct Deferred {
        OutputItem item;
        std::string target;
        enum { Folder, Link, HardLink } kind;
    };
    struct Place;
    std::optional<Place> place(const OutputItem& item);

    EngineRun& run;
    Descriptor root;
    DiskRules rules = DiskRules::Unix;
    std::mutex lock;
    std::unordered_set<std::string> written;
    std::vector<Deferred> deferred;
};
