#pragma once

#include <QCborMap>
#include <QObject>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

class QLocalServer;

// The channel between the running programs of one user: each listens on a socket of its own in the user's runtime
// folder and answers only the same user. A message is a length (four bytes, big end first, at most 1 MB) and a CBOR
// map; paths travel as bytes.

struct Instance {
    std::string socket;  // full path
    int64_t process = 0;
};

// Answers requests on the window thread.
class InstanceChannel {
public:
    using Handler = std::function<QCborMap(const QCborMap&)>;
    InstanceChannel();
    ~InstanceChannel();
    bool listen(Handler handler);

private:
    std::unique_ptr<QLocalServer> m_server;
};

std::vector<Instance> OtherInstances();  // the main window used last first

constexpr int instanceTimeLimit = 5000;  // milliseconds
// Blocks for the answer; window code passes a callback instead of waiting.
std::optional<QCborMap> AskInstance(const Instance& instance, const QCborMap& request,
                                    int timeLimit = instanceTimeLimit);
void AskInstance(const Instance& instance, const QCborMap& request, std::function<void(std::optional<QCborMap>)> answer,
                 int timeLimit = instanceTimeLimit);

// How an archive is handed over: into the current window or tab, into a tab behind it, or into one that is shown.
enum class HandOverMode { Here, Tab, Plain };
// The request "open": "archive" and "inside" as bytes, "mode" as "here", "tab" or "plain", and "token", with which the
// desktop lets the other window come to the front. "copies" is the work folder with what other programs got from the
// archive, when the window goes on with these, too. "display" and "wayland" are where the caller's user sits.
std::optional<QCborMap> HandOver(const Instance& instance, const std::string& archive, const std::string& inside,
                                 HandOverMode mode, const std::string& copies = {});

// Whoever sent "open" would not see this program's window: one user may be at work on several displays, as on a remote
// desktop while his screen at home is locked.
bool ComesFromOtherDisplay(const QCborMap& request);
// Whether that sender no longer waits for the answer, and opens the archive elsewhere: this program was frozen.
bool SenderHasGivenUp(const QCborMap& request);

// Asks all others at once. One archive brings up several questions about passwords, and a frozen program would hold up
// each of them: so little time, and who has used it up is not asked again for a while. Tests have more: a busy machine
// is no frozen program.
inline int passwordTimeLimit = 1000;  // milliseconds
std::vector<QCborMap> ExchangePasswordData(const QCborMap& payload, int timeLimit = passwordTimeLimit);

// While the installer works it holds a write lock (fcntl) on install.lock in the runtime folder.
bool InstallerRunning();
