#include "app/tools/sfx/make_sfx.h"

#include <fcntl.h>

#include <algorithm>

#include "app/archiver/arc.h"
#include "app/archiver/may_change.h"
#include "app/security/arc_passwords.h"
#include "app/tools/sfx/build_options.h"
#include "app/tools/sfx/installer_dialog.h"
#include "app/tools/sfx/options_sheet.h"
#include "app/tools/sfx/program_writer.h"
#include "app/tools/sign/sign_file.h"
#include "common/archives/program_file.h"
#include "common/files/fresh_stamp.h"
#include "common/files/move_file.h"
#include "common/files/nearby_folder.h"
#include "common/files/safe_file.h"
#include "common/files/write_into.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/modules/program_bytes.h"
#include "common/modules/version_info.h"
#include "common/process/process.h"
#include "common/settings/profile.h"

namespace fs = std::filesystem;

namespace {

// 4 and 2 GiB, less some 306,000 bytes for the program in front of the archive.
constexpr uint64_t tooLarge = 4'294'661'295, largestFor32Bits = 2'147'177'648;
constexpr const char* leastStubVersion = "1.34";
constexpr uint16_t machine386 = 0x014C, machineX64 = 0x8664;

Descriptor openToRead(const fs::path& file) {
    return Descriptor(open(file.c_str(), O_RDONLY | O_CLOEXEC));
}

uint16_t machineOf(const SfxKind& kind) {
    return ReadPeInfo(openToRead(kind.module).get()).value_or(PeInfo()).machine;
}

bool stubCanUnpack(ArchiveTypeCode type, std::string_view method) {
    method.remove_prefix(method.find('+') + 1);  // the encryption
    if (type == ArchiveTypeCode::Lzh) return method.find("pm") == method.npos;
    if (type == ArchiveTypeCode::Cab || type == ArchiveTypeCode::CabSfx)
        return method == "Stored" || method == "MsZip" || method.starts_with("Lzx");
    const bool isZip = type == ArchiveTypeCode::Zip || type == ArchiveTypeCode::ZipWrite;
    return !isZip || method.starts_with("Stored") || method.starts_with("Deflate");
}

// The kind that can carry an archive of this size; nothing when the user has been told that there is none.
std::optional<SfxKind> kindForSize(QWidget* owner, const SfxKind& kind, uint64_t size) {
    if (size >= tooLarge) {
        AppMessageBox(Str::SelfExtractorOver4Gb, Box::Warning, owner);
        return std::nullopt;
    }
    if (size <= largestFor32Bits || machineOf(kind) != machine386) return kind;
    const std::vector<SfxKind> kinds = SfxKinds(kind.type);
    const auto larger = std::ranges::find(kinds, machineX64, machineOf);
    if (kind.type == ArchiveTypeCode::Cab || larger == kinds.end()) {
        AppMessageBox(Str::SelfExtractorOver2Gb, Box::Warning, owner);
        return std::nullopt;
    }
    const QString question = Tr(Str::SelfExtractorOver2Gb) + "\n\n" + Tr(Str::Create64BitSelfExtractorQuestion);
    if (AppMessageBox(question, Box::YesNo | Box::Question, owner) != Button::Yes) return std::nullopt;
    return *larger;
}

class SfxBuild {
public:
    SfxBuild(QWidget* owner, const ArcFile& archive, const ArcEntryMap& entries, const fs::path& program,
             ArcOperation& operation)
        : m_owner(owner), m_archive(archive), m_entries(entries), m_program(program), m_operation(operation) {}

    int make(const SfxKind& kind) {
        if (kind.type == ArchiveTypeCode::Rar) return byRarProgram();
        if (kind.type == ArchiveTypeCode::SevenZip) return withSevenZipModule(kind);
        const std::optional<SfxKind> fitting = kindForSize(m_owner, kind, m_archive.size);
        return fitting ? withOwnStub(*fitting) : ArcFailed;
    }

    int codeOf(const std::error_code& reason) const {
        if (reason == std::errc::operation_canceled) return ArcCancelled;
        ShowSystemErrorBox(reason, Tr(Str::SelfExtractorNotCreated), m_owner);
        return reason ? ArcFailed : ArcDone;
    }

