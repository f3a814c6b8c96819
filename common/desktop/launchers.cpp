/*
 * Builds the text of launchers and menu files and marks a launcher as allowed. An Exec value
 * passes two layers: ExecValue quotes each argument for the command line, then LauncherGroup
 * escapes the whole value for the file. One backslash in a path is thus two after the first layer
 * and four in the file.
 */
#include "common/desktop/launchers.h"

#include <gio/gio.h>
#include <algorithm>

#include "common/text/coding.h"

namespace {

std::string escapedValue(std::string_view value) {
    std::string text;
    for (const char c : value) {
        text += c == '\\' ? "\\\\" : c == '\n' ? "\\n" : c == '\r' ? "\\r" : c == '\t' ? "\\t" : std::string(1, c);
    }
    return text;
}

std::string quotedArgument(std::string_view argument) {
    // An empty argument is not plain, so it appears as a pair of quotes instead of vanishing.
    const bool plain = !argument.empty() && argument.find_first_of(" \t\n\"'\\><~|&;$*?#()`") == argument.npos;
    std::string text;
    for (const char c : argument) {
        if (c == '"' || c == '`' || c == '$' || c == '\\') text += '\\';
        // A single % would begin a field code, so 50%.zip is written as 50%%.zip.
        if (c == '%') text += '%';
        text += c;
    }
    return plain ? text : '"' + text + '"';
}

}  // namespace

std::string LauncherGroup(std::string_view name, std::initializer_list<LauncherKey> keys) {
    std::string text = '[' + std::string(name) + "]\n";
    for (const auto& [key, value] : keys) {
        if (!value.empty()) text += std::string(key) + '=' + escapedValue(value) + '\n';
    }
    return text + '\n';
}

std::string ExecValue(const std::vector<std::string>& arguments, std::string_view files) {
    std::string text;
    for (const std::string& argument : arguments) text += (text.empty() ? "" : " ") + quotedArgument(argument);
    // The code is added unquoted and with its % undoubled, or it would be taken for plain text.
    return files.empty() ? text : text + ' ' + std::string(files);
}

bool FitsIntoLauncher(const std::filesystem::path& program) {
    // Unsigned, so that the bytes of non-ASCII letters, 0x80 and above, do not count as control
    // characters.
    const auto isUnfit = [](unsigned char c) { return c < ' ' || c == '%'; };
    return IsValidUtf8(program.native()) && std::ranges::none_of(program.native(), isUnfit);
}

void TrustLauncher(const std::filesystem::path& launcher, std::string_view contents) {
    g_autofree char* digest =
        g_compute_checksum_for_string(G_CHECKSUM_SHA256, contents.data(), static_cast<gssize>(contents.size()));
    g_autoptr(GFile) file = g_file_new_for_path(launcher.c_str());
    g_autoptr(GFileInfo) info = g_file_info_new();
    for (const char* mark : {"metadata::trusted", "metadata::trust"}) {  // the latter for PCManFM-Qt
        g_file_info_set_attribute_string(info, mark, "true");
    }
    // Xfce compares this digest with the file, so the contents must be exactly what the launcher
    // holds.
    g_file_info_set_attribute_string(info, "metadata::xfce-exe-checksum", digest);
    g_file_set_attributes_from_info(file, info, G_FILE_QUERY_INFO_NONE, nullptr, nullptr);
}

std::string WithoutAccessKey(std::string_view text) {
    constexpr size_t bracketLength = std::string_view("(&K)").size();
    std::string plain;
    for (size_t i = 0; i < text.size(); ++i) {
        const std::string_view rest = text.substr(i);
        if (rest.starts_with("(&") && rest.size() >= bracketLength && rest[bracketLength - 1] == ')') {
            // The loop's own step skips the fourth byte.
            i += bracketLength - 1;
        } else if (text[i] != '&') {
            plain += text[i];
        } else if (rest.starts_with("&&")) {
            plain += text[++i];
        }
    }
    return plain;
}
