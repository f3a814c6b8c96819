#include "common/text/texts.h"

#include <cerrno>
#include <cstdio>

namespace {

struct ErrorText {
    std::errc error;
    const char *japanese, *english;
};

const ErrorText errorTexts[] = {
    {std::errc::no_such_file_or_directory, "ファイルまたはフォルダが見つかりません。", "No such file or folder."},
    {std::errc::permission_denied, "アクセスが許可されていません。", "Permission denied."},
    {std::errc::operation_not_permitted, "この操作は許可されていません。", "Operation not permitted."},
    {std::errc::file_exists, "同じ名前のファイルまたはフォルダがあります。", "A file or folder of that name exists."},
    {std::errc::is_a_directory, "フォルダです。", "It is a folder."},
    {std::errc::not_a_directory, "フォルダではありません。", "It is not a folder."},
    {std::errc::directory_not_empty, "フォルダが空ではありません。", "The folder is not empty."},
    {std::errc::no_space_on_device, "ディスクの空き容量が足りません。", "No space left on the disk."},
    {static_cast<std::errc>(EDQUOT), "割り当てられたディスク容量を使い切りました。", "The disk quota is used up."},
    {std::errc::file_too_large, "ファイルが大きすぎます。", "The file is too large."},
    {std::errc::read_only_file_system, "書き込みできないディスクです。", "The disk is read-only."},
    {std::errc::filename_too_long, "ファイル名が長すぎます。", "The file name is too long."},
    {std::errc::text_file_busy, "実行中のファイルです。", "The file is being run."},
    {std::errc::device_or_resource_busy, "ほかの処理が使用中です。", "In use by another operation."},
    {std::errc::too_many_links, "リンクが多すぎます。", "Too many links."},
    {std::errc::too_many_symbolic_link_levels, "リンクをたどれません。", "The link cannot be followed."},
    {std::errc::too_many_files_open, "開いているファイルが多すぎます。", "Too many open files."},
    {std::errc::invalid_argument, "指定が正しくありません。", "Invalid argument."},
    {std::errc::operation_not_supported, "この操作には対応していません。", "Operation not supported."},
    {std::errc::io_error, "読み書き中にエラーが発生しました。", "Input/output error."},
    {std::errc::connection_refused, "接続できません。", "No connection."},
    {std::errc::connection_reset, "接続が切れました。", "The connection was lost."},
    {std::errc::network_unreachable, "ネットワークに接続できません。", "The network cannot be reached."},
    {std::errc::host_unreachable, "サーバに接続できません。", "The server cannot be reached."},
    {std::errc::timed_out, "時間切れです。", "The time limit has passed."},
    {std::errc::operation_canceled, "中止されました。", "Cancelled."},
    {std::errc::not_enough_memory, "メモリが足りません。", "Not enough memory."},
};

bool isConversion(char c) {
    return std::string_view("sducxXfc").find(c) != std::string_view::npos;
}

std::string formatNumber(const std::string& flags, char conversion, const TextValue& value) {
    char buffer[400];
    const auto print = [&](const std::string& format, auto number) {
        const int length = snprintf(buffer, sizeof buffer, format.c_str(), number);
        return std::string(buffer, std::min<size_t>(std::max(length, 0), sizeof buffer - 1));
    };
    if (conversion == 'f') {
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
        return print("%" + flags + "ll" + conversion, narrow ? *number & 0xFFFFFFFF : static_cast<long long>(*number));
    }
    if (const uint64_t* number = std::get_if<uint64_t>(&value)) {
        return print("%" + flags + "ll" + (conversion == 'd' ? 'u' : conversion),
                     static_cast<unsigned long long>(*number));
    }
    return print("%" + flags + "lld", static_cast<long long>(std::get<double>(value)));
}

}  // namespace

std::string GetText(Str text) {
    return strTexts[static_cast<size_t>(text)][GetUiLanguage() ? 0 : 1];
}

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
        const std::string flags(pattern.substr(at + 1, end - at - 1));
        while (end < pattern.size() && pattern[end] == 'l') ++end;
        if (end >= pattern.size() || !isConversion(pattern[end]) || next >= values.size()) {
            result += '%';
            continue;
        }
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
        if (reason == known.error) return GetUiLanguage() ? known.japanese : known.english;
    }
    const std::string text = reason.message();
    if (text.empty() || text.starts_with("Unknown error")) return "Unknown error " + std::to_string(reason.value());
    return text;
}
