// Pages of the formats that other programs and libraries write: DGCA, RAR and 7z.

#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QRadioButton>
#include <QSpinBox>
#include <algorithm>

#include "app/core/file_dialogs.h"
#include "app/dialogs/control_numbers.h"
#include "app/dialogs/format_pages.h"
#include "app/dialogs/volume_size_dialog.h"
#include "app/widgets/parts.h"
#include "common/look/controls.h"
#include "common/look/text.h"
#include "common/settings/profile.h"

namespace {

// Used by the member initialisers below, which run before the constructor's body; there the
// widgets only need to be arranged.
QCheckBox* box(int number, const char* text) {
    return Numbered(new QCheckBox(text), number);
}

// Any value but 0 counts as set, -1 included.
bool isSet(const Setting& setting) {
    return GetProfileInt(setting) != 0;
}

// Encrypts with a password or with a key file. The settings hold both questions in one number,
// which reload() spreads over the box and the two buttons.
class DgcaPage : public FormatPage {
public:
    DgcaPage() {
        add(m_encrypt);
        // There is no button group; Qt makes radio buttons exclusive when they share a parent, so
        // the two belong in the same row.
        add(Indented(Row({m_password, m_keyFile})));
        EnabledBy(m_encrypt, {m_password, m_keyFile});
        addSettingsButton();
        reload();
    }
    CompressFormat format() const override { return CompressFormat::Dgca; }
    void choose(CompressFormat) override {}
    void reload() override {
        // 0 is no encryption, 2 the key file, and any other value the password. With 0 the
        // password button is checked all the same, so that ticking the box later finds a choice
        // already made.
        const int64_t kind = GetProfileInt({"Ungca32", "Encrypt"});
        m_encrypt->setChecked(kind != 0);
        (kind == 2 ? m_keyFile : m_password)->setChecked(true);
    }
    void encrypt(bool on) override { m_encrypt->setChecked(on); }
    // True for the key file as well, unlike choices.encrypt below.
    bool encrypts() const override { return m_encrypt->isChecked(); }
    void addTo(ArcChoices& choices) const override {
        // Set for a password only. With a key file it stays false and the method's name alone
        // tells of the encryption; without the box both are empty.
        choices.encrypt = m_encrypt->isChecked() && m_password->isChecked();
        choices.encryptionMethod = m_encrypt->isChecked() && m_keyFile->isChecked() ? "KeyFile" : "";
    }
    bool canTest() const override { return false; }

private:
    QCheckBox* m_encrypt = box(FormatPageControl::DgcaEncrypt, "暗号化書庫(&E)");
    QRadioButton* m_password = Numbered(new QRadioButton("通常のパスワード(&W)"), FormatPageControl::DgcaPassword);
    QRadioButton* m_keyFile = Numbered(new QRadioButton("キーファイル(&K)"), FormatPageControl::DgcaKeyFile);
};

// Level, encryption, solid mode and recovery record start from the settings. Lock, volumes and
// pause have no stored default here, so reload() leaves them as the user set them.
class RarPage : public FormatPage {
public:
    RarPage() {
        // The place in the list is the level itself, so the text must keep its order and its
        // slashes in every language.
        m_method->addItems(Tr(Str::RarLevelList).split('/'));
        m_percent->setRange(1, 10);
        m_percent->setSuffix(" %");
        // Otherwise Enter in the dialog could press this button, as push buttons in a QDialog are
        // automatic defaults.
        m_size->setAutoDefault(false);
        auto* label = new QLabel("圧縮方法(&Q):");
        label->setBuddy(m_method);
        add(Row({label, m_method, m_solid, m_lock}));
        add(Row({m_encrypt, m_recovery, m_percent}));
        add(Row({m_volumes, m_size, m_pause}));
        EnabledBy(m_recovery, {m_percent});
        EnabledBy(m_volumes, {m_size, m_pause});
        // Unlike the other pages, this one asks for no number for the kinds, and it uses just the
        // box: format() reads it and choose() sets it.
        m_sfx = addSelfExtractor(FormatPageControl::RarSfx, 0, ArchiveTypeCode::Rar);
        addSettingsButton();
        connect(m_size, &QPushButton::clicked, this, [this] { AskVolumeSize(window(), "RAR"); });
        reload();
    }
    CompressFormat format() const override {
        return m_sfx.box->isChecked() ? CompressFormat::RarSfx : CompressFormat::Rar;
    }
    void choose(CompressFormat format) override { m_sfx.choose(format == CompressFormat::RarSfx); }
    void reload() override {
        const auto recovery = static_cast<int>(GetProfileInt({"RAR", "RecoveryRec"}));
        m_method->setCurrentIndex(static_cast<int>(GetProfileInt({"RAR", "RarCompressLevel"})));
        m_encrypt->setChecked(isSet({"RAR", "Encrypt"}));
        m_solid->setChecked(isSet({"RAR", "Solid"}));
        // One stored number feeds two controls: 7 ticks the box and shows 7 %. With 0 the box
        // stays clear, and the spin box raises the value to its minimum of 1, which addTo()
        // ignores while the box is clear.
        m_recovery->setChecked(recovery != 0);
        m_percent->setValue(recovery);
    }
    void encrypt(bool on) override { m_encrypt->setChecked(on); }
    bool encrypts() const override { return m_encrypt->isChecked(); }
    void addTo(ArcChoices& choices) const override {
        // currentIndex() is -1 while nothing is selected, as after a stored level outside the
        // list; that becomes level 0.
        choices.level = std::max(0, m_method->currentIndex());
        choices.encrypt = m_encrypt->isChecked();
        choices.solid = m_solid->isChecked();
        choices.lock = m_lock->isChecked();
        choices.recoveryPercent = m_recovery->isChecked() ? m_percent->value() : 0;
        // Without volumes, the size and the pause keep whatever the caller had put in choices.
        if (!m_volumes->isChecked()) return;
        // The page does not hold the size. It is looked up under the same section name that the
        // size dialog is opened with.
        choices.volumeKiB = StoredVolumeSize("RAR");
        choices.volumePause = m_pause->isChecked();
    }

private:
    QComboBox* m_method = Numbered(new QComboBox, FormatPageControl::RarLevel);
    QSpinBox* m_percent = Numbered(new QSpinBox, FormatPageControl::RecoveryPercent);
    QPushButton* m_size = Numbered(new QPushButton("ボリュームサイズ(&G)..."), FormatPageControl::VolumeSize);
    QCheckBox *m_encrypt = box(FormatPageControl::RarEncrypt, "暗号化書庫(&E)"),
              *m_recovery = box(FormatPageControl::Recovery, "リカバリレコード(&Y)"),
              *m_volumes = box(FormatPageControl::RarVolumes, "マルチボリューム書庫(&U)"),
              *m_pause = box(FormatPageControl::PauseBetweenVolumes, "ボリューム作成前に一旦停止(&J)"),
              *m_solid = box(FormatPageControl::Solid, "ソリッド書庫(&B)"),
              *m_lock = box(FormatPageControl::Lock, "書庫をロック(&K)");
    SelfExtractor m_sfx;
};

// Works from its own controls unless the settings say that switches were typed by hand; then
// level, solid mode and header are shown but cannot be changed.
class SevenZipPage : public FormatPage {
public:
    SevenZipPage() {
        m_level->addItems(Tr(Str::SevenZipLevelList).split('/'));
        auto* label = Numbered(new QLabel("圧縮レベル(&Q):"), FormatPageControl::LevelLabel);
        label->setBuddy(m_level);
        add(Row({label, m_level}));
        add(Row({m_solid, m_header}));
        add(m_encrypt);
        m_sfx = addSelfExtractor(FormatPageControl::SevenZipSfx, FormatPageControl::SevenZipSfxKind,
                                 ArchiveTypeCode::SevenZip);
        addSettingsButton();
        reload();
    }
    CompressFormat format() const override {
        return m_sfx.box->isChecked() ? CompressFormat::SevenZipSfx : CompressFormat::SevenZip;
    }
    void choose(CompressFormat format) override { m_sfx.choose(format == CompressFormat::SevenZipSfx); }
    void reload() override {
        m_sfx.reload();
        // Typed switches that name no level are stored as -1, which leaves the list without a
        // selection; addTo() then gives 0.
        m_level->setCurrentIndex(static_cast<int>(GetProfileInt({"7-Zip", "CompressLevel"})));
        m_solid->setChecked(isSet({"7-Zip", "Solid"}));
        m_header->setChecked(isSet({"7-Zip", "HeaderCompress"}));
        // Stays open to the user even when typed switches disable the three parts below.
        m_encrypt->setChecked(isSet({"7-Zip", "Encrypt"}));
        // Switches typed in the settings say all this.
        for (QWidget* part : std::initializer_list<QWidget*>{m_level, m_solid, m_header})
            part->setEnabled(!isSet({"7-Zip", "UserOption"}));
    }
    void encrypt(bool on) override { m_encrypt->setChecked(on); }
    bool encrypts() const override { return m_encrypt->isChecked(); }
    // Disabled controls still hand over their values, so typed switches do not empty these fields.
    void addTo(ArcChoices& choices) const override {
        m_sfx.addTo(choices);
        choices.level = std::max(0, m_level->currentIndex());
        choices.solid = m_solid->isChecked();
        choices.compressHeader = m_header->isChecked();
        choices.encrypt = m_encrypt->isChecked();
    }

private:
    QComboBox* m_level = Numbered(new QComboBox, FormatPageControl::SevenZipLevel);
    QCheckBox *m_solid = box(FormatPageControl::Solid, "ソリッド書庫(&B)"),
              *m_header = box(FormatPageControl::PackHeader, "ヘッダも圧縮(&J)"),
              *m_encrypt = box(FormatPageControl::SevenZipEncrypt, "暗号化(パスワード)書庫(&E)");
    // Its pointers are unset until the constructor fills them; format(), choose() and reload()
    // must not run before that.
    SelfExtractor m_sfx;
};

}  // namespace

FormatPage* MakeDgcaPage() {
    return new DgcaPage;
}
FormatPage* MakeRarPage() {
    return new RarPage;
}
FormatPage* MakeSevenZipPage() {
    return new SevenZipPage;
}
