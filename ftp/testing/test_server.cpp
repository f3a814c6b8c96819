/*
 * Starts a server through a helper program, with one socket pair as the helper's stdin and stdout.
 * The helper answers with one line of login data, which fills login, folder and m_place; from then
 * on m_lifeline is held just so that closing it ends the server. put and names work on the served
 * folder directly, past the server, while path gives a name as the site sees it.
 */
#include "ftp/testing/test_server.h"

#include <spawn.h>
#include <sys/wait.h>

#include <fstream>
#include <sstream>
#include <stdexcept>

#include "ftp/client/remote_path.h"

namespace fs = std::filesystem;

TestServer::TestServer(const std::string& kind, const std::vector<std::string>& quirks) {
    int ends[2];
    // Close-on-exec keeps the near end out of the child, which would otherwise hold its own
    // lifeline open. The dup2 copies on stdin and stdout lose that flag and so survive.
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) throw std::runtime_error("no socket pair");
    m_lifeline.reset(ends[0]);
    Descriptor theirs(ends[1]);
    std::vector<std::string> words = {KAVORO_SERVE, kind, KAVORO_SERVERS};
    words.insert(words.end(), quirks.begin(), quirks.end());
    std::vector<char*> arguments;
    for (std::string& word : words) arguments.push_back(word.data());
    arguments.push_back(nullptr);
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    for (const int stream : {STDIN_FILENO, STDOUT_FILENO})
        posix_spawn_file_actions_adddup2(&actions, theirs.get(), stream);
    posix_spawn(&m_process, arguments[0], &actions, nullptr, arguments.data(), environ);
    posix_spawn_file_actions_destroy(&actions);
    // With our copy gone, a child that exits early ends the read loop below instead of leaving it
    // blocked.
    theirs.reset();

    std::string line, key;
    for (char letter = 0; read(m_lifeline.get(), &letter, 1) == 1 && letter != '\n';) line += letter;
    if (!(std::istringstream(line) >> login.port >> login.user >> folder >> m_place >> key))
        throw std::runtime_error(kind + " did not start; is it in " KAVORO_SERVERS "?");
    login.host = "127.0.0.1";
    login.sftp = kind == "sshd";
    (login.sftp ? login.keyFile : login.password) = login.sftp ? key : "secret";
}

TestServer::~TestServer() {
    // Must come before the wait, which would otherwise block on a server that still has its
    // lifeline.
    m_lifeline.reset();
    waitpid(m_process, nullptr, 0);
}

void TestServer::put(const std::string& name, const std::string& bytes) const {
    fs::create_directories((folder / name).parent_path());
    std::ofstream(folder / name, std::ios::binary) << bytes;
    struct stat served = {};
    stat(folder.c_str(), &served);
    // Climbs from the file up to folder, which is left out: "a/b.txt" changes the owner of a/b.txt
    // and of a. The climb stops at folder alone, so name must be relative to it. The group stays
    // as it is.
    for (fs::path path = folder / name; path != folder; path = path.parent_path()) {
        if (chown(path.c_str(), served.st_uid, static_cast<gid_t>(-1)) != 0) throw std::runtime_error("chown " + name);
    }
}

std::string TestServer::path(const std::string& name) const {
    return RemotePath(m_place + "/" + name);
}

std::vector<std::string> TestServer::names(const std::string& inner) const {
    std::vector<std::string> found;
    for (const fs::directory_entry& entry : fs::directory_iterator(folder / inner))
        found.push_back(entry.path().filename());
    std::sort(found.begin(), found.end());
    return found;
}

void TestServer::trustHostKey() const {
    if (!login.sftp) return;
    const fs::path own = fs::path(std::getenv("HOME")) / ".ssh";
    fs::create_directories(own);
    // Brackets and port are the form that known_hosts uses for ports other than 22.
    std::ofstream(own / "known_hosts", std::ios::app)
        << "[" << login.host << "]:" << login.port << " " << std::ifstream(folder.parent_path() / "host.pub").rdbuf();
}
