/*
 * Carries out the stub's file work on Windows, with paths passed through LongPath to the wide
 * functions. A NewFile is created under its name, written, and made permanent by finish; until
 * then it is marked to vanish on closing, and the destructor removes what is left. Folders get
 * their time and attributes separately from their creation. LastSystemError words the thread's
 * latest error, so it must be called before another system call replaces that.
 */
#include <windows.h>

#include <algorithm>
#include <utility>

#include "sfx/stub/system.h"
#include "sfx/windows/wide.h"

namespace {

constexpr DWORD keptAttributes = DosReadOnly | DosHidden | DosSystem;

HANDLE handleOf(intptr_t number) {
    return reinterpret_cast<HANDLE>(number);
}

void setWriteTime(HANDLE file, int64_t seconds) {
    if (seconds == NoSeconds) return;
    // FILETIME counts steps of 100 nanoseconds from 1601, so the start is shifted before scaling.
    const uint64_t steps = static_cast<uint64_t>(seconds + WindowsSecondsBefore1970) * WindowsStepsPerSecond;
    const FILETIME time = {static_cast<DWORD>(steps), static_cast<DWORD>(steps >> 32)};
    SetFileTime(file, nullptr, nullptr, &time);
}

// Whether Windows removes the file when its handle is closed, also because the program was killed.
bool setGoesWhenClosed(HANDLE file, bool goes) {
    FILE_DISPOSITION_INFO disposition{goes};
    return SetFileInformationByHandle(file, FileDispositionInfo, &disposition, sizeof disposition);
}

class FileInput : public Input {
public:
    explicit FileInput(HANDLE file) : m_file(file) {}
    ~FileInput() override { CloseHandle(m_file); }
    uint64_t size() const override {
        LARGE_INTEGER length{};
        GetFileSizeEx(m_file, &length);
        return length.QuadPart;
    }
    bool readAt(uint64_t at, char* buffer, size_t wanted) const override {
        // Each read carries its own place and does not depend on where the last one ended: 5 GiB
        // is 0x140000000, which gives Offset 0x40000000 and OffsetHigh 1.
        OVERLAPPED place{};
        place.Offset = static_cast<DWORD>(at);
        place.OffsetHigh = static_cast<DWORD>(at >> 32);
        DWORD got = 0;
        // Fewer bytes than wanted count as failure; nothing wanted succeeds anywhere, even at the
        // end.
        return wanted == 0 || (ReadFile(m_file, buffer, static_cast<DWORD>(wanted), &got, &place) && got == wanted);
    }

private:
    HANDLE m_file;
};

}  // namespace

const bool OnWindows = true;

std::string LastSystemError() {
    wchar_t text[512];
    const DWORD length =
        FormatMessageW(FORMAT_MESSAGE_FROM_SYSTEM | FORMAT_MESSAGE_IGNORE_INSERTS | FORMAT_MESSAGE_MAX_WIDTH_MASK,
                       nullptr, GetLastError(), 0, text, ARRAYSIZE(text), nullptr);
    return FromWide({text, length});
}

bool LastErrorIsAboutName() {
    return GetLastError() == ERROR_INVALID_NAME || GetLastError() == ERROR_FILENAME_EXCED_RANGE;
}

std::unique_ptr<Input> OpenInput(const std::string& path) {
    const HANDLE file = CreateFileW(LongPath(path).c_str(), GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_DELETE, nullptr,
                                    OPEN_EXISTING, FILE_FLAG_SEQUENTIAL_SCAN, nullptr);
    return file == INVALID_HANDLE_VALUE ? nullptr : std::make_unique<FileInput>(file);
}

NewFile::NewFile(const std::string& path, const FileFacts& facts) : m_path(path), m_facts(facts) {
    const DWORD flags = DosArchive | FILE_FLAG_OPEN_REPARSE_POINT;
    // CREATE_NEW fails when the name is taken, so nothing is overwritten. DELETE access is needed
    // to set the mark.
    m_handle = reinterpret_cast<intptr_t>(
        CreateFileW(LongPath(path).c_str(), GENERIC_WRITE | DELETE, 0, nullptr, CREATE_NEW, flags, nullptr));
    // m_unfinished stays empty here, or the destructor would remove the entry that was already
    // there.
    if (!*this) return;
    m_unfinished = path;
    setGoesWhenClosed(handleOf(m_handle), true);
}

NewFile::~NewFile() {
    // Closed first: the file was opened without sharing and could not be removed while open.
    if (m_handle != -1) CloseHandle(handleOf(m_handle));
    if (!m_unfinished.empty()) RemoveEntry(m_unfinished);
}

bool NewFile::write(std::string_view bytes) {
    // A write may take fewer bytes than offered; the rest is offered again.
    for (DWORD done = 0; !bytes.empty(); bytes.remove_prefix(done)) {
        if (!WriteFile(handleOf(m_handle), bytes.data(), static_cast<DWORD>(bytes.size()), &done, nullptr))
            return false;
    }
    return true;
}

