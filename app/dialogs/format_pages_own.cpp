// Pages of the formats that the engine writes by itself: LZH, ZIP, cabinets and the tar family.

#include <QButtonGroup>
#include <QCheckBox>
#include <QComboBox>
#include <QGridLayout>
#include <QRadioButton>
#include <algorithm>

#include "app/dialogs/control_numbers.h"
#include "app/dialogs/format_pages.h"
#include "app/dialogs/volume_size_dialog.h"
#include "app/widgets/parts.h"
#include "common/look/controls.h"
#include "common/look/text.h"
#include "common/settings/profile.h"
#include "common/text/names.h"

namespace {

int settingOf(const Setting& setting) {
    return static_cast<int>(GetProfileInt(setting));
}

struct Radio {
    int number;
    const char* text;
};
// Side by side; the place of a button is its value.
QButtonGroup* radios(FormatPage* page, QWidget*& row, std::initializer_list<Radio> buttons, int columns = 8) {
    // The group belongs to the page. The row has no parent yet, so the caller has to add it, and a
    // second call with the same variable makes it point to the newer row.
    auto* group = new QButtonGroup(page);
    row = new QWidget;
    auto* grid = new QGridLayout(row);
    grid->setContentsMargins(0, 0, 0, 0);
    grid->setHorizontalSpacing(18);
    for (const Radio& button : buttons) {
        auto* made = Numbered(new QRadioButton(button.text), button.number);
        // Counted before the button joins the group, so the first one gets 0. checkedId()
        // therefore follows the order of the list, and the tables and stored numbers matched to it
        // must change along with it.
        const int place = static_cast<int>(group->buttons().size());
        // With six columns, a seventh button at place 6 would start row 1 at column 0.
        grid->addWidget(made, place / columns, place % columns);
        group->addButton(made, place);
    }
    // The empty column behind the last one takes the spare width, so the buttons stay together on
    // the left.
    grid->setColumnStretch(columns, 1);
    return group;
}

// The method has no entry of its own in the settings: reload() finds it as a switch within the
// general option string, and addTo() hands it over by name.
class LzhPage : public FormatPage {
public:
    LzhPage() {
        QWidget* row;
        m_method = radios(this, row,
                          {{FormatPageControl::Lh0, "lh&0 (非圧縮)"},
                           {FormatPageControl::Lh5, "lh&5"},
                           {FormatPageControl::Lh6, "lh&6"},
                           {FormatPageControl::Lh7, "lh&7"}});
        add(row);
        m_sfx = addSelfExtractor(FormatPageControl::LzhSfx, FormatPageControl::LzhSfxKind, ArchiveTypeCode::Lzh);
        addSettingsButton();
        // Comes last, since it needs both the buttons and the self-extractor. It also checks a
        // method, without which checkedId() would be -1 and addTo() would read outside its table.
        reload();
    }
    CompressFormat format() const override {
        return m_sfx.box->isChecked() ? CompressFormat::LzhSfx : CompressFormat::Lzh;
    }
    void choose(CompressFormat format) override { m_sfx.choose(format == CompressFormat::LzhSfx); }
    void reload() override {
        m_sfx.reload();
        const std::string options = GetProfileString({"Option", "UserCompressOption"});
        // Button 1, lh5, stands when the string holds none of the three switches below. "-a1 -jm3
        // -t1 " gives 2, which is lh6. If several are there, the first one tested wins, not the
        // first one typed.
        int method = 1;
        if (options.find("-jm0") != options.npos)
            method = 0;
        else if (options.find("-jm3") != options.npos)
            method = 2;
        else if (options.find("-jm4") != options.npos)
            method = 3;
        m_method->button(method)->setChecked(true);
    }
    void addTo(ArcChoices& choices) const override {
        m_sfx.addTo(choices);
        // In the order of the buttons made in the constructor, since the checked id is the index.
        constexpr const char* methods[] = {"lh0", "lh5", "lh6", "lh7"};
        choices.method = methods[m_method->checkedId()];
    }
    void store() const override { m_sfx.store(); }
    bool canSort() const override { return true; }

private:
    QButtonGroup* m_method;
    SelfExtractor m_sfx;
};

// The writer decides which compression method applies, and that in turn the range of the level.
// The method itself is not on the page; showLevel() reads it from the settings each time.
class ZipPage : public FormatPage {
public:
    ZipPage()
        : m_level(new LevelBox(FormatPageControl::ZipLevel)),
          m_encrypt(Numbered(new QCheckBox("暗号化(パスワード)書庫(&E)"), FormatPageControl::ZipEncrypt)) {
        QWidget* row;
        m_writer =
            radios(this, row, {{FormatPageControl::ByEngine, "&Zelbor.so"}, {FormatPageControl::BySevenZip, "&7z.so"}});
        add(row);
        add(m_level);
        add(m_encrypt);
        m_sfx = addSelfExtractor(FormatPageControl::ZipSfx, FormatPageControl::ZipSfxKind, ArchiveTypeCode::Zip);
        addSettingsButton();
        // idClicked comes from the user's clicks, not from setChecked(), so reload() has to call
        // showLevel() itself.
        connect(m_writer, &QButtonGroup::idClicked, this, [this] {
            showLevel();
            // format() stays the same here, but canSort() depends on the writer, so listeners have
            // to ask again.
            emit formatChanged();
        });
        reload();
    }
    CompressFormat format() const override {
        return m_sfx.box->isChecked() ? CompressFormat::ZipSfx : CompressFormat::Zip;
    }
    void choose(CompressFormat format) override { m_sfx.choose(format == CompressFormat::ZipSfx); }
    void reload() override {
        m_sfx.reload();
        // The comparison serves as the button's id: 0 gives the engine, anything else 7z, a stored
        // -1 included.
        m_writer->button(GetProfileInt({"Zip32", "Use7zLibrary"}) != 0)->setChecked(true);
        m_encrypt->setChecked(GetProfileInt({"Zip32", "Encrypt"}) != 0);
        showLevel();
    }
    void encrypt(bool on) override { m_encrypt->setChecked(on); }
    bool encrypts() const override { return m_encrypt->isChecked(); }
    void addTo(ArcChoices& choices) const override {
        m_sfx.addTo(choices);
        choices.zipBySevenZip = bySevenZip();
        choices.level = m_level->level();
        choices.encrypt = m_encrypt->isChecked();
    }
    void store() const override { m_sfx.store(); }
    bool canSort() const override { return !bySevenZip(); }

private:
    bool bySevenZip() const { return m_writer->checkedId() == 1; }
    // Needs a checked writer and must run again whenever the writer or the settings change. Each
    // writer has its own entry for the method, while the level's entry depends on whether the
    // method is Zstandard.
    void showLevel() {
        std::string method =
            GetProfileString(bySevenZip() ? Setting("Zip32", "Method") : Setting("Zip32", "ZelBorMethod"));
        if (method.empty()) method = "Deflate";
        // Only the engine's Zstandard gets 0 to 22 and its own stored level. With 7z as the writer
        // the range stays 0 to 9, whatever its method is called.
        const bool zstd = !bySevenZip() && EqualNoCase(method, "ZSTD");
        m_level->setRange(
            0, zstd ? 22 : 9,
            settingOf(zstd ? Setting("Zip32", "ZipZstdCompressLevel") : Setting("Zip32", "ZipCompressLevel")));
        m_level->setMethod(ToQString(method));
        // Zopfli counts only where the engine writes Deflate. The fixed 11 lies outside the 0 to 9
        // set above, so it has to come after setRange().
        const bool zopfli = !bySevenZip() && EqualNoCase(method, "Deflate") && settingOf({"Zip32", "Zopfli"}) != 0;
        if (zopfli) m_level->setFixed(11);
    }

