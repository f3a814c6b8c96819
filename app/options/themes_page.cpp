/*
 * Lets the user pick a theme and edit its pictures, layout and button folder. The page works on
 * its own copy of the themes, and the place in the combo box is the place in that vector. Changes
 * in the fields go straight into the selected theme, so edits to several themes survive switching
 * between them. They reach the settings on saving, which stores the whole list and then makes the
 * selected theme the chosen one. The list dialog is different, as it stores its changes at once.
 */
#include "app/options/themes_page.h"

#include <QDesktopServices>
#include <QSignalBlocker>
#include <QUrl>
#include <algorithm>

#include "app/core/application.h"
#include "app/options/theme_list_dialog.h"
#include "app/widgets/browse.h"
#include "app/widgets/link_label.h"
#include "app/widgets/parts.h"
#include "app/widgets/settings_page.h"
#include "common/look/controls.h"
#include "common/look/text.h"

namespace {

enum ControlNumber {
    Names = 1841,
    Manage = 1836,
    BarField = 1840,
    BarButton = 1842,
    ListField = 1011,
    ListButton = 1010,
    Tiled = 1845,
    Centred = 1846,
    FolderField = 1013,
    FolderButton = 1012,
    Gallery = 1843,
};

class ThemesPage : public SettingsPage {
public:
    ThemesPage() {
        m_names->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
        // The box does not grow with its longest entry, so a long theme name cannot widen the
        // page.
        m_names->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
        auto* manage = Numbered(new QPushButton("テーマの管理(&E)..."), Manage);
        group(Left, "画面のテーマ(&T)")->addWidget(Row({m_names, manage}, false));
        // Has to be set before the first addPath, which puts its rows into this group.
        m_details = group(Left, "テーマの内容");
        m_bar = addPath("ツールバーの背景イメージ(&A):", BarField, BarButton, "参照(&B)...", &Theme::barPicture);
        m_list = addPath("リストビューの背景イメージ(&L):", ListField, ListButton, "参照(&R)...", &Theme::listPicture);
        m_details->addWidget(Row({m_tiled, m_centred}));
        m_folder = addPath("ツールバーボタン用のフォルダ(&F):", FolderField, FolderButton, "参照(&W)...",
                           &Theme::buttonFolder);
        // Without a base address there is no link. The path begins with a slash, so it replaces
        // the whole path of the base and keeps its host.
        if (const QString pages = CKAVOROApp::webBase(); !pages.isEmpty()) {
            place(Left, LinkLabel(Gallery, "テーマ画像・ツールバーボタン・アイコンのページへ", [pages] {
                      QDesktopServices::openUrl(QUrl(pages).resolved(QUrl("/cgi-bin/gallery/gallery.htm")));
                  }));
        }

        connect(m_names, &QComboBox::currentIndexChanged, this, &ThemesPage::showTheme);
        // The two radio buttons exclude each other, so listening to one of them covers both
        // directions.
        connect(m_tiled, &QRadioButton::toggled, this, [this](bool tiled) { selected().isTiled = tiled; });
        watch(m_names, &QComboBox::currentIndexChanged);
        watch(m_tiled, &QRadioButton::toggled);
        connect(manage, &QPushButton::clicked, this, &ThemesPage::editList);
        onLoad([this] {
            m_themes = StoredThemes();
            // If the chosen name is not among the themes, FindTheme gives -1 and the first theme
            // is shown.
            showThemes(std::max(0, FindTheme(m_themes, ChosenThemeName())));
        });
        onStore([this] {
            for (const Theme& theme : m_themes) theme.store();
            selected().choose();
        });
    }

private:
    // Needs a current entry in the combo box; with an index of -1 this would reach outside the
    // vector.
    Theme& selected() { return m_themes[static_cast<size_t>(m_names->currentIndex())]; }

    // The member pointer says which text of the theme the field edits. It also decides whether the
    // button browses for a folder or a picture.
    QLineEdit* addPath(const char* text, int number, int button, const char* buttonText, QString Theme::*value) {
        auto* field = Numbered(new QLineEdit, number);
        QLabel* label = LabelFor(text, field);
        const Browse kind = value == &Theme::buttonFolder ? Browse::Folder : Browse::Picture;
        m_details->addWidget(label);
        m_details->addWidget(
            Row({field, BrowseButton(button, buttonText, field, kind, Tr(Str::ChooseButtonFolderTitle))}, false));
        connect(field, &QLineEdit::textChanged, this, [this, value](const QString& path) { selected().*value = path; });
        watch(field, &QLineEdit::textChanged);
        return field;
    }

    void showThemes(int place) {
        // Clearing the box would emit an index of -1 and call showTheme with nothing selected. The
        // signals are held back, and showTheme is called once at the end.
        const QSignalBlocker quiet(m_names);
        m_names->clear();
        for (const Theme& theme : m_themes) m_names->addItem(theme.name);
        m_names->setCurrentIndex(place);
        showTheme();
    }

    void showTheme() {
        // A copy, because filling the fields triggers their handlers, which write into the
        // selected theme while its values are still being read.
        const Theme theme = selected();
        m_bar->setText(theme.barPicture);
        m_list->setText(theme.listPicture);
        m_folder->setText(theme.buttonFolder);
        (theme.isTiled ? m_tiled : m_centred)->setChecked(true);
    }

    void editList() {
        int place = m_names->currentIndex();
        EditThemeList(window(), m_themes, place);
        // The user may have deleted the last theme. One with the default name then takes its
        // place, and fits because the place has become 0 by then.
        if (m_themes.empty()) m_themes.push_back(Theme::load(Tr(Str::DefaultThemeName)));
        showThemes(place);
        // The combo box was refilled with its signals held back, so the page would not notice the
        // change by itself.
        markChanged();
    }

    std::vector<Theme> m_themes;  // in the order of m_names; never empty while the page is used
    QComboBox* m_names = Numbered(new QComboBox, Names);
    QRadioButton* m_tiled = Numbered(new QRadioButton("並べて表示(&P)"), Tiled);
    QRadioButton* m_centred = Numbered(new QRadioButton("中央に表示(&N)"), Centred);
    QVBoxLayout* m_details;
    QLineEdit *m_bar, *m_list, *m_folder;
};

}  // namespace

SettingsPage* MakeThemesPage() {
    return new ThemesPage;
}
