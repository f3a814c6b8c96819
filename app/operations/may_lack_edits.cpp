#include "app/operations/may_lack_edits.h"

#include <iostream>

#include "common/files/awaited_edits.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"

std::string TextOfMissingEdits(const std::vector<std::string>& items) {
    std::string names;
    for (const auto& archive : RunOnWorker([&] { return ArchivesAwaitingEdits(items); }))
        names += (names.empty() ? "" : ", ") + archive.string();
    return names.empty() ? names : "次の書庫には、編集した内容がまだ入っていません: " + names;
}

bool MayLackEdits(QWidget* owner, const std::vector<std::string>& items) {
    const std::string text = TextOfMissingEdits(items);
    if (!text.empty() && !HasDisplay()) std::cerr << "Kavoro: " << text << '\n';
    if (text.empty() || !HasDisplay()) return true;
    const QString question =
        "\n\nこのまま続けますか？\n"
        "※ 先に Kavoro のウィンドウで書庫のタブを閉じて更新すると、編集した内容も入ります。";
    return AppMessageBox(ToQString(text) + question, Box::OkCancel | Box::Warning | Box::SecondDefault, owner) ==
           Button::Ok;
}
