#pragma once

#include <atomic>
#include <cstdint>
#include <string>

class QWidget;

// What the update module, freshkit.so, exports for updates; docs/updates.md describes the site. Functions that take an
// owner belong to the window's thread. They show a progress dialog, which Escape stops, and tell their failures.

#define FRESHKIT_EXPORT extern "C" __attribute__((visibility("default")))

struct DownloadItem {
    char location[128];  // host, path and file name, without the scheme; may begin with "/"
    char date[20];       // of the version line; the module does not read it
    uint32_t size;       // 0: not known
};
static_assert(sizeof(DownloadItem) == 152);

// What the user was offered, by the names of docs/updates.md.
struct OfferedPackage {
    const char* name;     // "kavoro", "zelbor.so"
    const char* version;  // of the version line
    bool isBeta;
};

// What the buffer of CheckLatestVersion names when it is called.
namespace VersionPage {
constexpr char Release[] = "", Beta[] = "betaarm64.htm", Modules[] = "software.htm", Ftp[] = "add_modulearm64.htm";
constexpr int Room = 1024;
constexpr int LibraryListRoom = 4096;  // a buffer of this length or more gets the list of libraries instead
}  // namespace VersionPage

FRESHKIT_EXPORT uint16_t FreshkitGetVersion();

// 1 when the buffer holds the page's version lines, each ended by "\n". Only the release page must have some: another
// one that is empty or that the site lacks gives 1 and an empty buffer. Without an owner nothing is shown.
FRESHKIT_EXPORT int CheckLatestVersion(QWidget* owner, char* text, int length);
// The same for a worker, which `stop` ends within a moment. After a failure the buffer holds the reason in words.
FRESHKIT_EXPORT int CheckLatestVersionQuietly(char* text, int length, const std::atomic<bool>* stop);

// The version lines of the libraries' own pages. `names` are zero-ended texts with an empty one after the last; null
// means the usual libraries. Giving names makes the next downloads install without further questions.
FRESHKIT_EXPORT int CheckLatestArcLibVersion(QWidget* owner, char* output, int size, const char* names);

FRESHKIT_EXPORT void GetFix_txt(QWidget* owner, const char* location, char* output, int size);  // change notes
FRESHKIT_EXPORT int Conncet(const char* address);  // whether it can be opened; blocks for up to three seconds

// Downloads and checks the packages, then saves or installs them as the user chooses. 1 when all of that went well. A
// count of -1 means one item, handled by the settings whatever CheckLatestArcLibVersion was asked before.
FRESHKIT_EXPORT int Download(QWidget* owner, DownloadItem* items, int count);
// The same for one item, handled by the settings. It is installed only when its signed description says that it is what
// was offered.
FRESHKIT_EXPORT int DownloadOffered(QWidget* owner, const DownloadItem* item, const OfferedPackage* offer);

// Host and folder of the maker's pages in the user's language, ending in "/"; empty when the build names no host.
std::string WebFolder();
// The same for the libraries: the setting ArcLibSite1, else the maker's site.
std::string LibraryFolderOnSite();
