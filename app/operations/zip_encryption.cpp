/*
 * Encrypts a whole ZIP archive, gives it another password or takes the encryption away, each time
 * by handing a command to the archiver. EncryptZip and DecryptZip begin with the document's tab,
 * ask their questions and then run the work; GiveZipPassword and ChangeZipPassword take an ArcFile
 * without a document and meet in runEncryption. The ArcOperation passed along carries the password
 * and the choices, so a password has to be in it before the command is run. ArcDone is the one
 * result code that counts as success.
 */
#include "app/operations/zip_encryption.h"

#include <QApplication>

#include "app/archiver/arc.h"
#include "app/archiver/switches.h"
#include "app/document/document.h"
#include "app/document/running.h"
#include "app/document/work_archives.h"
#include "app/security/master_key.h"
#include "app/security/password_dialog.h"
#include "app/views/entry_names.h"
#include "app/views/thumbnail_batch.h"
#include "common/files/clean_work_folders.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"

namespace {

// Drops the password from the operation only after success, when the archive no longer needs it. A
// cancelled question or a failed command returns before that.
bool decrypt(TabData& tab, RunningOperation& running) {
    if (QueryArcPassword(tab, running).cancelled) return false;
    if (GetArc().Command(GetArc().MakeCommand(OperationKind::Decrypt, tab, running.choices), running).code != ArcDone)
        return false;
    running.password.reset();
    return true;
}

// Thumbnails are forgotten whatever the result, but copies are made secret only after ArcDone. The
// lambda refers to locals of this frame, so the worker has to be through before this returns.
ArcResult runEncryption(const ArcCommand& command, ArcOperation& operation) {
    const ArcResult result = GetArc().Command(command, operation);
    RunOnWorker([&] {
        ForgetThumbnails();  // whoever may not open the pictures may not see them there either
        if (result.code == ArcDone) MakeCopiesSecret(command.archive);
    });
    return result;
}

bool isEncrypted(const TabData& tab) {
    return SelectionEncryption(*tab.entries, {}) != EncryptState::None;
}

// The one that proves a password with the least work. Nothing when only folders are encrypted.
std::optional<uint32_t> cheapestProof(const ArcEntryMap& entries) {
    // Pairs compare the flag first, and false sorts before true, so an entry of size 0 or less is
    // taken only when there is no other. Sizes 0, 500 and 20 give (true, 0), (false, 500) and
    // (false, 20): the one of 20 wins.
    const auto cost = [&](uint32_t entry) { return std::pair(entries[entry].size <= 0, entries[entry].size); };
    std::optional<uint32_t> cheapest;
    for (uint32_t entry = 0; entry < entries.size(); ++entry) {
        if (entries[entry].encryption == EncryptState::None || entries.isFolder(entry)) continue;
        if (!cheapest || cost(entry) < cost(*cheapest)) cheapest = entry;
    }
    return cheapest;
}

// Whoever mistypes the present password hears it before the new one is asked for. He would take that question for a
// second try, and the archive would keep the password that it has.
bool learnPresentPassword(const TabData& tab, ArcOperation& operation) {
    if (QueryArcPassword(tab, operation).cancelled) return false;
    const std::optional<uint32_t> proof = cheapestProof(*tab.entries);
    // With no single entry to try, the password goes on untested.
    if (!proof) return true;
    ArcCommand test = GetArc().MakeCommand(OperationKind::Test, tab, operation.choices);
    // Narrows the test from the whole archive to the one cheap entry.
    test.names = {tab.entries->nameOf(*proof)};
    const bool fits = GetArc().Command(test, operation).code == ArcDone;
    operation.log.clear();  // the user has not asked for a test
    return fits;
}

}  // namespace

ArcResult GiveZipPassword(const ArcFile& file, const std::string& password, const std::string& method,
                          ArcOperation& operation) {
    // The new password goes into the operation itself, since there is no present one to keep apart
    // from it.
    operation.password = password;
    operation.choices.encrypt = true;
    operation.choices.encryptionMethod = method;
    return runEncryption(GetArc().MakeCommand(OperationKind::Encrypt, file, operation.choices), operation);
}

ArcResult ChangeZipPassword(const ArcFile& file, const std::string& password, const std::string& method,
                            ArcOperation& operation) {
    if (QueryArcPassword(file, operation).cancelled) return {.code = ArcCancelled};
    // A copy, so that another method holds for this command only and the operation's choices stay
    // as they are.
    ArcChoices choices = operation.choices;
    if (!method.empty()) choices.encryptionMethod = method;
    ArcCommand command = GetArc().MakeCommand(OperationKind::Encrypt, file, choices);
    // The operation keeps the present password for reading, and the new one travels in the
    // command.
    command.newPassword = password;
    return runEncryption(command, operation);
}

// Compares the new password with the one in the operation, which ChangeZipPassword leaves to the
// present one. It means nothing after GiveZipPassword, which makes both equal. Where entries had
// several passwords, one match does not prove that nothing changed, so the answer is false.
bool HasKeptPassword(const ArcResult& result, const std::string& password, const ArcOperation& operation) {
    return result.code == ArcDone && !result.severalPasswords && operation.password == password;
}

bool EncryptZip(CKAVORODoc& document, QWidget* owner) {
    RunningOperation running(document, OperationKind::Encrypt);
    if (!running) return false;
    TabData& tab = *running.tab;
    if (!GetArc().MayChange(tab, running)) return false;
    // Kept from before the command, because it chooses the function below and is needed again once
    // the archive has been rewritten.
    const bool wasEncrypted = isEncrypted(tab);
    if (wasEncrypted) {
        const QString question = Tr(Str::AlreadyEncryptedQuestion, ShownPath(document, tab));
        if (AppMessageBox(question, Box::OkCancel | Box::Question, owner) != Button::Ok) return false;
        if (!learnPresentPassword(tab, running)) return false;
    }
    LoadMasterKeyOnce(owner, running.hasDeclinedKey);
    const auto wanted = AskZipConversionPassword(owner, tab.title, EncryptionMethodOf({}));
    if (!wanted) return false;
    const ArcResult result =
        (wasEncrypted ? ChangeZipPassword : GiveZipPassword)(tab, wanted->text, wanted->method, running);
    const bool done = result.code == ArcDone;
    if (done) QApplication::beep();
    running.finish();
    if (wasEncrypted && HasKeptPassword(result, wanted->text, running))
        AppMessageBox(ToQString("'" + tab.title + "'\n\n" + PasswordKeptText), Box::Information, owner);
    return done;
}

bool DecryptZip(CKAVORODoc& document, QWidget* owner) {
    RunningOperation running(document, OperationKind::Decrypt);
    if (!running) return false;
    TabData& tab = *running.tab;
    if (!GetArc().MayChange(tab, running)) return false;
    // Without anything encrypted the user is told so, and no password is asked for.
    if (!isEncrypted(tab)) {
        AppMessageBox(Tr(Str::NotEncrypted, ShownPath(document, tab)), Box::Warning, owner);
        return false;
    }
    const bool done = decrypt(tab, running);
    if (done) QApplication::beep();
    running.finish();
    return done;
}
