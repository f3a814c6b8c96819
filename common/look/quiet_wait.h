#pragma once

#include <chrono>

// While it lives, the window's thread waits for its workers without the event loop, until so much time has passed. For
// an answer to another program whose next question must not overtake it.
class QuietWait {
public:
    explicit QuietWait(std::chrono::milliseconds longest);
    ~QuietWait();
    QuietWait(const QuietWait&) = delete;
    QuietWait& operator=(const QuietWait&) = delete;
};
