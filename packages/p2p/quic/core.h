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

// Convert between our texts and the bytes of ngtcp2.
inline const std::uint8_t* bytes_of(std::string_view text) {
    return reinterpret_cast<const std::uint8_t*>(text.data());
}
inline std::string_view text_of(const std::uint8_t* data, std::size_t size) {
    return {reinterpret_cast<const char*>(data), size};
}

// The id of a connection. Each datagram contains the id of the connection that it belongs to. Each
// side of a connection may have several ids.
using Id = std::string;
inline Id id_of(const ngtcp2_cid& id) {
    return Id(text_of(id.data, id.datalen));
}
ngtcp2_cid new_id();

ngtcp2_tstamp now();

// The state of one stream. Used only on the thread that handles all connections.
struct Stream {
    explicit Stream(std::int64_t id) : id(id) {}

    const std::int64_t id;
    bool gone = false;      // ngtcp2 has closed the stream: all was exchanged or given up.
    bool replaced = false;  // The peer may already open another stream instead.

    // Received, but not yet read.
    std::string received;
    bool received_all = false;
    bool cut = false;  // The peer has cancelled the stream before its end.
    bool reads = true;
    Wakeup readable;

    // The data to send, from the first byte that the peer hasn't confirmed to the last one written.
    std::deque<std::string> pieces;
    std::uint64_t confirmed = 0, sent = 0, written = 0;
    bool finished = false, finish_sent = false;
    bool refused = false;  // The peer has stopped reading.
    Wakeup writable;
};

class EndpointCore;

// One connection. Used only on the thread that handles all connections, unless a comment says
// otherwise.
class ConnectionCore final : public std::enable_shared_from_this<ConnectionCore>, TlsPeer {
 public:
    struct Start {
        TlsSession::Side side;
        ngtcp2_path path;
        // The connection id that the peer has chosen for itself. A client doesn't know the server's
        // id yet and sets a random one.
        ngtcp2_cid peer_id;
        std::uint32_t version = NGTCP2_PROTO_VER_V1;
        // Set only for a server: the connection id in the client's very first packet, and the one
        // that we gave the client when we asked it to prove its address.
        ngtcp2_cid first_id{};
        std::optional<ngtcp2_cid> second_id;
        std::optional<PublicKey> expected;  // If set, no other key is accepted.
    };
    // Creates a connection and adds it to those of the endpoint. Throws a Failure.
    static std::shared_ptr<ConnectionCore> begin(std::shared_ptr<EndpointCore> endpoint,
                                                 const Start& start);
    ConnectionCore(std::shared_ptr<EndpointCore> endpoint, const Start& start);
    ~ConnectionCore();

    void receive(ngtcp2_path path, std::string_view datagram);
    // Sends waiting data, but only once the code that is running now has finished, because it may
    // write more data for the same packets.
    void flush_soon();

    void close(std::uint64_t code, const std::string& reason);
    // Why the connection has ended. Empty while it works.
    const std::optional<std::string>& lost() const { return lost_; }

    // Returns null while the peer allows no more streams.
    std::shared_ptr<Stream> open_stream(bool both_ways);
    // Allows the peer to send this many more bytes.
    void consumed(const Stream& stream, std::size_t count);
    void stop_reading(Stream& stream, std::uint64_t code);
    void finish(Stream& stream);

    korvel::Worker& worker() const;

    // These members can be read on any thread, `peer` only once the connection is established.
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
    // Ends the connection after an error of ngtcp2.
    void fail(int error);
    void send_close(const ngtcp2_ccerr& error);
    void mark_lost(std::string reason);
    void remove_from_endpoint();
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
    std::string close_packet_;  // The closing packet, sent again if the peer has missed it.
};

class EndpointCore : public std::enable_shared_from_this<EndpointCore> {
 public:
    EndpointCore(korvel::Worker& worker, Credentials credentials, std::string protocol);
    // Opens a UDP port for IPv4, and another one for IPv6 if the machine supports IPv6. Throws a
    // Failure if the port for IPv4 can't be opened.
    void open_ports();

    void send(const ngtcp2_path& path, std::string_view datagram);
    void end_all();
    // Returns all connections. The returned pointers keep them alive while the caller closes them.
    std::set<std::shared_ptr<ConnectionCore>> all() const;

    korvel::Worker& worker;
    const Credentials credentials;
    const std::string protocol;
    const std::string secret;  // Signs the tokens that clients must send back to us.

    std::unique_ptr<udp::Port> v4, v6;
    // The numbers of these ports, or 0 for a port that isn't open. They can be read on any thread.
    std::atomic<std::uint16_t> v4_number = 0, v6_number = 0;
    std::map<Id, std::shared_ptr<ConnectionCore>> connections;
    std::size_t handshakes = 0;  // Begun by other peers and not finished yet.
    // If this function refuses a peer, only the peer's handshake is read.
    Refusal refusal = [](const PublicKey&) { return std::nullopt; };
    std::deque<Endpoint::Attempt> attempts;
    Wakeup attempted;
    bool closing = false;
    Wakeup left;  // Notified when a connection has gone.

 private:
    void receive(const udp::Address& from, const udp::Address& to, std::string_view datagram);
    void accept(const ngtcp2_path& path, std::string_view datagram);
    void demand_token(const ngtcp2_path& path, const ngtcp2_pkt_hd& head);
    void send_supported_versions(const ngtcp2_path& path, const ngtcp2_version_cid& head);
};

Connection make_connection(std::shared_ptr<ConnectionCore> core);

}  // namespace korvel_p2p::quic
