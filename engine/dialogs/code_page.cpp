#include <QComboBox>

#include "common/look/message_box.h"
#include "common/text/coding.h"
#include "engine/dialogs/dialog.h"
#include "engine/dialogs/questions.h"

namespace {

struct CodePage {
    int number;
    const char *japanese, *english;
};
constexpr CodePage codePages[] = {
    {932, "日本語 (シフト JIS)", "Japanese (Shift-JIS)"},
    {51932, "日本語 (EUC)", "Japanese (EUC)"},
    {65001, "Unicode (UTF-8)", "Unicode (UTF-8)"},
    {936, "簡体字中国語 (GBK)", "Simplified Chinese (GBK)"},
    {950, "繁体字中国語 (Big5)", "Traditional Chinese (Big5)"},
    {949, "韓国語", "Korean"},
    {437, "英語 (米国, DOS)", "English (United States, DOS)"},
    {850, "西ヨーロッパ言語 (DOS)", "Western European (DOS)"},
    {1252, "西ヨーロッパ言語", "Western European"},
    {1250, "中央ヨーロッパ言語", "Central European"},
    {866, "キリル言語 (DOS)", "Cyrillic (DOS)"},
    {1251, "キリル言語", "Cyrillic"},
};

class CodePageDialog : public EngineDialog {
public:
    CodePageDialog(QWidget* owner, std::string_view bytes)
        : EngineDialog(owner, Label("文字コードの指定", "Choose the encoding")) {
        auto* list = Numbered(new QComboBox, 1015);
        auto* label = Numbered(new QLabel(Label("文字コードを指定してください。", "Choose the encoding.")), 1017);
        label->setBuddy(list);
        column->addWidget(label);
        for (const CodePage& page : codePages) {
            list->addItem(QString("%1  %2").arg(page.number).arg(Label(page.japanese, page.english)), page.number);
        }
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

int AskCodePage(QWidget* owner, std::string_view bytes) {
    const Shown<CodePageDialog> dialog(owner, bytes);
    return dialog.ask(cancelButton) == okButton ? dialog->chosen : 0;
}
