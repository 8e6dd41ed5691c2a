#include "commands/codex/tool/dev_tools_install.h"

#include <poll.h>
#include <signal.h>
#include <sys/stat.h>

#include "base/files.h"
#include "base/log.h"
#include "base/process.h"
#include "base/text.h"
#include "commands/codex/tool/dev_tools.h"
#include "commands/network/network_proxy/network_proxy.h"
#include "deployment.h"

namespace desktop_lib::commands::dev_tools {

using namespace std::chrono_literals;

namespace {

constexpr auto download_limit = 10min;
// Enough for a slow connection: the script downloads about 150 MB, and if it is ended, the next
// attempt has to download everything again.
constexpr auto script_limit = 2h;
constexpr auto failure_text = "Codex CLI 安装未成功，请稍后重试或按官方指引手动安装。";

enum class Stage { download, install, done };
constexpr auto json_names(Stage) {
    return std::array{json::named("download", Stage::download),
                      json::named("install", Stage::install), json::named("done", Stage::done)};
}

struct InstallProgress {
    std::string tool;
    Stage stage;
    std::optional<std::uint8_t> percent;
    std::optional<std::string> step;

    static constexpr std::string_view contract_name = "DevToolInstall";
    static constexpr auto fields = std::tuple{
        json::required("tool", &InstallProgress::tool),
        json::required("stage", &InstallProgress::stage),
        json::optional("percent", &InstallProgress::percent),
        json::optional("step", &InstallProgress::step),
    };
};
constexpr Event<InstallProgress> progress_event{"dev-tool-install"};

struct InstallLog {
    std::string tool;
    std::vector<std::string> lines;

    static constexpr std::string_view contract_name = "DevToolInstallLog";
    static constexpr auto fields = std::tuple{
        json::required("tool", &InstallLog::tool),
        json::required("lines", &InstallLog::lines),
    };
};
constexpr Event<InstallLog> log_event{"dev-tool-install-log"};

using Variables = std::map<std::string, std::optional<std::string>>;

// Returns environment variables that make a program use the same proxy for this address as Korvel
// does.
Variables proxy_variables(const std::string& url) {
    const auto proxy = network_proxy::proxy_for(url).url;
    Variables variables;
    for (const auto* name : {"HTTPS_PROXY", "HTTP_PROXY", "ALL_PROXY"}) {
        variables[name] = variables[text::lower_ascii(name)] =
            proxy.empty() ? std::nullopt : std::optional(proxy);
    }
    return variables;
}

// Removes the codes that a terminal uses for colours.
std::string plain(std::string_view line) {
    std::string result;
    for (std::size_t i = 0; i < line.size(); ++i) {
        if (line[i] != '\x1b') {
            result += line[i];
        } else if (i + 1 < line.size() && line[i + 1] == '[') {
            i = line.find_first_not_of("0123456789;?", i + 2);
            if (i == line.npos) break;
        }
    }
    return text::to_valid_utf8(result);
}

// Splits the output of a program into lines while it arrives.
class Lines {
 public:
    std::vector<std::string> add(std::string_view bytes) {
        rest_ += bytes;
        std::vector<std::string> lines;
        std::size_t start = 0;
        for (std::size_t end; (end = rest_.find_first_of("\r\n", start)) != rest_.npos;) {
            if (end > start)
                lines.push_back(plain(std::string_view(rest_).substr(start, end - start)));
            start = end + 1;
        }
        rest_.erase(0, start);
        return lines;
    }

 private:
    std::string rest_;
};

// Ends the program and everything that it has started. The program has a second to delete its
// temporary files.
void end(process::Child& child) {
    kill(-child.id(), SIGTERM);
    for (int i = 0; i < 50 && !child.has_ended(); ++i) std::this_thread::sleep_for(20ms);
    child.stop();
}

// Set when Korvel quits. An installer that went on would block the next one.
std::atomic<bool> quitting = false;

class Installation {
 public:
    Installation(App& app, std::string tool) : app_(app), tool_(std::move(tool)) {}

