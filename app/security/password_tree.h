#pragma once

#include <QTreeWidget>
#include <functional>
#include <optional>
#include <string>
#include <vector>

// The archives of the password manager under two roots: those that a tab shows, and all others.
class PasswordTree : public QTreeWidget {
public:
    PasswordTree();

    // Selects the first of `open` when it is among the archives, else the first root.
    void fill(const std::vector<std::string>& archives, const std::vector<std::string>& open);

    std::optional<std::string> currentArchive() const;  // nothing for a root
    std::vector<std::string> selectedArchives() const;
    // Selects the next archive, going round, whose path holds the text or fits it as a pattern. False: there is none.
    bool findNext(const QString& text);

    std::function<void()> deletePressed;

protected:
    void keyPressEvent(QKeyEvent* event) override;
};
