/*
 * Shrinks the pictures of an Office document in a copy: the document is unpacked into a private
 * folder, its pictures are recompressed there, and the parts are packed into a new ZIP in a second
 * private folder, from which the finished file moves to its name. One ArcOperation goes through
 * all steps; its kind is set before each archive call, and its cancel flag keeps the message boxes
 * away. The error code is shared as well, and what it holds at the end explains the failure.
 */
#include "app/operations/recompress_office.h"

#include <algorithm>
#include <filesystem>
#include <optional>

#include "app/core/file_jobs.h"
#include "app/operations/store_files.h"
#include "app/tools/office/package.h"
#include "common/files/disk_names.h"
#include "common/files/move_file.h"
#include "common/files/nearby_folder.h"
#include "common/files/private_folder.h"
#include "common/files/safe_file.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/settings/profile.h"

namespace fs = std::filesystem;

namespace {

// Being a ZIP is not enough: the list must hold the part for the content types. A cancelled
// listing gives false, too, so the caller looks at operation.cancel before it speaks of a wrong
// file.
bool isOfficePackage(ArcFile& file, ArcOperation& operation) {
    std::shared_ptr<ArcEntryMap> entries;
    return file.type == ArchiveTypeCode::Zip && GetArc().ReadArchiveList(file, operation, entries) == ArcDone &&
           entries && entries->find(ContentTypesPart) != ArcEntryMap::None;
}

bool unpack(const ArcFile& file, const fs::path& folder, ArcOperation& operation) {
    operation.kind = OperationKind::ToWorkFolder;
    ArcCommand command = GetArc().MakeCommand(operation.kind, file);
    command.outputFolder = folder;
    const ArcResult result = GetArc().Command(command, operation);
    // A skipped entry counts as a failure even with ArcDone, for the copy would lack that part.
    return result.code == ArcDone && result.skipped == 0;
}

std::vector<std::string> shrinkPictures(QWidget* owner, const std::string& document, const fs::path& folder,
                                        ArcOperation& operation, std::error_code& reason) {
    const auto percent = [](const Setting& setting) {
        // Clamped before it is narrowed, so a huge number cannot wrap: 5 gives 10, 250 gives 100.
        return static_cast<int>(std::clamp<int64_t>(GetProfileInt(setting), 10, 100));
    };
    const PictureOptions options{percent({"Option", "JpegQuality"}), percent({"Option", "JpegResize"}),
                                 GetProfileInt({"Option", "OfficeAutoOptimize"}) != 0};
    CMyAnimate progress(owner);
    progress.setStatus("画像を圧縮しています...");
    progress.setText(document);
    std::atomic<bool>& cancel = progress.cancelFlag();
    const auto parts = RunOnWorker([&] { return RecompressPictures(folder, options, cancel, reason); }, &cancel);
    // Without this, RecompressDocument would report a failure to the user who has just stopped it
    // himself.
    if (cancel) operation.cancel = true;
    return parts;
}

// Whatever the user's settings for ZIP archives are, Office programs read only plain Deflate.
bool pack(const fs::path& folder, const std::vector<std::string>& parts, const std::string& copy,
          ArcOperation& operation) {
    ArcSources sources;
    sources.baseFolder = folder;
    for (const std::string& part : parts) sources.names.push_back({part});
    operation.kind = OperationKind::Create;
    operation.password = "";
    operation.choices = {};
    operation.choices.level = 9;
    operation.choices.method = "Deflate";
    operation.choices.encrypt = operation.choices.zipBySevenZip = operation.choices.newestTime = false;
    const bool done = StoreSources({.path = copy, .type = ArchiveTypeCode::Zip}, sources, {}, operation).done();
    // The operation is the caller's: its password is unset again whether storing worked or not,
    // while kind and choices stay as set here.
    operation.password.reset();
    return done;
}

// One that the folder's disk takes.
std::string copyName(const std::string& document, const fs::path& folder) {
    const std::string prefix = "[recomp] ";
    // A copy of a copy gets no second prefix: "[recomp] a.docx" is cut to "a.docx" and becomes
    // "[recomp] a.docx" again.
    std::string name = fs::path(document).filename();
    while (name.starts_with(prefix)) name.erase(0, prefix.size());
    name = prefix + name;
    return SanitizeExtractPath(name, folder).value_or(name);
}

}  // namespace

std::string RecompressDocument(QWidget* owner, const std::string& document, const std::string& folder,
                               ArcOperation& operation, const std::function<void(const std::string& copy)>& appears) {
    std::error_code reason;
    ArcFile file = GetArc().GetArcType(document, reason);
    operation.kind = OperationKind::List;
    if (!IsThere(document)) {
        // Replaces what GetArcType has reported and passes over the package check, so a missing
        // document is not called a wrong kind of file.
        reason = std::make_error_code(std::errc::no_such_file_or_directory);
    } else if (!reason && !isOfficePackage(file, operation)) {
        if (!operation.cancel) AppMessageBox(Tr(Str::NotAnOfficeFile, document), Box::Warning, owner);
        return {};
    }
    const PrivateFolder work("convert");
    const fs::path package = work.path / "package";
    if (!reason) reason = work.reason;
    if (!reason && MakeFolderTree(package, reason) && unpack(file, package, operation)) {
        const std::vector<std::string> parts = shrinkPictures(owner, document, package, operation, reason);
        // The copy's folder is made only now, when there is something to put into it. What others put there meanwhile
        // keeps its name.
        if (!parts.empty() && MakeFolderTree(folder, reason)) {
            std::optional<NearbyFolder> privately;
            // Asking for a name also claims it, through `privately`, so that two runs do not
            // choose the same one. If "[recomp] a.docx" exists and another run holds "[recomp] a
            // (1).docx", this one gets "[recomp] a (2).docx".
            const auto isTaken = [&](const std::string& name) {
                const auto isThere = [&] { return IsThere(fs::path(folder) / name); };
                return !ClaimFreeName(fs::path(folder) / name, isThere, privately, reason);
            };
            const std::string name = MakeUniqueName(copyName(document, folder), isTaken),
                              copy = fs::path(folder) / name;
            if (!reason && pack(package, parts, privately->path / name, operation)) {
                // Done before the move, so that the copy of a 0600 document does not appear under
                // its final name with wider permissions.
                HideLike(document, privately->path / name);
                if (appears) appears(copy);
                if (MoveFile(privately->path / name, copy, false, reason)) return copy;
            }
        }
    }
    const QString why = reason ? "\n" + ToQString(SystemErrorText(reason)) : QString();
    if (!operation.cancel)
        AppMessageBox(ToQString("'" + document + "'\n\n") + Tr(Str::CouldNotCompress) + why, Box::Warning, owner);
    return {};
}
