/*
 * Loads the SFTP library as a host would, finds its functions by name and runs them against a test
 * server. The getaddrinfo below stands in for the C library's, so that names from a home network
 * lead to this computer. The library has one session for the process and asks nobody, so a test
 * makes the host key known before it connects and disconnects when it is done.
 */
#include <dlfcn.h>
#include <netdb.h>

#include <algorithm>
#include <string_view>

#include "common/modules/modules.h"
#include "common/testing/folder_test.h"
#include "ftp/client/sftp_calls.h"
#include "ftp/testing/test_request.h"

using SftpLibrary = FolderTest;

// A home network knows its servers by other names than the internet, too.
constexpr std::string_view hostsAtHome[] = {"倉庫", "経理部のファイルサーバー", "my_nas"};

// It must be visible for the loaded libraries to find it before the C library's. RTLD_NEXT finds
// the one behind it, where a call by name would come back here.
extern "C" __attribute__((visibility("default"))) int getaddrinfo(const char* name, const char* service,
                                                                  const addrinfo* wanted, addrinfo** found) {
    static const auto ask = reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
    // getaddrinfo may be given a null name, from which no string_view can be made.
    const bool isAtHome = name && std::ranges::count(hostsAtHome, std::string_view(name)) > 0;
    return ask(isAtHome ? "127.0.0.1" : name, service, wanted, found);
}

TEST_F(SftpLibrary, ReachesServersWhoseNamesLibsshRefuses) {
    ModuleTrouble trouble = ModuleTrouble::None;
    const Module library = LoadArcLibrary("kavsftp.dll", "SftpGetVersion", 140, trouble).value();
    const auto connect = library.function<int(void*, const char*, const char*, const char*)>("SftpConnect");
    TestServer server("sshd");
    const TestRequest request(server);
    // The known hosts have these names in another spelling, such as my5fnas for my_nas.
    for (const char* inKnownHosts :
         {".e58089.e5baab", ".e7b58c.e79086.e983a8.e381ae.e38395.e382a1.e382a4.e383ab.e382b5.e383bc.e38390.e383bc",
          "my5fnas"}) {
        server.login.host = inKnownHosts;
        server.trustHostKey();
    }
    for (const std::string_view name : hostsAtHome) {
        const std::string host = std::string(name) + "@" + std::to_string(server.login.port);
        EXPECT_EQ(connect(nullptr, host.c_str(), request.user, request.password), 0) << name;
        library.function<void()>("SftpDisconnect")();
    }
}

TEST_F(SftpLibrary, ServesItsFlatFunctionsToAKnownHostOnly) {
    ModuleTrouble trouble = ModuleTrouble::None;
    const Module library = LoadArcLibrary("kavsftp.dll", "SftpGetVersion", 140, trouble).value();
    // The function's type is made from the arguments, so these must have exactly the types it
    // takes; hence the cast of nullptr. It suits only functions that return int.
    const auto call = [&]<typename... Arguments>(const char* name, Arguments... arguments) {
        return library.function<int(Arguments...)>(name)(arguments...);
    };
    const TestServer server("sshd");
    const TestRequest request(server);
    const std::string host = "127.0.0.1@" + std::to_string(server.login.port), local = folder / "local";
    const char *user = request.user, *password = request.password, *listing = nullptr;
    // This must come before trustHostKey, as it shows that an unknown key is refused.
    EXPECT_EQ(call("SftpConnect", static_cast<void*>(nullptr), host.c_str(), user, password), -1);
    server.trustHostKey();
    ASSERT_EQ(call("SftpConnect", static_cast<void*>(nullptr), host.c_str(), user, password), 0);

    server.put("docs/a", "text");
    SftpProgressBlock block{};
    EXPECT_EQ(call("SftpSetCurrentDirectory", server.path().c_str()), 1);
    // The move also empties docs, which can then be removed below.
    EXPECT_EQ(call("SftpMoveFile", "docs/a", "b"), 1);
    EXPECT_EQ(call("SftpChangePermission", "640", "b"), 1);
    EXPECT_EQ(call("SftpGetFile", &block, "b", local.c_str()), 0);
    EXPECT_EQ(read(local), "text");
    EXPECT_EQ(call("SftpRemoveDirectory", "docs"), 1);
    ASSERT_EQ(call("SftpGetFileList", "ls", &listing), 1);
    // Octal 640 is rw-, r-- and ---. The text is read before SftpClose gives up the list.
    EXPECT_EQ(ParseListing(listing, {}).at(0).permissions, "-rw-r-----");
    library.function<void()>("SftpClose")();
    EXPECT_EQ(call("SftpDeleteFile", "b"), 1);
    EXPECT_TRUE(server.names().empty());
    library.function<void()>("SftpDisconnect")();
    EXPECT_EQ(library.function<const char*()>("SftpGetHomeDir")(), nullptr);
}

// A running program may go on after a new installation has replaced both libraries, whose records differ then.
TEST_F(SftpLibrary, IsLoadedWithTheFirstSiteEvenAnFtpOne) {
    SiteLogin login{.host = "127.0.0.1", .port = 1};
    SiteUser nobody;
    EXPECT_TRUE(Site().begin(login, nobody));
    // RTLD_NOLOAD loads nothing and gives a handle only if the library is there already.
    EXPECT_TRUE(dlopen(FindArcLibrary("kavsftp.dll").value().c_str(), RTLD_NOW | RTLD_NOLOAD));
}
