/*
 * Lets the user choose the format of a new archive and whether it is encrypted, and puts both into
 * the caller's choices. A constant table drives the dialog: its rows become radio buttons whose
 * ids are the row indices, so the checked id leads back to the row. The first proposal comes from
 * the settings, and the chosen format is written there only if the user wants it remembered. The
 * wish for a password is kept apart from its check box, so that it outlasts a visit to a format
 * without encryption. Cancelling leaves the caller's choices as they were.
 */
#include "app/dialogs/format_choice_dialog.h"

#include <QButtonGroup>
#include <QCheckBox>
#include <QGridLayout>
#include <QGroupBox>
#include <QRadioButton>
#include <QVBoxLayout>

#include "app/archiver/arc.h"
#include "app/core/show_options.h"
#include "app/dialogs/control_numbers.h"
#include "app/dialogs/format_settings.h"
#include "app/widgets/parts.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/modules/modules.h"
#include "common/settings/profile.h"

namespace {

struct FormatRow {
    int number;
    // Without a second text the label is the same for a single file: zip stays "zip", while
    // "tar-gz" turns into "gzip".
    const char *text, *oneFile;
    CompressFormat format;
    std::optional<SettingSection> encrypts;  // the section with the setting, if the format can
};
// The position in this table is the button's id and also sets the order on screen. The rows before
// Tar share the first line of the grid, which has six places; a seventh would land on Tar's place.
constexpr FormatRow formats[] = {
    {FormatChoiceControl::Lzh, "&lzh", nullptr, CompressFormat::Lzh, {}},
    {FormatChoiceControl::Zip, "&zip", nullptr, CompressFormat::Zip, SettingSection("Zip32")},
    {FormatChoiceControl::SevenZip, "&7z", nullptr, CompressFormat::SevenZip, SettingSection("7-Zip")},
    {FormatChoiceControl::Cab, "&cab", nullptr, CompressFormat::Cab, {}},
    {FormatChoiceControl::Rar, "&rar", nullptr, CompressFormat::Rar, SettingSection("RAR")},
    {FormatChoiceControl::Dgca, "&dgca", nullptr, CompressFormat::Dgca, SettingSection("Ungca32")},
    {FormatChoiceControl::Tar, "tar", nullptr, CompressFormat::Tar, {}},
    {FormatChoiceControl::TarGz, "tar-&gz", "&gzip", CompressFormat::TarGz, {}},
    {FormatChoiceControl::TarBz2, "tar-&bz2", "&bzip2", CompressFormat::TarBz2, {}},
    {FormatChoiceControl::TarLzma, "tar-lzm&a", "lzm&a", CompressFormat::TarLzma, {}},
    {FormatChoiceControl::TarXz, "tar-&xz", "&xz", CompressFormat::TarXz, {}},
    {FormatChoiceControl::TarZst, "tar-z&st", "z&std", CompressFormat::TarZst, {}},
};

// The numbers under which kinds of TAR are remembered.
int64_t storedKind(CompressFormat format) {
    // Used for writing in accept() and for comparing in rememberedFormat(), so a stored kind is
    // found again.
    return format == CompressFormat::TarZst ? 170 : static_cast<int64_t>(tarKind(format, false));
}

// Gives Zip unless remembering is switched on. The stored type picks the row, and for Tar the
// stored kind has to match as well. If no row fits, a Tar type becomes tar-xz and any other type
// Zip. The result may still be a format that cannot be chosen at the moment; choose() deals with
// that.
CompressFormat rememberedFormat() {
    if (GetProfileInt({"Option", "UseOldCompress"}) == 0) return CompressFormat::Zip;
    const auto type = static_cast<ArchiveTypeCode>(GetProfileInt({"Option", "CompressType"}));
    for (const FormatRow& row : formats) {
        if (archiveType(row.format) != type) continue;
        if (type != ArchiveTypeCode::Tar || storedKind(row.format) == GetProfileInt({"Tar32", "CompressType"}))
            return row.format;
    }
    return type == ArchiveTypeCode::Tar ? CompressFormat::TarXz : CompressFormat::Zip;
}

class CCompressChoice : public QDialog {
public:
    // Rejected is 0 and Accepted is 1, so 2 cannot be mistaken for either.
    static constexpr int withName = 2;  // an answer beside Accepted

