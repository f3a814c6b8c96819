#pragma once

#include <QString>
#include <string>
#include <string_view>
#include <vector>

#include "app/archiver/entries.h"
#include "common/archives/command.h"

class QWidget;

// What a typed name is for. An archive file may be called like one of its entries.
enum class NameUse { File, Folder, Archive };

// Whether an entry of `folder` may have that name; the user is told why not. `itself` is the entry that is renamed, and
// `about` comes first where he cannot know which one is meant.
bool ValidateEntryName(std::string_view name, NameUse use, const ArcEntryMap& entries, uint32_t folder,
                       uint32_t itself = ArcEntryMap::None, QWidget* owner = nullptr, const QString& about = {});

// What a command works on: files by path and place in the archive, folders with all that is below them.
std::vector<ArcName> SelectedNames(const ArcEntryMap& entries, const std::vector<uint32_t>& selected);
// The first encrypted file among these and below them; nothing selected means the whole archive.
EncryptState SelectionEncryption(const ArcEntryMap& entries, const std::vector<uint32_t>& selected);
