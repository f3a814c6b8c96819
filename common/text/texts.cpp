/*
 * Turns message names, values and system errors into text for the user. FormatTextValues walks a
 * pattern once and puts the next value into each place it recognizes. The type a value really has,
 * not the letter in the pattern, decides what snprintf is given, so a pattern that does not fit
 * its values still gives text. SystemErrorText looks in a table first and falls back to the words
 * of the error's own category.
 */
#include "common/text/texts.h"

#include <cerrno>
#include <cstdio>

namespace {

struct ErrorText {
    std::errc error;
    const char* text;
};

// Searched from the top. EDQUOT, ESTALE and EHOSTDOWN have no name in std::errc, hence the casts.
const ErrorText errorTexts[] = {
    {std::errc::no_such_file_or_directory, "ファイルまたはフォルダが見つかりません。"},
    {std::errc::permission_denied, "アクセスが許可されていません。"},
    {std::errc::operation_not_permitted, "この操作は許可されていません。"},
    {std::errc::file_exists, "同じ名前のファイルまたはフォルダがあります。"},
    {std::errc::is_a_directory, "フォルダです。"},
    {std::errc::not_a_directory, "フォルダではありません。"},
    {std::errc::directory_not_empty, "フォルダが空ではありません。"},
    {std::errc::no_space_on_device, "ディスクの空き容量が足りません。"},
    {static_cast<std::errc>(EDQUOT), "割り当てられたディスク容量を使い切りました。"},
    {std::errc::file_too_large, "ファイルが大きすぎます。"},
    {std::errc::read_only_file_system, "書き込みできないディスクです。"},
    {std::errc::filename_too_long, "ファイル名が長すぎます。"},
    {std::errc::text_file_busy, "実行中のファイルです。"},
    {std::errc::device_or_resource_busy, "ほかの処理が使用中です。"},
    {std::errc::too_many_links, "リンクが多すぎます。"},
    {std::errc::too_many_symbolic_link_levels, "リンクをたどれません。"},
    {std::errc::too_many_files_open, "開いているファイルが多すぎます。"},
    {std::errc::invalid_argument, "指定が正しくありません。"},
    {std::errc::operation_not_supported, "この操作には対応していません。"},
    {std::errc::function_not_supported, "この操作には対応していません。"},  // as of links on disks like exFAT
    {std::errc::io_error, "読み書き中にエラーが発生しました。"},
    {std::errc::no_such_device, "装置が見つかりません。"},
    {std::errc::connection_refused, "接続できません。"},
    {std::errc::connection_reset, "接続が切れました。"},
    {std::errc::not_connected, "接続が切れました。"},
    {static_cast<std::errc>(ESTALE), "接続が切れました。"},
    {static_cast<std::errc>(EHOSTDOWN), "サーバーに接続できません。"},
    {std::errc::network_unreachable, "ネットワークに接続できません。"},
    {std::errc::host_unreachable, "サーバーに接続できません。"},
    {std::errc::timed_out, "時間切れです。"},
    {std::errc::invalid_seek,  // as on an FTP site that a file manager shows
     "先頭からしか読み出せない場所にあります。このコンピューターにコピーしてから使用してください。"},
    {std::errc::operation_canceled, "中止されました。"},
    {std::errc::not_enough_memory, "メモリが足りません。"},
};

// A percent sign before another letter, as in "%Y" or "%n", stays ordinary text and uses up no
// value.
bool isConversion(char c) {
    return std::string_view("sducxXfc").find(c) != std::string_view::npos;
}

// The value must be a number unless the conversion is 'f', which prints a string as 0; elsewhere
// std::get would throw. The flags are those between the percent sign and the letter, without any
// "l".
std::string formatNumber(const std::string& flags, char conversion, const TextValue& value) {
    char buffer[400];
    const auto print = [&](const std::string& format, auto number) {
        // snprintf returns the length it wanted, which may be more than the buffer holds: "%500d"
        // is cut to 399 characters. A negative result, an error, gives an empty text.
        const int length = snprintf(buffer, sizeof buffer, format.c_str(), number);
        return std::string(buffer, std::min<size_t>(std::max(length, 0), sizeof buffer - 1));
    };
    if (conversion == 'f') {
        // Whole numbers are converted first, since "%f" must be given a double: 7 under "%4.1f"
        // gives " 7.0".
        const double number = std::visit(
            [](const auto& v) -> double {
                if constexpr (std::is_arithmetic_v<std::decay_t<decltype(v)>>)
                    return static_cast<double>(v);
                else
                    return 0;
            },
            value);
        return print("%" + flags + "f", number);
    }
    if (const int64_t* number = std::get_if<int64_t>(&value)) {
        // An error number like 0x80004005 arrives as a negative int.
        const bool narrow = conversion != 'd' && *number < 0 && *number >= INT32_MIN;
        // -2147467259 becomes 80004005 under "%08X". Without the mask its 64 bits would print as
        // FFFFFFFF80004005.
        return print("%" + flags + "ll" + conversion, narrow ? *number & 0xFFFFFFFF : static_cast<long long>(*number));
    }
    if (const uint64_t* number = std::get_if<uint64_t>(&value)) {
        // As 'd', values from 2^63 on would come out negative.
        return print("%" + flags + "ll" + (conversion == 'd' ? 'u' : conversion),
                     static_cast<unsigned long long>(*number));
    }
    // A double under a conversion other than 'f' loses its fraction: 7.9 gives 7.
    return print("%" + flags + "lld", static_cast<long long>(std::get<double>(value)));
}

}  // namespace

