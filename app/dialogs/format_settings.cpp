/*
 * Opens the settings dialog that fits a format's archive type and reports whether it was accepted.
 * Types without a dialog count as cancelled.
 */
#include "app/dialogs/format_settings.h"

#include "app/dialogs/settings_dialogs.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"

template <typename Dialog>
static bool ask(QWidget* owner) {
    return Shown<Dialog>(owner).ask(QDialog::Rejected) == QDialog::Accepted;
}

bool AskFormatSettings(QWidget* owner, CompressFormat& format) {
    switch (archiveType(format)) {
        case ArchiveTypeCode::Lzh:
            return ask<CLHaCompDefCfg>(owner);
        case ArchiveTypeCode::Zip:
            return ask<CZipCompDlg>(owner);
        case ArchiveTypeCode::Cab:
            return ask<CCabCompressLevel>(owner);
        case ArchiveTypeCode::Tar: {
            // Kept in a variable because the chosen format is read from the dialog after it has
            // been answered. On cancel the caller's format stays as it was.
            const Shown<CGzipCompDlg> dialog(owner, format);
            if (dialog.ask(QDialog::Rejected) != QDialog::Accepted) return false;
            format = dialog->format();
            return true;
        }
        case ArchiveTypeCode::Gca:
        case ArchiveTypeCode::Dgca:
            return ask<CGCaComCfg>(owner);
        case ArchiveTypeCode::Rar:
            return ask<CRarCompCfg>(owner);
        case ArchiveTypeCode::SevenZip:
            return ask<C7ZipCompDefCfg>(owner);
        default:
            return false;
    }
}

bool MayLackPassword(QWidget* owner) {
    const QString question = "この形式の書庫は暗号化できません。\n\n暗号化せずに作成しますか？";
    // The second button, No, is the default, so a hasty Enter does not agree to an unencrypted
    // archive.
    return AppMessageBox(question, Box::YesNo | Box::Warning | Box::SecondDefault, owner) == Button::Yes;
}
