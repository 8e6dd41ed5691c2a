#include "p2p/quic/quic.h"

#include <doctest/doctest.h>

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

}  // namespace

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
        co_await asked.send.write("hello");
        auto taken = co_await from_desktop.accept_both_ways();
        CHECK(co_await taken.receive.read() == "hello");
        co_await taken.send.write("welcome");
        CHECK(co_await asked.receive.read() == "welcome");

        // Larger than every window on the way.
        const std::string file(20 << 20, 'x');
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
        std::vector<Task<void>> transfer;
        transfer.push_back(send(from_desktop, file));
        transfer.push_back(receive(from_phone, file));
        co_await all_of(std::move(transfer));
        CHECK(from_desktop.counters().sent_bytes > file.size());

        from_desktop.close(4403, "not_authorized");
        CHECK_THROWS_WITH_AS(co_await asked.receive.read(),
                             "closed by the peer: code 4403, not_authorized", Lost);
        co_await desktop->close();
        CHECK_FALSE(co_await desktop->next_attempt());
    }());
}