    CCompressChoice(QWidget* owner, const QString& question, bool oneFile, bool mayName) : QDialog(owner) {
        setWindowTitle("圧縮の確認");
        auto* group = new QGroupBox("圧縮形式(&T)");
        auto* inside = new QVBoxLayout(group);
        inside->setSpacing(10);
        inside->addLayout(makeFormats(oneFile));
        m_encrypt = Numbered(new QCheckBox("暗号化(パスワード)書庫を作成(&P)"), FormatChoiceControl::Encrypt);
        // clicked comes from the user and not from setChecked(), so showEncryption() can change
        // the box without touching the wish.
        connect(m_encrypt, &QCheckBox::clicked, this, [this](bool on) { m_wantsPassword = on; });
        m_remember = Numbered(new QCheckBox("指定した圧縮形式を記憶(&M)"), FormatChoiceControl::Remember);
        m_remember->setChecked(GetProfileInt({"Option", "UseOldCompress"}) != 0);
        auto* settings = Numbered(new QPushButton("個別オプション(&O)..."), FormatChoiceControl::Settings);
        // Push buttons in a dialog are auto-default unless told otherwise, and Enter could then
        // open the settings instead of confirming.
        settings->setAutoDefault(false);
        inside->addWidget(m_encrypt);
        auto* last = new QHBoxLayout;
        last->addWidget(m_remember, 1);
        last->addWidget(settings);
        auto* common = Numbered(new QPushButton("共通オプション..."), commonOptionsButton);
        common->setAutoDefault(false);
        connect(common, &QPushButton::clicked, this, &CCompressChoice::openCommonOptions);
        last->addWidget(common);
        inside->addLayout(last);

        auto* top = new QHBoxLayout;
        top->setSpacing(12);
        top->addWidget(IconLabel("dialog-question"), 0, Qt::AlignTop);
        top->addWidget(Numbered(new TextPane(question), FormatChoiceControl::Question), 1, Qt::AlignVCenter);
        auto* layout = new QVBoxLayout(this);
        layout->setContentsMargins(16, 14, 16, 14);
        layout->setSpacing(12);
        layout->addLayout(top);
        layout->addWidget(group);
        auto* ok = Numbered(new QPushButton("OK", this), Button::Ok);
        auto* cancel = Numbered(new QPushButton("キャンセル", this), Button::Cancel);
        connect(settings, &QPushButton::clicked, this, &CCompressChoice::openSettings);
        connect(ok, &QPushButton::clicked, this, &CCompressChoice::accept);
        connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
        QHBoxLayout* buttons = ButtonRow({ok, cancel});
        if (mayName) {
            auto* name = Numbered(new QPushButton("名前と保存先を指定(&N)...", this), nameButton);
            name->setAutoDefault(false);
            connect(name, &QPushButton::clicked, this, [this] {
                // accept() reads this flag for its answer. When it refuses, the dialog stays open,
                // and a flag left set would make a later OK count as this button.
                m_withName = true;
                accept();
                m_withName = false;  // refused
            });
            buttons->insertWidget(0, name);
        }
        layout->addLayout(buttons);

        // Has to come after the encryption box is made, because checking a format button runs
        // showEncryption(), which uses that box.
        choose(rememberedFormat());
        m_formats->checkedButton()->setFocus();
    }

