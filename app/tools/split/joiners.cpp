#include "app/tools/split/joiners.h"

#include "common/archives/bytes.h"
#include "common/archives/entry.h"
#include "common/base/places.h"
#include "common/files/whole_file.h"
#include "common/modules/modules.h"
#include "common/modules/version_info.h"
#include "common/text/coding.h"
#include "common/text/texts.h"

namespace {

constexpr std::string_view script = R"sh(#!/bin/sh
# このスクリプトと同じフォルダにある分割ファイルを連結して、元のファイルを復元します。
set -eu
CDPATH= cd -- "$(dirname -- "$0")"
file=%s
stem=%s
sha256=%s
fail() { printf '%%s\n' "$1" >&2; exit 1; }

if [ -e "$file" ] || [ -L "$file" ]; then fail "$file は既に存在します。"; fi
set --
while [ $# -lt %d ]; do
    piece=$stem.$(printf %%03d $(($# + 1)))
    [ -f "$piece" ] || fail "$piece が見つかりません。"
    set -- "$@" "$piece"
done
trap 'rm -f "$file"' EXIT
trap 'exit 1' HUP INT TERM
cat "$@" >"$file"
if ! command -v sha256sum >/dev/null && command -v shasum >/dev/null; then  # as on a Mac
    sha256sum() { shasum -a 256; }
fi
if command -v sha256sum >/dev/null && [ "$(sha256sum <"$file")" != "$sha256  -" ]; then
    fail "分割ファイルが壊れています。"
fi
trap - EXIT
%sprintf '%%s\n' "$file を復元しました。"
)sh";

// With "./" in front no name is taken for an option.
std::string forShell(const std::string& name) {
    std::string word = "'./";
    for (const char c : name) word += c == '\'' ? "'\\''" : std::string(1, c);
    return word + "'";
}

bool needsQuotes(const std::string& name) {
    return name.find_first_of(" &()^=;,+%!'`[]{}") != name.npos || name.find("\u3000") != name.npos;
}

std::string forBatch(const std::string& name, bool quoted) {
    std::string word;
    for (const char c : name) word.append(c == '%' ? 2 : 1, c);
    return quoted ? '"' + word + '"' : word;
}

}  // namespace

std::string JoinScript(const SplitPlan& plan, const std::string& sha256, bool isProgram) {
    const std::string makesItRun = isProgram ? "chmod +x \"$file\" 2>/dev/null || :  # not every disk can\n" : "";
    return FormatTextValues(
        script, {forShell(plan.source.filename()), forShell(plan.stem()), sha256, plan.count(), makesItRun});
}

// By itself "copy" replaces a file, and joins what is left when a piece is missing or cut, all without a word.
std::string JoinBatchFile(const SplitPlan& plan) {
    const std::string name = plan.source.filename();
    const bool quoted = needsQuotes(name);
    const std::string file = forBatch(name, quoted), stop = "pause & exit /b 1)\r\n";
    const auto piece = [&](uint64_t number) { return forBatch(plan.pieceName(number), quoted); };
    // A task, or somebody who starts it as the administrator, begins in another folder. Who calls it keeps his own.
    std::string text = "@setlocal & cd /d \"%~dp0\"\r\n";
    text += "@if exist " + file + " (echo " + file + " は既に存在します。& " + stop;
    for (uint64_t number = 1; number <= plan.count(); ++number)
        text += "@if not exist " + piece(number) + " (echo " + piece(number) + " が見つかりません。& " + stop;
    for (uint64_t number = 2; number <= plan.count(); ++number)
        text += "copy /B " + (number == 2 ? piece(1) : file) + " + " + piece(number) + " " + file + "\r\n";
    // A piece may have been cut on its way, and a full disk lets only the small ones in.
    text += "@for %%I in (" + file + ") do @set joined=%%~zI\r\n@if not \"%joined%\"==\"" +
            std::to_string(plan.sourceSize) + "\" (del " + file +
            "& echo 分割ファイルが壊れているか、ディスクの空き容量が不足しています。& " + stop;
    bool lossy = false;
    constexpr int utf8 = 65001;
    const int page = OldCodePage();
    const std::string old = EncodeText(text, page, &lossy);
    // Windows reads each line in the code page of the console, which is another one abroad.
    return "@chcp " + std::to_string(lossy ? utf8 : page) + " >nul\r\n" + (lossy ? text : old);
}

std::string SplitJoinHeader(const SplitPlan& plan, const struct stat& source, uint32_t crc) {
    constexpr size_t nameRoom = 216;
    std::string name = EncodeText(plan.source.filename().string(), TextCoding::Old);
    if (name.size() >= nameRoom) return {};
    name.resize(nameRoom);
    const uint64_t written = ToWindowsTime(WriteTimeOf(source)), made = written;
    const uint64_t lastRead = ToWindowsTime(FromUnixTime(source.st_atim.tv_sec, source.st_atim.tv_nsec));
    ByteWriter header;
    header.text(name).u32(static_cast<uint32_t>(plan.count())).u32(0).u64(plan.sourceSize);
    header.u32(AttributeArchive | (source.st_mode & S_IWUSR ? 0 : AttributeReadOnly));
    header.u64(made).u64(lastRead).u64(written).u32(0).u64(crc);
    return header.bytes;
}

JoinerProgram ReadJoinerProgram() {
    const std::filesystem::path path = GetProgramFolder() / JoinerFileName;
    std::error_code ignored;
    std::optional<std::string> bytes = ReadWholeFile(path, SIZE_MAX, ignored);
    if (!bytes) return {};
    if (CompareVersions(GetFileVersionText(path, true).value_or("0"), "1.2") < 0) return {.outdated = true};
    return {std::move(*bytes)};
}
