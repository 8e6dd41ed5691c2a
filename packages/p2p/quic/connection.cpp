/*
 * Carries one QUIC connection on top of ngtcp2, from the handshake to the closing packet, together
 * with its streams. Datagrams enter through `receive`, and ngtcp2 answers through the callbacks,
 * which update `Stream` objects and wake waiting tasks. Tasks change the state of a stream and ask
 * for a flush; `flush` then sends what is due and sets the alarm for the next step. `close` and
 * `fail` end the connection through `mark_lost`, after which the woken tasks find `lost()` set.
 * `Connection::close` and the release of the last handle post their work to the endpoint's worker.
 */
#include "base/crypto.h"
#include "base/text.h"
#include "p2p/quic/core.h"

namespace korvel_p2p::quic {

using namespace korvel;

namespace {

// How many bytes a peer can send before we have read them, on a connection and on one stream.
constexpr std::uint64_t connection_window = 4 << 20, stream_window = 1 << 20;
// How many streams a peer can open at a time. There are only a few, because each may carry a file
// that we hold in memory.
constexpr std::uint64_t most_one_way_streams = 4, most_streams_both_ways = 4;
// Writers wait while more bytes than this are unconfirmed by the peer.
constexpr std::uint64_t most_unconfirmed = 256 << 10;

// Keep-alive packets go out after 10 quiet seconds, well within the limit of 30, so a quiet
// connection lasts as long as the peer answers.
constexpr auto idle_limit = 30 * NGTCP2_SECONDS, keep_alive = 10 * NGTCP2_SECONDS;

ngtcp2_settings make_settings() {
    ngtcp2_settings settings;
    ngtcp2_settings_default(&settings);
    settings.initial_ts = now();
    // Limit datagrams to a size that every network can carry, so that ngtcp2 doesn't try larger
    // ones. Don't set `no_pmtud` for that: with it, ngtcp2 ends this process if a client's address
    // changes and then changes back.
    settings.max_tx_udp_payload_size = NGTCP2_MAX_UDP_PAYLOAD_SIZE;
    // Look for lost packets in ngtcp2's log, because ngtcp2 reports them nowhere else.
    settings.qlog_write = [](void* user, std::uint32_t, const void* data, std::size_t size) {
        const auto line = text_of(static_cast<const std::uint8_t*>(data), size);
        if (text::contains(line, "packet_lost")) ++static_cast<ConnectionCore*>(user)->lost_packets;
    };
    return settings;
}

ngtcp2_transport_params parameters_for(const ConnectionCore::Start& start) {
    ngtcp2_transport_params parameters;
    ngtcp2_transport_params_default(&parameters);
    parameters.initial_max_data = connection_window;
    parameters.initial_max_stream_data_bidi_local = stream_window;
    parameters.initial_max_stream_data_bidi_remote = stream_window;
    parameters.initial_max_stream_data_uni = stream_window;
    parameters.initial_max_streams_bidi = most_streams_both_ways;
    parameters.initial_max_streams_uni = most_one_way_streams;
    parameters.max_idle_timeout = idle_limit;
    if (start.side == TlsSession::Side::server) {
        // QUIC makes the server repeat the ids from the start of the handshake, so that the client
        // can compare them with those it saw. The second one may be present only after a Retry
        // packet.
        parameters.original_dcid = start.first_id;
        parameters.original_dcid_present = true;
        parameters.retry_scid_present = start.second_id.has_value();
        if (start.second_id) parameters.retry_scid = *start.second_id;
    }
    return parameters;
}

}  // namespace

ngtcp2_tstamp now() {
    // ngtcp2 counts in nanoseconds, and the ticks of `steady_clock` are passed on as such. `flush`
    // turns ngtcp2's times back into `steady_clock` times, so both must come from the same clock.
    return std::chrono::steady_clock::now().time_since_epoch().count();
}

ngtcp2_cid new_id() {
    const auto bytes = crypto::random_bytes(id_size);
    ngtcp2_cid id;
    ngtcp2_cid_init(&id, bytes_of(bytes), bytes.size());
    return id;
}

// ---- Callbacks of ngtcp2

struct ConnectionCore::Callbacks {
    static ConnectionCore& self(void* user) { return *static_cast<ConnectionCore*>(user); }

    // The result is null if the stream has left `streams_`. Callbacks have to expect that, because
    // `allow_another_after` can remove a one-way stream that ngtcp2 hasn't closed.
    static std::shared_ptr<Stream> stream(void* user, std::int64_t id) {
        const auto found = self(user).streams_.find(id);
        return found == self(user).streams_.end() ? nullptr : found->second;
    }