    CompressFormat format() const { return chosen().format; }
    // Has the effect of a user's wish. If the present format cannot encrypt, the box stays off,
    // but the wish waits for a format that can.
    void proposeEncryption() {
        m_wantsPassword = true;
        showEncryption();
    }
    bool encrypts() const { return m_encrypt->isEnabled() && m_encrypt->isChecked(); }

protected:
    // Both checks come before anything is stored, so a refusal leaves the settings alone and the
    // dialog open. The second one concerns a password that is wanted for a format that knows none.
    void accept() override {
        ArcOperation operation;
        operation.changesArchive = true;
        const ArchiveTypeCode type = archiveType(format());
        if (!GetArc().CheckDll(type, &operation)) return;
        if (m_wantsPassword && !chosen().encrypts && !MayLackPassword(this)) return;
        // The switch is stored either way. Turning it off leaves the earlier type in the settings,
        // but rememberedFormat() then ignores it and proposes Zip.
        WriteProfileInt({"Option", "UseOldCompress"}, m_remember->isChecked());
        if (m_remember->isChecked()) {
            WriteProfileInt({"Option", "CompressType"}, static_cast<int>(type));
            if (type == ArchiveTypeCode::Tar) WriteProfileInt({"Tar32", "CompressType"}, storedKind(format()));
        }
        done(m_withName ? withName : Accepted);
    }

private:
    QGridLayout* makeFormats(bool oneFile) {
        auto* grid = new QGridLayout;
        grid->setHorizontalSpacing(20);
        m_formats = new QButtonGroup(this);
        int place = 0;
        for (const FormatRow& row : formats) {
            // Without its program Dgca gets no button, while Rar keeps a disabled one with the
            // reason in its tooltip. Code that looks up a button must therefore expect null.
            if (row.format == CompressFormat::Dgca && !FindArcLibrary("DGCAC.EXE")) continue;
            auto* button = Numbered(new QRadioButton(oneFile && row.oneFile ? row.oneFile : row.text), row.number);
            if (row.format == CompressFormat::Rar && !FindArcLibrary("RAR.EXE")) {
                button->setEnabled(false);
                button->setToolTip("RAR 書庫の作成には rar プログラムが必要です");
            }
            if (row.format == CompressFormat::Tar) place = 6;  // the family has a row of its own
            grid->addWidget(button, place / 6, place % 6);
            // The id is the index in the table and not the place, so a row left out does not shift
            // the others.
            m_formats->addButton(button, static_cast<int>(&row - formats));
            ++place;
        }
        // A change of format reports one button going off and one going on; the second alone is
        // enough to update the box.
        connect(m_formats, &QButtonGroup::idToggled, this, [this](int, bool on) {
            if (on) showEncryption();
        });
        return grid;
    }

    // Needs a checked button, since checkedId() is -1 without one. The constructor sees to that
    // through choose(), and the exclusive group keeps it so.
    const FormatRow& chosen() const { return formats[m_formats->checkedId()]; }

    // A format without an enabled button leaves the present choice as it is. If nothing is checked
    // yet, Zip steps in: a remembered Rar without its program opens as Zip. The call to itself
    // ends after one step, because Zip's button is always made and enabled.
    void choose(CompressFormat format) {
        for (const FormatRow& row : formats) {
            QAbstractButton* button = m_formats->button(static_cast<int>(&row - formats));
            if (row.format == format && button && button->isEnabled()) button->setChecked(true);
        }
        if (m_formats->checkedId() < 0) choose(CompressFormat::Zip);
    }

    // The box is on if the user wants a password or the format's own section says so. With the
    // wish set, going from zip to lzh clears and disables the box, and going on to 7z checks it
    // again.
    void showEncryption() {
        const std::optional<SettingSection> section = chosen().encrypts;
        m_encrypt->setEnabled(section.has_value());
        m_encrypt->setChecked(section && (m_wantsPassword || GetProfileInt({*section, "Encrypt"}) != 0));
    }

    // The settings may lead to another format, so it is chosen anew. If it stayed the same, no
    // button toggles and the encryption has to be updated here; a box that is already checked is
    // left alone.
    void openSettings() {
        CompressFormat format = this->format();
        if (!AskFormatSettings(this, format)) return;
        choose(format);
        if (!encrypts()) showEncryption();
    }

    // The options can change the switch for remembering, so its box is read again. The format
    // chosen in this dialog stays.
    void openCommonOptions() {
        if (!ShowOptions(this, OptionsPage::Compression, OptionsPage::ForCompression)) return;
        m_remember->setChecked(GetProfileInt({"Option", "UseOldCompress"}) != 0);
        if (!encrypts()) showEncryption();
    }

    static constexpr int nameButton = 1092, commonOptionsButton = 1146;
    bool m_withName = false;
    QButtonGroup* m_formats;
    QCheckBox *m_encrypt, *m_remember;
    bool m_wantsPassword = false;  // whatever the settings say, and also while a format is chosen that knows none
};

}  // namespace

// An unset `encrypt` and a false one both leave the box to the settings. After an answer other
// than cancelling it holds a definite value.
FormatAnswer AskArchiveFormat(QWidget* owner, const QString& question, bool oneFile, bool mayName,
                              ArcChoices& choices) {
    const Shown<CCompressChoice> dialog(owner, question, oneFile, mayName);
    if (choices.encrypt.value_or(false)) dialog->proposeEncryption();
    const int answer = dialog.ask(QDialog::Rejected);
    if (answer == QDialog::Rejected) return FormatAnswer::Cancelled;
    choices.format = dialog->format();
    choices.encrypt = dialog->encrypts();
    return answer == CCompressChoice::withName ? FormatAnswer::WithName : FormatAnswer::Chosen;
}
