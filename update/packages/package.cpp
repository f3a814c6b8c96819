/*
 * Opens update packages with libarchive, judges what they say about themselves and unpacks them.
 * ReadPackageFacts looks through the archive for package.txt and parseFacts turns its lines into
 * PackageFacts, which ReasonAgainstPackage compares with the machine, the installed versions and
 * the offer. UnpackPackage goes through the archive again with a reader of its own and writes each
 * file through SafeFile. PackageReader only moves forward, so the contents and mode of an entry
 * must be taken before the next one is asked for. None of the other functions here calls
 * VerifyPackageSignature, so checking the signature first is left to the caller.
 */
#include "update/packages/package.h"

#include <archive.h>
#include <archive_entry.h>
#include <openssl/evp.h>
#include <sys/stat.h>
#include <sys/utsname.h>

#include <map>
#include <memory>
#include <sstream>

#include "common/base/places.h"
#include "common/files/disk_names.h"
#include "common/files/folders.h"
#include "common/files/safe_file.h"
#include "common/modules/outside_libraries.h"
#include "common/modules/version_info.h"
#include "common/secrets/cipher.h"
#include "common/secrets/private_file.h"
#include "common/text/texts.h"

namespace fs = std::filesystem;

namespace {

// 65536 bytes, both for libarchive's reads from the disk and for the largest piece that read()
// returns.
constexpr size_t readSize = 1 << 16;

// The regular files of an archive, one after the other.
class PackageReader {
public:
    // A package that cannot be opened is not reported here: the status is kept, next() then
    // returns nothing and failed() gives the reason.
    explicit PackageReader(const fs::path& package) : m_archive(archive_read_new(), archive_read_free) {
        archive_read_support_filter_all(m_archive.get());
        archive_read_support_format_all(m_archive.get());
        m_status = archive_read_open_filename(m_archive.get(), package.c_str(), readSize);
    }

    // The path of the next one, which never leads out of a folder; nothing at the end and after a failure.
    std::optional<std::string> next() {
        // Warnings do not end the walk: ARCHIVE_WARN is -20, while ARCHIVE_FAILED (-25) and
        // ARCHIVE_FATAL (-30) lie below it. The status is tested before each header, so a failure
        // in read() also stops the next call.
        while (m_status >= ARCHIVE_WARN && m_status != ARCHIVE_EOF) {
            m_status = archive_read_next_header(m_archive.get(), &m_entry);
            if (m_status < ARCHIVE_WARN || m_status == ARCHIVE_EOF || archive_entry_filetype(m_entry) != AE_IFREG)
                continue;
            const char* name = archive_entry_pathname(m_entry);
            // An entry without a usable path is passed over, not treated as a failure; a missing
            // name counts as an empty one.
            if (auto path = SanitizeExtractPath(name ? name : "", DiskRules::Unix)) return path;
        }
        return std::nullopt;
    }
    // Holds for the entry that next() returned last; before the first one there is no entry to
    // ask.
    bool isProgram() const { return archive_entry_perm(m_entry) & S_IXUSR; }

    // The next piece of its contents; empty at their end and after a failure.
    std::string read() {
        std::string piece(readSize, 0);
        const la_ssize_t size = archive_read_data(m_archive.get(), piece.data(), piece.size());
        // The caller sees the same empty piece at the end and after an error. Only this status
        // lets failed() tell them apart.
        if (size < 0) m_status = ARCHIVE_FATAL;
        piece.resize(size < 0 ? 0 : static_cast<size_t>(size));
        return piece;
    }

