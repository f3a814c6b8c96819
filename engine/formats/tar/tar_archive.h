#pragma once

#include <memory>
#include <string>

#include "common/archives/kinds.h"
#include "engine/codecs/coders.h"
#include "engine/formats/tar/known_tars.h"
#include "engine/formats/tar/tar_reader.h"
#include "engine/formats/tar/tar_stream.h"
#include "engine/frontend/run.h"

std::optional<StreamCoding> StreamCodingOf(TarArchiveKind kind);  // nothing for a plain tar

// The command's archive, opened for one pass: a tar archive, packed or not, or one packed file.
class TarArchive {
public:
    explicit TarArchive(EngineRun& run);
    // With `keep` the decoded data stay for the commands that follow. False: the reason is in the result.
    bool open(bool keep);

    TarArchiveKind kind() const { return m_what; }
    bool isSingle() const { return m_single; }  // shown as one file, also a packed tar when the user wants it so
    TarStream& stream() { return *m_bytes; }
    uint64_t size() const { return m_total; }  // what progress counts to
    void tellProgress();

    // The data have to be decoded, and may end with a check.
    bool isPacked() const { return m_isPacked; }
    // Decoded bytes come before the check that tells of wrong ones. Every block of bzip2 has its own.
    bool givesUnchecked() const { return m_isPacked && StreamCodingOf(m_what) != StreamCoding::Bzip2; }
    // At the end: the decoder has met wrong data, not only the end of the file or a disk that cannot be read.
    bool isMangled() const;
    // At the end: zeros stand where packed data should, as on a stick that was pulled out too early. They may be
    // decoded to zeros, which look like the end of an archive.
    bool hasLostTail() const;
    // At the end: the compress format has no check, but an archive fills whole blocks, and damaged data hardly ever
    // give such a length.
    bool hasOddLength() const;
    // Reads all that is left. False when what was read has not passed its check.
    bool readToEnd();
    // Reads what follows the last entry, so that the packed data's check is reached. False when something is damaged or
    // missing.
    bool finish(const TarReader& reader);
    // What is damaged are no entries, but data behind the archive's end.
    bool isOnlyFollowed(const TarReader& reader) const;
    // Why it is damaged. One packed file has no reader.
    std::string trouble(const TarReader* reader = nullptr) const;
    // After a damage: what came before is whole.
    bool isWholeSoFar() const { return m_decoder && m_decoder->isWholeSoFar(); }

private:
    EngineRun& m_run;
    TarArchiveKind m_what;
    bool m_single;
    uint64_t m_total = 0, m_told = 0;
    bool m_isPacked = false, m_isLaterVolume = false, m_endsInZeros = false, m_mayBeFilledUp = false;
    std::unique_ptr<ByteSource> m_packed;
    CopyingSource* m_copy = nullptr;
    ByteSource* m_decoder = nullptr;
    std::unique_ptr<TarStream> m_bytes;  // last: it reads the others
};
