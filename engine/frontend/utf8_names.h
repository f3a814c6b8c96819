#pragma once

#include <locale.h>

// While it lives, libraries that take names in the thread's own coding give them as UTF-8; a thread may be left with
// one that holds only ASCII.
class Utf8Names {
public:
    Utf8Names() : m_before(uselocale(utf8())) {}
    ~Utf8Names() { uselocale(m_before); }
    Utf8Names(const Utf8Names&) = delete;
    Utf8Names& operator=(const Utf8Names&) = delete;

private:
    static locale_t utf8() {
        static const locale_t names = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
        return names;
    }
    const locale_t m_before;
};
