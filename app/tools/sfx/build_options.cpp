#include "app/tools/sfx/build_options.h"

#include <algorithm>

#include "app/archiver/entries.h"
#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/look/icon_picture.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/modules/icon_picker.h"
#include "common/modules/modules.h"
#include "common/modules/version_resource.h"
#include "common/settings/profile.h"
#include "common/text/names.h"

namespace {

constexpr int iconSize = 32;

// Nothing when it is missing; one that is too old is told of.
std::optional<Module> loadIconPicker() {
    ModuleTrouble trouble = ModuleTrouble::None;
    const auto picker = LoadArcLibrary(IconPickerName, "ReplaceIconGetVersion", IconPickerVersion, trouble);
    if (trouble == ModuleTrouble::TooOld) AppMessageBox(Tr(Str::MissingOrTooOld, "glyphswap.so"), Box::Warning);
    return picker;
}

SfxFormat formatOf(ArchiveTypeCode type) {
    return type == ArchiveTypeCode::Lzh   ? SfxFormat::Lzh
           : type == ArchiveTypeCode::Zip ? SfxFormat::Zip
                                          : SfxFormat::Cab;
}

// Where nobody can be asked, what was saved stands.
bool agrees(QWidget* owner, Str question, int icon) {
    return !HasDisplay() || AppMessageBox(question, Box::YesNo | icon, owner) == Button::Yes;
}

// False when the text had to be cut.
bool fitText(QWidget* owner, std::string& text, bool wide, size_t most, const char* page, const std::string& name) {
    const std::string cut = CutSfxText(text, wide, most);
    if (cut == text) return true;
    text = cut;
    AppMessageBox(Tr(Str::TextCutToLength, page, name, most), Box::Warning, owner);
    return false;
}

// "%Desktop%Setup" becomes "%Desktop%\Setup".
void normalizeExtractFolder(std::string& folder) {
    const size_t end = folder.starts_with('%') ? folder.find('%', 1) : folder.npos;
    if (end != folder.npos && end + 1 < folder.size() && folder[end + 1] != '\\' && folder[end + 1] != '/')
        folder.insert(end + 1, "\\");
}

}  // namespace

bool IsInfFile(std::string_view program) {
    return FoldCase(program).ends_with(".inf");
}

bool NamesArchivedFile(const ArcEntryMap& entries, std::string command, bool forWindows) {
    if (forWindows) std::ranges::replace(command, '\\', '/');
    const auto plain = [&](const std::string& text) { return forWindows ? FoldCase(text) : text; };
    command = plain(command) + ' ';
    for (uint32_t entry = 0; entry < entries.size(); ++entry) {
        if (!entries.isFolder(entry) && command.starts_with(plain(entries.path(entry)) + ' ')) return true;
    }
    return false;
}

CBudSfxSetOpt::CBudSfxSetOpt(const SfxKind& kind, StubImage& stub, const ArcEntryMap& entries)
    : kind(kind),
      entries(entries),
      versionRooms(stub.versionRooms()),
      named(kind.wide),
      savesDefault(GetProfileInt({"Option", "BudSfxDef"}) != 0),
      m_stub(stub) {
    const std::optional<Module> picker = kind.forWindows ? loadIconPicker() : std::nullopt;
    const auto measure = picker ? picker->function<decltype(GetSFXIconSize)>("GetSFXIconSize") : nullptr;
    const uint32_t slot = measure ? measure(kind.module.c_str()) : 0;
    if (slot == IconSlot16Colours || slot == IconSlot256Colours) m_iconSlot = slot;
}

std::optional<VersionTexts> CBudSfxSetOpt::versionTextsOf(const std::filesystem::path& program) const {
    auto found = ReadVersionTexts(program);
    if (!found) return std::nullopt;
    VersionTexts texts;
    for (size_t i = 0; i < texts.size(); ++i)
        texts[i] = CutSfxText((*found)[VersionFields[i].key], true, versionRooms[i]);
    return texts;
}

void CBudSfxSetOpt::load(const std::string& name, bool mayUseBlock) {
    settingName = name;
    options = {};
    options.block.wide = kind.wide;
    options.block.title = "Self-Extractor Setup";
    options.block.question = GetText(Str::StartInstallationQuestion);
    named.load(name, options, savesDefault, mayUseBlock);
    options.block.format = formatOf(kind.type);
    options.changesVersion &= savesDefault;
    m_icon.clear();
    if (!kind.forWindows) return;  // the rest stays as it is for the next Windows program

    if (!options.iconFile.empty() && hasIconSlot() && !ChooseIcon(nullptr, options.iconFile, options.iconIndex))
        options.iconFile.clear();
    const auto borrowed =
        options.versionSource == SfxOptions::OfFile ? versionTextsOf(options.versionFile) : std::nullopt;
    if (options.versionSource == SfxOptions::OfFile && !borrowed) {
        options.versionSource = SfxOptions::OfStub;
        options.versionFile.clear();
    }
    if (options.versionSource != SfxOptions::Saved)
        options.versionTexts = borrowed ? *borrowed : versionTextsOf(kind.module).value_or(VersionTexts());
}

void CBudSfxSetOpt::save(QWidget* owner) const {
    ShowSystemErrorBox(named.save(settingName, options), "自己解凍書庫の設定を保存できませんでした。", owner);
}

