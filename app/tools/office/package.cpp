/*
 * Shrinks the pictures of an unpacked Office document and keeps its tables true to the result.
 * Package first lists the parts, then reads the content types and relationships to learn which
 * pictures are referenced, from where, and how large they are shown. Workers convert the pictures
 * into files beside the folder; after that a single thread moves the smaller ones in, edits the
 * tables in memory and finally writes those that changed. The steps share m_parts, m_tables and
 * m_reason, and depend on this order. If a table cannot be read, the pictures stay as they are and
 * the names are still returned.
 */
#include "app/tools/office/package.h"

#include <QXmlStreamReader>
#include <QXmlStreamWriter>
#include <algorithm>
#include <map>
#include <optional>

#include "app/tools/office/convert_picture.h"
#include "app/tools/office/shown_sizes.h"
#include "common/files/folders.h"
#include "common/files/whole_file.h"
#include "common/look/text.h"
#include "common/process/parallel.h"
#include "common/text/names.h"

namespace fs = std::filesystem;

namespace {

constexpr size_t mostPartBytes = 512 << 20;
constexpr unsigned mostPicturesAtOnce = 4;  // a photo takes a hundred megabytes while it is worked on

// The content types and the relationships: a root element and a row of empty ones with attributes.
struct Table {
    struct Row {
        QString name;
        std::vector<std::pair<QString, QString>> attributes;

        // A missing attribute gives a null string, which equals no real value. Callers rely on
        // this to pass over rows of another kind, such as a Default row when they look for a
        // PartName.
        QString value(const QString& key) const {
            const auto found = std::ranges::find(attributes, key, &std::pair<QString, QString>::first);
            return found == attributes.end() ? QString() : found->second;
        }
    };
    QString root, space;
    std::vector<Row> rows;
};

// Nothing for XML that has more in it than Table can write back.
std::optional<Table> readTable(const QByteArray& bytes) {
    QXmlStreamReader xml(bytes);
    // Namespace declarations are not among the attributes, so an xmlns on the root is accepted
    // while any other attribute there is refused.
    if (!xml.readNextStartElement() || !xml.attributes().isEmpty()) return std::nullopt;
    Table table{xml.name().toString(), xml.namespaceUri().toString(), {}};
    while (xml.readNextStartElement()) {
        if (xml.namespaceUri() != table.space) return std::nullopt;
        Table::Row row{xml.name().toString(), {}};
        for (const QXmlStreamAttribute& attribute : xml.attributes()) {
            if (!attribute.namespaceUri().isEmpty()) return std::nullopt;
            row.attributes.emplace_back(attribute.name().toString(), attribute.value().toString());
        }
        table.rows.push_back(row);
        // Looks for a child element, which Table could not hold, and at the same time moves past
        // the end of this row so that the outer loop finds the next one.
        if (xml.readNextStartElement()) return std::nullopt;
    }
    // The loop also ends on malformed XML, so only this check tells a complete table from one that
    // broke off.
    return xml.hasError() ? std::nullopt : std::optional(table);
}

// The namespace is written as a default xmlns on the root. The rows carry no prefix and so fall
// into it too, which is why readTable insists on a single namespace.
std::string bytesOf(const Table& table) {
    QByteArray bytes;
    QXmlStreamWriter xml(&bytes);
    xml.writeStartDocument("1.0", true);
    xml.writeStartElement(table.root);
    xml.writeAttribute("xmlns", table.space);
    for (const Table::Row& row : table.rows) {
        xml.writeEmptyElement(row.name);
        for (const auto& [key, value] : row.attributes) xml.writeAttribute(key, value);
    }
    xml.writeEndDocument();
    return bytes.toStdString();
}

bool IsPictureExtension(const std::string& part) {
    return MatchAnyPattern(part, "*.bmp;*.dib;*.jpg;*.jpeg;*.png;");
}

// Names of parts are the same in either case, and with or without percent signs for special characters.
std::string keyOf(const std::string& part) {
    // "word/media/Image%201.PNG" and "word/media/image 1.png" get the same key. Keys serve for
    // comparing only; files are opened by the names kept as values in m_parts.
    return FoldCase(QByteArray::fromPercentEncoding(QByteArray::fromStdString(part)).toStdString());
}

class Package {
public:
    Package(const fs::path& folder, const PictureOptions& options, std::error_code& reason)
        : m_folder(folder), m_options(options), m_reason(reason) {}

