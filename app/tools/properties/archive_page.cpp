/*
 * Shows the facts about an archive file and, below them, a text listing that may be very long. The
 * page starts with empty values, which showArchive() and showListing() fill independently of each
 * other. The listing is kept whole in m_listing, while a timer lets showMore() append it to the
 * view in pieces between other events.
 */
#include "app/tools/properties/archive_page.h"

#include <QClipboard>
#include <QFontDatabase>
#include <QFormLayout>
#include <QGuiApplication>
#include <QLabel>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QVBoxLayout>
#include <algorithm>

#include "app/tools/properties/page_parts.h"
#include "app/widgets/file_types.h"
#include "common/look/controls.h"
#include "common/look/text.h"
#include "common/text/sizes.h"

CPropInfo::CPropInfo(const QString& name) : m_view(Numbered(new QPlainTextEdit, Listing)) {
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(16, 14, 16, 14);
    layout->addLayout(NameRow(PictureLabel(FileTypeIcon(FromQString(name), true), Icon), name, Name));
    auto* form = new QFormLayout;
    form->setHorizontalSpacing(20);
    form->setVerticalSpacing(4);
    form->addRow(SeparatorLine());
    m_size = AddValueRow(form, "サイズ:", {}, Size);
    m_modified = AddValueRow(form, "更新日時:", {}, Modified);
    m_count = AddValueRow(form, "格納ファイル数:", {}, Count);
    layout->addLayout(form);

    m_view->setReadOnly(true);
    // Otherwise the document would record each appended piece for undoing.
    m_view->setUndoRedoEnabled(false);
    m_view->setLineWrapMode(QPlainTextEdit::NoWrap);
    m_view->setTabChangesFocus(true);
    m_view->setFont(QFontDatabase::systemFont(QFontDatabase::FixedFont));
    m_view->setAccessibleName("書庫内リスト");
    m_view->setMinimumHeight(2 * fontMetrics().lineSpacing());
    layout->addWidget(m_view, 1);

    auto* copy = Numbered(new QPushButton("コピー(&C)"), Copy);
    copy->setAutoDefault(false);
    connect(copy, &QPushButton::clicked, this, [this] { QGuiApplication::clipboard()->setText(ToQString(m_listing)); });
    layout->addWidget(copy, 0, Qt::AlignRight);
    connect(&m_more, &QTimer::timeout, this, &CPropInfo::showMore);
}

void CPropInfo::showArchive(const ArcFile& archive, const ListTotals& totals) {
    m_size->setText(ToQString(FormatSizeText(archive.size, SizeForm::Short)));
    m_modified->setText(ToQString(FormatDateTimeText(archive.stamp.writeTime, GetText(Str::LongDateTimeFormat))));
    m_count->setText(Tr(Str::ItemCount, totals.files + totals.folders));
}

void CPropInfo::showListing(std::string text) {
    m_listing = std::move(text);
    m_shown = 0;
    m_view->clear();
    // Started before the first piece is shown, so that showMore() can stop it again when that
    // piece is already the whole text. An interval of 0 fires as soon as the waiting events are
    // handled.
    m_more.start(0);
    showMore();
    // Inserting the text carries the view's cursor along, so it is put back to the top. Later
    // pieces go in behind it.
    m_view->moveCursor(QTextCursor::Start);
}

void CPropInfo::showMore() {
    constexpr size_t piece = 128 << 10;
    // A piece runs to the first line end at or after 131072 bytes, so neither a line nor a
    // multi-byte character is cut. That line break opens the next piece. Without a further one,
    // find() gives npos and the minimum takes the rest.
    const size_t end = std::min(m_listing.find('\n', m_shown + piece), m_listing.size());
    QTextCursor cursor(m_view->document());
    cursor.movePosition(QTextCursor::End);
    cursor.insertText(WithoutTurns(ToQString(std::string_view(m_listing).substr(m_shown, end - m_shown))).remove('\r'));
    m_shown = end;
    if (m_shown == m_listing.size()) m_more.stop();
}
