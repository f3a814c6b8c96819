#pragma once

#include <filesystem>

// What is on its way into an open folder may have no name there yet, and others would take the folder for empty. So it
// is marked as long as it stays open.
void MarkInUse(int folder);

// Whether somebody else has marked it. A mark of one's own on this descriptor is gone afterwards.
bool IsInUse(int folder);

// Removes a folder in which nothing is, nor is on its way there.
void RemoveUnusedFolder(const std::filesystem::path& folder);
