#include "common/files/fresh_stamp.h"

#include <sys/ioctl.h>

#include <chrono>
#include <cstdint>
#include <optional>

#include "common/files/windows_share.h"

namespace {

// The size that the server tells for the name. As long as a file on a Windows share is open here, the kernel gives that
// one for its name, also when another machine has put a new one in its place. It hands this question on as it is.
std::optional<uint64_t> sizeOnServer(const std::string& path) {
    constexpr uint32_t aboutFile = 1, standardInformation = 5;
    struct {
        uint32_t about = aboutFile, information = standardInformation, more = 0, flags = 0;
        uint32_t answerLength = 3 * sizeof(uint64_t), inputLength = 0;
        uint64_t allocated = 0, size = 0, linksAndFlags = 0;  // the answer
    } query;
    constexpr unsigned long queryInformation = _IOWR(0xCF, 7, uint32_t[6]);
    const Descriptor file(open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    if (!file || ioctl(file.get(), queryInformation, &query) != 0) return std::nullopt;  // SMB 1 has no such question
    return query.size;
}

}  // namespace

bool IsFileUnchanged(const std::string& path, const FileStamp& then) {
    FileStamp now = FreshFileStamp(path);
    const bool isOnShare = IsOnWindowsShare(path);
    if (isOnShare && sizeOnServer(path).value_or(now.size) != now.size) return false;
    if (now == then) return true;
    // The server of a Windows share sets the time of the last write again when it closes the file. The kernel lets it
    // do that a second or more after the writer has closed it here.
    constexpr FileTime latestClose = std::chrono::nanoseconds(std::chrono::seconds(5)).count();
    const bool isLittleLater = now.writeTime > then.writeTime && now.writeTime - latestClose <= then.writeTime;
    if (!isLittleLater || !isOnShare) return false;
    now.writeTime = then.writeTime;
    return now == then;
}