    bool signs = false;

private:
    // Without the program in front of it and without that program's signature.
    ArchivePart bareArchive() const {
        const PeInfo old = ReadPeInfo(openToRead(m_archive.path).get()).value_or(PeInfo());
        const bool isSigned = old.certificateSize && old.certificateOffset > m_archive.dataOffset;
        return {m_archive.path, m_archive.dataOffset,
                std::min<uint64_t>(m_archive.size, isSigned ? old.certificateOffset : UINT64_MAX)};
    }

    int runEngine(char letter, ArchiveTypeCode type, const fs::path& file, std::vector<ArcName> names = {}) {
        ArcCommand command{.type = type, .letter = letter, .archive = file, .names = std::move(names)};
        if (type == ArchiveTypeCode::Zip) command.switches = {"--zip64"};  // the stubs read it
        const bool changed = m_operation.changesArchive;  // that is about the open archive, which stays as it is
        const int code = GetArc().Command(command, m_operation).code;
        m_operation.changesArchive = changed;
        return code;
    }

    // The offsets of a ZIP archive count from the beginning of its file, so they change twice.
    int writeZip(const std::string& front) {
        ArchivePart part{m_archive.path, 0, m_archive.size};
        if (ReadProgramBytes(openToRead(m_archive.path), 0, 4) != "PK\3\4") {
            part.path = m_program.string() + ".zip";
            const int code = runEngine('j', ArchiveTypeCode::Zip, part.path, {{m_archive.path}});
            if (code != ArcDone) return code;
            part.end = fileStamp(part.path).size;
        }
        const int code = codeOf(WriteProgramFile(m_owner, m_program, front, part));
        return code == ArcDone ? runEngine('J', ArchiveTypeCode::Zip, m_program, {{m_archive.path}}) : code;
    }

    int writeOwn(const SfxKind& kind, const std::string& front) {
        if (kind.type == ArchiveTypeCode::Zip) return writeZip(front);
        const int code = codeOf(WriteProgramFile(m_owner, m_program, front, bareArchive()));
        return code == ArcDone && kind.type == ArchiveTypeCode::Lzh ? runEngine('J', kind.type, m_program) : code;
    }

    int withOwnStub(const SfxKind& kind) {
        std::error_code reason;
        std::optional<StubImage> stub = StubImage::load(kind.module, reason);
        if (!stub) return codeOf(reason);
        if (CompareVersions(GetFileVersionText(kind.module, true).value_or("0"), leastStubVersion) < 0) {
            AppMessageBox(Tr(Str::ModuleTooOldNoDetails, kind.moduleName(), leastStubVersion), Box::Warning, m_owner);
            return writeOwn(kind, stub->bytes());
        }

        CBudSfxSetOpt build(kind, *stub, m_entries);
        if (HasDisplay() && GetProfileInt({"Option", "ShowBudSfxCfg"})) {
            if (!RunSfxSheet(m_owner, build)) return ArcCancelled;
        } else if (!build.RunAutomatic(m_owner)) {
            return SfxBadSavedOptions;
        }
        std::optional<SfxSettingsBlock> block = build.apply(m_owner);
        if (!block) return ArcFailed;
        signs = kind.forWindows && build.options.signs;

        const bool wantsCrc = std::exchange(block->crc, 0) != 0;
        const int code = writeOwn(kind, stub->bytes() + SfxSettingsBytes(*block, EncodeSfxText));
        if (code != ArcDone || !wantsCrc) return code;
        const size_t blockAt = stub->bytes().size();
        reason = CrcOfRest(m_owner, m_program, blockAt + block->size(), block->crc);
        const std::string settings = SfxSettingsBytes(*block, EncodeSfxText);
        if (!reason) RunOnWorker([&] { WriteInto(m_program, blockAt, settings, reason); });
        return codeOf(reason);
    }

