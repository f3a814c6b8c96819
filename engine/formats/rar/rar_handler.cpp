/*
 * Lists, tests and extracts RAR archives, and brings what different libraries tell of them into
 * one list of items. With the UnRAR library the directory comes from a walk by its reader,
 * repeated while a password is needed; otherwise the 7-Zip engine reads the headers. Only when all
 * items are known are old names decoded, since they are judged together, and after that missing
 * link targets are filled in from a second walk by libarchive. The check of an archive goes
 * through its headers alone.
 */
#include "engine/formats/rar/rar_handler.h"

#include <sys/stat.h>

#include <algorithm>
#include <climits>

#include "common/archives/volumes.h"
#include "common/text/coding.h"
#include "common/text/texts.h"
#include "engine/formats/rar/unrar_library.h"
#include "engine/formats/sevenzip/archive.h"
#include "engine/formats/sevenzip/handler.h"
#include "engine/frontend/list_text.h"
#include "engine/frontend/name_code_page.h"
#include "engine/frontend/selection.h"
#include "engine/frontend/tidy_path.h"
#include "engine/frontend/utf8_names.h"

namespace {

int list(EngineRun& run, EntryBatch& batch) {
    std::vector<RarItem> items;
    std::optional<std::string> password;
    const int code = ReadRarDirectory(run, items, password);
    // The items are passed on whatever the code is, so a damaged archive still shows those that
    // could be read.
    for (const RarItem& item : items) {
        if (item.isLeftOut) continue;
        if (!batch.add(item.path, item.method, item.link, item.facts)) return ArcCancelled;
    }
    return code;
}

int run(EngineRun& run) {
    switch (run.command.letter) {
        case 'l':
            return ListAsText(run, list);
        case 't':
        case 'x':
            return ReadRarItems(run);
        default:
            return ArcImpossible;
    }
}

// Gives 1 when the walk over the headers reaches the end, 0 with BrokenHeader when it stops
// earlier, -1 when the file cannot be opened as RAR, and CannotBeChecked when a password is
// needed. A missing next volume counts as a broken header too.
int check(const ArcFile& file, uint16_t& kind) {
    if (!UnrarLibrary::find()) return sevenZipHandler.check(file, kind);
    const ArcCommand command{.type = ArchiveTypeCode::Rar, .archive = file.path};
    ArcResult ignored;
    EngineRun quiet(command, nullptr, ignored, file);
    const auto reader = OpenRar(quiet, std::nullopt, RarWalk::Headers);
    if (!reader) return -1;
    RarItem item;
    RarStep step = RarStep::Good;
    while (step == RarStep::Good) step = reader->next(item);
    if (step == RarStep::Locked) return ArcHandler::CannotBeChecked;
    kind = step == RarStep::End ? 0 : ArcHandler::BrokenHeader;
    return step == RarStep::End;
}

// "normal" for the digit in the 7-Zip engine's "m3:22" or "v6:m3:1M".
std::string_view methodText(std::string_view method) {
    const size_t mark = method.find('m');
    // In "v6:m3:1M" the mark is at 3 and the digit behind it gives level 3, "normal". Anything but
    // 0 to 5 lies past the table and becomes "unknown", as does UINT_MAX when nothing follows the
    // mark.
    return RarMethodText(mark + 1 < method.size() ? static_cast<unsigned>(method[mark + 1] - '0') : UINT_MAX);
}

// Each 0x5C has been taken for a separator, though it also ends letters such as 表.
std::string withWholeLetters(std::string_view name, int codePage) {
    constexpr int japanese = 932, others[] = {936, 949, 950, 54936};
    const bool hasPairs = codePage == japanese || std::ranges::count(others, codePage);
    std::string whole(name);
    for (size_t at = 0; hasPairs && at + 1 < whole.size(); ++at) {
        const auto byte = static_cast<uint8_t>(whole[at]);
        // Code page 932 has letters of one byte from A0 to DF, which must not swallow the byte
        // after them.
        const bool isSingle = byte < 0x81 || (codePage == japanese && byte >= 0xA0 && byte < 0xE0);
        if (isSingle) continue;
        // 表 is 95 5C in code page 932 and arrives as 95 2F. 95 begins a pair, so the 2F after it
        // becomes 5C again, while a 2F after a single byte stays a separator. The step onto the
        // second byte also keeps it from being taken for the beginning of another pair.
        if (whole[++at] == '/') whole[at] = '\\';
    }
    return whole;
}

// Before version 5 a name may have only the bytes of an old code page.
void readNames(EngineRun& run, std::vector<RarItem>& items) {
    const std::string& archive = run.command.archive;
    if (run.file().headerKind == SevenZipFormatId::Rar5) return;
    const int usual = ChosenNameCodePage(archive).value_or(OldCodePage());
    const auto whole = [](const std::string& name, int codePage) {
        return IsValidUtf8(name) ? name : withWholeLetters(name, codePage);
    };
    // The names are shown to the judge with their letters mended by the usual code page, as the
    // right one is not known yet. Below they are mended again from the untouched bytes with the
    // one that was found.
    const NameCoding names = JudgeNames(archive, &run, [&](const auto& look) {
        for (const RarItem& item : items) look(whole(item.path, usual));
    });
    for (RarItem& item : items) {
        // Mended and decoded first, tidied last: a 2F inside a letter would otherwise be treated
        // as a separator.
        if (!IsAscii(item.path)) item.path = TidyPath(names.text(whole(item.path, names.codePage())));
        if (!IsAscii(item.link)) item.link = names.text(whole(item.link, names.codePage()));
    }
}

// Of an item in several volumes the 7-Zip engine gives the sum of its first part. The sum of the whole stands with its
// last part, which is the first item of a later volume.
class SumsOfWhole {
public:
    explicit SumsOfWhole(std::string first) : m_volume(std::move(first)) {}

