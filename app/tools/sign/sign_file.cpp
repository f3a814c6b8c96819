#include "app/tools/sign/sign_file.h"

#include <fstream>
#include <iostream>

#include "app/archiver/arc.h"
#include "app/archiver/missing.h"
#include "app/archiver/passwords.h"
#include "app/core/file_dialogs.h"
#include "app/core/file_jobs.h"
#include "app/dialogs/log_window.h"
#include "app/security/signing_fields.h"
#include "app/tools/sign/sign_dialogs.h"
#include "common/files/disk_names.h"
#include "common/files/folders.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/modules/version_info.h"
#include "common/process/signature.h"
#include "common/settings/profile.h"
#include "common/text/names.h"

namespace fs = std::filesystem;

namespace {

constexpr const char* programs = "*.exe;*.dll;*.msi;*.cab;*.xpi;*.xap;*.sys;*.cat;*.ocx";

bool isNamed(const fs::path& file, const char* patterns) {
    return MatchAnyPattern(file.filename().string(), patterns);
}

// What osslsigncode would only call an unknown kind of file.
std::optional<QString> reasonAgainst(const fs::path& file) {
    if (!IsThere(file)) return Tr(Str::NamedItemNotFound, file.string());
    std::error_code ignored;  // reading a named pipe would wait for its writer
    if (!fs::is_regular_file(file, ignored))
        return ToQString(file) + "\n\n通常のファイルではないため、署名できません。";
    std::string head(4, '\0');
    std::ifstream(file, std::ios::binary).read(head.data(), 4);
    if (head == "\177ELF") return ToQString(file) + "\n\nLinux のプログラムには署名できません。";
    if (isNamed(file, "*.xpi;*.xap"))
        return ToQString(file) + "\n\nこの種類のファイルには osslsigncode で署名できません。";
    return std::nullopt;
}

bool findOrAskTool(QWidget* owner) {
    if (FindSignTool()) return true;
    const QString text = ToQString(WordsOf({"署名には osslsigncode が必要です。", "osslsigncode"}));
    const int buttons = HasDisplay() ? Box::YesNo : Box::OkOnly;
    if (AppMessageBox(text, buttons | Box::Warning, owner, {.yes = "場所を指定(&S)...", .no = "閉じる"}) != Button::Yes)
        return false;
    const auto chosen = ShowFileDialog({.owner = owner, .title = "Specify 'osslsigncode'.", .start = "/usr/local/bin"});
    return !chosen.empty() && WriteProfileString({"DigitalSign", "SignToolPath2"}, chosen.front());
}

SignRequest proposeRequest(const fs::path& file) {
    SignRequest request{CDigitalSign::LoadSettings()};
    const VersionInfoStrings texts = ReadVersionInfo(file).value_or(VersionInfoStrings());
    request.description = texts.fileDescription;
    if (texts.comments.starts_with("http")) request.moreInfoUrl = texts.comments;
    if (IsWindowsPackageExt(file.native())) {
        request.with.sha2 = true;
        request.isSound = [](const fs::path& copy) {
            std::error_code ignored;
            return GetArc().CheckArchive(GetArc().GetArcType(copy, ignored)) == 1;
        };
    }
    return request;
}

bool completeRequest(QWidget* owner, const fs::path& file, SignRequest& request) {
    if (HasDisplay())
        return IsWindowsPackageExt(file.native()) ? AskPackageCertificate(owner, request)
                                                  : AskSignRequest(owner, file.filename(), request);
    if (request.with.certificateFile.empty()) {
        AppMessageBox("証明書が設定されていません。オプションの「デジタル署名」で指定してください。", Box::Error);
        return false;
    }
    request.password = ReadPassword(fs::path(request.with.certificateFile).filename()).value_or("");
    return true;
}

void tellFailure(QWidget* owner, const fs::path& file, const SignRequest& request, const SignResult& result) {
    QString text = ToQString(file) + "\n\n署名できませんでした。ファイルは変更していません。";
    if (result.reason == std::errc::timed_out)
        text += "\nタイム スタンプ サーバーが応答しません: " + ToQString(request.with.timestampUrl);
    if (result.reason) return ShowSystemErrorBox(result.reason, text, owner);
    if (result.isUnreadable) {
        text += "\n\n署名ツールが作ったパッケージは開けません。中のファイルを Kavoro で新しいパッケージに圧縮すると、";
        AppMessageBox(text + "署名できます。", Box::Error, owner);
        return;
    }
    if (result.certificateHasExpired) {
        AppMessageBox(text + "\n\n証明書の有効期限が切れています。", Box::Error, owner);
        return;
    }
    if (IsWindowsPackageExt(file.native()) && result.output.find("Unrecognized file type") != std::string::npos)
        text += "\nアプリパッケージの署名には osslsigncode 2.9 以降が必要です。";
    AppMessageBox(text + "\n\n" + ToQString(result.output).trimmed(), Box::Error, owner);
}

// Shows what the tool says of the signature. True when it is valid.
bool showVerification(QWidget* owner, const fs::path& file, const std::string& signingOutput) {
    const SignatureReport report = RunOnWorker([&] { return VerifySignature(file); });
    const std::string name = file.filename();
    QString verdict = ToQString(name) + "\n\n署名を検証できませんでした。";
    if (report.verdict == Signature::Valid) verdict = Tr(Str::SignatureValid, name);
    if (report.verdict == Signature::Missing) verdict = Tr(Str::SignatureMissing, name);
    if (report.verdict == Signature::Unproved)
        verdict += "署名は付いていますが、このシステムは署名者を信頼していません。";
    const bool isValid = report.verdict == Signature::Valid;
    ShowOrPrintLog(owner, {.text = signingOutput + "\n" + report.output,
                           .type = LogWindowType::Output,
                           .verdict = verdict.replace("\n\n", ": "),
                           .isGood = isValid});
    if (!HasDisplay()) std::cout << "\n" << FromQString(verdict) << "\n";
    return isValid;
}

SignResult signWithProgress(QWidget* owner, const fs::path& file, const SignRequest& request) {
    CMyAnimate progress(owner);
    progress.setStatus("署名しています...");
    progress.setText(file);
    SignResult result =
        RunOnWorker([&] { return SignWithTool(file, request, &progress.cancelFlag()); }, &progress.cancelFlag());
    if (progress.cancelled()) result.reason = std::make_error_code(std::errc::operation_canceled);
    return result;
}

}  // namespace

