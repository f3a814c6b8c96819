/*
 * Reads which preset jobs a command line wants and runs them in the order given. The reading only
 * collects numbers, words and doubts in a PresetCall; the run refuses an unclear call before the
 * first job starts, so that no part of it is carried out.
 */
#include "app/shellops/preset_request.h"

#include <sys/resource.h>

#include <algorithm>
#include <charconv>

#include "app/presets/preset_dialog.h"
#include "app/shellops/reports.h"
#include "common/files/ini_file.h"
#include "common/look/look.h"
#include "common/text/names.h"

namespace {

constexpr std::string_view digits = "0123456789";

void readNumber(std::string word, PresetCall& call) {
    // In "1,3" the first run of digits ends at index 1 and another digit follows at 2, so the word
    // is unclear. Letters around a single run do no harm.
    const size_t end = word.find_first_not_of(digits, word.find_first_of(digits));
    call.isUnclear |= word.find_first_of(digits, end) != word.npos;  // "1,3" is no job 13
    std::erase_if(word, [](char letter) { return digits.find(letter) == digits.npos; });
    int number = 0;  // also for one that is too large: there is no such job
    std::from_chars(word.data(), word.data() + word.size(), number);
    if (!word.empty()) call.numbers.push_back(number);
}

void readWord(const std::string& word, PresetCall& call) {
    // A digit here comes from a call like "1-3", whose "3" would otherwise be lost as a word.
    call.isUnclear |= word.find_first_of(digits) != word.npos;
    call.idle |= EqualNoCase(word, "idle");
    call.hidden |= call.idle || EqualNoCase(word, "hide");
    call.run.create |= EqualNoCase(word, "create");
    if (call.hidden || EqualNoCase(word, "n")) call.run.showsLog = false;
}

}  // namespace

PresetCall ReadPresetCall(const std::string& form, const std::vector<std::string>& arguments) {
    std::string text = form.substr(std::string_view("-r").size());
    PresetCall call;
    call.showsList = !text.starts_with(':') && !text.starts_with("n:");
    if (call.showsList) return call;
    // The blank keeps arguments apart: "-r:1" and "3" become ":1 3", where the 3 stands without a
    // sign and makes the call unclear.
    for (const std::string& argument : arguments) text += " " + argument;
    for (size_t at = 0; at < text.size();) {
        const char sign = text[at++];
        if (sign == 'n') call.run.showsLog = false;
        call.isUnclear |= digits.find(sign) != digits.npos;
        if (sign != '-' && sign != ':') continue;
        const size_t end = std::min(text.find_first_of(" -:", at), text.size());
        if (sign == ':')
            readNumber(text.substr(at, end - at), call);
        else
            readWord(text.substr(at, end - at), call);
        // Stops on the separator, which the next round reads as a sign: ":1:3-hide" gives 1, 3 and
        // then the word "hide".
        at = end;
    }
    return call;
}

int RunPresetJobsFromCommandLine(CFromExt& job) {
    const PresetCall call = ReadPresetCall(job.form, job.names);
    if (call.showsList && HasDisplay()) return ShowPresetJobs(nullptr) ? exitDone : exitFailed;
    // Without a display a plain "-r" also ends here, as it has no numbers.
    if (call.numbers.empty() || call.isUnclear) {
        RefuseRequest(job.form, "実行するリストの番号を -r:1 や -r:1:3 のように指定してください。");
        return exitWrongCall;
    }
    // The workers inherit it. Nobody is refused a lower priority.
    constexpr int lowestPriority = 19;
    if (call.idle) setpriority(PRIO_PROCESS, 0, lowestPriority);
    // Read once: while one job runs, others may get new numbers.
    const std::optional<IniFile> file = LoadPresetIni(nullptr);
    if (!file) return exitFailed;
    int exitCode = exitDone;
    for (const int number : call.numbers) {
        const int result = RunPresetJob(nullptr, number, ReadPresetJob(*file, number), call.run);
        if (result != ArcDone) exitCode = exitFailed;
        // A failed job lets the next ones run, a cancelled one ends them all; either way the exit
        // code is exitFailed.
        if (result == ArcCancelled) break;
    }
    return exitCode;
}
