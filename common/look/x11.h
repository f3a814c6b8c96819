#pragma once

#include <cstdint>
#include <string_view>

struct xcb_connection_t;

// For what Qt leaves out. Null where the desktop is no X11 one.
xcb_connection_t* X11Connection();
uint32_t X11Atom(std::string_view name);

// In the kind of an event that another program sent, not the X server.
constexpr uint8_t X11SentByClient = 0x80;
