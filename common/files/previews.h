#pragma once

#include <string>
#include <vector>

// Viewers and file managers of all desktops keep small pictures of what they have shown in one folder of the user's
// cache, and leave them there when the file has gone. These are the names that a file's picture can have there, without
// ".png": that of GLib's programs, and where they differ those of Dolphin and Gwenview.
std::vector<std::string> PreviewNamesOf(const std::string& file);

// Deletes the files' pictures of every size.
void RemovePreviewsOf(const std::vector<std::string>& files);
