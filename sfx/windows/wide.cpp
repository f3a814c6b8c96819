/*
 * Converts between the UTF-8 that the program keeps and the UTF-16 that Windows expects, and to
 * and from code page 932. Paths have forward slashes inside the program and backslashes on the way
 * to the system.
 */
#include "sfx/windows/wide.h"

#include <windows.h>

#include <algorithm>

#include "sfx/stub/system.h"
#include "sfx/stub/text.h"

namespace {

constexpr UINT japanese = 932;

// Neither UTF-8 nor code page 932 yields more UTF-16 units than it has bytes, so one call with a
// buffer of that size will do. A failure returns 0 and so gives an empty text.
std::wstring decoded(std::string_view bytes, UINT codePage, DWORD flags) {
    std::wstring text(bytes.size(), L'\0');
    const int size = static_cast<int>(bytes.size());
    text.resize(MultiByteToWideChar(codePage, flags, bytes.data(), size, text.data(), size));
    return text;
}

}  // namespace

std::wstring ToWide(std::string_view text) {
    return decoded(text, CP_UTF8, 0);
}

std::string FromWide(std::wstring_view text) {
    return FromUtf16({reinterpret_cast<const char*>(text.data()), text.size() * sizeof(wchar_t)});
}

std::wstring WidePath(std::string_view path) {
    std::wstring wide = ToWide(path);
    std::ranges::replace(wide, L'/', L'\\');
    return wide;
}

std::string FromWidePath(std::wstring_view path) {
    std::string text = FromWide(path);
    std::ranges::replace(text, '\\', '/');
    return text;
}

std::string AbsolutePath(const std::string& path) {
    const std::wstring given = WidePath(path);
    // Asked for the size, the function counts the closing zero; when it fills the buffer it does
    // not, so the second resize cuts that zero off.
    std::wstring full(GetFullPathNameW(given.c_str(), 0, nullptr, nullptr), L'\0');
    full.resize(GetFullPathNameW(given.c_str(), static_cast<DWORD>(full.size()), full.data(), nullptr));
    return full.empty() ? path : FromWidePath(full);
}

std::wstring LongPath(const std::string& path) {
    const std::wstring full = WidePath(AbsolutePath(path));
    if (full.starts_with(LR"(\\?\)")) return full;
    // The prefix switches off the system's own tidying of paths, hence the absolute path with
    // backslashes. \\server\share becomes \\?\UNC\server\share, as substr(1) keeps one backslash.
    return full.starts_with(LR"(\\)") ? LR"(\\?\UNC)" + full.substr(1) : LR"(\\?\)" + full;
}

std::string InSmallLetters(const std::string& name) {
    std::wstring wide = ToWide(name);
    CharLowerBuffW(wide.data(), static_cast<DWORD>(wide.size()));
    return FromWide(wide);
}

std::string DecodeCp932(std::string_view bytes) {
    return FromWide(decoded(bytes, japanese, MB_ERR_INVALID_CHARS));
}

std::string EncodeCp932(std::string_view text) {
    const std::wstring wide = ToWide(text);
    const int size = static_cast<int>(wide.size());
    std::string bytes(2 * wide.size(), '\0');
    BOOL lacks = FALSE;
    // Without this flag a missing character would silently become a similar one. With it `lacks`
    // is set, and the whole result is empty.
    bytes.resize(WideCharToMultiByte(japanese, WC_NO_BEST_FIT_CHARS, wide.data(), size, bytes.data(), 2 * size, nullptr,
                                     &lacks));
    return lacks ? std::string() : bytes;
}
