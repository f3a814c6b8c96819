#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

class QMenu;
class QWidget;

// The user's own list of places and programs to which files can be sent: a folder with links to folders, desktop files
// and programs. Its sub-folders become sub-menus.
std::filesystem::path GetSendToFolder();

// Fills the menu with the targets as they are now: at most 64 of the user's own, folders first and without hidden ones;
// then the user's usual places, what the file manager offers in its menu of this name, and mail. The last item opens
// the user's folder.
void FillSendToMenu(QMenu& menu, const std::function<void(const std::filesystem::path& target)>& chosen);

bool OpensFiles(const std::filesystem::path& target);  // a program; a folder and a message take them as they are

// Copies the files into a folder, or starts a program with them. With `followLinks` a link arrives as the file that it
// leads to. False: the user has cancelled or been told why not.
bool SendFilesTo(QWidget* owner, const std::filesystem::path& target, const std::vector<std::string>& files,
                 bool followLinks = false);
