/*
 * Tests endpoints against each other over real UDP ports at 127.0.0.1. Each case runs as one
 * coroutine through `thread().run`, since endpoints and connections have to be used on that
 * thread. It binds a desktop as the server, mostly a phone as the client, connects them, and
 * checks what `next_attempt` and the streams report. Some cases put a port or a Relay in between,
 * to swallow, damage or redirect datagrams. Many waits that could last forever on a failure are
 * limited by `within`.
 */
#include "p2p/quic/quic.h"

#include <doctest/doctest.h>
#include <gnutls/x509.h>

#include <random>

#include "base/crypto.h"
#include "support/patience.h"

using namespace korvel;
using namespace korvel_p2p;
using namespace korvel_p2p::quic;
using namespace std::chrono_literals;

namespace {

constexpr auto protocol = "test/1";

udp::Address at_home(const Endpoint& endpoint) {
    auto address = *udp::Address::parse("127.0.0.1:0");
    address.place.v4.sin_port = endpoint.addresses().at(0).place.v4.sin_port;
    return address;
}

// Returns a certificate of the victim together with the key of the thief.
Credentials with_stolen_certificate(const SecretKey& victim, const SecretKey& thief) {
    const Credentials theirs(victim), own(thief);
    gnutls_x509_crt_t* certificates = nullptr;
    unsigned count = 0;
    gnutls_x509_privkey_t key = nullptr;
    // Both getters return copies that belong to the caller. They are freed below, once the new
    // credentials hold their own.
    REQUIRE(gnutls_certificate_get_x509_crt(theirs.get(), 0, &certificates, &count) == 0);
    REQUIRE(gnutls_certificate_get_x509_key(own.get(), 0, &key) == 0);
    gnutls_certificate_credentials_t mixed = nullptr;
    REQUIRE(gnutls_certificate_allocate_credentials(&mixed) == 0);
    // Without this flag, GnuTLS would reject a certificate that doesn't belong to the key.
    gnutls_certificate_set_flags(mixed, GNUTLS_CERTIFICATE_SKIP_KEY_CERT_MATCH);
    REQUIRE(gnutls_certificate_set_x509_key(mixed, certificates, count, key) == 0);
    gnutls_x509_privkey_deinit(key);
    for (unsigned i = 0; i < count; ++i) gnutls_x509_crt_deinit(certificates[i]);
    gnutls_free(certificates);
    return Credentials(mixed);
}

// A client with these credentials has no certificate to present when the server asks for one.
Credentials without_key() {
    gnutls_certificate_credentials_t empty = nullptr;
    REQUIRE(gnutls_certificate_allocate_credentials(&empty) == 0);
    return Credentials(empty);
}

// Stands between a phone and the desktop. Returns the desktop's datagrams to the phone, and gives
// those from the phone to `take`.
class Relay {
 public:
    Relay(Worker& worker, const Endpoint& desktop, std::function<void(std::string_view)> take)
        : desktop_(at_home(desktop)),
          take_(std::move(take)),
          port_(worker, AF_INET, [this](const auto& from, const auto& own, auto datagram) {
              // All sides share one IP address, so the source port alone tells the desktop from
              // the phone.
              if (from.place.v4.sin_port == desktop_.place.v4.sin_port) {
                  return port_.send(own, phone_, datagram);
              }
              phone_ = from;
              take_(datagram);
          }) {}

    udp::Address address() const {
        auto address = desktop_;
        address.place.v4.sin_port = htons(port_.number());
        return address;
    }
    void send_to_desktop(std::string_view datagram) { port_.send(desktop_, desktop_, datagram); }

 private:
    const udp::Address desktop_;
    const std::function<void(std::string_view)> take_;
    udp::Address phone_;
    // Declared last, because its callback uses the other members: they exist before the port opens
    // and are destroyed after it.
    udp::Port port_;
};

}  // namespace

