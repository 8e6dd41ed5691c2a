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

// Other programs: running them, talking to them, ending them. Everything here blocks, and fails
// with a SystemFailure when the program can't be started.
namespace korvel::process {

enum class Stdio { null, pipe, inherit };

struct Command {
    std::string program;  // a path, or a name that is looked up in $PATH
    std::vector<std::string> arguments;
    // What differs from our own environment; nothing removes a variable.
    std::map<std::string, std::optional<std::string>> environment;
    std::filesystem::path folder;  // empty: our own
    std::set<int> descriptors;     // what it gets beside its standard streams
};

// The folders that $PATH names, in their order.
std::vector<std::filesystem::path> path_folders();
// Where $PATH finds a program of that name; nothing when it doesn't.
std::optional<std::filesystem::path> find_program(const std::string& name);

// The text as one word of a shell's command line.
std::string shell_word(const std::string& text);

struct Exit {
    std::optional<int> status;  // absent when a signal has ended it

    bool succeeded() const { return status == 0; }
};

struct Result {
    Exit exit;
    std::string output, errors;  // bytes: text::to_valid_utf8 makes them text
    bool timed_out = false;
};

// Runs a program to its end without input. At the time limit it is ended with all its children.
// Of the output and the errors, what goes beyond the limit is dropped.
Result run(const Command& command, std::chrono::milliseconds time_limit,
           std::size_t output_limit = 1024 * 1024);

// Ends a process and all that it has started, in a group that we made with a Child. Never use the
// program "kill" for it: Debian's takes a negative id for every process of the machine.
void kill_process_group(pid_t group);

// A running program in a process group of its own. It ends with this object, and so does all that
// it has started.
class Child {
 public:
    Child(const Command& command, Stdio input, Stdio output, Stdio errors);
    Child(Child&& other) noexcept;
    Child& operator=(Child&& other) noexcept;
    ~Child();

    // Of the process and of its group.
    pid_t id() const { return id_; }
    // Doesn't free the id, so the group can still be ended.
    bool has_ended() const;
    // Waits until the program ends by itself. What it has started may run on.
    Exit wait();
    // Ends the whole group.
    Exit stop();
    // The same without waiting until it is gone.
    void kill();

    // Stops the group after so long, for callers that wait for its output or its end.
    void stop_after(std::chrono::milliseconds limit);

    // Our ends of the pipes that were asked for.
    Descriptor input, output, errors;

 private:
    class Watchdog;

    pid_t id_ = 0;
    std::optional<Exit> exit_;
    std::unique_ptr<Watchdog> watchdog_;
};

// Lets the program go on by itself, also after our end.
void detach(Child child);
void start_detached(const Command& command);

}  // namespace korvel::process
