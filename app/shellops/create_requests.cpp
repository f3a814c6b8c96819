#include <algorithm>
#include <charconv>
#include <filesystem>
#include <iostream>
#include <span>

#include "app/operations/create_archive.h"
#include "app/operations/store_files.h"
#include "app/shellops/archive_requests.h"
#include "app/shellops/reports.h"
#include "app/shellops/requests.h"
#include "common/archives/probe.h"
#include "common/archives/volumes.h"
#include "common/files/disk_names.h"
#include "common/files/folders.h"
#include "common/look/look.h"
#include "common/settings/profile.h"
#include "common/text/texts.h"

namespace fs = std::filesystem;

namespace {

// "/A:22" chooses the format, "/P" asks for a password. Nothing for a number that is no format.
struct Wishes {
    std::optional<CompressFormat> format;
    bool encrypt = false;
    std::vector<std::string> places;
};
std::optional<Wishes> readWishes(const std::vector<std::string>& arguments) {
    Wishes wishes;
    for (const std::string& argument : arguments) {
        if (!wishes.places.empty() || IsThere(argument) || (argument != "/P" && !argument.starts_with("/A:"))) {
            wishes.places.push_back(argument);
        } else if (argument == "/P") {
            wishes.encrypt = true;
        } else {
            int number = -1;
            std::from_chars(argument.data() + 3, argument.data() + argument.size(), number);
            wishes.format = static_cast<CompressFormat>(number);
            if (archiveType(*wishes.format) == ArchiveTypeCode::Unknown) return std::nullopt;
        }
    }
    return wishes;
}

bool isSelfExtractor(CompressFormat format) {
    using enum CompressFormat;
    return format == LzhSfx || format == ZipSfx || format == CabSfx;
}

bool isOneFile(const std::vector<std::string>& items) {
    std::error_code ignored;
    return items.size() == 1 && fs::is_regular_file(items.front(), ignored);
}

bool isThereOrTold(const std::string& item) {
    if (IsThere(item)) return true;
    RefuseRequest(item, SystemErrorText(std::make_error_code(std::errc::no_such_file_or_directory)));
    return false;
}

// Makes the archive, or adds to the one that is there.
int store(const ArcFile& archive, const std::vector<std::string>& items, const Wishes& wishes) {
    const bool isNew = !IsThere(archive.path);
    ArcOperation operation;
    operation.kind = isNew ? OperationKind::Create : OperationKind::Add;
    if (isNew) operation.choices.format = wishes.format;
    if (wishes.encrypt) operation.choices.encrypt = true;
    if (!std::ranges::all_of(items, isThereOrTold)) return exitFailed;
    if (wishes.encrypt && !canEncrypt(archive.type))
        return RefuseRequest(archive.path, "この形式の書庫は暗号化できません。");
    if (!isNew && !GetArc().MayChange(archive, operation)) return FailRequest(archive.path, "変更できません。");
    const StoredFiles stored = StoreFiles(archive, items, {}, operation);
    const ArcResult& result = stored.result;
    if (stored.sources.names.empty()) return exitFailed;
    if (result.code == ArcPasswordWrong && result.failures.empty())
        return FailRequest(archive.path, "パスワードが必要です。");
    const bool nothingNew = result.code == ArcNothingToDo;
    if (result.skipped > 0 && (nothingNew || result.code == ArcDone)) {
        return FailRequest(archive.path, std::to_string(result.skipped) + " 個の項目を格納しませんでした。");
    }
    if (nothingNew) {
        std::cout << archive.path << ": 新しい項目はありません。\n";
        return exitDone;
    }
    if (result.code == ArcDone) {
        const std::string made = isNew && wishes.format ? FirstVolume(archive.path, *wishes.format) : archive.path;
        std::cout << result.files << " 個のファイルを " << made << " に格納しました。\n";
    }
    return FinishRequest(archive.path, result);
}

int refuseFormat() {
    RefuseRequest("/A", "この形式の書庫は作成できません。");
    return exitWrongCall;
}

}  // namespace

