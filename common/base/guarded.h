#pragma once

// What a library offers to other hosts runs in here: no exception may leave it. Gives `failed` in place of one.
template <typename Result, typename Work>
Result guarded(Result failed, Work work) noexcept {
    try {
        return work();
    } catch (...) {
        return failed;
    }
}
