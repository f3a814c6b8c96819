/*
 * Builds the settings pages for default folders and for work and backup folders. One table of
 * texts, control numbers and settings describes a folder, and two helpers turn it into a group
 * with opposite meanings of the box: in one a ticked box replaces the typed folder, in the other
 * it switches the folder on. Both helpers show the folder through shownField, check it before
 * saving and store its full path. A bad default folder refuses the page, while a missing optional
 * one only unticks its box.
 */
#include "app/options/folder_pages.h"

#include <filesystem>

#include "app/core/file_dialogs.h"
#include "app/widgets/browse.h"
#include "app/widgets/incremental_list.h"
#include "app/widgets/parts.h"
#include "app/widgets/settings_page.h"
#include "common/base/places.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

namespace {

// A folder with its button and the box that goes with it. The numbers are control numbers.
struct FolderGroup {
    // The tables below fill these fields by position, so a field that is moved or added here has
    // to be moved or added in all five.
    const char* title;
    int field;
    Setting folder;
    int button;
    const char* buttonText;
    Str prompt;
    int box;
    const char* boxText;
    Setting boxSetting;
};

// A field that shows a setting, which its caller stores.
QLineEdit* shownField(SettingsPage& page, int number, const Setting& setting, const std::string& fallback = {}) {
    auto* field = Numbered(new QLineEdit, number);
    // The fallback is only shown, not stored, when the setting is empty. It gets into the profile
    // if the caller's store step saves the field.
    page.onLoad([=] {
        const std::string stored = GetProfileString(setting);
        field->setText(ToQString(stored.empty() ? fallback : stored));
        // Shows the beginning of a long path rather than its end.
        field->setCursorPosition(0);
    });
    page.watch(field, &QLineEdit::textChanged);
    return field;
}

// Its whole path, since programs start in any folder. One that begins with a variable keeps it.
std::string typedFolder(const QLineEdit* field) {
    // Blanks around the text are dropped first, so a field of blanks counts as empty. An empty
    // text and one that begins with "%" come back as they are; the rest is completed with the home
    // folder as its base.
    const std::string typed = FromQString(field->text().trimmed());
    return typed.empty() || typed.starts_with('%') ? typed : TypedFolder(typed, UserFolder(UserPlace::Home));
}

// The box puts the archive's folder in the place of the typed one. An emptied field leaves the stored folder.
void addDefaultFolder(SettingsPage& page, const FolderGroup& group, const std::string& fallback) {
    QVBoxLayout* inside = page.group(SettingsPage::Left, group.title);
    QLineEdit* field = shownField(page, group.field, group.folder, fallback);
    QWidget* row =
        Row({field, BrowseButton(group.button, group.buttonText, field, Browse::Folder, Tr(group.prompt))}, false);
    QCheckBox* box = page.box(group.box, group.boxText, group.boxSetting);
    // The signal in the next line comes only on a change, so the state at the start is set here.
    row->setDisabled(box->isChecked());
    QObject::connect(box, &QCheckBox::toggled, row, &QWidget::setDisabled);
    inside->addWidget(row);
    inside->addWidget(box);
    page.onCheck([field]() -> std::optional<SettingsPage::Refusal> {
        // A disabled row disables the field inside it, so a path that the box has put out of use
        // cannot hold up the save. Otherwise the refusal names the field along with its message.
        if (!field->isEnabled() || !IsForeignPath(typedFolder(field))) return {};
        return SettingsPage::Refusal{Tr(Str::InvalidPathName), field};
    });
    // The folder setting is copied, because the group is a temporary of the caller and gone when
    // this runs. The path is stored even while the box disables the field, so it is there again
    // when the box is unticked.
    page.onStore([field, folder = group.folder] {
        if (const std::string typed = typedFolder(field); !typed.empty()) WriteProfileString(folder, typed);
    });
}

// Handed back so that a page can add more controls to the group and tie them to the same box.
struct OptionalFolder {
    QVBoxLayout* inside;
    QCheckBox* box;
};

// The box switches the use of the folder on. With a folder that is not there it goes off again, and `withoutIt` says
// what that means.
OptionalFolder addOptionalFolder(SettingsPage& page, const FolderGroup& group, const QString& withoutIt) {
    QVBoxLayout* inside = page.group(SettingsPage::Left, group.title);
    QCheckBox* box = page.box(group.box, group.boxText, group.boxSetting);
    QLineEdit* field = shownField(page, group.field, group.folder);
    QWidget* row =
        Row({field, BrowseButton(group.button, group.buttonText, field, Browse::Folder, Tr(group.prompt))}, false);
    EnabledBy(box, {row});
    inside->addWidget(box);
    inside->addWidget(row);
    page.onCheck([=]() -> std::optional<SettingsPage::Refusal> {
        const std::filesystem::path folder = typedFolder(field);
        std::error_code ignored;
        // The error code keeps a folder that cannot be examined from throwing; it counts as
        // missing. So does a path that begins with a variable, because it is not absolute.
        if (!box->isChecked() || (folder.is_absolute() && std::filesystem::is_directory(folder, ignored))) return {};
        const QString reason =
            folder.empty() ? "フォルダが指定されていません。" : Tr(Str::NamedItemNotFound, folder.string());
        AppMessageBox(reason + "\n\n" + withoutIt, Box::Warning, box->window());
        // The save goes on, only without this folder. The checks have to run before the store
        // steps, or the box would be saved as ticked.
        box->setChecked(false);
        return {};
    });
    // Writes only with the box on, so after the warning above the folder stored earlier stays.
    page.onStore([box, field, folder = group.folder] {
        if (box->isChecked()) WriteProfileString(folder, typedFolder(field));
    });
    return {inside, box};
}

}  // namespace

