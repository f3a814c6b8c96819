#!/usr/bin/env bash
# Formats all sources. With --check it changes nothing, names the places that differ and fails if there are any.
cd "$(dirname "$(readlink -f "$0")")/.." || exit 1
mode=(-i)
[ "$1" = --check ] && mode=(--dry-run --Werror)
find . \( -path ./build -o -path ./bench/corpus \) -prune -o \( -name '*.cpp' -o -name '*.h' \) -print0 |
    xargs -0 -P "$(nproc)" -n 40 clang-format-14 "${mode[@]}"