    // Of the last item that begins in this volume of the set; the volumes are asked for in order. Empty when the item
    // ends with its volume, and when the sum is nowhere.
    std::string find(uint64_t begin) {
        const sz::Library library = sz::Library::find();
        // Each round goes one volume further and never back, which is why the calls need rising
        // numbers. For an item from volume 2 to 4, volumes 1 and 2 are passed over, 3 is split on
        // both sides, and 4 has the sum.
        for (bool isLast = false; !isLast;) {
            // Zero allows the signature only at the very start of the volume.
            const uint64_t search = 0;
            std::error_code reason;
            m_volume = FollowingVolume(m_volume);
            const auto stream = sz::FileReader::open(m_volume, reason);
            const auto volume = library.object<sz::InArchive>(SevenZipFormatId::Rar5);
            if (!stream || !volume || volume->Open(stream.get(), &search, nullptr) != sz::Ok) return {};
            if (++m_number <= begin) continue;
            const auto has = [&volume](sz::Property property) {
                sz::OwnValue value;
                volume->GetProperty(0, property, &value);
                return value.asTruth();
            };
            // The first item here does not continue an earlier one, so the item asked for ended
            // with its volume.
            if (!has(sz::IsSplitBefore)) return {};
            isLast = !has(sz::IsSplitAfter);
            const void* sum = nullptr;
            uint32_t size = 0, type = 0;
            const auto properties = volume.as<sz::RawProperties>();
            // The sum is copied out because the bytes belong to `volume`, which goes away with
            // this round.
            if (isLast && properties && properties->GetRawProp(0, sz::Checksum, &sum, &size, &type) == sz::Ok && sum)
                return {static_cast<const char*>(sum), size};
        }
        return {};
    }

private:
    std::string m_volume;
    uint64_t m_number = 0;
};

// The 7-Zip engine reads the headers, though not the contents, and tells more of them than libarchive.
int readBySevenZip(EngineRun& run, std::vector<RarItem>& items) {
    const Utf8Names utf8;
    sz::Archive archive;
    const int code = archive.open(run);
    if (code != ArcDone) return code;
    if (const std::string comment = archive.comment(); !comment.empty() && run.command.letter == 'l')
        run.comment(comment);
    SumsOfWhole sums(run.file().path);
    sz::OwnValue volumes;
    archive->GetArchiveProperty(sz::VolumeCount, &volumes);
    // Past the last item this gives the last volume of the set. If the last item begins in volume
    // 0 of three, the comparison below is 0 against 2 and its whole sum is looked for; if it
    // begins in volume 2, there is nowhere to go on.
    const auto volumeOf = [&](uint32_t index) {
        const bool isItem = index < archive.count();
        return isItem ? archive.value(index, sz::VolumeNumber).asNumber().value_or(0)
                      : volumes.asNumber().value_or(1) - 1;
    };
    for (uint32_t index = 0; index < archive.count() && !run.cancelled(); ++index) {
        RarItem item;
        item.path = archive.path(index);
        // Left-out items stay in the list with their mark, and list() passes over them.
        item.isLeftOut = !archive.isListed(index, item.path);
        if (!IsValidUtf8(item.path)) item.path = archive.text(index, sz::Path);
        item.facts = archive.facts(index);
        item.link = archive.linkTarget(index);
        const std::string hardLink = archive.text(index, sz::HardLinkTarget),
                          copied = archive.text(index, sz::CopyTarget);
        if (item.link.empty()) item.link = hardLink.empty() ? copied : hardLink;
        item.isCopy = !copied.empty();
        // A copy counts as a hard link here, but only a real hard link gets EntryHardLink below.
        item.isHardLink = item.isCopy || !hardLink.empty();
        item.isCut = archive.value(index, sz::IsSplitAfter).asTruth();
        item.blake2sp = archive.raw(index, sz::Checksum);
        // Only the last item that begins in a volume can go on in the next, so the others need no
        // search. A mere listing is spared it, since it opens further volumes.
        if (!item.blake2sp.empty() && !item.isCut && volumeOf(index) != volumeOf(index + 1) &&
            run.command.letter != 'l') {
            // A sum that is nowhere leaves that of the first part, which the whole never fits.
            if (std::string whole = sums.find(volumeOf(index)); !whole.empty()) item.blake2sp = std::move(whole);
        }
        item.restoreBytes();
        if (!hardLink.empty()) item.facts.kind |= EntryHardLink;
        if (!item.isFolder()) item.method = methodText(archive.method(index));
        items.push_back(std::move(item));
    }
    return archive.isDamaged() ? ArcDamaged : ArcDone;
}

}  // namespace

