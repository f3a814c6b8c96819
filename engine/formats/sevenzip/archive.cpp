#include "engine/formats/sevenzip/archive.h"

#include <sys/stat.h>

#include <algorithm>
#include <filesystem>
#include <map>
#include <utility>

#include "common/archives/bytes.h"
#include "common/archives/numbered_files.h"
#include "common/archives/volumes.h"
#include "common/settings/profile.h"
#include "common/text/path_words.h"
#include "common/text/texts.h"
#include "engine/formats/sevenzip/arj_set.h"
#include "engine/formats/sevenzip/ext_image.h"
#include "engine/formats/sevenzip/ext_journal.h"
#include "engine/formats/sevenzip/fat_image.h"
#include "engine/formats/sevenzip/nsis_sum.h"
#include "engine/formats/sevenzip/outcome.h"
#include "engine/formats/sevenzip/rpm_sum.h"
#include "engine/formats/sevenzip/xar_contents.h"
#include "engine/frontend/program_report.h"
#include "engine/frontend/selection.h"

namespace fs = std::filesystem;

namespace sz {

namespace {

constexpr uint64_t furthestStart = 8 * 1024 * 1024;

// Asks for the password of encrypted names, without a run nobody, and finds the volumes beside the first one.
class Opening final : public Served<OpenCallback, ReadPassword, VolumeCallback> {
public:
    Opening(EngineRun* run, fs::path archive) : m_run(run), m_archive(std::move(archive)) {
        if (const size_t pieces = ReadSplitScript(m_archive).pieces) m_noPiece = SplitPiecePath(m_archive, pieces + 1);
    }

    Result SetTotal(const uint64_t*, const uint64_t*) override { return state(); }
    Result SetCompleted(const uint64_t*, const uint64_t*) override { return state(); }
    Result CryptoGetTextPassword(Text* text) override {
        return guarded([&] {
            wasAsked = true;
            if (!given && !refused) {
                std::string answer;
                if (m_run && m_run->password(m_run->command.archive, m_tried, answer) == EngineRun::Answer::Given)
                    given = std::move(answer);
                else
                    refused = true;
            }
            if (refused) return Aborted;
            *text = newText(*given);
            return Ok;
        });
    }

    Result GetProperty(uint32_t property, Value* value) override {
        return guarded([&] {
            *value = {};
            if (property != Name) return Ok;
            OwnValue::set(*value, m_archive.filename().string());
            return Ok;
        });
    }
    Result GetStream(const wchar_t* name, InStream** stream) override {
        return guarded([&] {
            constexpr Result notThere = 1;
            std::error_code reason;
            const fs::path volume = m_archive.parent_path() / fs::path(fromWide(name)).filename();
            *stream = nullptr;
            if (volume == m_noPiece) return notThere;
            *stream = Ref<InStream>(FileReader::open(InCaseOnDisk(volume), reason).get()).release();
            return *stream ? Ok : notThere;
        });
    }

    void tryAnother() { m_tried = std::exchange(given, std::nullopt); }

