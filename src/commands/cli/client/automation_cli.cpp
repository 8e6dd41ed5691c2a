#include "commands/cli/client/automation_cli.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <future>
#include <set>

#include "base/files.h"
#include "base/paths.h"
#include "base/tcp_sockets.h"
#include "base/text.h"
#include "commands/cli/client/endpoint.h"
#include "commands/codex/home.h"
#include "commands/codex/tool/loopback.h"
#include "net/http_client.h"

namespace desktop_lib::automation_cli {

using json::Object;
using json::Value;

namespace {

constexpr auto usage =
    "korvel codex [原生 Codex 参数...]\n"
    "korvel desktop status|logs [--json]\n"
    "korvel desktop access disable\n"
    "korvel desktop service start|stop\n"
    "korvel desktop providers list|use <id>\n"
    "korvel desktop settings get\n"
    "korvel desktop settings set networkProxy direct|system\n"
    "korvel desktop settings set codexDefaults '<JSON>'\n"
    "korvel desktop settings set contextWindow '<JSON>'\n"
    "korvel desktop open <page>\n"
    "\n"
    "需要 Korvel Desktop 正在运行。Codex 命令还需要中转服务已开启。\n"
    "停止服务需要在 Desktop 中确认，历史会话不会被删除。\n";

// How long to wait for the application's answer. The application may itself wait two minutes for
// its page, so this must be longer.
constexpr std::chrono::seconds call_limit(125);

// Throws if only a part was printed, because the reader would take that for the whole output.
void print(const std::string& text) {
    const bool is_whole = std::fwrite(text.data(), 1, text.size(), stdout) == text.size();
    if (!is_whole || std::fflush(stdout) != 0) throw SystemFailure(errno);
}

// ---- Calling the application

constexpr auto not_there =
    "无法连接 Korvel Desktop。请确认应用正在运行；操作结果未确认时请勿自动重试。";

struct Application : Endpoint {
    uid_t user = 0;
};

Application read_endpoint(const files::Path& file) {
    const auto text = or_fail("请先启动 Korvel Desktop，并在「Quenda」中开启「启用 Quenda」。",
                              [&] { return files::read(file, 64 << 10); });
    const auto endpoint = or_fail("本机访问凭据不可用，请在 Desktop 中重新启用。",
                                  [&] { return json::read<Endpoint>(text); });
    struct stat owner;
    if (stat(file.c_str(), &owner) != 0) throw Failure(not_there);
    return {endpoint, owner.st_uid};
}

// Returns whether the program that listens at the port belongs to the user who runs Korvel. After a
// crash of Korvel, another user of this computer could listen there and make us run a program. Call
// this only after connecting: until then, another user could still take the port.
bool is_listening(const Application& application) {
    const auto server = TcpSocket::listening_at(application.port);
    return server && server->user == application.user;
}

Value result_of(const Value& answer) {
    const auto* object = answer.object();
    if (const auto* error = object ? object->find("error") : nullptr) {
        throw Failure(error->string() ? *error->string() : "Desktop 操作未完成");
    }
    if (const auto* result = object ? object->find("result") : nullptr) return *result;
    throw Failure("Desktop 未返回有效回执");
}

Value rpc(const Application& application, const std::string& method, const Value& params) {
    const auto answer = or_fail(not_there, [&] {
        return http::Client().fetch_now(
            {.method = "POST",
             .url = fmt::format("http://127.0.0.1:{}/rpc", application.port),
             .headers = {{"authorization", "Bearer " + application.token},
                         {"content-type", "application/json"}},
             .body = http::body_of(json::write(Object{{"method", method}, {"params", params}})),
             // Run this check on another thread, because it may read files, which is forbidden on
             // the worker thread that calls `may_send`. The worker may wait for the result, because
             // it has nothing else to do.
             .may_send =
                 [&] {
                     return std::async(std::launch::async,
                                       [&] { return is_listening(application); })
                         .get();
                 },
             .timeout = call_limit});
    });
    return result_of(or_fail("无法读取 Desktop 回执，操作结果未确认，请勿自动重试。",
                             [&] { return json::parse(answer.body); }));
}

std::string text_in(const Value& result, std::string_view key, const char* missing) {
    const auto* text = result[key].string();
    if (!text) throw Failure(missing);
    return *text;
}

// ---- Running Codex

// Throws a Failure if Codex, started from this shell, would use another configuration folder than
// Korvel. Korvel's settings would then have no effect.
void check_same_home(const Value& codex) {
    const auto own = or_fail("无法定位本机 Codex 配置目录", commands::codex::codex_dir);
    const auto desktop = text_in(codex, "codexHome", "无法确认本机配置目录");
    const auto own_place =
        or_fail("无法读取调用方的 Codex 配置目录", [&] { return paths::canonical(own); });
    const auto place =
        or_fail("无法读取 Desktop 的配置目录", [&] { return paths::canonical(desktop); });
    if (own_place != place) {
        throw Failure("CODEX_HOME 与 Desktop 使用的配置目录不同，请使用同一配置目录。");
    }
}

std::string working_folder() {
    std::error_code error;
    const auto folder = std::filesystem::current_path(error).string();
    if (error || !text::is_valid_utf8(folder)) throw Failure("无法读取当前工作目录");
    return folder;
}

std::string label_of(const Words& arguments) {
    const bool is_logged =
        !arguments.empty() && std::ranges::count(logged_codex_commands, arguments.front()) > 0;
    return is_logged ? arguments.front() : other_codex_command;
}

std::set<int> open_descriptors() {
    std::set<int> numbers;
    for (const auto& entry : files::entries("/proc/self/fd")) {
        const auto number = std::atoi(entry.filename().c_str());
        // Leave out the descriptor that was only open for reading this folder.
        if (fcntl(number, F_GETFD) >= 0) numbers.insert(number);
    }
    return numbers;
}

// Replaces this process with the program. The process id stays the same, so the caller sees Codex's
// own output and exit status. Returns only if the program can't be started, with the system's
// reason.
std::string replace_process(std::string program, Words arguments) {
    std::vector<char*> words = {program.data()};
    for (auto& argument : arguments) words.push_back(argument.data());
    words.push_back(nullptr);
    execv(program.c_str(), words.data());
    return SystemFailure(errno).message();
}

int run_codex(const Application& application, const Words& arguments) {
    const auto inherited = open_descriptors();
    const auto codex = rpc(application, "codex.resolve", Object());
    const auto program = text_in(codex, "path", "未找到可用的 Codex CLI");
    check_same_home(codex);
    const auto task =
        rpc(application, "codex.task.start",
            Object{{"command", label_of(arguments)}, {"cwd", working_folder()}, {"pid", getpid()}});
    const auto id = text_in(task, "id", "无法确认任务日志登记");

    // Codex may inherit the files that our caller has opened for it, but none of ours.
    for (const auto number : open_descriptors()) {
        if (!inherited.contains(number)) fcntl(number, F_SETFD, FD_CLOEXEC);
    }
    for (const auto& [name, value] : commands::codex::loopback_variables()) {
        setenv(name.c_str(), value->c_str(), 1);
    }
    const auto reason = replace_process(program, arguments);
    try {
        rpc(application, "codex.task.finish", Object{{"id", id}});
    } catch (const Failure&) {
        // Ignore the failure: the application also notices by itself when this process ends.
    }
    throw Failure(fmt::format("无法启动 Codex CLI: {}", reason));
}

// ---- Managing the application

int manage(const Application& application, const Words& words) {
    if (!std::ranges::all_of(words, text::is_valid_utf8)) {
        throw Failure("Desktop 管理参数必须是有效文本");
    }
    const auto [method, params] = management_request(words);
    const auto result = rpc(application, method, params);
    print(json::write(result, json::Keys::sorted, json::Layout::indented) + "\n");
    return 0;
}

}  // namespace

ManagementRequest management_request(Words words) {
    std::erase(words, "--json");
    const auto begins_with = [&](std::size_t count, const Words& start) {
        return words.size() == count && std::equal(start.begin(), start.end(), words.begin());
    };
    for (const Words& plain : {Words{"status"},
                               {"logs"},
                               {"access", "disable"},
                               {"service", "start"},
                               {"service", "stop"},
                               {"providers", "list"},
                               {"settings", "get"}}) {
        if (words == plain) {
            return {fmt::format("desktop.{}", fmt::join(words, ".")), Object()};
        }
    }
    if (begins_with(2, {"open"})) return {"desktop.open", Object{{"page", words[1]}}};
    if (begins_with(3, {"providers", "use"})) {
        return {"desktop.providers.use", Object{{"id", words[2]}}};
    }
    if (begins_with(4, {"settings", "set"})) {
        const auto& key = words[2];
        const auto value = key == "networkProxy" ? Value(words[3])
                                                 : or_fail("设置值必须是有效 JSON",
                                                           [&] { return json::parse(words[3]); });
        return {"desktop.settings.set", Object{{"key", key}, {"value", value}}};
    }
    throw Failure("命令无效，请运行 korvel --help 查看 Desktop 管理命令。");
}

int run(const files::Path& endpoint_file, const Words& arguments) {
    if (arguments.empty() || arguments.front() == "-h" || arguments.front() == "--help") {
        print(usage);
        return 0;
    }
    const auto application = read_endpoint(endpoint_file);
    const Words rest(arguments.begin() + 1, arguments.end());
    if (arguments.front() == "desktop") return manage(application, rest);
    if (arguments.front() == "codex") return run_codex(application, rest);
    throw Failure("请选择 codex 或 desktop 命令。");
}

}  // namespace desktop_lib::automation_cli
