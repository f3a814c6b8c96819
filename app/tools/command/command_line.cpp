/*
 * Turns the one line that the user types into argument words and a password, and builds such a
 * line from file paths. ParseCommand and WithoutPassword split the line alike and find the
 * password with the same helper, so a password kept out of the arguments is kept out of the
 * history too.
 */
#include "app/tools/command/command_line.h"

#include <QProcess>
#include <QStringList>
#include <filesystem>

#include "common/archives/probe.h"
#include "common/look/text.h"

namespace {

// Three quotes in a row are read back as one, so `a"b` becomes `"a"""b"`.
QString quoted(QString argument) {
    return '"' + argument.replace("\"", "\"\"\"") + '"';
}

// The places of the switches that give a password, or ask for one.
std::vector<qsizetype> passwordSwitches(const QStringList& words) {
    std::vector<qsizetype> places;
    for (qsizetype i = 0; i < words.size() && words[i] != "--"; ++i) {
        if (words[i].startsWith("-p", Qt::CaseInsensitive)) places.push_back(i);
    }
    return places;
}

// The first word that is no switch is the command: `-y a x.7z` writes, `x a` does not.
bool writesArchive(const QStringList& words) {
    for (const QString& word : words) {
        if (!word.startsWith('-')) return QStringList{"a", "u", "d", "rn"}.contains(word, Qt::CaseInsensitive);
    }
    return false;
}

}  // namespace

QString CommandForFiles(const std::vector<std::string>& paths) {
    if (paths.empty()) return {};
    std::error_code ignored;
    const bool isArchive = paths.size() == 1 && std::filesystem::is_regular_file(paths.front(), ignored) &&
                           probeArchive(paths.front(), ProbeDepth::Full, ignored).type != ArchiveTypeCode::Unknown;
    QString command = isArchive ? "l -scsUTF-16BE -sccUTF-8" : "h -scsUTF-16BE -sccUTF-8 -scrcSHA256";
    for (const std::string& path : paths) {
        const bool lacksSlash = std::filesystem::is_directory(path, ignored) && !path.ends_with('/');
        command += " " + quoted(ToQString(lacksSlash ? path + "/" : path));
    }
    return command;
}

QString TidyCommand(QString typed) {
    typed = typed.trimmed();
    // In `l x.7z..` the stops follow a letter and go; in `a x.7z ..` they follow a blank, so the
    // text stays whole. Stops alone leave nothing.
    qsizetype end = typed.size();
    while (end > 0 && typed[end - 1] == '.') --end;
    const bool isFolderName = end > 0 && (typed[end - 1] == ' ' || typed[end - 1] == '/');  // "." and ".."
    return isFolderName ? typed : typed.left(end);
}

SevenZipCall ParseCommand(const QString& command) {
    QStringList words = QProcess::splitCommand(command);
    SevenZipCall call;
    // Writing asks for the password behind a bare "-p"; reading asks when it needs one, and would take that for none.
    const QString asking = writesArchive(words) ? "-p" : "";
    // The last switch with text behind it gives the password, and a bare one doesn't clear it.
    // Words are blanked and not removed here, as that would shift the places still to come.
    for (const qsizetype place : passwordSwitches(words)) {
        if (words[place].size() > 2) call.password = FromQString(words[place].mid(2));
        words[place] = asking;
    }
    for (const QString& word : words) {
        if (!word.isEmpty()) call.arguments.push_back(FromQString(word));
    }
    return call;
}

QString WithoutPassword(const QString& command) {
    QStringList words = QProcess::splitCommand(command);
    const std::vector<qsizetype> places = passwordSwitches(words);
    // Without a password the user's own quoting is kept.
    if (places.empty()) return command;
    for (const qsizetype place : places) words[place] = "-p";
    for (QString& word : words) {
        if (word.contains(' ') || word.contains('"')) word = quoted(word);
    }
    return words.join(' ');
}
