#pragma once

#include <cstddef>
#include <functional>

// Makes items on `workers` threads and takes them one after another, in order, on the calling thread. At most `ahead`
// items are made before they are taken, so item % ahead is a place of its own for what belongs to one. A false answer
// stops the rest. What the work throws is thrown on here.
void RunInOrder(size_t count, unsigned workers, size_t ahead,
                const std::function<void(size_t item, unsigned worker)>& make,
                const std::function<bool(size_t item)>& take);
