#pragma once

#include <sys/types.h>

#include <memory>
#include <optional>
#include <string_view>

#include "ftp/client/site_error.h"

// Reads a file piece by piece from its start. An empty piece is the end, and nothing a failure.
class Pieces {
public:
    explicit Pieces(int file) : m_file(file) {}

    std::optional<std::string_view> next();
    SiteError error;

private:
    int m_file;
    off_t m_place = 0;
    std::unique_ptr<char[]> m_room;
};

bool IsText(int file);

SiteError LastLocalError();
