/*
 * Turns the choices for one archive and the stored settings into the switch words that a command
 * carries. AddCreationSwitches settles the archive type first, then one function for the type
 * appends its words to command.switches, spelled for the engine or, with RAR and DGCA, for those
 * programs. As a rule a value in ArcChoices goes before the setting of the same meaning.
 * command.type and command.tarKind can change on the way, so a caller must read them after the
 * call.
 */
#include <algorithm>

#include "app/archiver/rar_program.h"
#include "app/archiver/switches.h"
#include "common/process/process.h"
#include "common/settings/profile.h"
#include "common/text/names.h"

namespace {

// Holds references, so a copy passed by value still appends to the same command. The command and
// the choices must outlive it, and the order of the calls is the order of the words.
class Words {
public:
    Words(ArcCommand& command, const ArcChoices& choices) : switches(command.switches), choices(choices) {}

    void add(std::string word) { switches.push_back(std::move(word)); }
    void number(const char* word, int64_t value) { add(word + std::to_string(value)); }
    void flag(const char* word, bool on) { add(std::string(word) + (on ? "on" : "off")); }
    // The filter text goes out as the setting holds it, even when it is empty.
    void storeUnpacked(SettingSection section) {
        if (GetProfileInt({section, "NoCompressionMode"}) != 0)
            add("-z=" + GetProfileString({section, "NoCompressionFilter"}));
    }
    // No range is checked here. What the number means is up to the caller: zip passes it on,
    // sevenZip takes it as a place in a table.
    int64_t level(const Setting& setting) const { return choices.level ? *choices.level : GetProfileInt(setting); }

