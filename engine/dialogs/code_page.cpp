/*
 * Asks in which code page the bytes of a name are written, and shows how they read in the one
 * selected. AddCodePages fills a combo box from a fixed table and stores each number as the item's
 * data. The dialog takes the number back from there at each change, keeps it in chosen and decodes
 * the sample with it. AskCodePage returns that number after OK, else 0.
 */
#include <QComboBox>

#include "common/look/message_box.h"
#include "common/text/coding.h"
#include "engine/dialogs/control_numbers.h"
#include "engine/dialogs/dialog.h"
#include "engine/dialogs/questions.h"

namespace {

struct CodePage {
    int number;
    const char* name;
};
constexpr CodePage codePages[] = {
    {437, "OEM 米国"},
    {708, "アラビア語"},
    {720, "アラビア語"},
    {737, "OEM ギリシャ語"},
    {775, "OEM バルティック"},
    {850, "OEM 西ヨーロッパ"},
    {852, "OEM 中央ヨーロッパ"},
    {855, "OEM キリル語 (主にロシア語)"},
    {857, "OEM トルコ語"},
    {858, "OEM 多言語ラテン"},
    {860, "OEM ポルトガル語"},
    {861, "OEM アイスランド"},
    {862, "OEM ヘブライ語"},
    {863, "OEM フランス語 カナダ"},
    {864, "OEM アラビア語"},
    {865, "OEM ノルディック"},
    {866, "OEM ロシア語 (キリル文字)"},
    {869, "OEM モダンギリシャ語"},
    {870, "多言語ラテン語"},
    {874, "タイ語"},
    {875, "ギリシャ語モダン"},
    {932, "ANSI/OEM 日本語"},
    {936, "ANSI/OEM 簡体字中国語"},
    {949, "ANSI/OEM 韓国語"},
    {950, "ANSI/OEM 繁体字中国語"},
    {1250, "中央ヨーロッパ言語"},
    {1251, "キリル言語"},
    {1252, "西ヨーロッパ言語"},
    {1253, "ギリシャ語"},
    {1254, "トルコ語"},
    {1255, "ヘブライ語"},
    {1256, "アラビア語"},
    {1257, "バルト言語"},
    {1258, "ANSI/OEM ベトナム語"},
    {20866, "キリル言語 (KOI8-R)"},
    {51932, "日本語 (EUC)"},
    {65001, "Unicode (UTF-8)"},
};

class CodePageDialog : public EngineDialog {
public:
    CodePageDialog(QWidget* owner, std::string_view bytes, const std::string& archive)
        : EngineDialog(owner, "文字コードの指定") {
        auto* list = Numbered(new QComboBox, CodePageControl::List);
        const QString which = archive.empty() ? "" : "'" + ToQString(archive) + "'\n\n";
        auto* label = Numbered(new QLabel(which + "文字コードを指定してください。"), CodePageControl::Prompt);
        // Otherwise QLabel could take an archive name that looks like markup for rich text.
        label->setTextFormat(Qt::PlainText);
        label->setBuddy(list);
        column->addWidget(label);
        AddCodePages(*list);
        column->addWidget(list);

        // How the name would read, so that nobody has to guess.
        auto* sample = new TextPane({}, 4);
        sample->setObjectName("sample");
        column->addWidget(sample);
        // The closure owns a copy of the bytes, so the connection does not depend on how long the
        // caller's view lasts.
        const auto choose = [this, list, sample, text = std::string(bytes)] {
            chosen = list->currentData().toInt();
            sample->setMessage(ToQString(DecodeText(text, chosen)));
        };
        connect(list, &QComboBox::currentIndexChanged, this, choose);
        // findData gives -1 for a code page that is not in the table, and qMax then selects entry
        // 0, which is 437.
        list->setCurrentIndex(qMax(0, list->findData(OldCodePage())));
        // The box stands at entry 0 since it was filled, so selecting entry 0 again sends no
        // signal. Without this call, chosen would stay 0 and the sample empty.
        choose();

        column->addLayout(ButtonRow({addAnswer("&OK", okButton), addAnswer(CancelText(), cancelButton)}));
        column->setSizeConstraint(QLayout::SetFixedSize);
    }

    int chosen = 0;
};

}  // namespace

void AddCodePages(QComboBox& list) {
    for (const CodePage& page : codePages) {
        list.addItem(QString("%1  %2").arg(page.number).arg(page.name), page.number);
    }
}

int AskCodePage(QWidget* owner, std::string_view bytes, const std::string& archive) {
    const Shown<CodePageDialog> dialog(owner, bytes, archive);
    // chosen follows the list even if the user then cancels, so it counts only after OK. No table
    // entry has the number 0.
    return dialog.ask(cancelButton) == okButton ? dialog->chosen : 0;
}
