#pragma once

#include <QImage>
#include <string>
#include <string_view>
#include <vector>

#include "app/archiver/entries.h"
#include "app/archiver/operation.h"
#include "common/archives/probe.h"

// Whether the settings want a picture for a file of that name.
bool IsThumbnailKind(std::string_view name);

// A few thumbnails that are made together. Those of entries that are not encrypted are kept in the user's cache folder
// for a month, so that other windows and later runs need not extract them again.
struct ThumbnailBatch {
    struct Item {
        uint32_t entry;
        ArcName name;
        std::string cacheName;  // empty: it is not kept
        QImage picture = {};    // null: cannot be read
    };

    ThumbnailBatch(const ArcFile& archive, int size);
    void add(const ArcEntryMap& entries, uint32_t entry);
    void make();  // takes long: for a worker

    const ArcFile archive;
    const int size;  // pixels
    std::vector<Item> items;
    ArcOperation operation;
};

// Deletes all that are kept, for when an archive gets a password: nothing tells which of them show its pictures.
void ForgetThumbnails();
