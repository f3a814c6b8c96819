/*
 * Shows the versions of the program, the system, the browser, the modules and the archive
 * libraries, and copies them as text. The constructor builds the controls and fills the version
 * lines but leaves the library list empty, so FillLibraryList has to follow before the dialog is
 * shown, and again after an update. It fills m_lines and the list widget in the same order, so a
 * row number of the widget is an index into m_lines. The context menu and the double click rely on
 * that, and the copied text is put together from m_lines and the labels.
 */
#include "app/options/about_dialog.h"

#include <QApplication>
#include <QClipboard>
#include <QDesktopServices>
#include <QFontDatabase>
#include <QGridLayout>
#include <QListWidget>
#include <QMenu>
#include <QSysInfo>
#include <QToolButton>
#include <QUrl>

#include "app/core/application.h"
#include "app/core/desktop.h"
#include "app/core/file_dialogs.h"
#include "app/dialogs/log_window.h"
#include "app/options/library_list.h"
#include "app/options/windows_version.h"
#include "app/tools/update/find_update.h"
#include "app/tools/update/library_info.h"
#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/modules/version_info.h"
#include "common/settings/profile.h"

namespace fs = std::filesystem;

namespace {

namespace Number = AboutControl;

constexpr int iconSize = 48, ruleLength = 58, listLetters = 58;

// An empty address ends this before any question. Otherwise the user sees the address and the
// browser opens only after a Yes.
void openLibraryPage(QWidget* owner, const LibraryLine& line) {
    const QString address = ToQString(line.page);
    if (!address.isEmpty() &&
        AppMessageBox(address + "\n" + Tr(Str::ConnectQuestion), Box::YesNo | Box::Question, owner) == Button::Yes)
        QDesktopServices::openUrl(QUrl(address));
}

// The one that was opened last, else the one of its package. With Shift held, or without either, the user chooses.
void showLibraryReadme(QWidget* owner, const LibraryLine& line) {
    // Remembered for each library under its own section, or under the name of the line when no
    // library belongs to it.
    const Setting remembered = Setting("%s", "Readme").of(line.library ? line.library->section : line.name);
    fs::path readme = GetProfileString(remembered);
    // A remembered file that is gone counts as none. The empty path from value_or stands for
    // "nothing found" in the tests below.
    if (!IsThere(readme)) readme = FindLibraryReadme(line.name).value_or("");
    if (readme.empty() || QGuiApplication::keyboardModifiers().testFlag(Qt::ShiftModifier)) {
        const auto chosen = ShowFileDialog({.owner = owner,
                                            .title = Tr(Str::OpenReadmeTitle),
                                            .start = readme.empty() ? "/usr/share/doc" : readme.parent_path(),
                                            .types = {{"Text Files", "*.txt *.doc README*"}, {"All Files", "*"}}});
        // Cancelling leaves the remembered file as it was.
        if (chosen.empty()) return;
        readme = chosen.front();
    }
    // Written only when the desktop took the file, so that a choice that does not open is not
    // offered again next time.
    if (QDesktopServices::openUrl(QUrl::fromLocalFile(ToQString(readme))))
        WriteProfileString(remembered, readme.native());
}

// The widgets are children of the dialog and are deleted with it; the members only point to them.
class CAboutDlg : public QDialog {
public:
    explicit CAboutDlg(QWidget* owner) : QDialog(owner) {
        setWindowTitle("バージョン情報");
        auto* column = new QVBoxLayout(this);
        column->setContentsMargins(20, 20, 20, 16);
        column->setSpacing(10);
        column->addLayout(versions());
        addLibraries(column);
        auto* ok = Numbered(new QPushButton("&OK", this), Button::Ok);
        auto* help = Numbered(new QPushButton("ヘルプ(&H)", this), Number::Help);
        connect(ok, &QPushButton::clicked, this, &QDialog::accept);
        connect(help, &QPushButton::clicked, this, [] { ShowOnlineHelp("ARCHIVERDLL.htm"); });
        column->addLayout(ButtonRow({ok, help}));
        // Keeps the dialog at the size its layout asks for. It therefore follows when
        // FillLibraryList changes the height of the list, and the user cannot resize it.
        column->setSizeConstraint(QLayout::SetFixedSize);
        ok->setFocus();
    }

    // May be called again at any time while the dialog exists; it replaces the lines, keeps the
    // selected row and renews the date of the last check.
    void FillLibraryList() {
        const std::string info = ReadLibraryInfoFile(), checked = LastLibraryCheck(info);
        // The worker only gathers the lines. They are assigned to m_lines out here, before the
        // widget is filled from them.
        m_lines = RunOnWorker([&] { return ListLibraries(info); });
        // Read before clear(), which resets it. On the first call it is -1, and setting that again
        // selects nothing.
        const int selected = m_list->currentRow();
        m_list->clear();
        for (const LibraryLine& line : m_lines) m_list->addItem(line.text());
        m_list->setCurrentRow(selected);
        // Makes room for all rows, so that none has to be scrolled to. Five rows of 20 pixels with
        // a frame of 1 give 5 * 20 + 4 = 104. For an empty list the count of 0 cancels the row
        // height of -1, and only the frame part is left.
        m_list->setFixedHeight(m_list->sizeHintForRow(0) * m_list->count() + 4 * m_list->frameWidth());
        m_lastCheck->setText(Tr(Str::LastLibraryCheck) + ToQString(checked));
        m_lastCheck->setHidden(checked.empty());
    }

private:
    QLabel* text(int number, const QString& words) {
        auto* label = Numbered(new QLabel(words, this), number);
        label->setTextFormat(Qt::PlainText);
        label->setTextInteractionFlags(Qt::TextSelectableByMouse);
        return label;
    }

