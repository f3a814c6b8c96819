// The self-extractor from its start to its end: check, questions, extracting, the program, cleaning up.

#include <algorithm>

#include "sfx/stub/call.h"
#include "sfx/stub/crc32.h"
#include "sfx/stub/extraction.h"
#include "sfx/stub/start_program.h"
#include "sfx/stub/text.h"

namespace {

std::string decodeSetting(std::string_view stored, bool wide) {
    return wide ? FromUtf16(stored) : DecodeCp932(stored);
}

// Zero bytes that fill up the space before a signature may not be part of the sum, and their
// number is not known. So the last seven bytes are held back and then added one at a time until
// the sum matches. Of 1000 signed bytes 993 are read in pieces, and the sum may match after 993,
// 994 and so on up to 1000.
ExitCode checkCrc(const Stretch& archive, bool isSigned, uint32_t wanted, User& user) {
    constexpr size_t pieceSize = 256 * 1024, mostFilling = 7;
    const Stretch certain = archive.part(0, archive.size() - (isSigned ? std::min(archive.size(), mostFilling) : 0));
    uint32_t crc = 0;
    for (uint64_t at = 0; at < certain.size(); at += pieceSize) {
        crc = Crc32(crc, certain.read(at, pieceSize));
        if (!user.progress(at, certain.size())) return ExitCancelled;
    }
    for (uint64_t at = certain.size(); crc != wanted && at < archive.size(); ++at)
        crc = Crc32(crc, archive.read(at, 1));
    if (crc == wanted) return ExitDone;
    user.tellTrouble(std::string("CRC が一致しません。") + DamagedText);
    return ExitFailed;
}

// The folder that the settings name: "%Desktop%\Tools" has the macro "desktop" and the rest "/Tools".
struct NamedFolder {
    std::string macro, rest;

    explicit NamedFolder(std::string folder) : rest(std::move(folder)) {
        std::ranges::replace(rest, '\\', '/');
        // The search begins behind the first letter, so that a leading "%" is not taken for the
        // closing one. Without a second "%" the macro stays empty and the whole text is the rest.
        const size_t end = rest.find('%', 1);
        if (!rest.starts_with('%') || end == rest.npos) return;
        macro = LowerAscii(rest.substr(1, end - 1));
        rest.erase(0, end + 1);
    }
    bool isTemporary() const { return macro == "temp"; }
    // Nothing for a place that this system does not have.
    std::optional<std::string> resolve() const {
        // A drive such as "C:/Tools" means nothing outside Windows.
        if (macro.empty() && !OnWindows && rest.size() >= 2 && rest[1] == ':') return std::nullopt;
        if (macro.empty()) return AbsolutePath(rest.empty() ? "." : rest);
        const std::optional<std::string> special = isTemporary() ? CreatePrivateFolder() : SpecialFolder(macro);
        return special ? std::optional(*special + rest) : std::nullopt;
    }
};

// Not those of a CD, from which the program may have been started.
bool canHoldFolders(const std::string& folder) {
    // Tries it out instead of asking for permissions. If the folder cannot be made because it is
    // there already, that is as good.
    const std::string tried = folder + "/.extracting";
    if (!CreateFolder(tried)) return LeadsToFolder(tried);
    RemoveEntry(tried);
    return true;
}

// Keeps references to the call, the settings and the user, which must outlive it. The destination
// is its own.
class SelfExtractor {
public:
    SelfExtractor(const Call& call, const SfxSettingsBlock& settings, User& user)
        : m_call(call), m_settings(settings), m_user(user) {}

