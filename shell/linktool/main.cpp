/*
 * Opens the standard streams, then runs symtie with the arguments after the program's name.
 */
#include "common/base/standard_streams.h"
#include "shell/linktool/make_link.h"

int main(int count, char** arguments) {
    OpenStandardStreams();
    return MakeLinkMain({arguments + 1, arguments + count});
}
