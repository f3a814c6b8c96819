#pragma once

#include <QDialog>
#include <optional>
#include <string>

#include "common/archives/command.h"
#include "common/settings/setting.h"

// Something that an archive needs and this computer lacks.
struct MissingPart {
    std::string text;                     // names it and says why it is needed
    std::string package;                  // the Debian package that brings it, else
    std::optional<Setting> setting = {};  // where the path of the program is kept
};
// What reading archives of that type lacks, or with `writes` what changing and making them lacks.
std::optional<MissingPart> FindMissingPart(ArchiveTypeCode type, bool writes);
// What some items of an archive needed, as it turned out while they were read.
std::optional<MissingPart> FindMissingPart(const ArcResult& result);

// The text and, below it, the command that installs the package.
std::string WordsOf(const MissingPart& part);

// Whether that outside program is there. When it is not, the user is told, with the package that brings it if one is
// named.
bool RequireProgram(const std::string& program, const std::string& package = {});

// Tells what is missing and helps with the one button that fits: it copies the install command or asks for the program.
class CNotDLLMsg : public QDialog {
    Q_OBJECT

public:
    CNotDLLMsg(QWidget* owner, const MissingPart& part);
    static bool tell(const MissingPart& part);  // true: the user has chosen the program

private:
    void help();
    const MissingPart m_part;
};