TEST_CASE("a client must prove its key and speak the right protocol") {
    thread().run([]() -> Task<void> {
        const auto desktop_key = SecretKey::random(), phone_key = SecretKey::random();
        const auto desktop = co_await Endpoint::bind(Credentials(desktop_key), protocol);
        struct Case {
            Credentials credentials;
            std::string protocol, failure;
        };
        // The numbers are TLS alerts: 116 means that a certificate is required, 51 that a
        // cryptographic check such as that of a signature failed, and 120 that no common
        // application protocol was found.
        const Case cases[] = {
            {without_key(), protocol, "alert 116"},
            {with_stolen_certificate(phone_key, SecretKey::random()), protocol, "alert 51"},
            {Credentials(phone_key), "test/2", "alert 120"},
        };
        for (const auto& [credentials, spoken, failure] : cases) {
            CAPTURE(failure);
            const auto stranger = co_await Endpoint::bind(credentials, spoken);
            try {
                // The stranger may be connected for a moment, until the desktop refuses it. So use
                // the connection until it breaks. The test checks only what the desktop reports,
                // below.
                const auto connection =
                    co_await stranger->connect(at_home(*desktop), desktop_key.public_key());
                auto stream = co_await connection.open_both_ways();
                co_await stream.receive.read();
            } catch (const Lost&) {
            }
            // A failed handshake is reported as an attempt as well, so the desktop has one to
            // return for each stranger.
            const auto attempt = co_await desktop->next_attempt();
            REQUIRE(attempt);
            CHECK_FALSE(attempt->connection);
            CHECK(attempt->failure.contains(failure));
        }
        // The other direction: here the client expects the phone's key, but the server, which is
        // the desktop itself, proves another one.
        CHECK_THROWS_AS(co_await desktop->connect(at_home(*desktop), phone_key.public_key()), Lost);
    }());
}

TEST_CASE("a client that sends no transport parameters is refused, and the next one is served") {
    thread().run([]() -> Task<void> {
        const auto desktop_key = SecretKey::random();
        const auto desktop = co_await Endpoint::bind(Credentials(desktop_key), protocol);

        // A client's first packet, which lacks the transport parameters that QUIC requires.
        auto datagram = *crypto::from_base64(
            "yQAAAAEIdmljdGltMDAAAECS819ujZjh3tHhTvwm84ykA8Z/Idg0t1wXfZ3J/V/eWICxRjeGTESR"
            "da8BnjTfrsm20zeLLkLGOuEMf0b0yJsJs0FNWbkvxVn9qDNN/jqG30IAplQruVccSDWs7Kf1OirY"
            "uxyXoDak8sn/TzFSVyOI+i+zZZNj1YfJejtBtCh9EAR13ATaqIBfOSc3M04pf783W7Y=");
        datagram.resize(1200);  // Servers ignore a shorter one.
        const auto address = at_home(*desktop);
        udp::Port stranger((co_await this_task()).worker, AF_INET, [](auto&&...) {});
        stranger.send(address, address, datagram);
        const auto attempt = co_await desktop->next_attempt();
        REQUIRE(attempt);
        // TLS alert 109 means that a required extension is missing, and QUIC carries its transport
        // parameters in one.
        CHECK(attempt->failure.contains("alert 109"));

        const auto phone = co_await Endpoint::bind(Credentials(SecretKey::random()), protocol);
        CHECK(co_await within(patience, phone->connect(address, desktop_key.public_key())));
    }());
}