    static int handshake_completed(ngtcp2_conn* connection, void* user) {
        auto& core = self(user);
        if (!core.tls_.speaks_protocol()) return NGTCP2_ERR_CALLBACK_FAILURE;
        ngtcp2_conn_set_keep_alive_timeout(connection, keep_alive);
        // From here on `mark_lost` no longer treats the handshake as failed. A server's handshake
        // is taken off `handshakes` either here or there, and both places also queue an attempt.
        core.ready = true;
        core.established.notify();
        if (core.side_ == TlsSession::Side::server) {
            --core.endpoint_->handshakes;
            core.endpoint_->attempts.push_back({make_connection(core.shared_from_this()), ""});
            core.endpoint_->attempted.notify();
        }
        return 0;
    }

    static int stream_open(ngtcp2_conn*, std::int64_t id, void* user) {
        auto& core = self(user);
        const auto stream = std::make_shared<Stream>(id);
        const bool both_ways = ngtcp2_is_bidi_stream(id);
        // We have nothing to send on a one-way stream of the peer. Marking our side as finished
        // keeps `next_to_send` away from it and lets `allow_another_after` replace it once the
        // reading is over.
        stream->finished = stream->finish_sent = !both_ways;
        core.streams_.emplace(id, stream);
        auto& arrivals = both_ways ? core.both_ways : core.one_way;
        arrivals.streams.push_back(stream);
        arrivals.changed.notify();
        return 0;
    }

    static int stream_data(ngtcp2_conn* connection, std::uint32_t flags, std::int64_t id,
                           std::uint64_t, const std::uint8_t* data, std::size_t size, void* user,
                           void*) {
        const auto found = stream(user, id);
        if (found && (flags & NGTCP2_STREAM_DATA_FLAG_FIN)) found->received_all = true;
        // Nobody will consume these bytes, so return their share of the connection's window at
        // once. Otherwise dropped data would use up the 4 MiB for good and stall the other
        // streams.
        if (!found || !found->reads) {
            ngtcp2_conn_extend_max_offset(connection, size);
            if (found) self(user).allow_another_after(*found);
            return 0;
        }
        // The windows grow only in `consumed`, when a task has taken the bytes, so `received`
        // holds at most the 1 MiB that the stream's window allows. An empty last piece must wake
        // the reader, too, because it brings the end.
        found->received += text_of(data, size);
        found->readable.notify();
        return 0;
    }

    static int stream_reset(ngtcp2_conn*, std::int64_t id, std::uint64_t, std::uint64_t, void* user,
                            void*) {
        // If everything has arrived already, a reset takes nothing away. Otherwise `read` hands
        // out what is buffered and then throws.
        if (const auto found = stream(user, id); found && !found->received_all) {
            found->cut = true;
            found->readable.notify();
            self(user).allow_another_after(*found);
        }
        return 0;
    }

    static int stop_sending(ngtcp2_conn*, std::int64_t id, std::uint64_t, void* user, void*) {
        if (const auto found = stream(user, id)) {
            found->refused = true;
            found->writable.notify();
        }
        return 0;
    }

    static int confirmed(ngtcp2_conn*, std::int64_t id, std::uint64_t offset, std::uint64_t size,
                         void* user, void*) {
        const auto found = stream(user, id);
        if (!found) return 0;
        // Delete only whole pieces, because ngtcp2 may point into a piece until all of it is
        // confirmed.
        while (!found->pieces.empty() &&
               found->confirmed + found->pieces.front().size() <= offset + size) {
            // With pieces of 100 and 50 bytes and 120 bytes confirmed, the first piece goes and
            // `confirmed` becomes 100. The second stays, because 150 is more than 120. So
            // `confirmed` is the offset at which the front piece begins, which `write_packet`
            // relies on.
            found->confirmed += found->pieces.front().size();
            found->pieces.pop_front();
        }
        found->writable.notify();
        return 0;
    }

    static int stream_close(ngtcp2_conn*, std::uint32_t, std::int64_t id, std::uint64_t, void* user,
                            void*) {
        const auto found = stream(user, id);
        if (!found) return 0;
        // Set this before `allow_another_after`, which takes it as proof that the stream has
        // ended. If a task still reads, that call does nothing yet, and `stop_reading` repeats it
        // later.
        found->gone = true;
        found->readable.notify();
        found->writable.notify();
        self(user).streams_.erase(id);
        self(user).allow_another_after(*found);
        return 0;
    }

    static int may_open(ngtcp2_conn*, std::uint64_t, void* user) {
        self(user).may_open.notify();
        return 0;
    }

    static void random(std::uint8_t* place, std::size_t size, const ngtcp2_rand_ctx*) {
        std::ranges::copy(crypto::random_bytes(size), place);
    }

