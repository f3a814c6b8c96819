#pragma once

#include <QString>
#include <string>
#include <vector>

#include "common/archives/command.h"
#include "common/look/text.h"

class CKAVORODoc;
struct TabData;

// The question with what it is about below it: the first names, how many there are, and the archive with the folder in
// it. Several archives look alike, another one may have come to the front since the user began, and more may be
// selected than he sees.
QString NamedQuestion(Str question, const std::vector<std::string>& files, const CKAVORODoc& document,
                      const TabData& tab, const std::string& folder = {}, bool withoutFolders = false);
QString NamedQuestion(const std::string& question, const std::vector<ArcName>& entries, const CKAVORODoc& document,
                      const TabData& tab, const std::string& folder = {});
