/*
 * Lets the user pick the next volume in a file dialog that opens in the wanted file's folder and
 * has its name in the title; without a display or a choice it returns nullopt.
 */
#include <QFileDialog>
#include <filesystem>

#include "common/look/look.h"
#include "common/look/text.h"
#include "engine/dialogs/questions.h"

std::optional<std::string> AskNextVolume(QWidget* owner, const std::string& wanted) {
    if (!HasDisplay()) return std::nullopt;
    const std::filesystem::path path = wanted;
    const QString filter = "すべてのファイル (*)";
    const QString title = Tr(Str::ChooseNextVolume) + " - " + ToQString(path.filename());
    const QString chosen = QFileDialog::getOpenFileName(owner, title, ToQString(path.parent_path()), filter);
    if (chosen.isEmpty()) return std::nullopt;
    return FromQString(chosen);
}