    int withSevenZipModule(const SfxKind& kind) {
        std::error_code reason;
        const std::optional<StubImage> module = StubImage::load(kind.module, reason);
        if (!module) return codeOf(reason);
        const auto configuration =
            kind.isInstaller ? AskInstallerConfiguration(m_owner, m_entries, kind.forWindows) : "";
        if (!configuration) return HasDisplay() ? ArcCancelled : ArcFailed;
        return codeOf(WriteProgramFile(m_owner, m_program, module->bytes() + *configuration, bareArchive()));
    }

    // The program makes "archive.sfx" beside "archive.rar".
    int byRarProgram() {
        const fs::path folder = m_program.parent_path() / (m_program.filename().string() + ".rar");
        std::error_code reason;
        if (fs::create_directory(folder, reason))
            reason = WriteProgramFile(m_owner, folder / "archive.rar", {}, bareArchive());
        if (reason) return codeOf(reason);
        const ConsoleOptions options{.folder = folder, .cancel = &m_operation.cancel};
        const auto run = [&] { return RunConsoleTool({"RAR.EXE", "s", "-y", "archive.rar"}, options, reason); };
        const ConsoleResult result = RunOnWorker(run, &m_operation.cancel);
        if (m_operation.cancel) return ArcCancelled;
        if (result.exitCode == 0) MoveFile(folder / "archive.sfx", m_program, reason);
        if (result.exitCode == 0 || reason) return codeOf(reason);
        AppMessageBox(Tr(Str::SelfExtractorNotCreated) + "\n\n" + ToQString(ConsoleLogText(result.output)), Box::Error,
                      m_owner);
        return ArcFailed;
    }

    QWidget* const m_owner;
    const ArcFile& m_archive;
    const ArcEntryMap& m_entries;
    const fs::path m_program;
    ArcOperation& m_operation;
};

}  // namespace

bool CanBecomeSfx(QWidget* owner, const ArcFile& archive, const ArcEntryMap& entries) {
    if (IsSplitArchive(archive)) {
        AppMessageBox("分割された書庫からは自己解凍書庫を作成できません。", Box::Warning, owner);
        return false;
    }
    for (uint32_t entry = 0; entry < entries.size(); ++entry) {
        if (entries.isFolder(entry) || entries[entry].size == 0 || stubCanUnpack(archive.type, entries.method(entry)))
            continue;
        AppMessageBox(Str::SelfExtractorMethodNotSupported, Box::Warning, owner);
        return false;
    }
    return true;
}

int MakeSfx(QWidget* owner, const ArcFile& archive, const ArcEntryMap& entries, const SfxKind& kind,
            const std::string& output, const FileStamp& replaced, ArcOperation& operation) {
    if (!CanBecomeSfx(owner, archive, entries)) return ArcFailed;
    std::error_code reason;
    std::optional<NearbyFolder> nearby(std::in_place, BehindLinks(output), reason);
    const fs::path program = nearby->path / fs::path(output).filename();
    SfxBuild build(owner, archive, entries, program, operation);
    if (const int code = reason ? build.codeOf(reason) : build.make(kind); code != ArcDone) return code;

    RunOnWorker([&] { HideLike(archive.path, program); });
    const std::optional<std::string> password =
        RunOnWorker([&] { return ArcPasswords().FindArcPassword(archive.path); });
    const bool replaces = replaced != FileStamp{} && IsFileUnchanged(output, replaced);
    // A rename may reach the disk before what the new program holds, and the old one is gone with it.
    const bool isSafe = !replaces || RunOnWorker([&] { return FlushFile(program, reason); });
    if (!isSafe || !MoveFile(program, BehindLinks(output), replaces, reason)) return build.codeOf(reason);
    // The engine's work on the program has left a record of the place where it was built.
    if (password) RunOnWorker([&] { ArcPasswords().ForgetArcPassword(program); });
    nearby.reset();  // signing needs that place too
    const bool isUnsigned = build.signs && !SignProgramFile(owner, output);
    if (password) RunOnWorker([&] { ArcPasswords().RememberArcPassword(output, *password); });
    if (!isUnsigned) return ArcDone;
    AppMessageBox(ToQString(program.filename()) + "\n\n自己解凍書庫は作成しましたが、デジタル署名は付いていません。",
                  Box::Warning, owner);
    return ArcSomeFailed;
}
