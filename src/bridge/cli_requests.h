#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "base/guarded.h"
#include "base/json/json.h"
#include "base/times.h"
#include "net/runtime.h"

// Requests that agents and scripts make on the command line. The page in the application's window
// carries them out, with the C++ functions that it also calls for the user's clicks. A function
// that writes a setting gets the request's id. It refuses to write if the request's deadline has
// passed, because the caller has then been told that the request failed.
namespace desktop_lib::cli_requests {

// The page's answer to a request, for which the caller on the command line waits.
struct Reply {
    Signal given;
    json::Value body;  // Set before `given` is signalled.
    std::atomic<bool> caller_gone = false;
};

struct Pending {
    std::string method;
    times::Steady deadline;  // After this, the request may not change anything.
    std::shared_ptr<Reply> reply;
    bool accepted = false;  // The page has begun to carry out the request.

    bool is_valid() const { return accepted && times::steady_now() < deadline; }
};

// The pending requests by their ids. The server that receives requests from the command line
// creates a new table each time it starts.
struct Table : Guarded<std::map<std::string, Pending>> {
    Table() : Guarded({}, "无法确认本机请求，本次操作未执行。") {}
};

// Called with the table of pending requests when the server for the command line starts, and with
// null when that server stops.
void set_current(std::shared_ptr<Table> table);

// Calls `write`, and makes sure that the request doesn't end meanwhile. Throws a Failure with the
// reason if the request has already ended.
void write_for_request(const std::string& id, const std::function<void()>& write);

// Writes a setting. If a request from the command line has caused this, the setting is written only
// while that request is still valid.
template <class F>
auto with_request_write(const std::optional<std::string>& request_id, F write) {
    if (!request_id) return write();
    if constexpr (std::is_void_v<std::invoke_result_t<F>>) {
        write_for_request(*request_id, write);
    } else {
        std::optional<std::invoke_result_t<F>> result;
        write_for_request(*request_id, [&] { result.emplace(write()); });
        return std::move(*result);
    }
}

}  // namespace desktop_lib::cli_requests
