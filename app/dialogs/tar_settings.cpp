/*
 * Edits the defaults for tar archives and lets the user pick the compression around them. The
 * chosen format lives in m_format, and choose() brings the title and the level slider into line
 * with it. Slider moves go to one of two remembered levels, one for zst and one shared by the
 * other formats, and both are written when the page is stored. The remaining rows are bound to
 * their settings by the page itself.
 */
#include <QButtonGroup>
#include <QGridLayout>
#include <algorithm>

#include "app/dialogs/control_numbers.h"
#include "app/dialogs/settings_dialogs.h"
#include "app/widgets/parts.h"
#include "common/look/controls.h"
#include "common/look/text.h"
#include "common/settings/profile.h"

// The stored gzip level is limited while it is still 64 bits wide, then narrowed: 11 becomes 9 and
// 0 becomes 1. The format comes from the caller, who can ask format() for the final choice.
CGzipCompDlg::CGzipCompDlg(QWidget* owner, CompressFormat format)
    : SettingsDialog(owner, {}),
      m_format(format),
      m_level(new LevelBox(TarSettingControl::Level)),
      // 11 once stood for Zopfli
      m_plainLevel(static_cast<int>(std::clamp<int64_t>(GetProfileInt({"Tar32", "GzipCompressLevel"}), 1, 9))),
      m_zstdLevel(static_cast<int>(GetProfileInt({"Tar32", "ZstdCompressLevel"}))) {
    const struct {
        int number;
        const char* text;
        CompressFormat format;
    } kinds[] = {
        {TarSettingControl::Tar, "tar", CompressFormat::Tar},
        {TarSettingControl::Gz, "gz", CompressFormat::TarGz},
        {TarSettingControl::Bz2, "bzip2", CompressFormat::TarBz2},
        {TarSettingControl::Lzma, "lzma", CompressFormat::TarLzma},
        {TarSettingControl::Xz, "xz", CompressFormat::TarXz},
        {TarSettingControl::Zst, "zst", CompressFormat::TarZst},
    };
    auto* grid = new QGridLayout;
    for (const auto& kind : kinds) {
        auto* button = Numbered(new QRadioButton(kind.text), kind.number);
        button->setChecked(kind.format == format);
        // Clicks come from the user only, so setChecked() above does not call choose() while the
        // dialog is half built. The format is captured by value because the table is gone after
        // the constructor.
        connect(button, &QRadioButton::clicked, this, [this, chosen = kind.format] { choose(chosen); });
        // Three buttons to a row, placed by the count before adding: the fourth sees 3 and goes to
        // row 1, column 0.
        grid->addWidget(button, grid->count() / 3, grid->count() % 3);
    }
    page().group(SettingsPage::Left, "圧縮形式")->addLayout(grid);
    page().place(SettingsPage::Left, m_level);
    m_zopfli = page().box(TarSettingControl::Zopfli, "gz は Zopfli で圧縮 (最小・低速)(&Z)", {"Tar32", "Zopfli"});
    page().place(SettingsPage::Left, m_zopfli);
    page().place(SettingsPage::Left, threads({"Tar32", "CpuThread"}));

    const auto forms = page().choices({"Tar32", "TarFomat"},
                                      {{TarSettingControl::Gnu, "&GNU", 0}, {TarSettingControl::Posix, "&POSIX", 1}});
    auto* headers = page().box(TarSettingControl::PaxHeaders, "PaxH&eaders を付加", {"Tar32", "CreatePaxheaders"});
    // The extra headers go with the second choice, POSIX, alone.
    EnabledBy(static_cast<QRadioButton*>(forms[1]), {headers});
    page().group(SettingsPage::Right, "ヘッダ形式")->addWidget(Row({forms[0], forms[1], headers}));
    const bool longNames = GetProfileInt({"Tar32", "TarExt"}) != 0;
    const auto endings = page().choices({"Tar32", "TarExt"}, {{TarSettingControl::ShortEnding, "*.t&xx", 0},
                                                              {TarSettingControl::LongEnding, "*.ta&r.xxx", 2}});
    // Any value but 0 means the long ending, while the buttons stand for 0 and 2. A stored 1 would
    // match neither, so the button is set by hand.
    static_cast<QRadioButton*>(endings[longNames])->setChecked(true);
    page().group(SettingsPage::Right, "拡張子")->addWidget(Row({endings[0], endings[1]}));
    QVBoxLayout* storing = page().group(SettingsPage::Right, "格納方法");
    storing->addWidget(page().box(TarSettingControl::EmptyFolders, "空フォルダも格納(&D)", {"Tar32", "DirHeader"}));
    storing->addWidget(page().box(TarSettingControl::CreationTimes, "作成日時を格納(&T)", {"Tar32", "CreateTime"}));
    storing->addWidget(
        page().box(TarSettingControl::SymbolicLinks, "シンボリックリンクをリンクとして格納(&S)", {"Tar32", "SymLnk"}));
    storing->addWidget(
        page().box(TarSettingControl::HardLinks, "ハードリンクをリンクとして格納(&K)", {"Tar32", "HardLnk"}));

    // The box decides whether gz has a level to choose, so the current format is applied again.
    connect(m_zopfli, &QCheckBox::toggled, this, [this] { choose(m_format); });
    // The conditional yields the member itself, so the move is kept for the kind of format now
    // chosen.
    connect(m_level, &LevelBox::moved, this, [this](int level) { (isZstd() ? m_zstdLevel : m_plainLevel) = level; });
    // Called once everything it touches exists; it gives the title, which was left empty above,
    // and the slider's range.
    choose(format);
    page().onStore([this] {
        WriteProfileInt({"Tar32", "GzipCompressLevel"}, m_plainLevel);
        WriteProfileInt({"Tar32", "ZstdCompressLevel"}, m_zstdLevel);
    });
    addButtons("OPT_CMP_TAR.htm");
}

void CGzipCompDlg::choose(CompressFormat format) {
    // Must come first, since isZstd() below reads it.
    m_format = format;
    setWindowTitle("tar" + (format == CompressFormat::Tar ? "" : ToQString(archiveExtension(format, true))) +
                   " 圧縮時デフォルトの設定");
    // Sets range and position anew on each call. This is also what ends the fixed level of Zopfli:
    // after leaving gz or clearing the box, the slider returns to the remembered level, such as 6
    // of 1 to 9.
    m_level->setRange(1, isZstd() ? 22 : 9, isZstd() ? m_zstdLevel : m_plainLevel);
    m_level->setEnabled(format != CompressFormat::Tar);
    // Zopfli has no levels; what gz and the others use stays as it is.
    if (format == CompressFormat::TarGz && m_zopfli->isChecked()) m_level->setFixed(11);
}