    QButtonGroup* m_writer;
    LevelBox* m_level;
    QCheckBox* m_encrypt;
    SelfExtractor m_sfx;
};

// Volumes and a self-extractor exclude each other; the two connections in the constructor keep at
// most one of the boxes ticked.
class CabPage : public FormatPage {
public:
    CabPage()
        : m_level(new LevelBox(FormatPageControl::CabLevel)),
          m_volumes(Numbered(new QCheckBox("マルチボリューム書庫(&U)"), FormatPageControl::CabVolumes)),
          m_size(Numbered(new QPushButton("ボリュームサイズ(&G)..."), FormatPageControl::VolumeSize)) {
        QWidget* row;
        m_method = radios(this, row,
                          {{FormatPageControl::MsZip, "MS&ZIP形式"},
                           {FormatPageControl::Lzx, "LZX形式(&W)"},
                           {FormatPageControl::CabStored, "非圧縮(&K)"}});
        add(row);
        add(m_level);
        m_size->setAutoDefault(false);
        // Button 1 is LZX, the one method here with a level to choose.
        EnabledBy(m_method->button(1), {m_level});
        EnabledBy(m_volumes, {m_size});
        add(Row({m_volumes, m_size}));
        m_sfx = addSelfExtractor(FormatPageControl::CabSfx, FormatPageControl::CabSfxKind, ArchiveTypeCode::Cab);
        addSettingsButton();
        connect(m_size, &QPushButton::clicked, this, [this] { AskVolumeSize(window(), "Cab32"); });
        // The other box is cleared before the signal goes out, so whoever asks format() in answer
        // sees the final state. clicked stays silent when choose() sets the box.
        connect(m_volumes, &QCheckBox::clicked, this, [this](bool on) {
            if (on) m_sfx.box->setChecked(false);
            emit formatChanged();
        });
        // toggled also reports changes made by code, so ticking the self-extractor from choose()
        // clears the volumes too. Clearing a box arrives here with false and does nothing, so the
        // two handlers cannot chase each other.
        connect(m_sfx.box, &QCheckBox::toggled, this, [this](bool on) {
            if (on) m_volumes->setChecked(false);
        });
        reload();
    }
    CompressFormat format() const override {
        return m_volumes->isChecked()   ? CompressFormat::CabVolumes
               : m_sfx.box->isChecked() ? CompressFormat::CabSfx
                                        : CompressFormat::Cab;
    }
    void choose(CompressFormat format) override {
        // Both boxes are set each time, so choosing a plain cabinet clears whichever was ticked
        // before.
        m_volumes->setChecked(format == CompressFormat::CabVolumes);
        m_sfx.choose(format == CompressFormat::CabSfx);
    }
    void reload() override {
        m_sfx.reload();
        const int mode = settingOf({"Cab32", "CompressMode"});
        // The stored mode is not the button's place: -1 means stored and gives button 2, 1 gives
        // LZX at button 1, and any other value falls to MSZIP at button 0.
        m_method->button(mode == -1 ? 2 : mode == 1)->setChecked(true);
        m_level->setRange(15, 21, settingOf({"Cab32", "CompressLevel"}));
        m_level->setEnabled(mode == 1);
    }
    void addTo(ArcChoices& choices) const override {
        m_sfx.addTo(choices);
        constexpr const char* methods[] = {"MSZIP", "LZX", "None"};
        choices.method = methods[m_method->checkedId()];
        // Handed over with every method, even while the level is disabled; choices.method tells
        // which one was meant.
        choices.level = m_level->level();
    }
    void store() const override { m_sfx.store(); }
    bool canSort() const override { return true; }
    bool canTest() const override { return !m_volumes->isChecked(); }

private:
    QButtonGroup* m_method;
    LevelBox* m_level;
    QCheckBox* m_volumes;
    QPushButton* m_size;
    SelfExtractor m_sfx;
};

// One page for the whole family. The checked kind gives the format, and the page remembers two
// levels, one for zst and one for the other kinds, so switching between them loses neither.
class TarPage : public FormatPage {
public:
    explicit TarPage(bool oneFile) : m_level(new LevelBox(FormatPageControl::TarLevel)) {
        QWidget* row;
        m_kind = radios(this, row,
                        {{FormatPageControl::Tar, "tar"},
                         {FormatPageControl::TarGz, "tar-gz"},
                         {FormatPageControl::TarBz2, "tar-bz2"},
                         {FormatPageControl::TarLzma, "tar-lzma"},
                         {FormatPageControl::TarXz, "tar-xz"},
                         {FormatPageControl::TarZst, "tar-zst"}},
                        6);
        add(row);
        add(m_level);
        m_ending = radios(this, row,
                          {{FormatPageControl::ShortEnding, "*.txx"}, {FormatPageControl::LongEnding, "*.tar.xxx"}});
        add(row);
        if (oneFile) {
            // Keeps what follows the last hyphen: "tar-gz" becomes "gz", while "tar" has no hyphen
            // and stays whole.
            for (QAbstractButton* button : m_kind->buttons()) button->setText(button->text().section('-', -1));
            // By now row is the one with the endings, since the second radios() call replaced the
            // first. A single file is packed without a tar around it, so the choice between the
            // endings has no meaning.
            row->setEnabled(false);
        }
        addSettingsButton();
        // reload() does not choose a kind, yet its showLevel() asks format(), which indexes a
        // table with the checked id. So one must be checked first; tar-gz it is until choose()
        // says otherwise.
        m_kind->button(1)->setChecked(true);
        connect(m_kind, &QButtonGroup::idClicked, this, [this] {
            showLevel();
            emit formatChanged();
        });
        connect(m_ending, &QButtonGroup::idClicked, this, &FormatPage::formatChanged);
        // The conditional picks the variable that is assigned to. With zst at 20 and gz at 4,
        // going from one to the other and back shows 20 again.
        connect(m_level, &LevelBox::moved, this,
                [this](int level) { (isZstd() ? m_zstdLevel : m_plainLevel) = level; });
        reload();
    }
    CompressFormat format() const override { return formats[m_kind->checkedId()]; }
    void choose(CompressFormat format) override {
        const auto* found = std::find(std::begin(formats), std::end(formats), format);
        // A format from outside the family leaves the page as it is.
        if (found == std::end(formats)) return;
        m_kind->button(static_cast<int>(found - formats))->setChecked(true);
        // setChecked() does not raise idClicked, so the level has to be brought up to date by
        // hand.
        showLevel();
    }
    void reload() override {
        // A stored 11 becomes 9 and a 0 becomes 1. Levels moved on the page since the last reload
        // are dropped here.
        m_plainLevel = std::clamp(settingOf({"Tar32", "GzipCompressLevel"}), 1, 9);  // 11 once stood for Zopfli
        m_zstdLevel = settingOf({"Tar32", "ZstdCompressLevel"});
        m_ending->button(settingOf({"Tar32", "TarExt"}) != 0)->setChecked(true);
        showLevel();
    }
    void addTo(ArcChoices& choices) const override {
        // Plain tar is not compressed, so the caller's level is left untouched.
        if (format() != CompressFormat::Tar) choices.level = m_level->level();
    }
    // Asked of the settings on every call, as the page has no control for it.
    bool canSort() const override { return settingOf({"Tar32", "DirHeader"}) == 0; }
    bool canTest() const override { return false; }
    bool longTar() const override { return m_ending->checkedId() == 1; }

private:
    // Must stay in the order of the buttons in m_kind: format() goes from id to entry, choose()
    // from entry to id.
    static constexpr CompressFormat formats[] = {CompressFormat::Tar,    CompressFormat::TarGz,
                                                 CompressFormat::TarBz2, CompressFormat::TarLzma,
                                                 CompressFormat::TarXz,  CompressFormat::TarZst};
    bool isZstd() const { return format() == CompressFormat::TarZst; }
    void showLevel() {
        m_level->setRange(1, isZstd() ? 22 : 9, isZstd() ? m_zstdLevel : m_plainLevel);
        m_level->setEnabled(format() != CompressFormat::Tar);
        // Only gz heeds Zopfli here. It comes last because 11 lies beyond the 1 to 9 set above.
        if (format() == CompressFormat::TarGz && settingOf({"Tar32", "Zopfli"}) != 0) m_level->setFixed(11);
    }

    QButtonGroup *m_kind, *m_ending;
    LevelBox* m_level;
    int m_plainLevel = 6, m_zstdLevel = 6;
};

}  // namespace

// The page classes are hidden in the unnamed namespace, so other files reach them only through
// these functions and as a FormatPage.
FormatPage* MakeLzhPage() {
    return new LzhPage;
}
FormatPage* MakeZipPage() {
    return new ZipPage;
}
FormatPage* MakeCabPage() {
    return new CabPage;
}
FormatPage* MakeTarPage(bool oneFile) {
    return new TarPage(oneFile);
}
