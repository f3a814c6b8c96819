#pragma once

// For tests: a RAR archive in Base64 that holds "secret", which is encrypted, and "open".
inline constexpr const char* LockedRar =
    "UmFyIRoHAM+QcwAADQAAAAAAAAAPMHQEgCYAEAAAABAAAAADtTc8mABgIVwUMAYApIEAAHNlY3JldDAxMjM0NTY3ODlBQkNERUYg"
    "cXQAgCQAAQAAAAEAAAADgxbcjABgIVwUMAQApIEAAG9wZW54xD17AEAHAA==";
