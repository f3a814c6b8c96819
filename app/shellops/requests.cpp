#include "app/shellops/requests.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <iostream>
#include <span>

#include "app/core/application.h"
#include "app/shellops/archive_requests.h"
#include "app/shellops/reports.h"
#include "common/files/folders.h"

namespace {

enum class Answers {
    Terminal,  // what it tells stands on standard output
    Either,    // in windows when the desktop started it
    Windows,
};

struct Request {
    const char* form;
    Answers answers;
    size_t least, most;  // arguments behind it
    int (*run)(const std::vector<std::string>& arguments);
    const char *usage, *work;
};

constexpr size_t any = SIZE_MAX;
constexpr Request requests[] = {
    {"-x", Answers::Terminal, 2, any, ExtractToFolderFromShell, "書庫 フォルダ [項目 ...]",
     "フォルダに解凍します。項目を指定すると、それだけを解凍します。"},
    {"-weh", Answers::Either, 2, any, ExtractHereFromShell, "[/n] フォルダ 書庫 ...",
     "フォルダの中に書庫ごとのフォルダを作って解凍します。/n を付けると作りません。"},
    {"-e", Answers::Windows, 1, any, ExtractFromShell, "[フォルダ] 書庫 ...",
     "解凍先を尋ねて解凍します。フォルダを指定すると尋ねません。"},
    {"-we", Answers::Windows, 1, any, ExtractFromShell, "[フォルダ] 書庫 ...", "-e と同じです。"},
    {"-a", Answers::Either, 2, any, StoreFromShell, "[/A:形式] [/P] 書庫 項目 ...",
     "書庫を作ります。書庫があれば項目を追加します。/P を付けると暗号化します。"},
    {"-c-", Answers::Either, 2, any, StoreEachFromShell, "[/A:形式] [/P] フォルダ 項目 ...",
     "項目ごとの書庫をフォルダに作ります。"},
    {"-t", Answers::Terminal, 1, any, TestArchivesFromShell, "[-a] 書庫 ...",
     "書庫を検査します。-a を付けると結果をウィンドウに表示します。"},
    {"-clp", Answers::Terminal, 1, 1, ListArchiveFromShell, "書庫", "書庫の中の項目を一覧で表示します。"},
    {"-E", Answers::Either, 1, any, EncryptZipFromShell, "ZIP書庫 ...", "暗号化します。"},
    {"-ED", Answers::Either, 1, any, DecryptZipFromShell, "ZIP書庫 ...", "暗号化を解除します。"},
    {"-FF", Answers::Terminal, 1, 1, RepairArchiveFromShell, "書庫", "壊れた CAB 書庫と RAR 書庫を修復します。"},
    {"-div", Answers::Windows, 0, any, SplitFromShell, "[ファイル]",
     "ダイアログでサイズを決めて、ファイルを分割します。"},
};

// Requests of the shell menus, preset jobs and tools that are recognised and refused.
constexpr struct {
    std::string_view form, work;
} unserved[] = {
    {"-c", "コマンドダイアログ"},
    {"-cfg", "オプションの設定"},
    {"-crc", "ハッシュ値の一覧"},
    {"-d", "UU・Base64・MIME のデコード"},
    {"-exp", "MS-Expand ファイルの展開"},
    {"-f", "書庫内検索"},
    {"-m", "書庫への移動"},
    {"-M", "Office 文書の圧縮"},
    {"-r", "プリセット圧縮"},
    {"-s", "セットアップの実行"},
    {"-sign", "デジタル署名"},
    {"-u", "FTP アップロード"},
    {"-update", "更新の確認"},
    {"-v", "JIS テキストの変換"},
};

std::string usageOf(const Request& request) {
    return std::string("kavoro ") + request.form + " " + request.usage + "\n";
}

int refuse(const std::string& text, const Request* request = nullptr) {
    std::cerr << "Kavoro: " << text << "\n"
              << (request ? "使い方: " + usageOf(*request) : "使い方は kavoro --help で表示します。\n");
    return exitWrongCall;
}

int showHelp() {
    std::cout << "使い方:\n"
                 "  kavoro [--own] [書庫 ...]\n"
                 "      書庫をウィンドウで開きます。--own を付けると、開いているウィンドウを使いません。\n"
                 "  kavoro -a /ct 項目 ...\n"
                 "      書庫の名前や形式をダイアログで決めて作ります。\n";
    for (const Request& request : requests) std::cout << "  " << usageOf(request) << "      " << request.work << "\n";
    std::cout
        << "\n形式: 0 LZH、2 ZIP、4 CAB、7 TAR、8 TAR.GZ、9 TAR.BZ2、10 TAR.LZMA、11 TAR.XZ、12 TAR.ZST、22 7z。\n"
           "      指定しなければ書庫の拡張子で決まります。\n"
           "パスワードは端末で尋ねるか、標準入力から 1 行読みます。\n"
           "終了コード: 0 成功、1 失敗、2 指定の誤り。\n";
    return exitDone;
}

int showVersion() {
    std::cout << CKAVOROApp::title().toStdString() << " " << CKAVOROApp::version().toStdString() << "\n";
    return exitDone;
}

// What could not be printed is a failure, too: a list may end in a file.
RequestAnswer done(int exitCode) {
    if (!std::cout.flush()) exitCode = std::max(exitCode, FailRequest("標準出力", "書き込めませんでした。"));
    return {true, exitCode, {}};
}

// "/move:left:right:top:bottom"
std::optional<QRect> movePlace(const std::string& argument) {
    int left, right, top, bottom;
    if (std::sscanf(argument.c_str(), "/move:%d:%d:%d:%d", &left, &right, &top, &bottom) != 4) return std::nullopt;
    return QRect(QPoint(left, top), QPoint(right, bottom));
}

bool isPoint(const std::string& argument) {
    return argument.starts_with("/point:") && !IsThere(argument);
}

// Forms with "/" count only when nothing of that name exists. They stand for the same request with "-"; only
// "compress each" has none.
std::string requestOf(const std::string& argument) {
    if (argument.starts_with('-') || argument.starts_with('?'))
        return IsThere(argument) && argument[0] == '?' ? "" : argument;
    if (!argument.starts_with('/') || argument == "/c-" || IsThere(argument)) return {};
    const std::string form = "-" + argument.substr(1);
    const auto has = [&](const auto& one) { return one.form == form; };
    return std::ranges::any_of(requests, has) || std::ranges::any_of(unserved, has) ? form : "";
}

bool isStartWish(const std::string& argument) {
    return (argument == "/select" || argument.starts_with("/move:") || isPoint(argument)) && !IsThere(argument);
}

// Desktops start programs with nothing to read from.
bool hasInput() {
    struct stat input;
    return isatty(STDIN_FILENO) || (fstat(STDIN_FILENO, &input) == 0 && !S_ISCHR(input.st_mode));
}

// "Compress" of the file manager.
bool asksByDialog(const std::string& form, std::span<const std::string> arguments) {
    return form == "-a" && !arguments.empty() && arguments.front() == "/ct";
}

RequestAnswer runRequest(const std::string& form, std::span<const std::string> arguments) {
    if (form == "--help" || form == "-h") return done(showHelp());
    if (form == "--version") return done(showVersion());
    if (form.starts_with('?')) return done(refuse("項目の一覧からの書庫の作成には、まだ対応していません: " + form));
    for (const auto& [known, work] : unserved) {
        if (form == known) return done(refuse(std::string(work) + "には、まだ対応していません: " + form));
    }
    if (asksByDialog(form, arguments)) return CreateFromShell({arguments.begin() + 1, arguments.end()});
    for (const Request& request : requests) {
        if (form != request.form) continue;
        if (arguments.size() < request.least || arguments.size() > request.most) {
            return done(refuse("引数の数が正しくありません: " + form, &request));
        }
        std::vector<std::string> given(arguments.begin(), arguments.end());
        if (given.size() > request.least) std::erase_if(given, isPoint);  // where the user clicked
        return done(request.run(given));
    }
    return done(refuse("不明な要求です: " + form));
}

}  // namespace

