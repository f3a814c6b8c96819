#!/bin/sh
# Compiles through ccache, which takes precompiled headers only when it is told that their date does not matter. It
# would read all 160 MB of one for every source file if its check sum did not lie beside it.
export CCACHE_SLOPPINESS=pch_defines,time_macros CCACHE_PCH_EXTSUM=true
ccache "$@" || exit
case " $* " in *" -x c++-header "*)
    while [ "$1" != -o ]; do shift; done
    sha256sum <"$2" >"$2.sum"
esac
