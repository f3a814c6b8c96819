/*
 * Turns a command line either into one call of a handler or into wishes for the main window.
 * findCall looks for the first word that is a request, and Call::find picks the row of the table
 * whose form and required switches fit it. runRequest then refuses foreign words, empty names and
 * wrong counts before it runs the row's function, so that a wrong call changes nothing.
 * AnswersOnTerminal reads the same table without running anything, and must judge a call as
 * runRequest would. Where there is no request, RunRequests takes the words as archives to open and
 * as wishes for the window.
 */
#include "app/shellops/requests.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <iostream>
#include <string_view>

#include "app/core/application.h"
#include "app/shellops/archive_requests.h"
#include "app/shellops/caller.h"
#include "app/shellops/create_requests.h"
#include "app/shellops/dialog_requests.h"
#include "app/shellops/extract_requests.h"
#include "app/shellops/foreign_words.h"
#include "app/shellops/preset_request.h"
#include "app/shellops/reports.h"
#include "app/shellops/tool_requests.h"
#include "app/shellops/upload_request.h"
#include "app/tools/sign/sign_file.h"
#include "app/tools/update/update_check.h"
#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/look/look.h"
#include "common/process/process.h"
#include "common/settings/profile.h"
#include "common/text/names.h"

namespace fs = std::filesystem;

