#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

enum class HashCrc { None, Crc32, Crc16 };  // what stands below each SHA-256

struct HashWatcher {
    std::function<void(uint64_t bytes)> sized = {};  // of all files, before the first is read
    std::function<void(const std::string& name, size_t number, size_t count)> begins = {};
    std::function<void(uint64_t bytes)> advanced = {};
    const std::atomic<bool>* cancel = nullptr;
};

struct HashListing {
    std::string text;                   // lines end with CR LF; empty: there was no file
    std::vector<std::string> failures;  // each with its path and the reason
    bool cancelled = false;
    bool isWhole() const { return !text.empty() && failures.empty() && !cancelled; }
};

// Name, size and digest of each file in natural order, and for several files those of all their data together. Folders
// are walked, without following links to other folders. A file that cannot be read is listed with the reason in place
// of a digest, and then there is no digest of the whole. The paths are full ones. Takes long: call it on a worker.
HashListing HashFiles(const std::vector<std::string>& paths, HashCrc crc, const HashWatcher& watcher = {});