    // ARCHIVE_EOF is 1 and thus above ARCHIVE_WARN, so a normal end is no failure. `reason` is
    // changed only when the answer is true.
    bool failed(std::string& reason) const {
        if (m_status >= ARCHIVE_WARN) return false;
        const char* detail = archive_error_string(m_archive.get());
        reason = GetText(Str::DownloadIsNoArchive) + "\n" + (detail ? detail : "");
        return true;
    }

private:
    std::unique_ptr<archive, int (*)(archive*)> m_archive;
    archive_entry* m_entry = nullptr;
    int m_status;
};

// Writes the entry at which the reader stands. The target gets its new contents only by the commit
// at the end, so each earlier return leaves out that step.
bool unpackFile(PackageReader& reader, const fs::path& target, std::string& reason) {
    std::error_code trouble;
    if (MakeFolderTree(target.parent_path(), trouble)) {
        SafeFile file(target, trouble);
        for (std::string piece; !trouble && !(piece = reader.read()).empty();) file.write(piece, trouble);
        // Must come before the commit: a damaged archive ends the loop above just like a complete
        // file, and half a file would be put in place.
        if (reader.failed(reason)) return false;
        file.keepAttributes();
        // The mode is set on the open descriptor, before the commit, and the umask does not reduce
        // it. Of the package's permissions only the owner's execute bit counts; the others, setuid
        // among them, are not taken over.
        if (!trouble) fchmod(file.descriptor(), reader.isProgram() ? 0755 : 0644);
        if (!trouble && file.commit(trouble, SafeFile::Replace, SafeFile::Later)) return true;
    }
    reason = target.string() + ": " + SystemErrorText(trouble);
    return false;
}

// Reads "key=value" lines. Lines without a sign are ignored, the last of several equal keys wins,
// and a missing key reads as empty. Kind, name and version are required; processor and program may
// be empty here and are judged in ReasonAgainstPackage.
std::optional<PackageFacts> parseFacts(const std::string& text) {
    static const std::map<std::string, PackageFacts::Kind> kinds = {
        {"program", PackageFacts::Program}, {"module", PackageFacts::Module}, {"library", PackageFacts::Library}};
    std::map<std::string, std::string> values;
    std::istringstream lines(text);
    for (std::string line; std::getline(lines, line);) {
        // Only the first sign divides, so "version=1=2" gives the value "1=2".
        if (const size_t sign = line.find('='); sign != line.npos) values[line.substr(0, sign)] = line.substr(sign + 1);
    }
    // The reference stays valid although the lookups below may insert keys, because std::map does
    // not move its elements.
    const std::string& name = values["name"];
    // The name must be that of a single file, without a folder. A '?' would also be taken for the
    // separator in the argument that RenewalArguments builds.
    const bool isPlainName = !name.empty() && !name.starts_with('.') && name.find_first_of("/?") == name.npos;
    if (!kinds.contains(values["kind"]) || !isPlainName || values["version"].empty()) return std::nullopt;
    return PackageFacts{kinds.at(values["kind"]),   name, values["version"], values["processor"], values["program"],
                        values["channel"] == "beta"};
}

std::string programVersion() {
    return GetFileVersionText(GetProgramFolder() / "kavoro").value_or("");
}

// Empty when nothing is installed or it does not tell.
std::string installedVersion(const PackageFacts& facts) {
    if (facts.kind == PackageFacts::Program) return programVersion();
    if (facts.kind == PackageFacts::Module)
        return GetFileVersionText(FindFileRecursive(GetProgramFolder(), facts.name).value_or("")).value_or("");
    // Libraries are not looked up in the program folder but through the table of outside
    // libraries; one that is not known there has no installed version.
    const OutsideLibrary* library = FindOutsideLibrary(facts.name);
    return library ? OutsideLibraryVersion(*library).value_or("") : "";
}

}  // namespace

