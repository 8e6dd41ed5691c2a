#include "bridge/cli_requests.h"

namespace desktop_lib::cli_requests {

namespace {

Guarded<std::shared_ptr<Table>>& current() {
    static Guarded<std::shared_ptr<Table>> table;
    return table;
}

}  // namespace

void set_current(std::shared_ptr<Table> table) {
    current().with([&](auto& slot) { slot = std::move(table); });
}

void write_for_request(const std::string& id, const std::function<void()>& write) {
    const auto table = current().copy();
    if (!table) throw Failure("本机访问已关闭，本次操作未执行。");
    // Keep the table of requests locked during the write, so that the request can't end between the
    // check and the write.
    table->with([&](const auto& requests) {
        const auto request = requests.find(id);
        if (request == requests.end() || !request->second.is_valid()) {
            throw Failure("本次请求已结束，未继续执行操作。请检查 Desktop 当前状态。");
        }
        write();
    });
}

}  // namespace desktop_lib::cli_requests