    static int new_connection_id(ngtcp2_conn*, ngtcp2_cid* id, std::uint8_t* token, std::size_t,
                                 void* user) {
        auto& core = self(user);
        *id = new_id();
        const auto& secret = core.endpoint_->secret;
        if (ngtcp2_crypto_generate_stateless_reset_token(token, bytes_of(secret), secret.size(),
                                                         id)) {
            return NGTCP2_ERR_CALLBACK_FAILURE;
        }
        // The endpoint needs the id to find this connection for a packet, and `ids_` lets
        // `remove_from_endpoint` erase it again.
        core.ids_.insert(id_of(*id));
        core.endpoint_->connections.emplace(id_of(*id), core.shared_from_this());
        return 0;
    }

    static int remove_connection_id(ngtcp2_conn*, const ngtcp2_cid* id, void* user) {
        self(user).ids_.erase(id_of(*id));
        self(user).endpoint_->connections.erase(id_of(*id));
        return 0;
    }

    // The connection whose packets ngtcp2 is reading. ngtcp2 doesn't pass it to `decrypt`.
    inline static const ConnectionCore* reading = nullptr;

    // Treats all packets that a refused peer sends after the handshake as damaged, because some
    // valid ones make ngtcp2 end this process. Asks again for each packet, because the user may
    // authorize the phone at any moment.
    static int decrypt(std::uint8_t* place, const ngtcp2_crypto_aead* cipher,
                       const ngtcp2_crypto_aead_ctx* key, const std::uint8_t* data,
                       std::size_t size, const std::uint8_t* nonce, std::size_t nonce_size,
                       const std::uint8_t* header, std::size_t header_size) {
        const bool in_handshake = header[0] & 0x80;  // Only these packets have a long header.
        if (!in_handshake && reading->endpoint_->refusal(reading->peer)) return NGTCP2_ERR_DECRYPT;
        return ngtcp2_crypto_decrypt_cb(place, cipher, key, data, size, nonce, nonce_size, header,
                                        header_size);
    }

