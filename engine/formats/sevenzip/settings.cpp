#include "engine/formats/sevenzip/settings.h"

#include <algorithm>
#include <charconv>

#include "common/files/disk_names.h"
#include "common/process/parallel.h"
#include "engine/codecs/coder_parts.h"

namespace sz {

namespace {

uint32_t levelOf(const EngineRun& run) {
    return static_cast<uint32_t>(std::clamp<int64_t>(run.number("-mx=", 5), 0, 9));
}

// The engine fails when it does not get all its threads, which are up to two for each processor.
uint32_t threadsOf(const EngineRun& run) {
    const unsigned wanted = WorkerCount(std::max<int64_t>(run.number("-mmt=", 0), 0));
    return wanted > 1 && ThreadsToBeHad(2 * wanted) < 2 * wanted ? 1 : wanted;
}

// What users type in the 7-Zip program's spelling: "-m1=LZMA", "-md=64m", "-mfb273", "-ms=4g". The engine knows it all.
void addFurtherSwitches(const EngineRun& run, WriteSettings& settings) {
    constexpr std::string_view own[] = {"m", "x", "em", "he", "hc", "tc", "qs"};
    for (const std::string_view word : run.command.switches) {
        if (!word.starts_with("-m")) continue;
        const size_t equals = std::min(word.find('='), word.size());
        const std::string_view name = word.substr(2, equals - 2),
                               value = word.substr(std::min(equals + 1, word.size()));
        const bool isThreadCount = name == "mt" && value.find_first_not_of("0123456789") == value.npos;
        if (isThreadCount || std::ranges::find(own, name) != std::end(own)) continue;
        uint32_t number = 0;  // the engine refuses the text of one in "-mfb=64"
        const auto [end, trouble] = std::from_chars(value.data(), value.data() + value.size(), number);
        if (equals == word.size())
            settings.add(name);
        else if (trouble == std::errc() && end == value.data() + value.size())
            settings.add(name, number);
        else
            settings.add(name, value);
    }
}

// "-md=64m", or "-m0=PPMd", which has none.
bool isDictionaryTyped(const EngineRun& run) {
    return std::ranges::any_of(run.command.switches, [](std::string_view word) {
        return word.starts_with("-md") ||
               (word.starts_with("-m") && word.size() > 2 && word[2] >= '0' && word[2] <= '9');
    });
}

}  // namespace

LzmaSize fittingLzma(uint32_t level, uint32_t threads, uint64_t memory) {
    if (level < 5) return {threads, {}};
    const uint32_t usual = std::min(level + 20, 28u);  // what the engine takes by itself: 256 MB at the highest level
    constexpr uint64_t timesDictionary = 12;           // what an encoder takes
    const auto encoderWith = [](uint32_t dictionary) { return timesDictionary << dictionary; };
    const uint64_t encoders = std::max<uint64_t>(memory / encoderWith(usual), 1);  // each has two threads
    uint32_t dictionary = usual;
    while (dictionary > 20 && encoderWith(dictionary) > memory) --dictionary;
    return {static_cast<uint32_t>(std::min<uint64_t>(threads, 2 * encoders)),
            dictionary == usual ? std::nullopt : std::optional(dictionary)};
}

Result WriteSettings::apply(Settings& settings) const {
    std::vector<const wchar_t*> texts;
    for (const std::wstring& name : m_names) texts.push_back(name.c_str());
    return settings.SetProperties(texts.data(), m_values.data(), static_cast<uint32_t>(m_values.size()));
}

WriteSettings sevenZipSettings(const EngineRun& run, bool encryptNames, bool createTimes) {
    WriteSettings settings;
    const uint32_t level = levelOf(run);
    const std::string method = run.value("-mm=").value_or("LZMA2");
    const size_t plus = method.find('+');
    settings.add("x", level);
    if (level == 0) {
        settings.add("0", std::string_view("Copy"));
    } else if (plus == method.npos) {
        settings.add("0", std::string_view(method));
    } else {  // a filter for programs before the method
        settings.add("f", std::string_view(method).substr(0, plus));
        settings.add("0", std::string_view(method).substr(plus + 1));
    }
    const bool solid = !run.has("-ms=off");
    settings.add("s", solid);
    settings.add("qs", solid || run.has("-mqs=on"));
    settings.add("hc", !run.has("-mhc=off"));
    settings.add("he", encryptNames);
    settings.add("tc", createTimes);
    // Where memory runs out the system ends the program, or another one, without a word.
    const bool isLzma = method.find("LZMA") != method.npos && !isDictionaryTyped(run);
    const uint32_t threads = threadsOf(run);
    const LzmaSize size = isLzma ? fittingLzma(level, threads, 2 * EncoderMemory()) : LzmaSize{threads, {}};
    settings.add("mt", size.threads);
    if (size.dictionary) settings.add("d", *size.dictionary);
    if (level > 0) addFurtherSwitches(run, settings);
    return settings;
}

WriteSettings zipSettings(const EngineRun& run, bool encrypt) {
    WriteSettings settings;
    const uint32_t level = levelOf(run);
    settings.add("x", level);
    settings.add("m", level == 0 ? "Copy" : run.value("-mm=").value_or("Deflate"));
    settings.add("mt", threadsOf(run));
    const bool isPackage = IsWindowsPackageExt(run.command.archive);  // as the ZIP writer makes them
    settings.add("tc", !run.has("-mtc=off") && !isPackage);
    if (isPackage) settings.add("tm", false);
    settings.add("cu", true);
    if (encrypt) settings.add("em", run.value("-mem=").value_or("ZipCrypto"));
    return settings;
}

WriteSettings readingSettings(const EngineRun& run) {
    WriteSettings settings;
    const uint32_t threads = threadsOf(run);
    settings.add("mt", threads);
    settings.add("mtf", threads > 1);  // a thread for each filter in front of a method
    return settings;
}

}  // namespace sz
