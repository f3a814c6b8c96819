/*
 * Builds the settings page for unpacking archives. The helpers tie boxes to the profile through
 * load and store steps, and several boxes often share one setting: as words in a string of
 * switches, as single bits, or as the lower and upper half of a number. A store step therefore
 * writes all boxes of its setting together. Boxes that refine another one are enabled only while
 * that one is ticked.
 */
#include "app/options/extraction_page.h"

#include <QComboBox>

#include "app/widgets/link_label.h"
#include "app/widgets/parts.h"
#include "app/widgets/settings_page.h"
#include "common/look/controls.h"
#include "common/settings/profile.h"
#include "engine/dialogs/questions.h"

namespace {

enum ControlNumber {
    AskOverwrite = 1055,
    HiddenToo = 1056,
    KeepTar = 1047,
    SkipForks = 1902,
    KeepOrigin = 1950,
    OriginQuietly = 1951,
    OpenPrograms = 1992,
    ComposeNames = 1996,
    OldCodePages = 1997,
    NoTwinFolder = 1497,
    TwinQuietly = 1523,
    NoFolderForOne = 1595,
    OneQuietly = 1524,
};

// Asked sets a bit in the lower half only; unasked fills 32 bits. Masking off the lower half
// leaves 0 of the first and 0xFFFF0000 of the second, which is how the two are told apart.
constexpr int64_t originAsked = 1, originUnasked = 0xFFFFFFFF;  // NTFSZoneId
// Separate bits, so both rules together are stored as 3.
constexpr int64_t noTwinFolder = 1, noFolderForOne = 2;         // NotMakeDoubleDir
// One half of the number for each rule: 1 silences the first question, 0x10000 the second, 0x10001
// both.
constexpr int64_t twinUnasked = 1, oneUnasked = 0x10000;        // NotAskMkDblDirMsg
constexpr int64_t lowerHalf = 0xFFFF;

// Unlike its namesake for compression, this one writes the whole string anew, so switches other
// than these are lost on a save. "-jc" is always written. With both boxes ticked the string is
// "-a1 -c -jc ".
void addSwitches(SettingsPage& page, QVBoxLayout& to) {
    constexpr Setting switches("Option", "UserExtractOption");
    // A plain search for the word will do: "-jc" does not contain "-c", so the fixed switch never
    // ticks the overwrite box.
    const auto holds = [switches](const char* word) {
        return [=] { return GetProfileString(switches).find(word) != std::string::npos; };
    };
    QCheckBox* ask = page.box(AskOverwrite, "解凍先に同名ファイルがある場合は上書き確認する(&W)", holds("-c"));
    QCheckBox* hidden = page.box(HiddenToo, "隠し属性､システム属性も展開(&T)", holds("-a1"));
    page.onStore([=] {
        WriteProfileString(switches,
                           std::string(hidden->isChecked() ? "-a1 " : "") + (ask->isChecked() ? "-c " : "") + "-jc ");
    });
    to.addWidget(ask);
    to.addWidget(hidden);
    to.addWidget(Indented(NoteLabel("オフにすると、実行権限などのパーミッションも復元しません。")));
}

// The two boxes make three states: 0 when the mark is not kept, otherwise one of the two values
// above. With the first box off, the choice of the second is not remembered.
void addOriginMark(SettingsPage& page, QVBoxLayout& to) {
    constexpr Setting mark("Zelbor\\Settings", "NTFSZoneId");
    QCheckBox* keep =
        page.box(KeepOrigin, "ダウンロード元の情報を維持して展開(&Z)", [=] { return GetProfileInt(mark) != 0; });
    QCheckBox* quietly = page.box(OriginQuietly, "維持する際、確認ダイアログを表示しない(&Q)",
                                  [=] { return (GetProfileInt(mark) & ~lowerHalf) != 0; });
    page.onStore([=] {
        WriteProfileInt(mark, !keep->isChecked() ? 0 : quietly->isChecked() ? originUnasked : originAsked);
    });
    EnabledBy(keep, {quietly});
    to.addWidget(keep);
    to.addWidget(Indented(quietly));
}

void addOldCodePage(SettingsPage& page, QVBoxLayout& to) {
    constexpr Setting number("Option", "OldCodePage");
    auto* pages = Numbered(new QComboBox, OldCodePages);
    AddCodePages(*pages);
    pages->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    page.watch(pages, &QComboBox::currentIndexChanged);
    // A stored number that the list lacks gives index -1 and leaves no line chosen. The store step
    // then writes nothing, so opening and saving the page does not replace that number.
    page.onLoad([=] { pages->setCurrentIndex(pages->findData(static_cast<int>(GetProfileInt(number)))); });
    page.onStore([=] {
        if (pages->currentIndex() >= 0) WriteProfileInt(number, pages->currentData().toInt());
    });
    auto* label = new QLabel("Unicode でないファイル名の文字コード(&L):");
    label->setBuddy(pages);
    to.addWidget(Row({label, pages}, false));
}

void addFolderRules(SettingsPage& page) {
    constexpr Setting rules("Option", "NotMakeDoubleDir"), unasked("Option", "NotAskMkDblDirMsg");
    // Makes the load test for a box: it is ticked if any of the given bits is set. For the quiet
    // boxes that is a whole half, so values other than 1 and 0x10000 count as well.
    const auto has = [](Setting setting, int64_t bits) { return [=] { return (GetProfileInt(setting) & bits) != 0; }; };
    QCheckBox* twin =
        page.box(NoTwinFolder, "解凍先フォルダ以下に同じ名前のフォルダを2重に作成しない(&D)", has(rules, noTwinFolder));
    QCheckBox* twinQuietly = page.box(TwinQuietly, "確認メッセージを表示しない(&S)", has(unasked, lowerHalf));
    QCheckBox* one = page.box(NoFolderForOne, "書庫内にファイル(フォルダ)が１個の場合はフォルダを作成しない(&I)",
                              has(rules, noFolderForOne));
    QCheckBox* oneQuietly = page.box(OneQuietly, "確認メッセージを表示しない(&N)", has(unasked, ~lowerHalf));
    page.onStore([=] {
        // Both settings are written in full from the four boxes. A quiet box counts even while it
        // is disabled, so its choice survives when its rule is off.
        WriteProfileInt(rules, (twin->isChecked() ? noTwinFolder : 0) | (one->isChecked() ? noFolderForOne : 0));
        WriteProfileInt(unasked,
                        (twinQuietly->isChecked() ? twinUnasked : 0) | (oneQuietly->isChecked() ? oneUnasked : 0));
    });
    EnabledBy(twin, {twinQuietly});
    EnabledBy(one, {oneQuietly});
    QVBoxLayout* inside =
        page.group(SettingsPage::Left, "解凍先フォルダ作成抑止  ※「書庫名でフォルダを作成」 有効時のみ");
    inside->addWidget(twin);
    inside->addWidget(Indented(twinQuietly));
    inside->addWidget(one);
    inside->addWidget(Indented(oneQuietly));
}

}  // namespace

// The order of the calls is the order on the page, as each adds its controls below the ones
// before.
SettingsPage* MakeExtractionPage() {
    auto* page = new SettingsPage;
    QVBoxLayout* inside = page->group(SettingsPage::Left, "解凍時の動作");
    addSwitches(*page, *inside);
    inside->addWidget(
        page->box(KeepTar, ".tar.xx の解凍では .tar アーカイブを抽出(&R)", {"Tar32", "ExtractTarInOneStep"}, 0, 1));
    inside->addWidget(page->box(SkipForks, "&MAC リソースフォークを読み飛ばす  *zip,tar,7z", {"Option", "SkipMacRes"}));
    addOriginMark(*page, *inside);
    inside->addWidget(
        page->box(OpenPrograms, "P&Eファイル(実行ファイル)をアーカイブと見なして開く", {"Option", "OpenPE"}));
    inside->addWidget(
        page->box(ComposeNames, "ファイル名文字の Unicode NFD を NFC に最適化(&V)  *ZIP", {"Option", "NfdToNfc"}));
    addOldCodePage(*page, *inside);
    addFolderRules(*page);
    return page;
}
