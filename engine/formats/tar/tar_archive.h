#pragma once

#include <memory>
#include <string>

#include "common/archives/kinds.h"
#include "engine/codecs/coders.h"
#include "engine/formats/tar/known_tars.h"
#include "engine/formats/tar/tar_stream.h"
#include "engine/frontend/run.h"

std::optional<StreamCoding> StreamCodingOf(TarArchiveKind kind);  // nothing for a plain tar

// The command's archive, opened for one pass: a tar archive, packed or not, or one packed file.
class TarArchive {
public:
    explicit TarArchive(EngineRun& run);
    // With `keep` the decoded data stay for the commands that follow. False: the reason is in the result.
    bool open(bool keep);

    TarArchiveKind kind() const { return what; }
    bool isSingle() const { return single; }  // shown as one file, also a packed tar when the user wants it so
    TarStream& stream() { return *bytes; }
    uint64_t size() const { return total; }  // what progress counts to
    void tellProgress();

    // Reads what follows the last entry, so that the packed data's check is reached. False when it failed.
    bool finish();
    // Why it is damaged. `endsEarly`: something is missing at its end.
    std::string trouble(bool endsEarly) const;
    // After a damage: what came before is whole.
    bool isWholeSoFar() const { return decoder && decoder->isWholeSoFar(); }

private:
    EngineRun& run;
    TarArchiveKind what;
    bool single;
    uint64_t total = 0, told = 0;
    bool isPacked = false, isLaterVolume = false;
    std::unique_ptr<ByteSource> packed;
    CopyingSource* copy = nullptr;
    ByteSource* decoder = nullptr;
    std::unique_ptr<TarStream> bytes;  // last: it reads the others
};
