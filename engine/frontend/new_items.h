#pragma once

#include <optional>
#include <system_error>

#include "common/archives/command.h"
#include "engine/frontend/change_plan.h"

// What a name to add means on disk. Nothing when it cannot go in; without a reason it is the archive itself.
std::optional<NewItem> findSource(const EngineRun& run, const ArcName& name, LinksAs links, std::error_code& reason);

// A link may lead to another version since the archive was written, which has been on the disk for longer. So what lies
// behind links came there no earlier than the newest of them.
class LinksOnTheWay {
public:
    // NoTime without any.
    FileTime newest(const std::string& path);

private:
    std::string m_folder;  // most names lie beside the one before
    FileTime m_newest = NoTime;
};