const ArcHandler rarHandler = {list, run, check};

// Such a name is marked with U+FFFE, and U+E080 to U+E0FF stand for its bytes from 0x80 on.
void RarItem::restoreBytes() {
    constexpr std::string_view mark = "\xEF\xBF\xBE";
    for (std::string* name : {&path, &link}) {
        // Without the mark these characters may be meant as they are, so the name is left alone.
        if (name->find(mark) == name->npos) continue;
        std::string bytes;
        for (std::string_view rest = *name; !rest.empty();) {
            const bool isByte = rest.size() >= 3 && (rest.starts_with("\xEE\x82") || rest.starts_with("\xEE\x83"));
            const bool isSpecial = isByte || rest.starts_with(mark);
            // U+E0E4 is EE 83 A4 in UTF-8: 83 shifted by 6 leaves C0 in the low byte, and the low
            // six bits of A4 add 24, which makes E4. The mark itself is dropped, and other bytes
            // are taken over one by one.
            if (isByte) bytes += static_cast<char>(rest[1] << 6 | (rest[2] & 0x3F));
            if (!isSpecial) bytes += rest[0];
            rest.remove_prefix(isSpecial ? 3 : 1);
        }
        *name = std::move(bytes);
    }
}

std::string_view RarMethodText(unsigned level) {
    constexpr std::string_view texts[] = {"storing", "fastest", "fast", "normal", "good", "best"};
    return level < std::size(texts) ? texts[level] : "unknown";
}

