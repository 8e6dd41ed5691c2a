#pragma once

#include <atomic>
#include <functional>

#include "base/json/json.h"
#include "net/http_client.h"

namespace desktop_lib::hub_mcp {

enum class Method { get, put, post };

struct Request {
    Method method = Method::get;
    std::string path;  // Below the relay's address, such as "hub/directory".
    json::Value body;  // Only for POST.
};

// Two servers that pass requests on to the hub, which answers questions about the user's team. They
// are used only while no network route is known (see network_route.h). If the first server doesn't
// answer, requests go to the second one. Then, at most one request a minute tries the first server
// again.
//
// One object for the whole process. Callable from any thread.
class Relays {
 public:
    enum class Relay { primary, backup };

    // The functions that send requests and reports. Tests replace them.
    struct Sender {
        // Sends a request to a relay. Throws http::RequestError if there was no response.
        std::function<http::Response(const Request&, Relay)> send;
        // Reports to Korvel's vendor that requests now go to the other relay.
        std::function<void(Relay now, const std::string& event)> report;
    };

    // Sends the request and returns the response. Throws a Failure that the user can read. A
    // question that the hub may have received is never sent again.
    http::Response send(const Request& request, const Sender& sender);

 private:
    std::optional<http::Response> try_primary_again(const Request& request, const Sender& sender);
    http::Response post(const Request& request, const Sender& sender);
    void switch_to_backup(const Sender& sender, std::string_view reason);
    Relay in_use() const { return using_backup_ ? Relay::backup : Relay::primary; }

    std::atomic<bool> using_backup_ = false;
    // When requests last switched to the second relay or tried the first one again; 0 for never.
    std::atomic<std::int64_t> last_primary_probe_ms_ = 0;
};

}  // namespace desktop_lib::hub_mcp
