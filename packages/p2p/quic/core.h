#pragma once
// For the .cpp files of this folder only.

#include <ngtcp2/ngtcp2.h>
#include <ngtcp2/ngtcp2_crypto.h>

#include "net/alarm.h"
#include "p2p/quic/quic.h"
#if NGTCP2_VERSION_NUM < 0x010000
#include "p2p/quic/debian12.h"
#endif

namespace korvel_p2p::quic {

using korvel::Wakeup;

inline constexpr std::size_t id_size = 18;

// The stack speaks of bytes.
inline const std::uint8_t* bytes_of(std::string_view text) {
    return reinterpret_cast<const std::uint8_t*>(text.data());
}
inline std::string_view text_of(const std::uint8_t* data, std::size_t size) {
    return {reinterpret_cast<const char*>(data), size};
}

// Whom a datagram is for is told by the connection's ids; each side may have several.
using Id = std::string;
inline Id id_of(const ngtcp2_cid& id) {
    return Id(text_of(id.data, id.datalen));
}
ngtcp2_cid new_id();

ngtcp2_tstamp now();

// What waits in a stream. Touched on the thread of all connections only.
struct Stream {
    explicit Stream(std::int64_t id) : id(id) {}

    const std::int64_t id;
    bool gone = false;      // The stack has closed it: everything was exchanged or given up.
    bool replaced = false;  // The peer may open another one in its place.

    // Received, but not yet read.
    std::string received;
    bool received_all = false;
    bool cut = false;  // The peer has given up in the middle.
    bool reads = true;
    Wakeup readable;

    // From the first byte that the peer has not confirmed to the last that was written.
    std::deque<std::string> pieces;
    std::uint64_t confirmed = 0, sent = 0, written = 0;
    bool finished = false, finish_sent = false;
    bool refused = false;  // The peer doesn't read on.
    Wakeup writable;
};

class EndpointCore;

// One connection, on its thread only but for what says otherwise.
class ConnectionCore final : public std::enable_shared_from_this<ConnectionCore>, TlsPeer {
 public:
    struct Start {
        TlsSession::Side side;
        ngtcp2_path path;
        // How the peer names itself. A client doesn't know it yet and invents one.
        ngtcp2_cid peer_id;
        std::uint32_t version = NGTCP2_PROTO_VER_V1;
        // How the client has called this server first, and after it was asked for a token.
        ngtcp2_cid first_id{};
        std::optional<ngtcp2_cid> second_id;
        std::optional<PublicKey> expected;  // Nobody else is accepted.
    };
    // Throws a Failure.
    static std::shared_ptr<ConnectionCore> begin(std::shared_ptr<EndpointCore> endpoint,
                                                 const Start& start);
    ConnectionCore(std::shared_ptr<EndpointCore> endpoint, const Start& start);
    ~ConnectionCore();

    void receive(ngtcp2_path path, std::string_view datagram);
    // Sends what may be sent, once all that runs now has had its say.
    void flush_soon();

    void close(std::uint64_t code, const std::string& reason);
    // Why nothing can be sent or received any more.
    const std::optional<std::string>& lost() const { return lost_; }

    // Nothing while the peer allows no more.
    std::shared_ptr<Stream> open_stream(bool both_ways);
    // The peer may send so much more.
    void consumed(const Stream& stream, std::size_t count);
    void stop_reading(Stream& stream, std::uint64_t code);
    void finish(Stream& stream);

    korvel::Worker& worker() const;

    // Callable from any thread. The key stands once the connection does.
    PublicKey peer;
    std::atomic<bool> closed = false;
    std::atomic<std::int64_t> round_trip_ms = -1;
    std::atomic<std::uint64_t> sent_bytes = 0, received_bytes = 0, lost_packets = 0;

    // Streams that the peer has opened and nobody has accepted yet.
    struct Arrivals {
        std::deque<std::shared_ptr<Stream>> streams;
        Wakeup changed;
    };
    Arrivals both_ways, one_way;
    Wakeup may_open;
    Wakeup established;
    bool ready = false;

 private:
    struct Callbacks;

    bool take_key(const PublicKey& key) override;
    void flush();
    std::shared_ptr<Stream> next_to_send();
    ngtcp2_ssize write_packet(Stream* stream, ngtcp2_path_storage& path, std::span<std::uint8_t>);
    void ring();
    // Ends the connection after an error of the stack.
    void fail(int error);
    void say_goodbye(const ngtcp2_ccerr& error);
    void lose(std::string reason);
    void leave();
    void allow_another_after(Stream& stream);

    const std::shared_ptr<EndpointCore> endpoint_;
    const TlsSession::Side side_;
    const std::optional<PublicKey> expected_;
    ngtcp2_crypto_conn_ref reference_;
    TlsSession tls_;
    ngtcp2_conn* connection_ = nullptr;
    std::set<Id> ids_;
    std::map<std::int64_t, std::shared_ptr<Stream>> streams_;
    std::int64_t last_served_ = -1;
    korvel::Alarm alarm_;
    bool flush_posted_ = false;
    std::optional<std::string> lost_;
    std::string goodbye_;  // Repeated to a peer that has missed it.
};

class EndpointCore : public std::enable_shared_from_this<EndpointCore> {
 public:
    EndpointCore(korvel::Worker& worker, Credentials credentials, std::string protocol);
    // Throws a Failure when there is neither.
    void open_ports();

    void send(const ngtcp2_path& path, std::string_view datagram);
    void end_all();
    // One that leaves the table meanwhile lives on with these.
    std::set<std::shared_ptr<ConnectionCore>> all() const;

    korvel::Worker& worker;
    const Credentials credentials;
    const std::string protocol;
    const std::string secret;  // Signs tokens that we recognise again.

    std::unique_ptr<udp::Port> v4, v6;
    // Their numbers, 0 for none. Callable from any thread.
    std::atomic<std::uint16_t> v4_number = 0, v6_number = 0;
    std::map<Id, std::shared_ptr<ConnectionCore>> connections;
    std::size_t handshakes = 0;  // That others have begun and not ended.
    std::deque<Endpoint::Attempt> attempts;
    Wakeup attempted;
    bool closing = false;
    Wakeup left;  // A connection is gone.

 private:
    void receive(const udp::Address& from, const udp::Address& to, std::string_view datagram);
    void accept(const ngtcp2_path& path, std::string_view datagram);
    void demand_token(const ngtcp2_path& path, const ngtcp2_pkt_hd& head);
    void name_versions(const ngtcp2_path& path, const ngtcp2_version_cid& head);
};

Connection for_user(std::shared_ptr<ConnectionCore> core);

}  // namespace korvel_p2p::quic
