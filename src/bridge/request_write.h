#pragma once

#include <optional>
#include <string>

#include "base/failure.h"

namespace desktop_lib::commands::automation {

// Writes a setting. When a request of the command line has asked for it, only as long as that
// request counts.
template <class F>
auto with_request_write(const std::optional<std::string>& request_id, F write) {
    // Such requests need the command line's bridge, which is not built yet.
    if (request_id) throw Failure("本机访问已关闭，本次操作未执行。");
    return write();
}

}  // namespace desktop_lib::commands::automation
