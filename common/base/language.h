#pragma once

// 1 Japanese, 0 English: a constant of the build, because only the Japanese texts are complete.
constexpr int GetUiLanguage() {
#ifdef KAVORO_ENGLISH
    return 0;
#else
    return 1;
#endif
}
