// What OK does: every refusal leaves the dialog open and tells why.

#include <QCheckBox>
#include <QComboBox>
#include <QTabWidget>
#include <algorithm>
#include <filesystem>

#include "app/archiver/arc.h"
#include "app/core/file_dialogs.h"
#include "app/core/sfx_kinds.h"
#include "app/dialogs/archive_name_dialog.h"
#include "app/dialogs/compress_dialog.h"
#include "app/dialogs/format_settings.h"
#include "common/files/disk_names.h"
#include "common/files/folders.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"
#include "common/text/names.h"

namespace fs = std::filesystem;

namespace {

// What takeFormatFromName() tries, in this order, for a typed extension. Self-extractors are left
// out, as ".exe" and ".run" lead to them through selfExtractorOf().
constexpr CompressFormat plainFormats[] = {CompressFormat::Lzh,     CompressFormat::Zip,   CompressFormat::Cab,
                                           CompressFormat::Tar,     CompressFormat::TarGz, CompressFormat::TarBz2,
                                           CompressFormat::TarLzma, CompressFormat::TarXz, CompressFormat::TarZst,
                                           CompressFormat::Rar,     CompressFormat::Gca,   CompressFormat::Dgca,
                                           CompressFormat::SevenZip};

CompressFormat selfExtractorOf(CompressFormat format) {
    switch (archiveType(format)) {
        case ArchiveTypeCode::SevenZip:
            return CompressFormat::SevenZipSfx;
        case ArchiveTypeCode::Cab:
            return CompressFormat::CabSfx;
        case ArchiveTypeCode::Lzh:
            return CompressFormat::LzhSfx;
        case ArchiveTypeCode::Rar:
            return CompressFormat::RarSfx;
        // Formats without a self-extractor of their own, such as the tars, turn into one of zip.
        default:
            return CompressFormat::ZipSfx;
    }
}

// Decides in askAboutExisting() whether adding is offered or only overwriting.
bool canAdd(CompressFormat format) {
    return format == CompressFormat::Lzh || format == CompressFormat::Zip || format == CompressFormat::Cab ||
           format == CompressFormat::Rar || format == CompressFormat::SevenZip;
}

}  // namespace

// The order matters: name and folder are checked, the format is settled, fillPlan() gathers the
// choices, and the later steps read them from m_plan. The questions come after the checks, so that
// nobody answers them in vain. Settings are stored only when nothing can be refused any more.
void CMyCompressShExt::accept() {
    if ((!m_each->isChecked() && !checkName()) || !checkFolder()) return;
    // An OK that was refused may have left Replace here, and askAboutExisting() sets a value only
    // when something is in the way.
    m_plan.existing = CompressPlan::New;
    // Read before takeFormatFromName(), which may change the format. A format that cannot encrypt
    // leaves the earlier wish as it was.
    if (canEncrypt(archiveType(page()->format()))) m_wantsPassword = page()->encrypts();
    const CompressFormat format = m_each->isChecked() ? page()->format() : takeFormatFromName();
    // A typed extension may have led to a format without encryption, so the user has to agree to
    // do without the password.
    if (m_wantsPassword && !canEncrypt(archiveType(format)) && !MayLackPassword(this)) return;
    fillPlan(format);
    if (!CheckFormatTools()) return;
    // Volumes come first, because a No there makes one archive of the set, and other files may
    // then be in the way. With an archive for each source there is no single name to ask about.
    if (!askAboutVolumes() || (!m_each->isChecked() && !askAboutExisting())) return;
    remember();
    QDialog::accept();
}

bool CMyCompressShExt::checkFolder() {
    const auto stay = [this] {
        m_folder->setFocus();
        return false;
    };
    const std::string folder = typedFolder();
    if (folder.empty()) {
        AppMessageBox(Str::EnterNewArchiveFolder, Box::Warning, this);
        return stay();
    }
    if (!OfferToMakeFolder(this, folder, Str::CreatingFolderFailed)) return stay();
    // Set only once the folder has passed. checkName() runs earlier and therefore asks
    // typedFolder().
    m_plan.folder = folder;
    return true;
}

