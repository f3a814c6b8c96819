#include "app/shellops/foreign_words.h"

#include <algorithm>
#include <cctype>

#include "common/files/folders.h"
#include "common/text/names.h"
#include "common/text/path_words.h"

namespace {

bool isLetter(char one) {
    return std::isalpha(static_cast<unsigned char>(one));
}

// As a missing item it would leave an archive that anybody can open.
bool isPassword(const std::string& word) {
    if (word.starts_with("-p") || word.starts_with("-P") || word.starts_with("--p")) return true;
    const std::string start = FoldCase(word.substr(0, word.find(':')));
    return start == "/p" || start == "/pass" || start == "/password";
}

// "/Photos" may be a folder that is missing today, "/o:all" is none.
bool isSwitch(const std::string& word) {
    const bool isLikeOurs =
        word.size() > 2 && word[0] == '/' && isLetter(word[1]) && (word[2] == ':' || word[2] == '=');
    return word.starts_with('-') || isLikeOurs;
}

// "/h" and "/new" belong to other forms of "-a", and "/ext" to "-c-". Taken for the archive of "-m", they would be made
// in "/" by root, and the folder that was meant for the archive would be moved into them.
bool isWordOfAnotherForm(const std::string& word) {
    return (word.size() == 2 && word[0] == '/' && isLetter(word[1])) || word == "/new" || word == "/ct" ||
           word == "/ext";
}

// "~", "$HOME" or "${HOME}" where no shell has put the folder in their place, as in the variables of cron, the units of
// systemd and the calls of other programs, the paths of Windows, the line ends of scripts from there, and the addresses
// that file managers show for the folders of a server.
bool isPathOfAnotherKind(const std::string& place) {
    if (place.ends_with('\r')) return true;
    if (const std::string folder = UpToLastPart(place); !folder.empty() && IsThere(folder)) return false;
    const std::string first = place.substr(0, place.find_first_of("/\\"));
    const auto isOfVariable = [](char one) { return std::isalnum(static_cast<unsigned char>(one)) || one == '_'; };
    const bool isNamed = first.size() > 1 && first[0] == '$' && (isLetter(first[1]) || first[1] == '_');
    const bool isVariable =
        first.starts_with("${") || (isNamed && std::all_of(first.begin() + 1, first.end(), isOfVariable));
    const bool isDrive = first.size() == 2 && isLetter(first[0]) && first[1] == ':';
    const bool isAddress = first.size() > 2 && first.ends_with(':') && place.substr(first.size()).starts_with("//");
    if (first == "~" || isVariable || isDrive || isAddress) return !IsThere(first);
    return place.substr(first.size()).starts_with('\\') && (first.empty() || IsThere(first));
}

// A loop names what it makes after what it reads: "$a" after "in/$a.zip", "docs\a.txt.zip" after "docs\a.txt".
bool isNamedAfter(const std::string& place, const std::string& name) {
    const std::string read = LastPart(name);
    const bool isLonger = place.size() > read.size();
    const std::string &shorter = isLonger ? read : place, &longer = isLonger ? place : read;
    return !shorter.empty() && longer.starts_with(shorter) &&
           longer.find_first_of("/\\", shorter.size()) == std::string::npos && IsThere(name);
}

}  // namespace

std::string ForeignWordIn(const CFromExt& job, size_t places, bool takesPassword) {
    // A loop over files that begin with "-" gives their archives and folders such names, too.
    const bool hasSuchFile = std::ranges::any_of(
        job.names, [](const std::string& name) { return LastPart(name).starts_with('-') && IsThere(name); });
    for (size_t i = 0; i < job.names.size(); ++i) {
        const std::string& name = job.names[i];
        const bool isPlace = i < places;
        const bool isWord = isSwitch(name) || (takesPassword && isWordOfAnotherForm(name));
        const bool isForeign =
            isPlace ? !hasSuchFile && (isWord || isPassword(name)) : takesPassword && isPassword(name);
        if (!isForeign || IsThere(name)) continue;
        if (!isPassword(name)) return "不明な指定です: " + name + "\nこの名前の項目なら、-- より後ろに書いてください。";
        return takesPassword ? "パスワードは引数にできません。/P を付けて、端末か標準入力で渡してください。"
                             : "パスワードは引数にできません。端末か標準入力で渡してください。";
    }
    if (places == 0 || job.names.size() < places) return {};
    const std::string& place = job.names[places - 1];
    const auto isItsModel = [&](const std::string& name) { return isNamedAfter(place, name); };
    if (IsThere(place) || !isPathOfAnotherKind(place) || std::ranges::any_of(job.names, isItsModel)) return {};
    return place +
           ": シェルや Windows の書き方 (~、$名前、\\、改行) か、サーバーのアドレス (smb://…) のままです。"
           "実際のパスを / で区切ってください。\n"
           "この文字のとおりの名前なら、-- より後ろに書いてください。";
}
