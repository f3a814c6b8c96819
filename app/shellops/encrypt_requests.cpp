// ZIP archives become encrypted ones, or plain ones again, in place.

#include <QApplication>
#include <algorithm>
#include <filesystem>
#include <iterator>

#include "app/archiver/arc.h"
#include "app/archiver/passwords.h"
#include "app/archiver/switches.h"
#include "app/operations/zip_encryption.h"
#include "app/security/master_key.h"
#include "app/security/password_dialog.h"
#include "app/shellops/archive_requests.h"
#include "app/shellops/reports.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/look/tell_at_end.h"

namespace {

// For the password question, which puts quotes around it: as many names as a line holds.
std::string displayList(const std::vector<ArcFile>& archives) {
    constexpr size_t longest = 128;
    std::string text;
    for (const ArcFile& archive : archives) {
        if (!text.empty()) text += "', '";
        if (text.size() >= longest) return text + "...";
        text += std::filesystem::path(archive.path).filename();
    }
    return text;
}

class EncryptionChanges {
public:
    // Other files in a file manager's selection are passed over; a script hears of each. So are presentations, books
    // and programs beside ZIP archives: they are such ones, too, but nobody could open them encrypted. The text at the
    // end names self-extractors and the archives of other formats: who selected them would take them for protected.
    explicit EncryptionChanges(const std::vector<std::string>& names) {
        std::string reason;
        std::vector<ArcFile> others;
        const std::vector<std::string> sets = EncryptedLast(OneNameForEachSet(names));
        for (const std::string& given : sets) {
            const std::optional<ArcFile> file = FindRequestedArchive(given, reason);
            if (file && file->type == ArchiveTypeCode::Zip) {
                const bool isMeant = !HasDisplay() || byExtension(file->path).type == ArchiveTypeCode::Zip;
                (isMeant ? m_archives : others).push_back(*file);
                continue;
            }
            if (file) reason = "ZIP 書庫ではありません。";
            if (file && (isSelfExtractor(*file) || byExtension(file->path).type != ArchiveTypeCode::Unknown))
                m_left.push_back(*file);
            const bool nothingElse = m_archives.empty() && others.empty() && &given == &sets.back();
            if (!HasDisplay() || nothingElse) m_exitCode = RefuseRequest(given, reason);
        }
        if (m_archives.empty())
            m_archives = std::move(others);
        else
            std::ranges::copy_if(others, std::back_inserter(m_left), isSelfExtractor);
    }

    int encrypt() {
        if (m_archives.empty()) return m_exitCode;
        if (HasDisplay()) {
            LoadMasterKeyOnce(nullptr, m_hasDeclinedKey);
            m_wanted = AskZipConversionPassword(nullptr, displayList(m_archives), EncryptionMethodOf({}));
        } else if (const std::optional<std::string> typed = ReadNewPassword(displayList(m_archives))) {
            m_wanted = {*typed, EncryptionMethodOf({})};
        }
        if (!m_wanted) return FailRequest(m_archives.front().path, "パスワードが必要です。");
        m_earlierPasswords = {m_wanted->text};  // some have it already when the same call was broken off before
        return changeAll(OperationKind::Encrypt, Str::ZipsEncryptedCount);
    }

    int decrypt() { return changeAll(OperationKind::Decrypt, Str::ZipsDecryptedCount); }

private:
    enum class Result { Done, InPart, Skipped, Failed, Stop };

    static bool isSelfExtractor(const ArcFile& file) { return file.container == ArcFile::SelfExtractor; }

    int changeAll(OperationKind kind, Str closingText) {
        int count = 0;
        if (m_archives.size() > 1)
            TellAtEnd([&] { count = changeEach(kind); });
        else
            count = changeEach(kind);
        // The text may end before all are named, and most self-extractors in a full folder are installers.
        std::ranges::stable_sort(m_left, {}, isSelfExtractor);
        // One that was passed over in haste would still open with a password that others have seen.
        const std::string left = m_left.empty() ? "" : "\n\n変更していない書庫: '" + displayList(m_left) + "'";
        const std::string kept = m_kept.empty() ? "" : "\n\n'" + displayList(m_kept) + "'\n" + PasswordKeptText;
        if (count > 0 && HasDisplay()) AppMessageBox(Tr(closingText, count) + ToQString(kept + left), Box::Information);
        return m_exitCode;
    }

