#include "app/tools/office/shown_sizes.h"

#include <QXmlStreamReader>

namespace {

constexpr double unitsPerPixel = 9525, wholeInCrops = 100000, mostPixels = 100000;

class SizeReader {
public:
    explicit SizeReader(const QByteArray& part) : xml(part) {}

    std::map<QString, QSize> read() {
        while (!xml.atEnd()) {
            xml.readNext();
            if (xml.isStartElement()) begin();
            if (xml.isEndElement()) end();
        }
        if (xml.hasError()) sizes.clear();
        return sizes;
    }

private:
    bool isGroup() const { return xml.name() == u"grpSp" || xml.name() == u"wgp"; }
    double number(const char* name) const { return xml.attributes().value(QLatin1String(name)).toDouble(); }

    void begin() {
        if (isGroup()) ++groups;
        if (xml.name() == u"pic") {
            inPicture = true;
            visible = {1, 1};
        }
        // A picture's own extent follows that of a spreadsheet's anchor, which counts when there is no other.
        if (xml.name().endsWith(u"Anchor") || xml.name() == u"sp") extent = {};
        if (xml.name() == u"ext" && number("cx") > 0 && (inPicture || previous == u"from"))
            extent = {number("cx"), number("cy")};
        if (xml.name() == u"srcRect" && inPicture)
            visible = {1 - (number("l") + number("r")) / wholeInCrops, 1 - (number("t") + number("b")) / wholeInCrops};
        for (const QXmlStreamAttribute& attribute : xml.attributes()) {
            if (!attribute.namespaceUri().endsWith(u"/relationships") && attribute.name() != u"relid") continue;
            if (inPicture && xml.name() == u"blip" && attribute.name() == u"embed" && pictureId.isEmpty())
                pictureId = attribute.value().toString();
            else
                note(attribute.value().toString(), {});
        }
    }

    void end() {
        previous = xml.name().toString();
        if (isGroup()) --groups;
        if (xml.name() != u"pic") return;
        if (!pictureId.isEmpty()) note(pictureId, groups == 0 ? wholeSize() : QSize());
        inPicture = false;
        pictureId.clear();
        extent = {};
    }

    QSize wholeSize() const {
        if (extent.isEmpty() || visible.isEmpty()) return {};
        const double width = extent.width() / unitsPerPixel / visible.width(),
                     height = extent.height() / unitsPerPixel / visible.height();
        const bool isSane = width >= 1 && height >= 1 && width < mostPixels && height < mostPixels;
        return isSane ? QSize(static_cast<int>(width), static_cast<int>(height)) : QSize();
    }

    void note(const QString& id, QSize size) {
        const auto [known, isFirst] = sizes.emplace(id, size);
        if (!isFirst) known->second = LargerUse(known->second, size);
    }

    QXmlStreamReader xml;
    std::map<QString, QSize> sizes;
    QString previous;  // the element that was closed last
    int groups = 0;
    bool inPicture = false;
    QString pictureId;
    QSizeF extent, visible;  // in the document's units; as a share of the whole
};

}  // namespace

std::map<QString, QSize> FindShownSizes(const QByteArray& part) {
    return SizeReader(part).read();
}
