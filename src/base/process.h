#pragma once

#include <sys/types.h>

#include <chrono>
#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/descriptor.h"
#include "base/failure.h"

// Starts other programs, exchanges data with them and ends them. Everything here blocks, and throws
// a SystemFailure if the program can't be started.
namespace korvel::process {

enum class Stdio { null, pipe, inherit };

struct Command {
    std::string program;  // A path, or a name that is looked up in $PATH.
    std::vector<std::string> arguments;
    // Variables that differ from our own environment. Without a value, a variable is removed.
    std::map<std::string, std::optional<std::string>> environment;
    std::filesystem::path folder;  // Empty: our working folder.
    std::set<int> descriptors;     // Open files that the program inherits as 3, 4 …
};

// Returns the folders in $PATH, in their order.
std::vector<std::filesystem::path> path_folders();
// Returns the path of the program that $PATH finds for this name, or nothing.
std::optional<std::filesystem::path> find_program(const std::string& name);

// Quotes the text, so that a shell reads it as one word.
std::string shell_word(const std::string& text);

struct Exit {
    std::optional<int> status;  // Nothing if a signal has ended the program.

    bool succeeded() const { return status == 0; }
};

struct Result {
    Exit exit;
    std::string output, errors;  // May contain invalid UTF-8.
    bool timed_out = false;
};

// Runs a program without input and waits until it ends. After the time limit, ends it and
// everything that it has started. Output and errors are cut at `output_limit` bytes each.
Result run(const Command& command, std::chrono::milliseconds time_limit,
           std::size_t output_limit = 1024 * 1024);

// Ends all processes in a group that a Child has created. Never use the program "kill" for this:
// given a negative id, Debian's version ends every process of the machine.
void kill_process_group(pid_t group);

// A running program in its own process group. The destructor ends the program and everything that
// it has started.
class Child {
 public:
    Child(const Command& command, Stdio input, Stdio output, Stdio errors);
    Child(Child&& other) noexcept;
    Child& operator=(Child&& other) noexcept;
    ~Child();

    // Returns the id of the process, which is also the id of its group.
    pid_t id() const { return id_; }
    // Returns whether the program has ended. Its id stays reserved, so that the group can still be
    // ended.
    bool has_ended() const;
    // Waits until the program ends by itself. Processes that it has started may go on running.
    Exit wait();
    // Ends the whole group, and waits for the end of the program.
    Exit stop();
    // Like `stop`, but doesn't wait.
    void kill();

    // Ends the group after `limit`, so that callers don't wait forever for its output or its end.
    void stop_after(std::chrono::milliseconds limit);

    // Our ends of the pipes, for streams that are a Stdio::pipe.
    Descriptor input, output, errors;

 private:
    class Watchdog;

    pid_t id_ = 0;
    std::optional<Exit> exit_;
    std::unique_ptr<Watchdog> watchdog_;
};

// Lets the program run on, even after this process has ended.
void detach(Child child);
void start_detached(const Command& command);

}  // namespace korvel::process
