/*
 * Opens TCP connections, as caller or as listener, and moves bytes over them in a way that the
 * user can break off. The sockets do not block; a call that would have to wait polls in short
 * slices and asks Patience in between whether the user has cancelled or the time is up. Connecting
 * by name resolves the host first and then tries its addresses in turn. Sending measures patience
 * by progress, while receiving and accepting keep to one fixed deadline.
 */
#include "ftp/client/connection.h"

#include <arpa/inet.h>
#include <linux/sockios.h>
#include <netdb.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/ioctl.h>

#include <array>
#include <climits>
#include <cstring>
#include <future>
#include <thread>
#include <vector>

#include "common/text/texts.h"

namespace {

constexpr std::chrono::milliseconds glance{50};  // how often a wait looks for the user's cancel

// The default reads errno at the moment of the call, so nothing that may change errno should come
// between the failed system call and this.
SiteError failure(SiteError::Code code, int number = errno) {
    return {code, SystemErrorText({number, std::generic_category()})};
}

SiteError lost() {
    return {errno == ECONNRESET || errno == EPIPE ? SiteError::Reset : SiteError::Aborted};
}

const sockaddr* addressOf(const Endpoint& endpoint) {
    return reinterpret_cast<const sockaddr*>(&endpoint.address);
}

Descriptor newSocket(const Endpoint& endpoint) {
    return Descriptor(socket(endpoint.address.ss_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
}

// A failed look-up gives an empty list. Asking for stream sockets keeps an address from being
// listed again for other socket types.
std::vector<Endpoint> lookUp(const std::string& host, int flags) {
    const addrinfo wanted{.ai_flags = flags, .ai_socktype = SOCK_STREAM};
    addrinfo* first = nullptr;
    if (getaddrinfo(host.c_str(), nullptr, &wanted, &first) != 0) return {};
    std::vector<Endpoint> found;
    for (const addrinfo* one = first; one; one = one->ai_next) {
        Endpoint& endpoint = found.emplace_back();
        endpoint.length = one->ai_addrlen;
        std::memcpy(&endpoint.address, one->ai_addr, one->ai_addrlen);
    }
    freeaddrinfo(first);
    return found;
}

// The system's look-up cannot be interrupted, so it runs on a thread that may be left behind.
SiteError resolve(const std::string& host, const Patience& patience, std::vector<Endpoint>& found) {
    // A numeric address needs no name server, so it is tried first and spares the thread.
    found = lookUp(host, AI_NUMERICHOST);
    if (!found.empty()) return {};
    // The host is copied into the task because the thread may outlive this call after a cancel or
    // time-out. The future of a packaged task does not wait for it when destroyed, as that of
    // std::async would.
    std::packaged_task<std::vector<Endpoint>()> task([host] { return lookUp(host, 0); });
    std::future<std::vector<Endpoint>> answer = task.get_future();
    std::thread(std::move(task)).detach();
    const Patience::Deadline deadline = patience.deadline();
    while (answer.wait_for(glance) != std::future_status::ready) {
        if (SiteError error = patience.check(deadline)) return error;
    }
    found = answer.get();
    return found.empty() ? SiteError{SiteError::NameNotResolved, host} : SiteError{};
}

// Waits while the system still holds bytes that the peer has not confirmed. Each time their number
// falls the deadline starts afresh, so a slow line is no failure but a stalled one is: with 3000,
// 3000 and 1000 bytes left, the first and third round renew it. An event on a wanted socket also
// ends the wait without an error.
SiteError waitWhileSending(int socket, std::span<pollfd> wanted, const Patience& patience) {
    Patience::Deadline deadline = patience.deadline();
    for (int before = INT_MAX, left = 0; ioctl(socket, SIOCOUTQ, &left) == 0 && left > 0; before = left) {
        if (left < before) deadline = patience.deadline();
        if (SiteError error = patience.check(deadline)) return error;
        if (poll(wanted.data(), wanted.size(), static_cast<int>(glance.count())) > 0) break;
    }
    return {};
}

}  // namespace

SiteError Patience::check(Deadline deadline) const {
    // A cancel is looked at before the time, so it wins when both hold. Without a user only the
    // time counts.
    if (user && user->cancelled()) return {SiteError::Cancelled};
    return {std::chrono::steady_clock::now() >= deadline ? SiteError::Timeout : SiteError::None};
}

SiteError Patience::wait(int socket, short events, Deadline deadline) const {
    while (true) {
        if (SiteError error = check(deadline)) return error;
        pollfd wanted{socket, events, 0};
        const int ready = poll(&wanted, 1, static_cast<int>(glance.count()));
        // Ready may also mean an error or a hang-up; the caller's next call on the socket finds
        // out which. An interrupted poll just goes round again.
        if (ready > 0) return {};
        if (ready < 0 && errno != EINTR) return failure(SiteError::Aborted);
    }
}

Endpoint Endpoint::ofPeer(int socket) {
    Endpoint peer;
    getpeername(socket, reinterpret_cast<sockaddr*>(&peer.address), &peer.length);
    return peer;
}

Endpoint Endpoint::ofOwn(int socket) {
    Endpoint own;
    getsockname(socket, reinterpret_cast<sockaddr*>(&own.address), &own.length);
    return own;
}

std::string Endpoint::host() const {
    // Filled with zeros, so the result is empty if the address cannot be turned into text.
    char text[NI_MAXHOST] = {};
    getnameinfo(addressOf(*this), length, text, sizeof text, nullptr, 0, NI_NUMERICHOST);
    return text;
}

// Both address families keep the port at the same place.
static_assert(offsetof(sockaddr_in, sin_port) == offsetof(sockaddr_in6, sin6_port));

uint16_t Endpoint::port() const {
    uint16_t stored = 0;
    // Copied bytewise, since the storage is not declared as either address type. The port is kept
    // in network order: 21 is stored as the bytes 0 and 21.
    std::memcpy(&stored, reinterpret_cast<const char*>(&address) + offsetof(sockaddr_in, sin_port), sizeof stored);
    return ntohs(stored);
}

Endpoint Endpoint::withPort(uint16_t port) const {
    Endpoint other = *this;
    const uint16_t stored = htons(port);
    std::memcpy(reinterpret_cast<char*>(&other.address) + offsetof(sockaddr_in, sin_port), &stored, sizeof stored);
    return other;
}

SiteError Connect(const std::string& host, uint16_t port, const Patience& patience, Descriptor& socket) {
    std::vector<Endpoint> addresses;
    SiteError error = resolve(host, patience, addresses);
    // If resolving failed there are no addresses, and its error is returned as it stands.
    // Otherwise the error of the last address tried remains. With a limit of 30 seconds and three
    // addresses each gets 10.
    for (const Endpoint& address : addresses) {
        // The addresses share the time, so that a dead one leaves some for the next.
        const Patience share{patience.user, patience.limit / static_cast<int>(addresses.size())};
        error = Connect(address.withPort(port), share, socket);
        if (!error || error.code == SiteError::Cancelled) break;
    }
    return error;
}

SiteError Connect(const Endpoint& peer, const Patience& patience, Descriptor& socket) {
    socket = newSocket(peer);
    if (!socket) return failure(SiteError::CannotConnect);
    const int on = 1;
    // Sends small pieces at once instead of holding them back to be joined with later ones.
    setsockopt(socket.get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    // Routers forget connections that are silent for long, as an FTP session's is during a transfer.
    const int secondsOfSilence = 60;
    setsockopt(socket.get(), SOL_SOCKET, SO_KEEPALIVE, &on, sizeof on);
    setsockopt(socket.get(), IPPROTO_TCP, TCP_KEEPIDLE, &secondsOfSilence, sizeof secondsOfSilence);
    setsockopt(socket.get(), IPPROTO_TCP, TCP_KEEPINTVL, &secondsOfSilence, sizeof secondsOfSilence);
    if (connect(socket.get(), addressOf(peer), peer.length) == 0) return {};
    if (errno != EINPROGRESS) return failure(SiteError::CannotConnect);
    if (SiteError error = patience.wait(socket.get(), POLLOUT, patience.deadline())) return error;
    // A socket becomes writable when connecting has failed as well. The outcome is in SO_ERROR,
    // not in errno, so the number is handed on explicitly.
    int number = 0;
    socklen_t size = sizeof number;
    getsockopt(socket.get(), SOL_SOCKET, SO_ERROR, &number, &size);
    return number ? failure(SiteError::CannotConnect, number) : SiteError{};
}

SiteError Listen(const Endpoint& own, Descriptor& listener) {
    listener = newSocket(own);
    // The chain stops at the first step that fails, which leaves that step's errno for the
    // message. With port 0 in the address the system picks a free port, and Endpoint::ofOwn can
    // tell which.
    const bool listens =
        listener && bind(listener.get(), addressOf(own), own.length) == 0 && listen(listener.get(), 1) == 0;
    return listens ? SiteError{} : failure(SiteError::CannotConnect);
}

SiteError Accept(int listener, const Endpoint& peer, const Patience& patience, Descriptor& socket) {
    // One deadline for all rounds, so connections from other hosts cannot prolong the wait.
    const Patience::Deadline deadline = patience.deadline();
    do {
        if (SiteError error = patience.wait(listener, POLLIN, deadline)) return error;
        socket.reset(accept4(listener, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC));
    } while (!socket || Endpoint::ofPeer(socket.get()).host() != peer.host());
    return {};
}

SiteError SendAll(int socket, std::string_view bytes, const Patience& patience) {
    while (!bytes.empty()) {
        // The deadline is new each time, so this is here to notice a cancel between two pieces;
        // the time is watched while waiting.
        if (SiteError error = patience.check(patience.deadline())) return error;
        // The system may take just a part, which is then cut from the front. The flag turns the
        // signal for a closed connection, which would end the process by default, into EPIPE.
        const ssize_t count = send(socket, bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (count >= 0) {
            bytes.remove_prefix(static_cast<size_t>(count));
            continue;
        }
        if (errno != EAGAIN && errno != EINTR) return lost();
        std::array wanted = {pollfd{socket, POLLOUT, 0}};
        if (SiteError error = waitWhileSending(socket, wanted, patience)) return error;
    }
    return {};
}

SiteError WaitForDelivery(int socket, int other, const Patience& patience) {
    // Ends early when the other socket has something to read. That too returns no error, so the
    // caller cannot conclude that everything was delivered.
    std::array wanted = {pollfd{socket, 0, 0}, pollfd{other, POLLIN, 0}};  // without events only the end counts
    return waitWhileSending(socket, wanted, patience);
}

SiteError Receive(int socket, std::span<char> room, size_t& count, const Patience& patience,
                  Patience::Deadline deadline) {
    while (true) {
        if (SiteError error = patience.wait(socket, POLLIN, deadline)) return error;
        const ssize_t received = recv(socket, room.data(), room.size(), 0);
        if (received >= 0) {
            // A count of 0 without an error means that the peer has finished sending. On an error
            // count keeps its old value.
            count = static_cast<size_t>(received);
            return {};
        }
        // Ready but without data after all: it waits again, still under the caller's deadline.
        if (errno != EAGAIN && errno != EINTR) return lost();
    }
}
