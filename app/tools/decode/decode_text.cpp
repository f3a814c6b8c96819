/*
 * Takes encoded text from files or the clipboard through recognition, decoding, the choice of a
 * folder and writing, then reports what failed; it also converts JIS texts to Shift_JIS. Text
 * files are first put in order and joined, and from there both sources share decodeText. Reading,
 * decoding and writing run on a worker, with the questions to the user between them. No file is
 * written before the whole text has been decoded.
 */
#include "app/tools/decode/decode_text.h"

#include <QApplication>
#include <QClipboard>
#include <algorithm>
#include <filesystem>
#include <iostream>
#include <optional>
#include <span>

#include "app/core/desktop.h"
#include "app/core/file_dialogs.h"
#include "app/core/file_jobs.h"
#include "app/dialogs/extract_dialog.h"
#include "app/dialogs/log_window.h"
#include "app/tools/decode/decoder.h"
#include "common/archives/failures.h"
#include "common/archives/probe.h"
#include "common/files/disk_names.h"
#include "common/files/folders.h"
#include "common/files/safe_file.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/secrets/private_file.h"
#include "common/settings/profile.h"
#include "common/text/coding.h"
#include "common/text/names.h"
#include "engine/dialogs/progress.h"

namespace {

namespace fs = std::filesystem;

// Nothing when the user has been told why not.
std::optional<std::string> readText(QWidget* owner, const std::string& path) {
    constexpr size_t mostBytes = size_t{2} << 30;  // text and files are held in memory
    std::error_code trouble;
    std::optional<std::string> text = RunOnWorker([&] { return ReadWholeFile(path, mostBytes, trouble); });
    if (!text) ShowSystemErrorBox(trouble, ToQString(path), owner);
    return text;
}

bool decodeWithProgress(QWidget* owner, const std::string& text, CDecode& decoder) {
    CMyAnimate progress(owner, ProgressKind::Convert);
    progress.setTotal(text.size());
    // A false from here tells the decoder to stop, which is how cancelling reaches it in the
    // middle of a text.
    const auto watcher = [&](size_t bytes) {
        progress.setDone(bytes);
        return !progress.cancelled();
    };
    // Both passes read the same text into the same decoder, uuencode before MIME. If the first is
    // stopped, the second doesn't start.
    const auto work = [&] {
        progress.setStatus(GetText(Str::DecodingUu));
        if (!decoder.ScanFile(text, watcher)) return false;
        progress.setStatus(GetText(Str::DecodingMime));
        return decoder.DecodeFile(text, watcher);
    };
    return RunOnWorker(work, &progress.cancelFlag());
}

// Where the files go, made when missing. `source` is the text's file, or only a name for a text that has none. Empty:
// the user has cancelled or been told.
std::string ResolveDecodeFolder(QWidget* owner, const fs::path& source) {
    // The clipboard's "encode.tmp" has no parent path, so it takes the folder from the settings
    // even when files should go beside their source. If that setting is empty too, the parent of
    // the full path serves.
    const bool isBeside = GetProfileInt({"Folders", "EAddress"}) && source.has_parent_path();
    ExtractPlan plan;
    plan.folder = isBeside ? source.parent_path().string() : GetProfileString({"Folders", "ExtractDir"});
    if (plan.folder.empty()) plan.folder = FullPath(source).parent_path();
    plan.folderPerArchive = GetProfileInt({"Option", "MkDirfromExt"});
    plan.opensFolder = GetProfileInt({"Option", "ExplorfromExt"});
    // Without a display, or when the user doesn't want to be asked, the plan from the settings is
    // used as it stands.
    if (GetProfileInt({"Option", "BrowseFolder"}) && HasDisplay()) {
        const Shown<CMeltDlg> dialog(owner, CMeltDlg::Decode, ArcFile{.path = source}, plan);
        if (!dialog.ask(0)) return {};
        plan = dialog->plan();
        if (dialog->isFolderPerArchiveChosen()) WriteProfileInt({"Option", "MkDirfromExt"}, plan.folderPerArchive);
        // decodeText reads this setting again once the files are written, so the choice made in
        // the dialog reaches it only by being stored here.
        WriteProfileInt({"Option", "ExplorfromExt"}, plan.opensFolder);
    }
    const std::string folder =
        plan.folderPerArchive ? MakeArchiveFolderPath(source, plan.folder, plan.choices.withoutNumber.value_or(false))
                              : plan.folder;
    std::error_code trouble;
    if (MakeFolderTree(folder, trouble)) return folder;
    ShowSystemErrorBox(trouble, Tr(Str::CannotCreateFolder) + "\n" + ToQString(folder), owner);
    return {};
}

// Gives where it lies. Nothing that is there is replaced, and nothing stays of a file that cannot be written whole.
fs::path writeFile(const DecodedFile& file, const fs::path& folder, std::error_code& reason) {
    const std::string name = SanitizeExtractPath(file.name, folder).value_or(file.name);
    const fs::path target = folder / MakeUniqueName(folder, name);
    SafeFile output(target, reason);
    // A failure shows in `reason` alone, since the path is returned either way.
    if (output && output.write(file.bytes, reason)) output.commit(reason, SafeFile::Keep, SafeFile::Later);
    return target;
}

void tellFailures(QWidget* owner, const std::vector<std::string>& failures) {
    // A box has room for a limited number of lines and ends in "..." when there are more; without
    // a display the list is complete.
    const size_t mostLines = HasDisplay() ? MostFailuresInBox : failures.size();
    std::string text = GetText(Str::CouldNotExpand) + (failures.empty() ? "" : "\n");
    for (size_t i = 0; i < std::min(failures.size(), mostLines); ++i) text += "\n" + failures[i];
    AppMessageBox(ToQString(text + (failures.size() > mostLines ? "\n..." : "")), Box::Warning, owner);
}

bool decodeText(QWidget* owner, const std::string& text, const fs::path& source, Str notRecognised) {
    if (IsEncodedTextFile(text) == EncodedText::None) {
        AppMessageBox(notRecognised, Box::Warning, owner);
        return false;
    }
    CDecode decoder;
    if (!decodeWithProgress(owner, text, decoder)) {
        AppMessageBox(Str::OperationStopped, Box::Warning, owner);
        return false;
    }
    std::vector<std::string> failures, written;
    // Files that could not be decoded are failures from the start. They are reported together with
    // those that fail in writing, and make the result false even if the rest is written.
    for (const std::string& name : decoder.broken())
        failures.push_back(name + ": データが欠けているか、正しくありません。");
    for (const std::string& name : decoder.leftOut())
        failures.push_back((name.empty() ? "名前のない添付ファイル" : name) +
                           ": この形式の添付ファイルは取り出せません。");
    // A line may look like the start of an encoded file and still lead to nothing; that is told
    // like a text that was not recognised.
    if (failures.empty() && decoder.files().empty()) {
        AppMessageBox(notRecognised, Box::Warning, owner);
        return false;
    }
    // The folder is asked for only when there is something to put in it. An empty answer then
    // means that the user has cancelled or been told, so no further box follows.
    const std::string folder = decoder.files().empty() ? std::string() : ResolveDecodeFolder(owner, source);
    if (folder.empty() && !decoder.files().empty()) return false;
    // The worker fills both lists, which are read again only after RunOnWorker has returned.
    RunOnWorker([&] {
        for (const DecodedFile& file : decoder.files()) {
            std::error_code trouble;
            const fs::path target = writeFile(file, folder, trouble);
            if (trouble)
                failures.push_back(file.name + ": " + SystemErrorText(trouble));
            else
                written.push_back(target);
        }
    });

    if (written.empty() || !failures.empty()) tellFailures(owner, failures);
    if (written.empty()) return false;
    // Without a display the paths go to standard output, one on a line. With one, the folder opens
    // or a beep marks the end, also when only some files were written.
    if (!HasDisplay())
        for (const std::string& path : written) std::cout << path << "\n";
    else if (GetProfileInt({"Option", "ExplorfromExt"}))
        OpenFolderWindow(folder);
    else
        QApplication::beep();
    return failures.empty();
}

bool saveConverted(QWidget* owner, const fs::path& source, const std::string& bytes) {
    const std::vector<std::string> chosen = ShowFileDialog({.owner = owner,
                                                            .title = "Jis to sJis",
                                                            .start = source.parent_path(),
                                                            .types = {{"すべてのファイル", "*.*"}},
                                                            .mode = FileRequest::Save,
                                                            .name = source.filename()});
    if (chosen.empty()) return false;
    std::error_code trouble;
    SafeFile file(chosen.front(), trouble);
    // The first step that fails stops the chain, and its error is the one shown below.
    if (file && file.write(bytes, trouble) && file.commit(trouble)) return true;
    ShowSystemErrorBox(trouble, Tr(Str::CannotOpenForWriting), owner);
    return false;
}

// One text file that was read. `set` is filled in by findSets; parts with an equal `set` are
// sorted together.
struct Part {
    std::string path, text, set;
};

// What the names of one set have in common: all but their numbers, or the name of the first part that `split` has made,
// such as "xaa" or "xaa.uue". Two letters alone, where that one is missing, may mean anything.
std::string setOf(const std::string& name, const std::vector<std::string>& names) {
    constexpr std::string_view firstLetters = "aa";
    // Tries the last two letters of the name, then the two before its last dot. For "xab.uue" that
    // gives "xab.uaa" and then "xaa.uue"; the first that is among the names becomes the set. A
    // missing dot, or too few letters before it, is skipped.
    for (const size_t end : {name.size(), name.rfind('.')}) {
        if (end == name.npos || end < firstLetters.size()) continue;
        std::string first = name;
        first.replace(end - firstLetters.size(), firstLetters.size(), firstLetters);
        if (std::ranges::count(names, first)) return first;
    }
    return name;
}

void findSets(std::vector<Part>& parts) {
    // All names are needed before the first set can be found, hence two loops. Without digits
    // "p2.uue" and "p10.uue" are both "p.uue" and so one set.
    std::vector<std::string> names;
    for (const Part& part : parts)
        std::erase_if(names.emplace_back(part.path), [](char letter) { return letter >= '0' && letter <= '9'; });
    for (size_t at = 0; at < parts.size(); ++at) parts[at].set = setOf(names[at], names);
}

// "*.uue" brings part 10 before part 2, and `find` or a file manager any order, which nothing in the parts may tell. So
// those of one set come in the order of their numbers or letters, behind the first of them. Numbers that don't begin
// with the beginning, where the given order does, mean something else.
void putInOrder(std::vector<Part>& parts) {
    const auto number = [](const Part& part) { return LogicalSortKey(part.path); };
    const auto begins = [](const Part& part) { return IsEncodedTextFile(part.text) != EncodedText::None; };
    findSets(parts);
    for (auto first = parts.begin(); first != parts.end();) {
        const std::string set = first->set;
        // Brings the parts of this set together where its first one stands, and leaves the others
        // in their given order for the next rounds.
        const auto end = std::stable_partition(first, parts.end(), [&](const Part& part) { return part.set == set; });
        // If p2 is given before p1, and p2 holds the beginning of an encoded file but p1 doesn't,
        // the given order stays. With the beginning in p1, or in both, the numbers decide.
        const bool hasOwnOrder = begins(*first) && !begins(*std::ranges::min_element(first, end, {}, number));
        if (!hasOwnOrder) std::ranges::sort(first, end, {}, number);
        first = end;
    }
}

// Whether `split -b` has cut a line in two: its halves are together as long as the line above.
bool isWithinLine(std::string_view text, std::string_view next) {
    const size_t cut = text.rfind('\n');
    // Without a whole line above there is no length to compare with.
    if (cut == text.npos || cut == 0) return false;
    const size_t above = text.rfind('\n', cut - 1) + 1;  // 0 for the first line
    // After the line "M1234567" a text ending in "M12" has 3 characters left over; if the next
    // begins with "34567" and a line break, 3 + 5 is 8, the length above, so the two belong
    // together. A next text without a break counts whole.
    return text.size() - (cut + 1) + std::min(next.find('\n'), next.size()) == cut - above;
}

}  // namespace

