/*
 * Builds the part of a test's output that concerns the file itself and not its entries.
 * ProgramReport checks the signature first, if the file has one or is a package that may hold one,
 * and then describes a program by its kind, machine, size, version texts and SHA-256. The verdict
 * is handed from the first step to the second, which states the size of the certificate just for a
 * valid signature. Version texts and the signer's name pass through oneLine before they join the
 * report. LeadingDataNote serves archives that follow other bytes without being programs.
 */
#include "engine/frontend/program_report.h"

#include <fcntl.h>

#include <algorithm>
#include <charconv>
#include <filesystem>

#include "common/archives/program_file.h"
#include "common/archives/protection.h"
#include "common/base/descriptor.h"
#include "common/files/hash.h"
#include "common/modules/version_info.h"
#include "common/process/signature.h"
#include "common/text/coding.h"
#include "common/text/names.h"
#include "common/text/sizes.h"
#include "common/text/texts.h"
#include "engine/codecs/file_part.h"

namespace {

constexpr struct {
    uint16_t code;
    const char* name;
} machines[] = {
    {0x014C, "x86"},         {0x014D, "I860"},      {0x0162, "MIPS-R3000"},  {0x0166, "MIPS-R4000"},
    {0x0168, "MIPS-R10000"}, {0x0169, "MIPS-V2"},   {0x0184, "Alpha"},       {0x01A2, "SH3"},
    {0x01A3, "SH3-DSP"},     {0x01A4, "SH3E"},      {0x01A6, "SH4"},         {0x01A8, "SH5"},
    {0x01C0, "ARM"},         {0x01C2, "ARM-Thumb"}, {0x01C4, "ARM-NT"},      {0x01D3, "AM33"},
    {0x01F0, "PPC"},         {0x01F1, "PPC-FP"},    {0x0200, "IA-64"},       {0x0266, "MIPS-16"},
    {0x0284, "Alpha-64"},    {0x0366, "MIPS-FPU"},  {0x0466, "MIPS-FPU16"},  {0x0520, "TriCore"},
    {0x0CEF, "CEF"},         {0x0EBC, "EFI"},       {0x3A64, "CHPE_X86"},    {0x5032, "RISCV32"},
    {0x5064, "RISCV64"},     {0x5128, "RISCV128"},  {0x6232, "LOONGARCH32"}, {0x6264, "LOONGARCH64"},
    {0x8664, "x64"},         {0x9041, "M32R"},      {0xA641, "ARM64EC"},     {0xA64E, "ARM64X"},
    {0xAA64, "ARM64"},       {0xC0EE, "CEE"},
};

// For a code that is not in the table the file's extension stands in, without its dot: "tool.sys"
// gives "sys". An extension of a lone dot counts as none.
std::string machineOf(const ArcFile& file, const PeInfo& program) {
    const auto* known = std::ranges::find(machines, program.machine, [](const auto& each) { return each.code; });
    if (known != std::end(machines)) return known->name;
    const std::string extension = std::filesystem::path(file.path).extension();
    return extension.size() > 1 ? extension.substr(1) : "unkown";
}

// Names the archive inside a self-extractor. Types without a case of their own are told apart by
// headerKind, and what is neither NSIS nor Compound is called 7z.
const char* kindOf(const ArcFile& file) {
    switch (file.type) {
        case ArchiveTypeCode::Zip:
            return "ZIP";
        case ArchiveTypeCode::Rar:
            return "RAR";
        case ArchiveTypeCode::Arj:
            return "ARJ";
        case ArchiveTypeCode::Lzh:
            return "LZH";
        case ArchiveTypeCode::Cab:
        case ArchiveTypeCode::CabSfx:
            return "CAB";
        case ArchiveTypeCode::Dgca:
            return "DGCA";
        default:
            return file.headerKind == SevenZipFormatId::Nsis       ? "NSIS"
                   : file.headerKind == SevenZipFormatId::Compound ? "MSI"
                                                                   : "7z";
    }
}

// A stranger's text must not pass for further lines of the report.
std::string oneLine(std::string text) {
    // The letter is taken as unsigned, or the bytes of UTF-8 beyond ASCII would be negative and
    // turn into spaces.
    std::ranges::replace_if(
        text, [](unsigned char letter) { return letter < ' '; }, ' ');
    // In a text of nothing but spaces the search gives npos, and npos + 1 is 0, so the whole text
    // goes.
    return text.erase(text.find_last_not_of(' ') + 1);
}

// The tool writes each byte of a letter beyond ASCII as in "\xE5".
std::string withoutEscapes(std::string_view name) {
    constexpr size_t escapeSize = 4;
    std::string text;
    while (!name.empty()) {
        const std::string_view escape = name.substr(0, escapeSize);
        unsigned char byte = 0;
        // Both digits must be hexadecimal, or from_chars stops short of the end. "\xE5\xB1\xB1"
        // becomes the three bytes of "山"; of "\xZ1" just the backslash is copied, and the search
        // goes on behind it. The size is tested first, since the digits are read without another
        // check.
        const bool isEscape =
            escape.size() == escapeSize && escape.starts_with("\\x") &&
            std::from_chars(&escape[2], escape.data() + escapeSize, byte, 16).ptr == escape.data() + escapeSize;
        text += isEscape ? static_cast<char>(byte) : name.front();
        name.remove_prefix(isEscape ? escapeSize : 1);
    }
    return text;
}

std::string signerIn(const std::string& output) {
    // Without "Signer #0" the inner search gives npos, and a search from there finds nothing, so
    // the result is empty.
    const size_t subject = output.find("Subject: ", output.find("Signer #0"));
    if (subject == output.npos) return {};
    const size_t begin = output.find(' ', subject) + 1;
    // Cuts from behind "Subject: " to the end of the line. If no line break follows, the length
    // becomes huge and substr stops at the end of the output.
    const std::string name = output.substr(begin, output.find('\n', begin) - begin), readable = withoutEscapes(name);
    // The decoded name is shown just if it is valid UTF-8 and has no letters that reverse the
    // direction of text; else the escapes stay visible. oneLine comes after decoding, as an escape
    // such as "\x0A" may turn into a line break.
    return oneLine(IsValidUtf8(readable) && !ContainsRtlOverride(readable) ? readable : name);
}

// Packages carry their signatures within their contents; only the tool can tell whether they have one.
bool isPackage(const ArcFile& file) {
    return MatchAnyPattern(std::filesystem::path(file.path).filename().string(),
                           "*.msi;*.msix;*.msixbundle;*.appx;*.appxbundle;");
}

// Sets verdict once the check has run; on the early return it keeps what the caller put in.
std::string signatureLines(EngineRun& run, Signature& verdict) {
    const bool isSigned = HasSignature(run.file());
    if (!isSigned && !isPackage(run.file())) return {};
    const std::string label = GetText(Str::VerifyingSignature);
    run.status(label.substr(0, label.find('\t')), true);
    const SignatureReport report = VerifySignature(run.file().path);
    verdict = report.verdict;
    // A package for which the check gives no answer may have no signature at all, so nothing is
    // said. If HasSignature found one, the failed check is reported.
    if (verdict == Signature::Missing || (verdict == Signature::Unknown && !isSigned)) return {};
    const char* words = verdict == Signature::Valid      ? "ok"
                        : verdict == Signature::Unproved ? "A signature exists, but it is not trusted."
                        : verdict == Signature::Broken
                            ? "Error is: 0x80096010. The file was changed after it was signed."
                            : "The signature could not be checked (osslsigncode).";
    const std::string signer = signerIn(report.output);
    return label + words + "\n" + (signer.empty() ? "" : "Signer: " + signer + "\n") + "\n";
}

// A file without version information gives empty texts, and rows without text are left out, so the
// result may be empty.
std::string versionLines(const std::string& path) {
    VersionInfoStrings texts = ReadVersionInfo(path).value_or(VersionInfoStrings{});
    std::erase(texts.fileVersion, '"');
    const std::pair<const char*, std::string> rows[] = {{"Version: ", texts.fileVersion},
                                                        {"Description: ", texts.fileDescription},
                                                        {"Copyright: ", texts.legalCopyright},
                                                        {"Company Name: ", texts.companyName},
                                                        {"Comments: ", texts.comments}};
    std::string lines;
    for (const auto& [label, text] : rows) {
        if (const std::string line = oneLine(text); !line.empty()) lines += label + line + "\n";
    }
    return lines;
}

// Empty when the file cannot be read or the user stops it.
std::string digestLine(EngineRun& run, int file) {
    run.status(GetText(Str::ComputingSha256), true);
    run.start(run.file().size, 0);
    CCalcHash hash;
    FilePart bytes(file, 0, run.file().size);
    std::string piece(256 * 1024, 0);
    while (const ptrdiff_t got = bytes.read(piece.data(), piece.size())) {
        if (got < 0 || run.cancelled()) return {};
        hash.Update({piece.data(), static_cast<size_t>(got)});
        run.advance(static_cast<uint64_t>(got));
    }
    return "SHA256: " + hash.FinalHex() + "\n";
}

std::string programLines(EngineRun& run, Signature verdict) {
    const ArcFile& file = run.file();
    // One descriptor serves both the header and the digest, so they describe the same file even if
    // its path is given to another meanwhile.
    const Descriptor opened(open(file.path.c_str(), O_RDONLY | O_CLOEXEC));
    const std::optional<PeInfo> program = ReadPeInfo(opened.get());
    const std::string machine = program ? " (" + machineOf(file, *program) + ")" : " ",
                      size = FormatThousands(file.size);
    std::string text = FormatText(Str::ExecutableReport, machine, size);
    // Data at offset 0 means that no program part stands in front, and the plain report is kept.
    // Otherwise the offset is stated along with the full size.
    if (file.container == ArcFile::SelfExtractor && file.dataOffset) {
        text = FormatText(Str::SelfExtractorReport, machine, FormatThousands(file.dataOffset), size);
        // The kind goes right behind the first colon of the translated text.
        text.insert(text.find(':') + 1, std::string(" ") + kindOf(file));
    }
    std::erase(text, '\r');
    if (verdict == Signature::Valid && program)
        text += GetText(Str::DigitalCertificateLabel) + FormatThousands(program->certificateSize) + " " +
                GetText(Str::BytesUnit) + "\n";
    const std::string rule(63, '=');
    return rule + text + versionLines(file.path) + digestLine(run, opened.get()) + rule + "\n\n";
}

bool isProgram(const ArcFile& file) {
    return file.container == ArcFile::SelfExtractor || file.headerKind == SevenZipFormatId::Pe ||
           file.headerKind == SevenZipFormatId::Elf;
}

}  // namespace

std::string ProgramReport(EngineRun& run) {
    // Starts as Missing, so a program whose signature is not checked gets no line about a
    // certificate. signatureLines must run before programLines for the same reason.
    Signature verdict = Signature::Missing;
    std::string report = signatureLines(run, verdict);
    if (isProgram(run.file())) report += programLines(run, verdict);
    if (!report.empty()) run.status("", true);
    return report;
}

std::string LeadingDataNote(const ArcFile& file) {
    // For a self-extractor the offset is already part of its own report.
    if (file.dataOffset == 0 || isProgram(file)) return {};
    return FormatText(Str::ExtraDataBeforeArchive, FormatThousands(file.dataOffset)) + "\n";
}
