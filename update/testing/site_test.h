/*
 * Gives each test an update site on this computer. SetUp makes a certificate, starts the server
 * and tells the code under test through environment variables where it is and which key to use.
 * Tests then fill the site with publish(), which runs make_site.py by way of run().
 */
#pragma once

#include <sys/wait.h>

#include <csignal>
#include <thread>

#include "common/process/launch.h"
#include "common/process/process.h"
#include "common/testing/eventually.h"
#include "common/testing/folder_test.h"

// For tests with an update site of their own: a real HTTPS server and a proxy (serve.py), filled by make_site.py.
class SiteTest : public FolderTest {
protected:
    void SetUp() override {
        run({"openssl", "req", "-x509", "-newkey", "ed25519", "-nodes", "-keyout", "tls.key", "-out", "certificate.pem",
             "-subj", "/CN=test", "-addext", "subjectAltName=IP:127.0.0.1"});
        std::error_code reason;
        // With --pdeathsig the server also ends when the test process dies without reaching
        // TearDown.
        server = StartProcess(
            {.arguments = {"setpriv", "--pdeathsig", "TERM", "python3", source / "testing/serve.py"}, .folder = folder},
            reason);
        // The public key is 64 hexadecimal digits; substr drops whatever is printed after them.
        setenv("KAVORO_TEST_KEY", run({source / "make_site.py", "key", "key.pem"}).substr(0, 64).c_str(), 1);
        // The server starts in the background, and its ports are known only once this file exists.
        ASSERT_TRUE(eventually([&] { return std::filesystem::exists(folder / "ports"); }));
        std::string port;
        std::istringstream(read(folder / "ports")) >> port >> proxyPort;
        setenv("KAVORO_TEST_HOST", ("127.0.0.1:" + port).c_str(), 1);
        setenv("KAVORO_TEST_CERTIFICATES", (folder / "certificate.pem").c_str(), 1);
    }
    void TearDown() override {
        unsetenv("KAVORO_TEST_HOST");
        // The test for > 0 matters: kill() with 0 would signal the test's own process group.
        // waitpid collects the ended server so that no zombie stays.
        if (server > 0 && kill(server, SIGTERM) == 0) waitpid(server, nullptr, 0);
    }

    std::string run(const std::vector<std::string>& arguments) {
        std::error_code reason;
        const ConsoleResult result = RunConsoleTool(arguments, {.folder = folder}, reason);
        // Only notes the failure, so the caller goes on with whatever output there was.
        EXPECT_EQ(result.exitCode, 0) << arguments[0] << ": " << result.output;
        return result.output;
    }
    // `what` is "program", "module" or "library".
    void publish(const std::string& what, std::vector<std::string> arguments, const std::string& key = "key.pem") {
        // These come before the test's own arguments. "site" is relative to the test folder, where
        // run() starts the script.
        arguments.insert(arguments.begin(), {source / "make_site.py", what, "--level", "0", "site", key});
        run(arguments);
    }

    const std::filesystem::path source = KAVORO_UPDATE_SOURCE, web = folder / "site/archiver";
    std::string proxyPort;
    pid_t server = 0;
};
