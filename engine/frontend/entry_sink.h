#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/codecs/task_queue.h"
#include "engine/frontend/extraction.h"

// Takes the entries of an archive that is extracted or tested. A family only reads: here begins an entry, these are its
// bytes, it is sound, or it is damaged for this reason. Everything else is the same for all and happens here: small
// contents stay in memory until they have proved sound, a large file is made at its first bytes, a test writes nothing,
// and whatever came of an entry is counted and logged.
//
// May be called from several threads. A family that reads with one only gets `writers`: so many other threads then put
// small files on disk while it reads on.
class EntrySink {
public:
    EntrySink(EngineRun& run, const EntryWords& words, unsigned writers = 0, SamePath meaning = SamePath::Rivals);

    bool isTesting() const { return m_testing; }
    // Before anything else. False: the result says why nothing can be extracted.
    bool begin();
    // How many of so many threads may read entries at once: one where the order on the disk counts.
    unsigned readers(unsigned threads) const { return m_output && m_output->keepsOrder() ? 1 : threads; }
    bool hasRoom(uint64_t bytes) { return !m_output || m_output->hasRoom(bytes); }  // false: in the result, too
    // See Extraction::replaceWhenSound. Such a family tells the size of each file before it begins.
    void replaceWhenSound(std::function<bool()> isSound) {
        if (m_output) m_output->replaceWhenSound(std::move(isSound));
    }
    void makeRoom(uint64_t bytes) {
        if (m_output && m_output->lacksRoomToWait(bytes)) catchUp();
    }
    // For each file and link in the archive's order; the answer goes into the item.
    bool expect(std::string_view path);
    // For each folder, where the family knows it before it begins: see Extraction::expectFolder.
    void expectFolder(std::string_view path, uint32_t index, uint32_t mode) {
        if (m_output) m_output->expectFolder(path, index, mode);
    }

    void folder(const OutputItem& item);
    void link(const OutputItem& item, std::string target);
    void hardLink(const OutputItem& item, std::string otherEntry);
    void special(const OutputItem& item);  // a device or pipe: none is ever made from an archive, and the user is told
    void whole(const OutputItem& item, std::string_view contents);  // of a file: all of them, and sound
    void tested(const OutputItem& item, uint64_t bytes);            // a file that the family has read by itself
    // The log gets `before`, the path and `after`.
    void damaged(const OutputItem& item, std::string_view reason, std::string_view before, std::string_view after = {});

    // A file whose contents come piece by piece. What is not kept leaves nothing behind.
    class File {
    public:
        File(EntrySink& sink, OutputItem item) : m_sink(sink), m_item(std::move(item)) {}

        // For a reader that can pass over what is left out only now: makes a large file, which write() does otherwise.
        bool begin() { return isSmall(0) || open(); }
        bool write(std::string_view bytes);  // false: no more of it is wanted
        bool hole(uint64_t length);          // so many zeros
        void restart();                      // all that came was wrong, as with a wrong password
        void damaged(std::string_view reason, std::string_view before);  // told as above; nothing of it is kept
        void fail(const std::error_code& reason);  // it is left out for a reason outside of the archive
        // Complete and sound. When the item is a symbolic link, the contents are its target.
        void keep(const char* remark = "");
        bool isLeftOut() const { return m_leftOut; }  // and the result says why

    private:
        bool open();
        bool isSmall(size_t more) const;

        EntrySink& m_sink;
        OutputItem m_item;
        std::optional<OutputFile> m_file;
        std::string m_contents;
        uint64_t m_length = 0;
        bool m_leftOut = false;
    };

    std::vector<HardLinkAlone> takeLinksAlone();  // after the last entry: see Extraction::takeLinksAlone
    void finish();                                // after all that

private:
    void store(OutputItem item, std::string contents);
    void handOver();
    void catchUp();

    EngineRun& m_run;
    const EntryWords m_words;
    const bool m_testing;
    const unsigned m_writerCount;
    const SamePath m_meaning;
    std::optional<Extraction> m_output;
    std::vector<std::pair<OutputItem, std::string>> m_batch;  // for the writers
    size_t m_batchBytes = 0;
    std::optional<TaskQueue> m_writers;  // last: they use all of the above
};
