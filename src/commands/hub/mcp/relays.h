#pragma once

#include <atomic>
#include <functional>

#include "base/json/json.h"
#include "net/http_client.h"

namespace desktop_lib::hub_mcp {

enum class Method { get, put, post };

struct Request {
    Method method = Method::get;
    std::string path;  // below the relay's address: "hub/directory"
    json::Value body;  // of a POST
};

// The hub's two relays, for as long as no network route is known. When the first doesn't answer,
// requests go to the second; once a minute one of them tries the first again.
//
// One for the whole process. Callable from any thread.
class Relays {
 public:
    enum class Relay { primary, backup };

    // How requests leave.
    struct Wire {
        // Fails with http::RequestError when there was no answer.
        std::function<http::Answer(const Request&, Relay)> send;
        // Tells the maker which relay was left for which.
        std::function<void(Relay now, const std::string& event)> report;
    };

    // Fails with a sentence for the user. A question that the hub may have received is never sent
    // again.
    http::Answer ask(const Request& request, const Wire& wire);

 private:
    std::optional<http::Answer> try_primary_again(const Request& request, const Wire& wire);
    http::Answer post(const Request& request, const Wire& wire);
    void switch_to_backup(const Wire& wire, std::string_view reason);
    Relay in_use() const { return using_backup_ ? Relay::backup : Relay::primary; }

    std::atomic<bool> using_backup_ = false;
    // When the first relay was last left or tried again; 0 for never.
    std::atomic<std::int64_t> last_primary_probe_ms_ = 0;
};

}  // namespace desktop_lib::hub_mcp
