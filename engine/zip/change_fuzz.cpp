/*
 * Runs one command after another on fuzzed bytes and aborts when an archive that passed the
 * handler's check fails it after a command that reported success. Each round writes the input anew
 * to the same file, checks it, runs the command of one letter with a host that answers its
 * questions, and checks again. The work folder is made once and serves all inputs of the process.
 */
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "common/files/work_folders.h"
#include "engine/api/commands.h"
#include "engine/zip/zip_handler.h"

namespace {

const std::filesystem::path& workFolder() {
    static const std::filesystem::path folder = [] {
        std::error_code reason;
        const std::filesystem::path made = CreateTempWorkFolder("changefuzz", reason);
        std::ofstream(made / "new") << "a new file";
        return reason ? abort(), made : made;
    }();
    return folder;
}

// The archives to begin with hold "a.txt" and a folder "d".
ArcCommand commandFor(char letter, const std::string& archive) {
    ArcCommand command;
    command.type = ArchiveTypeCode::Zip;
    command.letter = letter;
    command.archive = archive;
    command.password = "pass";
    command.overwrite = Overwrite::All;
    if (letter == 'a') {
        command.baseFolder = workFolder();
        command.names = {{"new"}};
    } else if (letter == 'd') {
        command.names = {{"a.txt"}};
    } else if (letter == 'n') {
        command.names = {{"a.txt"}, {"d", ArcName::Tree}};
        command.targets = {"日本", "other"};
    } else if (letter == 'A') {
        command.change = EntryChange{AttributeReadOnly, FromUnixTime(1'600'000'000), std::nullopt};
    }
    return command;
}

}  // namespace

// An archive whose headers agree is sound after every change, too, whatever else its maker put into it.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string_view bytes(reinterpret_cast<const char*>(data), size), endMark = "PK\5\6";
    // Without a mark both searches give npos, and the input goes on to the check.
    if (bytes.find(endMark) != bytes.rfind(endMark)) return 0;  // which directory counts may change with the rest
    const std::string archive = workFolder() / "a.zip";
    ArcFile file;
    file.path = archive;
    uint16_t kind = 0;
    for (const char letter : {'a', 'd', 'n', 'A', 'U', 'c', 'E', 'D'}) {
        // The stream is a temporary that closes with this statement, so the check finds the whole
        // file on disk.
        std::ofstream(archive, std::ios::binary | std::ios::trunc) << bytes;
        if (zipHandler.check(file, kind) != 1) return 0;
        ZelborHost host{sizeof host};
        host.comment = [](void*, const char*, char* answer, size_t room) -> int {
            // copy returns how much it wrote, which is where the terminator goes: 3 for "new", but
            // 2 when room is 3.
            if (answer) answer[std::string_view("new").copy(answer, room - 1)] = 0;
            return ZelborYes;
        };
        ArcResult result;
        const bool isDone = runCommand(commandFor(letter, archive), &host, result) == ArcDone;
        // A file no longer than a bare end record has no entries left to check.
        if (isDone && std::filesystem::file_size(archive) > ZipEndSize && zipHandler.check(file, kind) != 1) abort();
    }
    return 0;
}
