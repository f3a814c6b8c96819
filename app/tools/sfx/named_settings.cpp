#include "app/tools/sfx/named_settings.h"

#include <charconv>

#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/files/ini_file.h"
#include "common/files/safe_file.h"
#include "common/files/whole_file.h"
#include "common/settings/profile.h"
#include "common/text/coding.h"
#include "common/text/names.h"

namespace {

constexpr std::string_view byteOrderMark = "\xFF\xFE";

std::error_code writeFile(const std::filesystem::path& path, std::string_view bytes) {
    std::error_code reason;
    SafeFile file(path, reason);
    if (file && file.write(bytes, reason)) file.commit(reason);
    return reason;
}

// One section. An empty value counts as missing, and of a number only the first character.
struct Section {
    const IniFile& file;
    const std::string& name;

    std::string text(const char* key) const { return file.get(name, key); }
    int digit(const char* key, int otherwise) const {
        const std::string value = text(key);
        return value.empty() ? otherwise : value[0] >= '0' && value[0] <= '9' ? value[0] - '0' : 0;
    }
};

void readChoices(const Section& from, SfxOptions& options) {
    SfxSettingsBlock& block = options.block;
    block.folder = CutSfxText(from.text("ExtractDir"), block.wide, SfxFolderLength);
    block.program = CutSfxText(from.text("ExectiveName"), block.wide, SfxProgramLength);
    block.confirms = from.digit("OverWriteMes", 1);
    block.opensFolder = from.digit("Explorer", 1);
    block.cleansUp = !from.digit("AfterClean", 0);
    block.asksFolder = from.digit("ShowSfxDlg", 1);
    options.autoInstall = from.digit("AutoSfx", 0);
    block.crc = from.digit("CheckCRC", 0) != 0;
    options.administrator = from.digit("UAC", 0);
    options.signs = from.digit("CodeSigning", 0);
    options.x64Install = from.digit("Wow64Redirect", 0);
    block.title = CutSfxText(from.text("MsgTitle"), block.wide, SfxTitleLength);
    block.question = CutSfxText(from.text("ExtractMsg"), block.wide, SfxQuestionLength);
}

void readResources(const Section& from, SfxOptions& options) {
    // The file's name may hold commas too.
    options.iconFile = from.text("SfxIcon");
    options.iconIndex = 0;
    const size_t comma = options.iconFile.rfind(',');
    const char* const end = options.iconFile.data() + options.iconFile.size();
    if (comma != std::string::npos && std::from_chars(&options.iconFile[comma + 1], end, options.iconIndex).ptr == end)
        options.iconFile.resize(comma);

    options.changesVersion = from.digit("BudSfxVerStr", 0);
    const int source = from.digit("BudSfxVersionFlags", SfxOptions::OfStub);
    options.versionSource = source <= SfxOptions::OfFile ? SfxOptions::VersionSource(source) : SfxOptions::OfStub;
    options.versionFile = from.text("BudSfxVerResFile");
    for (size_t i = 0; i < VersionFields.size(); ++i) options.versionTexts[i] = from.text(VersionFields[i].settingsKey);
}

// While there is no file, icon and version texts are taken from the general settings.
IniFile generalSettings(const std::string& name) {
    IniFile file;
    file.set(name, "SfxIcon", GetProfileString({"Option", "SfxIcon"}));
    file.set(name, "BudSfxVerStr", std::to_string(GetProfileInt({"Option", "BudSfxVerStr"})));
    file.set(name, "BudSfxVersionFlags", std::to_string(GetProfileInt({"Option", "BudSfxVersionFlags"})));
    file.set(name, "BudSfxVerResFile", GetProfileString({"Option", "BudSfxVerResFile"}));
    file.set(name, "BudSfxVersion", GetProfileString({"Option", "BudSfxVersion"}));
    file.set(name, "BudSfxVerDesc", GetProfileString({"Option", "BudSfxVerDesc"}));
    file.set(name, "BudSfxVerCopy", GetProfileString({"Option", "BudSfxVerCopy"}));
    file.set(name, "BudSfxVerCompany", GetProfileString({"Option", "BudSfxVerCompany"}));
    file.set(name, "BudSfxVerComments", GetProfileString({"Option", "BudSfxVerComments"}));
    return file;
}

void writeSection(IniFile& file, const std::string& name, const SfxOptions& options) {
    const SfxSettingsBlock& block = options.block;
    const auto text = [&](const char* key, const std::string& value) { file.set(name, key, value); };
    const auto number = [&](const char* key, int value) { text(key, std::to_string(value)); };
    text("ExtractDir", block.folder);
    text("ExectiveName", block.program);
    number("OverWriteMes", block.confirms);
    number("Explorer", block.opensFolder);
    number("AfterClean", !block.cleansUp);
    number("ShowSfxDlg", block.asksFolder);
    number("AutoSfx", options.autoInstall);
    number("CheckCRC", block.crc != 0 && !options.signs);
    number("UAC", options.administrator);
    number("CodeSigning", options.signs);
    number("Wow64Redirect", options.x64Install);
    text("MsgTitle", block.title);
    text("ExtractMsg", block.question);
    text("SfxIcon", options.iconFile.empty() ? "" : options.iconFile + "," + std::to_string(options.iconIndex));
    number("BudSfxVerStr", options.changesVersion);
    number("BudSfxVersionFlags", options.versionSource);
    for (size_t i = 0; i < VersionFields.size(); ++i) text(VersionFields[i].settingsKey, options.versionTexts[i]);
    text("BudSfxVerResFile", options.versionFile);
}

}  // namespace