bool NewFile::finish() {
    setWriteTime(handleOf(m_handle), m_facts.written);
    const bool stays = setGoesWhenClosed(handleOf(m_handle), false);
    // The exchange keeps the destructor from closing the handle twice. Returning before
    // m_unfinished is cleared leaves the removal to it.
    if (!CloseHandle(handleOf(std::exchange(m_handle, -1)))) return false;
    // If the mark could not be taken back, the file may have vanished on closing; if it is still
    // there, it counts as finished.
    if (!stays && KindOfPath(m_path) == PathKind::Nothing) return false;  // some disks never let it go by itself
    m_unfinished.clear();
    // Not before: a read-only file would not go.
    if (const DWORD kept = m_facts.attributes & keptAttributes)
        SetFileAttributesW(LongPath(m_path).c_str(), kept | DosArchive);
    return true;
}

// Folders that a cloud service keeps are reparse points too, but lead nowhere else.
PathKind KindOfPath(const std::string& path) {
    const std::wstring wide = LongPath(path);
    const DWORD attributes = GetFileAttributesW(wide.c_str());
    if (attributes == INVALID_FILE_ATTRIBUTES) return PathKind::Nothing;
    if (attributes & FILE_ATTRIBUTE_REPARSE_POINT) {
        // The search puts the reparse tag into dwReserved0. Symbolic links and junctions have
        // surrogate tags; an entry whose tag cannot be found out counts as a link.
        WIN32_FIND_DATAW found{};
        const HANDLE search = FindFirstFileW(wide.c_str(), &found);
        if (search == INVALID_HANDLE_VALUE) return PathKind::Link;
        FindClose(search);
        if (found.dwReserved0 == 0 || IsReparseTagNameSurrogate(found.dwReserved0)) return PathKind::Link;
    }
    return attributes & DosFolder ? PathKind::Folder : PathKind::File;
}

// Windows usually finds names regardless of case, but the search returns the stored spelling: for
// "a/Readme" with README on the disk this is false.
bool HasExactName(const std::string& path) {
    WIN32_FIND_DATAW found{};
    const HANDLE search = FindFirstFileW(LongPath(path).c_str(), &found);
    if (search == INVALID_HANDLE_VALUE) return false;
    FindClose(search);
    return FromWide(found.cFileName) == path.substr(path.rfind('/') + 1);
}

// Unlike KindOfPath, this says yes to a link to a folder, since the link carries the folder
// attribute too.
bool LeadsToFolder(const std::string& path) {
    const DWORD attributes = GetFileAttributesW(LongPath(path).c_str());
    return attributes != INVALID_FILE_ATTRIBUTES && attributes & DosFolder;
}

int64_t WrittenAt(const std::string& path) {
    WIN32_FILE_ATTRIBUTE_DATA facts{};
    if (!GetFileAttributesExW(LongPath(path).c_str(), GetFileExInfoStandard, &facts)) return NoSeconds;
    return static_cast<int64_t>(uint64_t{facts.ftLastWriteTime.dwHighDateTime} << 32 |
                                facts.ftLastWriteTime.dwLowDateTime);
}

// Fails when the folder exists already. The facts are left to SetFolderFacts.
bool CreateFolder(const std::string& path, const FileFacts&) {
    return CreateDirectoryW(LongPath(path).c_str(), nullptr);
}

// Belongs after the folder's contents, since creating entries in it would change its time again.
void SetFolderFacts(const std::string& path, const FileFacts& facts) {
    const std::wstring wide = LongPath(path);
    const HANDLE folder =
        CreateFileW(wide.c_str(), FILE_WRITE_ATTRIBUTES, FILE_SHARE_READ | FILE_SHARE_WRITE, nullptr, OPEN_EXISTING,
                    FILE_FLAG_BACKUP_SEMANTICS | FILE_FLAG_OPEN_REPARSE_POINT, nullptr);
    if (folder == INVALID_HANDLE_VALUE) return;
    setWriteTime(folder, facts.written);
    CloseHandle(folder);
    if (facts.attributes & keptAttributes) SetFileAttributesW(wide.c_str(), facts.attributes & keptAttributes);
}

// Writes an ordinary file whose contents are the target, so KindOfPath calls it a File.
bool CreateLink(const std::string& path, const std::string& target) {
    NewFile file(path, {});
    return file && file.write(target) && file.finish();
}

bool RenameOver(const std::string& from, const std::string& to) {
    const std::wstring target = LongPath(to);
    if (KindOfPath(to) == PathKind::File) SetFileAttributesW(target.c_str(), DosArchive);  // it may be read-only
    return MoveFileExW(LongPath(from).c_str(), target.c_str(), MOVEFILE_REPLACE_EXISTING);
}

void RemoveEntry(const std::string& path) {
    const std::wstring wide = LongPath(path);
    // RemoveDirectoryW takes empty folders and links to folders, DeleteFileW files and links to
    // files. A folder with contents stays; a file may have been read-only and is tried again
    // without its attributes.
    if (RemoveDirectoryW(wide.c_str()) || DeleteFileW(wide.c_str()) || KindOfPath(path) != PathKind::File) return;
    SetFileAttributesW(wide.c_str(), FILE_ATTRIBUTE_NORMAL);
    DeleteFileW(wide.c_str());
}

std::string OwnProgramPath() {
    // Room for the longest path Windows knows, 32,767 characters and a zero; a failure gives
    // length 0 and so an empty path.
    std::wstring path(32768, L'\0');
    path.resize(GetModuleFileNameW(nullptr, path.data(), static_cast<DWORD>(path.size())));
    return FromWidePath(path);
}
