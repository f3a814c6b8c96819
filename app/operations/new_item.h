#pragma once

#include <string>

class CKAVORODoc;
struct TabData;

// "新しいフォルダ", "新しいフォルダ (1)" ...: free in the whole archive.
std::string ProposeItemName(const TabData& tab, bool isFolder);
// An empty folder or file in the shown folder, selected afterwards. A tab without an archive gets a new one.
bool CreateNewItem(CKAVORODoc& document, TabData& tab, bool isFolder, const std::string& name);