namespace {

// AnswersOnTerminal turns these into yes or no. --window beats Terminal and Either, but not the
// refusal of an unknown request or a request for help.
enum class Answers {
    Terminal,  // what it tells stands on standard output
    Either,    // in windows when the desktop started it
    Windows,
    ByWords,  // preset jobs: their own words say it
};

// Of the rows of one form the first counts whose `chosenBy` are all among the arguments.
struct Request {
    // Compared as a whole, or as a beginning when `joined` allows the letter behind it; see
    // hasForm.
    std::string_view form;
    Answers answers;
    // Both bounds are inclusive, and the places count too: -x with at least 2 needs an archive and
    // a folder, and its entries are optional.
    size_t least, most;  // names behind it, those of a list file included
    // Its result becomes the exit code of the program, unless standard output cannot be flushed
    // afterwards; see done.
    int (*run)(CFromExt& job);
    const char *usage, *work;  // for --help
    std::string_view switches = {};
    // Also given to the check for foreign words and to the reading of a list file, so it must fit
    // the order of names in `usage`.
    size_t places = 0;               // names in front of its items, such as the destination
    std::string_view chosenBy = {};  // switches
    std::string_view joined = {};    // letters with which further text may follow the form directly
};

constexpr size_t any = SIZE_MAX;
// "/P" in a row's switches has a second effect: takesPassword and makesArchives recognise by it
// the requests that pack.
constexpr std::string_view compressSwitches = "/new /h /ct /A: /P /del";
// The order within one form matters, because Call::find takes the first row that fits. "-a /h /ct
// out x" would fit the rows for "/h /ct", "/h", "/ct" and the plain one, so the row with the most
// conditions stands first and the one without conditions last.
constexpr Request requests[] = {
    {"-x", Answers::Terminal, 2, any, ExtractToFolderFromShell, "書庫 フォルダ [項目 ...]",
     "フォルダに解凍します。項目を指定すると、それだけを解凍します。\n"
     "      root が解凍した新しいファイルは root のものになります。所有者も戻すときは tar コマンドを使ってください。",
     "/O:", 2},
    {"-i", Answers::Terminal, 2, 2, ExtractToFolderFromShell, "キャビネット フォルダ",
     "InstallShield のキャビネットをフォルダに解凍します。", "/O:", 2},
    {"-weh", Answers::Either, 1, any, ExtractHereFromShell, "/beside [/n] 書庫 ...",
     "それぞれの書庫がある場所に、書庫ごとのフォルダを作って解凍します。", "/beside /n /O:", 0, "/beside"},
    {"-weh", Answers::Either, 2, any, ExtractHereFromShell, "[/n] フォルダ 書庫 ...",
     "フォルダの中に書庫ごとのフォルダを作って解凍します。/n を付けると作りません。", "/n /O:", 1},
    {"-we", Answers::Windows, 1, any, ExtractFromShell, "書庫 ...", "解凍先を尋ねて解凍します。"},
    {"-e", Answers::Windows, 2, any, ExtractFromShell, "/m 新しいフォルダ 書庫", "フォルダを作って、そこに解凍します。",
     "/m", 1, "/m"},
    {"-e", Answers::Windows, 1, any, ExtractFromShell, "[フォルダ] 書庫 ...",
     "フォルダに直接解凍します。フォルダを省くと -we と同じです。", "", 1},
    {"-a", Answers::Windows, 2, any, CompressFromShell, "/h /ct [圧縮の指定] フォルダ 項目 ...",
     "そのフォルダを作成先にして、書庫作成ダイアログを開きます。", compressSwitches, 1, "/h /ct"},
    {"-a", Answers::Either, 2, any, CompressFromShell, "/h [圧縮の指定] フォルダ 項目 ...",
     "最初の項目の名前で、フォルダに新しい書庫を作ります。", compressSwitches, 1, "/h"},
    {"-a", Answers::Windows, 1, any, CompressFromShell, "/ct [圧縮の指定] 項目 ...",
     "書庫の名前や形式をダイアログで決めて作ります。", compressSwitches, 0, "/ct"},
    {"-a", Answers::Either, 1, any, CompressFromShell, "/new [圧縮の指定] 項目 ...",
     "設定どおりの場所と形式で新しい書庫を作ります。kavoro ?一覧 も同じです。", compressSwitches, 0, "/new"},
    {"-a", Answers::Either, 2, any, StoreFromShell, "[圧縮の指定] 書庫 項目 ...",
     "書庫に項目を追加します。書庫がなければ、拡張子の形式で作ります。\n"
     "      元の項目も消すときは、書庫に入ったことを確認してから消す -m を使ってください。\n"
     "      書庫のものより古いファイルは、前の版に戻したものも入りません。\n"
     "      それも入れる毎晩のバックアップには、定型圧縮 (-r) を使ってください。\n"
     "      「.」は、中身だけでなくフォルダごと入ります。\n"
     "      WEB-INF/web.xml のように 1 個だけ渡したファイルは、フォルダなしの web.xml として入ります。\n"
     "      書庫の WEB-INF の中に入れるには、それだけを入れたフォルダ WEB-INF を渡してください。\n"
     "      新しい書庫を誰が読めるかは、umask で決まります。root だけが読めるファイルを圧縮するスクリプトでは、\n"
     "      先に umask 077 を実行してください。\n"
     "      名前は、一度に渡した項目に共通のフォルダから始まります。xargs は項目が多いと何回かに分けて渡し、\n"
     "      別のフォルダの同じ名前が置き換わることがあるので、代わりに ?一覧 を使ってください。",
     "/A: /P /del /O:", 1},
    {"-m", Answers::Either, 2, any, StoreFromShell, "[圧縮の指定] 書庫 項目 ...",
     "-a と同じく追加してから、元の項目をごみ箱に移します。ごみ箱を空にするまで、ディスクの空きは増えません。\n"
     "      設定 ShellExt/MoveToRecycled が 0 なら、完全に削除します。\n"
     "      ファイルの拡張属性 (タグなど) と ACL は書庫に入らないため、元の項目と一緒に失われます。\n"
     "      書庫にある同じ名前の古いファイルは置き換わります。毎晩同じ名前になるログなどをすべて残すには、\n"
     "      /O:rename を付けてください。",
     "/A: /P /del /O:", 1},
    {"-c-", Answers::Either, 1, any, CompressWithLibrary, "/beside [圧縮の指定] 項目 ...",
     "それぞれの項目がある場所に、項目ごとの書庫を作ります。", "/beside /A: /P /del /ext", 0, "/beside"},
    {"-c-", Answers::Either, 2, any, CompressWithLibrary, "[圧縮の指定] フォルダ 項目 ...",
     "項目ごとの書庫をフォルダに作ります。", "/A: /P /del /ext", 1},
    {"-r", Answers::ByWords, 0, any, RunPresetJobsFromCommandLine,
     "または -r:番号[:番号 ...] [-n] [-hide] [-idle] [-create]",
     "定型圧縮の一覧を開くか、番号のリストを実行します。-n はログなし、-hide はウィンドウなし、\n"
     "      -idle はさらに最低の優先度で、-create は書庫を作り直します。",
     "", 0, "", ":n"},
    {"-t", Answers::Windows, 1, any, TestArchivesFromShell, "-a 書庫 ...",
     "書庫を検査し、結果をウィンドウに表示します。", "-a", 0, "-a"},
    {"-t", Answers::Terminal, 1, any, TestArchivesFromShell, "書庫 ...", "書庫を検査します。"},
    {"-clp", Answers::Windows, 1, 1, ListArchiveFromShell, "/d 書庫", "書庫の中の項目をウィンドウに表示します。",
     "/d /v", 0, "/d"},
    {"-clp", Answers::Terminal, 1, 1, ListArchiveFromShell, "書庫",
     "書庫の中の項目を一覧で表示します。--window を付けるとクリップボードにコピーします。", "/v"},
    {"-E", Answers::Either, 1, any, EncryptZipFromShell, "ZIP書庫 ...",
     "暗号化します。暗号化済みの書庫はパスワードを変更します (新、旧の順に入力)。"},
    {"-ED", Answers::Either, 1, any, DecryptZipFromShell, "ZIP書庫 ...", "暗号化を解除します。"},
    {"-M", Answers::Either, 1, any, RecompressOffice, "[/to:フォルダ] Office文書 ...",
     "画像を圧縮し直した小さいコピー「[recomp] 名前」を作ります。", "/to:"},
    {"-FF", Answers::Terminal, 1, 1, RepairArchiveFromShell, "書庫", "壊れた ZIP・CAB・RAR 書庫を修復します。"},
    {"-div", Answers::Windows, 0, any, SplitFromShell, "[ファイル]",
     "ダイアログでサイズを決めて、ファイルを分割します。"},

    {"-s", Answers::Windows, 1, 1, RunSetupFromShell, "書庫", "解凍して、その中のセットアッププログラムを実行します。"},

    // Files that are no archives.
    {"-d", Answers::Either, 1, any, DecodeFromShell, "ファイル ...",
     "UU・XX・Base64・MIME のテキストをファイルに戻します。"},
    {"-v", Answers::Either, 1, 1, ConvertJisFromShell, "ファイル", "JIS のテキストをシフト JIS に変換します。"},
    {"-exp", Answers::Either, 1, any, ExpandFromShell, "ファイル ...", "MS-Expand 形式のファイルを展開します。"},
    {"-crc", Answers::Either, 1, any, HashFromShell, "項目 ...", "SHA-256 の一覧を表示します。"},
    {"-crc32", Answers::Either, 1, any, HashFromShell, "項目 ...", "SHA-256 と CRC-32 の一覧を表示します。"},
    {"-crc16", Answers::Either, 1, any, HashFromShell, "項目 ...", "SHA-256 と CRC-16 の一覧を表示します。"},
    {"-c", Answers::Windows, 0, any, CommandDialogFromShell, "[項目 ...]",
     "7-Zip のコマンドを実行するダイアログを開きます。"},

    // Signing and uploading.
    {"-sign", Answers::Either, 0, 1,
     [](CFromExt& job) {
         // The file is optional here, so names may be empty and must not be indexed unasked.
         return SignCodeFile(nullptr, job.names.empty() ? "" : FullPath(job.names[0])) ? exitDone : exitFailed;
     },
     "[ファイル]", "Windows のプログラムやキャビネットにデジタル署名を付けます。"},
    {"-u", Answers::Windows, 1, any, [](CFromExt& job) { return UploadFromShell(job.names); }, "[フォルダ/] 項目 ...",
     "ダイアログで選んだ FTP サイトへアップロードします。フォルダを付けると、その下の構成を保ちます。"},

    // The program's own dialogs.
    {"-f", Answers::Windows, 0, 1, ShowFindDialogFromCommandLine, "[フォルダ]",
     "フォルダの中の書庫から、名前や文字列で項目を探します。"},
    {.form = "-cfg",
     .answers = Answers::Windows,
     .least = 0,
     .most = 0,
     .run = OpenOptionsFromShell,
     .usage = "",
     .work = "ファイルマネージャのメニューと、圧縮・解凍のオプションを設定します。",
     .joined = ":"},

    // Updating.
    {"-update", Answers::Windows, 0, 0,
     [](CFromExt&) { return CheckLatestVersionOnline(nullptr) ? exitDone : exitFailed; }, "",
     "新しいバージョンがあるか調べて、アップデートします。"},
};

// A row without usage text gets no blank behind its form, as with -update.
std::string usageOf(const Request& request) {
    return "kavoro " + std::string(request.form) + (*request.usage ? " " : "") + request.usage + "\n";
}

// Further lines of `work` bring their own six blanks, so that they stand under the first one,
// which gets them here.
void describe(const Request& request) {
    std::cout << "  " << usageOf(request) << "      " << request.work << "\n";
}

// Goes to standard error, so that it does not mix with results a script reads from standard
// output. With a row the usage of just that request follows, without one only the hint to --help.
int refuse(const std::string& text, const Request* request = nullptr) {
    std::cerr << "Kavoro: " << text << "\n"
              << (request ? "使い方: " + usageOf(*request) : "使い方は kavoro --help で表示します。\n");
    return exitWrongCall;
}

// Shared by the full help and by that of one form, which shows it only when a row of that form
// takes /O:.
constexpr const char* overwriteHelp =
    "同じ名前のものがあるとき: /O:all (置き換える)、/O:newer (新しければ置き換える)、/O:skip (残す)、\n"
    "      /O:rename (別の名前にする)。追加と -x、-weh で使えます。\n";

int showHelp() {
    std::cout << "使い方:\n"
                 "  kavoro [--own] [書庫 ...]\n"
                 "      書庫をウィンドウで開きます。--own を付けると、開いているウィンドウを使いません。\n"
                 "  kavoro /select 書庫 項目\n"
                 "      書庫を開いて、その項目を選択します。\n";
    for (const Request& request : requests) describe(request);
    std::cout << "\n圧縮の指定: /A:形式、/P (暗号化する)、/del (圧縮できた項目を -m のように片付ける)\n"
                 "形式: 0 LZH、2 ZIP、4 CAB、6 分割 CAB、7 TAR、8 GZ、9 BZ2、10 LZMA、11 XZ、12 ZST、20 RAR、22 7z、28 "
                 "DGCA。\n"
                 "      自己解凍書庫は 1 LZH、3 ZIP、5 CAB、21 RAR、23 7z。\n"
                 "      -c-、-a /h、-a /new で /A を省くと、前に -c- か書庫作成ダイアログで選んだ形式になります。\n"
                 "      いつも同じ形式にするスクリプトでは、/A を付けてください。\n"
              << overwriteHelp
              << "--window を付けると、端末ではなくウィンドウで尋ね、結果を表示します。\n"
                 "?一覧 または @一覧 と書くと、項目を一覧ファイル (UTF-16LE、BOM 付き、1 行に 1 項目) から読みます。\n"
                 "-- より後ろはすべて名前として扱います。/point:X:Y はデスクトップに作る項目の位置です。\n"
                 "パスワードや確認の答えは端末で尋ねるか、標準入力から 1 行読みます。while read のループの中では、\n"
                 "次の項目が答えとして読まれないように </dev/null を付けてください。\n"
                 "終了コード: 0 成功、1 失敗、2 指定の誤り。\n";
    return exitDone;
}

int showVersion() {
    std::cout << CKAVOROApp::title().toStdString() << " " << CKAVOROApp::version().toStdString() << "\n";
    return exitDone;
}

// What could not be printed is a failure, too: a list may end in a file.
RequestAnswer done(int exitCode) {
    // The larger code is the graver one: 0 is success, 1 failure, 2 a wrong call. A request that
    // went well becomes a failure here, and a refusal stays a refusal.
    if (!std::cout.flush()) exitCode = std::max(exitCode, FailRequest("標準出力", "書き込めませんでした。"));
    return {true, exitCode, {}};
}

// "/move:left:right:top:bottom"
std::optional<QRect> movePlace(const std::string& argument) {
    // The words give both horizontal edges first, while QRect wants corners: "/move:10:110:20:70"
    // becomes the corners (10, 20) and (110, 70). Fewer than four numbers give nothing, which
    // RunRequests refuses.
    int left, right, top, bottom;
    if (std::sscanf(argument.c_str(), "/move:%d:%d:%d:%d", &left, &right, &top, &bottom) != 4) return std::nullopt;
    return QRect(QPoint(left, top), QPoint(right, bottom));
}

// File managers may send it along with names. RunRequests recognises it only so as not to open it
// as an archive; it does nothing for the window.
bool isPoint(const std::string& argument) {
    return argument.starts_with("/point:") && !IsThere(argument);
}

// Upper and lower case are the same here, unlike with "/move:" and "/point:".
bool isSelect(const std::string& argument) {
    return EqualNoCase(argument, "/select");
}

// A file that really has such a name is opened like any other archive.
bool isStartWish(const std::string& argument) {
    return (isSelect(argument) || argument.starts_with("/move:") || isPoint(argument)) && !IsThere(argument);
}

// The length is settled before the next letter is looked at: when the form is no exact match,
// there is at least one more. "-r:1" and "-rn:2" belong to "-r", whose `joined` is ":n"; "-crc"
// does not belong to "-c", which allows no letter.
bool hasForm(const Request& request, std::string_view form) {
    if (!form.starts_with(request.form)) return false;
    return form == request.form || request.joined.find(form[request.form.size()]) != form.npos;
}

int showHelpOf(std::string_view form) {
    std::cout << "使い方:\n";
    bool mayOverwrite = false;
    // Prints every row of the form and not just the one that the other switches would choose: "-a
    // --help" shows all five ways to use -a.
    for (const Request& request : requests) {
        if (!hasForm(request, form)) continue;
        describe(request);
        mayOverwrite |= request.switches.find("/O:") != request.switches.npos;
    }
    if (mayOverwrite) std::cout << "\n" << overwriteHelp;
    return exitDone;
}

// Forms with "/" count only when nothing of that name exists. They stand for the same request with "-"; only
// "compress each" has none.
std::string formOf(const std::string& argument) {
    // Both spellings stand for the dialog of "-c", which then gets the names behind them as usual.
    if (argument == "-cn" || (argument == "/cn" && !IsThere(argument))) return "-c";
    // Comes back even when no row knows it, so that a mistyped request is refused instead of being
    // opened as an archive.
    if (argument.starts_with('-')) return argument;
    // Paths begin with "/" too. One that exists, or that matches no row below, gives an empty form
    // and is taken as a name.
    if (!argument.starts_with('/') || argument == "/c-" || IsThere(argument)) return {};
    const std::string form = "-" + argument.substr(1);
    // hasForm rather than a plain comparison, so that "/r:1-hide" is found as "-r:1-hide".
    const bool isKnown = std::ranges::any_of(requests, [&](const Request& one) { return hasForm(one, form); });
    return isKnown ? form : "";
}

// The request of a command line.
struct Call {
    // Begins with "-" also when the user wrote "/", and keeps joined text, as in "-r:1".
    std::string form;
    // What stands behind the form, without --window and --help once findCall is through. A "--"
    // stays in it.
    std::vector<std::string> arguments;
    bool wantsWindow = false, wantsHelp = false;

