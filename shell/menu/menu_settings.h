#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "common/archives/kinds.h"

// The settings that decide a menu, read once so that building it touches no disk.
struct MenuSettings {
    bool shellExt, findItem, shortCutFile;
    // the items
    bool quickExtract, makeArchive, office, convertZip, hash, decode, split, test, list, expand, setup, repair, upload,
        open;
    bool extractHere, defaultHere, createHere, link;
    bool officeIsDocument;  // such a file gets no archive commands

    bool subMenu;
    std::string subMenuTitle;

    uint32_t hereFormats;
    bool encrypt, single, makeSfx, inputArcName;
    CompressFormat defaultFormat;
    bool sfxForWindows;  // the default format's self-extractor; else it is a Linux program
    bool longTarExtension;
    std::optional<bool> upperExtension;  // nothing: as the name is written
};

MenuSettings ReadMenuSettings();
MenuSettings DefaultMenuSettings();  // without a look at the store
