#pragma once

#include <string>
#include <vector>

// Viewers and file managers of all desktops keep small pictures of what they have shown in one folder of the user's
// cache, and leave them there when the file has gone. This is the name that a file's picture has there.
std::string PreviewNameOf(const std::string& file);

// Deletes the files' pictures of every size.
void RemovePreviewsOf(const std::vector<std::string>& files);