SettingsPage* MakeDefaultFoldersPage() {
    auto* page = new SettingsPage;
    // Stands in both of the first two fields until a folder has been stored.
    const std::string desktop = UserFolder(UserPlace::Desktop);
    addDefaultFolder(*page,
                     {"デフォルトの解凍先(&E)",
                      1007,
                      {"Folders", "ExtractDir"},
                      1008,
                      "参照(&B)...",
                      Str::ChooseExtractFolderTitle,
                      1068,
                      "書庫のフォルダを解凍先にする(&N)",
                      {"Folders", "EAddress"}},
                     desktop);
    addDefaultFolder(*page,
                     {"デフォルトの保存先(&V)",
                      1010,
                      {"Folders", "SaveDir"},
                      1011,
                      "参照(&R)...",
                      Str::ChooseSaveFolderTitle,
                      1069,
                      "開いている書庫のフォルダを保存先にする(&P)",
                      {"Folders", "SAddress"}},
                     desktop);
    // There is no fallback here: the field starts empty if nothing is stored, and left empty it
    // writes nothing.
    addDefaultFolder(*page,
                     {"書庫を開くデフォルトフォルダ(&D)",
                      1018,
                      {"Option", "OpenDefaultDir"},
                      1019,
                      "参照(&W)...",
                      Str::ChooseOpenFolderTitle,
                      1092,
                      "書庫のカレントフォルダをデフォルトにする(&U)",
                      {"Option", "OpenDir"}},
                     {});
    return page;
}

SettingsPage* MakeWorkFoldersPage() {
    constexpr int filterField = 1022, filterButton = 1023;
    auto* page = new SettingsPage;
    addOptionalFolder(*page,
                      {"圧縮時作業フォルダ(&M)",
                       1015,
                       {"Unlha32", "LhaTempDir"},
                       1016,
                       "参照(&B)...",
                       Str::ChooseWorkFolderTitle,
                       1091,
                       "作業フォルダを指定する(&T)",
                       {"Unlha32", "UseTemp"}},
                      "作業フォルダの指定をオフにします。");
    // The group and its box are kept, since the filter row below belongs to the backup and goes on
    // and off with it.
    const OptionalFolder backup = addOptionalFolder(*page,
                                                    {"バックアップフォルダ(&A)",
                                                     1020,
                                                     {"Folders", "Backup"},
                                                     1021,
                                                     "参照(&R)...",
                                                     Str::ChooseSaveFolderTitle,
                                                     1093,
                                                     "書庫の編集前に書庫を自動バックアップ(&U)",
                                                     {"Option", "Backup"}},
                                                    "自動バックアップをオフにします。");
    QLineEdit* filter = page->field(filterField, {"Folders", "BackupFilter"});
    // The names come from the list dialog behind the button, so the field is for reading only.
    filter->setReadOnly(true);
    QLabel* label = LabelFor("下記ファイルのみバックアップ(&F): ※指定がない場合は全てが対象", filter);
    QWidget* row = Row({filter, NameListButton(filterButton, "参照(&W)...", filter, Tr(Str::BackupFilesTitle),
                                               Tr(Str::BackupFilesPrompt))},
                       false);
    // The folder row already hangs on the same box. The label and the filter row join it, so all
    // of them follow the one tick, also when the check takes it away.
    EnabledBy(backup.box, {label, row});
    backup.inside->addWidget(label);
    backup.inside->addWidget(row);
    return page;
}