    int run(StubArchive& archive) {
        const bool installs = !m_settings.program.empty();
        if (installs && !m_settings.question.empty() && m_user.ask(m_settings.question) != User::Yes)
            return ExitCancelled;
        StubExtraction extraction(archive, m_user, m_settings.confirms);
        // Comes before the destination is opened, so a missing password leaves nothing behind
        // there.
        if (const ExitCode code = extraction.unlock(); code != ExitDone) return code;

        // Without a program to run, the setting has no effect and the files stay.
        bool cleansUp = installs && m_settings.cleansUp;
        ExitCode extracted = openDestination();
        const bool isOpen = extracted == ExitDone;
        if (isOpen) extracted = extraction.extractTo(m_destination);
        if (!cleansUp) m_destination.finishFolders();
        int code = extracted;
        // Has to come before the program starts, which may change the files.
        if (cleansUp) m_destination.noteWritten();
        if (extracted == ExitDone && installs)
            code = RunExtractedProgram(m_destination.folder(), m_settings.program, m_settings.x64Install, m_user,
                                       cleansUp);
        // A destination that did not open is cleaned up even without the setting, because a
        // private folder may have been made before the user cancelled.
        if (cleansUp || !isOpen) {
            CleanUp(m_destination, m_user);
        } else if (extracted == ExitDone) {
            if (m_settings.opensFolder && !m_user.isScript) ShowFolder(m_destination.folder());
            if (!installs) m_user.tellDone(PathAsUsersWriteIt(m_destination.folder()) + " に解凍しました。");
        }
        return code;
    }

private:
    // A folder from the call wins over the settings and is opened without questions. Otherwise the
    // folder of the settings is proposed, and the user may confirm or replace it.
    ExitCode openDestination() {
        if (!m_call.folder.empty()) return open(AbsolutePath(m_call.folder));
        const NamedFolder named(m_settings.folder);
        const std::optional<std::string> proposed = named.resolve();
        // For "%temp%\work" the proposal is the private folder with "/work" behind it. Cutting off
        // the rest gives the private folder itself, which is to be owned as a whole. This comes
        // before the first return, so that cleaning up knows of it.
        if (proposed && named.isTemporary())
            m_destination.own(proposed->substr(0, proposed->size() - named.rest.size()));
        if (!proposed && m_user.isScript) {
            m_user.tellTrouble("このシステムには " + m_settings.folder +
                               " がありません。-o で解凍先を指定してください。");
            return ExitFailed;
        }
        // The proposal has a value here, as a script without one was turned away above.
        if (m_user.isScript && m_settings.folder.empty() && !canHoldFolders(*proposed)) {
            m_user.tellTrouble(PathAsUsersWriteIt(*proposed) + " には書き込めません。-o で解凍先を指定してください。");
            return ExitFailed;
        }
        std::optional<std::string> folder = proposed;
        // Without a proposal the user is asked even if the settings do not want it, since there is
        // no folder to fall back on.
        if (m_settings.asksFolder || !proposed) {
            std::string shown = proposed.value_or(AbsolutePath("."));
            if (m_settings.folder.empty() && !m_user.isScript && !canHoldFolders(shown))
                shown = SpecialFolder("mydocuments").value_or(shown);
            folder = m_user.askFolder("解凍先のフォルダを指定してください。", shown);
        }
        if (!folder) return ExitCancelled;
        // Once the user has typed another folder, it is an ordinary one, even if the settings name
        // the temporary one.
        const bool isPrivate = named.isTemporary() && folder == proposed;
        if (!isPrivate) m_destination.removeWritten();
        folder = AbsolutePath(*folder);
        const bool asks = m_settings.confirms && !isPrivate && !LeadsToFolder(*folder);
        return asks && m_user.ask(PathAsUsersWriteIt(*folder) + " は存在しません。作成しますか？") != User::Yes
                   ? ExitCancelled
                   : open(*folder);
    }

    // Whoever ends first would delete what the other one still needs. Two double clicks start two.
    bool isOnlyOneIn(const std::string& folder) const {
        // Without cleaning up nothing is deleted, so several may run. The name is made from
        // program and folder, so the same program can still run in two folders at once.
        if (m_settings.program.empty() || !m_settings.cleansUp) return true;
        return ClaimName("sfx-" + std::to_string(Crc32(0, OwnProgramPath() + "\n" + folder)));
    }

    // The claim comes first, so that a second run does not touch the folder of the first.
    ExitCode open(const std::string& folder) {
        if (!isOnlyOneIn(folder)) {
            m_user.tellTrouble(PathAsUsersWriteIt(folder) +
                               "\nこのフォルダでは、同じプログラムがすでに実行中です。"
                               "終了してから、もう一度実行してください。");
            return ExitFailed;
        }
        if (m_destination.open(folder)) return ExitDone;
        m_user.tellTrouble(PathAsUsersWriteIt(folder) + "\n" + m_destination.trouble());
        return ExitFailed;
    }

    const Call& m_call;
    const SfxSettingsBlock& m_settings;
    User& m_user;
    Destination m_destination;
};

}  // namespace

int RunProgram(const std::vector<std::string>& arguments) {
    int told = ExitDone;
    const std::optional<Call> call = ReadCall(arguments, told);
    if (!call) return told;
    const std::unique_ptr<Input> file = OpenInput(OwnProgramPath());
    // Makes a User with the program's own name, as the title is known only after the settings have
    // been read.
    const auto refuse = [&](const std::string& reason) {
        User(OwnProgramName(), call->isScript).tellTrouble(reason);
        return ExitFailed;
    };
    if (!file) return refuse(LastSystemError());
    // The stretch refers to the file without owning it, so the file must stay open until the run
    // ends.
    const Payload payload = PayloadOf(*file);
    const auto settings = ParseSfxSettings(payload.bytes.read(0, WideSfxBlockSize), decodeSetting);
    if (!settings) return refuse(payload.bytes.size() ? DamagedText : "このプログラムには書庫が含まれていません。");

    User user(settings->title.empty() ? OwnProgramName() : settings->title, call->isScript);
    const Stretch bytes = payload.bytes.part(settings->size());
    // A CRC of 0 in the settings means that there is none to check.
    if (settings->crc != 0) {
        if (const ExitCode code = checkCrc(bytes, payload.isSigned, settings->crc, user); code != ExitDone) return code;
    }
    const std::unique_ptr<StubArchive> archive = OpenStubArchive(settings->format, bytes);
    if (archive) return SelfExtractor(*call, *settings, user).run(*archive);
    user.tellTrouble(DamagedText);
    return ExitFailed;
}