int StoreFromShell(const std::vector<std::string>& arguments) {
    const std::optional<Wishes> wishes = readWishes(arguments);
    if (!wishes || (wishes->format && isSelfExtractor(*wishes->format))) return refuseFormat();
    if (wishes->places.size() < 2) return FailRequest("-a", "書庫と項目を指定してください。"), exitWrongCall;
    const std::vector<std::string> items(wishes->places.begin() + 1, wishes->places.end());

    ArcFile archive{.path = FullPath(wishes->places.front())};
    if (IsThere(archive.path)) {
        std::error_code trouble;
        archive = GetArc().GetArcType(archive.path, trouble);
        if (trouble) return RefuseRequest(archive.path, SystemErrorText(trouble));
    } else if (wishes->format) {
        archive.type = archiveType(*wishes->format);
        archive.tarKind = tarKind(*wishes->format, isOneFile(items));
    } else {
        const Finding named = byExtension(archive.path);
        const bool onlyRead = named.type == ArchiveTypeCode::SevenZip && named.format != SevenZipFormatId::SevenZip;
        archive.type = onlyRead ? ArchiveTypeCode::Unknown : named.type;
        archive.tarKind = named.tarKind;
    }
    if (archive.type == ArchiveTypeCode::Unknown) {
        return RefuseRequest(
            archive.path,
            "この名前からは、作成できる書庫の形式が分かりません。.zip や .7z などの拡張子を付けてください。");
    }
    return store(archive, items, *wishes);
}

int StoreEachFromShell(const std::vector<std::string>& arguments) {
    std::optional<Wishes> wishes = readWishes(arguments);
    if (wishes && !wishes->format)
        wishes->format = static_cast<CompressFormat>(GetProfileInt({"Option", "SHCompressType"}));
    if (!wishes || isSelfExtractor(*wishes->format)) return refuseFormat();
    if (wishes->places.size() < 2) return FailRequest("-c-", "フォルダと項目を指定してください。"), exitWrongCall;
    const std::string folder = FullPath(wishes->places.front());
    std::error_code trouble;
    if (!MakeFolderTree(folder, trouble)) return RefuseRequest(folder, SystemErrorText(trouble));

    int exitCode = exitDone;
    for (const std::string& given : std::span(wishes->places).subspan(1)) {
        const fs::path item = FullPath(given);
        const bool oneFile = isOneFile({item});
        // A bare stream keeps the whole name: log.txt.gz.
        const TarArchiveKind kind = tarKind(*wishes->format, oneFile);
        const std::string name = item.has_filename() ? item.filename() : item.parent_path().filename();
        const std::string stem = oneFile && !isSingleStream(kind) ? fs::path(name).stem().string() : name;
        const std::string archive = MakeUniqueName(folder, stem + archiveExtension(*wishes->format, oneFile));
        const ArcFile file{.path = folder + "/" + archive, .type = archiveType(*wishes->format), .tarKind = kind};
        if (store(file, {item}, *wishes) != exitDone) exitCode = exitFailed;
    }
    return exitCode;
}

RequestAnswer CreateFromShell(const std::vector<std::string>& arguments) {
    const auto end = [](int exitCode) { return RequestAnswer{true, exitCode, {}}; };
    const std::optional<Wishes> wishes = readWishes(arguments);
    if (!wishes) return end(refuseFormat());
    if (wishes->places.empty()) return FailRequest("-a /ct", "項目を指定してください。"), end(exitWrongCall);
    if (!HasDisplay()) return end(FailRequest("-a /ct", "ダイアログを開くにはディスプレイが必要です。"));
    std::vector<std::string> items;
    for (const std::string& given : wishes->places) {
        if (!isThereOrTold(given)) return end(exitFailed);
        items.push_back(FullPath(given));
    }
    CompressPlan plan = ProposeArchive(items);
    plan.choices.format = wishes->format;
    if (wishes->encrypt) plan.choices.encrypt = true;
    ArcOperation operation;
    operation.kind = OperationKind::Create;
    const CreatedArchives created = CreateByDialog(nullptr, plan, operation);
    RequestAnswer answer = end(created.done ? exitDone : exitFailed);
    answer.start.archives = created.toOpen;
    answer.ends = created.toOpen.empty();
    return answer;
}
