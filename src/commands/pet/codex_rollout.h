#pragma once

#include "bridge/commands.h"
#include "commands/codex/rollout/lifecycle.h"

// Tells which Codex tasks run at the moment, for the desktop pet: while it is on, every new start
// and end of a turn goes out as an event.
namespace desktop_lib::codex_rollout {

void add_commands(Commands& commands);
void on_start(App& app);

// What the files of the sessions folder tell since the last look.
class RolloutWatcher {
 public:
    explicit RolloutWatcher(std::filesystem::path sessions) : sessions_(std::move(sessions)) {}

    // Reads on where the last look ended.
    std::vector<RolloutEvent> poll(std::int64_t now_ms);
    // Begins anew: gives the start of every task that runs now.
    std::vector<RolloutEvent> reseed(std::int64_t now_ms);

 private:
    std::filesystem::path sessions_;
    std::map<std::filesystem::path, std::uint64_t> offsets_;  // up to where each file was read
};

}  // namespace desktop_lib::codex_rollout
