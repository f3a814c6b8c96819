/*
 * Builds the file name of a new archive from a proposal, a typed name or the date, and settles
 * whether a single file is packed bare or inside a tar. ExpandArchiveNameDate() is the centre: it
 * picks the name, swaps an archive's extension for that of the format, and makes the result fit
 * its folder and be free there. SourceArchiveName() fills an ArchiveNaming for one source and
 * passes it on to that function. PlannedArchive() reads a finished name back, so it has to agree
 * with the extensions given here.
 */
#include "app/dialogs/archive_name.h"

#include <QString>
#include <algorithm>
#include <cctype>
#include <filesystem>

#include "app/core/dates.h"
#include "app/core/sfx_kinds.h"
#include "app/dialogs/compress_plan.h"
#include "common/archives/archive_extension.h"
#include "common/files/disk_names.h"
#include "common/files/folders.h"
#include "common/look/text.h"
#include "common/settings/profile.h"
#include "common/text/coding.h"
#include "common/text/names.h"

namespace fs = std::filesystem;

namespace {

std::string cased(const std::string& text, LetterCase wanted) {
    if (wanted == LetterCase::AsIs) return text;
    // Goes through QString because changing the case byte by byte would miss letters outside
    // ASCII.
    const QString words = ToQString(text);
    return FromQString(wanted == LetterCase::Upper ? words.toUpper() : words.toLower());
}

void replaceAll(std::string& text, std::string_view what, std::string_view with) {
    // The search goes on behind the inserted text. An empty `what` would be found without end.
    for (size_t at = text.find(what); at != text.npos; at = text.find(what, at + with.size())) {
        text.replace(at, what.size(), with);
    }
}

bool isStream(CompressFormat format) {
    // Relies on the order of the enum: whatever is declared between TarGz and TarZst counts as a
    // stream.
    return format >= CompressFormat::TarGz && format <= CompressFormat::TarZst;
}

}  // namespace

bool HasExtension(const std::string& name) {
    const std::string extension = FoldCase(fs::path(name).extension().string());
    // A dot at the very end gives an extension of one character, and the test of [1] below needs
    // two.
    if (extension.size() < 2 || extension.find(' ') != extension.npos || !IsAscii(extension)) return false;
    // A number behind the dot nearly always goes on with one before it: "1.0rc2", "5.1ch", "6.1.0-60".
    return !std::isdigit(static_cast<unsigned char>(extension[1])) || extension == ".7z" || extension == ".3mf";
}

std::string FormatDateByPattern(std::string pattern, std::time_t time) {
    for (const auto& [word, code] : {std::pair("yyyy", "%Y"), {"MM", "%m"}, {"mm", "%m"}, {"dd", "%d"}}) {
        replaceAll(pattern, word, code);
    }
    // strftime() must not see these: "%n", for one, would put a line break into the name.
    for (const char* code : {"%n", "%t", "%C", "%Z", "%z", "%i"}) replaceAll(pattern, code, "");
    std::tm local{};
    localtime_r(&time, &local);
    char text[256];
    // strftime() gives 0 when the text does not fit the buffer, which makes the date empty.
    std::string date(text, std::strftime(text, sizeof text, pattern.c_str(), &local));
    // Comes after strftime(), since codes bring separators of their own: "%D" gives "01/03/25" and
    // ends as "01-03-25", "%T" gives "12:32:06" and ends as "123206".
    std::replace(date.begin(), date.end(), '/', '-');
    std::erase(date, ':');
    return date;
}

std::string DateForNames() {
    return FormatDateByPattern(GetDateFormatSetting(true), std::time(nullptr));
}

LetterCase ExtensionCase(const std::string& name) {
    const int64_t stored = GetProfileInt({"ShellExt", "CharLower"});
    if (stored >= 0) return stored == 0 ? LetterCase::Upper : LetterCase::Lower;
    // The first letter is often a capital on its own, so the second decides: "REPORT" asks for
    // ".ZIP", "Report" and "R" for ".zip".
    const QString second = ToQString(name).mid(1, 1);
    return !second.isEmpty() && second.front().isUpper() ? LetterCase::Upper : LetterCase::Lower;
}

