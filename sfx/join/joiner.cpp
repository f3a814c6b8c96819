// restore.dat: the Windows program in front of a split file's first piece, which puts the pieces together again. Behind
// its end it finds 272 bytes, with numbers in little-endian order, and the first piece, unless that is a file of its
// own:
//
//     0  216  name, in the old code page
//   216    4  number of pieces
//   224    8  size of the whole file
//   232    4  DOS attributes
//   236   24  times of creation, reading and writing
//   264    8  CRC-32; 0: none

#include <windows.h>

#include "common/archives/bytes.h"
#include "sfx/stub/call.h"
#include "sfx/stub/crc32.h"
#include "sfx/stub/destination.h"
#include "sfx/stub/own_file.h"
#include "sfx/stub/safe_names.h"
#include "sfx/stub/text.h"
#include "sfx/stub/user.h"
#include "sfx/windows/wide.h"

namespace {

constexpr size_t headerSize = 272, nameRoom = 216, mostPieces = 999;
constexpr const char* damagedText = "分割ファイルが壊れています。";

struct SplitFile {
    std::string name;
    uint32_t pieces = 0, attributes = 0, crc = 0;  // a CRC of 0 is not checked
    uint64_t size = 0;
    FILETIME times[3] = {};  // made, read, written
};

std::optional<SplitFile> readHeader(const std::string& bytes) {
    ByteReader reader(bytes);
    SplitFile file;
    const std::string_view name = reader.text(nameRoom);
    file.name = SafeRelativePath(FromStoredName(name.substr(0, name.find('\0'))), OnWindows).value_or("");
    file.pieces = reader.u32();
    reader.skip(4);
    file.size = reader.u64();
    file.attributes = reader.u32();
    for (FILETIME& time : file.times) time = {reader.u32(), reader.u32()};
    reader.skip(4);
    file.crc = static_cast<uint32_t>(reader.u64());
    const bool isName = !file.name.empty() && file.name.find('/') == file.name.npos;
    return reader.ok() && isName && file.pieces <= mostPieces ? std::optional(file) : std::nullopt;
}

// "report_001.exe" holds the first piece, "__report.exe" none. When it was renamed, the joined file's name has to do.
std::string stemOfPieces(const SplitFile& file, bool holdsPiece) {
    const std::string own = OwnProgramName(), lowered = LowerAscii(own);
    if (holdsPiece && lowered.ends_with("_001.exe")) return own.substr(0, own.size() - 8);
    if (!holdsPiece && own.starts_with("__") && lowered.ends_with(".exe")) return own.substr(2, own.size() - 6);
    return file.name.substr(0, file.name.rfind('.'));
}

class Joiner {
public:
    Joiner(const SplitFile& file, const Stretch& firstPiece, User& user)
        : m_file(file), m_user(user), m_pieces{firstPiece} {}

    bool findPieces(const std::string& folder) {
        uint64_t size = m_pieces[0].size();
        const std::string stem = stemOfPieces(m_file, size > 0);
        for (uint32_t number = size > 0 ? 2 : 1; number <= m_file.pieces; ++number) {
            const std::string name = stem + "." + std::to_string(1000 + number).substr(1);
            const Input* const input = m_inputs.emplace_back(OpenInput(folder + name)).get();
            if (!input) return m_user.tellTrouble(name + " が見つかりません。"), false;
            m_pieces.push_back({*input, 0, input->size()});
            size += input->size();
        }
        if (size != m_file.size) m_user.tellTrouble(damagedText);
        return size == m_file.size;
    }

    ExitCode joinIn(const std::string& folder) {
        Destination destination;
        if (!destination.open(folder)) return m_user.tellTrouble(folder + "\n" + destination.trouble()), ExitFailed;
        const std::string place = destination.placeOf(m_file.name);
        const bool replaces = KindOfPath(place) != PathKind::Nothing;
        if (replaces && m_user.ask(m_file.name + " は既に存在します。上書きしますか？") != User::Yes)
            return ExitCancelled;
        const FileFacts facts{.attributes = m_file.attributes};
        if (!destination.makeFile(m_file.name, facts, replaces, [&](NewFile& out) { return copyTo(out); })) {
            if (!m_cancelled)
                m_user.tellTrouble(m_isDamaged ? damagedText : m_file.name + "\n" + destination.trouble());
            return m_cancelled ? ExitCancelled : ExitFailed;
        }
        setTimes(place);
        m_user.tellDone(m_file.name + " を復元しました。");
        return ExitDone;
    }

private:
    bool copyTo(NewFile& out) {
        constexpr size_t step = 256 * 1024;
        uint32_t crc = 0;
        uint64_t done = 0;
        for (const Stretch& piece : m_pieces) {
            for (uint64_t at = 0; at < piece.size(); at += step) {
                const std::string bytes = piece.read(at, step);
                m_cancelled = !m_user.progress(done += bytes.size(), m_file.size);
                if (bytes.empty() || m_cancelled || !out.write(bytes)) return false;
                if (m_file.crc != 0) crc = Crc32(crc, bytes);
            }
        }
        m_isDamaged = crc != m_file.crc;
        return !m_isDamaged;
    }

    void setTimes(const std::string& place) const {
        const HANDLE made =
            CreateFileW(LongPath(place).c_str(), FILE_WRITE_ATTRIBUTES, 0, nullptr, OPEN_EXISTING, 0, nullptr);
        if (made == INVALID_HANDLE_VALUE) return;
        SetFileTime(made, &m_file.times[0], &m_file.times[1], &m_file.times[2]);
        CloseHandle(made);
    }

    const SplitFile& m_file;
    User& m_user;
    std::vector<std::unique_ptr<Input>> m_inputs;
    std::vector<Stretch> m_pieces;
    bool m_cancelled = false, m_isDamaged = false;
};

}  // namespace

int RunProgram(const std::vector<std::string>& arguments) {
    int told = ExitDone;
    const std::optional<Call> call = ReadCall(arguments, told);
    if (!call) return told;
    User user(OwnProgramName(), call->isScript);
    const std::string path = OwnProgramPath(), ownFolder = path.substr(0, path.rfind('/') + 1);
    const std::unique_ptr<Input> own = OpenInput(path);
    if (!own) return user.tellTrouble(LastSystemError()), ExitFailed;
    const Stretch payload = PayloadOf(*own).bytes;
    const std::optional<SplitFile> file = readHeader(payload.read(0, headerSize));
    if (!file) return user.tellTrouble(damagedText), ExitFailed;

    Joiner joiner(*file, payload.part(headerSize), user);
    if (!joiner.findPieces(ownFolder)) return ExitFailed;
    const std::optional<std::string> folder =
        call->folder.empty() ? user.askFolder(file->name + " を復元するフォルダを指定してください。", ownFolder)
                             : call->folder;
    return folder ? joiner.joinIn(AbsolutePath(*folder)) : ExitCancelled;
}
