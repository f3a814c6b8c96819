/*
 * Builds and runs the dialog that shows a report of some LogWindowType, or prints its text where
 * there is no display. kindOf turns the type into a title, link switches and whether the text gets
 * a summary; the type, the archive and the verdict decide which other parts are seen. The
 * constructor makes the view before bindKeys, which connects to it. Font and box are written to
 * the profile in done, when the dialog closes, and the next window of any type reads the font from
 * there.
 */
#include "app/dialogs/log_window.h"

#include <QCheckBox>
#include <QFontDatabase>
#include <QFontDialog>
#include <QKeyEvent>
#include <QLineEdit>
#include <QShortcut>
#include <QToolButton>
#include <QVBoxLayout>
#include <iostream>

#include "app/dialogs/log_file.h"
#include "app/dialogs/log_view.h"
#include "app/dialogs/virus_report.h"
#include "common/look/controls.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

namespace {

// Numbered hands these to the box and the buttons. The test looks for the box by the name "1006",
// so a change here has to reach the test.
constexpr int closeButton = 1, boxNumber = 1006, helpButton = 1593, fontButton = 1859, virusButton = 3029;
// The two bounds apply to sizes worked out from LogHeight, not to LogPoint.
constexpr int usualPoints = 12, oldSmallest = 9, oldLargest = 31;
constexpr const char* helpPage = "LOG_DLGBOX.htm";

// What a type decides. isCounted sends the text through BuildLogText; the two others become
// LogView::Links. kindOf fills the fields by position, so their order matters.
struct Kind {
    QString title;
    bool isCounted = false, webLinks = true, digests = false;
};

Kind kindOf(LogWindowType type) {
    switch (type) {
        case LogWindowType::Result:
            return {"結果ログ", true};
        case LogWindowType::Test:
            return {"書庫の検査結果", true, true, true};
        case LogWindowType::List:
            return {"書庫内リスト"};
        case LogWindowType::Compare:
            return {"ファイルのバイナリ比較結果", false, false};
        case LogWindowType::UpdateNotes:
            return {Tr(Str::ChangeNotesTitle), false, true, true};
        case LogWindowType::Comment:
            return {"書庫にコメントがあります..."};
        case LogWindowType::Convert:
            return {"変換結果", false, false};
        case LogWindowType::Output:
            return {"結果ログ"};
        case LogWindowType::Sha256:
            return {"SHA-256 hash value.", false, true, true};
        case LogWindowType::DateHelp:
            return {"日付文字の書式"};
    }
    // Reached only for a value outside the enumeration. Without a default above, a compiler can
    // warn of a type left out.
    return {};
}

// For a user who has chosen no font. Tables keep their columns only where all letters are equally wide.
QFont usualFont(LogWindowType type) {
    const bool isTable = type == LogWindowType::List || type == LogWindowType::Output || type == LogWindowType::Compare;
    return isTable ? QFontDatabase::systemFont(QFontDatabase::FixedFont) : QFont();
}

QFont storedFont(LogWindowType type) {
    QFont font = usualFont(type);
    const QString family = ToQString(GetProfileString({"Fonts", "LogFaceName"}));
    if (!family.isEmpty()) font.setFamily(family);
    int points = static_cast<int>(GetProfileInt({"Fonts", "LogPoint"}));
    const auto pixels = static_cast<int>(GetProfileInt({"Fonts", "LogHeight"}));  // an older form, negative
    // A negative height is in pixels and goes before LogPoint. At 96 pixels an inch three quarters
    // give points: -16 becomes 12, -13 becomes 9, and -8 becomes 6, which is below the bounds and
    // so turns into 12.
    if (pixels < 0) {
        points = -pixels * 3 / 4;
        if (points < oldSmallest || points > oldLargest) points = usualPoints;
    }
    // A font takes no size of zero or less.
    font.setPointSize(points > 0 ? points : usualPoints);
    if (GetProfileInt({"Fonts", "LogWeight"}) >= QFont::DemiBold) font.setBold(true);
    font.setItalic(GetProfileInt({"Fonts", "LogItalic"}) != 0);
    return font;
}

void storeFont(const QFont& font, LogWindowType type) {
    // The types share one setting. The usual family is stored as an empty string, or else closing
    // a table in its fixed font would give the other reports that font, too.
    const bool isOwn = font.family() == usualFont(type).family();
    WriteProfileString({"Fonts", "LogFaceName"}, isOwn ? std::string() : FromQString(font.family()));
    WriteProfileInt({"Fonts", "LogPoint"}, font.pointSize());
    // A height left behind would win over LogPoint in storedFont.
    DeleteProfileValue({"Fonts", "LogHeight"});
    WriteProfileInt({"Fonts", "LogWeight"}, font.bold() ? QFont::Bold : QFont::Normal);
    WriteProfileInt({"Fonts", "LogItalic"}, font.italic());
}

class LogWindow : public QDialog {
public:
    LogWindow(QWidget* owner, const CLogWindowParam& log)
        : QDialog(owner), m_type(log.type), m_isOfSite(log.isOfSite), m_archive(log.archive), m_kind(kindOf(log.type)) {
        setWindowTitle(m_kind.title);
        setWindowFlag(Qt::WindowMaximizeButtonHint);
        const QString text = m_kind.isCounted ? BuildLogText(log.text, log.counts) : ToQString(log.text);
        m_view = new LogView(text, {m_kind.webLinks, m_kind.digests}, this);
        m_view->setFont(storedFont(m_type));
        m_view->setAccessibleName(m_kind.title);

        auto* column = new QVBoxLayout(this);
        if (!log.verdict.isEmpty()) column->addLayout(verdictRow(log));
        column->addWidget(m_view, 1);
        column->addWidget(makeFindBar());
        column->addLayout(footer());
        resize(LetterWidth(fontMetrics()) * 110, fontMetrics().height() * 34);
        bindKeys();
        KeepDialogPlace(this, {"LogDlgSize", "Place"});
        m_view->setFocus();
    }

