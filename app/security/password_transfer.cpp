#include "app/security/password_transfer.h"

#include <sys/mman.h>
#include <sys/stat.h>

#include <cerrno>

#include "app/core/file_dialogs.h"
#include "app/security/arc_passwords.h"
#include "app/security/password_dialog.h"
#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/files/private_folder.h"
#include "common/files/safe_file.h"
#include "common/look/message_box.h"
#include "common/secrets/cipher.h"
#include "common/secrets/private_file.h"
#include "common/text/password_spellings.h"
#include "engine/dialogs/questions.h"

namespace fs = std::filesystem;

namespace {

// The text's path, to which the archive adds ".zip"; empty when the user cancelled.
fs::path askExportPlace(QWidget* owner) {
    const auto chosen = ShowFileDialog({.owner = owner,
                                        .title = Tr(Str::ChooseExportFileTitle),
                                        .start = UserFolder(UserPlace::Data),
                                        .types = {{"Password files (ASCII)", "*.txt"}, {"All files", "*"}},
                                        .mode = FileRequest::Save,
                                        .name = DatedPasswordFileName(".txt"),
                                        .askOverwrite = false});
    if (chosen.empty()) return {};
    const std::string archive = chosen.front() + ".zip";
    constexpr int flags = Box::YesNo | Box::Question | Box::SecondDefault;
    if (IsThere(archive) && AppMessageBox(Tr(Str::ExistsOverwriteQuestion, archive), flags, owner) != Button::Yes)
        return {};
    return chosen.front();
}

// The engine reads the text through a link to a file that exists only in memory.
bool packText(QWidget* owner, std::string text, const fs::path& place, const std::string& password,
              const ExportArchives& archives) {
    const PrivateFolder folder("stage");
    const fs::path link = folder.path / place.filename(), made = link.string() + ".zip";
    const Descriptor memory(memfd_create("export", MFD_CLOEXEC));
    std::error_code reason = memory ? folder.reason : std::error_code(errno, std::generic_category());
    if (!reason && WriteAll(memory.get(), text, reason)) {
        fchmod(memory.get(), 0600);  // the mode that the text has when it is extracted
        fs::create_symlink("/proc/self/fd/" + std::to_string(memory.get()), link, reason);
    }
    Cleanse(text);
    if (!reason) {
        if (!archives.pack(made, link, password)) return false;
        ArcPasswords().ForgetArcPassword(made);
        if (const auto bytes = ReadWholeFile(made, LargestPasswordFile, reason))
            WritePrivateFile(place.string() + ".zip", *bytes, reason);
    }
    ShowSystemErrorBox(reason, ToQString(place) + ".zip", owner);
    return !reason;
}

// For whoever has no Kavoro, or has lost its settings: the key of the identity gate may be gone by then.
void keepCopy(QWidget* owner, const PasswordRecords& records, const std::string& password) {
    const fs::path copy = UserFolder(UserPlace::Data) / DatedPasswordFileName(".dat");
    std::string text = FormatPasswordData(records);
    const auto block = CryptAesBuffer(password, text);
    Cleanse(text);
    std::error_code reason = std::make_error_code(std::errc::invalid_argument);
    if (!block || !WritePrivateFile(copy, *block, reason)) ShowSystemErrorBox(reason, ToQString(copy), owner);
}

// Gives nothing when the user cancelled.
template <typename Open>
auto openWithPassword(QWidget* owner, const fs::path& file, const Open& open) -> decltype(open({})) {
    std::string typed;
    for (bool wrong = false; AskPassword(owner, file.filename(), wrong, typed) == ZelborYes; wrong = true) {
        for (const std::string& spelling : PasswordSpellings(typed)) {
            if (auto opened = open(spelling)) return opened;
        }
    }
    return std::nullopt;
}

std::optional<std::string> readExport(QWidget* owner, const fs::path& file, const ExportArchives& archives) {
    const auto read = [&](const std::string& password) { return archives.read(file, password); };
    const std::string master = ArcPasswords().masterKey();
    for (const std::string& known : {ArcPasswords().FindArcPassword(file).value_or(master), master}) {
        if (auto text = read(known)) return text;
    }
    return openWithPassword(owner, file, read);
}

// A block begins with the lower 16 bits of the size of its rest.
bool mayBeBlock(std::string_view bytes) {
    constexpr size_t countSize = 2;
    if (bytes.size() <= countSize) return false;
    const auto byte = [&](size_t at) { return static_cast<unsigned char>(bytes[at]); };
    return (byte(0) | byte(1) << 8) == static_cast<int>((bytes.size() - countSize) & 0xFFFF);
}

// A copy from before the master password was changed opens with the password of its time.
std::optional<PasswordRecords> decipherCopy(QWidget* owner, const fs::path& file, const std::string& bytes) {
    return openWithPassword(owner, file, [&](const std::string& key) { return DecipherPasswordFile(key, bytes); });
}

// What is remembered stays as it is. Whoever was given the export would look for its password in vain.
void tellKept(QWidget* owner, const PasswordRecords& imported) {
    constexpr qsizetype mostNames = 10;
    const PasswordRecords known = ArcPasswords().records();
    QStringList kept;
    for (const std::string& path : ArcPasswords().archives(true)) {
        const auto own = known.find(path), other = imported.find(path);
        if (own == known.end() || other == imported.end()) continue;
        if (own->second.password != other->second.password) kept << ToQString(path);
    }
    if (kept.isEmpty()) return;
    QString text =
        "次の書庫は、別のパスワードを記憶しているため、変更していません。\n"
        "インポートするパスワードを使うには、一覧から削除して、もう一度インポートしてください。\n\n" +
        kept.mid(0, mostNames).join('\n');
    if (kept.size() > mostNames) text += QString("\n(ほか %1 個)").arg(kept.size() - mostNames);
    AppMessageBox(text, Box::Information, owner);
}

}  // namespace