bool SignProgramFile(QWidget* owner, const std::string& file) {
    if (const std::optional<QString> reason = reasonAgainst(file)) {
        AppMessageBox(*reason, Box::Error, owner);
        return false;
    }
    if (!findOrAskTool(owner)) return false;
    SignRequest request = proposeRequest(file);
    const bool verifies = request.with.verifies, isPackage = IsWindowsPackageExt(file);
    // After a mistyped password the dialog comes again with all that was typed.
    while (completeRequest(owner, file, request)) {
        const SignResult result = signWithProgress(owner, file, request);
        if (result.isSigned) {
            const bool isValid = (verifies || isPackage) && showVerification(owner, file, result.output);
            return isValid || !isPackage;  // Windows installs no package whose signature is not trusted
        }
        if (result.reason == std::errc::operation_canceled) break;
        tellFailure(owner, file, request, result);
        if (!HasDisplay()) break;
    }
    return false;
}

bool SignCodeFile(QWidget* owner, const std::string& given) {
    const fs::path file = given;
    if (file.has_filename() && (!file.has_extension() || isNamed(file, programs) || IsWindowsPackageExt(file.native())))
        return SignProgramFile(owner, file);
    if (!HasDisplay()) {
        AppMessageBox("署名できるのは Windows のプログラム、キャビネット、パッケージだけです。", Box::Error);
        return false;
    }
    const std::vector<std::string> chosen = ShowFileDialog({.owner = owner,
                                                            .title = Tr(Str::ChooseFileToSignTitle),
                                                            .start = file.parent_path(),
                                                            .types = FileTypesOf(Tr(Str::SignableFilesFilter))});
    return !chosen.empty() && SignProgramFile(owner, chosen.front());
}