    std::vector<std::string> recompress(const std::atomic<bool>& cancel) {
        if (!listParts()) return {};
        if (readTables()) {
            // Each worker changes nothing but the result of its own picture, so no lock is needed.
            // Whatever touches the tables or the list of parts has to wait for the loop below.
            RunParallel(m_pictures.size(), WorkerCount(mostPicturesAtOnce), [&](size_t index, unsigned) {
                convert(index);
                return !cancel;
            });
            for (size_t index = 0; index < m_pictures.size() && !m_reason; ++index) replace(index);
            if (!m_reason) writeTables();
        }
        if (cancel || m_reason) return {};
        std::vector<std::string> names;
        for (const auto& [key, name] : m_parts) names.push_back(name);
        std::ranges::sort(names, [](const auto& a, const auto& b) { return ComparePathsLogical(a, b) < 0; });
        // Moves the content types to the front and leaves the other names in their sorted order.
        std::stable_partition(names.begin(), names.end(),
                              [](const std::string& name) { return name == ContentTypesPart; });
        return names;
    }

private:
    struct PictureRef {
        std::string relationships;  // the part that holds it
        // An index into the rows of that table. It stays valid because only the content types gain
        // or lose rows; in relationships just the attribute values change.
        size_t row;
    };
    struct Picture {
        std::string part;
        // Invalid when at least one use does not tell its size; the picture then keeps its pixels
        // if toShownSize is set.
        QSize shown;
        std::vector<PictureRef> references = {};
        PictureResult result = PictureResult::Nothing;
    };

    // A link would bring a file of the user's into the copy.
    bool listParts() {
        for (fs::recursive_directory_iterator at(m_folder, m_reason), end; !m_reason && at != end;
             at.increment(m_reason)) {
            const fs::file_status status = at->symlink_status(m_reason);
            if (m_reason || fs::is_directory(status)) continue;
            const std::string name = at->path().lexically_relative(m_folder);
            // emplace refuses a second part with the same key, as "A.png" beside "a.png", because
            // a reference could not tell them apart. Such a pair ends the listing just as a link
            // or a special file does.
            if (fs::is_regular_file(status) && m_parts.emplace(keyOf(name), name).second) continue;
            m_reason = std::make_error_code(std::errc::invalid_argument);
            // Leaving the loop keeps the error; a further successful increment would clear it.
            break;
        }
        return !m_reason;
    }

    // A failed read gives no bytes. For a table that makes readTable refuse it, and for a document
    // part it leaves all shown sizes unknown.
    QByteArray read(const std::string& part) const {
        std::error_code ignored;
        return QByteArray::fromStdString(ReadWholeFile(m_folder / part, mostPartBytes, ignored).value_or(""));
    }

    // False: one cannot be read. No picture may change then, because a reference to it could be missed.
    bool readTables() {
        for (const auto& [key, name] : m_parts) {
            if (name != ContentTypesPart && !key.ends_with(".rels")) continue;
            const std::optional<Table> table = readTable(read(name));
            if (!table) return false;
            m_tables[name] = *table;
            if (name != ContentTypesPart) findPictures(name);
        }
        return true;
    }

    // "word/_rels/document.xml.rels" holds the references of "word/document.xml".
    void findPictures(const std::string& relationships) {
        const fs::path base = fs::path(relationships).parent_path().parent_path();
        // Ids are unique only within one relationships part, so the sizes belong to this call.
        // They are read when the first picture turns up, which spares parsing parts that have
        // none.
        std::optional<std::map<QString, QSize>> sizes;
        const std::vector<Table::Row>& rows = m_tables[relationships].rows;
        for (size_t row = 0; row < rows.size(); ++row) {
            if (rows[row].value("TargetMode") == "External") continue;
            // A relative target starts from the base: "../media/a.png" in "ppt/slides" gives
            // "/ppt/media/a.png". An absolute one replaces the base. The leading slash also stops
            // ".." from climbing above the package.
            const fs::path target = ("/" / base / FromQString(rows[row].value("Target"))).lexically_normal();
            const auto found = m_parts.find(keyOf(target.relative_path()));
            if (found == m_parts.end() || !IsPictureExtension(found->second)) continue;
            if (("/" + found->first).find("/media/") == std::string::npos) continue;
            if (!sizes) sizes = FindShownSizes(read(base / fs::path(relationships).stem()));
            // An Id that the sizes do not contain yields an invalid size here, which counts as
            // unknown.
            const QSize shown = (*sizes)[rows[row].value("Id")];
            auto known = std::ranges::find(m_pictures, found->second, &Picture::part);
            if (known == m_pictures.end()) known = m_pictures.insert(known, {found->second, shown});
            // Several parts may use one picture, so it must suffice for the largest use, and a
            // single unknown use makes the whole size unknown.
            known->shown = LargerUse(known->shown, shown);
            known->references.push_back({relationships, row});
        }
    }

    // Beside the package's folder, where no part can have that name.
    fs::path convertedFile(size_t index) const { return m_folder.string() + "." + std::to_string(index); }