SfxNamedSettings::SfxNamedSettings(bool wide)
    : m_wide(wide),
      m_mainSection(wide ? "BudSfxW" : "BudSfx"),
      m_file(UserFolder(UserPlace::Data) / (wide ? "budsfxW.ini" : "budsfx.ini")),
      m_blockFile(std::filesystem::path(m_file).replace_extension(".cfg")) {}

IniFile SfxNamedSettings::read() const {
    std::error_code ignored;  // told when it is to be written
    return IniFile::load(m_file, ignored).value_or(IniFile());
}

std::error_code SfxNamedSettings::change(const std::function<void(IniFile&)>& edit) const {
    std::error_code reason;
    std::optional<IniFile> file = IniFile::load(m_file, reason);
    if (!file) return reason;
    edit(*file);
    const std::string bytes = file->toBytes();
    if (m_wide) return writeFile(m_file, bytes);
    return writeFile(m_file, EncodeText(DecodeSfxText(bytes.substr(byteOrderMark.size()), true), TextCoding::Old));
}

std::string SfxNamedSettings::lastUsed() const {
    const std::string name = read().get(m_mainSection, "Default");
    return name.empty() ? GetText(Str::StandardSettings) : name;
}

std::vector<std::string> SfxNamedSettings::names() const {
    std::vector<std::string> names = read().sections();
    std::erase_if(names, [&](const std::string& name) { return EqualNoCase(name, m_mainSection); });
    return names;
}

void SfxNamedSettings::load(const std::string& name, SfxOptions& options, bool choices, bool mayUseBlock) const {
    const bool exists = IsThere(m_file);
    if (!exists && m_wide) writeFile(m_file, byteOrderMark);
    const IniFile file = exists ? read() : generalSettings(name);
    const bool isSaved =
        file.find(name, "ExtractDir") || file.find(name, "ExectiveName") || file.find(name, "Explorer");
    if (choices && isSaved) readChoices({file, name}, options);
    if (choices && !exists && mayUseBlock) {
        std::error_code ignored;
        const auto block =
            ParseSfxSettings(ReadWholeFile(m_blockFile, WideSfxBlockSize, ignored).value_or(""), DecodeSfxText);
        if (block && block->wide == m_wide) options.block = *block;
    }
    readResources({file, name}, options);
    if (options.block.program.empty()) options.autoInstall = options.block.cleansUp = false;
    if (options.signs) options.block.crc = 0;
}

std::error_code SfxNamedSettings::save(const std::string& name, const SfxOptions& options) const {
    const std::error_code blockReason = writeFile(m_blockFile, SfxSettingsBytes(options.block, EncodeSfxText));
    const std::error_code reason = change([&](IniFile& file) {
        file.set(m_mainSection, "Default", name);
        writeSection(file, name, options);
    });
    return reason ? reason : blockReason;
}

std::error_code SfxNamedSettings::add(const std::string& name) const {
    return change([&](IniFile& file) { file.set(name, "ExtractDir", ""); });
}

std::error_code SfxNamedSettings::rename(const std::string& name, const std::string& newName) const {
    return change([&](IniFile& file) {
        file.renameSection(name, newName);
        if (EqualNoCase(file.get(m_mainSection, "Default"), name)) file.set(m_mainSection, "Default", newName);
    });
}

std::error_code SfxNamedSettings::remove(const std::string& name) const {
    return change([&](IniFile& file) {
        file.removeSection(name);
        if (EqualNoCase(file.get(m_mainSection, "Default"), name)) file.remove(m_mainSection, "Default");
    });
}
