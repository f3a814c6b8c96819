#include "shell/linktool/make_link.h"

int main(int count, char** arguments) {
    return MakeLinkMain({arguments + 1, arguments + count});
}