bool CMyCompressShExt::checkName() {
    m_plan.name = FromQString(m_name->currentText().trimmed());
    const bool isEmpty = m_plan.name.empty();
    // A slash would lead into another folder. The typed folder counts because its disk decides
    // what a name may hold: "na:me?.zip" is refused on a stick from Windows, but not everywhere.
    if (!isEmpty && m_plan.name.find('/') == std::string::npos &&
        SanitizeExtractPath(m_plan.name, fs::path(typedFolder())) == m_plan.name) {
        return true;
    }
    AppMessageBox(isEmpty ? Str::EnterNewArchiveName : Str::NameForbiddenCharacters,
                  isEmpty ? Box::Warning : Box::Error, this);
    m_name->setFocus();
    return false;
}

// A typed extension chooses the format, ".tar.gz" as well as ".tgz"; one that belongs to none is the user's own.
CompressFormat CMyCompressShExt::takeFormatFromName() {
    const CompressFormat now = page()->format();
    // "Report 2.1" ends in no extension, so it becomes "Report 2.1.zip" when zip is chosen.
    if (!HasExtension(m_plan.name)) {
        m_plan.name += ArchiveExtension(m_naming);
        return now;
    }
    const std::string name = FoldCase(m_plan.name);
    const auto fits = [&](CompressFormat format) {
        // Each spelling counts: ".tgz", ".tar.gz" and the bare ".gz" all fit TarGz.
        return name.ends_with(archiveExtension(format, false, false)) ||
               name.ends_with(archiveExtension(format, false, true)) || name.ends_with(archiveExtension(format, true));
    };
    CompressFormat wanted = now;
    if (name.ends_with(".exe") || name.ends_with(".run")) {
        wanted = selfExtractorOf(now);
    } else if (!fits(now) || IsSfxFormat(now)) {
        // A self-extractor gets here even if the name fits it, so that "a.zip" turns ZipSfx into
        // Zip. When nothing is found, as for "notes.txt", the format stays.
        const auto* found = std::find_if(std::begin(plainFormats), std::end(plainFormats), fits);
        if (found != std::end(plainFormats)) wanted = *found;
    }
    if (wanted != now) {
        chooseFormat(wanted);
        // Puts the typed name back, whatever the change of format has made of the field.
        m_name->setEditText(ToQString(m_plan.name));
    }
    return wanted;
}

void CMyCompressShExt::fillPlan(CompressFormat format) {
    // Starts afresh, so that nothing from a refused OK lingers; only `followed` is carried over.
    ArcChoices choices;
    choices.format = format;
    choices.followed = m_plan.choices.followed;
    // A format whose program is missing has no page.
    if (archiveType(page()->format()) == archiveType(format)) page()->addTo(choices);
    // While the box is disabled, its state says nothing and the default stays.
    if (m_sort->isEnabled()) choices.sorted = m_sort->isChecked();
    choices.filter.exclusionSet = m_exclude.box->checkState() == Qt::Checked ? m_exclude.set : 0;
    choices.filter.newerSlot = m_newer.box->checkState() == Qt::Checked ? m_newer.set : 0;
    m_plan.choices = choices;
    m_plan.oneEach = m_each->isChecked();
    m_plan.longTar = page()->longTar();
    m_plan.belowFolder = m_below->isEnabled() && m_below->isChecked();
    m_plan.test = m_test->isEnabled() && m_test->isChecked();
    m_plan.split = m_split->isChecked();
    m_plan.open = m_open->isEnabled() && m_open->isChecked();
    // m_forGood has a say only when the sources are to be deleted at all.
    m_plan.sourcesGo = !m_delete->isChecked()   ? CompressPlan::Keep
                       : m_forGood->isChecked() ? CompressPlan::Delete
                                                : CompressPlan::ToTrash;
}

bool CMyCompressShExt::CheckFormatTools() {
    // Relies on fillPlan(), which always sets a format.
    const CompressFormat format = *m_plan.choices.format;
    // plainFormats lists Gca, so a typed name may choose it, but it never gets past this point.
    if (format == CompressFormat::Gca) {
        AppMessageBox(Str::GcacProgramNeeded, Box::Warning, this);
        return false;
    }
    ArcOperation operation;
    operation.changesArchive = true;
    if (!GetArc().CheckDll(archiveType(format), &operation)) return false;
    // A self-extractor also needs a module; an empty list means that there is none.
    if (!IsSfxFormat(format) || !SfxKinds(archiveType(format)).empty()) return true;
    AppMessageBox(format == CompressFormat::ZipSfx ? Tr(Str::ZipSelfExtractorModuleMissing)
                                                   : QString("自己解凍モジュールが見つかりません。"),
                  Box::Warning, this);
    return false;
}

