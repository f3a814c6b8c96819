// Signing with a real osslsigncode, an authority of the test's own, and the real stub as the program.

#include <QCheckBox>
#include <QComboBox>
#include <QLineEdit>

#include "app/operations/create_archive.h"
#include "app/security/key_tokens.h"
#include "app/security/signing_fields.h"
#include "app/widgets/settings_page.h"
#include "common/look/message_box.h"
#include "common/process/signature.h"
#include "sfx/testing/built_program_test.h"

namespace fs = std::filesystem;
using Steps = WindowSteps;

namespace {

class Signing : public BuiltProgramTest {
protected:
    // Makes an authority and two certificates issued by it, one for signing code and one for time
    // stamps. The signer's key is then stored in several forms, so that the tests can compare ways
    // of reading one and the same key. The shell starts in a folder beside keys, hence the cd.
    void SetUp() override {
        shell(R"(mkdir ../keys; cd ../keys
            openssl req -x509 -newkey rsa:2048 -nodes -keyout ca.key -out ca.pem -subj /CN=Authority
            new() { openssl req -x509 -newkey rsa:2048 -nodes -keyout $1.key -out $1.pem -subj /CN=$1 -CA ca.pem \
                -CAkey ca.key -addext basicConstraints=CA:FALSE -addext extendedKeyUsage=critical,$2; }
            new signer codeSigning; new clock timeStamping
            openssl pkcs12 -export -in signer.pem -inkey signer.key -out signer.pfx -passout 'pass:合 言葉'
            openssl pkcs12 -export -in signer.pem -inkey signer.key -out open.pfx -passout pass:
            openssl crl2pkcs7 -nocrl -certfile signer.pem -outform DER -out signer.spc
            openssl rsa -in signer.key -outform PVK -pvk-none -out signer.pvk)");
    }

    // Checks against the test's own authority. CheckSignature, which is not given it, can call the
    // same signature no better than Unproved.
    Signature verdictOf(const fs::path& file) const { return VerifySignature(file, keys / "ca.pem").verdict; }

