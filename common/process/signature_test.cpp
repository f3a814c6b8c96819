/*
 * Checks the verdicts and the certificate date on canned output of the tool, so that most of it
 * needs no osslsigncode. The last test goes through CheckSignature and a real process, with a
 * shell script in the place of the tool.
 */
#include "common/process/signature.h"

#include "common/settings/profile.h"
#include "common/testing/folder_test.h"

namespace {

TEST(SignatureTest, VerdictsOfBothVersionsOfTheTool) {
    // These pieces are joined into whole outputs below. A signed file has the index, followed by a
    // digest that agrees or one that doesn't.
    const std::string index = "Signature Index: 0  (Primary Signature)\nCurrent message digest    : AC78 \n";
    const std::string same = index + "Calculated message digest : AC78 \n";
    const std::string changed = index + "Calculated message digest : 530D     MISMATCH!!!\n";
    const std::string staleChecksum = "Calculated PE checksum: 00005970    MISMATCH!!!\n";
    // Several cases hold phrases that contradict each other, so they pin the order of the checks.
    // "2.9 appended" says that there is no signature and yet must be Broken; the misleading
    // description must not turn Unproved into Missing.
    const struct {
        const char* name;
        int exitCode;
        std::string output;
        Signature verdict;
    } cases[] = {
        {"trusted", 0, same + "Signature verification: ok\nSucceeded\n", Signature::Valid},
        {"2.5 unsigned", 1, staleChecksum + "No signature found\nFailed\n", Signature::Missing},
        {"2.9 unsigned", 1, "No signature found\nWarning: invalid PE checksum\nFailed\n", Signature::Missing},
        {"2.5 changed", 1, staleChecksum + changed, Signature::Broken},
        {"2.9 changed", 1, "Warning: invalid PE checksum\n" + changed, Signature::Broken},
        {"2.5 appended", 1, "Corrupt PE file - current signature not at end of file: t.exe\n", Signature::Broken},
        {"2.9 appended", 1, "No signature found\nWarning: Ignoring PE signature not at the end of the file\n",
         Signature::Broken},
        {"unknown signer", 1, staleChecksum + same + "PKCS7_verify error\nFailed\n", Signature::Unproved},
        {"misleading description", 1, same + "\tText description: No signature found\n", Signature::Unproved},
        {"no program", 1, "Unrecognized file type: a.c\nFailed\n", Signature::Unknown},
        {"not started", -1, "", Signature::Unknown},
    };
    for (const auto& one : cases) EXPECT_EQ(SignatureVerdict(one.exitCode, one.output), one.verdict) << one.name;
}

TEST(SignatureTest, ReadsWhenTheCertificateEnds) {
    // The subject holds the label's words without a tab before them. A search for the bare words
    // would stop there and fail to read "x" as a date.
    const auto end = CertificateEnd("\t\tSubject: /CN=notAfter : x\n\t\t\tnotAfter : Jan  1 00:00:00 2021 GMT\n");
    ASSERT_TRUE(end);
    // 18,628 days of 86,400 seconds since 1970, whatever the time zone of the machine.
    EXPECT_EQ(std::chrono::system_clock::to_time_t(*end), 1'609'459'200);
    EXPECT_FALSE(CertificateEnd("No signature found\n"));
}

using SignToolTest = FolderTest;

TEST_F(SignToolTest, AnOldToolIsAskedAgainWithoutTheSwitchItLacks) {
    // Given the switch, the script complains about it; without it, it reports a wrong digest. Both
    // runs end with 1, as the retry needs a failure.
    write(folder / "tool",
          "#!/bin/sh\ncase \"$*\" in *-ignore-cdp*) echo 'Unknown option: -ignore-cdp';;\n"
          "*) echo 'Calculated message digest : 53 MISMATCH!!!';; esac\nexit 1\n");
    std::filesystem::permissions(folder / "tool", std::filesystem::perms::owner_all);
    WriteProfileString({"DigitalSign", "SignToolPath2"}, (folder / "tool").string());
    // The first run's text alone would give Unknown, so Broken proves that the second took place.
    EXPECT_EQ(CheckSignature("setup.exe"), Signature::Broken);
}

}  // namespace
