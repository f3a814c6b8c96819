#include "common/files/previews.h"

#include <unistd.h>

#include <cstdio>
#include <filesystem>
#include <string_view>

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

void RemovePreviewsOf(const std::string& file) {
    const std::filesystem::path all = UserFolder(UserPlace::Cache).parent_path() / "thumbnails";
    const std::string name = PreviewNameOf(file);
    for (const char* size : {"normal", "large", "x-large", "xx-large"}) unlink((all / size / name).c_str());
}
