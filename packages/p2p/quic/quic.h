#pragma once

#include "base/failure.h"
#include "net/runtime.h"
#include "net/udp.h"
#include "p2p/quic/tls.h"

// Encrypted connections over UDP between peers that know each other by their keys.
//
// All of them live on one thread: tasks that use endpoints, connections or streams run there, which
// `on_thread` does for a caller from elsewhere. Only what says so may be called from any thread.
namespace korvel_p2p::quic {

using korvel::Task;
namespace udp = korvel::udp;

korvel::Runtime& thread();

// Runs a task there for one from elsewhere, which waits for its end in any case.
template <class T>
class on_thread : public korvel::Wait {
 public:
    explicit on_thread(Task<T> task) : task_(std::move(task)) {}

    T await_resume() {
        running_.detach();
        check_stopped();
        if (failure_) std::rethrow_exception(failure_);
        if constexpr (!std::is_void_v<T>) return std::move(*result_);
    }
    void cancel() override { running_.stop(); }

 private:
    bool begin() override {
        running_ = thread().start(run());
        return true;
    }
    Task<void> run() {
        try {
            result_.emplace(co_await korvel::task_detail::plain_result(std::move(task_)));
        } catch (...) {
            failure_ = std::current_exception();
        }
        context_->worker.post([this] { resume(); });
    }

    Task<T> task_;
    korvel::Running running_;
    std::optional<korvel::task_detail::Plain<T>> result_;
    std::exception_ptr failure_;
};

// The connection or the stream is of no use any more; the message tells why.
class Lost : public korvel::Failure {
 public:
    using Failure::Failure;
};

struct Stream;
class ConnectionCore;
// Keeps a connection open. The last one to go, on whatever thread, closes it.
using Handle = std::shared_ptr<ConnectionCore>;

class SendStream {
 public:
    SendStream(Handle connection, std::shared_ptr<Stream> stream)
        : connection_(std::move(connection)), stream_(std::move(stream)) {}
    SendStream(SendStream&&) noexcept = default;
    SendStream& operator=(SendStream&&) = delete;
    // Ends the stream as `finish` does.
    ~SendStream();

    // Returns when the bytes are on their way or next in turn: a peer that doesn't read holds back
    // whoever writes.
    Task<void> write(std::string bytes);
    void finish();
    // Waits until the peer has everything. It may also have refused the rest: that is Lost, too.
    Task<void> delivered();

 private:
    Handle connection_;
    std::shared_ptr<Stream> stream_;
};

class ReceiveStream {
 public:
    ReceiveStream(Handle connection, std::shared_ptr<Stream> stream)
        : connection_(std::move(connection)), stream_(std::move(stream)) {}
    ReceiveStream(ReceiveStream&&) noexcept = default;
    ReceiveStream& operator=(ReceiveStream&&) = delete;
    // Tells the peer that nobody reads any more.
    ~ReceiveStream();

    // What has arrived; nothing at the end. The peer may send on only as far as was read.
    Task<std::optional<std::string>> read();
    void stop(std::uint64_t code);

 private:
    Handle connection_;
    std::shared_ptr<Stream> stream_;
};

struct BothWays {
    SendStream send;
    ReceiveStream receive;
};

struct Counters {
    std::optional<std::uint64_t> round_trip_ms;
    std::uint64_t sent_bytes = 0, received_bytes = 0, lost_packets = 0;
};

class Connection {
 public:
    explicit Connection(Handle handle) : handle_(std::move(handle)) {}

    // The key that the other side has proven to hold. Callable from any thread, as are the next
    // three.
    const PublicKey& peer() const;
    bool closed() const;
    Counters counters() const;
    void close(std::uint64_t code, std::string reason) const;

    // The next stream that the peer opens, in both directions or towards us only. They wait in
    // order. Throws Lost.
    Task<BothWays> accept_both_ways() const;
    Task<ReceiveStream> accept_one_way() const;

    // Waits while the peer allows no more streams. Throws Lost.
    Task<BothWays> open_both_ways() const;
    Task<SendStream> open_one_way() const;

 private:
    Handle handle_;
};

class EndpointCore;

// Takes connections, and makes them. It ends with the last copy of its handle.
class Endpoint {
 public:
    // On ports of the system's choice. Throws a Failure.
    static Task<std::unique_ptr<Endpoint>> bind(Credentials credentials, std::string protocol);
    Endpoint(const Endpoint&) = delete;
    ~Endpoint();

    // The next connection that somebody has made, or why one has failed on the way; nothing once
    // this endpoint is closed. Who is slow holds nobody up.
    struct Attempt {
        std::optional<Connection> connection;
        std::string failure;
    };
    Task<std::optional<Attempt>> next_attempt();

    // Where others reach it. Callable from any thread.
    std::vector<udp::Address> addresses() const;

    // To a peer that has to prove this key. Throws Lost.
    Task<Connection> connect(udp::Address address, PublicKey peer);

    // Ends the connections for whose peers there is a reason. Callable from any thread.
    void close_where(std::uint64_t code,
                     std::function<std::optional<std::string>(const PublicKey& peer)> reason);

    // Ends all connections with code 0 and waits until they are gone.
    Task<void> close();

 private:
    explicit Endpoint(std::shared_ptr<EndpointCore> core) : core_(std::move(core)) {}
    std::shared_ptr<EndpointCore> core_;
};

}  // namespace korvel_p2p::quic
