#include "common/files/fresh_stamp.h"

#include <chrono>

#include "common/files/windows_share.h"

bool IsFileUnchanged(const std::string& path, const FileStamp& then) {
    FileStamp now = FreshFileStamp(path);
    if (now == then) return true;
    // The server of a Windows share sets the time of the last write again when it closes the file. The kernel lets it
    // do that a second or more after the writer has closed it here.
    constexpr FileTime latestClose = std::chrono::nanoseconds(std::chrono::seconds(5)).count();
    const bool isLittleLater = now.writeTime > then.writeTime && now.writeTime - latestClose <= then.writeTime;
    if (!isLittleLater || !IsOnWindowsShare(path)) return false;
    now.writeTime = then.writeTime;
    return now == then;
}
