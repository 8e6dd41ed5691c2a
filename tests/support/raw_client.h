/*
 * Opens plain TCP connections to this machine, if wanted under another user's id. That id counts
 * when the socket is created, so the AsAnotherUser object must exist before the client does. Both
 * ways of reading take from one buffer, so bytes left by one read come first in the next. Failures
 * throw nothing: they show in the two flags or as a shorter text.
 */
#pragma once

#include <netinet/in.h>
#include <sys/fsuid.h>
#include <sys/socket.h>
#include <unistd.h>

#include <string>
#include <string_view>
#include <utility>

#include "support/patience.h"

namespace korvel {

// While this object lives, the sockets that this thread opens belong to another user. Needs root.
class AsAnotherUser {
 public:
    // Linux keeps this id for each thread, so the object must be destroyed on the thread that made
    // it.
    AsAnotherUser() { ::setfsuid(65534); }
    AsAnotherUser(const AsAnotherUser&) = delete;
    ~AsAnotherUser() { ::setfsuid(0); }
};

// A TCP client that sends and receives plain bytes.
class RawClient {
 public:
    explicit RawClient(std::uint16_t port) : socket_(::socket(AF_INET, SOCK_STREAM, 0)) {
        // After this time without data, recv() fails and reading ends with what has come, so a
        // silent server can't hang the test.
        const timeval limit{.tv_sec = patience.count()};
        ::setsockopt(socket_, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
        const sockaddr_in place{
            .sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
        connected =
            ::connect(socket_, reinterpret_cast<const sockaddr*>(&place), sizeof place) == 0;
    }
    RawClient(const RawClient&) = delete;
    ~RawClient() { close(); }

    RawClient& send(std::string_view text) {
        while (!text.empty()) {
            // The system may take only part of the text, so the loop sends the rest. Without
            // MSG_NOSIGNAL, a connection closed by the server would end the process with SIGPIPE.
            const auto sent = ::send(socket_, text.data(), text.size(), MSG_NOSIGNAL);
            if (sent <= 0) break;
            text.remove_prefix(sent);
        }
        return *this;
    }
    // Returns everything up to and including `end`, or what was received before the connection
    // ended.
    std::string read_until(std::string_view end) {
        // Searches the whole buffer each time, since `end` may arrive split over two receives.
        while (received_.find(end) == received_.npos && receive()) {
        }
        const auto found = received_.find(end);
        // With "ok\n\nrest" and the end "\n\n", `found` is 2 and `size` 4, so "rest" stays for the
        // next read.
        const auto size = found == received_.npos ? received_.size() : found + end.size();
        const auto text = received_.substr(0, size);
        received_.erase(0, size);
        return text;
    }
    std::string read_all() {
        while (receive()) {
        }
        return std::exchange(received_, {});
    }
    std::uint16_t own_port() const {
        sockaddr_in place{};
        socklen_t size = sizeof place;
        ::getsockname(socket_, reinterpret_cast<sockaddr*>(&place), &size);
        return ntohs(place.sin_port);
    }
    // The server sees the end of the input, but its answer can still be read.
    void end_sending() { ::shutdown(socket_, SHUT_WR); }
    void close() {
        // Storing -1 lets the destructor run after an explicit close without closing a descriptor
        // that was reused meanwhile.
        if (socket_ >= 0) ::close(std::exchange(socket_, -1));
    }

    bool connected = false;
    bool was_reset = false;

 private:
    bool receive() {
        std::array<char, 65536> space;
        const auto size = ::recv(socket_, space.data(), space.size(), 0);
        if (size < 0) was_reset = errno == ECONNRESET;
        if (size <= 0) return false;
        received_.append(space.data(), size);
        return true;
    }

    int socket_;
    std::string received_;
};

}  // namespace korvel