    std::optional<std::string> given;
    bool wasAsked = false, refused = false;

private:
    Result state() const { return m_run && m_run->cancelled() ? Aborted : Ok; }
    EngineRun* m_run;
    const fs::path m_archive;
    fs::path m_noPiece;  // behind the last one that a script counts: it was left by an older, longer split
    std::optional<std::string> m_tried;
};

// A 7z archive tells its length at its beginning.
bool isCutSevenZip(FileReader& stream) {
    constexpr size_t startSize = 32;
    const std::string start = stream.bytesAt(0, startSize);
    if (start.size() < startSize || !start.starts_with("7z\xBC\xAF\x27\x1C")) return false;
    uint64_t size = 0;
    stream.GetSize(&size);
    ByteReader numbers(std::string_view(start).substr(12));
    const uint64_t directoryAt = numbers.u64(), directorySize = numbers.u64();
    return startSize + directoryAt + directorySize > size;
}

// The volume that is missing when a file was cut.
std::string missingPiece(const std::string& path) {
    if (std::string between = MissingPieceOfFile(path); !between.empty()) return between;
    std::error_code reason;
    const auto stream = FileReader::open(path, reason);
    if (!stream) return {};
    const std::string next = stream->addVolumes(path);
    return !next.empty() && isCutSevenZip(*stream.get()) ? next : "";
}

// Of a download that broke off nobody should think that it needs another program.
std::string whyNotOpened(const std::string& path) {
    std::error_code reason;
    const auto stream = FileReader::open(path, reason);
    if (stream) stream->addVolumes(path);
    return stream && isCutSevenZip(*stream.get()) ? CutArchiveText : GetText(Str::NotRecognisedAsArchive);
}

// Of an archive that is not whole, the piece whose download broke off, say: behind the first smaller one nothing
// follows.
std::string shortPiece(const std::string& first) {
    const std::vector<std::string> pieces = PiecesOfFile(first);
    std::error_code ignored;
    const auto size = [&](const std::string& piece) { return fs::file_size(piece, ignored); };
    const auto most = std::ranges::max_element(pieces, {}, size);
    const auto cut = std::ranges::find_if(pieces, [&](const std::string& piece) { return size(piece) < size(*most); });
    return cut == pieces.end() ? "" : *cut;
}

// The volume that the engine has looked for in vain. Where the last file in front of it is whole, nothing else tells
// that the set is not.
std::string missingVolume(InArchive& archive, const fs::path& first) {
    constexpr std::string_view lead = "Missing volume : ";
    OwnValue error;
    archive.GetArchiveProperty(ErrorText, &error);
    const std::string text = error.asText();
    return text.starts_with(lead) ? (first.parent_path() / text.substr(lead.size())).string() : "";
}

}  // namespace

Archive::~Archive() {
    if (m_archive) m_archive->Close();
    for (; !m_around.empty(); m_around.pop_back()) m_around.back()->Close();
}

std::vector<Archive::Way> Archive::waysTo(const ArcFile& file) {
    using Format = SevenZipFormatId;
    Format format = file.headerKind;
    if (format == Format::None || format == Format::Unknown) {
        format = file.type == ArchiveTypeCode::Arj   ? Format::Arj
                 : file.type == ArchiveTypeCode::Iso ? Format::Iso
                                                     : Format::SevenZip;
    }
    // The probe has found where a 7z archive begins. What lies further on in a damaged one is only an entry.
    const bool isFound = file.dataOffset != 0 || format == Format::SevenZip;
    std::vector<Way> ways = {{format, file.dataOffset, isFound ? 0 : furthestStart}};
    if (file.dataOffset) ways.push_back({format, 0, furthestStart});
    if (format == Format::Udf) ways.push_back({Format::Iso, 0, 0});
    if (file.container == ArcFile::SelfExtractor) ways.push_back({Format::Pe, 0, 0});
    return ways;
}

bool Archive::tryOpen(const Library& library, const ArcFile& from, const Way& way, OpenCallback* callback,
                      std::error_code& reason) {
    auto opened = library.object<InArchive>(way.format);
    if (!opened) return false;
    // The engine would take what lies in front of a missing piece for the whole file.
    if (way.format == SevenZipFormatId::Split && !MissingPieceOfFile(from.path).empty()) return false;
    const auto stream = FileReader::open(from.path, reason, way.begin);
    if (stream && way.format != SevenZipFormatId::Split) stream->addVolumes(from.path);  // that one asks for them
    Ref<InStream> seen(stream.get());
    if (stream && way.format == SevenZipFormatId::Ext) seen = WithoutUnwrittenBitmaps(WithJournal(seen));
    const FatImage disk = stream && way.format == SevenZipFormatId::Fat ? AsFatOfPc(seen) : FatImage{seen};
    seen = disk.image;
    if (!stream || opened->Open(seen.get(), &way.search, callback) != Ok) {
        opened->Close();
        return false;
    }
    m_stream = stream;
    m_file = from;
    m_withoutMac = GetProfileInt({"Option", "SkipMacRes"}) != 0;
    m_damaged = disk.isDamaged;
    m_missing.clear();
    if (way.format == SevenZipFormatId::Arj) {
        ArjSet set = CompleteArj(library, opened, *stream.get(), from.path);
        opened = std::move(set.archive);
        m_missing = std::move(set.missing);
        m_damaged = set.isDamaged;
    } else if (way.format == SevenZipFormatId::Xar) {
        opened = CompleteXar(opened);
    }
    take(std::move(opened), way.format);
    if (m_missing.empty()) m_missing = missingVolume(*m_archive.get(), from.path);
    m_end = m_damaged ? ArchiveEnd{} : LookAtEnd(*m_archive.get(), m_kind, from.path, *stream.get());
    m_damaged = m_damaged || m_end.isCut;
    if (way.format == SevenZipFormatId::Fat && m_items == 0) m_damaged = m_damaged || HasUsedClusters(*stream.get());
    if (way.format == SevenZipFormatId::Rpm && m_asker && m_asker->command.letter != 'l')
        m_damaged = !HasRpmSum(*stream.get(), *m_asker) || m_damaged;
    // For a single file an installer is not read as a whole.
    if (way.format == SevenZipFormatId::Nsis && m_asker && m_asker->command.letter != 'l' &&
        m_asker->command.names.empty())
        m_damaged = !HasNsisSum(from.path, way.begin, *m_asker) || m_damaged;
    return m_items > 0 || !m_damaged;
}

void Archive::take(Ref<InArchive> opened, SevenZipFormatId format) {
    m_archive = std::move(opened);
    m_kind = format;
    m_split = format == SevenZipFormatId::Split ? ReadSplitScript(m_file.path) : SplitScript();
    m_damaged = m_damaged || HasBrokenHeaders(*m_archive.get());
    m_archive->GetNumberOfItems(&m_items);
    m_cpioLinks.clear();
    if (m_kind == SevenZipFormatId::Cpio) findCpioLinks();
    if (m_kind != SevenZipFormatId::Wim) return;
    // It gives what it found even where it did not understand the XML list of the images, and only warns of that. Its
    // other warning, of wrong reference counts, is no damage.
    OwnValue warning;
    m_archive->GetArchiveProperty(WarningText, &warning);
    m_damaged = m_damaged || warning.asText().find("XML") != std::string::npos || lacksWimNames();
}

// Where the part with the names is lost, as it is in a later volume alone, the engine makes some up for the contents.
bool Archive::lacksWimNames() const {
    bool hasMadeUp = false;
    for (uint32_t index = 0; index < m_items; ++index) {
        const std::string path = text(index, Path);
        const bool isMadeUp = path.starts_with("[DELETED]");
        const bool isImageList = path.starts_with('[') && path.ends_with("].xml");
        if (!isMadeUp && !isImageList) return false;
        hasMadeUp |= isMadeUp;
    }
    return hasMadeUp;
}

// A file with several names stands there once for each. Some programs, as afio, give only the first one its contents;
// the engine knows those that do so with the last.
void Archive::findCpioLinks() {
    uint8_t kind = 0;
    std::map<std::pair<uint64_t, FileTime>, uint32_t> known;
    for (uint32_t index = 0; index < m_items; ++index) {
        const uint64_t mode = value(index, UnixMode).asNumber().value_or(0);
        if (!S_ISREG(mode) || value(index, LinkCount).asNumber().value_or(0) < 2) continue;
        const std::pair key(value(index, FileNumber).asNumber().value_or(0), value(index, WriteTime).asTime(kind));
        if (value(index, Size).asNumber().value_or(0) > 0)
            known.emplace(key, index);
        else if (const auto first = known.find(key); first != known.end())
            m_cpioLinks.emplace(index, first->second);
    }
}

int Archive::open(EngineRun& run) {
    m_asker = &run;
    const Library library = Library::find();
    if (!library) {
        run.failed(run.command.archive, library.trouble());
        return ArcFailed;
    }
    std::error_code reason;
    for (const Way& way : waysTo(run.file())) {
        const auto callback = make<Opening>(&run, run.file().path);
        while (true) {
            callback->wasAsked = false;
            if (tryOpen(library, run.file(), way, callback.get(), reason)) {
                tellWhatIsMissing(run);
                m_password = callback->given;
                if (m_password) run.passwordAccepted(*m_password);
                while (goInside(library, run)) {
                }
                m_withoutMac &= !run.has("--all");
                return ArcDone;
            }
            if (run.cancelled()) return run.outcome();
            if (callback->refused) return ArcPasswordWrong;
            if (!callback->wasAsked) break;
            callback->tryAnother();
        }
        if (reason) break;
    }
    m_missing = reason ? "" : missingPiece(run.file().path);
    const std::string cut = m_missing.empty() ? "" : shortPiece(run.file().path);
    if (m_missing.empty())
        run.failed(run.command.archive, reason ? SystemErrorText(reason) : whyNotOpened(run.file().path));
    else if (!cut.empty())
        run.failed(cut, "このボリュームはほかのボリュームより小さく、途中までしかありません。");
    else
        run.failed(m_missing, VolumeMissingText);
    return ArcFailed;
}

// Items that go on in that volume are told by themselves; whoever wants whole folders also misses those behind them.
// What is to go from the disk stays there.
void Archive::tellWhatIsMissing(EngineRun& run) const {
    const bool isListing = run.command.letter == 'l', wantsAll = !isListing && run.command.names.empty();
    if (!isListing && !m_missing.empty() && MeanWholeFolders(run.command.names, m_items))
        run.failed(m_missing, VolumeMissingText);
    if (wantsAll) tellWhatFollows(run);
    if (!wantsAll || run.command.letter != 'x') return;
    for (uint32_t index = 0; index < m_items; ++index) {
        if (isDeletion(index))
            run.failed(path(index), "差分書庫の削除の印です。展開先に同じ名前のものがあれば、そのまま残ります。");
    }
}

void Archive::tellWhatFollows(EngineRun& run) const {
    if (m_end.isFollowed && !m_damaged) run.failed(m_file.path, UnreadBehindText);
}

bool Archive::isDeletion(uint32_t index) const {
    return m_kind == SevenZipFormatId::SevenZip && value(index, IsAnti).asTruth();
}

int Archive::probe(const ArcFile& from) {
    const Library library = Library::find();
    std::error_code reason;
    for (const Way& way : waysTo(from)) {
        const auto callback = make<Opening>(nullptr, from.path);
        if (tryOpen(library, from, way, callback.get(), reason)) return 0;
        if (callback->wasAsked) return 1;
    }
    return -1;
}

}  // namespace sz