    // Takes a word that goes with every request out of the switches. True when it stood there.
    bool take(const std::string& word) {
        // Words behind "--" are names, so the search ends there. Without a "--", a file that is
        // called like the word wins.
        const auto end = std::ranges::find(arguments, "--"), found = std::find(arguments.begin(), end, word);
        if (found == end || (end == arguments.end() && IsThere(word))) return false;
        arguments.erase(found);
        return true;
    }

    // Null when no row has the form. A form with a plain row is found with whatever switches, as
    // that row asks for none.
    const Request* find() const {
        const Request* found = std::ranges::find_if(requests, [&](const Request& request) {
            if (!hasForm(request, form)) return false;
            const auto isGiven = [&](const std::string& name) {
                // The arguments are read anew with the switches of each row, because the same word
                // can be a switch in one row and a name in another: "-a" behind -t is a switch
                // only in the first row of -t.
                return CFromExt(form, arguments, request.switches).has(name);
            };
            // True for an empty chosenBy, which makes the last row of a form the one for
            // everything else.
            return std::ranges::all_of(SplitArguments(request.chosenBy), isGiven);
        });
        return found == std::end(requests) ? nullptr : found;
    }
};

// Nothing means that no request stands before "--" or "/select", and the words are for the main
// window.
std::optional<Call> findCall(const std::vector<std::string>& arguments) {
    Call call;
    std::vector<std::string> before;
    for (auto at = arguments.begin(); at != arguments.end() && *at != "--" && !isSelect(*at); ++at) {
        // --window may stand in front of the request as well as behind it; those behind are taken
        // out further down.
        call.wantsWindow |= *at == "--window";
        if (*at == "--window" || *at == "--own") continue;
        if (IsListArgument(*at) && !IsThere(*at)) {  // a list alone is packed
            // "folder/ ?list" is read as "-a /new folder/ ?list": the words in front of the list
            // go between, as the folder belongs to the names in it.
            call.form = "-a";
            call.arguments = {"/new"};
            call.arguments.insert(call.arguments.end(), before.begin(), before.end());
            call.arguments.insert(call.arguments.end(), at, arguments.end());
        } else if (call.form = formOf(*at); !call.form.empty()) {
            call.arguments.assign(at + 1, arguments.end());
        }
        if (!call.form.empty()) {
            // The operator |= calls take even when the wish is known already, which is needed: a
            // --window left in the arguments would reach the handler as a name.
            call.wantsWindow |= call.take("--window");
            call.wantsHelp = call.take("--help");
            return call;
        }
        // Kept only for the case that a list follows.
        before.push_back(*at);
    }
    return std::nullopt;
}

// Presets pack, too, but have their own passwords.
bool takesPassword(const Request& request) {
    return request.switches.find("/P") != std::string_view::npos;
}

// Programs and careful scripts send "--", and mean names. Preset jobs have words with "-" of their own.
std::string foreignWordIn(const Call& call, const Request& request, const CFromExt& job) {
    // One "--" anywhere among the arguments switches the check off for the names in front of it,
    // too.
    if (request.answers == Answers::ByWords || std::ranges::count(call.arguments, "--")) return {};
    return ForeignWordIn(job, request.places, takesPassword(request));
}

// The row of -r lists no switches, so it is recognised by its function.
bool makesArchives(const Request& request) {
    return takesPassword(request) || request.run == RunPresetJobsFromCommandLine;
}

// Where the settings lie that a script has chosen for its archives, when it runs as a user who may not read them. They
// may be what keeps private files out. Empty: there are none, or he may read them. After "su" in a session of LXQt the
// variable only tells where the other user has his own.
fs::path closedSettingsOf(const Request& request) {
    const fs::path folder = UserFolder(UserPlace::Config);
    // With XDG_CONFIG_HOME=/srv/etc the settings lie in a folder whose parent is called "etc",
    // which counts as chosen. A parent called ".config" is the usual place of some user, and does
    // not count.
    const bool isChosen = getenv("XDG_CONFIG_HOME") && folder.parent_path().filename() != ".config";
    // The call of access must stay directly before the look at errno. Only EACCES counts: a file
    // that does not exist hides no settings from anybody.
    const bool isClosed = makesArchives(request) && isChosen && !HasDisplay() && !ProfileIsStored() &&
                          access((folder / "settings.sqlite").c_str(), R_OK) != 0 && errno == EACCES;
    return isClosed ? folder : fs::path();
}

RequestAnswer runRequest(const Call& call) {
    // These have no row in the table, so they must be answered before find would call them
    // unknown.
    if (call.form == "--help" || call.form == "-h") return done(showHelp());
    if (call.form == "--version") return done(showVersion());
    const Request* request = call.find();
    if (!request) return done(refuse("不明な指定です: " + call.form));
    // Comes before the names are counted, because "-x --help" has none.
    if (call.wantsHelp) return done(showHelpOf(call.form));
    CFromExt job(call.form, call.arguments, request->switches);
    // Done before the list file is read, so that only words of the command line are judged and not
    // the names in a list.
    if (const std::string trouble = foreignWordIn(call, *request, job); !trouble.empty())
        return done(refuse(trouble, request));
    // Taken before the list adds its names, to tell an empty list from a missing argument. "-a
    // b.zip ?empty" has 1 name before and after and is told of the list; "-a ?one" goes from 0 to
    // 1 and is told of the count.
    const size_t named = job.names.size();
    if (!job.LoadFileList(request->places)) return done(exitFailed);
    // What a script's variable without a value leaves. It means no file, and least of all the current folder.
    if (request->answers != Answers::ByWords && std::ranges::count(job.names, ""))
        return done(refuse("空の名前は指定できません: " + call.form, request));
    if (job.names.size() < request->least && job.hasList() && job.names.size() <= named)
        return done(refuse("一覧に項目がありません: " + call.form, request));
    // Must follow LoadFileList, since the bounds include the names from the list.
    if (job.names.size() < request->least || job.names.size() > request->most)
        return done(refuse("引数の数が正しくありません: " + call.form, request));
    // Before the handler runs, so that no archive is made without the settings that were meant for
    // it.
    if (const fs::path closed = closedSettingsOf(*request); !closed.empty())
        return done(FailRequest(closed, "このユーザーには、ここの設定を読む権限がありません。"));
    if (makesArchives(*request)) TellOfDamagedSettings();
    // Flushes what the handler has printed, and may turn its success into a failure.
    RequestAnswer answer = done(request->run(job));
    // Without a display, what the handler has left to open is passed over and the program ends.
    if (HasDisplay() && !job.toOpen.empty()) {
        // The window opens even after a failure, and the exit code of the handler stays in the
        // answer.
        answer.ends = false;
        answer.start.archives = job.toOpen;
    }
    return answer;
}

}  // namespace