TEST_CASE("two peers prove their keys and exchange streams in both directions") {
    thread().run([]() -> Task<void> {
        const auto desktop_key = SecretKey::random(), phone_key = SecretKey::random();
        const auto desktop = co_await Endpoint::bind(Credentials(desktop_key), protocol);
        const auto phone = co_await Endpoint::bind(Credentials(phone_key), protocol);

        const auto from_phone =
            co_await phone->connect(at_home(*desktop), desktop_key.public_key());
        auto attempt = co_await desktop->next_attempt();
        REQUIRE(attempt);
        REQUIRE(attempt->connection);
        const auto& from_desktop = *attempt->connection;
        CHECK(from_phone.peer() == desktop_key.public_key());
        CHECK(from_desktop.peer() == phone_key.public_key());

        auto asked = co_await from_phone.open_both_ways();
        // QUIC doesn't announce an opened stream by itself. The desktop learns of it from the
        // first data, so this write has to come before `accept_both_ways`.
        co_await asked.send.write("hello");
        auto taken = co_await from_desktop.accept_both_ways();
        CHECK(co_await taken.receive.read() == "hello");
        co_await taken.send.write("welcome");
        CHECK(co_await asked.receive.read() == "welcome");

        // Larger than all limits for unread and unconfirmed data, so the sender has to wait for the
        // receiver.
        const std::string file(20 << 20, 'x');
        // Both lambdas take the file by reference, which is valid because `all_of` below waits for
        // them before `file` goes out of scope.
        const auto send = [](Connection connection, const std::string& file) -> Task<void> {
            auto stream = co_await connection.open_one_way();
            co_await stream.write(file);
            stream.finish();
            co_await stream.delivered();
        };
        const auto receive = [](Connection connection, const std::string& file) -> Task<void> {
            auto stream = co_await connection.accept_one_way();
            std::string received;
            while (const auto bytes = co_await stream.read()) received += *bytes;
            CHECK(received == file);
        };
        // The two tasks have to run together. One after the other, they would hang, because the
        // sender waits for a receiver that hasn't started.
        std::vector<Task<void>> transfer;
        transfer.push_back(send(from_desktop, file));
        transfer.push_back(receive(from_phone, file));
        co_await all_of(std::move(transfer));
        // Packet headers and encryption add to the file's 20,971,520 bytes, so the total has to be
        // larger.
        CHECK(from_desktop.counters().sent_bytes > file.size());

        from_desktop.close(4403, "not_authorized");
        // Code and reason from the desktop's `close` must reach a read on a stream that was left
        // open.
        CHECK_THROWS_WITH_AS(co_await asked.receive.read(),
                             "closed by the peer: code 4403, not_authorized", Lost);
        co_await desktop->close();
        // `closing` is set by now, so this returns nothing at once instead of waiting.
        CHECK_FALSE(co_await desktop->next_attempt());
    }());
}