    QToolButton* iconButton(int number, const QIcon& icon, const QString& tip) {
        auto* button = Numbered(new QToolButton(this), number);
        button->setIcon(icon);
        button->setIconSize({iconSize, iconSize});
        button->setAutoRaise(true);
        button->setCursor(Qt::PointingHandCursor);
        button->setToolTip(tip);
        // The button shows only an icon, so a screen reader needs the words from here.
        button->setAccessibleName(tip);
        return button;
    }

    QWidget* programIcon() {
        const QString base = CKAVOROApp::webBase();
        if (base.isEmpty()) {
            // Made without a parent. The grid hands it to the dialog once the layouts are joined
            // in the constructor; the same goes for the rules between the rows.
            auto* picture = new QLabel;
            picture->setPixmap(windowIcon().pixmap(iconSize));
            return picture;
        }
        QToolButton* button = iconButton(Number::ProgramIcon, windowIcon(), "ホームページ");
        // Cuts the address after the slash that precedes "archiver": "a/b/archiver/c" has it at 3,
        // and left(4) gives "a/b/". The base has to contain that part, since -1 + 1 would leave
        // nothing.
        connect(button, &QToolButton::clicked, this,
                [base] { QDesktopServices::openUrl(QUrl(base.left(base.lastIndexOf("/archiver") + 1))); });
        return button;
    }

    // Creates four of the labels that OnCopyInfo later reads back, so the copied text matches what
    // the dialog shows.
    QLayout* versions() {
        m_title = text(Number::Title, "Kavoro for Linux v." + ToQString(RunningVersion()) + " (" +
                                          QSysInfo::buildCpuArchitecture() + ")");
        QFont bold = m_title->font();
        bold.setBold(true);
        m_title->setFont(bold);
        // Reads the resource of the running executable itself. Without one, a default
        // VersionInfoStrings stands in.
        const std::string legal = ReadVersionInfo("/proc/self/exe").value_or(VersionInfoStrings()).legalCopyright;
        QString system;
        GetWindowsVersionText(&system);
        m_system = text(Number::System, system);
        const std::vector<AssociatedProgram> browsers = FindAssociatedProgram("x-scheme-handler/https");
        m_browser = text(Number::Browser, browsers.empty() ? "" : "ブラウザ: " + browsers.front().name);
        // Hidden as well as empty, so that no blank line stays under the system.
        m_browser->setHidden(browsers.empty());
        m_modules = text(Number::Modules, ModuleVersionsText());

        auto* grid = new QGridLayout;
        grid->setHorizontalSpacing(14);
        grid->setColumnStretch(1, 1);
        const auto addRow = [&](QWidget* icon, std::initializer_list<QWidget*> lines) {
            // Each call takes two new rows, the contents and the rule below them. If rowCount() is
            // 3, they go to rows 3 and 4, and the next call starts at 5.
            const int row = grid->rowCount();
            auto* below = new QVBoxLayout;
            below->setSpacing(2);
            for (QWidget* line : lines) below->addWidget(line);
            if (icon) grid->addWidget(icon, row, 0, Qt::AlignCenter);
            grid->addLayout(below, row, 1, Qt::AlignVCenter);
            auto* rule = new QFrame;
            rule->setFrameStyle(QFrame::HLine | QFrame::Sunken);
            // Beside an icon the rule begins under the text; without one it begins at the left
            // edge. The -1 stretches it to the last column.
            grid->addWidget(rule, row + 1, icon ? 1 : 0, 1, -1);
        };
        addRow(programIcon(), {m_title, text(Number::Legal, ToQString(legal))});
        QToolButton* details = iconButton(Number::SystemIcon, QIcon::fromTheme("computer"), "システム情報");
        connect(details, &QToolButton::clicked, this, [this] {
            ShowLogWindow(this, {SystemInformationText(), LogWindowType::Output});
        });
        addRow(details, {m_system, m_browser});
        addRow(nullptr, {m_modules});
        return grid;
    }

