#include "common/files/previews.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>
#include <string_view>

#include "common/base/descriptor.h"
#include "common/base/places.h"
#include "common/files/hash.h"

namespace {

// As GLib writes it: the name is made from the address, so every character counts.
std::string addressOf(const std::string& file) {
    constexpr std::string_view plain =
        "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_.!~*'()/&=:@+$,";
    std::string address = "file://";
    for (const char letter : file) {
        char code[4];
        snprintf(code, sizeof code, "%%%02X", static_cast<unsigned char>(letter));
        address += plain.find(letter) != plain.npos ? std::string(1, letter) : code;
    }
    return address;
}

}  // namespace

std::string PreviewNameOf(const std::string& file) {
    return Md5Text(addressOf(file)) + ".png";
}

void RemovePreviewsOf(const std::vector<std::string>& files) {
    const std::filesystem::path all = UserFolder(UserPlace::Cache).parent_path() / "thumbnails";
    for (const char* size : {"normal", "large", "x-large", "xx-large"}) {
        const Descriptor folder(open((all / size).c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
        if (!folder) continue;
        for (const std::string& file : files) unlinkat(folder.get(), PreviewNameOf(file).c_str(), 0);
    }
}
