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
              const PackWithPassword& pack) {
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
        if (!pack(made, link, password)) return false;
        ArcPasswords().ForgetArcPassword(made);
        if (const auto bytes = ReadWholeFile(made, LargestPasswordFile, reason))
            WritePrivateFile(place.string() + ".zip", *bytes, reason);
    }
    ShowSystemErrorBox(reason, ToQString(place) + ".zip", owner);
    return !reason;
}

// A copy from before the master password was changed opens with the password of its time.
std::optional<PasswordRecords> decipherCopy(QWidget* owner, const fs::path& file, const std::string& bytes) {
    std::string key;
    for (bool wrong = false; AskPassword(owner, file.filename(), wrong, key) == ZelborYes; wrong = true) {
        if (auto records = DecipherPasswordFile(key, bytes)) return records;
    }
    return std::nullopt;
}

}  // namespace

void ExportPasswords(QWidget* owner, const PackWithPassword& pack) {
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
    if (!packText(owner, FormatPasswordExport(records), place, password, pack)) return;
    ArcPasswords().RememberArcPassword(archive, password);
    AppMessageBox(Tr(Str::PasswordsExported, archive), Box::Information, owner);

    const fs::path copy = UserFolder(UserPlace::Data) / DatedPasswordFileName(".dat");
    std::error_code reason;
    if (!CopyFile(GetPasswordFilePath(), copy, reason)) ShowSystemErrorBox(reason, ToQString(copy), owner);
}

void ImportPasswords(QWidget* owner) {
    const auto chosen = ShowFileDialog(
        {.owner = owner,
         .title = Tr(Str::ChoosePasswordExportTitle),
         .start = UserFolder(UserPlace::Data),
         .types = {{"password data files", "password*.txt password*.dat password*.bak"}, {"All files", "*"}}});
    if (chosen.empty()) return;
    std::error_code reason;
    const auto bytes = ReadWholeFile(chosen.front(), LargestPasswordFile, reason);
    if (!bytes) return ShowSystemErrorBox(reason, ToQString(chosen.front()), owner);
    // The count at the start of a block may happen to look like the mark of an export.
    std::optional<PasswordRecords> records = DecipherPasswordFile(ArcPasswords().masterKey(), *bytes);
    if (!records) records = ParsePasswordExport(*bytes);
    if (!records) records = decipherCopy(owner, chosen.front(), *bytes);
    if (!records) return;
    if (records->empty()) {  // the rest of that text advises a reset, which is no cure for a file from elsewhere
        AppMessageBox(Tr(Str::PasswordDataDamaged).section('\n', 0, 0), Box::Warning, owner);
        return;
    }
    TellStoreResult(ArcPasswords().addRecords(*records), owner);
}