TEST_CASE("a refused peer's messages are read only once it's allowed, and none is lost") {
    thread().run([]() -> Task<void> {
        const auto desktop_key = SecretKey::random();
        const auto desktop = co_await Endpoint::bind(Credentials(desktop_key), protocol);
        const auto phone = co_await Endpoint::bind(Credentials(SecretKey::random()), protocol);
        // Shared, because the endpoint keeps the refusal and asks it again later. The test changes
        // the flag on the same thread, so no lock is needed.
        const auto refused = std::make_shared<bool>(true);
        desktop->refuse(4403, [refused](const PublicKey&) {
            return *refused ? std::optional("not_authorized") : std::nullopt;
        });

        const auto from_phone =
            co_await phone->connect(at_home(*desktop), desktop_key.public_key());
        auto asked = co_await from_phone.open_both_ways();
        const std::string message(100'000, 'x');
        co_await asked.send.write(message);
        asked.send.finish();
        const auto attempt = co_await desktop->next_attempt();
        REQUIRE(attempt);
        REQUIRE(attempt->connection);
        const auto& from_desktop = *attempt->connection;
        // The handshake is shorter than this, so a part of the message has arrived, too.
        while (from_desktop.counters().received_bytes < 6'000) co_await sleep_for(1ms);
        // With no time to wait, this succeeds only if a stream is ready already. None may be,
        // although a part of its data has arrived.
        REQUIRE_FALSE(co_await within(0ms, from_desktop.accept_both_ways()));

        *refused = false;
        // Nothing announces the change of the flag, so the endpoint has to notice it by asking the
        // refusal again.
        auto taken = co_await within(patience, from_desktop.accept_both_ways());
        REQUIRE(taken);
        std::string received;
        while (const auto bytes = co_await taken->receive.read()) received += *bytes;
        CHECK(received == message);
    }());
}

TEST_CASE("phones can connect while others start one handshake after another") {
    thread().run([]() -> Task<void> {
        const auto desktop_key = SecretKey::random();
        const auto desktop = co_await Endpoint::bind(Credentials(desktop_key), protocol);
        const auto phone = co_await Endpoint::bind(Credentials(SecretKey::random()), protocol);

        // Forwards datagrams to the desktop but never back, so that no handshake finishes.
        std::unique_ptr<udp::Port> way;
        // Assigned after its declaration, because the callback sends through `way` itself. The
        // desktop's answers arrive here too and are sent back to the desktop, so the phone never
        // sees them.
        way = std::make_unique<udp::Port>(
            (co_await this_task()).worker, AF_INET,
            [&](const auto&, const auto& own, std::string_view datagram) {
                way->send(own, at_home(*desktop), datagram);
            });
        auto astray = at_home(*desktop);
        astray.place.v4.sin_port = htons(way->number());
        const auto begin = [&]() -> Task<void> {
            co_await phone->connect(astray, desktop_key.public_key());
        };
        TaskGroup strangers(co_await this_task());
        // 60 lies between `calm_handshakes` (32) and `most_handshakes` (256) in endpoint.cpp. In
        // that range, new clients have to return a token but aren't turned away.
        for (int i = 0; i < 60; ++i) strangers.start(begin());
        co_await sleep_for(100ms);

        // Goes straight to the desktop, so the phone gets the Retry and can answer it with the
        // token.
        const auto connection =
            co_await within(patience, phone->connect(at_home(*desktop), desktop_key.public_key()));
        CHECK(connection);
        // The strangers use local variables by reference, so they must have ended before the case
        // returns.
        strangers.stop();
        co_await strangers.finished();
    }());
}

TEST_CASE("invalid datagrams disturb no connection") {
    thread().run([]() -> Task<void> {
        const auto desktop_key = SecretKey::random();
        const auto desktop = co_await Endpoint::bind(Credentials(desktop_key), protocol);
        const auto phone = co_await Endpoint::bind(Credentials(SecretKey::random()), protocol);

        // Before each datagram from the phone, the desktop also gets damaged copies of it: one that
        // is cut short, and others with wrong bits.
        std::minstd_rand random(7);
        Relay relay((co_await this_task()).worker, *desktop, [&](std::string_view datagram) {
            relay.send_to_desktop("");
            // The remainder is less than the size, so at least one byte is missing: of 1200 bytes,
            // 0 to 1199 are kept.
            relay.send_to_desktop(datagram.substr(0, random() % datagram.size()));
            for (int i = 0; i < 20; ++i) {
                std::string wrong(datagram);
                // Flips one bit within the first 60 bytes, where the packet header lies. A
                // datagram of 1200 bytes is hit at index 0 to 59, one of 40 bytes at 0 to 39.
                wrong[random() % std::min<std::size_t>(wrong.size(), 60)] ^= 1 << random() % 8;
                relay.send_to_desktop(wrong);
            }
            relay.send_to_desktop(datagram);
        });
        const auto connection =
            co_await within(patience, phone->connect(relay.address(), desktop_key.public_key()));
        REQUIRE(connection);
        auto stream = co_await connection->open_one_way();
        co_await stream.write(std::string(100'000, 'x'));
        stream.finish();
        // The phone must get a confirmation for the whole stream, so this fails if a damaged copy
        // has broken the connection.
        CHECK(co_await within(patience, stream.delivered()));
    }());
}

TEST_CASE("a connection survives if the phone's address changes and then changes back") {
    thread().run([]() -> Task<void> {
        const auto desktop_key = SecretKey::random();
        const auto desktop = co_await Endpoint::bind(Credentials(desktop_key), protocol);
        const auto phone = co_await Endpoint::bind(Credentials(SecretKey::random()), protocol);

        auto& worker = (co_await this_task()).worker;
        // Ignores what it receives, so whatever the desktop sends to this second address is lost.
        udp::Port other(worker, AF_INET, [](auto&&...) {});
        bool from_other = false;
        Relay relay(worker, *desktop, [&](std::string_view datagram) {
            // `exchange` resets the flag, so a single datagram takes the other port and the next
            // one comes from the relay again: the address changes and changes back.
            if (!std::exchange(from_other, false)) return relay.send_to_desktop(datagram);
            other.send(at_home(*desktop), at_home(*desktop), datagram);
        });
        const auto connection =
            co_await within(patience, phone->connect(relay.address(), desktop_key.public_key()));
        REQUIRE(connection);
        // Wait until the connection is established on the desktop's side, too. Before that, the
        // desktop ignores datagrams from other addresses.
        const auto attempt = co_await desktop->next_attempt();
        // `attempt` has to stay in scope, because it holds the desktop's side of the connection,
        // which closes when its last handle is destroyed.
        auto stream = co_await connection->open_one_way();
        from_other = true;
        co_await stream.write(std::string(100'000, 'x'));
        stream.finish();
        CHECK(co_await within(patience, stream.delivered()));
    }());
}
