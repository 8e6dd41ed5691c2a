#pragma once

#include "bridge/commands.h"
#include "commands/codex/rollout/lifecycle.h"

// Watches Codex's tasks for the desktop pet, a small figure that shows their progress. While the
// user has the pet switched on, pages get an event whenever Codex starts or ends a task.
namespace desktop_lib::codex_rollout {

void add_commands(Commands& commands);
void on_start(App& app);

// Finds the starts and ends of turns in the files of Codex's sessions folder.
class RolloutWatcher {
 public:
    explicit RolloutWatcher(std::filesystem::path sessions) : sessions_(std::move(sessions)) {}

    // Returns the events since the last call.
    std::vector<RolloutEvent> poll(std::int64_t now_ms);
    // Discards the state and reads the files anew. Returns the start of every task that is running.
    std::vector<RolloutEvent> reseed(std::int64_t now_ms);

 private:
    std::filesystem::path sessions_;
    std::map<std::filesystem::path, std::uint64_t> offsets_;  // How far each file was read.
};

}  // namespace desktop_lib::codex_rollout
