/*
 * Holds the table of archive kinds and derives from it what is proposed at first and which MIME
 * types the launcher names. Two further functions give lines for the MIME package: what the system
 * lacks about a type, and the descriptions that it already has. PlanDesktopFiles puts these lines
 * together for the chosen kinds.
 */
#include "installer/core/archive_kinds.h"

#include <QStandardPaths>
#include <fstream>

#include "common/desktop/desktop_places.h"
#include "common/look/text.h"

// Built at the first call and unchanged afterwards, so references into it stay valid. The third
// value of a row is an index into ownIcons: 11 for "arj" is "kavoro-arj". A change in the order of
// ownIcons therefore needs new numbers here.
const std::vector<AssociationKind>& AssociationKinds() {
    static const std::vector<AssociationKind> kinds = {
        {"lzh", {"application/x-lha"}, 1, "&lzh", 1008, 1010},
        {"zip", {"application/zip", "application/x-xpinstall"}, 2, "&zip", 1011, 1015},
        {"arj", {"application/x-arj"}, 11, "ar&j", 1012, 1016},
        {"tar",
         {"application/x-tar", "application/x-tarz", "application/x-compressed-tar",
          "application/x-lzma-compressed-tar", "application/x-xz-compressed-tar", "application/x-lzma",
          "application/x-zstd-compressed-tar", "application/zstd", "application/x-xz", "application/gzip",
          "application/x-compress", "application/x-bzip", "application/x-bzip-compressed-tar", "application/x-rpm",
          "application/vnd.debian.binary-package", "application/x-cpio", "application/x-archive"},
         4,
         "&tar",
         1001,
         1017},
        {"cab", {"application/vnd.ms-cab-compressed"}, 3, "&cab", 1002, 1018},
        {"rar", {"application/vnd.rar"}, 6, "&rar", 1018, 1011},
        {"7z", {"application/x-7z-compressed"}, 7, "&7z", 1025, 1020},
        {"dgc", {"application/x-dgca"}, 5, "&dgc", 1058, 1050},
        // Not ".img": that type is also the one of every hard disk's image.
        {"iso", {"application/x-cd-image"}, 12, "is&o", 1059, 1051},
    };
    return kinds;
}

std::set<std::string> UsualKinds() {
    std::set<std::string> names;
    for (const AssociationKind& kind : AssociationKinds()) {
        // Goes by name, so a kind added to the table is proposed at once unless it is excluded
        // here too.
        if (kind.name != "iso") names.insert(kind.name);
    }
    return names;
}

std::set<std::string> OpenedTypes() {
    std::set<std::string> types = {"application/ovf",
                                   "application/vnd.android.package-archive",
                                   "application/vnd.comicbook+zip",
                                   "application/vnd.comicbook-rar",
                                   "application/vnd.ms-htmlhelp",
                                   "application/vnd.snap",
                                   "application/vnd.squashfs",
                                   "application/x-apple-diskimage",
                                   "application/x-cb7",
                                   "application/x-cbt",
                                   "application/x-java-archive",
                                   "application/x-ms-wim",
                                   "application/x-qemu-disk",
                                   "application/x-raw-disk-image",
                                   "application/x-source-rpm",
                                   "application/x-vdi-disk",
                                   "application/x-vhd-disk",
                                   "application/x-vhdx-disk",
                                   "application/x-vmdk-disk",
                                   "application/x-xar"};
    // Types of the table need no second entry above. The set drops duplicates and sorts, so the
    // launcher's MimeType line does not depend on the order of the table.
    for (const AssociationKind& kind : AssociationKinds()) types.insert(kind.types.begin(), kind.types.end());
    return types;
}

std::string MissingMimeFacts(const std::string& type) {
    const auto glob = [](const std::string& extension) { return "    <glob pattern=\"*." + extension + "\"/>\n"; };
    // Adds file name patterns to a type: here "*.war" and "*.ear" count as zip. DGCA gets
    // descriptions as well, and a type not named in this function gets nothing.
    if (type == "application/zip") return glob("war") + glob("ear");
    if (type == "application/x-zstd-compressed-tar") return glob("tzs");
    if (type != "application/x-dgca") return {};
    return "    <comment>DGCA archive</comment>\n    <comment xml:lang=\"ja\">DGCA 書庫</comment>\n" + glob("dgc") +
           glob("dgcr");
}

std::string SystemMimeComments(const std::string& type) {
    for (const QString& folder : QStandardPaths::standardLocations(QStandardPaths::GenericDataLocation)) {
        // Our own package is installed below DataHome, so the files there can contain lines that
        // an earlier installation wrote. Reading them would pass our text off as the system's.
        if (ToPath(folder) == DataHome()) continue;
        // update-mime-database writes these files, with one element on each line.
        std::ifstream file(ToPath(folder) / "mime" / (type + ".xml"));
        std::string comments;
        for (std::string line; std::getline(file, line);) {
            // Relies on the two spaces that the element has in these files. Two more bring it to
            // the depth of the lines from MissingMimeFacts. A missing file just yields no lines.
            if (line.starts_with("  <comment") && line.ends_with("</comment>")) comments += "  " + line + '\n';
        }
        // The first folder with descriptions wins; they are not merged across folders.
        if (!comments.empty()) return comments;
    }
    return {};
}
