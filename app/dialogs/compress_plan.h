#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "app/archiver/operation.h"
#include "common/archives/probe.h"
#include "common/archives/volumes.h"

class QWidget;

// A new archive as the user wants it: proposed by whoever asks, settled in the creation dialog.
struct CompressPlan {
    std::vector<std::string> sources;  // full paths of the files and folders to pack
    std::string folder;                // in which the archive is made; empty: beside the sources
    std::string name;                  // of its file; what is proposed needs no extension
    ArcChoices choices;                // always with a format afterwards

    enum Existing { New, Add, Replace };
    Existing existing = New;           // Replace: the old archive goes when the new one is whole, not before
    bool oneEach = false;              // an archive for each source, each named after it: SourceArchiveName
    std::optional<bool> longTar = {};  // then ".tar.gz" and its kin in place of ".tgz"; nothing: as the settings say
    std::string inside;                // the folder of the archive into which all go; empty: its top
    bool belowFolder = false;          // what lies in a folder that was given, without the folder itself

    // Afterwards, in this order. Volumes are not tested, split or opened.
    bool test = false;
    enum Sources { Keep, ToTrash, Delete };
    Sources sourcesGo = Keep;  // only what VerifyStored found in the archive
    bool split = false, open = false;

    // Without a folder it stays a bare name, which is not one in "/".
    std::string archive() const { return std::filesystem::path(folder) / name; }
    bool hasVolumes() const { return choices.format == CompressFormat::CabVolumes || choices.volumeKiB.value_or(0); }
    // By which an archive of this kind is opened: of volumes the first one.
    std::string firstFile(const std::string& archive) const {
        return hasVolumes() ? FirstVolume(archive, *choices.format) : archive;
    }
};

// What the archive of these sources will be, for CollectFiles and MakeCommand. A single file goes into gz and its kin
// as it is, unless the archive's name says that it is a tar.
ArcFile PlannedArchive(CompressFormat format, const std::vector<std::string>& sources, const std::string& archive);