    void addLibraries(QVBoxLayout* column) {
        auto* copy = Numbered(new QPushButton("情報コピー(&C)", this), Number::CopyInfo);
        connect(copy, &QPushButton::clicked, this, [this] { OnCopyInfo(); });
        m_list = Numbered(new QListWidget(this), Number::Libraries);
        m_list->setFont(QFontDatabase::systemFont(QFontDatabase::FixedFont));
        // The font has a fixed width, so one digit measures all: at 10 pixels each, 58 letters
        // need 580. There is no horizontal scroll bar to reach anything longer.
        m_list->setMinimumWidth(m_list->fontMetrics().horizontalAdvance('0') * listLetters);
        m_list->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
        m_list->setContextMenuPolicy(Qt::CustomContextMenu);
        connect(m_list, &QWidget::customContextMenuRequested, this, [this](QPoint place) { ShowLibraryMenu(place); });
        connect(m_list, &QListWidget::itemDoubleClicked, this, [this] { OnLibraryDblClk(); });
        auto* label = new QLabel("&Archiver DLL バージョン情報:");
        label->setBuddy(m_list);
        auto* head = new QHBoxLayout;
        head->addWidget(label, 1);
        head->addWidget(copy);
        m_lastCheck = text(Number::LastCheck, {});
        column->addLayout(head);
        column->addWidget(m_list);
        column->addWidget(m_lastCheck);
    }

    void ShowLibraryMenu(const QPoint& place) {
        QMenu menu(this);
        const auto add = [&](int number, const QString& words, const std::function<void()>& action) {
            return Numbered(menu.addAction(words, action), number);
        };
        // The menu is about the current row, and place only says where it opens. Without a row it
        // has just the folder items.
        const int row = m_list->currentRow();
        // A copy, not a reference: an update calls FillLibraryList, which replaces m_lines while
        // the action still uses this line.
        const LibraryLine line = row < 0 ? LibraryLine() : m_lines[static_cast<size_t>(row)];
        add(Number::ShowFile, "&DLL インストール先フォルダを開く",
            [&] { OpenFolderWindow(line.path.empty() ? GetProgramFolder() : line.path); });
        const fs::path packages = LibraryPackageFolder({}).parent_path();
        // The item also appears when only the setting names a folder. Choosing it then tells the
        // user that the folder is not there.
        if (IsThere(packages) || !GetProfileString({"Freshkit", "ArcLibInstFolder64"}).empty()) {
            add(Number::ShowPackages, "&ArchiveDLL フォルダを開く", [&] {
                if (IsThere(packages)) return OpenFolderWindow(packages);
                AppMessageBox(Tr(Str::NamedItemNotFound, "'ArchiverDLL Folder'"), Box::Warning, this);
            });
        }
        if (row >= 0) {
            menu.addSeparator();
            add(Number::OpenPage, "個別ライブラリ所在サイトへ接続(&C)", [&] {
                openLibraryPage(this, line);
            })->setEnabled(!line.page.empty());
            if (line.isMarked) {
                add(Number::Update, "ライブラリ単体をバージョンアップ(&U)", [&] {
                    updateLibrary(line);
                })->setEnabled(HasUpdateSite());
            }
            menu.addSeparator();
            add(Number::Readme, "Readme を参照(&B)", [&] { showLibraryReadme(this, line); });
        }
        // The actions refer to locals of this method, which works because exec() returns only
        // after the menu has closed.
        menu.exec(m_list->viewport()->mapToGlobal(place));
    }

    // Comes from itemDoubleClicked, which needs an item under the mouse, so the row is not tested
    // for -1.
    void OnLibraryDblClk() { openLibraryPage(this, m_lines[static_cast<size_t>(m_list->currentRow())]); }

    // Reads line.library without a test, so a line marked for updates has to have one. The list is
    // filled again whatever the update did.
    void updateLibrary(const LibraryLine& line) {
        UpdateOneLibrary(this, *line.library);
        FillLibraryList();
    }

    // "~" marks a library whose format the engine serves in its place.
    void OnCopyInfo() {
        const QString rule(ruleLength, '-');
        QStringList head = {m_system->text().replace(" Version ", " "), m_browser->text(), rule, m_title->text()};
        head << m_modules->text().split(" \n") << rule;
        // Takes out what is empty, such as the browser line when no browser was found, before the
        // lines are joined.
        head.removeAll(QString());
        QString all = "  " + head.join("\n  ") + "\n";
        for (const LibraryLine& line : m_lines) {
            const bool isUnused = line.library && line.library != &UnrarLibrary;
            // The sign replaces the first character of the shown line, so the columns keep their
            // places: "*NAME 1.0" becomes "~NAME 1.0".
            all += (isUnused ? "~" : " ") + line.text().mid(1) + "\n";
        }
        QApplication::clipboard()->setText(all);
    }

    QLabel *m_title, *m_system, *m_browser, *m_modules, *m_lastCheck;
    QListWidget* m_list;
    // In the order of the rows of m_list; change both together.
    std::vector<LibraryLine> m_lines;
};

}  // namespace

// The list is filled between building and asking, so the dialog already has its final height when
// it appears.
void ShowAboutDialog(QWidget* owner) {
    const Shown<CAboutDlg> dialog(owner);
    dialog->FillLibraryList();
    dialog.ask(Button::Ok);
}
