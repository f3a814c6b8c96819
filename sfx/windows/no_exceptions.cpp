// The Windows programs are built without exceptions. The library's own functions that throw them, and that put an
// uncaught one into words, would make the joining program larger than the smallest piece.

#include <windows.h>

#include <cstdlib>
#include <exception>
#include <string>

namespace {

[[noreturn]] void giveUp() {
    FatalAppExitW(0, L"メモリが足りません。");
    std::abort();
}

}  // namespace

void __gnu_cxx::__verbose_terminate_handler() {
    giveUp();
}

void std::__throw_bad_alloc() {
    giveUp();
}

void std::__throw_bad_array_new_length() {
    giveUp();
}

void std::__throw_length_error(const char*) {
    giveUp();
}

void std::__throw_logic_error(const char*) {
    giveUp();
}

void std::__throw_out_of_range_fmt(const char*, ...) {
    giveUp();
}

void std::__throw_bad_function_call() {
    giveUp();
}
