#pragma once

#include <cstdint>

class QWidget;

// The pages of the options dialog, one bit each. Bits are joined to masks.
namespace OptionsPage {
constexpr uint32_t Colours = 0x1, Tabs = 0x2, Window = 0x4, Themes = 0x8;
constexpr uint32_t DefaultFolders = 0x10, WorkFolders = 0x20;
constexpr uint32_t Editor = 0x40, Setup = 0x80, FileManager = 0x100, Scanner = 0x200, DiscWriter = 0x400;
constexpr uint32_t Extraction = 0x800;
constexpr uint32_t Compression = 0x1000, Exclusion = 0x2000, Office = 0x4000;
constexpr uint32_t Shell = 0x8000, Associations = 0x10000;
constexpr uint32_t Update = 0x20000, Proxy = 0x40000, UpdateDetails = 0x80000;
constexpr uint32_t FtpHosts = 0x100000, Signing = 0x200000, Custom = 0x400000, General = 0x800000;

constexpr uint32_t ShownLast = 0;  // as a start page
constexpr uint32_t All = UINT32_MAX;
constexpr uint32_t WithoutWindow = DefaultFolders | WorkFolders | Extraction | Compression | Exclusion | Office | Shell;
constexpr uint32_t ForCompression = WithoutWindow | General;
constexpr uint32_t ForShell = WithoutWindow | Associations;
constexpr uint32_t ForUpdates = Update | Proxy | UpdateDetails;
}  // namespace OptionsPage

// Runs the options dialog with the pages of `mask` and returns the bits of the pages that were stored, be it by OK or
// by an Apply before Cancel. Open windows learn of changes by CKAVOROApp::settingsApplied.
uint32_t ShowOptions(QWidget* owner, uint32_t startPage = OptionsPage::ShownLast, uint32_t mask = OptionsPage::All);

// The dialog lies above most of its callers, so the program names it at its start: RunOptionsDialog of app/options.
using OptionsOpener = uint32_t (*)(QWidget* owner, uint32_t startPage, uint32_t mask);
void SetOptionsOpener(OptionsOpener opener);