    const fs::path keys = folder / "keys", program = folder / "a.exe";
};

TEST_F(Signing, EveryFormOfKeySignsAndOneChangedByteBreaksIt) {
    write(keys / "softhsm2.conf", "directories.tokendir = " + keys.string() + "\n");
    // Set in this process, so that the tools from the shell, the token functions and the started
    // program all find the same card.
    setenv("SOFTHSM2_CONF", (keys / "softhsm2.conf").c_str(), 1);
    shell(
        "softhsm2-util --init-token --free --label 'My card' --pin 1234 --so-pin 5678 && "
        "softhsm2-util --import ../keys/signer.key --token 'My card' --label key --id 01 --pin 1234");
    const std::vector<std::string> providers = TokenProviders();
    const auto softHsm =
        std::ranges::find_if(providers, [](const std::string& one) { return one.ends_with("libsofthsm2.so"); });
    // Has to stop the test here, since the iterator is dereferenced from now on.
    ASSERT_NE(softHsm, providers.end());
    EXPECT_EQ(TokenLabels(*softHsm), std::vector<std::string>{"My card"});

    const struct {
        CDigitalSign with;
        const char* password;
    } cases[] = {
        {{.certificateFile = keys / "signer.pfx"}, "合 言葉\n"},
        {{.certificateFile = keys / "open.pfx", .sha2 = false}, ""},
        {{.certificateFile = keys / "signer.spc", .keyFile = keys / "signer.pvk"}, ""},
        {{.certificateFile = keys / "signer.pem", .keyFile = keys / "signer.key"}, ""},
        {{.certificateFile = keys / "signer.pem",
          .usesKeyFile = false,
          .provider = *softHsm,
          .keyContainer = "My card"},
         "1234\n"},
    };
    shell("gcab -cz ../plain.cab *");
    for (const auto& one : cases) {
        // The signing runs in a process of its own and learns the key from the stored settings;
        // only the password comes through its input.
        one.with.SaveSettings();
        for (const fs::path& plain : {GetProgramFolder() / "budzip64w.exe", folder / "plain.cab"}) {
            SCOPED_TRACE(one.with.certificateFile + " " + one.with.keyContainer + " " + plain.string());
            const fs::path file = folder / ("signed" + plain.extension().string());
            // A fresh copy for each round, so that no signature from the round before is left. The
            // next line makes sure of it.
            write(file, read(plain));
            EXPECT_EQ(verdictOf(file), Signature::Missing);
            EXPECT_TRUE(ends(start({kavoro, "-sign", file}, {.input = one.password}), 0));
            EXPECT_EQ(verdictOf(file), Signature::Valid);
            EXPECT_EQ(CheckSignature(file), Signature::Unproved);
            std::string bytes = read(file);
            // Flips a single bit in the middle of the file, which must be enough to break the
            // signature.
            bytes[bytes.size() / 2] ^= 1;
            write(file, bytes);
            EXPECT_EQ(CheckSignature(file), Signature::Broken);
        }
    }
}

TEST_F(Signing, FailuresHaveWordsAndChangeNothing) {
    const std::string plain = read(GetProgramFolder() / "budzip64w.exe");
    write(program, plain);
    // Has to come before the first SaveSettings, as it needs settings without a certificate.
    EXPECT_TRUE(ends(start({kavoro, "-sign", program}), 1, "証明書が設定されていません"));
    CDigitalSign{.certificateFile = keys / "signer.pfx"}.SaveSettings();
    EXPECT_TRUE(ends(start({kavoro, "-sign", program}, {.input = "wrong\n"}), 1, "署名できませんでした"));
    // These two are refused for what they are, although a certificate is set by now.
    EXPECT_TRUE(ends(start({kavoro, "-sign", GetProgramFolder() / "budzipw.exe"}), 1, "Linux のプログラム"));
    EXPECT_TRUE(ends(start({kavoro, "-sign", in / "noise.bin"}), 1, "署名できるのは"));
    // Compared inside EXPECT_TRUE, so that a failure does not print the whole program.
    EXPECT_TRUE(read(program) == plain);
}

// The signing tool writes a broken archive when entries have fields for times, and says that it succeeded.
TEST_F(Signing, APackageIsReplacedOnlyByOneThatOpens) {
    CDigitalSign{.certificateFile = keys / "open.pfx"}.SaveSettings();
    // The file named more is written after the zip call, so it is not in the package yet and can
    // be added below.
    shell(R"(mkdir ../package; cd ../package
        echo '<Package xmlns="http://schemas.microsoft.com/appx/manifest/foundation/windows10"/>' >AppxManifest.xml
        echo '<BlockMap HashMethod="http://www.w3.org/2001/04/xmlenc#sha256"/>' >AppxBlockMap.xml
        echo '<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types"></Types>' >'[Content_Types].xml'
        zip -q ../a.msix * && echo text >more)");
    const fs::path package = folder / "a.msix";
    const std::string plain = read(package);
    const ConsoleResult refused = start({kavoro, "-sign", package});
    // Stands before the skip, because a tool that knows no packages must leave the file alone too.
    EXPECT_TRUE(read(package) == plain);
    if (refused.output.find("osslsigncode 2.9") != std::string::npos)
        GTEST_SKIP() << "the signing tool of Debian 12 knows no packages";
    EXPECT_TRUE(ends(refused, 1, "パッケージは開けません"));
    // Adding an entry makes the program write the package itself. The same signing that was
    // refused above then gives an archive that opens.
    EXPECT_TRUE(ends(start({kavoro, "-a", package, folder / "package/more"}), 0));
    start({kavoro, "-sign", package});  // nobody trusts the signer here
    // Looks at the archive itself instead of the exit code: it must pass unzip's test and hold a
    // signature.
    shell("unzip -tq ../a.msix && unzip -l ../a.msix | grep AppxSignature");
}

TEST_F(Signing, ASignatureThatNobodyWouldAcceptIsNotMade) {
    // openssl ca is used here because it takes a start and an end, and so can issue a certificate
    // that has already run out. It needs the small configuration, the index and the serial number.
    // The request is made with signer.key, so the certificate fits the key and only its age is
    // wrong.
    shell(R"(cd ../keys
        printf '[ca]\ndefault_ca=a\n[a]\ndatabase=index\nserial=serial\nnew_certs_dir=.\ndefault_md=sha256\npolicy=p\n' >old.cnf
        printf '[p]\ncommonName=supplied\n' >>old.cnf
        : >index; echo 01 >serial
        openssl req -new -key signer.key -subj /CN=old -out old.csr
        openssl ca -batch -notext -config old.cnf -cert ca.pem -keyfile ca.key -in old.csr -out old.pem \
            -startdate 20200101000000Z -enddate 20210101000000Z)");
    const std::string plain = read(GetProgramFolder() / "budzip64w.exe");
    write(program, plain);
    CDigitalSign{.certificateFile = keys / "old.pem", .keyFile = keys / "signer.key"}.SaveSettings();
    EXPECT_TRUE(ends(start({kavoro, "-sign", program}), 1, "有効期限が切れています"));
    EXPECT_TRUE(read(program) == plain);
}

TEST_F(Signing, AServerThatNeverAnswersEndsTheSigning) {
    write(program, "MZ");
    // With exec the sleeping process is the very one that was started, so ending it leaves no
    // child of a shell behind.
    write(folder / "tool", "#!/bin/sh\nexec sleep 100\n");
    fs::permissions(folder / "tool", fs::perms::owner_all);
    WriteProfileString({"DigitalSign", "SignToolPath2"}, (folder / "tool").string());
    const CDigitalSign with{.certificateFile = keys / "open.pfx", .timestampUrl = "http://127.0.0.1:9"};
    // The tool would sleep for 100 seconds and the patience is 100 milliseconds, so only the time
    // limit can end this soon.
    const SignResult result =
        SignWithTool(program, {.with = with, .patience = std::chrono::milliseconds(100)}, nullptr);
    EXPECT_FALSE(result.isSigned);
    EXPECT_EQ(result.reason, std::errc::timed_out);
}

TEST_F(Signing, ATimeStampComesFromTheServer) {
    write(
        keys / "tsa.cnf",
        "[tsa]\ndefault_tsa=own\n[own]\nserial=serial\nsigner_digest=sha256\ndefault_policy=1.2.3.4\ndigests=sha256\n");
    // Port 0 lets the system choose a free one, which the server prints once it is listening. The
    // flush is needed because its output is a pipe. It answers a single request and then ends; its
    // timeout keeps pclose from waiting for ever when no request comes.
    write(keys / "server.py", R"(
import http.server, subprocess, sys, threading
class Clock(http.server.BaseHTTPRequestHandler):
    def do_POST(self):
        query = self.rfile.read(int(self.headers['Content-Length']))
        reply = subprocess.check_output('openssl ts -reply -config tsa.cnf -signer clock.pem -inkey clock.key '
                                        '-queryfile /dev/stdin'.split(), input=query)
        self.send_response(200)
        self.send_header('Content-Type', 'application/timestamp-reply')
        self.send_header('Content-Length', len(reply))
        self.end_headers()
        self.wfile.write(reply)
server = http.server.HTTPServer(('127.0.0.1', 0), Clock)
server.timeout = 100
print(server.server_port, flush=True)
server.handle_request()
)");
    write(program, read(GetProgramFolder() / "budzip64w.exe"));
    // Without this a proxy from the environment might be asked for the local server.
    setenv("no_proxy", "127.0.0.1", 1);
    // The e closes our end of the pipe in programs started later, and exec puts Python in the
    // place of the shell.
    FILE* const server = popen(("cd '" + keys.string() + "' && exec python3 server.py 2>/dev/null").c_str(), "re");
    int port = 0;
    // Waits until the server has printed its port, so the signing cannot ask too early.
    EXPECT_EQ(fscanf(server, "%d", &port), 1);
    const CDigitalSign with{.certificateFile = keys / "open.pfx",
                            .timestampUrl = "http://127.0.0.1:" + std::to_string(port)};
    const SignResult result = SignWithTool(program, {with}, nullptr);
    pclose(server);
    EXPECT_TRUE(result.isSigned) << result.output;
    // One authority is enough for both checks, as it issued the signer's certificate and the
    // clock's.
    const SignatureReport report = VerifySignature(program, keys / "ca.pem");
    // The time stamp has its own line in the report, so it is looked for there and not in the
    // verdict.
    EXPECT_NE(report.output.find("Timestamp Server Signature verification: ok"), std::string::npos) << report.output;
}

TEST_F(Signing, ASelfExtractorIsSignedOrSaidToBeUnsigned) {
    constexpr int password = 1081;
    CDigitalSign{.certificateFile = keys / "signer.pfx"}.SaveSettings();
    saveOptions({.block = {.crc = 1}, .signs = true});
    // Gives a step for the wizard that types this password and presses OK.
    const auto signs = [](const char* typed) {
        return [=](QWidget* wizard) {
            Steps::control<QLineEdit>(wizard, password)->setText(typed);
            Steps::press(wizard, Button::Ok);
        };
    };
    {
        // The steps follow the dialogs in order: a wrong password, the message about it, giving up
        // in the wizard, and the notice that the archive has no signature. The block ends this
        // list before the loop below sets up its own.
        const Steps steps({signs("wrong"), Steps::box("署名できませんでした", Button::Ok),
                           [](QWidget* wizard) { Steps::press(wizard, Button::Cancel); },
                           Steps::box("署名は付いていません", Button::Ok)});
        write(folder / "unsigned.exe", "an older one");
        CompressPlan plan{.sources = {in}, .folder = folder, .name = "unsigned.exe"};
        plan.choices.format = CompressFormat::ZipSfx;
        plan.existing = CompressPlan::Replace;
        ArcOperation operation;
        // Giving up the signature means that the operation does not count as done.
        EXPECT_FALSE(CreateArchives(nullptr, plan, operation).done);
        EXPECT_EQ(verdictOf(folder / "unsigned.exe"), Signature::Missing);
    }
    for (const auto format : {CompressFormat::ZipSfx, CompressFormat::LzhSfx, CompressFormat::CabSfx}) {
        const Steps steps({signs("合 言葉")});
        fs::remove(program);
        ASSERT_EQ(create(format, "", program), ArcDone);
        EXPECT_EQ(verdictOf(program), Signature::Valid);
        emptyOut();
        // The signed program must still run: under Wine it unpacks itself, and the result is
        // compared with the files that went in.
        EXPECT_TRUE(ends(wine({program, "-y"}), 0));
        EXPECT_EQ(treeOf(out), treeOf(in));
        EXPECT_TRUE(ends(start({kavoro, "-t", program}), 0));
        // A change would destroy the signature, so it is refused until the setting below allows
        // it.
        EXPECT_TRUE(ends(start({kavoro, "-a", program, keys / "ca.pem"}), 1, "デジタル署名された"));
    }
    WriteProfileInt({"Option", "NotEditDigSignedArc"}, 0);
    EXPECT_TRUE(ends(start({kavoro, "-a", program, keys / "ca.pem"}), 0));
    // The change went through, and the archive has no signature any more instead of a broken one.
    EXPECT_EQ(verdictOf(program), Signature::Missing);
}

TEST(SigningPage, ShowsAndStoresTheSettings) {
    WriteProfileString({"DigitalSign", "CertFile"}, "/keys/a.spc");
    WriteProfileString({"DigitalSign", "PvkFile"}, "card");
    WriteProfileString({"DigitalSign", "TimestampURL"}, "http://127.0.0.1/");
    const std::unique_ptr<SettingsPage> page(MakeCodeSignPage());
    EXPECT_EQ(Steps::control<QComboBox>(page.get(), SigningFields::Container)->currentText(), "card");
    // Nothing stored says that the key is in a container, so the name is shown but cannot be
    // edited.
    EXPECT_FALSE(Steps::control<QComboBox>(page.get(), SigningFields::Container)->isEnabled());
    // Filling in the fields must not count as a change by the user.
    EXPECT_FALSE(page->isChanged());

    Steps::control(page.get(), SigningFields::FromContainer)->setChecked(true);
    Steps::control<QLineEdit>(page.get(), SigningFields::Timestamp)->clear();
    EXPECT_TRUE(page->isChanged());
    // The result is false although the values are stored, as the lines below show.
    EXPECT_FALSE(page->save());
    const CDigitalSign stored = CDigitalSign::LoadSettings();
    EXPECT_FALSE(stored.usesKeyFile);
    // The text that was stored under PvkFile is now read as the name of a container, since the
    // choice between file and container has changed.
    EXPECT_EQ(stored.keyContainer, "card");
    EXPECT_EQ(stored.timestampUrl, "");
}

}  // namespace
