#include "app/shellops/requests.h"

#include <cstdio>
#include <filesystem>
#include <iostream>
#include <span>

#include "app/shellops/archive_requests.h"
#include "common/files/folders.h"

namespace {

struct Request {
    const char* form;
    size_t least, most;  // arguments behind it
    int (*run)(const std::vector<std::string>& arguments);  // null: this version does not know it yet
    const char* usage;
};

constexpr size_t any = SIZE_MAX;
constexpr Request requests[] = {
    {"-x", 2, any, ExtractToFolderFromShell, "-x 書庫 フォルダ [項目 ...]"},
    {"-t", 1, 1, TestArchiveFromShell, "-t 書庫"},
    {"-clp", 1, 1, ListArchiveFromShell, "-clp 書庫"},
};

// Requests of the shell menus, preset jobs and tools that are recognised and refused.
constexpr std::string_view unserved[] = {"-c", "-c-", "-cfg", "-crc", "-d",  "-div", "-e", "-E",    "-ED", "-exp", "-f",
                                         "-FF", "-m", "-M",   "-r",   "-s", "-sign", "-u", "/update", "-v"};

int refuse(const std::string& text) {
    std::cerr << "Kavoro: " << text << "\n使い方:\n  kavoro [--own] [書庫 ...]\n";
    for (const Request& request : requests) std::cerr << "  kavoro " << request.usage << "\n";
    return exitWrongCall;
}

RequestAnswer done(int exitCode) { return {true, exitCode, {}}; }

std::string fullPath(const std::string& path) { return std::filesystem::absolute(path).lexically_normal(); }

// "/move:left:right:top:bottom"
std::optional<QRect> movePlace(const std::string& argument) {
    int left, right, top, bottom;
    if (std::sscanf(argument.c_str(), "/move:%d:%d:%d:%d", &left, &right, &top, &bottom) != 4) return std::nullopt;
    return QRect(QPoint(left, top), QPoint(right, bottom));
}

// Forms with "/" count only when nothing of that name exists.
bool isSlashForm(const std::string& argument) {
    const bool known = argument == "/select" || argument == "/we" || argument == "/update" || argument.starts_with("/move:") ||
                       argument.starts_with("/point:");
    return known && !IsThere(argument);
}

std::optional<RequestAnswer> runRequest(std::span<const std::string> arguments) {
    const std::string& form = arguments.front();
    if (std::find(std::begin(unserved), std::end(unserved), form) != std::end(unserved) || form.starts_with('?')) {
        return done(refuse("この要求にはまだ対応していません: " + form));
    }
    const std::vector<std::string> rest(arguments.begin() + 1, arguments.end());
    for (const Request& request : requests) {
        if (form != request.form) continue;
        if (rest.size() < request.least || rest.size() > request.most) return done(refuse("引数の数が正しくありません: " + form));
        return done(request.run(rest));
    }
    return std::nullopt;
}

}  // namespace

RequestAnswer RunRequests(const std::vector<std::string>& arguments) {
    RequestAnswer answer;
    StartWishes& start = answer.start;
    for (size_t i = 0; i < arguments.size(); ++i) {
        const std::string& argument = arguments[i];
        if (argument == "--") {
            for (++i; i < arguments.size(); ++i) start.archives.push_back(fullPath(arguments[i]));
        } else if (argument == "--own") {
            start.ownWindow = true;
        } else if (argument.starts_with('-') || (argument.starts_with('?') && !IsThere(argument)) || argument == "/update") {
            if (const auto ended = runRequest(std::span(arguments).subspan(i))) return *ended;
            return done(refuse("不明な要求です: " + argument));
        } else if (!isSlashForm(argument)) {
            start.archives.push_back(fullPath(argument));
        } else if (argument == "/select") {
            if (arguments.size() != i + 3) return done(refuse("/select には書庫と項目が必要です。"));
            start.archives = {fullPath(arguments[i + 1])};
            start.inside = arguments[i + 2];
            return answer;
        } else if (argument.starts_with("/move:")) {
            start.place = movePlace(argument);
            if (!start.place) return done(refuse("位置の指定が正しくありません: " + argument));
            start.ownWindow = true;
        }
    }
    return answer;
}
