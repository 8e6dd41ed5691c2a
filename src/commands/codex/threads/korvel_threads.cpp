#include "commands/codex/threads/korvel_threads.h"

#include "base/files.h"
#include "base/json/records.h"
#include "base/log.h"
#include "commands/codex/configuration/codex_config.h"
#include "commands/codex/configuration/relay_status.h"
#include "commands/codex/rollout/lifecycle.h"
#include "commands/codex/threads/terminal_server.h"

namespace desktop_lib::commands::codex_migrate {

using namespace std::chrono_literals;

namespace {

// What is known of a thread of Korvel's beside what Codex's database says.
struct Past {
    std::optional<std::string> provider;  // which it was adopted from
    // Its model on the other side, where the present provider doesn't have that.
    std::optional<std::string> model;

    static constexpr auto fields = std::tuple{
        json::left_out("provider", &Past::provider),
        json::left_out("model", &Past::model),
    };
};
using Pasts = std::map<std::string, Past>;

Path file_of(const Path& codex_home) {
    return codex_home / ".korvel-threads.json";
}

Pasts read_pasts(const Path& codex_home) {
    const auto text = files::read_if_exists(file_of(codex_home));
    try {
        return text ? json::read<Pasts>(*text) : Pasts();
    } catch (const Failure& failure) {
        // Then they go to the present provider, and the user can adopt them again.
        log_line("[codex-threads] where threads came from is lost: {}", failure.message());
        return {};
    }
}

// Notes that these threads are Korvel's, and the models that the moves replace.
void remember(const Path& codex_home, const std::vector<Move>& moves, bool adopted) {
    static std::mutex one_at_a_time;
    const std::scoped_lock alone(one_at_a_time);
    auto pasts = read_pasts(codex_home);
    for (const auto& [thread, provider, model] : moves) {
        auto& past = pasts[thread.id];
        if (adopted) past.provider = thread.provider;
        past.model = model == thread.model ? std::nullopt : thread.model;
    }
    files::write_atomic(file_of(codex_home), json::to_text(pasts));
}

// ---- Where to

bool has_provider(const toml::Document& config, const std::string& id) {
    constexpr std::string_view built_in[] = {"openai", "ollama", "lmstudio", "amazon-bedrock"};
    return std::ranges::find(built_in, id) != std::end(built_in) ||
           config.root()["model_providers"][id].exists();
}

std::vector<Move> moves_back(const Path& database, const Pasts& pasts) {
    json::Array ids;
    for (const auto& [id, past] : pasts) ids.push_back(id);
    std::vector<Move> moves;
    for (auto& thread :
         find_threads(database, "model_provider <> ?1 and id in (select value from json_each(?2))",
                      {our_provider, json::write(ids)})) {
        const auto& past = pasts.at(thread.id);
        auto model = past.model ? past.model : thread.model;
        moves.push_back({std::move(thread), std::string(our_provider), std::move(model)});
    }
    return moves;
}

std::vector<Move> moves_away(const Path& codex_home, const Path& database,
                             const toml::Document& config, const Pasts& pasts) {
    auto threads = find_threads(database, "model_provider = ?1", {our_provider});
    if (threads.empty()) return {};
    const auto present = config.root()["model_provider"].string().value_or("openai");
    const auto models = current_models(codex_home);
    std::vector<Move> moves;
    for (auto& thread : threads) {
        const auto found = pasts.find(thread.id);
        const auto past = found == pasts.end() ? Past() : found->second;
        const bool goes_home = past.provider && has_provider(config, *past.provider);
        auto model = models.instead_of(past.model ? past.model : thread.model);
        moves.push_back(
            {std::move(thread), goes_home ? *past.provider : present, std::move(model)});
    }
    return moves;
}

// Gives those that have to wait until Codex closes them.
std::vector<std::string> settle() {
    static std::mutex one_at_a_time;
    const std::scoped_lock alone(one_at_a_time);
    const auto codex_home = codex::codex_dir();
    const auto database = thread_database(codex_home);
    // The service has never been on where no copy of Codex's files was made.
    if (!database || !files::is_folder(codex_home / ".korvel-backups")) return {};

    const auto config = codex_config::read().value_or(toml::Document());
    const auto pasts = read_pasts(codex_home);
    std::vector<Move> moves;
    if (codex::relay_currently_applied()) {
        moves = moves_back(*database, pasts);
    } else if (!has_provider(config, std::string(our_provider))) {
        moves = moves_away(codex_home, *database, config, pasts);
    }
    if (moves.empty()) return {};

    const auto moved = move_threads(
        codex_home, *database, std::move(moves),
        {.backup = "state-before-service-switch",
         .most_backups = 3,
         .remember = [&](const std::vector<Move>& moves) { remember(codex_home, moves, false); }});
    if (moved.problem) throw Failure(*moved.problem);
    return moved.open;
}

std::vector<std::string> settle_or_log() {
    try {
        return settle();
    } catch (const Failure& failure) {
        log_line("[codex-threads] conversations stay with their provider: {}", failure.message());
        return {};
    }
}

Wakeup& some_are_open() {
    static Wakeup wakeup;
    return wakeup;
}

bool all_are_open(const std::vector<std::string>& threads) {
    const auto codex_home = codex::codex_dir();
    return std::ranges::all_of(threads, [&](const auto& id) { return is_open(codex_home, id); });
}

bool any_works(const Path& codex_home, const std::vector<std::string>& ids) {
    const auto database = thread_database(codex_home);
    if (!database) return false;
    const auto threads =
        find_threads(*database, "id in (select value from json_each(?1))", {json::to_text(ids)});
    return std::ranges::any_of(threads, [](const Thread& thread) {
        const auto latest = codex_rollout::latest_lifecycle_event(thread.rollout_path, thread.id);
        return latest && latest->event &&
               latest->event->kind == codex_rollout::RolloutKind::task_started;
    });
}

// Whether the terminal's server has one of them open and can be away for a moment.
bool terminal_server_can_rest(const std::vector<std::string>& threads) {
    const auto codex_home = codex::codex_dir();
    auto held = threads_in_terminal_server(codex_home);
    const auto waits = [&](const std::string& id) {
        return std::ranges::find(threads, id) != threads.end();
    };
    if (std::ranges::none_of(held, waits)) return false;
    // What works through a service that was switched off waits for it in vain.
    if (!codex::relay_currently_applied()) std::erase_if(held, waits);
    return !any_works(codex_home, held);
}

// Gives those that still have to wait.
std::vector<std::string> look_again(std::vector<std::string> open, bool at_terminal_server) {
    if (!all_are_open(open)) return settle_or_log();
    if (!at_terminal_server) return open;
    try {
        if (terminal_server_can_rest(open)) {
            without_terminal_server(codex::codex_dir(), [&] { open = settle_or_log(); });
        }
    } catch (const Failure& failure) {
        log_line("[codex-threads] {}", failure.message());
    }
    return open;
}

}  // namespace

void remember_adopted(const Path& codex_home, const std::vector<Move>& moves) {
    remember(codex_home, moves, true);
}

void settle_threads() {
    if (!settle_or_log().empty()) some_are_open().notify();
}

Task<void> follow_codex() {
    // Whoever starts Codex again at once finds them where they belong.
    constexpr auto pause = 250ms;
    for (;;) {
        co_await some_are_open().wait();
        auto open = co_await blocking(settle_or_log);
        for (int look = 0; !open.empty(); ++look) {
            co_await sleep_for(pause);
            // Whether it works stands in files that may be long: that is asked every five seconds.
            const bool at_terminal_server = look % 20 == 0;
            open = co_await blocking([&] { return look_again(open, at_terminal_server); });
        }
    }
}

}  // namespace desktop_lib::commands::codex_migrate
