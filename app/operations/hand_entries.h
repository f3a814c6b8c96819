#pragma once

#include <cstdint>
#include <filesystem>
#include <vector>

class CKAVORODoc;
class QWidget;

// Entries of the shown archive go to programs and places that the user has set. What is edited there is offered to the
// archive afterwards. What fails is told.

// The program starts once for each file; folders are passed over.
void OpenInViewer(CKAVORODoc& document, QWidget* owner, const std::vector<uint32_t>& entries);
void OpenInEditor(CKAVORODoc& document, QWidget* owner, const std::vector<uint32_t>& entries);

// To an item of the Send To folder. No entries: the archive file itself.
void SendToTarget(CKAVORODoc& document, QWidget* owner, const std::vector<uint32_t>& entries,
                  const std::filesystem::path& target);
