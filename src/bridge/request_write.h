#pragma once

#include <functional>
#include <optional>
#include <string>

namespace desktop_lib::commands::automation {

// Runs the write while the command line's request still counts and can't end. Fails with the reason
// why it counts no more. The command line's server knows its requests.
void write_for_request(const std::string& request_id, const std::function<void()>& write);

// Writes a setting. When a request of the command line has asked for it, only as long as that
// request counts.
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

}  // namespace desktop_lib::commands::automation
