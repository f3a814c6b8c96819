#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>

// How many threads an operation may use: all processors, or `most` when that is less and not 0.
unsigned WorkerCount(int64_t most = 0);
// How many have nothing else to do at this moment, the caller's own included.
unsigned IdleProcessors();
// How many of so many new threads the user may have. For libraries that fail when they do not get all.
unsigned ThreadsToBeHad(unsigned wanted);

// Calls work(item, worker) once for each item below `count`, on up to `workers` threads that take the items in order.
// Returns when all threads are done; a false answer stops the rest. An exception in the work is thrown on here.
void RunParallel(size_t count, unsigned workers, const std::function<bool(size_t item, unsigned worker)>& work);
// The same for very many light items, on all processors: work(from, to) gets them by the hundred.
void RunInPortions(size_t count, const std::function<bool(size_t from, size_t to)>& work);
