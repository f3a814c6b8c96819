#pragma once

#include <QComboBox>
#include <vector>

#include "app/core/sfx_kinds.h"

class SettingsPage;

// The installed kinds of self-extractor of one format.
class SfxKindBox : public QComboBox {
public:
    explicit SfxKindBox(ArchiveTypeCode type);

    void load();  // selects what the settings name
    void store() const;
    std::optional<std::string> moduleName() const;

private:
    const std::vector<SfxKind> m_kinds;
};

// The same in a group of its own on a format's page of settings; nothing where no kind is installed.
void AddSfxKindSetting(SettingsPage& page, int column, int number, ArchiveTypeCode type);
