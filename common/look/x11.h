#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

struct xcb_connection_t;

// For what Qt leaves out. Null where the desktop is no X11 one.
xcb_connection_t* X11Connection();
uint32_t X11Atom(std::string_view name);

// Those of all programs, as the window manager lists them.
std::vector<uint32_t> X11Windows();
// What kind of window it is to its program, as "Navigator", and behind a zero byte the program.
std::string X11ClassOf(uint32_t window);
std::string X11TitleOf(uint32_t window);
// The window manager's own windows are no program's.
bool X11IsOfManager(uint32_t window);

// False once the user has turned to another program, which Qt notices only a moment later.
bool X11HasKeyboard();

// Brings the window to the front as a step that the user takes now. Qt gives the time of the last event that it has
// seen, and some window managers refuse that when he has been elsewhere since. False: there is none that could be
// asked.
bool X11Activate(uint32_t window);

// In the kind of an event that another program sent, not the X server.
constexpr uint8_t X11SentByClient = 0x80;
