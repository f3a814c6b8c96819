#include "app/widgets/dropped_path.h"

#include <QDropEvent>
#include <QLineEdit>
#include <QMimeData>
#include <filesystem>

#include "app/core/file_urls.h"
#include "common/files/work_folders.h"
#include "common/look/text.h"

namespace {

class DroppedPath : public QObject {
public:
    DroppedPath(QLineEdit* field, PathKind kind, std::function<void(const QString&)> take)
        : QObject(field), m_kind(kind), m_take(std::move(take)) {
        field->installEventFilter(this);
    }

    bool eventFilter(QObject*, QEvent* event) override {
        const bool isDrop = event->type() == QEvent::Drop;
        if (!isDrop && event->type() != QEvent::DragEnter && event->type() != QEvent::DragMove) return false;
        auto* drag = static_cast<QDropEvent*>(event);
        // Entries that are dragged out of an archive would have to be extracted to tell their paths.
        if (!drag->mimeData()->hasUrls() || drag->source()) return false;
        drag->setDropAction(Qt::CopyAction);  // after a move the file manager would take the file away
        drag->accept();
        if (isDrop) drop(drag->mimeData()->urls());
        return true;
    }

private:
    void drop(const QList<QUrl>& urls) const {
        const std::string path = urls.size() == 1 ? LocalPath(urls.front()) : std::string();
        std::error_code ignored;
        // A folder out of an archive in another window is a copy that is deleted later, with all that is put there.
        if (m_kind == PathKind::Folder && LiesInWorkFolder("opened", path)) return;
        if (!path.empty() && std::filesystem::is_directory(path, ignored) == (m_kind == PathKind::Folder))
            m_take(ToQString(path));
    }

    PathKind m_kind;
    std::function<void(const QString&)> m_take;
};

}  // namespace

void TakeDroppedPath(QLineEdit* field, PathKind kind, std::function<void(const QString& path)> take) {
    new DroppedPath(field, kind, std::move(take));
}
