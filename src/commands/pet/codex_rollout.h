#pragma once

#include "bridge/commands.h"
#include "commands/codex/rollout/lifecycle.h"

// Tells the desktop pet which tasks Codex is running. While the pet is switched on, each start and
// end of a turn becomes an event for the pages.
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
