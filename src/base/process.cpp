#include "base/process.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <condition_variable>
#include <mutex>
#include <thread>

#include "base/blocking.h"
#include "base/open_files.h"
#include "base/text.h"

namespace korvel::process {

namespace {

void check(int error_number) {
    if (error_number != 0) throw SystemFailure(error_number);
}

struct Pipe {
    Descriptor read_end, write_end;
};

Pipe make_pipe() {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) throw SystemFailure(errno);
    return {Descriptor(ends[0]), Descriptor(ends[1])};
}

// Describes how a child starts: its standard streams, its signals and its process group.
class SpawnPlan {
 public:
    SpawnPlan() {
        check(posix_spawn_file_actions_init(&actions));
        check(posix_spawnattr_init(&attributes));

        sigset_t none, default_again;
        sigemptyset(&none);
        // We ignore SIGPIPE, and children inherit that unless it is reset.
        sigemptyset(&default_again);
        sigaddset(&default_again, SIGPIPE);
        posix_spawnattr_setsigmask(&attributes, &none);
        posix_spawnattr_setsigdefault(&attributes, &default_again);
        posix_spawnattr_setpgroup(&attributes, 0);
        posix_spawnattr_setflags(
            &attributes, POSIX_SPAWN_SETPGROUP | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
    }
    SpawnPlan(const SpawnPlan&) = delete;
    ~SpawnPlan() {
        posix_spawn_file_actions_destroy(&actions);
        posix_spawnattr_destroy(&attributes);
    }

    // Connects a standard stream of the child. For a pipe, returns our end of it.
    Descriptor connect(int stream, Stdio kind) {
        if (kind == Stdio::inherit) return {};
        const bool is_input = stream == STDIN_FILENO;
        if (kind == Stdio::null) {
            check(posix_spawn_file_actions_addopen(&actions, stream, "/dev/null",
                                                   is_input ? O_RDONLY : O_WRONLY, 0));
            return {};
        }
        auto [read_end, write_end] = make_pipe();
        auto& theirs = theirs_.emplace_back(std::move(is_input ? read_end : write_end));
        check(posix_spawn_file_actions_adddup2(&actions, theirs.number(), stream));
        return std::move(is_input ? write_end : read_end);
    }

    posix_spawn_file_actions_t actions;
    posix_spawnattr_t attributes;

 private:
    std::deque<Descriptor> theirs_;
};

std::vector<std::string> environment_with(
    const std::map<std::string, std::optional<std::string>>& changes) {
    std::vector<std::string> result;
    for (auto** entry = environ; *entry; ++entry) {
        const std::string_view variable = *entry;
        if (!changes.contains(std::string(variable.substr(0, variable.find('='))))) {
            result.emplace_back(variable);
        }
    }
    for (const auto& [name, value] : changes) {
        if (value) result.push_back(name + "=" + *value);
    }
    return result;
}

// Throws if the text contains a zero byte, because the system would ignore everything after it.
void check_whole(std::string_view text) {
    if (text.contains('\0')) throw SystemFailure(std::errc::invalid_argument);
}

std::vector<char*> pointers_to(std::vector<std::string>& texts) {
    std::vector<char*> pointers;
    for (auto& text : texts) {
        check_whole(text);
        pointers.push_back(text.data());
    }
    pointers.push_back(nullptr);
    return pointers;
}

constexpr std::size_t block_size = 64 * 1024;

// Reads what has arrived, without waiting. Keeps at most `limit` bytes of the stream in `content`.
// Returns after `at_most` bytes, because a program may write without end. Returns false at the end
// of the stream.
bool read_available(const Descriptor& stream, std::string& content, std::size_t limit,
                    std::size_t at_most) {
    std::array<char, block_size> block;
    for (std::size_t total = 0; total < at_most;) {
        const auto count = read(stream.number(), block.data(), block.size());
        if (count == 0) return false;
        if (count < 0 && errno != EINTR) return errno == EAGAIN;
        if (count < 0) continue;
        total += count;
        content.append(block.data(), std::min<std::size_t>(count, limit - content.size()));
    }
    return true;
}

}  // namespace

std::vector<std::filesystem::path> path_folders() {
    std::vector<std::filesystem::path> folders;
    const auto* variable = std::getenv("PATH");
    for (const auto folder : text::split(variable ? variable : "", ":")) {
        if (!folder.empty()) folders.emplace_back(folder);
    }
    return folders;
}

std::optional<std::filesystem::path> find_program(const std::string& name) {
    for (const auto& folder : path_folders()) {
        const auto program = folder / name;
        std::error_code error;
        if (std::filesystem::is_regular_file(program, error) &&
            access(program.c_str(), X_OK) == 0) {
            return program;
        }
    }
    return std::nullopt;
}

std::string shell_word(const std::string& text) {
    std::string word = "'";
    for (const char c : text) {
        if (c == '\'') {
            word += R"('\'')";
        } else {
            word += c;
        }
    }
    return word + "'";
}

void kill_process_group(pid_t group) {
    // `kill` takes -0 for our own group and -1 for all processes.
    if (group <= 1) return;
    ::kill(-group, SIGTERM);
    ::kill(-group, SIGKILL);
}

// ---- Child

// Ends a process group after a time limit. Disarm it before the group's first process is reaped:
// after that, other processes may get its id.
class Child::Watchdog {
 public:
    Watchdog(pid_t group, std::chrono::milliseconds limit)
        : thread_([this, group, limit](const std::stop_token& disarmed) {
              std::unique_lock lock(mutex_);
              wake_.wait_for(lock, disarmed, limit, [] { return false; });
              if (disarmed.stop_requested()) return;
              kill_process_group(group);
          }) {}
    ~Watchdog() { disarm(); }

