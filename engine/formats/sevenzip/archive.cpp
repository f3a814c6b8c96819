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
#include "common/text/coding.h"
#include "common/text/path_words.h"
#include "common/text/texts.h"
#include "engine/formats/sevenzip/arj_set.h"
#include "engine/formats/sevenzip/ext_image.h"
#include "engine/formats/sevenzip/ext_journal.h"
#include "engine/formats/sevenzip/nsis_sum.h"
#include "engine/formats/sevenzip/outcome.h"
#include "engine/formats/sevenzip/rpm_sum.h"
#include "engine/formats/sevenzip/xar_contents.h"
#include "engine/frontend/attributes.h"
#include "engine/frontend/program_report.h"
#include "engine/frontend/tidy_path.h"

namespace fs = std::filesystem;

namespace sz {

namespace {

constexpr uint64_t furthestStart = 8 * 1024 * 1024;
constexpr uint32_t folderBit = 0x10, windowsLinkBit = 0x400, encryptedBit = 0x4000, hasUnixMode = 0x8000;
constexpr const char* topFolder = ".";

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

// Parts joined by "/", without empty ones and ".".
std::string tidied(std::string path) {
    if (IsTidyPath(path) && !path.ends_with('/')) return path;
    return TidyPath(path);
}

// Where a link of Windows leads. One to a place on a drive leads to the same place below the root, as programs on Linux
// mean it that write such links. Those that every copy of Windows has itself, as "All Users", lead to nothing here.
std::string windowsLinkTarget(std::string_view data, bool isOfWindows) {
    constexpr uint32_t symbolicLink = 0xA000000C, isRelative = 1;
    ByteReader bytes(data);
    if (bytes.u32() != symbolicLink) return {};
    bytes.skip(4);
    const uint16_t begin = bytes.u16(), length = bytes.u16();
    bytes.skip(4);
    const bool leadsHere = bytes.u32() & isRelative;
    bytes.skip(begin);
    std::u16string target;
    for (int i = 0; i < length / 2; ++i) target += static_cast<char16_t>(bytes.u16());
    if (!bytes.ok()) return {};
    std::string path = Utf16ToUtf8(target);
    std::ranges::replace(path, '\\', '/');
    if (leadsHere) return path;
    constexpr std::string_view lead = "/?\?/";  // then "C:/"
    const size_t colon = lead.size() + 1;
    return !isOfWindows && path.starts_with(lead) && path.find(":/") == colon ? path.substr(colon + 1) : "";
}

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

// On a FAT disk long names are Unicode. One that fits into the eight letters and three of DOS, as many Japanese ones
// do, often has nothing but its bytes there.
std::string withShortNames(std::string_view path) {
    const int codePage = OldCodePage();
    std::string decoded;
    while (!path.empty()) {
        const std::string_view part = path.substr(0, path.find('/'));
        bool lossy = false;
        const std::string text = IsValidUtf8(part) ? std::string(part) : DecodeText(part, codePage, &lossy);
        decoded += lossy ? part : std::string_view(text);
        path.remove_prefix(part.size());
        if (path.starts_with('/')) {
            decoded += '/';
            path.remove_prefix(1);
        }
    }
    return decoded;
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
    if (!stream || opened->Open(seen.get(), &way.search, callback) != Ok) {
        opened->Close();
        return false;
    }
    m_stream = stream;
    m_file = from;
    m_withoutMac = GetProfileInt({"Option", "SkipMacRes"}) != 0;
    m_damaged = false;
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

// Items that go on in that volume are told by themselves; whoever wants everything also misses those behind them. What
// is to go from the disk stays there.
void Archive::tellWhatIsMissing(EngineRun& run) const {
    const bool wantsAll = run.command.letter != 'l' && run.command.names.empty();
    if (wantsAll && !m_missing.empty()) run.failed(m_missing, VolumeMissingText);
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

std::string Archive::comment() const {
    OwnValue text;
    m_archive->GetArchiveProperty(Comment, &text);
    return decoded(text.asText());
}

OwnValue Archive::value(uint32_t index, Property property) const {
    OwnValue value;
    m_archive->GetProperty(index, property, &value);
    return value;
}

std::string_view Archive::raw(uint32_t index, Property property) const {
    const void* data = nullptr;
    uint32_t size = 0, type = 0;
    const auto properties = as<RawProperties>();
    if (!properties || properties->GetRawProp(index, property, &data, &size, &type) != Ok || !data) return {};
    return {static_cast<const char*>(data), size};
}

bool Archive::isBesideItsFile(std::string_view companion) const {
    if (m_allPaths.empty()) {
        for (uint32_t index = 0; index < m_items; ++index) m_allPaths.insert(path(index));
    }
    const size_t name = companion.rfind('/') + 1;
    return m_allPaths.contains(std::string(companion.substr(0, name)) + std::string(companion.substr(name + 2)));
}

bool Archive::isListed(uint32_t index, std::string_view path) const {
    using Format = SevenZipFormatId;
    constexpr Format withOthers[] = {Format::Ntfs, Format::Wim, Format::Arj};
    if (std::ranges::count(withOthers, m_kind) && value(index, IsBesideFile).asTruth()) return false;
    const bool isIndex = m_kind == Format::Ar && !value(index, UnixMode).asNumber();  // the engine makes a text of it
    if (path == topFolder || isIndex || isDeletion(index)) return false;
    return !m_withoutMac || !(IsMacCompanion(path) || (MayBeMacCompanion(path) && isBesideItsFile(path)));
}

// Some formats say nothing of how the bytes of their names stand for text. The engine passes those on.
std::string Archive::decoded(std::string stored) const {
    using Format = SevenZipFormatId;
    constexpr Format withBytes[] = {Format::Arj, Format::Cpio,     Format::Ar,
                                    Format::Ext, Format::SquashFs, Format::CramFs};
    if (m_kind == Format::Fat && !IsValidUtf8(stored)) return withShortNames(stored);
    if (IsAscii(stored) || !std::ranges::count(withBytes, m_kind)) return stored;
    if (!m_names) {
        m_names = JudgeNames(m_file.path, m_asker, [&](const auto& look) {
            for (uint32_t each = 0; each < m_items; ++each) look(text(each, Path));
        });
    }
    return m_names->text(stored);
}

std::string Archive::path(uint32_t index) const {
    if (!m_split.file.empty()) return m_split.file;
    const std::string stored = name(index, Path), path = tidied(stored);
    if (!path.empty()) return path;
    if (!stored.empty()) return topFolder;
    // A format without names: the archive's own, without or with another extension.
    std::string name = LastPart(m_file.path);
    const size_t dot = name.rfind('.');
    if (dot != name.npos && dot > 0) name.resize(dot);
    const std::string extension = text(index, Extension);
    if (m_items > 1) name += "_" + std::to_string(index + 1);
    return extension.empty() ? name : name + "." + extension;
}

bool Archive::needsPassword(uint32_t index) const {
    return m_kind != SevenZipFormatId::Arj && value(index, Encrypted).asTruth();
}

std::string Archive::whyUnreadable(uint32_t index) const {
    const bool isOfWindows = m_kind == SevenZipFormatId::Ntfs;
    if ((!isOfWindows && m_kind != SevenZipFormatId::Ext) || value(index, Size).asNumber().value_or(0) == 0) return {};
    const bool isEncrypted = isOfWindows ? value(index, Attributes).asNumber().value_or(0) & encryptedBit
                                         : text(index, Features).find("ENCRYPT") != std::string::npos;
    if (isEncrypted) return OutcomeReason(UnsupportedMethod, true);
    // What a cloud service keeps, or what Windows has packed in its newer way, has a note and no room on the disk.
    const bool isElsewhere =
        isOfWindows && value(index, PackedSize).asNumber() == 0 && !raw(index, WindowsLink).empty();
    return isElsewhere ? "Windows でしか読めないため、解凍できません (OneDrive のファイルなど)。" : "";
}

std::string Archive::linkTarget(uint32_t index) const {
    std::string target = name(index, LinkTarget);
    const uint64_t attributes = value(index, Attributes).asNumber().value_or(0);
    if (!target.empty() || !(attributes & windowsLinkBit)) return target;
    return windowsLinkTarget(raw(index, WindowsLink), attributes & folderBit && attributes & AttributeSystem);
}

std::string Archive::hardLinkTarget(uint32_t index) const {
    if (const auto link = m_cpioLinks.find(index); link != m_cpioLinks.end()) return path(link->second);
    return m_kind == SevenZipFormatId::SevenZip ? "" : name(index, HardLinkTarget);
}

std::string Archive::method(uint32_t index) const {
    std::string method = text(index, Method);
    if (!method.empty() || value(index, IsFolder).asTruth()) return method;
    const std::string tag = archiveTag(m_file.type, m_file.tarKind, m_kind, m_file.path);
    return tag.size() > 2 ? tag.substr(1, tag.size() - 2) : tag;
}

// Some formats have local times. The engine takes them to UTC by the zone's distance of today.
FileTime Archive::time(uint32_t index, Property property, uint8_t& kind) const {
    using Format = SevenZipFormatId;
    const FileTime time = value(index, property).asTime(kind);
    const bool isLocal = m_kind == Format::Fat || m_kind == Format::Rar || (m_kind == Format::Arj && kind == TimeDos);
    return isLocal ? ByRulesOfItsDay(time) : time;
}

ArcEntry Archive::facts(uint32_t index) const {
    const auto number = [&](Property property) { return value(index, property).asNumber(); };
    const auto size = [](std::optional<uint64_t> bytes) {
        return bytes && *bytes <= INT64_MAX ? static_cast<int64_t>(*bytes) : -1;
    };
    ArcEntry facts{};
    facts.parent = UINT32_MAX;
    facts.archiveIndex = index;
    const auto attributes = static_cast<uint32_t>(number(Attributes).value_or(0));
    facts.attributes = attributes & DosAttributes;
    facts.mode = attributes & hasUnixMode ? attributes >> 16 : static_cast<uint32_t>(number(UnixMode).value_or(0));
    if (!(attributes & hasUnixMode) && attributes & windowsLinkBit && !linkTarget(index).empty())
        facts.mode = S_IFLNK | 0777;
    // A link to a folder counts as one in some formats.
    const bool isFolder = !S_ISLNK(facts.mode) && (value(index, IsFolder).asTruth() || attributes & folderBit);
    facts.size = isFolder ? -1 : size(number(Size));
    facts.packedSize = isFolder ? -1 : size(number(PackedSize));
    // Only the first entry of a solid block tells its size.
    if (m_kind == SevenZipFormatId::SevenZip && facts.packedSize == 0 && facts.size > 0) facts.packedSize = -1;
    // What 7-Zip read from its input has the mode of the pipe, socket or terminal, which tells nothing about a file.
    const bool isOwnFormat = m_kind == SevenZipFormatId::SevenZip || m_kind == SevenZipFormatId::Wim;
    if (isOwnFormat && IsDeviceOrPipe(facts.mode) && facts.size > 0) facts.mode = 0;
    facts.createTime = time(index, CreateTime, facts.timeKind);
    facts.writeTime = time(index, WriteTime, facts.timeKind);
    facts.crc = static_cast<uint32_t>(number(Crc).value_or(0));
    if (isFolder) facts.kind = EntryFolder | EntryOwnFolder;
    if (!hardLinkTarget(index).empty()) facts.kind |= EntryHardLink;
    if (value(index, Encrypted).asTruth())
        facts.encryption = m_password ? EncryptState::Strong : EncryptState::Encrypted;
    facts.osType = UINT8_MAX;
    return facts;
}

}  // namespace sz
