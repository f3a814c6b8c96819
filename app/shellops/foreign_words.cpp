#include "app/shellops/foreign_words.h"

#include <algorithm>
#include <cctype>

#include "common/archives/probe.h"
#include "common/files/folders.h"
#include "common/text/path_words.h"

namespace {

bool isLetter(char one) {
    return std::isalpha(static_cast<unsigned char>(one));
}

// As a missing item it would leave an archive that anybody can open.
bool isPassword(const std::string& word) {
    const bool isOfOthers = word.starts_with("-p") || word.starts_with("-P") || word.starts_with("--p");
    return isOfOthers || word == "/p" || word == "/P" || word.starts_with("/p:") || word.starts_with("/P:");
}

// "/Photos" may be a folder that is missing today, "/o:all" is none.
bool isSwitch(const std::string& word) {
    const bool isLikeOurs =
        word.size() > 2 && word[0] == '/' && isLetter(word[1]) && (word[2] == ':' || word[2] == '=');
    return word.starts_with('-') || isLikeOurs;
}

// "~", "$HOME" or "${HOME}" where no shell has put the folder in their place, as in the variables of cron, the units of
// systemd and the calls of other programs, the paths of Windows, and the line ends of scripts from there.
bool isPathOfAnotherKind(const std::string& place) {
    if (place.ends_with('\r')) return true;
    const std::string first = place.substr(0, place.find_first_of("/\\"));
    const auto isOfVariable = [](char one) { return std::isalnum(static_cast<unsigned char>(one)) || one == '_'; };
    const bool isVariable = first.starts_with("${") || (first.size() > 1 && first[0] == '$' &&
                                                        std::all_of(first.begin() + 1, first.end(), isOfVariable));
    const bool isDrive = first.size() == 2 && isLetter(first[0]) && first[1] == ':';
    if (first == "~" || isVariable || isDrive) return !IsThere(first);
    return place.substr(first.size()).starts_with('\\') && (first.empty() || IsThere(first));
}

bool isNamedLikeArchive(const std::string& folder) {
    const Finding named = byExtension(folder);
    const bool isOtherFile = named.type == ArchiveTypeCode::SevenZip && named.format != SevenZipFormatId::SevenZip;
    return (isWritable(named.type) && !isOtherFile) || named.type == ArchiveTypeCode::Tar;
}

}  // namespace

std::string ForeignWordIn(const CFromExt& job, const NameRoles& roles) {
    const size_t onDisk = roles.hasEntries ? std::min(roles.places, job.names.size()) : job.names.size();
    // A loop over files that begin with "-" gives their archives and folders such names, too.
    const bool hasSuchFile =
        std::ranges::any_of(job.names, [](const std::string& name) { return name.starts_with('-') && IsThere(name); });
    for (size_t i = hasSuchFile ? roles.places : 0; i < onDisk; ++i) {
        const std::string& name = job.names[i];
        if (!(isSwitch(name) || isPassword(name)) || IsThere(name)) continue;
        if (!isPassword(name)) return "不明な指定です: " + name + "\nこの名前の項目なら、-- より後ろに書いてください。";
        return roles.takesPassword ? "パスワードは引数にできません。/P を付けて、端末か標準入力で渡してください。"
                                   : "パスワードは引数にできません。端末か標準入力で渡してください。";
    }
    if (roles.places == 0 || job.names.size() < roles.places) return {};
    const std::string& place = job.names[roles.places - 1];
    if (IsThere(place)) return {};
    if (isPathOfAnotherKind(place)) {
        return place +
               ": シェルや Windows の書き方 (~、$名前、\\、改行) のままです。実際のパスを / で区切ってください。\n"
               "この文字のとおりの名前なら、-- より後ろに書いてください。";
    }
    // A loop may give each archive a folder of its name.
    const auto isOfArchive = [&](const std::string& name) {
        return &name != &place && LastPart(name) == LastPart(place);
    };
    if (roles.placeIsFolder && isNamedLikeArchive(place) && std::ranges::none_of(job.names, isOfArchive))
        return place + ": ここには書庫ではなくフォルダを指定します。フォルダなら、最後に / を付けてください。";
    return {};
}