    // Runs a program and shows its output and errors on the page. Returns false if the program
    // fails, takes too long or is ended because Korvel quits. Processes that it leaves behind may
    // go on running.
    bool run(const std::vector<std::string>& words, const Variables& environment,
             std::chrono::milliseconds time_limit) {
        process::Command command{"/bin/bash", {"-c", "exec \"$@\" 2>&1", "bash"}, environment};
        command.arguments.insert(command.arguments.end(), words.begin(), words.end());
        process::Child child(command, process::Stdio::null, process::Stdio::pipe,
                             process::Stdio::null);
        child.stop_after(time_limit);
        Lines lines;
        std::array<char, 16 * 1024> block;
        // Read until the program has ended, not until the pipe closes, which other processes may
        // keep open. The last reads get the rest of the output.
        for (int last_reads = 4; last_reads > 0;) {
            if (quitting) {
                end(child);
                return false;
            }
            const bool ended = child.has_ended();
            pollfd output{.fd = child.output.number(), .events = POLLIN};
            const auto ready = poll(&output, 1, ended ? 0 : 100);
            if (ready == 0 && ended) break;
            if (ready <= 0) continue;
            const auto count = read(child.output.number(), block.data(), block.size());
            if (count <= 0) break;
            show(lines.add({block.data(), static_cast<std::size_t>(count)}));
            if (ended) --last_reads;
        }
        show(lines.add("\n"));
        return child.wait().succeeded();
    }

    void report(Stage stage, std::optional<std::string> step = std::nullopt) {
        app_.emit(progress_event, {.tool = tool_, .stage = stage, .step = std::move(step)});
    }

 private:
    void show(std::vector<std::string> lines) {
        constexpr std::string_view step = "==> ";
        for (const auto& line : lines) {
            if (line.starts_with(step)) report(Stage::install, line.substr(step.size()));
        }
        if (!lines.empty()) app_.emit(log_event, {tool_, std::move(lines)});
    }

    App& app_;
    const std::string tool_;
};

// Downloads the whole installation script before running it. Otherwise, an interrupted download
// could run half of the script.
bool install_codex(Installation& installation) {
    const auto url = deployment::outside(deployment::codex_install_script);
    const files::TemporaryFolder folder;
    const auto script = folder.path() / "install.sh";
    auto environment = proxy_variables(url);

    installation.report(Stage::download);
    const auto protocols = url.starts_with("https:") ? "=https" : "=http";
    const auto curl = process::find_program("curl");
    if (!curl) {
        throw Failure("安装 Codex CLI 需要 curl，这台电脑上没有。请先安装 curl，再重试。");
    }
    if (!installation.run(
            {"curl", "-fsSL", "--proto", protocols, "--proto-redir", protocols, "-o", script, url},
            environment, download_limit)) {
        return false;
    }

    installation.report(Stage::install);
    environment["CODEX_NON_INTERACTIVE"] = "1";
    // The script finds this `curl` first, which gives up if nothing arrives for five minutes.
    const auto patient_curl = folder.path() / "curl";
    files::write_atomic(patient_curl,
                        fmt::format("#!/bin/sh\nexec {} --speed-limit 1 --speed-time 300 \"$@\"\n",
                                    process::shell_word(*curl)));
    if (chmod(patient_curl.c_str(), 0700) != 0) throw SystemFailure(errno);
    environment["PATH"] = fmt::format("{}:{}", folder.path().native(), std::getenv("PATH"));
    return installation.run({"/bin/bash", script}, environment, script_limit) && codex_cli_path();
}

// Installs a tool with its maker's own script and reports the progress to the page. Only one
// installation can run at a time.
void install_dev_tool(App& app, const std::string& tool) {
    if (tool != "codexCli") throw Failure(failure_text);
    static std::mutex running;
    const std::unique_lock lock(running, std::try_to_lock);
    if (!lock) throw Failure("已有安装任务进行中,请等它完成后再试");

    Installation installation(app, tool);
    try {
        if (!install_codex(installation)) throw Failure(failure_text);
    } catch (const SystemFailure& failure) {
        log_line("[dev-tools] installation failed: {}", failure.message());
        throw Failure(failure_text);
    }
    installation.report(Stage::done);
}

}  // namespace

void on_exit(App&) {
    // Before Korvel ends, it waits a moment for running commands, such as the installation.
    quitting = true;
}

void add_install_commands(Commands& commands) {
    commands.in_background("install_dev_tool", install_dev_tool, "tool");
    commands.set_unexpected_error_text("install_dev_tool", "安装任务失败: {}");
    commands.event(progress_event);
    commands.event(log_event);
}

}  // namespace desktop_lib::commands::dev_tools