std::unique_ptr<RarReader> OpenRar(EngineRun& run, const std::optional<std::string>& password, RarWalk walk) {
    if (const UnrarLibrary* library = UnrarLibrary::find()) return OpenRarByUnrar(*library, run, password, walk);
    return OpenRarByLibarchive(run.file().path, run.file().dataOffset);
}

static int readDirectory(EngineRun& run, std::vector<RarItem>& items, std::optional<std::string>& password) {
    if (!UnrarLibrary::find()) return readBySevenZip(run, items);
    const std::string& archive = run.command.archive;
    // Another round comes only after a new password; every other outcome leaves the loop.
    while (!run.cancelled()) {
        const auto reader = OpenRar(run, password, RarWalk::Headers);
        if (!reader) break;
        RarItem item;
        RarStep step = RarStep::Good;
        while (!run.cancelled() && (step = reader->next(item)) == RarStep::Good) {
            item.facts.parent = UINT32_MAX;
            item.facts.archiveIndex = static_cast<uint32_t>(items.size());
            items.push_back(std::move(item));
        }
        if (step == RarStep::Locked) {
            std::string next;
            if (run.password(archive, password, next) != EngineRun::Answer::Given) return ArcPasswordWrong;
            password = std::move(next);
            // The next walk begins again at the first item, so those already found would be listed
            // twice.
            items.clear();
            continue;
        }
        if (password) run.passwordAccepted(*password);
        if (const std::string comment = reader->comment(); !comment.empty() && run.command.letter == 'l')
            run.comment(comment);
        if (run.cancelled() || step == RarStep::Stopped) return ArcCancelled;
        // With Cut, next() gives no new item but only this flag, which belongs to the last one in
        // the list.
        if (step == RarStep::Cut && !items.empty()) items.back().isCut = item.isCut;
        if (step == RarStep::End || step == RarStep::Cut) return ArcDone;
        run.failed(archive, GetText(Str::ArchiveIsBroken));
        // What was read before the damage is kept, and the code tells the caller whether there is
        // any.
        return items.empty() ? ArcFailed : ArcDamaged;
    }
    // Reached when the file could not be opened, or on a cancel between two rounds.
    if (run.cancelled()) return ArcCancelled;
    run.failed(archive, GetText(Str::FileNotOpened));
    return ArcFailed;
}

// Before version 5 the target of a link is its contents, and these the UnRAR library keeps to itself. libarchive tells
// them, unless they are encrypted.
static void readLinkTargets(const EngineRun& run, std::vector<RarItem>& items) {
    const auto lacksTarget = [](const RarItem& item) {
        return S_ISLNK(item.facts.mode) && item.link.empty() && !item.isEncrypted();
    };
    if (!UnrarLibrary::find() || std::ranges::none_of(items, lacksTarget)) return;
    const auto reader = OpenRarByLibarchive(run.file().path, run.file().dataOffset);
    RarItem found;
    for (RarItem& item : items) {
        // Both walks go in step, so next() is called for each item, even one that needs no target.
        // After a failure the pairs would no longer match, and the rest is left as it is.
        if (!reader || run.cancelled() || reader->next(found) != RarStep::Good) return;
        if (lacksTarget(item) && found.isTargetOf(item)) item.link = found.link;
    }
}

int ReadRarDirectory(EngineRun& run, std::vector<RarItem>& items, std::optional<std::string>& password) {
    const int code = readDirectory(run, items, password);
    // Names come before link targets, because those from libarchive are decoded already and must
    // not be decoded again. Both steps run even after an error, for the items that were read.
    readNames(run, items);
    readLinkTargets(run, items);
    const bool wantsMore = run.command.letter != 'l' && MeanWholeFolders(run.command.names, items.size());
    const std::string missing = wantsMore ? MissingRarBeginning(run.file().path) : "";
    // The missing beginning is reported, but the code stays that of the directory.
    if (!missing.empty()) run.failed(missing, VolumeMissingText);
    return code;
}