    std::vector<std::string>& switches;
    const ArcChoices& choices;
};

// A choice of false is an answer too; the setting decides only when nothing was chosen.
bool isOn(const std::optional<bool>& choice, const Setting& setting) {
    return choice ? *choice : GetProfileInt(setting) != 0;
}

std::string textOr(const std::string& text, const char* otherwise) {
    return text.empty() ? otherwise : text;
}

void zip(Words words) {
    // value_or covers a choice that is not set, textOr a choice or setting that is there but
    // empty.
    const std::string method =
        textOr(words.choices.method.value_or(GetProfileString({"Zip32", "ZelBorMethod"})), "Deflate");
    words.add("-mm=" + method);
    // Zstandard has a scale of its own and so a setting of its own. A chosen level goes before
    // both.
    words.number("-mx=", words.level(EqualNoCase(method, "ZSTD") ? Setting("Zip32", "ZipZstdCompressLevel")
                                                                 : Setting("Zip32", "ZipCompressLevel")));
}

// The 7-Zip engine knows every second level.
void zipBySevenZip(Words words) {
    // AddCreationSwitches hands this command to the 7-Zip engine, whose usual form is 7z; this
    // word keeps the result a ZIP archive.
    words.add("-tzip");
    words.add("-mm=" + textOr(words.choices.method.value_or(GetProfileString({"Zip32", "Method"})), "Deflate"));
    const int64_t level = words.level({"Zip32", "ZipCompressLevel"});
    // Rounds down to an odd level: 6 gives (6 - 1) / 2 * 2 + 1 = 5, and 2 gives 1. Zero and less
    // mean 0, and 12 would give 11, so it is cut to 9.
    words.number("-mx=", level <= 0 ? 0 : std::min<int64_t>((level - 1) / 2 * 2 + 1, 9));
    words.number("-mmt=", GetProfileInt({"Zip32", "CpuThread"}));
}

// Shared by both ways of making a ZIP, so a word added here must be known to both.
void zipExtras(Words words) {
    words.flag("-mtc=", GetProfileInt({"Zip32", "SetExtraTime"}) != 0);
    words.storeUnpacked("Zip32");
    if (isOn(words.choices.encrypt, {"Zip32", "Encrypt"})) words.add("-mem=" + EncryptionMethodOf(words.choices));
}

// Users know the words of the 7-Zip program, whose short forms the engine does not. A password is no switch.
void typedSevenZipWords(Words words) {
    for (std::string word : SplitArguments(GetProfileString({"7-Zip", "UserSubOption"}))) {
        if (word.starts_with("-p")) continue;
        // "-m0=LZMA2" becomes "-mm=LZMA2".
        if (word.starts_with("-m0=")) word.replace(0, 4, "-mm=");
        for (const std::string name : {"-mx", "-mmt"}) {
            // "-mx9" becomes "-mx=9", while "-mx=9" and a bare "-mmt" pass unchanged because no
            // digit follows the name. The cast is needed because isdigit is undefined for negative
            // values, which bytes outside ASCII can have.
            if (word.size() > name.size() && word.starts_with(name) &&
                isdigit(static_cast<unsigned char>(word[name.size()]))) {
                word.insert(name.size(), "=");
            }
        }
        // "-ms" and "-ms+" become "-ms=on", and "-mhe-" becomes "-mhe=off". A word that already
        // has its "=" matches none of these and stays as it is.
        for (const std::string name : {"-ms", "-mhc", "-mhe", "-mtc", "-mqs"}) {
            if (word == name || word == name + "+") word = name + "=on";
            if (word == name + "-") word = name + "=off";
        }
        words.add(word);
    }
}

// Typed words take the place of level, method, solid and header compression, even of those in the
// choices. Encryption, threads, times and sorting are added in both cases, behind the typed words.
void sevenZip(Words words, const std::string& sfxModule) {
    constexpr int levels[] = {0, 1, 5, 7, 9};
    constexpr const char* methods[] = {"LZMA2", "LZMA", "PPMd", "BZip2", "Deflate", "BCJ+LZMA", "BCJ2+LZMA"};
    const ArcChoices& choices = words.choices;
    const bool typed = GetProfileInt({"7-Zip", "UserOption"}) == 1;
    if (typed) {
        typedSevenZipWords(words);
    } else {
        // The number is a place in the table and not a 7-Zip level: 3 gives "-mx=7", and 9 is
        // clamped to 4, which gives "-mx=9".
        const auto level = static_cast<size_t>(std::clamp<int64_t>(words.level({"7-Zip", "CompressLevel"}), 0, 4));
        // The setting counts from -1, so one is added: -1 gives LZMA2, 0 gives LZMA and 5 gives
        // BCJ2+LZMA. Clamping first keeps the place inside the table whatever the setting holds.
        const auto method =
            static_cast<size_t>(std::clamp<int64_t>(GetProfileInt({"7-Zip", "CompressMethod"}), -1, 5) + 1);
        words.number("-mx=", levels[level]);
        words.add("-mm=" + choices.method.value_or(methods[method]));
        words.flag("-ms=", isOn(choices.solid, {"7-Zip", "Solid"}));
        words.flag("-mhc=", isOn(choices.compressHeader, {"7-Zip", "HeaderCompress"}));
    }
    if (isOn(choices.encrypt, {"7-Zip", "Encrypt"})) {
        // Typed words can hold "-mhe" themselves, so the setting is not asked beside them. An
        // explicit choice counts either way.
        if (typed ? choices.encryptNames.value_or(false) : isOn(choices.encryptNames, {"7-Zip", "HeaderEncrypt"}))
            words.add("-mhe=on");
    }
    words.number("-mmt=", GetProfileInt({"7z", "CpuThread"}));
    words.flag("-mtc=", GetProfileInt({"7z", "StoreCTime"}) != 0);
    words.flag("-mqs=", GetProfileInt({"7z", "ExtTypeSorting"}) != 0);
    if (choices.format == CompressFormat::SevenZipSfx) words.add("-sfx=" + sfxModule);
}

void tar(Words words, TarArchiveKind kind) {
    // A plain tar is not compressed, so a level would mean nothing.
    if (kind == TarArchiveKind::Tar) return;
    const bool zstd = kind == TarArchiveKind::TarZst || kind == TarArchiveKind::Zst;
    // One setting serves all packed forms other than Zstandard, xz included.
    const int64_t level =
        words.level(zstd ? Setting("Tar32", "ZstdCompressLevel") : Setting("Tar32", "GzipCompressLevel"));
    words.number("-mx=", std::clamp<int64_t>(level, 1, zstd ? 22 : 9));  // 11 once stood for Zopfli
}

void lzh(Words words) {
    // Levels 0 and 1 cannot hold the names of this system.
    words.number("-h=", std::max<int64_t>(GetProfileInt({"Unlha32", "HeaderLevel"}), 2));
    const std::string options = GetProfileString({"Option", "UserCompressOption"});
    // The first match decides, so "-jm0" wins when several are typed. Without a match it is lh5,
    // and a chosen method replaces all of this.
    const char* method = HasOption(options, "-jm0")   ? "lh0"
                         : HasOption(options, "-jm3") ? "lh6"
                         : HasOption(options, "-jm4") ? "lh7"
                                                      : "lh5";
    words.add("-mm=" + words.choices.method.value_or(method));
    words.storeUnpacked("Unlha32");
}

void cab(Words words) {
    const int64_t mode = GetProfileInt({"Cab32", "CompressMode"});
    const std::string method = words.choices.method.value_or(mode == 1 ? "LZX" : mode == -1 ? "None" : "MSZIP");
    words.add("-mm=" + method);
    // The comparison is exact, so a chosen method must be spelled "LZX" to get its level.
    if (method == "LZX") words.number("-mx=", words.level({"Cab32", "CompressLevel"}));
    if (words.choices.format == CompressFormat::CabVolumes) {
        // A chosen size is a number of KiB; the setting is text and goes out as it stands.
        words.add("-v=" + (words.choices.volumeKiB ? std::to_string(*words.choices.volumeKiB)
                                                   : GetProfileString({"Cab32", "VolumeSize"})));
    }
    words.storeUnpacked("Cab32");
}

// The setting is an exponent: 5 gives 1 << 5, so "32m", for RAR5, and 64 << 5, so "2048k", for the
// older form. The range checks also keep the shifts defined; outside them a fixed size is used.
std::string dictionaryOfRar(bool rar5) {
    const int size = RarDictionarySize(rar5);
    if (rar5) return size >= 0 && size <= 10 ? std::to_string(1 << size) + "m" : "32m";
    return size >= 0 && size <= 5 ? std::to_string(64 << size) + "k" : "4096k";
}

// The words of the program "rar".
void rar(Words words, bool isNew) {
    const ArcChoices& choices = words.choices;
    if (isOn(choices.solid, {"RAR", "Solid"})) words.add("-s");
    words.number("-m", std::clamp<int64_t>(words.level({"RAR", "RarCompressLevel"}), 0, 5));
    if (isNew) {  // an archive that is there keeps its form
        const bool rar5 = GetProfileInt({"RAR", "CreateRAR5"}) != 0;
        words.add(rar5 ? "-ma5" : "-ma4");
        words.add("-md" + dictionaryOfRar(rar5));
    }
    // Zero or less adds no word, so a choice of 0 turns off a recovery record that the setting
    // asks for. 5 gives "-rr5%".
    const int64_t recovery = choices.recoveryPercent ? *choices.recoveryPercent : GetProfileInt({"RAR", "RecoveryRec"});
    if (recovery > 0) words.add("-rr" + std::to_string(recovery) + "%");
    words.add(GetProfileInt({"RAR", "UseMcOption"}) != 0 ? "-mc" : "-mcD-");  // left to itself, it always tries
    if (GetProfileInt({"RAR", "NTFSSecurity"}) != 0) words.add("-ow");
    // This word makes the program leave out empty folders, which a faithful archive has to hold,
    // so the setting is not asked then.
    if (!choices.faithful && GetProfileInt({"RAR", "DirHeader"}) == 0) words.add("-ed");
    if (GetProfileInt({"RAR", "NoCompressionMode"}) != 0) {
        // "*.zip;*.jpg;" gives "-ms*.zip;*.jpg": semicolons at the end are cut off, those between
        // patterns stay.
        std::string patterns = GetProfileString({"RAR", "NoCompressionFilter"});
        while (patterns.ends_with(';')) patterns.pop_back();
        words.add("-ms" + patterns);
    }
    if (!choices.faithful && GetProfileInt({"RAR", "Symlnk"}) != 0) words.add("-ol");
    if (GetProfileInt({"RAR", "Hardlnk"}) != 0) words.add("-oh");
    for (const std::string& word : SplitArguments(GetProfileString({"RAR", "UserSubOption"}))) {
        // "-hp" does not begin with "-p", so it needs a test of its own. The word for encryption
        // is decided below, from the choices and settings.
        if (!word.starts_with("-p") && !word.starts_with("-hp")) words.add(word);
    }
    // Without a value: the program asks for the password on its terminal.
    if (isOn(choices.encrypt, {"RAR", "Encrypt"}))
        words.add(isOn(choices.encryptNames, {"RAR", "HeaderEncrypt"}) ? "-hp" : "-p");
    if (choices.format == CompressFormat::RarSfx) words.add("-sfx");
    if (choices.volumeKiB) words.add("-v" + std::to_string(*choices.volumeKiB) + "k");
    if (choices.volumePause) words.add("-vp");
    if (choices.lock) words.add("-k");
}

// "*.jpg;*.png;" as ".jpg,.png"
std::string extensionsOf(const std::string& patterns) {
    std::string extensions;
    for (size_t at = 0; at < patterns.size();) {
        // Behind the last semicolon find gives npos, which becomes the end of the text; the loop
        // then stops as at passes it.
        const size_t end = std::min(patterns.find(';', at), patterns.size());
        // The search can run into a later pattern: in "readme;*.txt" the first pattern ends at 6
        // and the dot stands at 8, so the first one gives nothing. "*.tar.gz" counts from its
        // first dot and gives ".tar.gz".
        const size_t dot = patterns.find('.', at);
        if (dot < end) extensions += (extensions.empty() ? "" : ",") + patterns.substr(dot, end - dot);
        at = end + 1;
    }
    return extensions;
}

// The words of the DGCA program.
void dgca(Words words) {
    const ArcChoices& choices = words.choices;
    const int64_t recovery =
        choices.recoveryPercent ? *choices.recoveryPercent : GetProfileInt({"Ungca32", "RecoveryRec"});
    if (recovery > 0) words.number("-r", recovery);
    if (GetProfileInt({"Ungca32", "NoCompressionMode"}) != 0) {
        words.add("-x" + extensionsOf(GetProfileString({"Ungca32", "NoCompressionFilter"})));
    }
    const int64_t mode = words.level({"Ungca32", "CompressionMode"});
    // Other modes add no word and leave the program to its default.
    if (mode == 0 || mode == 1) words.add(mode == 0 ? "-n" : "-f");
    if (GetProfileInt({"Ungca32", "DataAnalysis"}) != 0) words.add("-v");
    if (isOn(choices.compressHeader, {"Ungca32", "HeaderCompress"})) words.add("-h");
    // A chosen method decides alone: one other than "KeyFile" rules out the key file even where
    // the setting is 2.
    const bool byFile =
        choices.encryptionMethod ? *choices.encryptionMethod == "KeyFile" : GetProfileInt({"Ungca32", "Encrypt"}) == 2;
    if (byFile) words.add("-k" + GetProfileString({"Ungca32", "KeyFile"}));
}

// Kinds that don't tell how a new tar is to be packed. AddCreationSwitches replaces them by the
// kind of the chosen format, and by TarXz if that leaves the matter open.
bool isUnclear(TarArchiveKind kind) {
    return kind == TarArchiveKind::Unknown || kind == TarArchiveKind::NotTar || kind == TarArchiveKind::Undetected;
}

}  // namespace

