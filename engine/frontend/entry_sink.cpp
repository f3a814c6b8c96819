/*
 * Takes entries as a family reads them and passes each to the Extraction or, in a test, to the log
 * and the counts. A File gathers small contents in memory and goes over to an output file when
 * they grow too large; keep() settles what becomes of them. With writers, small files go in
 * batches to a task queue, which has to be drained before a step that relies on them being on the
 * disk. begin() must come first, since it creates the output and the writers, and finish() last.
 */
#include "engine/frontend/entry_sink.h"

#include <sys/stat.h>

#include <algorithm>
#include <memory>

#include "common/base/disk_full.h"
#include "common/text/texts.h"

namespace {

constexpr uint64_t mostInMemory = 1024 * 1024;  // of one file
constexpr size_t fullBatch = 512 * 1024, mostTogether = 128;

}  // namespace

EntrySink::EntrySink(EngineRun& run, const EntryWords& words, unsigned writers, SamePath meaning)
    : m_run(run), m_words(words), m_testing(run.command.letter == 't'), m_writerCount(writers), m_meaning(meaning) {}

bool EntrySink::begin() {
    if (m_testing) return true;
    m_output.emplace(m_run, m_words, m_meaning);
    // Writers finish files in no fixed order, so they start only where the output need not keep
    // one.
    if (m_output->ready() && m_writerCount && !m_output->keepsOrder()) m_writers.emplace(m_writerCount);
    return m_output->ready();
}

bool EntrySink::expect(std::string_view path) {
    if (!m_output || !m_output->expect(path)) return false;
    if (m_meaning == SamePath::NewerState) catchUp();
    return true;
}

// What came so far is on the disk afterwards, but for the symbolic links.
void EntrySink::catchUp() {
    if (m_writers) {
        // First the batch, then the wait: files still in m_batch are unknown to the queue and
        // would not be waited for.
        handOver();
        m_writers->wait();
    }
    m_output->placeWaiting();
    m_output->makeHardLinks();
}

void EntrySink::folder(const OutputItem& item) {
    if (m_output && m_meaning == SamePath::NewerState && m_output->isExpected(item.path)) catchUp();  // it was a file
    if (m_output) return m_output->folder(item);
    m_run.done({m_words.tested, item.path, item.path.ends_with('/') ? "" : "/", item.index}, EngineRun::Kind::Folder,
               0);
}

void EntrySink::link(const OutputItem& item, std::string target) {
    if (m_output) return m_output->link(item, std::move(target));
    tested(item, 0);
}

void EntrySink::hardLink(const OutputItem& item, std::string otherEntry) {
    if (m_output) return m_output->hardLink(item, std::move(otherEntry));
    tested(item, 0);
}

void EntrySink::special(const OutputItem& item) {
    const EntryLine line{m_words.skipped, item.path, "  (デバイスまたはパイプ)", item.index};
    if (m_testing || m_run.contentsTaker)
        m_run.told(line);
    else
        m_run.refused(line, "デバイスまたはパイプのため、解凍しませんでした。");
}

void EntrySink::whole(const OutputItem& item, std::string_view contents) {
    if (m_output)
        m_output->store(item, contents);
    else
        tested(item, contents.size());
}

void EntrySink::tested(const OutputItem& item, uint64_t bytes) {
    m_run.done({m_words.tested, item.path, item.remark, item.index}, EngineRun::Kind::File, bytes);
}

void EntrySink::damaged(const OutputItem& item, std::string_view reason, std::string_view before,
                        std::string_view after) {
    m_run.refused({before, item.path, after, item.index}, reason);
}

void EntrySink::store(OutputItem item, std::string contents) {
    // A path that comes again as a newer state is written at once; in a batch, its turn among the
    // entries of that path would depend on the writers.
    if (!m_writers || (item.comesAgain && m_meaning == SamePath::NewerState)) return whole(item, contents);
    m_batchBytes += contents.size();
    // The batch has no lock: writers are for a family that reads with one thread, and that thread
    // alone fills it.
    m_batch.emplace_back(std::move(item), std::move(contents));
    // A file of 600 KiB sends the batch off at once, since it passes 512 KiB; files of 1 KiB wait
    // until 128 are together.
    if (m_batchBytes >= fullBatch || m_batch.size() >= mostTogether) handOver();
}

