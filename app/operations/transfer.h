#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "common/archives/command.h"

struct TabData;

// What one Cut, Copy, drag or drop carries, and where it ends. Its maker fills it, the place that takes it sets
// `target` and `join`, and a new Cut or Copy replaces it whole. Later it only follows what becomes of its archive. The
// clipboard's is owned by the document, a drag's lives as long as the drag.
struct Transfer {
    // Entries of an archive that is open in this window, side by side in one of its folders; or files from outside,
    // which may be copies of entries whose archive has gone.
    std::string archive;
    std::vector<ArcName> entries;
    std::vector<std::string> files;     // full paths, folders among them
    std::vector<ArcFailure> unreached;  // files that no path leads to, as on another computer
    // The process of another window whose tab this is: the files are its archive and the other volumes. 0: it is none.
    int64_t tabOwner = 0;

    bool move = false;  // the originals go when the target is seen to hold them whole
    enum Gesture { Clipboard, Drag, RightDrag, AddCommand } gesture = Clipboard;

    struct Target {
        enum Place { Nowhere, InArchive, Outside } place = Nowhere;
        TabData* tab = nullptr;  // it may have no archive yet
        std::string folder;      // inside its archive; empty: the top
    } target;
    enum Join { Add, Append, Concatenate } join = Add;  // with Ctrl, with Ctrl and Shift
};
