#pragma once

#include <QString>
#include <QWidget>
#include <string>
#include <utility>
#include <vector>

struct FileRequest {
    enum Mode { Open, OpenMany };
    QWidget* owner = nullptr;
    QString title;
    std::string start;                                // the nearest folder that exists is shown
    std::vector<std::pair<QString, QString>> types;   // description and patterns ("*.zip *.lzh")
    Mode mode = Open;
};
std::vector<std::string> ShowFileDialog(const FileRequest& request);  // none: cancelled

// Empty when cancelled.
std::string BrowseForFolder(QWidget* owner, const QString& title, const std::string& start);
