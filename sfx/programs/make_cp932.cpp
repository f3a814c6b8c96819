// Writes the table of sfx/linux/cp932.h, as this machine's iconv knows it, into the file that is named.

#include <iconv.h>

#include <cstdio>

#include "sfx/linux/cp932.h"

int main(int count, char** arguments) {
    const iconv_t converter = iconv_open("UTF-16LE", "CP932");
    // Stays null for a wrong number of arguments, an unknown encoding or a file that cannot be
    // opened, so one test covers all three.
    FILE* const out = count == 2 && converter != reinterpret_cast<iconv_t>(-1) ? fopen(arguments[1], "w") : nullptr;
    if (!out) return perror("make_cp932"), 1;
    fputs("#include \"sfx/linux/cp932.h\"\nconst char16_t Cp932Table[Cp932TableSize] = {", out);
    for (size_t place = 0; place < Cp932TableSize; ++place) {
        const unsigned code = Cp932BytesAt(place);
        char bytes[2] = {static_cast<char>(code >> 8), static_cast<char>(code)};
        char16_t unit = 0;
        size_t length = code > 0xFF ? 2 : 1, room = sizeof unit;
        // A single byte sits in the second place: 0x41 is read from there with length 1, 0x82A0
        // from the first with length 2.
        char *from = bytes + 2 - length, *to = reinterpret_cast<char*>(&unit);
        // Whatever has no exact form in one UTF-16 unit is stored as 0.
        if (iconv(converter, &from, &length, &to, &room) != 0) unit = 0;
        fprintf(out, "%u,%s", unsigned{unit}, place % 16 ? "" : "\n");
    }
    fputs("};\n", out);
    iconv_close(converter);
    // Buffered output may fail only here, which then becomes the exit code.
    return fclose(out) != 0;
}
