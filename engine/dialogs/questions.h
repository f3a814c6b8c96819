#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "common/archives/host.h"
#include "common/archives/password_wanted.h"

class QComboBox;
class QWidget;

// The questions an archive operation may have. All belong to the window thread; names are UTF-8 or whatever bytes a
// file has, as everywhere below the windows. A question closed by its title bar counts as cancelled.

// ZelborYes with the password typed, ZelborNo to skip the item, ZelborCancel. `wrong` says that the last one did not
// fit. A password of more than `longest` bytes is refused.
ZelborAnswer AskPassword(QWidget* owner, const std::string& name, bool wrong, std::string& password,
                         size_t longest = PasswordRoom - 1);

// The same for a DGCA archive, which may want a key file instead: that comes as KeyFileMark and its path.
ZelborAnswer AskPasswordOrKeyFile(QWidget* owner, const std::string& name, bool wrong, std::string& password);

// Any ZelborAnswer; ZelborRename comes with a new name in `newName`. Without `newName` (the target is an archive that
// holds the name already) no renaming is offered. `question` stands in place of the usual first sentence.
ZelborAnswer AskOverwrite(QWidget* owner, const ZelborItem& there, const ZelborItem& coming, std::string* newName,
                          const std::string& question = {});

// Another name for the last part of the path, which differs from it and is no path. `why` stands above the field.
std::optional<std::string> AskRename(QWidget* owner, const std::string& path, const std::string& why = {});

// The changed comment of at most `longest` bytes; one of blanks and line ends only is empty. `archive` may be empty.
std::optional<std::string> AskComment(QWidget* owner, const std::string& archive, const std::string& old,
                                      size_t longest);
void ShowComment(QWidget* owner, const std::string& archive, const std::string& comment);

// The code page in which these bytes are text, 0 when cancelled. `archive` is named where several may be meant.
int AskCodePage(QWidget* owner, std::string_view bytes, const std::string& archive = {});
void AddCodePages(QComboBox& list);  // each item's data is the number of its page

// The file that goes on where the last volume ends; `wanted` is the name that was looked for.
std::optional<std::string> AskNextVolume(QWidget* owner, const std::string& wanted);
