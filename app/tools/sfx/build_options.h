#pragma once

#include <QImage>
#include <QString>
#include <optional>
#include <string>

#include "app/core/sfx_kinds.h"
#include "app/tools/sfx/named_settings.h"
#include "app/tools/sfx/sfx_options.h"
#include "app/tools/sfx/stub_image.h"

class ArcEntryMap;
class QWidget;

// The options of one build: loaded from a named setting, edited in the sheet, checked, and put into the stub.
class CBudSfxSetOpt {
public:
    // `entries` are those of the archive. All three must live as long as this object.
    CBudSfxSetOpt(const SfxKind& kind, StubImage& stub, const ArcEntryMap& entries);

    // Takes the setting that was used last, without the sheet. False: it does not fit; the user has been told.
    bool RunAutomatic(QWidget* owner);

    void load(const std::string& name, bool mayUseBlock = false);
    void save(QWidget* owner) const;

    // Tells the first thing that is wrong, asks what has to be asked, and names the control in which to correct it.
    std::optional<int> CollectAndValidate(QWidget* owner);

    // Changes the stub's resources and gives the block that follows it. Nothing when the stub cannot take them; the
    // user has been told.
    std::optional<SfxSettingsBlock> apply(QWidget* owner);

    // With `index` -1 the user chooses among the icons of the file. False: the icon stays as it was.
    bool ChooseIcon(QWidget* owner, const std::string& file, int index);
    bool hasIconSlot() const { return m_iconSlot != 0; }
    QImage iconPicture() const;
    std::optional<VersionTexts> versionTextsOf(const std::filesystem::path& program) const;  // cut to the stub's rooms

    const SfxKind& kind;
    const ArcEntryMap& entries;
    const std::array<size_t, VersionFields.size()> versionRooms;
    const SfxNamedSettings named;
    std::string settingName;
    bool savesDefault;
    SfxOptions options;

private:
    std::optional<int> checkAutoInstall(QWidget* owner);

    StubImage& m_stub;
    uint32_t m_iconSlot = 0;
    std::string m_icon;  // image and directory; empty: the stub's own
};

// The controls that a refusal can lead to.
namespace SfxControl {
constexpr int Folder = 1536, AutoInstall = 1537, Program = 1591, Title = 1589, Question = 1523, ChangesVersion = 1688;
}

// Whether the command, which may have arguments behind a blank, begins with the path of a file in the archive.
bool NamesArchivedFile(const ArcEntryMap& entries, std::string command, bool forWindows);
bool IsInfFile(std::string_view program);
