#pragma once

#include <filesystem>
#include <string>

// What the copies of entries that other programs get in a work folder are copies of. Not every disk keeps it.

// The name of the archive from which such a folder gets its files: what has to be rescued is called after both. By its
// path MakeCopiesSecret finds the folder.
void NameArchiveOf(const std::filesystem::path& folder, const std::string& archive, const std::string& path = {});
std::string NamedArchiveOf(const std::filesystem::path& folder);  // empty: nobody knows
std::filesystem::path ArchivePathOf(const std::filesystem::path& folder);

// The entry of a copy there has got another name or folder, while its program goes on with the file. The former one may
// be that of another entry by now, as after chapters were numbered anew.
// With the path of an archive: the entry has moved there from that of the folder.
void NameEntryOf(const std::filesystem::path& copy, const std::string& entry, const std::string& archive = {});
std::filesystem::path ArchiveOfMoved(const std::filesystem::path& copy);  // empty: it has not moved, or nobody knows
// "Smith/letter.txt": entries of one name lie in many folders.
std::string EntryPathOf(const std::filesystem::path& copy);

// "letter (mail.zip).txt" for one that was opened from that archive, "letter (mail.zip - Smith).txt" for one from a
// folder there: each may have its own letter.
std::string RescuedName(const std::filesystem::path& copy);