void EntrySink::handOver() {
    if (m_batch.empty()) return;
    m_batchBytes = 0;
    m_writers->add([this, files = std::make_shared<const decltype(m_batch)>(std::exchange(m_batch, {}))] {
        for (const auto& [item, contents] : *files) {
            if (m_run.cancelled()) return;
            m_output->store(item, contents);
        }
    });
}

std::vector<HardLinkAlone> EntrySink::takeLinksAlone() {
    if (m_writers) {
        handOver();
        m_writers->wait();
    }
    return m_output ? m_output->takeLinksAlone() : std::vector<HardLinkAlone>();
}

void EntrySink::finish() {
    // The writers store through m_output, so their queue ends before it does.
    if (m_writers) {
        handOver();
        m_writers->finish();
    }
    if (m_output) m_output->finish();
    m_run.settleLog();
}

// The announced size and the bytes that really came both count. A negative size passes the first
// check, so such an item starts in memory and moves to a file once more than 1 MiB has come.
bool EntrySink::File::isSmall(size_t more) const {
    return !m_file && m_item.size <= static_cast<int64_t>(mostInMemory) && m_contents.size() + more <= mostInMemory;
}

void EntrySink::File::damaged(std::string_view reason, std::string_view before) {
    if (!m_leftOut && !m_sink.m_run.cancelled()) m_sink.damaged(m_item, reason, before);
    m_leftOut = true;
    m_file.reset();
}

void EntrySink::File::fail(const std::error_code& reason) {
    m_leftOut = true;
    if (isDiskFull(reason)) m_sink.m_run.lacksRoom();
    if (!m_sink.m_run.cancelled()) m_sink.damaged(m_item, SystemErrorText(reason), m_sink.m_words.skipped);
    m_file.reset();
}

bool EntrySink::File::open() {
    if (m_sink.m_testing || m_file || m_leftOut) return !m_leftOut;
    // The target of a link is gathered in memory, so one that is too large for that, or has a
    // hole, is left out.
    if (S_ISLNK(m_item.mode))
        fail(std::make_error_code(std::errc::filename_too_long));
    else if (auto made = m_sink.m_output->create(m_item))
        m_file.emplace(std::move(*made));
    else
        m_leftOut = true;
    return !m_leftOut;
}

bool EntrySink::File::write(std::string_view bytes) {
    if (m_sink.m_run.cancelled() || m_leftOut) return false;
    m_length += bytes.size();
    if (m_sink.m_testing) return true;
    if (isSmall(bytes.size())) {
        if (m_contents.empty()) m_contents.reserve(std::max<size_t>(bytes.size(), std::max<int64_t>(m_item.size, 0)));
        m_contents += bytes;
        return true;
    }
    if (!open()) return false;
    std::error_code reason;
    // What was gathered goes first, then the new bytes: with 1,000,000 in memory, 65,536 more pass
    // the limit of 1,048,576, so the file is made and gets both in order.
    for (const std::string_view part : {std::string_view(m_contents), bytes}) {
        if (part.empty() || m_file->write(part, reason)) continue;
        fail(reason);
        return false;
    }
    m_contents = {};
    return true;
}

bool EntrySink::File::hole(uint64_t zeros) {
    if (m_sink.m_run.cancelled() || m_leftOut) return false;
    m_length += zeros;
    if (m_sink.m_testing) return true;
    if (!open()) return false;
    std::error_code reason;
    // A hole needs a real file, so even a few gathered bytes are written out ahead of it.
    const bool isMade = (m_contents.empty() || m_file->write(m_contents, reason)) && m_file->hole(zeros, reason);
    m_contents = {};
    if (!isMade) fail(reason);
    return isMade;
}

void EntrySink::File::restart() {
    m_file.reset();
    m_contents.clear();
    m_length = 0;
}

void EntrySink::File::keep(const char* remark) {
    if (m_leftOut || m_sink.m_run.cancelled()) return;
    if (*remark) m_item.remark = remark;
    if (m_sink.m_testing) {
        m_sink.tested(m_item, m_length);
    } else if (!m_file && S_ISLNK(m_item.mode)) {
        // A link never gets an m_file, as open() refuses it, so m_contents holds its whole target
        // here.
        m_sink.link(m_item, std::move(m_contents));
    } else if (!m_file) {
        m_sink.store(std::move(m_item), std::move(m_contents));
    } else if (std::error_code reason; !m_file->keep(reason) && reason) {
        fail(reason);
    }
}