    // Closing by button, Enter or Escape comes through here, as accept and reject both call done.
    void done(int answer) override {
        storeFont(m_view->font(), m_type);
        // The box and the setting are opposites, here as in footer: a tick writes 0. This one is
        // written either way, while for a result a tick writes 0 and no tick writes nothing.
        if (m_type == LogWindowType::Sha256)
            WriteProfileInt({"ShellExt", "OutputSha256"}, !m_box->isChecked());
        else if (m_type == LogWindowType::Result && m_box->isChecked())
            WriteProfileInt(m_isOfSite ? Setting("FtpSite", "LogOut") : Setting("Option", "LogOut"), 0);
        QDialog::done(answer);
    }

protected:
    void keyPressEvent(QKeyEvent* event) override {
        const bool isEnter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
        // Taken before QDialog sees it, as Enter would press the dialog's default button.
        if (m_find->hasFocus() && isEnter) return find(event->modifiers() & Qt::ShiftModifier);
        // The first Escape closes the bar; QDialog would close the window.
        if (m_findBar->isVisible() && event->key() == Qt::Key_Escape) {
            m_findBar->hide();
            return m_view->setFocus();
        }
        QDialog::keyPressEvent(event);
    }

private:
    // The caller's addLayout takes ownership of the row and gives its widgets a parent.
    static QLayout* verdictRow(const CLogWindowParam& log) {
        auto* row = new QHBoxLayout;
        row->setContentsMargins(4, 4, 4, 4);
        row->setSpacing(12);
        row->addWidget(IconLabel(log.isGood ? "dialog-ok-apply" : "dialog-error", 32), 0, Qt::AlignTop);
        auto* text = new TextPane(log.verdict, 10);
        text->setObjectName("verdict");
        row->addWidget(text, 1, Qt::AlignVCenter);
        return row;
    }

    QWidget* makeFindBar() {
        m_findBar = new QWidget(this);
        m_find = new QLineEdit;
        m_find->setClearButtonEnabled(true);
        auto* label = new QLabel("検索(&D):");
        label->setBuddy(m_find);
        auto* row = new QHBoxLayout(m_findBar);
        row->setContentsMargins(0, 0, 0, 0);
        row->addWidget(label);
        row->addWidget(m_find, 1);
        // This runs at once and may capture by reference. The slot inside outlives the call, so it
        // takes back by value.
        const auto step = [&](const char* icon, const QString& tip, bool back) {
            auto* button = new QToolButton;
            button->setIcon(QIcon::fromTheme(icon));
            button->setToolTip(tip);
            button->setAccessibleName(tip);
            connect(button, &QToolButton::clicked, this, [this, back] { find(back); });
            row->addWidget(button);
        };
        step("go-up", "前を検索 (Shift+Enter)", true);
        step("go-down", "次を検索 (Enter)", false);
        m_findBar->hide();
        return m_findBar;
    }

