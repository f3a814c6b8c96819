#pragma once

#include <functional>

// Does the work of a batch. Message boxes that only tell something, and belong to no window, wait for its end and come
// as one: nobody need be there to close them, and the rest of the batch doesn't wait for that.
void TellAtEnd(const std::function<void()>& work);

// On the window's thread: whether such work goes on. Then a question that can do without an answer is not asked.
bool IsToldAtEnd();
