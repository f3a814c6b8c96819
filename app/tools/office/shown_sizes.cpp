/*
 * Finds out how many pixels each picture of a document part needs, in one pass over its XML.
 * SizeReader collects extent, cropping and Id while a picture element is open, and settles the
 * size when it closes, since these details are spread over its children. Every other relationship
 * Id is noted with an unknown size. Uses of the same Id are merged in note(), where unknown wins.
 */
#include "app/tools/office/shown_sizes.h"

#include <QXmlStreamReader>

namespace {

// Office counts 914,400 units to the inch, and what is cropped in thousandths of a percent.
constexpr double unitsPerPixel = 9525, wholeInCrops = 100000, mostPixels = 100000;

class SizeReader {
public:
    explicit SizeReader(const QByteArray& part) : m_xml(part) {}

    std::map<QString, QSize> read() {
        while (!m_xml.atEnd()) {
            m_xml.readNext();
            if (m_xml.isStartElement()) begin();
            if (m_xml.isEndElement()) end();
        }
        // A part that breaks off may hide a larger use further on, so the sizes found until then
        // are dropped too.
        if (m_xml.hasError()) m_sizes.clear();
        return m_sizes;
    }

private:
    bool isGroup() const { return m_xml.name() == u"grpSp" || m_xml.name() == u"wgp"; }
    double number(const char* name) const { return m_xml.attributes().value(QLatin1String(name)).toDouble(); }

    void begin() {
        if (isGroup()) ++m_groups;
        if (m_xml.name() == u"pic") {
            m_inPicture = true;
            m_visible = {1, 1};
        }
        // A picture's own extent follows that of a spreadsheet's anchor, which counts when there is no other.
        if (m_xml.name().endsWith(u"Anchor") || m_xml.name() == u"sp") m_extent = {};
        // Elements named "ext" also serve other purposes; without a cx attribute number() gives 0
        // and they are passed over. Outside a picture the extent counts only directly after a
        // closed "from".
        if (m_xml.name() == u"ext" && number("cx") > 0 && (m_inPicture || m_previous == u"from"))
            m_extent = {number("cx"), number("cy")};
        // With l and r at 25000 each, half of the width is visible and the share becomes 0.5.
        if (m_xml.name() == u"srcRect" && m_inPicture)
            m_visible = {1 - (number("l") + number("r")) / wholeInCrops,
                         1 - (number("t") + number("b")) / wholeInCrops};
        for (const QXmlStreamAttribute& attribute : m_xml.attributes()) {
            if (!attribute.namespaceUri().endsWith(u"/relationships") && attribute.name() != u"relid") continue;
            // Only the first embedded image of a picture takes its size. A second one in the same
            // picture is noted as unknown.
            if (m_inPicture && m_xml.name() == u"blip" && attribute.name() == u"embed" && m_pictureId.isEmpty())
                m_pictureId = attribute.value().toString();
            else
                note(attribute.value().toString(), {});
        }
    }

    void end() {
        // Set before the early return, because begin() needs the last closed element of whatever
        // kind.
        m_previous = m_xml.name().toString();
        if (isGroup()) --m_groups;
        if (m_xml.name() != u"pic") return;
        if (!m_pictureId.isEmpty()) note(m_pictureId, m_groups == 0 ? wholeSize() : QSize());
        m_inPicture = false;
        m_pictureId.clear();
        m_extent = {};
    }

    QSize wholeSize() const {
        // A share of zero or less, from crops that add up to the whole, would make the divisions
        // below meaningless.
        if (m_extent.isEmpty() || m_visible.isEmpty()) return {};
        // An extent of 1905000 units is 200 pixels; if only half of the width is visible, the
        // whole picture needs 400.
        const double width = m_extent.width() / unitsPerPixel / m_visible.width(),
                     height = m_extent.height() / unitsPerPixel / m_visible.height();
        const bool isSane = width >= 1 && height >= 1 && width < mostPixels && height < mostPixels;
        return isSane ? QSize(static_cast<int>(width), static_cast<int>(height)) : QSize();
    }

    void note(const QString& id, QSize size) {
        const auto [known, isFirst] = m_sizes.emplace(id, size);
        // 200x100 and 100x300 give 200x300. Once a size is invalid, no later use makes it valid
        // again.
        if (!isFirst) known->second = LargerUse(known->second, size);
    }

    QXmlStreamReader m_xml;
    std::map<QString, QSize> m_sizes;
    QString m_previous;  // the element that was closed last
    int m_groups = 0;
    bool m_inPicture = false;
    QString m_pictureId;
    QSizeF m_extent, m_visible;  // in the document's units; as a share of the whole
};

}  // namespace

std::map<QString, QSize> FindShownSizes(const QByteArray& part) {
    return SizeReader(part).read();
}