    QLayout* footer() {
        const QString text =
            m_type == LogWindowType::Sha256 ? "次回から CRC&32 の値も表示" : "今後は結果ログを表示しない(&N)";
        // Made for every type and hidden where it has no use, so m_box is always valid.
        m_box = Numbered(new QCheckBox(text, this), boxNumber);
        m_box->setVisible(m_type == LogWindowType::Result || m_type == LogWindowType::Sha256);
        if (m_type == LogWindowType::Sha256) m_box->setChecked(!GetProfileInt({"ShellExt", "OutputSha256"}));

        const auto button = [this](const QString& label, int number, auto work) {
            auto* made = Numbered(new QPushButton(label, this), number);
            connect(made, &QPushButton::clicked, this, work);
            return made;
        };
        QPushButton* virus = button("&Virus Total Website", virusButton, [this] { openReport(); });
        // Push buttons of a dialog offer themselves to Enter; this one is made first and could
        // become the default.
        virus->setAutoDefault(false);
        virus->setVisible(m_type == LogWindowType::Test && !m_archive.empty());
        QPushButton* close = button("閉じる(&C)", closeButton, [this] { accept(); });
        QPushButton* font = button("フォント(&F)", fontButton, [this] { chooseFont(); });
        QPushButton* help = button("ヘルプ(&H)", helpButton, [] { ShowOnlineHelp(helpPage); });
        auto* row = new QHBoxLayout;
        row->addWidget(m_box);
        row->addWidget(virus);
        row->addLayout(ButtonRow({close, font, help}), 1);
        return row;
    }

    void bindKeys() {
        const auto bind = [this](const QKeySequence& keys, auto work) {
            connect(new QShortcut(keys, this), &QShortcut::activated, this, work);
        };
        // Shared by the keys and the signals of the view's own menu.
        const auto openFind = [this] { showFind(); };
        // The view's text is the whole log, even where it is not laid out yet.
        const auto save = [this] { SaveLogToFile(this, m_view->text()); };
        bind(QKeySequence::HelpContents, [] { ShowOnlineHelp(helpPage); });
        bind(QKeySequence("Ctrl+F"), openFind);
        bind(QKeySequence("F3"), [this] { m_findBar->isVisible() ? find(false) : showFind(); });
        bind(QKeySequence("Ctrl+S"), save);
        bind(QKeySequence("Ctrl+L"), [this] { m_view->openLink(LogLink::Web, m_view->linkAtCursor(LogLink::Web)); });
        bind(QKeySequence("Ctrl+V"), [this] { openReport(); });
        // On many keyboards plus is Shift with the equals key, so that key works without Shift,
        // too.
        for (const char* larger : {"Ctrl++", "Ctrl+="}) bind(QKeySequence(larger), [this] { m_view->zoomFont(1); });
        bind(QKeySequence("Ctrl+-"), [this] { m_view->zoomFont(-1); });
        connect(m_view, &LogView::findWanted, this, openFind);
        connect(m_view, &LogView::saveWanted, this, save);
    }

    void showFind() {
        const QString selected = m_view->selectedText();
        if (!selected.isEmpty() && !selected.contains('\n')) m_find->setText(selected);
        m_findBar->show();
        m_find->setFocus();
        m_find->selectAll();
    }

    void find(bool back) { back ? m_view->findPrevious(m_find->text()) : m_view->findNext(m_find->text()); }

    void chooseFont() {
        bool chosen = false;
        const QFont font = QFontDialog::getFont(&chosen, m_view->font(), this);
        if (chosen) m_view->setFont(font);
    }

    // What the cursor is on, else the archive that this is about.
    void openReport() {
        const QString digest = m_view->linkAtCursor(LogLink::Digest);
        // With neither a digest nor an archive, openLink gets an empty target and does nothing.
        if (!digest.isEmpty() || m_archive.empty()) return m_view->openLink(LogLink::Digest, digest);
        // The report page is the fallback for when StartVirusUploader returns false.
        if (!StartVirusUploader(this, m_archive) && MayOpenVirusReport(this)) OpenVirusReportOfFile(m_archive);
    }

    const LogWindowType m_type;
    const bool m_isOfSite;
    const std::string m_archive;
    const Kind m_kind;
    LogView* m_view;
    QWidget* m_findBar;
    QLineEdit* m_find;
    QCheckBox* m_box;
};

}  // namespace

void ShowLogWindow(QWidget* owner, const CLogWindowParam& log) {
    const Shown<LogWindow> window(owner, log);
    window.ask(closeButton);
}

void ShowOrPrintLog(QWidget* owner, const CLogWindowParam& log) {
    if (HasDisplay()) return ShowLogWindow(owner, log);
    // The text goes out without the summary or the verdict, and CRLF becomes a plain line end.
    std::cout << FromQString(ToQString(log.text).replace("\r\n", "\n"));
}
