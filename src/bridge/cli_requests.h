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

// What the command line asks of the page. The page does it with its ordinary commands; one that
// writes a setting gets the request's id, and writes only as long as the request counts.
namespace desktop_lib::cli_requests {

// The way back to a caller that waits for the page.
struct Reply {
    Signal given;
    json::Value body;  // Set before the signal.
    std::atomic<bool> caller_gone = false;
};

struct Pending {
    std::string method;
    times::Steady deadline;  // From then on it may not change anything any more.
    std::shared_ptr<Reply> reply;
    bool accepted = false;  // The page has taken it on.

    bool counts() const { return accepted && times::steady_now() < deadline; }
};

// Those that wait, by their ids. Each start of the command line's server begins a new one.
struct Table : Guarded<std::map<std::string, Pending>> {
    Table() : Guarded({}, "无法确认本机请求，本次操作未执行。") {}
};

// Names the table of the server that runs now, or null.
void set_current(std::shared_ptr<Table> table);

// Runs the write while the request counts and can't end. Fails with the reason why it counts no
// more.
void write_for_request(const std::string& id, const std::function<void()>& write);

// Writes a setting. When a request has asked for it, only as long as that counts.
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
