#pragma once

#include <string>
#include <vector>

// Asks for a site and uploads the files and folders there. A first name that ends with "/" and holds all the others is
// their base folder: they keep their paths below it. Gives the exit code.
int UploadFromShell(const std::vector<std::string>& names);