// `paths` must not be empty: its first path, as given and not as sorted, later names the source
// for the folder. One file that can't be read ends everything before decoding begins.
bool DecodeTextFiles(QWidget* owner, const std::vector<std::string>& paths) {
    std::vector<Part> parts;
    for (const std::string& path : paths) {
        if (std::ranges::count(parts, path, &Part::path)) continue;  // as in "p1.uue p*.uue"
        std::optional<std::string> part = readText(owner, path);
        if (!part) return false;
        parts.push_back({path, std::move(*part), {}});
    }
    // The order has to be settled first, because the text of the front part is moved out next.
    putInOrder(parts);
    std::string text = std::move(parts.front().text);
    for (const Part& part : std::span(parts).subspan(1)) {
        // The break keeps the last line of one part from running into the first of the next,
        // except where a cut line has to close up again.
        if (!text.ends_with('\n') && !isWithinLine(text, part.text)) text += '\n';
        text += part.text;
    }
    return decodeText(owner, text, paths.front(), Str::FileNotUuOrMime);
}

bool DecodeClipboardText(QWidget* owner) {
    return decodeText(owner, FromQString(QApplication::clipboard()->text()), "encode.tmp", Str::ClipboardNotUuOrMime);
}

bool ConvertJisFile(QWidget* owner, const std::string& path) {
    constexpr int shiftJis = 932;
    const std::optional<std::string> bytes = readText(owner, path);
    if (!bytes) return false;
    // `lacksSome` stands for bytes that could not be read, `losesSome` for characters that
    // Shift_JIS doesn't have; either makes the result less than whole.
    bool lacksSome = false, losesSome = false;
    // A text in any other code would be ruined by being read as JIS.
    const std::string text = DecodeText(*bytes, GuessTextCoding(*bytes), &lacksSome);
    const std::string converted = EncodeText(text, shiftJis, &losesSome);
    const QString loss = "シフト JIS にできない文字があり、'_' に置き換わります。";
    const bool isWhole = !lacksSome && !losesSome;
    if (!HasDisplay()) {
        if (!isWhole) AppMessageBox(loss, Box::Warning, owner);
        // The shift binds before `&&`, so this writes the text and then gives true only if the
        // stream is still good and nothing was lost. A text with losses is written all the same.
        return std::cout << converted && isWhole;
    }
    const int answer = AppMessageBox(Str::ShowConversionQuestion, Box::YesNoCancel | Box::Question, owner);
    if (answer == Button::Yes) ShowLogWindow(owner, {.text = text, .type = LogWindowType::Convert});
    // Yes has shown the text and is done, and Cancel gives false. No goes on to saving, where a
    // loss must first be accepted in a box that has "No" as its default.
    if (answer != Button::No) return answer == Button::Yes;
    const int flags = Box::YesNo | Box::Warning | Box::SecondDefault;
    return (isWhole || AppMessageBox(loss + "\n\n保存しますか？", flags, owner) == Button::Yes) &&
           saveConverted(owner, path, converted);
}
