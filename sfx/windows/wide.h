#pragma once

#include <string>
#include <string_view>

std::wstring ToWide(std::string_view text);
std::string FromWide(std::wstring_view text);
std::wstring WidePath(std::string_view path);    // with backslashes
std::wstring LongPath(const std::string& path);  // in the form that may be longer than 260 characters
std::string FromWidePath(std::wstring_view path);
