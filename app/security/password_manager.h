#pragma once

#include <optional>
#include <string>
#include <vector>

#include "app/security/password_transfer.h"

// Dialog 550: shows, finds, copies, deletes, exports and imports the passwords of ArcPasswords(), and chooses what
// protects them. `open` are the archives of the window's tabs, the shown one first. Gives the archive that the user
// wants opened, if any.
std::optional<std::string> ShowPasswordManager(QWidget* owner, const std::vector<std::string>& open,
                                               const ExportArchives& archives);

namespace PasswordManagerControl {
constexpr int Tree = 1210, Delete = 1232, Readable = 1938, ByGate = 1966, ByNothing = 1967, Help = 1970,
              Password = 1971, Copy = 1972, ShowMissing = 1976, SetMaster = 1977, Export = 1980, Find = 1981,
              SearchText = 1982, Import = 1983, Open = 1988, ByMaster = 2012;
}