    void convert(size_t index) {
        // Serves when the shown size is unknown: ConvertPicture then goes by the percentage, and
        // 100 keeps every pixel. With a valid size it ignores this number.
        constexpr int unchanged = 100;
        Picture& picture = m_pictures[index];
        const fs::path old = m_folder / picture.part, made = convertedFile(index);
        const PictureResult result = m_options.toShownSize
                                         ? ConvertPicture(old, made, m_options.quality, unchanged, picture.shown)
                                         : ConvertPicture(old, made, m_options.quality, m_options.percent, {});
        std::error_code ignored;
        // For a file that does not exist file_size gives the largest possible number, so a failed
        // conversion never counts as smaller. At equal size the old picture stays.
        if (fs::file_size(made, ignored) < fs::file_size(old, ignored)) picture.result = result;
    }

    void replace(size_t index) {
        const Picture& picture = m_pictures[index];
        if (picture.result == PictureResult::Nothing) return;
        const bool isJpeg = picture.result == PictureResult::Jpeg;
        std::string name = picture.part;
        // A name that already fits the format is kept, and the new file simply takes the place of
        // the old one. Otherwise, as when a .bmp became a JPEG, name, references and content type
        // change before the old file goes.
        if (!MatchAnyPattern(name, isJpeg ? "*.jpg;*.jpeg;" : "*.png;")) {
            name = rename(picture, isJpeg ? ".jpg" : ".png");
            declare(name, isJpeg ? "image/jpeg" : "image/png");
            fs::remove(m_folder / picture.part, m_reason);
        }
        if (!m_reason) fs::rename(convertedFile(index), m_folder / name, m_reason);
    }

    // Gives the new name.
    std::string rename(const Picture& picture, const std::string& extension) {
        const auto withEnding = [](const std::string& name, const std::string& ending) {
            return name.substr(0, name.rfind('.')) + ending;
        };
        std::string ending = extension;
        // Tries endings until the key is free: for "image1.bmp", if "image1.jpg" is taken, the
        // next try is "image1_1.jpg".
        for (int number = 1; m_parts.contains(keyOf(withEnding(picture.part, ending))); ++number)
            ending = "_" + std::to_string(number) + extension;
        for (const PictureRef& reference : picture.references) {
            for (auto& [key, value] : m_tables[reference.relationships].rows[reference.row].attributes) {
                // Only the ending is exchanged, so a target keeps its form, relative or absolute:
                // "media/image1.bmp" becomes "media/image1_1.jpg".
                if (key == "Target") value = ToQString(withEnding(FromQString(value), ending));
            }
            m_changed.push_back(reference.relationships);
        }
        // Drops an Override for the old name, which would otherwise declare a part that is gone.
        // PartName begins with a slash, unlike the names in m_parts.
        std::erase_if(m_tables[ContentTypesPart].rows, [&](const Table::Row& row) {
            return keyOf(FromQString(row.value("PartName"))) == keyOf("/" + picture.part);
        });
        const std::string name = withEnding(picture.part, ending);
        m_parts.erase(keyOf(picture.part));
        return m_parts[keyOf(name)] = name;
    }

    void declare(const std::string& part, const QString& type) {
        const QString extension = ToQString(part.substr(part.rfind('.') + 1));
        std::vector<Table::Row>& rows = m_tables[ContentTypesPart].rows;
        const auto known = std::ranges::find_if(rows, [&](const Table::Row& row) {
            return row.value("Extension").compare(extension, Qt::CaseInsensitive) == 0;
        });
        // An extension not yet listed gets a Default row, placed in front of the others. One
        // listed with another type keeps it for the parts that rely on it, and the new part alone
        // gets an Override.
        if (known == rows.end())
            rows.insert(rows.begin(), {"Default", {{"Extension", extension}, {"ContentType", type}}});
        else if (known->value("ContentType") != type)
            rows.push_back({"Override", {{"PartName", ToQString("/" + part)}, {"ContentType", type}}});
        // Noted even when no row was added, because rename() may have removed one.
        m_changed.push_back(ContentTypesPart);
    }

    void writeTables() {
        for (const auto& [name, table] : m_tables) {
            // m_changed may name a table several times; the count serves as a yes or no, so each
            // is written once. Unchanged tables keep their original bytes.
            if (std::ranges::count(m_changed, name) && !WriteFileOrFolder(m_folder / name, bytesOf(table), m_reason))
                return;
        }
    }

    // These three refer to the caller's objects, so a Package must not outlive the call. The
    // folder must not end in a separator, or convertedFile() would name files inside it.
    const fs::path& m_folder;
    const PictureOptions& m_options;
    std::error_code& m_reason;
    std::map<std::string, std::string> m_parts;  // their names, by keyOf
    std::map<std::string, Table> m_tables;
    std::vector<std::string> m_changed;  // tables
    std::vector<Picture> m_pictures;
};

}  // namespace

std::vector<std::string> RecompressPictures(const fs::path& folder, const PictureOptions& options,
                                            const std::atomic<bool>& cancel, std::error_code& reason) {
    return Package(folder, options, reason).recompress(cancel);
}
