/*
 * Cuts off a name's last extension if it is on a list of archive endings, then a ".tar" at the end
 * of what is left.
 */
#include "common/archives/archive_extension.h"

#include "common/text/names.h"

std::string WithoutArchiveExtension(std::string name) {
    constexpr const char* extensions =
        "7z*;ace;bga;bza;bz2;cab;dgc;dgcr;exe;gca;gza;gz*;lzh;lzma;rar;rk*;run;tar;tgz;tbz;txz;tlz;tzs;xz;yz1;zip;zst;"
        "zstd";
    const std::string_view tar = ".tar";
    const size_t dot = name.rfind('.');
    if (dot != name.npos && dot > 0 && MatchAnyPattern(std::string_view(name).substr(dot + 1), extensions))
        name.resize(dot);
    // "data.tar.gz" is "data.tar" by now and becomes "data"; ".tar" alone stays.
    if (name.size() > tar.size() && EqualNoCase(std::string_view(name).substr(name.size() - tar.size()), tar))
        name.resize(name.size() - tar.size());
    return name;
}
