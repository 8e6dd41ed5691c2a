#include "commands/codex/threads/korvel_threads.h"

#include "base/files.h"
#include "base/json/records.h"
#include "base/log.h"
#include "base/times.h"
#include "commands/codex/configuration/codex_config.h"
#include "commands/codex/configuration/relay_status.h"
#include "commands/codex/rollout/lifecycle.h"
#include "commands/codex/rollout/readable_history.h"
#include "commands/codex/rollout/rollout_file.h"
#include "commands/codex/threads/stand_in.h"
#include "commands/codex/threads/terminal_server.h"

namespace desktop_lib::commands::codex_migrate {

using namespace std::chrono_literals;

namespace {

// What is known of a thread of Korvel's beside what Codex's database says.
struct Past {
    std::optional<std::string> provider;  // which it was adopted from
    // The last ones that it had without Korvel and with it, where the other side doesn't know them.
    std::optional<std::string> own_model, korvel_model;
    // It was open when it moved: what a turn wrote after that still speaks to the other side.
    bool was_open = false;

    static constexpr auto fields = std::tuple{
        json::left_out("provider", &Past::provider),
        json::left_out("ownModel", &Past::own_model),
        json::left_out("korvelModel", &Past::korvel_model),
        json::defaulted("wasOpen", &Past::was_open),
    };
};

struct Memory {
    // A server of Codex's terminals that runs since before may work with another provider. 0: none
    // does.
    std::int64_t switched_at_ms = 0;
    // Since when threads of the name "custom" are Korvel's. 0: none are any more.
    std::int64_t took_name_at_ms = 0;
    std::map<std::string, Past> threads;