bool AnswersOnTerminal(const std::vector<std::string>& arguments) {
    for (size_t i = 0; i < arguments.size(); ++i) {
        const std::string& argument = arguments[i];
        if (argument == "--" || argument == "/select") return false;
        const std::string form = requestOf(argument);
        if (form.empty() || argument == "--own") continue;
        const std::span<const std::string> behind = std::span(arguments).subspan(i + 1);
        // Both have a window of their own.
        if (asksByDialog(form, behind) || (form == "-t" && behind.size() > 1 && behind.front() == "-a")) return false;
        const Request* request = std::ranges::find(requests, form, &Request::form);
        if (request == std::end(requests)) return true;  // refused, in words on standard error
        return request->answers == Answers::Terminal || (request->answers == Answers::Either && hasInput());
    }
    return false;
}

RequestAnswer RunRequests(const std::vector<std::string>& arguments) {
    RequestAnswer answer;
    StartWishes& start = answer.start;
    for (size_t i = 0; i < arguments.size(); ++i) {
        const std::string& argument = arguments[i];
        if (argument == "--") {
            for (++i; i < arguments.size(); ++i) start.archives.push_back(FullPath(arguments[i]));
        } else if (argument == "--own") {
            start.ownWindow = true;
        } else if (const std::string form = requestOf(argument); !form.empty()) {
            return runRequest(form, std::span(arguments).subspan(i + 1));
        } else if (!isStartWish(argument)) {
            start.archives.push_back(FullPath(argument));
        } else if (argument == "/select") {
            if (arguments.size() != i + 3) return done(refuse("/select には書庫と項目が必要です。"));
            start.archives = {FullPath(arguments[i + 1])};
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
