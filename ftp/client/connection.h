#pragma once

#include <sys/socket.h>

#include <chrono>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "common/base/descriptor.h"
#include "ftp/client/site_error.h"
#include "ftp/client/site_user.h"

// TCP connections whose every wait ends at the time limit, and at once when the user cancels.

struct Patience {
    using Deadline = std::chrono::steady_clock::time_point;

    SiteUser* user = nullptr;
    std::chrono::milliseconds limit{0};

    Deadline deadline() const { return std::chrono::steady_clock::now() + limit; }
    SiteError check(Deadline deadline) const;
    SiteError wait(int socket, short events, Deadline deadline) const;  // events as poll() has them
};

struct Endpoint {
    sockaddr_storage address{};
    socklen_t length = sizeof address;

    static Endpoint ofPeer(int socket);
    static Endpoint ofOwn(int socket);
    bool isIpv6() const { return address.ss_family == AF_INET6; }
    std::string host() const;  // in digits
    uint16_t port() const;
    Endpoint withPort(uint16_t port) const;
};

// The sockets never block.
SiteError Connect(const std::string& host, uint16_t port, const Patience& patience, Descriptor& socket);
SiteError Connect(const Endpoint& peer, const Patience& patience, Descriptor& socket);
SiteError Listen(const Endpoint& own, Descriptor& listener);
// Others than `peer` who come are turned away.
SiteError Accept(int listener, const Endpoint& peer, const Patience& patience, Descriptor& socket);

SiteError SendAll(int socket, std::string_view bytes, const Patience& patience);
// Sent bytes lie in this computer's own buffer at first. This ends when all of them have arrived, or when the peer has
// closed the connection or said something on `other`. However slow the line is, the time limit begins anew whenever
// some of them arrive; the same holds while SendAll waits for room.
SiteError WaitForDelivery(int socket, int other, const Patience& patience);
// `count` is 0 at the end.
SiteError Receive(int socket, std::span<char> room, size_t& count, const Patience& patience,
                  Patience::Deadline deadline);