// Ed25519 in OpenSSL works on the whole message in one call, so the file is read into memory
// instead of being fed in pieces. The digest passed is null because the algorithm brings its own
// hash. A key that does not give 32 bytes yields no EVP_PKEY, and the answer is false.
bool VerifyPackageSignature(const fs::path& file, std::string_view signature, const std::string& key) {
    const auto unsignedOf = [](std::string_view bytes) { return reinterpret_cast<const unsigned char*>(bytes.data()); };
    std::error_code ignored;
    const auto contents = ReadWholeFile(file, LargestPackage, ignored), raw = BlockFromText("0x" + key);
    if (!contents || !raw) return false;
    const std::unique_ptr<EVP_PKEY, void (*)(EVP_PKEY*)> publicKey(
        EVP_PKEY_new_raw_public_key(EVP_PKEY_ED25519, nullptr, unsignedOf(*raw), raw->size()), EVP_PKEY_free);
    const std::unique_ptr<EVP_MD_CTX, void (*)(EVP_MD_CTX*)> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    // EVP_DigestVerify returns 0 for a wrong signature and may return a negative number for other
    // errors, so only a comparison with 1 is right; a plain truth test would accept the negative
    // ones.
    return publicKey && context &&
           EVP_DigestVerifyInit(context.get(), nullptr, nullptr, nullptr, publicKey.get()) == 1 &&
           EVP_DigestVerify(context.get(), unsignedOf(signature), signature.size(), unsignedOf(*contents),
                            contents->size()) == 1;
}

std::optional<PackageFacts> ReadPackageFacts(const fs::path& package, std::string& reason) {
    PackageReader reader(package);
    std::optional<PackageFacts> facts;
    // Ends at the first package.txt that can be parsed. One that cannot leaves `facts` empty, and
    // the search goes on. Only one piece is read, so text beyond 65536 bytes is not seen.
    for (std::optional<std::string> path; !facts && (path = reader.next());) {
        if (path == "package.txt") facts = parseFacts(reader.read());
    }
    // failed() has already filled in the reason for a damaged archive; this text is for one that
    // reads well but has no usable package.txt.
    if (!facts && !reader.failed(reason)) reason = "ダウンロードしたファイルは Kavoro のパッケージではありません。";
    return facts;
}

// The pages and addresses are not signed, so that only the package itself can tell what it is.
std::optional<std::string> ReasonAgainstPackage(const PackageFacts& facts, const OfferedPackage* offer) {
    utsname system{};
    uname(&system);
    if (facts.processor != system.machine) {
        return FormatTextValues("ダウンロードしたファイルは別のプロセッサ (%s) 用です。", {facts.processor});
    }
    // Only modules are tied to one version of the program; programs and libraries skip this test.
    if (facts.kind == PackageFacts::Module && CompareVersions(facts.program, programVersion()) != 0) {
        return FormatTextValues("ダウンロードしたモジュールは Kavoro Ver.%s 用です。", {facts.program});
    }
    // Only an older version is refused. The same version passes, so that it can be installed
    // again.
    if (const std::string installed = installedVersion(facts); CompareVersions(facts.version, installed) < 0) {
        return FormatTextValues(
            "ダウンロードしたファイル (Ver.%s) は、インストールされているもの (Ver.%s) より古いバージョンです。",
            {facts.version, installed});
    }
    // Without an offer the facts are compared only with this installation. With one, name, version
    // and the beta mark must all agree.
    if (offer && (facts.name != offer->name || CompareVersions(facts.version, offer->version) != 0 ||
                  facts.isBeta != offer->isBeta)) {
        return FormatTextValues(
            "ダウンロードしたファイル (%s Ver.%s%s) は、更新の案内にあったもの (%s Ver.%s%s) ではありません。",
            {facts.name, facts.version, facts.isBeta ? " BETA" : "", offer->name, offer->version,
             offer->isBeta ? " BETA" : ""});
    }
    return std::nullopt;
}

// Files are replaced one by one, so those unpacked before a failure stay in `folder`.
bool UnpackPackage(const fs::path& package, const fs::path& folder, std::string& reason) {
    PackageReader reader(package);
    while (const auto path = reader.next()) {
        if (!unpackFile(reader, folder / *path, reason)) return false;
    }
    // next() returns nothing at the end as well as after a failure, so the loop alone does not
    // prove that everything was unpacked.
    return !reader.failed(reason);
}