void ExportPasswords(QWidget* owner, const ExportArchives& archives) {
    const PasswordRecords records = ArcPasswords().records();
    const fs::path place = records.empty() ? fs::path() : askExportPlace(owner);
    if (place.empty()) return;
    const std::string archive = place.string() + ".zip";
    std::string password = ArcPasswords().masterKey();
    if (GetAuthentication() == Authentication::IdentityGate) {
        const auto typed = AskOwnPassword(owner, place.filename().string() + ".zip");
        if (!typed) return;
        password = *typed;
    }
    if (!packText(owner, FormatPasswordExport(records, password), place, password, archives)) return;
    ArcPasswords().RememberArcPassword(archive, password);
    AppMessageBox(Tr(Str::PasswordsExported, archive), Box::Information, owner);
    keepCopy(owner, records, password);
}

void ImportPasswords(QWidget* owner, const ExportArchives& archives) {
    const char* const patterns = "password*.txt *.txt.zip password*.dat password*.bak";
    const auto chosen = ShowFileDialog({.owner = owner,
                                        .title = Tr(Str::ChoosePasswordExportTitle),
                                        .start = UserFolder(UserPlace::Data),
                                        .types = {{"password data files", patterns}, {"All files", "*"}}});
    if (chosen.empty()) return;
    const std::string& file = chosen.front();
    std::error_code reason;
    std::optional<std::string> bytes = ReadWholeFile(file, LargestPasswordFile, reason);
    if (!bytes) return ShowSystemErrorBox(reason, ToQString(file), owner);
    if (bytes->starts_with("PK\3\4")) bytes = readExport(owner, file, archives);
    if (!bytes) return;
    // The count at the start of a block may happen to look like the mark of an export.
    std::optional<PasswordRecords> records = DecipherPasswordFile(ArcPasswords().masterKey(), *bytes);
    if (!records) records = ParsePasswordExport(*bytes);
    if (!records && mayBeBlock(*bytes)) {
        records = decipherCopy(owner, file, *bytes);
        if (!records) return;
    }
    Cleanse(*bytes);
    if (records && !records->empty()) {
        const StoreResult result = ArcPasswords().addRecords(*records);
        TellStoreResult(result, owner);
        if (result) tellKept(owner, *records);
        return;
    }
    AppMessageBox(ToQString(file) + "\n\nKavoro のパスワードファイルではありません。", Box::Warning, owner);
}
