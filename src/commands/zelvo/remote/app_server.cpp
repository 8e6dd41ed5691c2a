#include "commands/zelvo/remote/app_server.h"

#include <netinet/in.h>
#include <sys/socket.h>

#include <set>

#include "base/crypto.h"
#include "base/files.h"
#include "base/guarded.h"
#include "base/paths.h"
#include "base/process.h"
#include "base/processes.h"
#include "base/text.h"
#include "commands/codex/configuration/codex_merge.h"
#include "commands/codex/home.h"
#include "commands/codex/tool/dev_tools.h"
#include "commands/codex/tool/loopback.h"
#include "commands/codex/tool/program.h"
#include "commands/codex/tool/spawn_candidates.h"
#include "commands/zelvo/remote/group_records.h"
#include "commands/zelvo/remote/origin_proxy.h"
#include "net/gatekeeper.h"

namespace desktop_lib::commands::remote {

using files::Path;

// ---- Ports

namespace {

constexpr std::uint16_t usual_port = 43117;

Guarded<std::multiset<std::uint16_t>>& taken_ports() {
    static Guarded<std::multiset<std::uint16_t>> ports;
    return ports;
}

// Returns the port if it is free. For port 0, returns a free port that the system chooses. Returns
// nothing if there is no free port.
std::optional<std::uint16_t> free_port(std::uint16_t port) {
    const Descriptor socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_in place{
        .sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t size = sizeof place;
    auto* address = reinterpret_cast<sockaddr*>(&place);
    if (::bind(socket.number(), address, size) != 0) return {};
    if (::getsockname(socket.number(), address, &size) != 0) return {};
    return ntohs(place.sin_port);
}

// Reserves a port for one app-server. Until Codex listens on the port, the system reports it as
// free, so another app-server could choose it too.
class ReservedPort {
 public:
    explicit ReservedPort(std::optional<std::uint16_t> wanted)
        : number_(taken_ports().with([&](auto& taken) {
              const auto port = wanted ? *wanted : choose(taken);
              taken.insert(port);
              return port;
          })) {}
    ReservedPort(const ReservedPort&) = delete;
    ~ReservedPort() {
        taken_ports().with([&](auto& taken) { taken.extract(number_); });
    }

    std::uint16_t number() const { return number_; }

 private:
    static std::uint16_t choose(const std::multiset<std::uint16_t>& taken) {
        if (!taken.contains(usual_port) && free_port(usual_port)) return usual_port;
        while (const auto port = free_port(0)) {
            if (!taken.contains(*port)) return *port;
        }
        return usual_port;
    }

    const std::uint16_t number_;
};

}  // namespace

// ---- Starting Codex

namespace {

Path executable_for(const std::optional<std::string>& wanted) {
    const auto candidates = codex_spawn_candidates();
    if (candidates.empty()) {
        throw Failure("未找到可用的任务程序，请先安装 ChatGPT 或 Codex CLI");
    }
    if (wanted && !text::trim(*wanted).empty()) {
        for (const auto& candidate : candidates) {
            if (paths::same(candidate, *wanted)) return candidate;
        }
    }
    return candidates[0];
}

// Returns $PATH with additional folders for programs that Codex needs. A desktop session's $PATH
// may lack them.
std::string path_variable() {
    const auto* variable = std::getenv("PATH");
    const std::string current = variable ? variable : "";
    std::vector<Path> folders;
    if (variable) {
        for (const auto folder : text::split(current, ":")) folders.emplace_back(folder);
    }
    std::vector<Path> more = {"/opt/homebrew/bin", "/usr/local/bin", "/usr/bin", "/bin"};
    if (const auto home = paths::home_folder()) {
        more.push_back(*home / ".local/bin");
        for (auto& folder : dev_tools::nvm_folders(*home)) more.push_back(std::move(folder));
    }
    for (auto& folder : more) {
        if (folder.native().contains(':')) return current;
        const auto is_same = [&](const Path& known) { return paths::same(known, folder); };
        if (std::ranges::none_of(folders, is_same)) folders.push_back(std::move(folder));
    }
    std::string joined;
    for (const auto& folder : folders) joined += (joined.empty() ? "" : ":") + folder.native();
    return joined;
}

process::Command command_of(const Path& program, std::vector<std::string> arguments) {
    return {.program = program,
            .arguments = std::move(arguments),
            .environment = {{"PATH", path_variable()}}};
}

template <class Start>
auto with_start_failure(Start start) {
    try {
        return start();
    } catch (const SystemFailure& failure) {
        throw Failure(fmt::format("启动 Codex app-server 失败：{}", failure.message()));
    }
}

// Throws if this Codex is too old to require a token from its clients. Without a token, every user
// of this computer could make it run commands with our user's rights.
void check_requires_token(const Path& program) {
    const auto help = with_start_failure([&] {
        return process::run(command_of(program, {"app-server", "--help"}), codex::time_to_answer);
    });
    if (!help.output.contains("--ws-token-sha256")) {
        throw Failure(
            "这台电脑上的 Codex 版本过旧，不能安全地执行手机任务。请在终端运行 codex update，"
            "或重新安装 Codex CLI。");
    }
}

process::Child start(const Path& program, const AppServerOptions& options, std::uint16_t port,
                     const std::string& token, const Path& records) {
    auto command = command_of(
        program, {"app-server", "--listen", fmt::format("ws://127.0.0.1:{}", port), "--ws-auth",
                  "capability-token", "--ws-token-sha256", crypto::sha256_hex(token)});
    command.environment[records_variable] = records;
    command.environment.merge(codex::loopback_variables());
    if (options.run_scope_token) {
        constexpr auto variable = "ZELVO_RUN_SCOPE_TOKEN";
        constexpr auto provider = codex_merge::korvel_provider;
        command.environment[variable] = options.run_scope_token;
        command.arguments.insert(
            command.arguments.begin(),
            {"-c", fmt::format(R"(model_provider="{}")", provider), "-c",
             fmt::format(R"(model_providers.{}.env_http_headers={{"x-korvel-zelvo-run"="{}"}})",
                         provider, variable)});
    }
    return with_start_failure([&] {
        // Make this folder private, because Codex writes its environment variables, with their
        // secrets, to files in it. Otherwise, other users could read these files.
        files::make_private_folder(codex::codex_dir() / "shell_snapshots");
        using enum process::Stdio;
        return process::Child(command, null, null, null);
    });
}

}  // namespace

Path usable_program(const std::optional<std::string>& wanted) {
    auto program = executable_for(wanted);
    check_requires_token(program);
    return program;
}

// ---- The running app-server

struct AppServer::Impl {
    Impl(const Path& records, const AppServerOptions& options)
        : Impl(records, options, usable_program(options.codex_path)) {}
    Impl(const Path& records, const AppServerOptions& options, const Path& program)
        : port(options.port),
          codex(start(program, options, port.number(), token, records)),
          record(records, codex.id()) {}
    ~Impl() { codex.stop(); }