// The name serves as an index, so Str and strTexts must keep the same order.
std::string GetText(Str text) {
    return strTexts[static_cast<size_t>(text)];
}

// Values left over are ignored, and places without a value stay as they are written.
std::string FormatTextValues(std::string_view pattern, const std::vector<TextValue>& values) {
    std::string result;
    size_t next = 0;
    for (size_t at = 0; at < pattern.size(); ++at) {
        if (pattern[at] != '%') {
            result += pattern[at];
            continue;
        }
        if (at + 1 < pattern.size() && pattern[at + 1] == '%') {
            result += '%';
            ++at;
            continue;
        }
        size_t end = at + 1;
        while (end < pattern.size() && std::string_view("0123456789.-+#").find(pattern[end]) != std::string_view::npos)
            ++end;
        // Taken before the "l"s are skipped, since formatNumber adds its own "ll": "%02ld" leaves
        // "02".
        const std::string flags(pattern.substr(at + 1, end - at - 1));
        while (end < pattern.size() && pattern[end] == 'l') ++end;
        // Only the percent sign is copied here. The loop goes on right behind it, so the rest of
        // the place follows as plain text: "%s and %s" with "one" gives "one and %s".
        if (end >= pattern.size() || !isConversion(pattern[end]) || next >= values.size()) {
            result += '%';
            continue;
        }
        // A string goes in whole under whatever letter, without width or precision, so "1,234" may
        // stand for "%d". A number under %s or %c is written as a plain decimal.
        const TextValue& value = values[next++];
        if (const std::string* text = std::get_if<std::string>(&value))
            result += *text;
        else if (pattern[end] == 's' || pattern[end] == 'c')
            result += formatNumber("", 'd', value);
        else
            result += formatNumber(flags, pattern[end], value);
        at = end;
    }
    return result;
}

std::string SystemErrorText(const std::error_code& reason) {
    for (const ErrorText& known : errorTexts) {
        // This compares an error code with a portable condition, so ENOSPC of the system category
        // matches as well as that of the generic one.
        if (reason == known.error) return known.text;
    }
    const std::string text = reason.message();
    // Both an empty message and the library's wording for unknown numbers end up in one form, with
    // the number: "Unknown error 99999".
    if (text.empty() || text.starts_with("Unknown error")) return "Unknown error " + std::to_string(reason.value());
    return text;
}