// A choice is passed on unchecked. Settings other than 1 and 2, so also 0, mean ZipCrypto.
std::string EncryptionMethodOf(const ArcChoices& choices) {
    if (choices.encryptionMethod) return *choices.encryptionMethod;
    const int64_t method = GetProfileInt({"Zip32", "EncryptionMethod"});
    return method == 1 ? "AES128" : method == 2 ? "AES256" : "ZipCrypto";
}

// Self-extractors are ruled out whatever the setting says. This doesn't ask whether the archive is
// new, which AddCreationSwitches checks beside it.
bool MakesZipBySevenZip(const ArcChoices& choices) {
    return choices.format != CompressFormat::ZipSfx && isOn(choices.zipBySevenZip, {"Zip32", "Use7zLibrary"});
}

// For an archive that is there, command.type must already hold its type, since the chosen format
// changes it only for new ones. A type without a case below, Unknown included, gets no words.
void AddCreationSwitches(ArcCommand& command, const ArcChoices& choices, bool isNew) {
    if (isNew && choices.format) {
        // Nothing here makes self-extractors of these formats: refused when the command runs.
        const bool noStub = choices.format == CompressFormat::DgcaSfx || choices.format == CompressFormat::GcaSfx;
        command.type = noStub ? ArchiveTypeCode::Unknown : archiveType(*choices.format);
        if (command.type == ArchiveTypeCode::Tar && isUnclear(command.tarKind))
            command.tarKind = tarKind(*choices.format, false);
    }
    const Words words(command, choices);
    switch (command.type) {
        case ArchiveTypeCode::Zip:
            if (isNew && MakesZipBySevenZip(choices)) {
                // The case is already entered, so the new type doesn't lead to sevenZip; the words
                // come from zipBySevenZip and zipExtras.
                command.type = ArchiveTypeCode::SevenZip;
                zipBySevenZip(words);
            } else {
                zip(words);
            }
            zipExtras(words);
            break;
        case ArchiveTypeCode::SevenZip:
            sevenZip(words, choices.sfxModule.value_or("7zCon.sfx"));
            break;
        case ArchiveTypeCode::Tar:
            if (isUnclear(command.tarKind)) command.tarKind = TarArchiveKind::TarXz;
            tar(words, command.tarKind);
            break;
        case ArchiveTypeCode::Lzh:
            lzh(words);
            break;
        case ArchiveTypeCode::Cab:
        case ArchiveTypeCode::CabSfx:
            cab(words);
            break;
        case ArchiveTypeCode::Rar:
            rar(words, isNew);
            break;
        case ArchiveTypeCode::Dgca:
            dgca(words);
            break;
        default:
            break;
    }
}