    static constexpr auto fields = std::tuple{
        json::defaulted("switchedAtMs", &Memory::switched_at_ms),
        json::defaulted("tookNameAtMs", &Memory::took_name_at_ms),
        json::defaulted("threads", &Memory::threads),
    };
};

Memory read_memory(const Path& codex_home) {
    const auto text = files::read_if_exists(codex_home / ".korvel-threads.json");
    try {
        return text ? json::read<Memory>(*text) : Memory();
    } catch (const Failure& failure) {
        // Then they go to the present provider, and the user can adopt them again.
        log_line("[codex-threads] where threads came from is lost: {}", failure.message());
        return {};
    }
}

void change_memory(const Path& codex_home, const std::function<void(Memory&)>& change) {
    static std::mutex one_at_a_time;
    const std::scoped_lock alone(one_at_a_time);
    auto memory = read_memory(codex_home);
    const auto before = json::to_text(memory);
    change(memory);
    const auto after = json::to_text(memory);
    if (after != before) files::write_atomic(codex_home / ".korvel-threads.json", after);
}

// Notes that these threads are Korvel's, and the models that the moves replace.
void remember(const Path& codex_home, const std::vector<Move>& moves, bool adopted) {
    change_memory(codex_home, [&](Memory& memory) {
        for (const auto& [thread, provider, model, is_open, keeps_file] : moves) {
            auto& past = memory.threads[thread.id];
            past.was_open = is_open;
            if (adopted) past.provider = thread.provider;
            // From there it comes back to Korvel, not to the user's own of that name.
            if (past.provider == our_provider && provider != our_provider) past.provider.reset();
            if (adopted || model != thread.model) {
                const bool comes =
                    adopted || (provider == our_provider && thread.provider != our_provider);
                (comes ? past.own_model : past.korvel_model) = thread.model;
            }
        }
    });
}

// ---- Where to

// Korvel's threads that others than this provider have now.
std::vector<Thread> threads_elsewhere(const Path& database, const Memory& memory,
                                      std::string_view provider) {
    json::Array ids;
    for (const auto& [id, past] : memory.threads) ids.push_back(id);
    return find_threads(database,
                        "model_provider <> ?1 and id in (select value from json_each(?2))",
                        {provider, json::write(ids)});
}

std::vector<Move> moves_back(const Path& database, const Memory& memory) {
    std::vector<Move> moves;
    for (auto& thread : threads_elsewhere(database, memory, our_provider)) {
        const auto& past = memory.threads.at(thread.id);
        auto model = past.korvel_model ? past.korvel_model : thread.model;
        moves.push_back({std::move(thread), std::string(our_provider), std::move(model)});
    }
    return moves;
}

Past past_of(const Memory& memory, const Thread& thread) {
    const auto found = memory.threads.find(thread.id);
    return found == memory.threads.end() ? Past() : found->second;
}

// Whether a provider of the user's own has the name.
bool is_name_taken(const toml::Document& config) {
    return config.root()["model_providers"][our_provider].exists() && !has_stand_in(config);
}

// Whether the threads of that name are its own, too.
bool is_name_given_back(const toml::Document& config, const Memory& memory) {
    return is_name_taken(config) && memory.took_name_at_ms == 0;
}

// Whether Codex still has any open that it had open when they moved.
bool any_is_left_open(const Path& codex_home, const Memory& memory) {
    return std::ranges::any_of(memory.threads, [&](const auto& entry) {
        return entry.second.was_open && is_open(codex_home, entry.first);
    });
}

bool is_written_since(const Thread& thread, std::int64_t time_ms) {
    const auto file = codex_rollout::stored_rollout(thread.rollout_path);
    return codex_rollout::modified_ms(file).value_or(0) >= time_ms;
}

std::vector<Move> moves_away(const Path& codex_home, const Path& database,
                             const toml::Document& config, const Memory& memory) {
    const auto present = config.root()["model_provider"].string().value_or("openai");
    const bool stands_in = has_stand_in(config);
    const auto korvels = is_name_given_back(config, memory) ? "" : our_provider;
    // Else the threads of that name are the user's own, though his provider may be out of sight: in
    // a profile, for instance.
    const bool has_name = stands_in || memory.took_name_at_ms != 0;
    std::vector<Move> moves;
    for (auto& thread : find_threads(database, "model_provider = ?1", {korvels})) {
        const auto past = past_of(memory, thread);
        const auto& home = past.provider;
        if (!has_name && (!home || home == our_provider)) continue;
        // Korvel had no part in these: only their model goes back.
        if (home == our_provider && !is_written_since(thread, memory.took_name_at_ms)) {
            if (past.own_model && past.own_model != thread.model) {
                moves.push_back({.thread = std::move(thread),
                                 .provider = *home,
                                 .model = past.own_model,
                                 .keeps_file = true});
            }
            continue;
        }
        const bool is_there = home && codex_config::has_provider(config, *home) &&
                              !(home == our_provider && stands_in);
        moves.push_back({std::move(thread), is_there ? *home : present});
    }
    // A Codex that was open at the switch notes the model that it knows with each message, later
    // without the provider.
    for (auto& thread : threads_elsewhere(database, memory, korvels)) {
        const auto& past = memory.threads.at(thread.id);
        const bool has_our_model = past.korvel_model && thread.model == past.korvel_model;
        if (has_our_model && (stands_in || past.was_open)) {
            moves.push_back({thread, thread.provider});
        } else if (past.was_open && !is_open(codex_home, thread.id)) {
            moves.push_back({thread, thread.provider, thread.model});
        }
    }
    return moves;
}

void choose_own_models(const Path& codex_home, const toml::Document& config, const Memory& memory,
                       std::vector<Move>& moves) {
    const auto models = current_models(codex_home);
    for (auto& [thread, provider, model, is_open, keeps_file] : moves) {
        if (model) continue;
        const auto past = past_of(memory, thread);
        model = past.own_model ? past.own_model : thread.model;
        if (!config.root()["model_providers"][provider].exists()) {
            model = models.instead_of(model);
        } else if (!(past.provider ? past.provider == provider : past.own_model.has_value()) &&
                   !models.target.empty()) {
            // Codex's list says nothing about a provider of the user's own.
            model = models.target;
        }
    }
}

// Each conversation counts for itself. What stays as it is goes on with the service that it had.
void change_histories(const std::vector<Move>& moves,
                      const std::function<void(const Path&)>& change) {
    for (const auto& move : moves) {
        if (move.keeps_file) continue;
        const Path rollout = move.thread.rollout_path;
        try {
            codex_rollout::unpack(rollout);
            if (!files::is_file(rollout)) continue;
            // What a turn still writes belongs to the provider that Codex knows.
            if (!move.is_open) codex_rollout::change_settings(rollout, move.provider, move.model);
            change(rollout);
        } catch (const std::exception& failure) {
            log_once(fmt::format("{} keeps its history: {}", move.thread.id, reason_of(failure)));
        }
    }
}

void make(const Path& codex_home, const Path& database, std::vector<Move> moves) {
    if (moves.empty()) return;
    const auto moved = move_threads(
        codex_home, database, std::move(moves),
        {.remember = [&](const auto& done) { remember(codex_home, done, false); }, .patience = 1s});
    if (moved.problem) throw Failure(*moved.problem);
}

void give_name_back(const Path& codex_home) {
    change_memory(codex_home, [](Memory& memory) { memory.took_name_at_ms = 0; });
}

// These give whether some will follow later.
bool settle_with_korvel(const Path& codex_home, const Path& database, const Memory& memory) {
    // Before anything else: a Codex that was open at the switch notes the provider that it knows
    // with what is said there.
    const bool is_open = any_is_left_open(codex_home, memory);
    auto moves = moves_back(database, memory);
    const auto waiting = keep_possible(codex_home, moves);
    change_histories(moves, codex_rollout::restore_history);
    make(codex_home, database, moves);
    if (waiting > 0 || !moves.empty() || is_open) return true;
    // Whoever opens them from now on knows Korvel's provider.
    change_memory(codex_home, [](Memory& memory) {
        for (auto& [id, past] : memory.threads) past.was_open = false;
    });
    return false;
}

bool settle_without_korvel(const Path& codex_home, const Path& database, const Memory& memory) {
    const auto config = codex_config::read().value_or(toml::Document());
    const bool is_own = is_name_taken(config);
    // Before anything else: what Codex notes until it is closed is still to come.
    const bool is_open = is_name_given_back(config, memory) ? any_is_left_open(codex_home, memory)
                                                            : any_is_open(codex_home);
    auto moves = moves_away(codex_home, database, config, memory);
    const auto waiting = keep_possible(codex_home, moves);
    if (!has_stand_in(config) && (waiting > 0 || !moves.empty())) add_stand_in();
    if (!moves.empty()) choose_own_models(codex_home, config, memory, moves);
    change_histories(moves, [](const Path& rollout) {
        codex_rollout::make_history_readable(rollout, our_provider);
    });
    // Moving waits for the disk, too, and Codex can't open every conversation meanwhile: so most of
    // it comes before.
    if (!moves.empty()) files::flush_disk(codex_home);
    make(codex_home, database, std::move(moves));
    // Codex goes on with the provider that it knows, and may begin other threads with it.
    if (!is_own && (waiting > 0 || is_open)) return true;
    remove_stand_in();
    give_name_back(codex_home);
    return is_open;
}

bool settle() {
    const auto codex_home = codex::codex_dir();
    // The service has never been on where no copy of Codex's files was made.
    if (!files::is_folder(codex_home / ".korvel-backups")) return false;
    const auto database = thread_database(codex_home);
    const bool is_on = codex::relay_currently_applied();
    if (!database) {
        if (!is_on) give_name_back(codex_home);
        return false;
    }
    const auto memory = read_memory(codex_home);
    return is_on ? settle_with_korvel(codex_home, *database, memory)
                 : settle_without_korvel(codex_home, *database, memory);
}

// ---- The terminal's server

bool any_works(const std::vector<Thread>& threads) {
    return std::ranges::any_of(threads, [](const Thread& thread) {
        const auto latest = codex_rollout::latest_lifecycle_event(thread.rollout_path, thread.id);
        return latest && latest->event &&
               latest->event->kind == codex_rollout::RolloutKind::task_started;
    });
}

void note_switch_at(const Path& codex_home, std::int64_t time_ms) {
    change_memory(codex_home, [&](Memory& memory) { memory.switched_at_ms = time_ms; });
}

// Nothing when it has begun after the switch.
std::optional<TerminalServer> old_terminal_server(const Path& codex_home) {
    auto server = terminal_server(codex_home);
    const bool is_old = server && server->started_ms <= read_memory(codex_home).switched_at_ms;
    return is_old ? std::move(server) : std::nullopt;
}

// Lets its threads follow the switch as soon as nothing works there any more. `old` are those that
// it had open then. Gives whether that is still to come.
bool renew_terminal_server(const std::set<std::string>& old) {
    const auto codex_home = codex::codex_dir();
    const auto server = old_terminal_server(codex_home);
    const auto database = thread_database(codex_home);
    if (!server || !database) return false;

    const std::vector ids(server->threads.begin(), server->threads.end());
    auto threads =
        find_threads(*database, "id in (select value from json_each(?1))", {json::to_text(ids)});
    const auto is_old = [&](const std::string& id) { return old.contains(id); };
    const auto is_korvels = [](const Thread& thread) { return thread.provider == our_provider; };
    const bool is_on = codex::relay_currently_applied();
    // The user's own account goes on serving those that aren't Korvel's. But Korvel's key goes with
    // the service, and the server would use it for new threads, too.
    if (is_on && !std::ranges::any_of(threads, is_korvels)) {
        note_switch_at(codex_home, 0);
        return false;
    }
    // What works through a service that was switched off waits for it in vain.
    if (!is_on) std::erase_if(threads, [&](const Thread& thread) { return is_old(thread.id); });
    if (server->runs_commands || any_works(threads)) return true;
    restart(codex_home, *server);
    return false;
}

// ---- Following the switch

Wakeup& has_switched() {
    static Wakeup wakeup;
    return wakeup;
}

// Gives whether something is left to do.
bool try_to(const std::function<bool()>& work) {
    try {
        return work();
    } catch (const Failure& failure) {
        log_once(failure.message());
        return true;
    }
}

std::set<std::string> threads_in_terminal_server() {
    const auto server = terminal_server(codex::codex_dir());
    return server ? server->threads : std::set<std::string>();
}

}  // namespace

Moved adopt_threads(const Path& codex_home, const Path& database, std::vector<Move> moves,
                    std::string_view backup) {
    const auto models = current_models(codex_home);
    for (auto& move : moves) move.model = models.instead_of(move.thread.model);
    std::vector<Move> adopted;
    auto moved = move_threads(codex_home, database, std::move(moves),
                              {.backup = backup, .remember = [&](const auto& done) {
                                   remember(codex_home, done, true);
                                   adopted = done;
                               }});
    if (moved.count > 0) change_histories(adopted, codex_rollout::restore_history);
    return moved;
}

void take_name(bool was_there) {
    const auto codex_home = codex::codex_dir();
    const auto memory = read_memory(codex_home);
    if (memory.took_name_at_ms != 0) return;
    const auto now = times::now_ms();
    if (const auto database = thread_database(codex_home); database && !was_there) {
        std::vector<Move> moves;
        for (auto& thread : find_threads(*database, "model_provider = ?1", {our_provider})) {
            const auto home = past_of(memory, thread).provider;
            if (home && home != our_provider) continue;
            moves.push_back({.thread = std::move(thread),
                             .provider = std::string(our_provider),
                             .keeps_file = true});
        }
        // Where it fails, they get the user's present model afterwards, not each its own.
        if (!moves.empty()) adopt_threads(codex_home, *database, std::move(moves), {});
    }
    change_memory(codex_home, [&](Memory& memory) { memory.took_name_at_ms = now; });
}

std::mutex& while_switching() {
    static std::mutex mutex;
    return mutex;
}

void note_switch() {
    forget_problems();
    try {
        const auto codex_home = codex::codex_dir();
        if (terminal_server(codex_home)) note_switch_at(codex_home, times::now_ms());
    } catch (const Failure& failure) {
        log_line("[codex-threads] {}", failure.message());
    }
}

void settle_threads() {
    try_to(settle);
    has_switched().notify();
}

Task<void> follow_codex() {
    for (;;) {
        co_await has_switched().wait();
        auto old = co_await blocking(threads_in_terminal_server);
        const auto look = [&] {
            const std::scoped_lock alone(while_switching());
            const bool some_wait = try_to(settle);
            return try_to([&] { return renew_terminal_server(old); }) || some_wait;
        };
        while (co_await blocking(look)) {
            if (co_await within(1s, has_switched().wait())) {
                old = co_await blocking(threads_in_terminal_server);
            }
        }
    }
}

void on_exit(App&) {
    try {
        const auto codex_home = codex::codex_dir();
        if (codex::relay_currently_applied()) return;
        if (const auto server = old_terminal_server(codex_home)) restart_later(codex_home, *server);
    } catch (const Failure& failure) {
        log_line("[codex-threads] {}", failure.message());
    }
}

std::uint64_t threads_left() {
    const std::scoped_lock alone(while_switching());
    try_to(settle);
    try {
        const auto codex_home = codex::codex_dir();
        const auto database = thread_database(codex_home);
        const auto config = codex_config::read();
        if (!database || !config || !has_stand_in(*config)) return 0;
        auto moves = moves_away(codex_home, *database, *config, read_memory(codex_home));
        const auto waiting = keep_possible(codex_home, moves);
        return waiting + moves.size();
    } catch (const Failure&) {
        return 0;
    }
}

}  // namespace desktop_lib::commands::codex_migrate
