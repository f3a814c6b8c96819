/*
 * Turns the name of an entry into a type text and icons by its ending alone. ending() cuts the
 * name down to a short key, mimeType() asks the MIME database about that key, and the answers are
 * kept by key, so a long list costs one lookup per kind. The cache of texts has a mutex; those of
 * icons have none and rely on staying in one thread.
 */
#include "app/widgets/file_types.h"

#include <QMimeDatabase>
#include <QPainter>
#include <mutex>
#include <string>
#include <unordered_map>

#include "common/archives/probe.h"
#include "common/look/text.h"

namespace {

// With std::equal_to<> this lets the maps be searched by a string_view, without making a
// std::string for each lookup.
struct TextHash {
    using is_transparent = void;
    size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
};
template <typename Value>
using ByEnding = std::unordered_map<std::string, Value, TextHash, std::equal_to<>>;

// The part of a name that tells its kind: ".gz", ".tar.gz", or the whole name when it has no extension. Long endings
// are no extensions, and the tables below stay small.
std::string_view ending(std::string_view name) {
    const size_t dot = name.rfind('.');
    // The dot of ".bashrc" begins no extension, so the whole name is the key, cut to 32 bytes.
    if (dot == std::string_view::npos || dot == 0 || name.size() - dot > 16) return name.substr(0, 32);
    const std::string_view before = name.substr(0, dot);
    // "a.tar.gz" has its last dot at 5, and the key begins 4 before it: ".tar.gz". In ".tar.gz"
    // that dot is at 4, so the key is only ".gz".
    return name.substr(before.ends_with(".tar") && dot > 4 ? dot - 4 : dot);
}

QMimeType mimeType(std::string_view ending) {
    // The database matches whole file names, so ".gz" is asked for as "x.gz".
    const std::string name = ending.starts_with('.') ? "x" + std::string(ending) : std::string(ending);
    return QMimeDatabase().mimeTypeForFile(ToQString(name), QMimeDatabase::MatchExtension);
}

QString describe(std::string_view ending) {
    const QMimeType type = mimeType(ending);
    if (!type.isDefault() && !type.comment().isEmpty()) return type.comment();
    const QString word = Tr(Str::FileTypeWord);
    return ending.starts_with('.') ? ToQString(ending.substr(1)) + " " + word : word;
}

}  // namespace

QString FileTypeText(std::string_view name) {
    static std::mutex guard;
    static ByEnding<QString> known;
    const std::string_view key = ending(name);
    const std::lock_guard lock(guard);
    const auto found = known.find(key);
    if (found != known.end()) return found->second;
    // Starting over keeps the cache bounded. Callers hold copies, so clearing takes nothing from
    // them.
    if (known.size() > 20000) known.clear();
    return known.emplace(key, describe(key)).first->second;
}

QIcon FileTypeIcon(std::string_view name, bool large) {
    static ByEnding<QIcon> knownSmall, knownLarge;
    ByEnding<QIcon>& known = large ? knownLarge : knownSmall;
    const std::string_view key = ending(name);
    const auto found = known.find(key);
    if (found != known.end()) return found->second;
    if (known.size() > 20000) known.clear();
    const QMimeType type = mimeType(key);
    QIcon icon;
    // From the most specific picture to the most general; the first that the theme has wins.
    for (const QString& wanted : {type.iconName(), type.genericIconName(), QString("unknown")}) {
        icon = ColourIcon(wanted, large);
        if (!icon.isNull()) break;
    }
    return known.emplace(key, icon).first->second;
}

QIcon ArchiveIcon(std::string_view name) {
    const bool tellsFormat = byExtension(name).type != ArchiveTypeCode::Unknown && !mimeType(ending(name)).isDefault();
    return tellsFormat ? FileTypeIcon(name) : ColourIcon("package-x-generic");
}

QIcon LinkIcon(const QIcon& target) {
    static std::unordered_map<qint64, QIcon> known;
    const auto [place, isNew] = known.try_emplace(target.cacheKey());
    if (!isNew) return place->second;
    QPixmap picture = target.pixmap(QSize(256, 256), 1.0);
    // A picture 256 wide gets a mark of 256 * 2 / 5 = 102 pixels, in the lower left corner.
    const int side = picture.width() * 2 / 5;
    QPainter painter(&picture);
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.drawPixmap(QRect(0, picture.height() - side, side, side),
                       QIcon::fromTheme("emblem-symbolic-link").pixmap(QSize(22, 22), 1.0));  // it has no larger one
    painter.end();
    place->second.addPixmap(picture);
    place->second.addPixmap(picture, QIcon::Selected);
    return place->second;
}

QIcon ColourIcon(const QString& name, bool large) {
    const QIcon theme = QIcon::fromTheme(name);
    if (theme.isNull()) return theme;
    const QPixmap picture = theme.pixmap(large ? QSize(256, 256) : QSize(64, 64), 1.0);
    QIcon icon(picture);
    icon.addPixmap(picture, QIcon::Selected);  // else it is tinted and vanishes in the selection
    return icon;
}