std::string ArchiveExtension(const ArchiveNaming& naming) {
    if (IsSfxFormat(naming.format)) return cased(SfxEnding(naming.format, naming.sfxModule), naming.extension);
    const bool bare = !naming.oneFile.empty() && isStream(naming.format);
    return cased(archiveExtension(naming.format, bare, naming.longTar), naming.extension);
}

std::string ExpandArchiveNameDate(const ArchiveNaming& naming, const std::string& typed) {
    const bool bare = !naming.oneFile.empty() && isStream(naming.format);
    std::string name;
    if (naming.mode == NameMenu::Date) name = DateForNames();
    if (naming.mode == NameMenu::NameAndDate) name = naming.base + "-" + DateForNames();
    const bool isDated = !name.empty();
    if (!isDated) name = typed.empty() ? naming.base : typed;
    if (!bare) {
        name = WithoutArchiveExtension(name);
    } else if (!isDated && typed.empty()) {
        // The base lacks the file's own extension, and "photo.jpg" has to become "photo.jpg.xz".
        name = naming.oneFile;
    } else {
        // "photo.jpg" becomes "2025-01-01.jpg.xz", and a typed name without an extension gets the ".jpg", too. The
        // number of "syslog.1" is none, but stands once.
        const std::string inner = fs::path(naming.oneFile).extension();
        if (!isDated) name = WithoutArchiveExtension(name);
        // A typed "holiday.zip" is "holiday" by now and gets ".jpg"; "holiday.png.gz" is
        // "holiday.png" and keeps what it has.
        if (isDated || !(HasExtension(name) || FoldCase(name).ends_with(FoldCase(inner)))) name += inner;
    }
    // The case of the name goes over that of the extension: Upper turns "Notes" and ".7z" into
    // "NOTES.7Z".
    name = NameWithEnding(cased(name, naming.name), cased(ArchiveExtension(naming), naming.name));
    if (naming.folder.empty()) return name;
    // Cleaned before the search for a free name, so that the name that is looked up is the one
    // that reaches the disk.
    return MakeUniqueName(naming.folder, SanitizeExtractPath(name, naming.folder).value_or(name));
}

std::string SourceArchiveName(const CompressPlan& plan, const std::string& source) {
    const fs::path path = source;
    std::error_code trouble;
    // A folder keeps its whole name, as stem() would cut "v1.2" to "v1". A source that cannot be
    // examined counts as a file.
    const bool isFolder = fs::is_directory(path, trouble);
    ArchiveNaming naming{.format = plan.choices.format.value_or(CompressFormat::Zip),
                         .longTar = plan.longTar.value_or(GetProfileInt({"Tar32", "TarExt"}) != 0),
                         .folder = plan.folder,
                         .base = isFolder ? path.filename() : path.stem(),
                         .oneFile = isFolder ? std::string() : path.filename().string()};
    naming.extension = ExtensionCase(naming.base);
    naming.sfxModule = plan.choices.sfxModule;
    return ExpandArchiveNameDate(naming);
}

ArcFile PlannedArchive(CompressFormat format, const std::vector<std::string>& sources, const std::string& archive) {
    const std::string name = FoldCase(fs::path(archive).filename().string()), bare = archiveExtension(format, true);
    std::error_code trouble;
    bool oneFile = isStream(format) && sources.size() == 1 && !fs::is_directory(sources.front(), trouble);
    if (oneFile && name.ends_with(".tar" + bare)) {
        // "backup.tar" packed as "backup.tar.gz" is a tar already.
        oneFile = name == FoldCase(fs::path(sources.front()).filename().string()) + bare;
    } else if (oneFile) {
        // "photo.jpg.xz" ends in ".xz" and is bare; "photo.txz" does not and holds a tar.
        oneFile = name.ends_with(bare);
    }
    return {.path = archive, .type = archiveType(format), .tarKind = tarKind(format, oneFile)};
}
