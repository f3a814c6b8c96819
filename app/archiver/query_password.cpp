/*
 * Settles before a command runs whether a password is needed, and which. QueryArcPassword goes
 * through the sources in order and turns to the user last: the operation's own password, stored
 * ones for an encrypted archive, the default one for a new encryption. What it finds is written
 * back into the operation and its choices, so a later command of the same operation takes it from
 * there without asking.
 */
#include "app/archiver/arc.h"
#include "app/archiver/passwords.h"
#include "app/archiver/switches.h"
#include "app/security/arc_passwords.h"
#include "app/security/default_password.h"
#include "app/security/master_key.h"
#include "app/security/password_dialog.h"
#include "common/files/folders.h"
#include "common/look/controls.h"
#include "common/look/look.h"
#include "common/look/worker.h"
#include "common/settings/profile.h"
#include "common/text/path_words.h"
#include "engine/dialogs/questions.h"

namespace {

// The section says where the settings of a type are kept. Without one, QueryArcPassword returns an
// empty answer at once.
std::optional<SettingSection> sectionOf(ArchiveTypeCode type) {
    switch (type) {
        case ArchiveTypeCode::Zip:
        case ArchiveTypeCode::ZipWrite:
            return SettingSection("Zip32");
        case ArchiveTypeCode::SevenZip:
            return SettingSection("7-Zip");
        case ArchiveTypeCode::Rar:
        case ArchiveTypeCode::RarConsole:
            return SettingSection("RAR");
        case ArchiveTypeCode::Dgca:
            return SettingSection("Ungca32");
        default:
            return std::nullopt;  // nothing is encrypted there
    }
}

// Nothing when the user cancelled or wants none.
std::optional<std::string> ask(const std::string& name, size_t longest) {
    if (!HasDisplay()) return ReadPassword(name);
    std::string typed;
    const bool given = AskPassword(FrontWindow(), name, false, typed, longest) == ZelborYes;
    return given && !typed.empty() ? std::optional(typed) : std::nullopt;
}

}  // namespace

ArcPassword QueryArcPassword(const ArcFile& file, ArcOperation& operation) {
    constexpr size_t longestAes = 128, longestOther = 255;
    ArcChoices& choices = operation.choices;
    const ArchiveTypeCode type = choices.format ? archiveType(*choices.format) : file.type;
    const std::optional<SettingSection> section = sectionOf(type);
    if (!section || (operation.password && operation.password->empty())) return {};  // decided: not encrypted

    const bool isNew = file.isEmpty || !IsThere(file.path);
    // A new archive is not examined at all. Zero and negative answers both count as not encrypted.
    const bool isEncrypted = !isNew && RunOnWorker([&] { return GetArc().IsEncrypted(file); }) > 0;
    // 2 stands for a key file.
    if (!isEncrypted && !choices.encrypt.value_or(GetProfileInt({*section, "Encrypt"}) == 1)) return {};

    ArcPassword answer;
    if (type == ArchiveTypeCode::Zip || type == ArchiveTypeCode::ZipWrite) answer.method = EncryptionMethodOf(choices);
    if (type == ArchiveTypeCode::SevenZip || type == ArchiveTypeCode::Rar) {
        answer.encryptNames = choices.encryptNames.value_or(GetProfileInt({*section, "HeaderEncrypt"}) != 0);
    }
    std::optional<std::string> text = operation.password;
    // The search that needs no unlocking comes first, so the master key is wanted only when that
    // finds nothing.
    if (!text && isEncrypted) text = ArcPasswords().FindArcPasswordAnywhere(file.path);
    const auto unlock = [&] {
        return LoadMasterKeyOnce(HasDisplay() ? FrontWindow() : nullptr, operation.hasDeclinedKey);
    };
    if (!text && isEncrypted && unlock()) text = ArcPasswords().FindArcPassword(file.path);
    if (!text && !isEncrypted && GetProfileInt({*section, "UseDefPassWd"}) != 0)
        text = LoadDefaultPassword(section->text);
    if (!text && !isEncrypted && HasDisplay()) {
        // The result is not looked at: the dialog opens whether or not the key could be loaded.
        unlock();
        const auto typed = AskNewPassword(FrontWindow(), LastPart(file.path), type,
                                          {{}, answer.method, answer.encryptNames}, operation.archivesAhead);
        if (!typed) return {.cancelled = true};
        text = typed->text;
        answer.method = typed->method;
        answer.encryptNames = typed->encryptNames;
    }
    // This limit matters only when the password of an encrypted archive is typed in the dialog. 7z
    // gets PasswordRoom - 1, a method that begins with "AES" 128, and the rest 255, among them
    // RAR, whose method is still empty then.
    const size_t longest = type == ArchiveTypeCode::SevenZip  ? PasswordRoom - 1
                           : answer.method.starts_with("AES") ? longestAes
                                                              : longestOther;
    // What was typed before stays the user's own until a command has tried it.
    operation.passwordWasTyped = isEncrypted && (!text || (operation.password && operation.passwordWasTyped));
    // passwordWasTyped had to be set before this, while the lack of a text still shows that the
    // user is about to type. A new password is read here only without a display; with one, the
    // dialog above has given it or ended the call.
    if (!text)
        text = isEncrypted ? ask(LastPart(file.path), longest)
                           : ReadNewPassword(LastPart(file.path), operation.archivesAhead);
    if (!text) return {.cancelled = true};

    answer.text = *text;
    operation.password = answer.text;
    choices.encrypt = true;
    // An empty method must not replace one that was chosen earlier.
    if (!answer.method.empty()) choices.encryptionMethod = answer.method;
    choices.encryptNames = answer.encryptNames;
    return answer;
}
