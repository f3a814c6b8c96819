#include "app/security/password_tree.h"

#include <QKeyEvent>
#include <algorithm>

#include "app/widgets/file_types.h"
#include "common/look/text.h"
#include "common/text/names.h"
#include "common/text/path_words.h"

namespace {

constexpr int pathRole = Qt::UserRole;

// A new archive that nobody has saved yet has no path of its own.
QString shownName(const std::string& archive) {
    const bool isUnsaved = LastPart(archive).starts_with(GetText(Str::NewArchivePlaceholder));
    return isUnsaved ? Tr(Str::Untitled) : ToQString(archive);
}

std::string archiveOf(const QTreeWidgetItem& item) {
    return FromQString(item.data(0, pathRole).toString());
}

}  // namespace

PasswordTree::PasswordTree() {
    setHeaderHidden(true);
    setUniformRowHeights(true);
    setSelectionMode(ExtendedSelection);
    setTextElideMode(Qt::ElideMiddle);
}

void PasswordTree::fill(const std::vector<std::string>& archives, const std::vector<std::string>& open) {
    clear();
    QTreeWidgetItem *shown = new QTreeWidgetItem({Tr(Str::EncryptedArchivesOpenNow)}), *current = shown;
    auto* others = new QTreeWidgetItem({Tr(Str::EncryptedArchivesHistory)});
    for (const std::string& archive : archives) {
        const auto place = std::ranges::find(open, archive);
        auto* item = new QTreeWidgetItem(place == open.end() ? others : shown, {shownName(archive)});
        item->setData(0, pathRole, ToQString(archive));
        item->setIcon(0, FileTypeIcon(LastPart(archive)));
        item->setToolTip(0, "<nobr>" + item->text(0).toHtmlEscaped());
        if (place != open.end() && place == open.begin()) current = item;
    }
    for (QTreeWidgetItem* root : {shown, others}) {
        root->setIcon(0, ColourIcon("folder"));
        addTopLevelItem(root);
        root->setExpanded(true);
    }
    setCurrentItem(current);
}

std::optional<std::string> PasswordTree::currentArchive() const {
    const QTreeWidgetItem* item = currentItem();
    return item && item->parent() ? std::optional(archiveOf(*item)) : std::nullopt;
}

std::vector<std::string> PasswordTree::selectedArchives() const {
    std::vector<std::string> archives;
    for (const QTreeWidgetItem* item : selectedItems()) {
        if (item->parent()) archives.push_back(archiveOf(*item));
    }
    return archives;
}

bool PasswordTree::findNext(const QString& text) {
    std::vector<QTreeWidgetItem*> items;
    for (QTreeWidgetItemIterator at(this); *at; ++at) items.push_back(*at);
    if (const auto current = std::ranges::find(items, currentItem()); current != items.end())
        std::rotate(items.begin(), current + 1, items.end());
    const std::string pattern = FromQString(text);
    const auto hit = std::ranges::find_if(items, [&](const QTreeWidgetItem* item) {
        const QString path = item->text(0);
        return item->parent() &&
               (path.contains(text, Qt::CaseInsensitive) || WildcardMatch(FromQString(path), pattern));
    });
    if (hit == items.end()) return false;
    setCurrentItem(*hit, 0, QItemSelectionModel::ClearAndSelect);
    scrollToItem(*hit);
    return true;
}

// Enter stays here: the dialog's default button would put a password on the clipboard.
void PasswordTree::keyPressEvent(QKeyEvent* event) {
    if (event->key() == Qt::Key_Delete)
        deletePressed();
    else if (event->key() != Qt::Key_Return && event->key() != Qt::Key_Enter)
        QTreeWidget::keyPressEvent(event);
}
