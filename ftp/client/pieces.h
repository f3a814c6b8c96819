#pragma once

#include <sys/types.h>

#include <memory>
#include <optional>
#include <string_view>

#include "ftp/client/site_error.h"

// Reads a file piece by piece from its start. An empty piece is the end, and nothing a failure. A disk in a network may
// tell of an end where only the connection has ended: that is a failure, too.
class Pieces {
public:
    explicit Pieces(int file);

    std::optional<std::string_view> next();
    SiteError error;

private:
    int m_file;
    off_t m_size = 0, m_place = 0;
    std::unique_ptr<char[]> m_room;
};

bool IsText(int file);

SiteError LastLocalError();
