/*
 * Runs the program on a folder of a local WebDAV server that gvfs mounts, and compares what
 * arrives with the server's own files. SetUp starts the session bus, Apache and gvfsd before it
 * mounts. The tests write through the link "mounted" but look at the results in ../site/dav, past
 * the mount.
 */
#include "shell/testing/desktop_session.h"

namespace {

// A site of Apache, mounted as a file manager does it.
class WebDavFolder : public DesktopSession {
protected:
    void SetUp() override {
        DesktopSession::SetUp();
        startBus();
        // Binding to port 0 lets the system pick a free port, which is kept in ../port for the
        // mount below. END is unquoted, so the shell fills in $port, $PWD and the LoadModule lines
        // as it writes the file.
        shell(R"(mkdir -p ../site/dav
port=$(python3 -c 'import socket; s = socket.socket(); s.bind(("127.0.0.1", 0)); print(s.getsockname()[1])')
echo $port >../port
cat >../site.conf <<END
ServerRoot "$PWD/.."
ServerName localhost
Listen 127.0.0.1:$port
PidFile "$PWD/../site.pid"
ErrorLog "$PWD/../log"
DocumentRoot "$PWD/../site"
DavLockDB "$PWD/../locks"
$(for module in mpm_event authz_core dav dav_fs; do
    echo LoadModule ${module}_module /usr/lib/apache2/modules/mod_$module.so
done)
<Location /dav>
Dav On
</Location>
END)");
        start("/usr/sbin/apache2 -f \"$PWD/../site.conf\" -DFOREGROUND");
        start("env -u GVFS_DISABLE_FUSE /usr/libexec/gvfsd");
        ASSERT_TRUE(waitFor("gio mount dav://127.0.0.1:$(cat ../port)/dav; ls -d ../run/gvfs/dav*"));
        shell("ln -s ../run/gvfs/dav* mounted");
    }
    void TearDown() override {
        // With -z the mount is detached even while a stuck process uses it, before the base class
        // ends the rest.
        shell("fusermount3 -uz ../run/gvfs");
        DesktopSession::TearDown();
    }

    // In the background: what stands still there can only be ended together with the mount.
    bool runsToItsEnd(const std::string& script) {
        shell("rm -f ../ended");
        // The script stands in single quotes, so it must hold none itself. The semicolon makes the
        // mark appear whatever the script's exit code was; only a standstill fails here.
        start("bash -c '" + script + "; touch ../ended'");
        return waitFor("test -e ../ended", std::chrono::minutes(3));
    }
};

}  // namespace

// Some servers of file managers stand still for good after 32 files got another name by the usual call, or were deleted
// while they were open.
TEST_F(WebDavFolder, ManyFilesAndChangesOfAnArchiveFindTheirPlace) {
    // 40 files go beyond the 32, and the second archive has the same names with other contents, so
    // every numbered file must be replaced.
    shell(
        "mkdir in; for i in {1..40}; do echo first $i >in/$i; done; >in/空; zip -r first.zip in; "
        "sed -i s/first/second/ in/*; zip -r second.zip in");
    const std::string kavoro = "DISPLAY= .local/lib/kavoro/kavoro ";
    ASSERT_TRUE(runsToItsEnd(kavoro + "-x first.zip mounted/out"));
    EXPECT_EQ(shell("grep -L first ../site/dav/out/in/*").output, "../site/dav/out/in/空\n");
    ASSERT_TRUE(runsToItsEnd("env -u DBUS_SESSION_BUS_ADDRESS " + kavoro + "-x first.zip mounted/cron in/空"));
    // The folder cron goes away again, since the last listing expects a.zip and out alone.
    EXPECT_EQ(shell("ls ../site/dav/cron/in; rm -r ../site/dav/cron").output, "空\n") << "without a session";
    ASSERT_TRUE(runsToItsEnd(kavoro + "-x second.zip mounted/out /O:all"));
    EXPECT_EQ(shell("diff -r in ../site/dav/out/in").output, "");
    ASSERT_TRUE(runsToItsEnd("for i in {1..34}; do " + kavoro + "-a mounted/a.zip in/$i; done"));
    // The 34 runs change the archive one by one, again more than 32 times; ls -A would also show
    // hidden leftovers.
    EXPECT_EQ(shell("unzip -Z1 ../site/dav/a.zip | wc -l; ls -A ../site/dav").output, "34\na.zip\nout\n");
}

// Such a folder lets nobody change bytes within a file.
TEST_F(WebDavFolder, ASelfExtractorGetsItsChecksum) {
    shell(
        "mkdir -p in .local/share/kavoro; echo text >in/a.txt; "
        "printf '[BudSfxW]\\r\\nDefault=a\\r\\n[a]\\r\\nExplorer=1\\r\\nCheckCRC=1\\r\\n' | iconv -t UTF-16 "
        ">.local/share/kavoro/budsfxW.ini");
    ASSERT_TRUE(runsToItsEnd("DISPLAY= .local/lib/kavoro/kavoro -a /A:3 mounted/a.run in"));
    EXPECT_EQ(shell("cp ../site/dav/a.run whole.run; chmod +x whole.run; ./whole.run -y -o out >/dev/null; "
                    "cat out/in/a.txt")
                  .output,
              "text\n");
    // One more byte must make the extractor fail, which shows that the checksum is there and is
    // compared.
    shell("cp whole.run damaged.run; printf x >>damaged.run");
    EXPECT_NE(shell("./damaged.run -y -o other").exitCode, 0);
    EXPECT_EQ(shell("ls -A ../site/dav").output, "a.run\n");
}
