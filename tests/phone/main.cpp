// Plays a phone in tests. It connects to Korvel as a real phone does. On standard input it reads
// commands (→), and on standard output it reports what happens (←), in lines of JSON:
//
//     korvel-phone [SECRET KEY]
//     ← {"endpointId": "…"}
//     → {"do": "connect", "address": "127.0.0.1:5000", "desktop": "…", "hello": {…}}
//     ← {"connected": true}, or {"lost": "why"}
//     → {"do": "send", "message": {…}}            ← {"message": {…}} for each received message
//     → {"do": "write", "text": "…", "times": 9}  writes any bytes to the control stream
//     → {"do": "upload", "id": "…", "text": "…", "times": 9}, or "base64" in place of the text
//     ← {"uploaded": "…"} or {"refused": "…"}
//     ← {"file": "request id", "size": 9, "sha256": "…"}  a file that Korvel has sent
//     → {"do": "ignore"}                          stops reading messages
//     → {"do": "finish"}                          closes the phone's side of the control stream
#include <unistd.h>

#include <iostream>

#include "base/crypto.h"
#include "p2p/session.h"

using namespace korvel;
using namespace korvel_p2p;

namespace {

void report(const json::Object& value) {
    fmt::print("{}\n", json::write(value));
    std::fflush(stdout);
}

std::string repeated(const json::Value& command) {
    if (const auto* coded = command["base64"].string()) return crypto::from_base64(*coded).value();
    const auto part = command["text"].text();
    const auto times =
        command["times"].is_null() ? 1 : json::decode<std::uint64_t>(command["times"]);
    std::string all;
    for (std::uint64_t i = 0; i < times; ++i) all += part;
    return all;
}

class Phone {
 public:
    Phone(std::unique_ptr<quic::Endpoint> endpoint, TaskGroup& work)
        : endpoint_(std::move(endpoint)), work_(work) {}

    Task<void> execute(json::Value command) {
        const auto what = command["do"].text();
        try {
            if (what == "connect") co_await connect(command);
            if (what == "send") co_await control_->send.write(proto::to_line(command["message"]));
            if (what == "write") co_await control_->send.write(repeated(command));
            if (what == "upload") work_.start(upload(*connection_, command));
            if (what == "finish") control_->send.finish();
            if (what == "ignore") stopped_reading_ = true;
        } catch (const Failure& error) {
            report({{"lost", error.message()}});
        }
    }

 private:
    Task<void> connect(json::Value command) {
        const auto address = udp::Address::parse(command["address"].text());
        connection_.emplace(co_await endpoint_->connect(
            address.value(), PublicKey::parse(command["desktop"].text())));
        control_.emplace(co_await connection_->open_both_ways());
        if (!command["hello"].is_null()) {
            co_await control_->send.write(proto::to_line(command["hello"]));
        }
        work_.start(read_messages());
        work_.start(read_files());
        report({{"connected", true}});
    }

    Task<void> read_messages() {
        session::ControlReader reader(std::move(control_->receive));
        try {
            while (const auto line = co_await reader.recv_line()) {
                report({{"message", json::parse(*line)}});
                while (stopped_reading_) co_await sleep_for(std::chrono::hours(1));
            }
            report({{"lost", "the desktop has closed the stream"}});
        } catch (const Failure& error) {
            report({{"lost", error.message()}});
        }
    }

    Task<void> read_files() {
        constexpr std::size_t any_size = -1;
        try {
            while (true) {
                auto stream = co_await connection_->accept_one_way();
                const auto file = co_await session::recv_artifact(stream, any_size);
                report({{"file", file.id},
                        {"size", file.bytes.size()},
                        {"sha256", crypto::sha256_hex(file.bytes)}});
            }
        } catch (const Failure&) {
            // `read_messages` reports that the connection is lost.
        }
    }

    static Task<void> upload(quic::Connection connection, json::Value command) {
        const auto id = command["id"].text();
        try {
            co_await session::send_artifact(connection, id, repeated(command));
            report({{"uploaded", id}});
        } catch (const Failure& error) {
            report({{"refused", id}, {"why", error.message()}});
        }
    }

    std::unique_ptr<quic::Endpoint> endpoint_;
    TaskGroup& work_;
    std::optional<quic::Connection> connection_;
    std::optional<quic::BothWays> control_;
    bool stopped_reading_ = false;
};

Task<void> run(SecretKey key) {
    report({{"endpointId", key.public_key().text()}});
    TaskGroup work(co_await this_task());
    Phone phone(co_await quic::Endpoint::bind(quic::Credentials(key), proto::protocol), work);
    while (true) {
        const auto line = co_await blocking([] {
            std::string line;
            return std::getline(std::cin, line) ? std::optional(line) : std::nullopt;
        });
        // End without closing the connection, like a phone that is switched off.
        if (!line) ::_exit(0);
        co_await phone.execute(json::parse(*line));
    }
}

}  // namespace

int main(int count, char** arguments) {
    quic::thread().run(run(count > 1 ? SecretKey(from_hex(arguments[1])) : SecretKey::random()));
}
