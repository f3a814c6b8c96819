/*
 * Lets the running programs of one user talk over local sockets, which lie in the runtime folder
 * and are named after process numbers. A connection carries one request and one answer, each a
 * CBOR map with its length in front, and both ends check the user of the other before they
 * exchange anything. InstanceChannel answers requests, and OtherInstances finds the programs that
 * can be asked. Asking either blocks until a deadline or reports through a callback from the event
 * loop. Programs that let a password request run out of time are remembered behind a mutex and
 * skipped for a while.
 */
#include "common/instances/instances.h"

#include <fcntl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <QCborValue>
#include <QDeadlineTimer>
#include <QGuiApplication>
#include <QLocalServer>
#include <QLocalSocket>
#include <QPointer>
#include <QTimer>
#include <QtEndian>
#include <algorithm>
#include <cerrno>
#include <charconv>
#include <chrono>
#include <cstring>
#include <map>
#include <mutex>

#include "common/base/descriptor.h"
#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/look/text.h"

namespace fs = std::filesystem;

namespace {

// Counts the body alone, without the four bytes of its length. pack and unpack must share this
// limit, or one would send what the other refuses.
constexpr uint32_t longestMessage = 1 << 20;
constexpr qsizetype lengthSize = sizeof(uint32_t);

// The kernel tells the user of the other end, so nothing that the peer sends matters here. A
// failed query counts as another user.
bool isSameUser(const QLocalSocket& socket) {
    ucred peer{};
    socklen_t size = sizeof peer;
    const auto number = static_cast<int>(socket.socketDescriptor());
    return getsockopt(number, SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0 && peer.uid == getuid();
}

// Empty when the message is too long to be sent.
QByteArray pack(const QCborMap& message) {
    // A body of 300 bytes becomes 304: 00 00 01 2C and then the body. Even an empty map takes one
    // byte, so an empty result can only mean too long.
    const QByteArray body = message.toCborValue().toCbor();
    if (body.size() > longestMessage) return {};
    QByteArray packed(lengthSize, 0);
    qToBigEndian(static_cast<uint32_t>(body.size()), packed.data());
    return packed + body;
}

// Part asks the caller to wait for more bytes, while Invalid cannot be mended by waiting.
enum class Received { Part, Whole, Invalid };

// Looks at everything gathered so far, so callers append and call again while it says Part. The
// length is judged before the body is there, which refuses an oversized message at once. Bytes
// after the body are ignored, and the map is set only for Whole.
Received unpack(const QByteArray& bytes, QCborMap& message) {
    if (bytes.size() < lengthSize) return Received::Part;
    const auto length = qFromBigEndian<uint32_t>(bytes.data());
    if (length > longestMessage) return Received::Invalid;
    if (bytes.size() < lengthSize + length) return Received::Part;
    QCborParserError error;
    const QCborValue value = QCborValue::fromCbor(bytes.mid(lengthSize, length), &error);
    if (error.error != QCborError::NoError || !value.isMap()) return Received::Invalid;
    message = value.toMap();
    return Received::Whole;
}

// One caller: reads its request, answers it and lets go.
void serve(QLocalSocket* socket, const InstanceChannel::Handler& handler) {
    // Has to come first, because the aborts below rely on it to get the socket deleted.
    QObject::connect(socket, &QLocalSocket::disconnected, socket, &QObject::deleteLater);
    if (!isSameUser(*socket)) return socket->abort();
    auto* timer = new QTimer(socket);
    timer->setSingleShot(true);
    QObject::connect(timer, &QTimer::timeout, socket, &QLocalSocket::abort);
    timer->start(instanceTimeLimit);

    // The timer is also the state: it runs while the request is incomplete and is stopped once
    // that is whole or invalid. The limit therefore covers the arrival of the request, not the
    // work of the handler.
    const auto read = [socket, timer, handler, received = QByteArray()]() mutable {
        if (!timer->isActive()) return;  // has its request already
        // Bounds what a caller can make this program hold. An incomplete message is shorter than
        // the length field and the limit together, so the number to read stays above zero.
        received += socket->read(lengthSize + longestMessage + 1 - received.size());
        QCborMap request;
        const Received state = unpack(received, request);
        if (state == Received::Part) return;
        timer->stop();
        if (state == Received::Invalid) return socket->abort();
        const QPointer<QLocalSocket> caller = socket;  // may leave while the handler works
        const QByteArray answer = pack(handler(request));
        if (!caller) return;
        // An answer that is too long was packed to nothing, so the caller only sees the connection
        // close.
        socket->write(answer);
        socket->disconnectFromServer();  // after everything is written
    };
    QObject::connect(socket, &QLocalSocket::readyRead, socket, read, Qt::QueuedConnection);
    // Bytes that came before the connection above was made have had their signal already, and
    // without this a request that arrived whole would wait until the timer aborts it.
    if (socket->bytesAvailable()) emit socket->readyRead();
}

// Asks the socket itself, because a process number may belong to another program by now.
bool isDead(const fs::path& path) {
    const Descriptor socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    if (!socket || path.native().size() >= sizeof address.sun_path) return false;
    memcpy(address.sun_path, path.c_str(), path.native().size());
    // Only a refusal counts as dead. Other failures, such as a full queue of a busy program, leave
    // the socket alone, because callers delete what is dead.
    return connect(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 &&
           errno == ECONNREFUSED;
}

fs::path socketPath(int64_t process) {
    return UserFolder(UserPlace::Runtime) / std::to_string(process);
}

// The two halves of a blocking question, so that several can be under way.
std::unique_ptr<QLocalSocket> ask(const Instance& instance, const QCborMap& request, const QDeadlineTimer& end) {
    auto socket = std::make_unique<QLocalSocket>();
    socket->connectToServer(ToQString(instance.socket));
    const QByteArray message = pack(request);
    if (message.isEmpty() || !socket->waitForConnected(static_cast<int>(end.remainingTime())) || !isSameUser(*socket))
        return {};
    socket->write(message);
    // Sends without waiting for an event loop, so the other program can work while further ones
    // are being asked.
    socket->flush();
    return socket;
}

// Gives nothing when the time runs out, the message is invalid or the other end closes before it
// is whole.
std::optional<QCborMap> answerOf(QLocalSocket& socket, const QDeadlineTimer& end) {
    QByteArray received;
    for (;;) {
        received += socket.readAll();
        QCborMap answer;
        const Received state = unpack(received, answer);
        if (state == Received::Whole) return answer;
        if (state == Received::Invalid) return std::nullopt;
        // What has arrived counts also after the end, when another program has used up the time.
        if (!socket.waitForReadyRead(static_cast<int>(end.remainingTime())) && !socket.bytesAvailable())
            return std::nullopt;
    }
}

// The same for all programs.
int64_t now() {
    using namespace std::chrono;
    return duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
}

constexpr int timeAlone = 30'000;  // milliseconds for which a program that was silent is not asked about passwords
std::mutex silentLock;
std::map<std::string, QDeadlineTimer> silentPrograms;  // by their sockets, and how long they are not asked

bool isSilent(const std::string& socket) {
    const std::lock_guard guard(silentLock);
    const auto found = silentPrograms.find(socket);
    return found != silentPrograms.end() && !found->second.hasExpired();
}

void leaveAlone(const std::string& socket) {
    const std::lock_guard guard(silentLock);
    // A new entry starts out expired, and another silence begins the full 30 seconds again.
    // Expired entries stay in the map and no longer count.
    silentPrograms[socket].setRemainingTime(timeAlone);
}

}  // namespace

InstanceChannel::InstanceChannel() = default;
InstanceChannel::~InstanceChannel() = default;

bool InstanceChannel::listen(Handler handler) {
    m_server = std::make_unique<QLocalServer>();
    m_server->setSocketOptions(QLocalServer::UserAccessOption);
    QLocalServer* const channel = m_server.get();
    QObject::connect(channel, &QLocalServer::newConnection, channel, [channel, handler = std::move(handler)] {
        while (QLocalSocket* socket = channel->nextPendingConnection()) serve(socket, handler);
    });
    const fs::path path = socketPath(getpid());
    std::error_code ignored;
    // An ended process with the same number may have left its socket here. One that still accepts
    // connections is kept.
    if (IsThere(path) && isDead(path)) fs::remove(path, ignored);
    if (!channel->listen(ToQString(path))) return false;

    // The time of the socket tells the others which window was used last.
    if (auto* application = qobject_cast<QGuiApplication*>(QCoreApplication::instance())) {
        QObject::connect(application, &QGuiApplication::applicationStateChanged, channel,
                         [path](Qt::ApplicationState state) {
                             // Null stands for the current time, by which OtherInstances sorts.
                             if (state == Qt::ApplicationActive)
                                 utimensat(AT_FDCWD, path.c_str(), nullptr, AT_SYMLINK_NOFOLLOW);
                         });
    }
    return true;
}

std::vector<Instance> OtherInstances() {
    std::vector<std::pair<fs::file_time_type, Instance>> found;
    std::error_code ignored;
    for (const fs::directory_entry& entry : fs::directory_iterator(UserFolder(UserPlace::Runtime), ignored)) {
        const std::string name = entry.path().filename();
        int64_t process = 0;
        const auto [end, error] = std::from_chars(name.data(), name.data() + name.size(), process);
        // The whole name must be a number: "1234" passes, while "12a" and "install.lock" do not.
        if (error != std::errc() || end != name.data() + name.size() || process == getpid() ||
            !entry.is_socket(ignored))
            continue;
        if (isDead(entry.path())) {
            fs::remove(entry.path(), ignored);
            continue;
        }
        found.push_back({entry.last_write_time(ignored), {entry.path(), process}});
    }
    // The most recently used comes first. A time that cannot be read is the smallest possible and
    // goes last.
    std::ranges::sort(found, std::greater(), [](const auto& item) { return item.first; });
    std::vector<Instance> result;
    for (auto& item : found) result.push_back(std::move(item.second));
    return result;
}

std::optional<QCborMap> AskInstance(const Instance& instance, const QCborMap& request, int timeLimit) {
    // One deadline covers both connecting and waiting for the answer.
    const QDeadlineTimer end(timeLimit);
    const auto socket = ask(instance, request, end);
    return socket ? answerOf(*socket, end) : std::nullopt;
}

void AskInstance(const Instance& instance, const QCborMap& request, std::function<void(std::optional<QCborMap>)> answer,
                 int timeLimit) {
    // Owned by the application, so if that is destroyed first, the answer function is not called.
    auto* socket = new QLocalSocket(QCoreApplication::instance());
    // Gives the answer once, whatever happens first.
    const auto waiting = std::make_shared<std::function<void(std::optional<QCborMap>)>>(std::move(answer));
    // All copies of this lambda share one function through the pointer. It is taken out before it
    // is called, so a later error or timeout finds null, even if the answer runs an event loop
    // itself.
    const auto finish = [socket, waiting](std::optional<QCborMap> result) {
        const auto give = std::exchange(*waiting, nullptr);
        if (!give) return;
        socket->deleteLater();
        give(std::move(result));
    };
    QObject::connect(socket, &QLocalSocket::connected, socket, [socket, message = pack(request), finish] {
        if (message.isEmpty() || !isSameUser(*socket)) return finish(std::nullopt);
        socket->write(message);
    });
    QObject::connect(socket, &QLocalSocket::readyRead, socket, [socket, finish, received = QByteArray()]() mutable {
        received += socket->readAll();
        QCborMap result;
        const Received state = unpack(received, result);
        if (state != Received::Part) finish(state == Received::Whole ? std::optional(result) : std::nullopt);
    });
    // The other end closes right after its answer, which arrives here as an error too. Once the
    // answer has been given, finish ignores it.
    QObject::connect(
        socket, &QLocalSocket::errorOccurred, socket, [finish] { finish(std::nullopt); }, Qt::QueuedConnection);
    QTimer::singleShot(timeLimit, socket, [finish] { finish(std::nullopt); });
    QMetaObject::invokeMethod(
        socket, [socket, path = ToQString(instance.socket)] { socket->connectToServer(path); },
        Qt::QueuedConnection);  // the answer never comes before this function returns
}

std::optional<QCborMap> HandOver(const Instance& instance, const std::string& archive, const std::string& inside,
                                 HandOverMode mode, const std::string& copies) {
    // Indexed by the value of the mode, so the order must follow that of HandOverMode.
    const char* const modes[] = {"here", "tab", "plain"};
    // The strings travel as bytes, so those that are not valid UTF-8 arrive unchanged.
    return AskInstance(instance, {{"request", "open"},
                                  {"archive", QByteArray::fromStdString(archive)},
                                  {"inside", QByteArray::fromStdString(inside)},
                                  {"mode", modes[static_cast<int>(mode)]},
                                  {"copies", QByteArray::fromStdString(copies)},
                                  {"until", qint64(now() + instanceTimeLimit)},
                                  {"display", qgetenv("DISPLAY")},
                                  {"wayland", qgetenv("WAYLAND_DISPLAY")},
                                  {"token", qgetenv("XDG_ACTIVATION_TOKEN")}});
}

bool ComesFromOtherDisplay(const QCborMap& request) {
    const auto withoutScreen = [](const QByteArray& display) {  // ":0.0" and ":0" are one
        // Searches after the last colon, so that dots in a host name stay: "a.b:10.0" becomes
        // "a.b:10".
        const qsizetype screen = display.indexOf('.', std::max<qsizetype>(display.lastIndexOf(':'), 0));
        return screen < 0 ? display : display.left(screen);
    };
    const QByteArray wayland = request[QLatin1String("wayland")].toByteArray();
    if (!wayland.isEmpty() && wayland == qgetenv("WAYLAND_DISPLAY")) return false;
    const QByteArray theirs = withoutScreen(request[QLatin1String("display")].toByteArray());
    const QByteArray own = withoutScreen(qgetenv("DISPLAY"));
    // Differs only when both displays are known; a missing one on either side counts as the same.
    return !theirs.isEmpty() && !own.isEmpty() && theirs != own;
}

bool SenderHasGivenUp(const QCborMap& request) {
    // Without a number in "until" the limit is the largest possible, so the request does not
    // expire.
    return now() > request[QLatin1String("until")].toInteger(INT64_MAX);
}

std::vector<QCborMap> ExchangePasswordData(const QCborMap& payload, int timeLimit) {
    QCborMap request = payload;
    request[QString("request")] = "password";
    // Shared by all programs. Everyone is asked before the first answer is awaited, so the waits
    // overlap instead of adding up.
    const QDeadlineTimer end(timeLimit);
    std::vector<std::unique_ptr<QLocalSocket>> asked;
    for (const Instance& instance : OtherInstances()) {
        if (isSilent(instance.socket)) continue;
        if (auto socket = ask(instance, request, end)) asked.push_back(std::move(socket));
    }
    std::vector<QCborMap> answers;
    for (const auto& socket : asked) {
        // A program that closes early or answers badly is merely left out. Only one still without
        // an answer when the time is up is also skipped in later exchanges.
        if (auto answer = answerOf(*socket, end))
            answers.push_back(std::move(*answer));
        else if (end.hasExpired())
            leaveAlone(FromQString(socket->fullServerName()));
    }
    return answers;
}

bool InstallerRunning() {
    // Does not create the file, so a missing one means that no installer runs.
    const Descriptor file(open((UserFolder(UserPlace::Runtime) / "install.lock").c_str(), O_RDWR | O_CLOEXEC));
    struct flock lock {};
    // Only asks and takes no lock. A write lock conflicts with locks of both kinds, and the zeroed
    // range covers the whole file. The kernel changes the type to F_UNLCK when nothing is in the
    // way.
    lock.l_type = F_WRLCK;
    return file && fcntl(file.get(), F_OFD_GETLK, &lock) == 0 && lock.l_type != F_UNLCK;
}
