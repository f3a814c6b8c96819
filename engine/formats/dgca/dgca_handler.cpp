/*
 * Serves the commands for DGCA archives by running an outside program through DgcaTool and reading
 * what it prints. Listing, testing and the text listing each start with the tool's own list call,
 * and a missing answer is turned into a result code by tool.failure(). Extracting and creating are
 * passed on to their own functions.
 */
#include "engine/formats/dgca/dgca_handler.h"

#include <fcntl.h>

#include "common/base/descriptor.h"
#include "common/text/texts.h"
#include "engine/codecs/file_part.h"
#include "engine/formats/dgca/dgca_list.h"
#include "engine/formats/dgca/dgca_tool.h"

namespace {

int list(EngineRun& run, EntryBatch& batch) {
    DgcaTool tool(run);
    const std::optional<std::string> listing = tool.list();
    if (!listing) return tool.failure();
    for (DgcaEntry& entry : ParseDgcaListing(*listing)) {
        if (tool.isEncrypted()) entry.facts.encryption = EncryptState::Strong;
        if (!batch.add(entry.path, "dgca", {}, entry.facts)) return ArcCancelled;
    }
    return ArcDone;
}

int listText(EngineRun& run) {
    DgcaTool tool(run);
    const std::optional<std::string> listing = tool.list();
    if (!listing) return tool.failure();
    run.log(ConsoleLogText(*listing));
    return ArcDone;
}

int test(EngineRun& run) {
    DgcaTool tool(run);
    if (!tool.list()) return tool.failure();
    // The key's words go last, after the list call has succeeded.
    std::vector<std::string> words = {"k", run.command.archive, "-u"};
    words.insert(words.end(), tool.key().begin(), tool.key().end());
    const std::optional<std::string> said = tool.call(words);
    if (!said) return tool.failure();
    run.log(ConsoleLogText(*said));
    // A broken archive still yields an answer here, so the printed text is searched for the
    // program's word of failure.
    if (said->find("failed.") == said->npos) return ArcDone;
    run.failed(run.command.archive, GetText(Str::ArchiveIsBroken));
    return ArcDgcaError;
}

int run(EngineRun& run) {
    switch (run.command.letter) {
        case 'l':
            return listText(run);
        case 't':
            return test(run);
        case 'x':
            return ExtractDgca(run);
        case 'a':
            return CreateDgca(run);
        default:
            return ArcImpossible;
    }
}

int check(const ArcFile& file, uint16_t&) {
    // The mark is looked for at dataOffset, which need not be the file's beginning. A file that
    // cannot be opened gives -1, just like a wrong mark.
    const Descriptor archive(open(file.path.c_str(), O_RDONLY | O_CLOEXEC));
    std::string mark(5, 0);
    return archive && ReadAt(archive.get(), file.dataOffset, mark.data(), mark.size()) && mark == "DGCA " ? 1 : -1;
}

}  // namespace

const ArcHandler dgcaHandler = {list, run, check};