bool CMyCompressShExt::askAboutExisting() {
    if (m_plan.hasVolumes()) return askAboutExistingVolumes();
    const std::string path = m_plan.archive(), name = m_plan.name;
    if (!IsThere(path)) return true;
    std::error_code trouble;
    if (fs::is_directory(path, trouble)) {
        ShowSystemErrorBox(std::make_error_code(std::errc::is_a_directory), ToQString(path), this);
        return false;
    }
    if (canAdd(*m_plan.choices.format)) {
        const std::optional<CompressPlan::Existing> wish = AskAddOrReplace(this, name);
        // When cancelled, the value does not matter, as false stops accept().
        m_plan.existing = wish.value_or(CompressPlan::Replace);
        return wish.has_value();
    }
    m_plan.existing = CompressPlan::Replace;
    const QString question = Tr(Str::ExistsOverwriteQuestion, name);
    return AppMessageBox(question, Box::YesNo | Box::Question, this, {.isSeenFirst = true}) == Button::Yes;
}

// Where files of other archives might be in the way, the set gets a free name.
bool CMyCompressShExt::askAboutExistingVolumes() {
    const VolumePlaces places = FindVolumePlaces(m_plan.archive(), *m_plan.choices.format);
    // With files of others in the way, `existing` stays New, as accept() has set it. Replacing is
    // offered only for a set that has the place to itself.
    if (places.set.empty() || !places.others.empty()) return true;
    m_plan.existing = CompressPlan::Replace;
    std::vector<std::string> names;
    for (const std::string& volume : places.set) names.push_back(fs::path(volume).filename());
    return AskToReplace(this, names);
}

// Yes keeps the volumes, No makes one archive, and anything else goes back to the dialog without
// changing the plan.
bool CMyCompressShExt::askAboutVolumes() {
    ArcChoices& choices = m_plan.choices;
    if (!m_plan.hasVolumes()) return true;
    const int answer = AppMessageBox(Str::MultiVolumeQuestion, Box::YesNoCancel | Box::Question, this);
    if (answer == Button::Yes) {
        // A set of volumes is neither tested nor opened afterwards.
        m_plan.test = m_plan.open = false;
    } else if (answer == Button::No) {
        // Volumes of cab are a format of their own, so the format has to change as well as the
        // size.
        if (choices.format == CompressFormat::CabVolumes) choices.format = CompressFormat::Cab;
        choices.volumeKiB.reset();
        choices.volumePause = false;
    }
    return answer == Button::Yes || answer == Button::No;
}

void CMyCompressShExt::remember() {
    SaveHistoryCombo(m_folder, m_plan.folder, {"CompressDirHistory", "Dir%d"}, 20, true);
    // With an archive for each source the name field was not used and does not belong in the
    // history.
    if (!m_plan.oneEach) SaveHistoryCombo(m_name, m_plan.name, {"CompressDirHistory", "File%d"});
    // Opened before the first of the settings and committed after the last, so that they belong
    // together.
    ProfileTransaction together;
    page()->store();
    WriteProfileInt({"Option", "UseOldCompress"}, m_keepFormat->isChecked());
    if (m_keepFormat->isChecked()) {
        // Stores the format as the questions have left it: after a No to volumes, Cab and not
        // CabVolumes.
        WriteProfileInt({"Option", "SHCompressType"}, static_cast<int>(*m_plan.choices.format));
    }
    WriteProfileInt({"ShellExt", "MoveToRecycled"}, !m_forGood->isChecked());
    WriteProfileInt({"ShellExt", "SetDefault"}, m_keepAfter->isChecked());
    if (m_keepAfter->isChecked()) {
        // With an archive for each source the stored wish to open stays as it was.
        if (!m_plan.oneEach) WriteProfileInt({"Old", "AfterOpenArc"}, m_open->isChecked());
        WriteProfileInt({"Old", "AfterDelete"}, m_delete->isChecked());
        WriteProfileInt({"Old", "AfterDivision"}, m_split->isChecked());
        WriteProfileInt({"Old", "AfterCheck"}, m_test->isChecked());
        WriteProfileInt({"Old", "MoveToRecycled"}, m_forGood->isChecked());
    }
    together.commit();
}
