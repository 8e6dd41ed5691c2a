#pragma once

#include "base/failure.h"
#include "net/runtime.h"
#include "net/udp.h"
#include "p2p/quic/tls.h"

// Encrypted connections over UDP between devices that identify each other by their public keys.
//
// One thread handles all connections. Tasks that use endpoints, connections or streams must run on
// it; tasks on other threads start them with `on_thread`. Only functions whose comments say so can
// be called from any thread.
namespace korvel_p2p::quic {

using korvel::Task;
namespace udp = korvel::udp;

korvel::Runtime& thread();

// Lets a task on another thread run `task` on the thread that handles all connections, and returns
// the result of `task`: `co_await on_thread(f())`. Always waits until `task` has ended, even if the
// caller is stopped.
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

// Thrown when the connection or the stream can't be used any more. The message says why.
class Lost : public korvel::Failure {
 public:
    using Failure::Failure;
};

struct Stream;
class ConnectionCore;
// Keeps a connection open. When the last copy is destroyed, on any thread, the connection is
// closed.
using Handle = std::shared_ptr<ConnectionCore>;

class SendStream {
 public:
    SendStream(Handle connection, std::shared_ptr<Stream> stream)
        : connection_(std::move(connection)), stream_(std::move(stream)) {}
    SendStream(SendStream&&) noexcept = default;
    SendStream& operator=(SendStream&&) = delete;
    // Ends the stream as `finish` does.
    ~SendStream();

    // Queues the bytes for sending. Before that, waits while too much earlier data is unconfirmed.
    // Otherwise, data for a peer that doesn't read would fill our memory.
    Task<void> write(std::string bytes);
    void finish();
    // Waits until the peer has received everything. Throws Lost if the peer has refused the rest.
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
    // Tells the peer that nobody reads the stream any more.
    ~ReceiveStream();

    // Waits for data and returns it, or returns nothing at the end of the stream. The peer has to
    // stop sending while too much data is unread.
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

    // Returns the key that the other side has proven to hold. This and the next three functions are
    // callable from any thread.
    const PublicKey& peer() const;
    bool closed() const;
    Counters counters() const;
    void close(std::uint64_t code, std::string reason) const;

    // These return the next stream that the peer has opened, in both directions or towards us only,
    // and wait if there is none. They throw Lost.
    Task<BothWays> accept_both_ways() const;
    Task<ReceiveStream> accept_one_way() const;

    // These open a stream, and wait while the peer allows no more. They throw Lost.
    Task<BothWays> open_both_ways() const;
    Task<SendStream> open_one_way() const;

 private:
    Handle handle_;
};

class EndpointCore;

// Returns why a peer is refused, or nothing if it isn't.
using Refusal = std::function<std::optional<std::string>(const PublicKey& peer)>;

// Accepts connections from other peers and connects to them. The destructor closes all connections.
class Endpoint {
 public:
    // Opens UDP ports, whose numbers the system chooses. Throws a Failure if that isn't possible.
    static Task<std::unique_ptr<Endpoint>> bind(Credentials credentials, std::string protocol);
    Endpoint(const Endpoint&) = delete;
    ~Endpoint();

    // Another peer's attempt to connect: the connection, or why there is none. `next_attempt`
    // returns each attempt once it has succeeded or failed, so a slow peer doesn't delay the
    // others. It returns nothing once the endpoint is closed.
    struct Attempt {
        std::optional<Connection> connection;
        std::string failure;
    };
    Task<std::optional<Attempt>> next_attempt();

    // Returns the addresses at which others can reach this endpoint. Callable from any thread.
    std::vector<udp::Address> addresses() const;

    // Connects to a peer, which must prove that it holds this key. Throws Lost.
    Task<Connection> connect(udp::Address address, PublicKey peer);

    // Closes the connections of all peers that `refusal` refuses. If such a peer connects later,
    // nothing but its handshake is read, and `next_attempt` returns the connection, so that the
    // caller can close it with a reason. Callable from any thread.
    void refuse(std::uint64_t code, Refusal refusal);

    // Ends all connections with code 0 and waits until they are gone.
    Task<void> close();

 private:
    explicit Endpoint(std::shared_ptr<EndpointCore> core) : core_(std::move(core)) {}
    std::shared_ptr<EndpointCore> core_;
};

}  // namespace korvel_p2p::quic