    // One table serves clients and servers. The entries from ngtcp2's crypto library handle TLS
    // and the protection of packets.
    static ngtcp2_callbacks all() {
        return {
            .client_initial = ngtcp2_crypto_client_initial_cb,
            .recv_client_initial = ngtcp2_crypto_recv_client_initial_cb,
            .recv_crypto_data = ngtcp2_crypto_recv_crypto_data_cb,
            .handshake_completed = handshake_completed,
            .encrypt = ngtcp2_crypto_encrypt_cb,
            .decrypt = decrypt,
            .hp_mask = ngtcp2_crypto_hp_mask_cb,
            .recv_stream_data = stream_data,
            .acked_stream_data_offset = confirmed,
            .stream_open = stream_open,
            .stream_close = stream_close,
            .recv_retry = ngtcp2_crypto_recv_retry_cb,
            .extend_max_local_streams_bidi = may_open,
            .extend_max_local_streams_uni = may_open,
            .rand = random,
            .get_new_connection_id = new_connection_id,
            .remove_connection_id = remove_connection_id,
            .update_key = ngtcp2_crypto_update_key_cb,
            .stream_reset = stream_reset,
            .delete_crypto_aead_ctx = ngtcp2_crypto_delete_crypto_aead_ctx_cb,
            .delete_crypto_cipher_ctx = ngtcp2_crypto_delete_crypto_cipher_ctx_cb,
            .get_path_challenge_data = ngtcp2_crypto_get_path_challenge_data_cb,
            .stream_stop_sending = stop_sending,
            .version_negotiation = ngtcp2_crypto_version_negotiation_cb,
        };
    }
};

// ---- Start and end

ConnectionCore::ConnectionCore(std::shared_ptr<EndpointCore> endpoint, const Start& start)
    : endpoint_(std::move(endpoint)),
      side_(start.side),
      expected_(start.expected),
      reference_{.get_conn =
                     [](ngtcp2_crypto_conn_ref* reference) {
                         // `user_data` was stored as a `TlsPeer*`, so it must become that type
                         // again first. The base part may lie at another address than the whole
                         // object.
                         auto* peer = static_cast<TlsPeer*>(reference->user_data);
                         return static_cast<ConnectionCore*>(peer)->connection_;
                     },
                 .user_data = static_cast<TlsPeer*>(this)},
      tls_(side_, endpoint_->credentials, endpoint_->protocol, &reference_),
      alarm_(endpoint_->worker, [this] { ring(); }) {
    const auto own_id = new_id();
    const auto callbacks = Callbacks::all();
    const auto settings = make_settings();
    const auto parameters = parameters_for(start);
    const bool server = side_ == TlsSession::Side::server;
    const auto error = server ? ngtcp2_conn_server_new(&connection_, &start.peer_id, &own_id,
                                                       &start.path, start.version, &callbacks,
                                                       &settings, &parameters, nullptr, this)
                              : ngtcp2_conn_client_new(&connection_, &start.peer_id, &own_id,
                                                       &start.path, start.version, &callbacks,
                                                       &settings, &parameters, nullptr, this);
    if (error != 0) throw Failure(ngtcp2_strerror(error));
    ngtcp2_conn_set_tls_native_handle(connection_, tls_.get());
    // Only collect the ids here. `begin` adds them to the endpoint, because no shared pointer to
    // this object exists while its constructor runs.
    ids_.insert(id_of(own_id));
    // Also accept the connection id from the client's first packet, because the client uses that id
    // until it has received ours.
    if (server) ids_.insert(id_of(start.second_id.value_or(start.first_id)));
}

Worker& ConnectionCore::worker() const {
    return endpoint_->worker;
}

ConnectionCore::~ConnectionCore() {
    // The members are destroyed after this, among them the TLS session that ngtcp2 points to, so
    // ngtcp2 goes first.
    ngtcp2_conn_del(connection_);
}

std::shared_ptr<ConnectionCore> ConnectionCore::begin(std::shared_ptr<EndpointCore> endpoint,
                                                      const Start& start) {
    auto core = std::make_shared<ConnectionCore>(endpoint, start);
    for (const auto& id : core->ids_) endpoint->connections.emplace(id, core);
    if (core->side_ == TlsSession::Side::server) ++endpoint->handshakes;
    return core;
}

// Stores the key before comparing, so `peer` names the key that was shown even if the result is
// false. Without an expected key, every key passes here, and `decrypt` asks the endpoint about the
// peer later.
bool ConnectionCore::take_key(const PublicKey& key) {
    peer = key;
    return !expected_ || *expected_ == key;
}

void ConnectionCore::close(std::uint64_t code, const std::string& reason) {
    if (lost_) return;
    // First send what was written before.
    flush();
    // `flush` can itself find the connection broken and call `fail`. It sends one burst at most,
    // so a caller that needs all its data to arrive has to wait for `delivered` before closing.
    if (lost_) return;
    ngtcp2_ccerr error;
    ngtcp2_ccerr_set_application_error(&error, code, bytes_of(reason), reason.size());
    send_close(error);
    mark_lost(reason.empty() ? "closed by this side" : "closed by this side: " + reason);
}

void ConnectionCore::fail(int error) {
    ngtcp2_ccerr close_error;
    switch (error) {
        case NGTCP2_ERR_DRAINING: {
            // Once the peer has closed, QUIC forbids sending anything more, so the connection
            // leaves at once, without waiting for the alarm.
            const auto& theirs = *ngtcp2_conn_get_ccerr(connection_);
            auto reason = fmt::format("closed by the peer: code {}", theirs.error_code);
            if (theirs.reasonlen > 0) {
                reason += ", " + text::to_valid_utf8(text_of(theirs.reason, theirs.reasonlen));
            }
            mark_lost(std::move(reason));
            return remove_from_endpoint();
        }
        case NGTCP2_ERR_IDLE_CLOSE:
        case NGTCP2_ERR_HANDSHAKE_TIMEOUT:
            mark_lost("timed out");
            return remove_from_endpoint();
        case NGTCP2_ERR_RETRY:
            // The client's first message needs several datagrams, and the first of them hasn't
            // arrived. Forget the connection, so that it can begin anew when the client repeats the
            // message.
        case NGTCP2_ERR_DROP_CONN:
            mark_lost("given up");
            return remove_from_endpoint();
        case NGTCP2_ERR_CRYPTO: {
            const auto alert = ngtcp2_conn_get_tls_alert(connection_);
            ngtcp2_ccerr_set_tls_alert(&close_error, alert, nullptr, 0);
            send_close(close_error);
            const auto* name =
                gnutls_alert_get_name(static_cast<gnutls_alert_description_t>(alert));
            return mark_lost(fmt::format("refused: {} (alert {})", name ? name : "unknown", alert));
        }
        default:
            ngtcp2_ccerr_set_liberr(&close_error, error, nullptr, 0);
            send_close(close_error);
            return mark_lost(ngtcp2_strerror(error));
    }
}

void ConnectionCore::send_close(const ngtcp2_ccerr& error) {
    std::array<std::uint8_t, NGTCP2_MAX_UDP_PAYLOAD_SIZE> packet;
    ngtcp2_path_storage path;
    ngtcp2_path_storage_zero(&path);
    ngtcp2_pkt_info info;
    const auto size = ngtcp2_conn_write_connection_close(
        connection_, &path.path, &info, packet.data(), packet.size(), &error, now());
    if (size <= 0) return remove_from_endpoint();
    close_packet_ = text_of(packet.data(), size);
    endpoint_->send(path.path, close_packet_);
    // Keep the closed connection until the alarm rings. If the peer has missed the closing packet
    // and sends more packets, it gets the closing packet again. Limit the time, because it also
    // depends on a value from the peer, and `Endpoint::close` waits for the alarm.
    const auto time = std::min(3 * ngtcp2_conn_get_pto(connection_), NGTCP2_SECONDS);
    alarm_.set(std::chrono::steady_clock::now() + std::chrono::nanoseconds(time));
}

void ConnectionCore::mark_lost(std::string reason) {
    // Set this before waking anyone, because the woken tasks check `lost()` again and would
    // otherwise go back to waiting.
    lost_ = std::move(reason);
    closed = true;
    if (side_ == TlsSession::Side::server && !ready) {
        --endpoint_->handshakes;
        endpoint_->attempts.push_back({std::nullopt, *lost_});
        endpoint_->attempted.notify();
    }
    for (auto* waiting : {&both_ways.changed, &one_way.changed, &may_open, &established}) {
        waiting->notify();
    }
    for (const auto& [id, stream] : streams_) {
        stream->readable.notify();
        stream->writable.notify();
    }
}

void ConnectionCore::remove_from_endpoint() {
    // Emptying `ids_` lets a second call find nothing to erase, as when an old alarm rings after
    // the peer has closed. The endpoint may hold the last reference, and `endpoint_` is still used
    // after the erasing, so the caller must keep this object alive, as `ring` does.
    const auto ids = std::exchange(ids_, {});
    for (const auto& id : ids) endpoint_->connections.erase(id);
    endpoint_->left.notify();
}

// ---- Packets

void ConnectionCore::receive(ngtcp2_path path, std::string_view datagram) {
    // A client gives ngtcp2 an empty address for itself, because the system chooses the real one.
    // Give ngtcp2 the empty address here, too, or it would believe that our address has changed.
    if (side_ == TlsSession::Side::client) path.local = ngtcp2_conn_get_path(connection_)->local;
    received_bytes += datagram.size();
    // After our close, each datagram gets the saved closing packet, without ngtcp2 reading it. The
    // packet stays empty if, for example, the peer closed first, and then nothing is answered.
    if (!close_packet_.empty()) return endpoint_->send(path, close_packet_);
    if (lost_) return;
    const ngtcp2_pkt_info info{};
    // `decrypt` runs within the next call and uses this pointer. One is enough, because a single
    // thread handles all connections.
    Callbacks::reading = this;
    const auto error =
        ngtcp2_conn_read_pkt(connection_, &path, &info, bytes_of(datagram), datagram.size(), now());
    if (error != 0) return fail(error);
    flush_soon();
}

void ConnectionCore::ring() {
    // Leaving the endpoint may drop the last other reference while this function still runs.
    const auto alive = shared_from_this();
    if (lost_) return remove_from_endpoint();
    // ngtcp2 finds out here which timer has run out, such as loss detection or the idle limit. The
    // flush then sends what follows from it.
    if (const auto error = ngtcp2_conn_handle_expiry(connection_, now())) return fail(error);
    flush();
}

void ConnectionCore::flush_soon() {
    // One posted flush covers all changes made before it runs. The mark is cleared before the
    // flush starts, so a change made during it can post another.
    if (std::exchange(flush_posted_, true)) return;
    endpoint_->worker.post([core = shared_from_this()] {
        core->flush_posted_ = false;
        core->flush();
    });
}

// Returns the next stream that has something to send, or null. The streams take turns.
std::shared_ptr<Stream> ConnectionCore::next_to_send() {
    const auto room = ngtcp2_conn_get_max_data_left(connection_);
    const auto has_something = [&](const Stream& stream) {
        if (stream.refused || stream.finish_sent) return false;
        // With all bytes sent, only the end mark can remain. It takes no room in the windows, so
        // they aren't asked.
        if (stream.sent == stream.written) return stream.finished;
        return room > 0 && ngtcp2_conn_get_max_stream_data_left(connection_, stream.id) > 0;
    };
    // With streams 0, 4 and 8 and stream 4 served last, the order is 8, 0, 4. So one stream with
    // much data can't starve the others.
    const auto after = streams_.upper_bound(last_served_);
    for (auto place = after; place != streams_.end(); ++place) {
        if (has_something(*place->second)) return place->second;
    }
    for (auto place = streams_.begin(); place != after; ++place) {
        if (has_something(*place->second)) return place->second;
    }
    return nullptr;
}

ngtcp2_ssize ConnectionCore::write_packet(Stream* stream, ngtcp2_path_storage& path,
                                          std::span<std::uint8_t> packet) {
    std::array<ngtcp2_vec, 8> pieces;
    std::size_t count = 0;
    std::uint64_t end = stream ? stream->confirmed : 0;
    if (stream) {
        for (const auto& piece : stream->pieces) {
            // Offsets count from the start of the stream, and `end` walks along the pieces from
            // `confirmed`. Take pieces of 100 and 50 bytes, `confirmed` 0 and `sent` 120. The
            // first piece ends at 100 and is skipped. The second ends at 150, so `start` is 120
            // and its last 30 bytes, from index 20, are offered.
            const auto start = std::max(stream->sent, end);
            end += piece.size();
            if (end <= stream->sent) continue;
            auto* data = reinterpret_cast<std::uint8_t*>(const_cast<char*>(piece.data()));
            pieces[count++] = {data + (piece.size() - (end - start)), end - start};
            if (count == pieces.size()) break;
        }
    }

    std::uint32_t flags = NGTCP2_WRITE_STREAM_FLAG_NONE;
    // With this flag ngtcp2 may leave the packet open and return `NGTCP2_ERR_WRITE_MORE`, so that
    // data of the next stream fits into the same packet.
    if (stream) flags |= NGTCP2_WRITE_STREAM_FLAG_MORE;
    // If the loop above stopped because `pieces` was full, `end` can be below `written`, and the
    // end mark has to wait.
    const bool finishes = stream && stream->finished && end == stream->written;
    if (finishes) flags |= NGTCP2_WRITE_STREAM_FLAG_FIN;
    ngtcp2_ssize taken = -1;
    ngtcp2_pkt_info info;
    const auto size = ngtcp2_conn_writev_stream(
        connection_, &path.path, &info, packet.data(), packet.size(), &taken, flags,
        stream ? stream->id : -1, pieces.data(), count, now());
    // ngtcp2 may take fewer bytes than offered, and `taken` stays at -1 if nothing of the stream
    // went into the packet. A lone end mark gives 0. The end counts as sent only if all bytes
    // before it were taken, too.
    if (stream && taken >= 0) {
        stream->sent += taken;
        stream->finish_sent = finishes && stream->sent == stream->written;
        last_served_ = stream->id;
    }
    return size;
}

void ConnectionCore::flush() {
    // A flush that was posted before the close may run after it. It mustn't send anything or
    // replace the alarm that `send_close` has set.
    if (lost_) return;
    std::array<std::uint8_t, NGTCP2_MAX_UDP_PAYLOAD_SIZE> packet;
    ngtcp2_path_storage path;
    ngtcp2_path_storage_zero(&path);
    // Send only as much at once as ngtcp2 recommends. The rest follows when the alarm below rings.
    auto burst = std::max<std::size_t>(ngtcp2_conn_get_send_quantum(connection_), packet.size());
    // Each packet counts in full, even a short one. If ngtcp2 recommends 12,000 bytes, that makes
    // ten packets of 1200.
    while (burst >= packet.size()) {
        const auto stream = next_to_send();
        const auto size = write_packet(stream.get(), path, packet);
        // The packet isn't complete yet. Go on with the same buffer until it is full or no stream
        // has more to add.
        if (size == NGTCP2_ERR_WRITE_MORE) continue;
        if (size == NGTCP2_ERR_STREAM_SHUT_WR || size == NGTCP2_ERR_STREAM_NOT_FOUND) {
            // Without this mark `next_to_send` would offer the stream again, and the loop wouldn't
            // end.
            stream->refused = true;
            stream->writable.notify();
            continue;
        }
        if (size < 0 && size != NGTCP2_ERR_STREAM_DATA_BLOCKED) {
            return fail(static_cast<int>(size));
        }
        if (size <= 0) break;
        endpoint_->send(path.path, text_of(packet.data(), size));
        sent_bytes += size;
        burst -= packet.size();
    }
    // ngtcp2 paces its packets by this time. Tell it before asking for the expiry below, which
    // then includes the moment for the next burst.
    ngtcp2_conn_update_pkt_tx_time(connection_, now());

    ngtcp2_conn_info state;
    ngtcp2_conn_get_conn_info(connection_, &state);
    round_trip_ms = state.smoothed_rtt / NGTCP2_MILLISECONDS;
    alarm_.set(std::chrono::steady_clock::time_point(
        std::chrono::nanoseconds(ngtcp2_conn_get_expiry(connection_))));
}

// ---- Streams

std::shared_ptr<Stream> ConnectionCore::open_stream(bool both_ways) {
    std::int64_t id = -1;
    const auto open = both_ways ? ngtcp2_conn_open_bidi_stream : ngtcp2_conn_open_uni_stream;
    const auto error = open(connection_, &id, nullptr);
    // The peer allows no more streams yet. This is no failure: `open` waits for `may_open` and
    // tries again.
    if (error == NGTCP2_ERR_STREAM_ID_BLOCKED) return nullptr;
    if (error != 0) throw Lost(ngtcp2_strerror(error));
    auto stream = std::make_shared<Stream>(id);
    stream->reads = both_ways;
    streams_.emplace(id, stream);
    return stream;
}

void ConnectionCore::consumed(const Stream& stream, std::size_t count) {
    if (lost_) return;
    // Each byte counted against both windows, so both must grow by what was read. The flush
    // carries the new limits to the peer.
    ngtcp2_conn_extend_max_stream_offset(connection_, stream.id, count);
    ngtcp2_conn_extend_max_offset(connection_, count);
    flush_soon();
}

void ConnectionCore::stop_reading(Stream& stream, std::uint64_t code) {
    if (!std::exchange(stream.reads, false) || lost_) return;
    // Buffered bytes that nobody will read still occupy the connection's window, so give their
    // share back. `stream_data` does the same for bytes that come later.
    ngtcp2_conn_extend_max_offset(connection_, std::exchange(stream.received, {}).size());
    if (!stream.gone) ngtcp2_conn_shutdown_stream_read(connection_, 0, stream.id, code);
    allow_another_after(stream);
    flush_soon();
}

void ConnectionCore::finish(Stream& stream) {
    // This only sets a mark. `write_packet` sends the end once all written bytes have gone out.
    if (std::exchange(stream.finished, true) || lost_) return;
    allow_another_after(stream);
    flush_soon();
}

// Allows the peer to open another stream once `stream` has ended and nobody reads it any more. This
// limits how much received data we hold in memory.
void ConnectionCore::allow_another_after(Stream& stream) {
    if (stream.reads || !stream.finished || stream.replaced) return;
    // For streams that we open, the peer sets the limit.
    if (ngtcp2_conn_is_local_stream(connection_, stream.id)) return;
    const bool both_ways = ngtcp2_is_bidi_stream(stream.id);
    // ngtcp2 doesn't report the end of a stream on which only the peer sends. So check whether all
    // data has arrived or the peer has cancelled the stream.
    const bool over = stream.gone || (!both_ways && (stream.received_all || stream.cut));
    if (!over) return;
    // Several calls can get this far for one stream. Without the mark, each would raise the peer's
    // limit by one.
    stream.replaced = true;
    const auto allow =
        both_ways ? ngtcp2_conn_extend_max_streams_bidi : ngtcp2_conn_extend_max_streams_uni;
    allow(connection_, 1);
    // A closed stream has already left `streams_` in `stream_close`. The callers hold a shared
    // pointer, so `stream` outlives the erasing.
    const auto known = streams_.find(stream.id);
    if (known != streams_.end()) streams_.erase(known);
}

// ---- The public interface

Connection make_connection(std::shared_ptr<ConnectionCore> core) {
    auto* const connection = core.get();
    return Connection(Handle(connection, [core = std::move(core)](ConnectionCore*) mutable {
        // This runs when the last copy of the handle goes, on whatever thread that is, so the
        // closing is posted to the worker. Get the worker first, because the next line moves
        // `core`. If the connection is already lost, `close` does nothing.
        auto& worker = core->worker();
        worker.post([core = std::move(core)] { core->close(0, ""); });
    }));
}

const PublicKey& Connection::peer() const {
    return handle_->peer;
}

bool Connection::closed() const {
    return handle_->closed;
}

Counters Connection::counters() const {
    // Read this once, because the worker may change it between the test and the use.
    const auto round_trip = handle_->round_trip_ms.load();
    return {
        .round_trip_ms = round_trip < 0 ? std::nullopt : std::optional<std::uint64_t>(round_trip),
        .sent_bytes = handle_->sent_bytes,
        .received_bytes = handle_->received_bytes,
        .lost_packets = handle_->lost_packets};
}

void Connection::close(std::uint64_t code, std::string reason) const {
    // The posted task holds the handle, so the deleter's own `close` can't run first and put its
    // code in place of this one. `closed` may still be false when this function returns.
    handle_->worker().post(
        [handle = handle_, code, reason = std::move(reason)] { handle->close(code, reason); });
}

namespace {

Task<std::shared_ptr<Stream>> next_of(ConnectionCore& core, ConnectionCore::Arrivals& arrivals) {
    // Streams that arrived before the connection was lost are still handed out, because the loss
    // is checked only when the queue is empty.
    while (arrivals.streams.empty()) {
        if (core.lost()) throw Lost(*core.lost());
        co_await arrivals.changed.wait();
    }
    auto stream = std::move(arrivals.streams.front());
    arrivals.streams.pop_front();
    co_return stream;
}

Task<std::shared_ptr<Stream>> open(ConnectionCore& core, bool both_ways) {
    while (true) {
        // If this task has got a stream, the next waiting task may get one, too. If the connection
        // is lost, the next task has to give up, too. So wake it in both cases.
        const auto stream = core.lost() ? nullptr : core.open_stream(both_ways);
        if (stream || core.lost()) core.may_open.notify();
        if (core.lost()) throw Lost(*core.lost());
        if (stream) co_return stream;
        co_await core.may_open.wait();
    }
}

}  // namespace

Task<BothWays> Connection::accept_both_ways() const {
    // This copy keeps the connection open even if the `Connection` object goes while the task
    // waits.
    const auto handle = handle_;
    const auto stream = co_await next_of(*handle, handle->both_ways);
    co_return BothWays{SendStream(handle, stream), ReceiveStream(handle, stream)};
}

Task<ReceiveStream> Connection::accept_one_way() const {
    const auto handle = handle_;
    co_return ReceiveStream(handle, co_await next_of(*handle, handle->one_way));
}

Task<BothWays> Connection::open_both_ways() const {
    const auto handle = handle_;
    const auto stream = co_await open(*handle, true);
    co_return BothWays{SendStream(handle, stream), ReceiveStream(handle, stream)};
}

Task<SendStream> Connection::open_one_way() const {
    const auto handle = handle_;
    co_return SendStream(handle, co_await open(*handle, false));
}

SendStream::~SendStream() {
    // A moved-from object has no connection. In all other cases the stream ends normally, so the
    // peer can't tell from the end alone that a writer gave up halfway.
    if (connection_) finish();
}

Task<void> SendStream::write(std::string bytes) {
    auto& stream = *stream_;
    while (true) {
        if (connection_->lost()) throw Lost(*connection_->lost());
        if (stream.refused || stream.gone) throw Lost("the peer reads no more");
        // The limit is checked before the new bytes are added, so a single write may exceed it.
        // With 200 KiB unconfirmed, a write of 1 MiB goes through at once. The next one waits
        // until that whole piece is confirmed, because `confirmed` moves by whole pieces.
        if (stream.written - stream.confirmed <= most_unconfirmed) break;
        co_await stream.writable.wait();
    }
    if (bytes.empty()) co_return;
    stream.written += bytes.size();
    stream.pieces.push_back(std::move(bytes));
    connection_->flush_soon();
}

void SendStream::finish() {
    connection_->finish(*stream_);
}

Task<void> SendStream::delivered() {
    auto& stream = *stream_;
    // Call `finish` first, or the stream can't close normally. On a stream both ways, the peer's
    // side has to end, too. `gone` is tested before `lost()`, so a connection that ends after the
    // stream has closed doesn't count as a failure.
    while (!stream.gone) {
        if (connection_->lost()) throw Lost(*connection_->lost());
        if (stream.refused) break;
        co_await stream.writable.wait();
    }
    // A stream can also close because it was cut, and then some bytes remain unconfirmed.
    if (stream.refused || stream.confirmed < stream.written) throw Lost("the peer reads no more");
}

ReceiveStream::~ReceiveStream() {
    // This matters even after the whole stream was read: it clears `reads`, and until then the
    // peer isn't allowed another stream.
    if (connection_) stop(0);
}

Task<std::optional<std::string>> ReceiveStream::read() {
    auto& stream = *stream_;
    // The order of these tests counts. Buffered bytes come out first, then a complete end, and
    // only then a cut or a lost connection. So a stream that arrived whole can be read to its end
    // even if the connection breaks afterwards.
    while (stream.received.empty()) {
        if (stream.received_all) co_return std::nullopt;
        if (stream.cut || !stream.reads) throw Lost("the stream was cut off");
        if (connection_->lost()) throw Lost(*connection_->lost());
        co_await stream.readable.wait();
    }
    auto bytes = std::exchange(stream.received, {});
    connection_->consumed(stream, bytes.size());
    co_return bytes;
}

void ReceiveStream::stop(std::uint64_t code) {
    connection_->stop_reading(*stream_, code);
}

}  // namespace korvel_p2p::quic