    // Once this returns, the watchdog doesn't end anything.
    void disarm() {
        thread_.request_stop();
        if (thread_.joinable()) thread_.join();
    }

 private:
    std::mutex mutex_;
    std::condition_variable_any wake_;
    std::jthread thread_;
};

Child::Child(const Command& command, Stdio input_kind, Stdio output_kind, Stdio errors_kind) {
    check_may_block(command.program);
    // Ignore SIGPIPE, so that writing to a program that has ended is an error and doesn't end this
    // process.
    static const auto ignored = signal(SIGPIPE, SIG_IGN);
    static_cast<void>(ignored);

    SpawnPlan plan;
    input = plan.connect(STDIN_FILENO, input_kind);
    output = plan.connect(STDOUT_FILENO, output_kind);
    errors = plan.connect(STDERR_FILENO, errors_kind);
    int next = STDERR_FILENO + 1;
    // `descriptors` is in ascending order, so no number is overwritten before it has been copied.
    for (const int number : command.descriptors) {
        check(posix_spawn_file_actions_adddup2(&plan.actions, number, next++));
    }
    // Close all other files, because libraries open some that the child would inherit.
    check(posix_spawn_file_actions_addclosefrom_np(&plan.actions, next));
    if (!command.folder.empty()) {
        check_whole(command.folder.native());
        check(posix_spawn_file_actions_addchdir_np(&plan.actions, command.folder.c_str()));
    }

    std::vector<std::string> arguments{command.program};
    arguments.insert(arguments.end(), command.arguments.begin(), command.arguments.end());
    auto environment = environment_with(command.environment);
    check(posix_spawnp(&id_, command.program.c_str(), &plan.actions, &plan.attributes,
                       pointers_to(arguments).data(), pointers_to(environment).data()));
    open_files::lower_limit_again(id_);
}

Child::Child(Child&& other) noexcept
    : input(std::move(other.input)),
      output(std::move(other.output)),
      errors(std::move(other.errors)),
      id_(std::exchange(other.id_, 0)),
      exit_(other.exit_),
      watchdog_(std::move(other.watchdog_)) {}

Child& Child::operator=(Child&& other) noexcept {
    std::swap(input, other.input);
    std::swap(output, other.output);
    std::swap(errors, other.errors);
    std::swap(id_, other.id_);
    std::swap(exit_, other.exit_);
    std::swap(watchdog_, other.watchdog_);
    return *this;
}

Child::~Child() {
    if (id_ != 0) stop();
}

bool Child::has_ended() const {
    if (exit_) return true;
    siginfo_t info{};
    return waitid(P_PID, id_, &info, WEXITED | WNOHANG | WNOWAIT) != 0 || info.si_pid != 0;
}

Exit Child::wait() {
    if (exit_) return *exit_;
    siginfo_t info{};
    while (waitid(P_PID, id_, &info, WEXITED | WNOWAIT) != 0 && errno == EINTR) {
    }
    // Disarm the watchdog before `waitpid`: afterwards, another process may get this id, and the
    // watchdog would end that process.
    if (watchdog_) watchdog_->disarm();
    int status = 0;
    waitpid(id_, &status, 0);
    exit_ = Exit{WIFEXITED(status) ? std::optional(WEXITSTATUS(status)) : std::nullopt};
    return *exit_;
}

void Child::kill() {
    if (!exit_) kill_process_group(id_);
}

Exit Child::stop() {
    kill();
    return wait();
}

void Child::stop_after(std::chrono::milliseconds limit) {
    if (!exit_) watchdog_ = std::make_unique<Watchdog>(id_, limit);
}

// ---- Running to the end

Result run(const Command& command, std::chrono::milliseconds time_limit, std::size_t output_limit) {
    const auto deadline = std::chrono::steady_clock::now() + time_limit;
    Child child(command, Stdio::null, Stdio::pipe, Stdio::pipe);
    const Descriptor end(static_cast<int>(syscall(SYS_pidfd_open, child.id(), 0)));
    if (!end) throw SystemFailure(errno);

    Result result;
    struct Stream {
        Descriptor& pipe;
        std::string& content;
    };
    constexpr std::size_t largest_pipe = 1024 * 1024;
    const Stream streams[] = {{child.output, result.output}, {child.errors, result.errors}};
    for (const auto& stream : streams) fcntl(stream.pipe.number(), F_SETFL, O_NONBLOCK);

    // Wait for the end of the program, not of its pipes: processes that it has started may keep
    // them open.
    while (!child.has_ended()) {
        const auto rest = std::chrono::ceil<std::chrono::milliseconds>(
            deadline - std::chrono::steady_clock::now());
        if (rest.count() <= 0) {
            result.timed_out = true;
            child.stop();
            break;
        }
        // `poll` ignores pipes that are closed, because their number is negative.
        std::array<pollfd, 3> waiting{pollfd{child.output.number(), POLLIN, 0},
                                      pollfd{child.errors.number(), POLLIN, 0},
                                      pollfd{end.number(), POLLIN, 0}};
        poll(waiting.data(), waiting.size(),
             static_cast<int>(std::min<std::int64_t>(rest.count(), 3'600'000)));
        for (const auto& [pipe, content] : streams) {
            if (pipe && !read_available(pipe, content, output_limit, block_size)) pipe.close();
        }
    }
    for (const auto& [pipe, content] : streams) {
        if (pipe) read_available(pipe, content, output_limit, largest_pipe);
    }
    result.exit = child.wait();
    return result;
}

void detach(Child child) {
    std::thread([child = std::move(child)]() mutable { child.wait(); }).detach();
}

void start_detached(const Command& command) {
    detach(Child(command, Stdio::null, Stdio::null, Stdio::null));
}

}  // namespace korvel::process
