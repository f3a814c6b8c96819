#pragma once

#include <QIcon>
#include <QString>
#include <cstdint>
#include <vector>

#include "app/archiver/tab.h"
#include "common/archives/probe.h"

// What the property sheet tells about one entry or about several together. A text that is empty is not known.
struct EntryFacts {
    QIcon icon;
    QString name;  // of several entries: their names, joined by ", "
    QString type, version, originalSize, packedSize, ratio;
    QString hostSystem, archiveSystem, method, crc;
    QString madeBy, neededBy;  // LZH: the header level; ZIP: the two versions

    ArchiveTypeCode archiveType = ArchiveTypeCode::Unknown;
    size_t selected = 0;
    uint32_t files = 0, folders = 0;  // in the selection and below it; both 0 for a single file
    bool hasFolder = false;
    bool isVirtual = false;  // one folder that only appears in the paths of its files
    bool isLink = false;

    uint16_t attributes = 0, mixedAttributes = 0;  // those of all, and those that only some have
    FileTime modified = NoTime, created = NoTime;
    uint8_t timeKind = TimeDos;
    bool isTimeLocked = false;  // the traditional ZIP encryption checks its password by the time of day
    bool isEditable = false;    // attributes and times can be changed in the archive

    bool isSingle() const { return selected == 1 && !isVirtual; }
};

// `selected` is not empty. The icon is made here, so call it on the window's thread.
EntryFacts DescribeEntries(const ArcFile& archive, const ArcEntryMap& entries, const std::vector<uint32_t>& selected);
// All entries together, under the archive's name.
EntryFacts DescribeTop(const TabData& tab);
