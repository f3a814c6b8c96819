#include <iostream>

#include "common/base/standard_streams.h"
#include "update/packages/renewal.h"

// The library updater. Only the exit code 0 is success; the update module shows what is written here.
int main(int count, char** arguments) {
    OpenStandardStreams();
    const auto renewal = ReadRenewalArguments({arguments + 1, arguments + count});
    std::string reason = "usage: renewer PACKAGE 'FOLDER?LIBRARY?DESTINATION:TYPE:FLAGS'";
    if (renewal && Renew(*renewal, reason)) return 0;
    std::cerr << reason << "\n";
    return -1;
}