    int changeEach(OperationKind kind) {
        int count = 0;
        for (const ArcFile& archive : m_archives) {
            ArcOperation operation;
            operation.kind = kind;
            operation.hasDeclinedKey = m_hasDeclinedKey;
            const Result result =
                kind == OperationKind::Encrypt ? encryptOne(archive, operation) : decryptOne(archive, operation);
            m_hasDeclinedKey = operation.hasDeclinedKey;
            if (result == Result::Done) {
                ++count;
                TellRequest(archive.path + (m_wanted ? ": 暗号化しました。" : ": 暗号化を解除しました。"));
                if (HasDisplay()) QApplication::beep();
                continue;
            }
            m_exitCode = exitFailed;
            if (result == Result::InPart) {  // nobody may take its entries for protected
                AppMessageBox(ToQString("'" + archive.path + "'\n\n一部の項目だけ、暗号化を解除しました。"),
                              Box::Warning);
                continue;
            }
            const auto place = m_archives.begin() + (&archive - m_archives.data());
            m_left.insert(m_left.end(), place, result == Result::Stop ? m_archives.end() : place + 1);
            if (result == Result::Stop) break;
            if (result == Result::Failed) AppMessageBox(Tr(Str::EncryptionChangeFailed, archive.path), Box::Warning);
        }
        return count;
    }

    static Result resultOf(const ArcResult& result) {
        if (result.code == ArcDone) return Result::Done;
        return result.code == ArcCancelled && HasDisplay() ? Result::Skipped : Result::Failed;
    }

    Result encryptOne(const ArcFile& archive, ArcOperation& operation) {
        const bool isEncrypted = GetArc().IsEncrypted(archive) > 0;
        if (isEncrypted && HasDisplay()) {
            const QString question = Tr(Str::AlreadyEncryptedQuestion, archive.path);
            const int answer = AppMessageBox(question, Box::YesNoCancel | Box::Question);
            if (answer != Button::Yes) return answer == Button::No ? Result::Skipped : Result::Stop;
        }
        if (!GetArc().MayChange(archive, operation)) return Result::Skipped;
        if (isEncrypted) {
            offerOldPasswords(operation);
            const ArcResult result = ChangeZipPassword(archive, m_wanted->text, m_wanted->method, operation);
            keepOldPasswords(operation, result.code == ArcDone);
            if (HasKeptPassword(result, m_wanted->text, operation)) {
                m_kept.push_back(archive);
                TellRequest(archive.path + ": " + PasswordKeptText);
            }
            const bool isStopped = operation.cancel;  // as by Ctrl+C
            if (result.code != ArcCancelled || isStopped || HasDisplay()) return resultOf(result);
            FailRequest(archive.path, "暗号化済みのため、新しいパスワードの次に今のパスワードが必要です。");
            return Result::Skipped;
        }
        return resultOf(GiveZipPassword(archive, m_wanted->text, m_wanted->method, operation));
    }

    Result decryptOne(const ArcFile& archive, ArcOperation& operation) {
        if (GetArc().IsEncrypted(archive) == 0) {
            AppMessageBox(Tr(Str::NotEncrypted, archive.path), Box::Warning);
            return Result::Skipped;
        }
        if (!GetArc().MayChange(archive, operation)) return Result::Skipped;
        offerOldPasswords(operation);
        if (QueryArcPassword(archive, operation).cancelled) {
            FailRequest(archive.path, "パスワードが必要です。");
            return &archive == &m_archives.front() ? Result::Stop : Result::Skipped;
        }
        const ArcResult result = GetArc().Command(GetArc().MakeCommand(operation.kind, archive), operation);
        const bool isInPart = result.code == ArcSomeFailed && result.files > 0;  // where entries were skipped
        keepOldPasswords(operation, result.code == ArcDone || isInPart);
        if (result.code != ArcDone && !isInPart) return resultOf(result);
        return isInPart ? Result::InPart : Result::Done;
    }

    void offerOldPasswords(ArcOperation& operation) const {
        operation.password = m_oldPassword;
        operation.earlierPasswords = m_earlierPasswords;
    }

    // One that did not fit here may fit the next archive, and a script cannot give it again.
    void keepOldPasswords(const ArcOperation& operation, bool fitted) {
        if (!fitted && HasDisplay()) return;
        m_oldPassword = operation.password;
        m_earlierPasswords = operation.earlierPasswords;
    }

    std::vector<ArcFile> m_archives;
    std::vector<ArcFile> m_left, m_kept;  // those that are as they were, and those whose password is
    bool m_hasDeclinedKey = false;        // as for one operation
    std::optional<NewPassword> m_wanted;
    std::optional<std::string> m_oldPassword;     // of the archive before: it is tried first
    std::vector<std::string> m_earlierPasswords;  // others that may fit
    int m_exitCode = exitDone;
};

}  // namespace

int EncryptZipFromShell(CFromExt& job) {
    return EncryptionChanges(job.names).encrypt();
}

int DecryptZipFromShell(CFromExt& job) {
    return EncryptionChanges(job.names).decrypt();
}
