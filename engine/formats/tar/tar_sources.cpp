#include "engine/formats/tar/tar_sources.h"

#include <fcntl.h>

#include <algorithm>
#include <atomic>
#include <memory>

#include "common/process/parallel.h"
#include "engine/codecs/file_part.h"
#include "engine/frontend/disk_places.h"

namespace {

constexpr int64_t smallFile = 256 * 1024;
constexpr size_t ahead = 128;

FileTime timeOf(const statx_timestamp& time) {
    return FromUnixTime(time.tv_sec, time.tv_nsec);
}

std::string diskPath(const ArcCommand& command, const std::string& name) {
    return command.baseFolder.empty() || name.starts_with('/') ? name : command.baseFolder + "/" + name;
}

// Below the folder in the archive, without parts that could lead out of a destination.
std::string storedName(const ArcCommand& command, const std::string& name) {
    std::string stored;
    for (const std::string& text : {command.outputFolder, name}) {
        for (size_t start = 0; start < text.size();) {
            const size_t end = std::min(text.find('/', start), text.size());
            const std::string part = text.substr(start, end - start);
            start = end + 1;
            if (part.empty() || part == "." || part == "..") continue;
            stored += (stored.empty() ? "" : "/") + part;
        }
    }
    return stored;
}

std::string linkTarget(const std::string& path, std::error_code& trouble) {
    std::string target(4096, 0);
    const ssize_t length = readlink(path.c_str(), target.data(), target.size());
    if (length < 0) trouble = lastError();
    target.resize(length < 0 ? 0 : static_cast<size_t>(length));
    return target;
}

}  // namespace

TarSources::TarSources(const ArcCommand& command, bool keepsLinks, unsigned threads)
    : command(command),
      threads(threads),
      keepsLinks(keepsLinks),
      plainModes(std::ranges::find(command.switches, "-g") != command.switches.end()),
      tasks(std::min(threads, 4u)) {
    for (const ArcName& name : command.names) names.push_back(name.path);
}

uint64_t TarSources::totalSize() {
    std::atomic<uint64_t> total = 0;
    constexpr size_t piece = 256;
    RunParallel((names.size() + piece - 1) / piece, threads, [&](size_t part, unsigned) {
        uint64_t size = 0;
        for (size_t i = part * piece; i < std::min(names.size(), (part + 1) * piece); ++i) {
            struct stat status {};
            const bool isFile = fstatat(AT_FDCWD, diskPath(command, names[i]).c_str(), &status,
                                        keepsLinks ? AT_SYMLINK_NOFOLLOW : 0) == 0 &&
                                S_ISREG(status.st_mode);
            if (isFile) size += static_cast<uint64_t>(status.st_size);
        }
        total += size;
        return true;
    });
    return total;
}

TarSource TarSources::load(const std::string& name) const {
    TarSource source;
    source.path = diskPath(command, name);
    source.item.name = storedName(command, name);
    struct statx status {};
    const int links = keepsLinks ? AT_SYMLINK_NOFOLLOW : 0;
    if (statx(AT_FDCWD, source.path.c_str(), links, STATX_BASIC_STATS | STATX_BTIME, &status) != 0) {
        source.trouble = lastError();
        return source;
    }
    const bool isFile = S_ISREG(status.stx_mode);
    if (isFile) {  // what is open stays the same file, and its facts are those of now
        source.file.reset(open(source.path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC | (keepsLinks ? O_NOFOLLOW : 0)));
        if (!source.file ||
            statx(source.file.get(), "", AT_EMPTY_PATH, STATX_BASIC_STATS | STATX_BTIME, &status) != 0) {
            source.trouble = lastError();
            return source;
        }
    }
    TarItem& item = source.item;
    item.mode = status.stx_mode & 07777;
    item.user = status.stx_uid;
    item.group = status.stx_gid;
    item.readTime = timeOf(status.stx_atime);
    item.writeTime = timeOf(status.stx_mtime);
    if (status.stx_mask & STATX_BTIME) item.createTime = timeOf(status.stx_btime);
    source.device = uint64_t{status.stx_dev_major} << 32 | status.stx_dev_minor;
    source.inode = status.stx_ino;
    if (plainModes) item.mode = S_ISDIR(status.stx_mode) ? 0755 : 0644;
    if (S_ISDIR(status.stx_mode)) {
        item.type = '5';
        item.name += '/';
    } else if (S_ISLNK(status.stx_mode)) {
        item.type = '2';
        item.target = linkTarget(source.path, source.trouble);
    } else if (!S_ISREG(status.stx_mode)) {
        source.trouble = std::make_error_code(std::errc::not_supported);
    } else {
        source.names = status.stx_nlink;
        item.size = static_cast<int64_t>(status.stx_size);
        if (item.size > smallFile) return source;
        source.contents.resize(static_cast<size_t>(item.size));
        if (ReadAt(source.file.get(), 0, source.contents.data(), source.contents.size())) source.file.reset();
    }
    return source;
}

std::optional<TarSource> TarSources::next() {
    for (; begun < names.size() && waiting.size() < ahead; ++begun) {
        auto work = std::make_shared<std::packaged_task<TarSource()>>([this, at = begun] { return load(names[at]); });
        waiting.push_back(work->get_future());
        tasks.add([work] { (*work)(); });
    }
    if (waiting.empty()) return std::nullopt;
    TarSource source = waiting.front().get();
    waiting.pop_front();
    return source;
}