    std::optional<std::string> admit(const std::string& head) const {
        auto admitted = admitted_head(head, token);
        if (admitted) {
            constexpr std::string_view empty_line = "\r\n";
            admitted->insert(admitted->size() - empty_line.size(),
                             fmt::format("Authorization: Bearer {}\r\n", token));
        }
        return admitted;
    }

    void start_gatekeeper() {
        const auto admit = [this](const std::string& head) { return this->admit(head); };
        const auto server_port = [this] {
            const bool listens = processes::listens_at(codex.id(), port.number());
            return listens ? std::optional(port.number()) : std::nullopt;
        };
        try {
            gatekeeper.emplace("appserver-origin-proxy", Gatekeeper::Rules{admit, server_port});
        } catch (const std::exception& failure) {
            throw Failure(fmt::format("启动本地代理失败：{}", failure.what()));
        }
    }

    const std::string token = crypto::new_token();
    const ReservedPort port;
    process::Child codex;
    const GroupRecord record;
    std::optional<Gatekeeper> gatekeeper;
};

AppServer::AppServer(App& app, const AppServerOptions& options)
    : impl_(std::make_unique<Impl>(group_records_of(app), options)) {
    impl_->start_gatekeeper();
}

AppServer::AppServer(AppServer&&) noexcept = default;
AppServer& AppServer::operator=(AppServer&&) noexcept = default;
AppServer::~AppServer() = default;

bool AppServer::is_running() const {
    return !impl_->codex.has_ended() && !processes::is_ending(impl_->codex.id());
}

AppServerEndpoint AppServer::endpoint() const {
    return {impl_->gatekeeper->port(), impl_->token};
}

}  // namespace desktop_lib::commands::remote
