#include "commands/codex/catalog/app_server.h"

#include "base/process.h"
#include "deployment.h"

namespace desktop_lib::commands::codex_catalog {

using namespace std::chrono_literals;

namespace {

constexpr std::size_t longest_line = 64 << 20;

// A conversation with Codex's app-server: one JSON object a line in both directions.
class AppServer {
 public:
    AppServer(const std::filesystem::path& executable, const std::filesystem::path& codex_home)
        : process_({executable, {"app-server"}, {{"CODEX_HOME", codex_home}}}, process::Stdio::pipe,
                   process::Stdio::pipe, process::Stdio::null) {
        process_.stop_after(15s);
    }

    void notify(std::string_view method) { send({{"method", method}}); }

    json::Value ask(std::string_view method, json::Object parameters) {
        const auto id = ++last_id_;
        send({{"id", id}, {"method", method}, {"params", std::move(parameters)}});
        while (true) {
            const auto line = json::try_parse(read_line());
            // The server numbers requests of its own like ours.
            if (!line || (*line)["id"] != json::Value(id) || !(*line)["method"].is_null()) continue;
            const auto& error = (*line)["error"];
            if (error.is_null()) return (*line)["result"];
            const auto* message = error["message"].string();
            throw Failure(fmt::format("当前工具拒绝读取模型列表：{}",
                                      message ? *message : json::write(error)));
        }
    }

 private:
    void send(json::Object message) {
        const auto line = json::write(message) + "\n";
        for (std::size_t sent = 0; sent < line.size();) {
            const auto count = write(process_.input.number(), &line[sent], line.size() - sent);
            if (count < 0 && errno == EINTR) continue;
            if (count < 0) fail_ended();
            sent += count;
        }
    }

    std::string read_line() {
        for (std::size_t searched = 0;;) {
            if (const auto end = received_.find('\n', searched); end != received_.npos) {
                auto line = received_.substr(0, end);
                received_.erase(0, end + 1);
                return line;
            }
            searched = received_.size();
            std::array<char, 64 * 1024> block;
            const auto count = read(process_.output.number(), block.data(), block.size());
            if (count < 0 && errno == EINTR) continue;
            if (count <= 0 || received_.size() > longest_line) fail_ended();
            received_.append(block.data(), count);
        }
    }

    [[noreturn]] void fail_ended() {
        const auto exit = process_.stop();
        if (process_.has_timed_out()) {
            throw Failure("模型列表校验超时，请检查本机工具是否可以正常运行");
        }
        throw Failure(fmt::format(
            "启动模型校验进程失败：{}",
            exit.status ? fmt::format("exit status {}", *exit.status) : "ended by a signal"));
    }

    process::Child process_;
    std::string received_;
    std::uint64_t last_id_ = 0;
};

AppServer start(const std::filesystem::path& executable, const std::filesystem::path& codex_home) {
    try {
        return {executable, codex_home};
    } catch (const SystemFailure& failure) {
        throw Failure(fmt::format("启动模型校验进程失败：{}", failure.message()));
    }
}

}  // namespace

json::Array query_model_list(const std::filesystem::path& executable,
                             const std::filesystem::path& codex_home) {
    auto server = start(executable, codex_home);
    const json::Object client = {{"name", "korvel-desktop"},
                                 {"title", deployment::product_name},
                                 {"version", deployment::version}};
    server.ask("initialize", {{"clientInfo", client}});
    server.notify("initialized");

    json::Array models;
    json::Object parameters = {{"includeHidden", true}};
    while (true) {
        const auto answer = server.ask("model/list", parameters);
        if (const auto* page = answer["data"].array()) {
            models.insert(models.end(), page->begin(), page->end());
        }
        if (!answer["nextCursor"].string()) return models;
        parameters.set("cursor", answer["nextCursor"]);
    }
}

}  // namespace desktop_lib::commands::codex_catalog
