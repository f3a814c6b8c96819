#include "app/widgets/browse.h"

#include <QLineEdit>
#include <QPushButton>
#include <filesystem>
#include <vector>

#include "app/core/file_dialogs.h"
#include "app/widgets/dropped_path.h"
#include "app/widgets/name_list_dialog.h"
#include "common/base/places.h"
#include "common/look/controls.h"
#include "common/look/text.h"
#include "common/modules/modules.h"
#include "common/process/process.h"

namespace {

// The folder of the program that a typed command line names.
std::string programFolder(const std::string& typed) {
    const std::vector<std::string> words = SplitArguments(typed);
    const auto found = words.empty() ? std::nullopt : FindArcLibrary(words.front());
    return found ? std::filesystem::path(*found).parent_path().string() : "/usr/bin";
}

QPushButton* plainButton(int number, const QString& text) {
    auto* button = Numbered(new QPushButton(text), number);
    button->setAutoDefault(false);
    return button;
}

}  // namespace

std::string BrowseFor(QWidget* owner, Browse kind, const std::string& start, const QString& title) {
    FileRequest request{owner, title, start};
    switch (kind) {
        case Browse::Folder:
            return BrowseForFolder(owner, title, start);
        case Browse::File:
            break;
        case Browse::Program:
            request.title = "プログラムの指定";
            request.start = programFolder(start);
            break;
        case Browse::Picture:
            request.title = "画像ファイルの指定";
            if (start.empty()) request.start = UserFolder(UserPlace::Pictures);
            request.types = {{"画像ファイル", "*.bmp *.jpg *.jpeg *.gif *.dib *.png"}, {"すべてのファイル", "*.*"}};
            break;
        case Browse::Sound:
            request.title = "サウンドファイルの指定";
            if (start.empty()) request.start = "/usr/share/sounds";
            request.types = {{"サウンドファイル", "*.wav *.oga *.ogg"}, {"すべてのファイル", "*.*"}};
            break;
    }
    const std::vector<std::string> chosen = ShowFileDialog(request);
    return chosen.empty() ? std::string() : chosen.front();
}

QPushButton* BrowseButton(int number, const QString& text, QLineEdit* field, Browse kind, const QString& title) {
    QPushButton* button = plainButton(number, text);
    const auto take = [=](const QString& path) {
        field->setText(kind == Browse::Program && path.contains(' ') ? '"' + path + '"' : path);
    };
    QObject::connect(button, &QPushButton::clicked, field, [=] {
        const QString chosen = ToQString(BrowseFor(field->window(), kind, FromQString(field->text()), title));
        if (!chosen.isEmpty()) take(chosen);
    });
    TakeDroppedPath(field, kind == Browse::Folder ? PathKind::Folder : PathKind::File, take);
    return button;
}

QPushButton* NameListButton(int number, const QString& text, QLineEdit* field, const QString& title,
                            const QString& prompt, bool plainNames) {
    QPushButton* button = plainButton(number, text);
    QObject::connect(button, &QPushButton::clicked, field, [=] {
        QString names = field->text();
        if (!AskNameList(field->window(), title, prompt, names, plainNames)) return;
        field->setText(names);
        field->setCursorPosition(0);
    });
    return button;
}