// False also when there is no request at all, as the main window opens then.
bool AnswersOnTerminal(const std::vector<std::string>& arguments) {
    const std::optional<Call> call = findCall(arguments);
    if (!call) return false;
    const Request* request = call->find();
    if (!request || call->wantsHelp) return true;  // an unknown one is refused on standard error
    // Stands behind the test for unknown requests and help, so that "--window -no" is still
    // answered on the terminal.
    if (call->wantsWindow) return false;
    if (request->answers == Answers::ByWords) {
        // A hidden run answers there in any case, the list of presets never, and a run of numbers
        // only when a script has called.
        const PresetCall words = ReadPresetCall(call->form, call->arguments);
        return words.hidden || (!words.showsList && IsCalledByScript());
    }
    return request->answers == Answers::Terminal || (request->answers == Answers::Either && IsCalledByScript());
}

RequestAnswer RunRequests(const std::vector<std::string>& arguments) {
    if (const std::optional<Call> call = findCall(arguments)) return runRequest(*call);
    RequestAnswer answer;
    StartWishes& start = answer.start;
    for (size_t i = 0; i < arguments.size(); ++i) {
        const std::string& argument = arguments[i];
        if (argument == "--") {
            // Behind "--" even "--own" and "/select" are archives.
            for (++i; i < arguments.size(); ++i) start.archives.push_back(FullPath(arguments[i]));
        } else if (argument == "--own" || argument == "--window") {
            // --window changes nothing here, since a window opens anyway.
            start.ownWindow |= argument == "--own";
        } else if (!isStartWish(argument)) {
            // An address stays as it was given; FullPath would make a path below the current
            // folder of it.
            start.archives.push_back(IsFtpUrl(argument) ? argument : FullPath(argument).string());
        } else if (isSelect(argument)) {
            // Exactly two words must follow, and they must be the last: with "/select" at i = 0
            // the line has 3 words. Archives named before it are replaced.
            if (arguments.size() != i + 3) return done(refuse("/select には書庫と項目が必要です。"));
            start.archives = {FullPath(arguments[i + 1])};
            start.inside = arguments[i + 2];
            return answer;
        } else if (argument.starts_with("/move:")) {
            start.place = movePlace(argument);
            if (!start.place) return done(refuse("位置の指定が正しくありません: " + argument));
            // A place needs a window of its own, because one that already runs has its place.
            start.ownWindow = true;
        }
    }
    return answer;
}
