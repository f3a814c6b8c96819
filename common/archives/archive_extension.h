#pragma once

#include <string>

// A name for a new archive: without the extension of another kind of archive, and without ".tar" before that.
std::string WithoutArchiveExtension(std::string name);