bool CBudSfxSetOpt::ChooseIcon(QWidget* owner, const std::string& file, int index) {
    const std::optional<Module> picker = hasIconSlot() ? loadIconPicker() : std::nullopt;
    const auto pick = picker ? picker->function<decltype(ShowIconListDialog)>("ShowIconListDialog") : nullptr;
    const auto size = picker ? picker->function<decltype(GetIconSize)>("GetIconSize") : nullptr;
    if (!pick || !size) return false;
    const std::filesystem::path path = GetProgramFolder() / file;  // a bare name means one of the stubs
    if (!IsThere(path)) {
        AppMessageBox(Tr(Str::NamedItemNotFound, file), Box::Warning, owner);
        return false;
    }
    std::string buffer(IconBufferSize, '\0');
    const int picked = pick(owner, path.c_str(), buffer.data(), index, options.iconIndex, m_iconSlot);
    if (picked < 0) return false;
    m_icon = buffer.substr(0, static_cast<size_t>(size()));
    options.iconFile = file;
    options.iconIndex = picked;
    return true;
}

QImage CBudSfxSetOpt::iconPicture() const {
    constexpr int mostBits = 8;
    IconImage image{iconSize, iconSize, mostBits, false, m_icon};
    if (m_icon.empty()) {
        const std::optional<Module> picker = hasIconSlot() ? loadIconPicker() : std::nullopt;
        const auto read = picker ? picker->function<decltype(GetIconImage)>("GetIconImage") : nullptr;
        if (!read || !read(kind.module.c_str(), 0, iconSize, mostBits, &image)) return {};
    }
    return IconPicture({image}, iconSize);
}

std::optional<int> CBudSfxSetOpt::checkAutoInstall(QWidget* owner) {
    SfxSettingsBlock& block = options.block;
    const char* const page = "自動インストール設定";
    if (!fitText(owner, block.title, block.wide, SfxTitleLength, page, "メッセージダイアログのタイトル"))
        return SfxControl::Title;
    if (!fitText(owner, block.question, block.wide, SfxQuestionLength, page, "自動インストール実行前のメッセージ"))
        return SfxControl::Question;
    if (!fitText(owner, block.program, block.wide, SfxProgramLength, page, "実行するファイル"))
        return SfxControl::Program;
    if (block.program.empty()) {
        AppMessageBox(Str::EnterFileToRun, Box::Warning, owner);
        return SfxControl::Program;
    }
    if (!NamesArchivedFile(entries, block.program, kind.forWindows)) {
        AppMessageBox(Tr(Str::FileToRunNotInArchive, block.program), Box::Error, owner);
        return SfxControl::Program;
    }
    if (!agrees(owner, Str::AutoInstallArchiveQuestion, Box::Question)) return SfxControl::AutoInstall;
    const bool mayUseTemp = !block.folder.empty() || agrees(owner, Str::NoTargetUseTempQuestion, Box::Warning);
    return mayUseTemp ? std::nullopt : std::optional<int>(SfxControl::Folder);
}

std::optional<int> CBudSfxSetOpt::CollectAndValidate(QWidget* owner) {
    SfxSettingsBlock& block = options.block;
    normalizeExtractFolder(block.folder);
    if (block.folder.find_first_of("*?\"<>|") != block.folder.npos) {
        AppMessageBox(Str::NameForbiddenCharacters, Box::Error, owner);
        return SfxControl::Folder;
    }
    if (!fitText(owner, block.folder, block.wide, SfxFolderLength, "基本設定", "解凍先")) return SfxControl::Folder;
    if (DecodeSfxText(EncodeSfxText(block.folder, block.wide, SfxFolderLength), block.wide) != block.folder) {
        AppMessageBox(Str::InvalidPathName, Box::Warning, owner);
        return SfxControl::Folder;
    }
    for (size_t i = 0; options.changesVersion && i < VersionFields.size(); ++i) {
        if (versionRooms[i] != 0 && !fitText(owner, options.versionTexts[i], true, versionRooms[i], "バージョン情報",
                                             GetText(VersionFields[i].name)))
            return SfxControl::ChangesVersion;
    }
    return options.autoInstall ? checkAutoInstall(owner) : std::nullopt;
}

bool CBudSfxSetOpt::RunAutomatic(QWidget* owner) {
    load(named.lastUsed(), true);
    if (!CollectAndValidate(owner)) return true;
    AppMessageBox(Str::SelfExtractorCancelledBadDefaults, Box::Error, owner);
    return false;
}

std::optional<SfxSettingsBlock> CBudSfxSetOpt::apply(QWidget* owner) {
    SfxSettingsBlock block = options.block;
    if (!options.autoInstall) {
        block.cleansUp = false;
        block.program = block.title = block.question = "";
    } else if (block.folder.empty()) {
        block.folder = "%temp%";  // only here: the saved choices also serve the next one, which may start nothing
    }
    block.x64Install = options.x64Install && IsInfFile(block.program);
    if (!kind.forWindows) return block;

    if (options.signs) block.crc = 0;
    if (options.changesVersion) m_stub.PatchVersionResource(options.versionTexts);
    const bool takesIcon = m_icon.empty() || m_stub.PatchIconImage(m_icon, m_iconSlot);
    if ((m_stub.PatchManifest(options.administrator) || !options.administrator) && takesIcon) return block;
    AppMessageBox(ToQString(kind.moduleName()) +
                      (takesIcon ? " には管理者権限を設定できません。" : " のアイコンは変更できません。"),
                  Box::Error, owner);
    return std::nullopt;
}
