#include "app/core/file_dialogs.h"

#include <QFileDialog>
#include <filesystem>

#include "common/files/folders.h"
#include "common/look/text.h"

namespace {

QString nearestFolder(std::filesystem::path start) {
    std::error_code ignored;
    while (start.has_relative_path() && !std::filesystem::is_directory(start, ignored)) start = start.parent_path();
    return ToQString(start.has_relative_path() ? start : UserFolder(UserPlace::Home));
}

std::vector<std::string> run(QFileDialog& dialog) {
    std::vector<std::string> chosen;
    if (dialog.exec() != QDialog::Accepted) return chosen;
    for (const QString& path : dialog.selectedFiles()) chosen.push_back(FromQString(path));
    return chosen;
}

}  // namespace

std::vector<std::string> ShowFileDialog(const FileRequest& request) {
    QFileDialog dialog(request.owner, request.title, nearestFolder(request.start));
    dialog.setFileMode(request.mode == FileRequest::OpenMany ? QFileDialog::ExistingFiles : QFileDialog::ExistingFile);
    QStringList types;
    for (const auto& [description, patterns] : request.types) {
        types << description + " (" + (patterns == "*.*" ? "*" : patterns) + ")";
    }
    if (!types.isEmpty()) dialog.setNameFilters(types);
    return run(dialog);
}

std::string BrowseForFolder(QWidget* owner, const QString& title, const std::string& start) {
    QFileDialog dialog(owner, title, nearestFolder(start));
    dialog.setFileMode(QFileDialog::Directory);
    dialog.setOption(QFileDialog::ShowDirsOnly);
    const std::vector<std::string> chosen = run(dialog);
    return chosen.empty() ? std::string() : chosen.front();
}
