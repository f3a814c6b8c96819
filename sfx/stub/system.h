#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// What a self-extractor needs of the system it runs on; sfx/linux/ and sfx/windows/ each have all of it. Texts are
// UTF-8, and paths have "/" between their parts. After a failure LastSystemError tells the reason.

extern const bool OnWindows;
std::string LastSystemError();
bool LastErrorIsAboutName();  // another name might have been taken

std::string DecodeCp932(std::string_view bytes);      // empty when they are no text of that code page
std::string EncodeCp932(std::string_view text);       // empty when it lacks a character
std::string InSmallLetters(const std::string& name);  // on Linux only those of ASCII

// --- files

class Input {
public:
    virtual ~Input() = default;
    virtual uint64_t size() const = 0;
    virtual bool readAt(uint64_t at, char* buffer, size_t length) const = 0;  // all of it, or false
};
std::unique_ptr<Input> OpenInput(const std::string& path);  // null when it cannot be read

constexpr int64_t NoSeconds = INT64_MIN;
// Windows counts steps of 100 ns since 1601.
constexpr int64_t WindowsStepsPerSecond = 10'000'000, WindowsSecondsBefore1970 = 11'644'473'600;
constexpr int64_t SecondsOfWindowsTime(uint64_t steps) {
    return steps ? static_cast<int64_t>(steps / WindowsStepsPerSecond) - WindowsSecondsBefore1970 : NoSeconds;
}
constexpr uint32_t DosReadOnly = 0x01, DosHidden = 0x02, DosSystem = 0x04, DosFolder = 0x10, DosArchive = 0x20;
struct FileFacts {
    int64_t written = NoSeconds;  // since 1970
    uint32_t mode = 0;            // Unix; 0: not known
    uint32_t attributes = 0;      // DOS
};

// A file that did not exist before; no link is followed to make it. Nobody takes for whole what a killed program
// leaves: on Linux it has its name only when it is complete, and Windows removes it.
class NewFile {
public:
    NewFile(const std::string& path, const FileFacts& facts);
    ~NewFile();  // nothing stays of it unless finish() succeeded
    NewFile(const NewFile&) = delete;
    NewFile& operator=(const NewFile&) = delete;

    explicit operator bool() const { return m_handle != -1; }
    bool write(std::string_view bytes);
    bool finish();

private:
    std::string m_path;
    FileFacts m_facts;
    intptr_t m_handle = -1;
    std::string m_unfinished;  // the path that is to be removed should it not get complete
};

enum class PathKind { Nothing, File, Folder, Link };
PathKind KindOfPath(const std::string& path);  // of the thing itself, not of what a link leads to
bool HasExactName(const std::string& path);    // not only one that the disk takes for it, as "A" for "a"
bool LeadsToFolder(const std::string& path);
int64_t WrittenAt(const std::string& path);  // in the system's own small steps; NoSeconds when nothing is there
bool CreateFolder(const std::string& path, const FileFacts& facts = {});
void SetFolderFacts(const std::string& path, const FileFacts& facts);
bool CreateLink(const std::string& path, const std::string& target);  // on Windows a file that holds the target
bool RenameOver(const std::string& from, const std::string& to);
void RemoveEntry(const std::string& path);  // a file, a link or an empty folder

// --- places and programs

std::string OwnProgramPath();
// Holds the name, of at most 100 bytes, until this program ends. False: another running one has it.
bool ClaimName(const std::string& name);
std::string AbsolutePath(const std::string& path);
// "desktop", "mydocuments", "programfiles", "systemdir" or "windir". Nothing where the system has no such folder.
std::optional<std::string> SpecialFolder(std::string_view name);
std::optional<std::string> CreatePrivateFolder();  // new and empty, among the temporary files

struct ProgramStart {
    std::string path, arguments, folder;
    bool x64Install = false;
};
struct ProgramEnd {
    int code = 0;
    bool handedOver = false;  // a document, to a program of the user's that may go on working with it
    bool refused = false;     // a document that no program has opened
};
std::optional<ProgramEnd> RunAndWait(const ProgramStart& start);  // nothing when it did not start
void ShowFolder(const std::string& folder);
