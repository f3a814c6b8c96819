#include <QComboBox>

#include "common/look/message_box.h"
#include "common/text/coding.h"
#include "engine/dialogs/control_numbers.h"
#include "engine/dialogs/dialog.h"
#include "engine/dialogs/questions.h"

namespace {

struct CodePage {
    int number;
    const char *japanese, *english;
};
constexpr CodePage codePages[] = {
    {437, "OEM 米国", "OEM United States"},
    {708, "アラビア語", "Arabic"},
    {737, "OEM ギリシャ語", "OEM Greek"},
    {775, "OEM バルティック", "OEM Baltic"},
    {850, "OEM 西ヨーロッパ", "OEM Western European"},
    {852, "OEM 中央ヨーロッパ", "OEM Central European"},
    {855, "OEM キリル語 (主にロシア語)", "OEM Cyrillic (mainly Russian)"},
    {857, "OEM トルコ語", "OEM Turkish"},
    {858, "OEM 多言語ラテン", "OEM Multilingual Latin"},
    {860, "OEM ポルトガル語", "OEM Portuguese"},
    {861, "OEM アイスランド", "OEM Icelandic"},
    {862, "OEM ヘブライ語", "OEM Hebrew"},
    {863, "OEM フランス語 カナダ", "OEM French Canadian"},
    {864, "OEM アラビア語", "OEM Arabic"},
    {865, "OEM ノルディック", "OEM Nordic"},
    {866, "OEM ロシア語 (キリル文字)", "OEM Russian (Cyrillic)"},
    {869, "OEM モダンギリシャ語", "OEM Modern Greek"},
    {870, "多言語ラテン語", "Multilingual Latin"},
    {874, "タイ語", "Thai"},
    {875, "ギリシャ語モダン", "Modern Greek"},
    {932, "ANSI/OEM 日本語", "ANSI/OEM Japanese"},
    {936, "ANSI/OEM 簡体字中国語", "ANSI/OEM Simplified Chinese"},
    {949, "ANSI/OEM 韓国語", "ANSI/OEM Korean"},
    {950, "ANSI/OEM 繁体字中国語", "ANSI/OEM Traditional Chinese"},
    {1250, "中央ヨーロッパ言語", "Central European"},
    {1251, "キリル言語", "Cyrillic"},
    {1252, "西ヨーロッパ言語", "Western European"},
    {1258, "ANSI/OEM ベトナム語", "ANSI/OEM Vietnamese"},
    {51932, "日本語 (EUC)", "Japanese (EUC)"},
    {65001, "Unicode (UTF-8)", "Unicode (UTF-8)"},
};

class CodePageDialog : public EngineDialog {
public:
    CodePageDialog(QWidget* owner, std::string_view bytes)
        : EngineDialog(owner, Label("文字コードの指定", "Choose the encoding")) {
        auto* list = Numbered(new QComboBox, CodePageControl::List);
        auto* label = Numbered(new QLabel(Label("文字コードを指定してください。", "Choose the encoding.")),
                               CodePageControl::Prompt);
        label->setBuddy(list);
        column->addWidget(label);
        AddCodePages(*list);
        column->addWidget(list);

        // How the name would read, so that nobody has to guess.
        auto* sample = new TextPane({}, 4);
        sample->setObjectName("sample");
        column->addWidget(sample);
        const auto choose = [this, list, sample, text = std::string(bytes)] {
            chosen = list->currentData().toInt();
            sample->setMessage(ToQString(DecodeText(text, chosen)));
        };
        connect(list, &QComboBox::currentIndexChanged, this, choose);
        list->setCurrentIndex(qMax(0, list->findData(OldCodePage())));
        choose();

        column->addLayout(ButtonRow({addAnswer("&OK", okButton), addAnswer(CancelText(), cancelButton)}));
        column->setSizeConstraint(QLayout::SetFixedSize);
    }

    int chosen = 0;
};

}  // namespace

void AddCodePages(QComboBox& list) {
    for (const CodePage& page : codePages) {
        list.addItem(QString("%1  %2").arg(page.number).arg(Label(page.japanese, page.english)), page.number);
    }
}

int AskCodePage(QWidget* owner, std::string_view bytes) {
    const Shown<CodePageDialog> dialog(owner, bytes);
    return dialog.ask(cancelButton) == okButton ? dialog->chosen : 0;
}
