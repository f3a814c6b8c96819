#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

// Hard links that are wanted without the file that they are names of, by that file's place in the archive. They get its
// contents: the first one as a file of its own, the others as links to it.
using LinksAlone = std::map<uint32_t, std::vector<uint32_t>>;

// Takes the links out of `wanted`, which stays in the archive's order, and their files in. `fileOf` gives the path that
// a hard link leads to, and nothing for everything else.
LinksAlone TakeLinksAlone(std::vector<uint32_t>& wanted, const std::vector<std::string_view>& paths,
                          const std::function<std::string(uint32_t index)>& fileOf);
