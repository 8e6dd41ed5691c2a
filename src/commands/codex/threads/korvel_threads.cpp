#include "commands/codex/threads/korvel_threads.h"

#include "base/files.h"
#include "base/json/records.h"
#include "base/log.h"
#include "base/times.h"
#include "commands/codex/catalog/codex_catalog.h"
#include "commands/codex/configuration/codex_config.h"
#include "commands/codex/configuration/relay_status.h"
#include "commands/codex/rollout/lifecycle.h"
#include "commands/codex/rollout/readable_history.h"
#include "commands/codex/rollout/rollout_file.h"
#include "commands/codex/threads/provider_alias.h"
#include "commands/codex/threads/terminal_server.h"

// Korvel's threads are those that were begun while Korvel's service was on, or that the user has
// moved to Korvel's provider ("adopted"). Codex lists only the threads of the provider that it
// uses. So when Korvel's service is switched on or off, Korvel's threads move to another provider:
//
// - On: they move to Korvel's provider, which is named "custom".
// - Off: they move back to the provider from which they were adopted, or else to the one that Codex
//   uses now. Until Codex has closed all threads, its configuration keeps a provider "custom" (the
//   alias), so that Codex can open threads that haven't moved yet.
// - Off, but the user has a provider "custom", too: they also move, except for threads that can't
//   move at once. These stay at "custom".
//
// While Codex has a thread open, the thread can move only if the new provider's name fits into the
// thread's file in place of the old one. Otherwise, it has to wait until Codex closes it.
namespace desktop_lib::commands::codex_migrate {

using namespace std::chrono_literals;

namespace {

// What we remember of one of Korvel's threads, in addition to Codex's database.
struct ThreadPast {
    std::optional<std::string> provider;  // The thread's provider before Korvel's.
    // The thread's last model while Korvel's service was off, and its last model while the service
    // was on. When the thread moves, it gets the model that belongs to its new provider.
    std::optional<std::string> own_model, korvel_model;
    // Whether Codex had the thread open when it was moved. Codex then goes on using the former
    // provider, so the thread's file has to be changed once more when Codex has closed it.
    bool was_open = false;

    static constexpr auto fields = std::tuple{
        json::left_out("provider", &ThreadPast::provider),
        json::left_out("ownModel", &ThreadPast::own_model),
        json::left_out("korvelModel", &ThreadPast::korvel_model),
        json::defaulted("wasOpen", &ThreadPast::was_open),
    };
};

struct Memory {
    // The time at which Korvel's service was last switched on or off. If Codex's terminal server
    // was started earlier, it may still use the former provider and needs a restart. 0 if it needs
    // none.
    std::int64_t switched_at_ms = 0;
    // Korvel's provider is named "custom", and the user may have a provider with the same name.
    // Since this time, threads of the provider "custom" are Korvel's. 0 if they are the user's.
    std::int64_t took_name_at_ms = 0;
    std::map<std::string, ThreadPast> threads;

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
        // The file says from which provider each thread came. Go on without it: the threads then
        // move to the provider that Codex uses now.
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

// Saves what has to be remembered about threads that have moved: the model that each one had before
// and, if it has only now become one of Korvel's threads (`adopted`), its former provider.
void remember(const Path& codex_home, const std::vector<Move>& moves, bool adopted) {
    change_memory(codex_home, [&](Memory& memory) {
        for (const auto& [thread, provider, model, is_open, keeps_file] : moves) {
            auto& past = memory.threads[thread.id];
            past.was_open = is_open;
            if (adopted) past.provider = thread.provider;
            // Korvel's provider is named "custom", and the user may have a provider with the same
            // name. If the thread came from the user's "custom" and now moves to another provider,
            // forget where it came from. Otherwise, Korvel's provider would later be taken for the
            // user's.
            if (past.provider == korvel_provider && provider != korvel_provider)
                past.provider.reset();
            if (adopted || model != thread.model) {
                const bool to_korvel =
                    adopted || (provider == korvel_provider && thread.provider != korvel_provider);
                (to_korvel ? past.own_model : past.korvel_model) = thread.model;
            }
        }
    });
}

// ---- Choosing the provider

// Returns Korvel's threads that don't belong to this provider.
std::vector<Thread> threads_elsewhere(const Path& database, const Memory& memory,
                                      std::string_view provider) {
    json::Array ids;
    for (const auto& [id, past] : memory.threads) ids.push_back(id);
    return find_threads(database,
                        "model_provider <> ?1 and id in (select value from json_each(?2))",
                        {provider, json::write(ids)});
}

// While Korvel's service is on, all of Korvel's threads have to belong to Korvel's provider.
// Returns the moves that are necessary for that.
std::vector<Move> moves_to_korvel(const Path& database, const Memory& memory) {
    std::vector<Move> moves;
    for (auto& thread : threads_elsewhere(database, memory, korvel_provider)) {
        const auto& past = memory.threads.at(thread.id);
        auto model = past.korvel_model ? past.korvel_model : thread.model;
        moves.push_back({std::move(thread), std::string(korvel_provider), std::move(model)});
    }
    return moves;
}

ThreadPast past_of(const Memory& memory, const Thread& thread) {
    const auto found = memory.threads.find(thread.id);
    return found == memory.threads.end() ? ThreadPast() : found->second;
}

// Returns Codex's settings, together with the providers of the user's profiles. Each profile is a
// file such as "work.config.toml", which Codex reads only if the user starts it with this profile.
toml::Document settings_with_profiles(const Path& codex_home) {
    auto settings = codex_config::effective();
    auto& providers = settings.root().ensure_parent("model_providers");
    if (!providers.is_table_or_inline()) return settings;
    for (const auto& file : files::entries_or_none(codex_home)) {
        if (!file.filename().native().ends_with(".config.toml")) continue;
        const auto profile = codex_config::read_or_empty(file);
        for (const auto& provider : profile.root()["model_providers"].items()) {
            // Leave out "custom", because Korvel's provider has the same name.
            if (provider.key() != korvel_provider && !providers[provider.key()].exists())
                providers.set(provider.key(), provider);
        }
    }
    return settings;
}

// Returns whether "custom" is a provider of the user's own.
bool user_has_custom_provider(const toml::Document& config) {
    return config.root()["model_providers"][korvel_provider].exists() && !has_alias(config);
}

// Returns whether the user has a provider "custom", and the threads of that provider are the
// user's, not Korvel's.
bool custom_threads_are_users(const toml::Document& config, const Memory& memory) {
    return user_has_custom_provider(config) && memory.took_name_at_ms == 0;
}

// Returns whether Codex still has a thread open that it had open when the thread was moved.
bool any_is_still_open(const Path& codex_home, const Memory& memory) {
    const auto is_still_open = [&](const auto& entry) {
        return entry.second.was_open && is_open(codex_home, entry.first);
    };
    // Don't stop at the first open thread: each thread counts as open until `is_open` has found it
    // closed four times.
    return std::ranges::count_if(memory.threads, is_still_open) > 0;
}

bool is_written_since(const Thread& thread, std::int64_t time_ms) {
    const auto file = codex_rollout::stored_rollout(thread.rollout_path);
    return codex_rollout::modified_ms(file).value_or(0) >= time_ms;
}

// While Korvel's service is off, Korvel's threads have to belong to the user's providers. Returns
// the moves that are necessary for that.
std::vector<Move> moves_to_user(const Path& codex_home, const Path& database,
                                const toml::Document& config, const Memory& memory) {
    const auto active_provider = config.root()["model_provider"].string().value_or("openai");
    const bool alias_exists = has_alias(config);
    const auto korvels_name = custom_threads_are_users(config, memory) ? "" : korvel_provider;
    // Whether threads of the provider "custom" are Korvel's. Otherwise, they are the user's, even
    // if "config.toml" has no such provider, because Codex can also read providers from a profile.
    const bool name_is_korvels = alias_exists || memory.took_name_at_ms != 0;
    std::vector<Move> moves;
    for (auto& thread : find_threads(database, "model_provider = ?1", {korvels_name})) {
        const auto past = past_of(memory, thread);
        const auto& former_provider = past.provider;
        if (!name_is_korvels && (!former_provider || former_provider == korvel_provider)) continue;
        // The thread belonged to the user's own provider "custom", and wasn't continued while
        // Korvel's service was on. So it keeps that provider and only gets its former model back.
        if (former_provider == korvel_provider &&
            !is_written_since(thread, memory.took_name_at_ms)) {
            if (past.own_model && past.own_model != thread.model) {
                moves.push_back({.thread = std::move(thread),
                                 .provider = *former_provider,
                                 .model = past.own_model,
                                 .keeps_file = true});
            }
            continue;
        }
        const bool former_exists = former_provider &&
                                   codex_config::has_provider(config, *former_provider) &&
                                   !(former_provider == korvel_provider && alias_exists);
        moves.push_back({std::move(thread), former_exists ? *former_provider : active_provider});
    }
    // If Codex has a thread open while Korvel's service is switched off, Codex keeps writing the
    // thread's previous model, which is one of Korvel's, into its database. So correct the model of
    // threads that have already moved to the user's provider.
    for (auto& thread : threads_elsewhere(database, memory, korvels_name)) {
        const auto& past = memory.threads.at(thread.id);
        const bool has_our_model = past.korvel_model && thread.model == past.korvel_model;
        if (has_our_model && (alias_exists || past.was_open)) {
            moves.push_back({thread, thread.provider});
        } else if (past.was_open && !is_open(codex_home, thread.id)) {
            moves.push_back({thread, thread.provider, thread.model});
        }
    }
    return moves;
}

// Chooses the models for threads that move to the user's providers.
void choose_models(const Path& codex_home, const toml::Document& config, const Memory& memory,
                   std::vector<Move>& moves) {
    const auto models = current_models(codex_home);
    for (auto& [thread, provider, model, is_open, keeps_file] : moves) {
        if (model) continue;
        const auto past = past_of(memory, thread);
        model = past.own_model ? past.own_model : thread.model;
        if (!config.root()["model_providers"][provider].exists()) {
            model = models.instead_of(model);
        } else if (!(past.provider ? past.provider == provider : past.own_model.has_value()) &&
                   !models.replacement.empty()) {
            // The provider may not offer the thread's model, and Codex doesn't list the models of
            // the user's own providers. So take the model that the user has chosen in Codex.
            model = models.replacement;
        }
    }
}

// Changes the rollout files of the threads. If one can't be changed, goes on with the others.
void change_histories(const std::vector<Move>& moves,
                      const std::function<void(const Path&)>& change) {
    for (const auto& move : moves) {
        if (move.keeps_file) continue;
        const Path rollout = move.thread.rollout_path;
        try {
            codex_rollout::unpack(rollout);
            if (!files::is_file(rollout)) continue;
            // Write the new provider and model into the file only if Codex has closed the thread.
            // Until then, Codex still uses the former provider.
            if (!move.is_open) codex_rollout::change_settings(rollout, move.provider, move.model);
            change(rollout);
        } catch (const std::exception& failure) {
            log_once(fmt::format("{} keeps its history: {}", move.thread.id, reason_of(failure)));
        }
    }
}

// Makes the moves. Returns whether another call has to check them, because Codex may have opened a
// thread in the meantime: then the thread couldn't move, or Codex still uses its former provider
// and undoes the move.
bool make_moves(const Path& codex_home, const Path& database, std::vector<Move> moves) {
    if (moves.empty()) return false;
    bool has_new_provider = false;
    const auto note = [&](const std::vector<Move>& done) {
        remember(codex_home, done, false);
        has_new_provider = std::ranges::any_of(
            done, [](const Move& move) { return move.provider != move.thread.provider; });
    };
    const auto moved =
        move_threads(codex_home, database, std::move(moves), {.remember = note, .timeout = 1s});
    if (moved.problem) throw Failure(*moved.problem);
    return has_new_provider || moved.waiting > 0;
}

// Saves that threads of the provider "custom" are the user's again, not Korvel's.
void release_custom_name(const Path& codex_home) {
    change_memory(codex_home, [](Memory& memory) { memory.took_name_at_ms = 0; });
}

// The next two functions move Korvel's threads: the first one while Korvel's service is on, the
// second one while it is off. They return true if they have to be called again, because Codex has
// some threads open.
bool settle_with_service_on(const Path& codex_home, const Path& database, const Memory& memory) {
    // Check this before moving any thread. While Codex has a thread open that has moved, it may
    // write the former provider into its database again. Even if Codex closes the thread during
    // this call, another call has to correct that.
    const bool is_open = any_is_still_open(codex_home, memory);
    auto moves = moves_to_korvel(database, memory);
    const auto waiting = remove_impossible(codex_home, moves);
    change_histories(moves, codex_rollout::restore_history);
    const bool has_to_check = make_moves(codex_home, database, std::move(moves));
    if (waiting > 0 || has_to_check || is_open) return true;
    // Codex has closed all threads that have moved, and will use Korvel's provider when it opens
    // them again. So reset `was_open`, because their files needn't be changed once more.
    change_memory(codex_home, [](Memory& memory) {
        for (auto& [id, past] : memory.threads) past.was_open = false;
    });
    return false;
}

bool settle_with_service_off(const Path& codex_home, const Path& database, const Memory& memory) {
    const auto config = settings_with_profiles(codex_home);
    const bool is_users = user_has_custom_provider(config);
    // As long as Codex has a thread open, it may undo the thread's move, by writing Korvel's
    // provider and model into its database again. Only another call can then repeat the move. So
    // ask for one (return true) if a thread is open at this moment, even if Codex closes it during
    // this call.
    const bool is_open = custom_threads_are_users(config, memory)
                             ? any_is_still_open(codex_home, memory)
                             : any_is_open(codex_home);
    auto moves = moves_to_user(codex_home, database, config, memory);
    const auto waiting = remove_impossible(codex_home, moves);
    if (!has_alias(config) && (waiting > 0 || !moves.empty())) add_alias();
    if (!moves.empty()) choose_models(codex_home, config, memory, moves);
    change_histories(moves, [](const Path& rollout) {
        codex_rollout::make_history_readable(rollout, korvel_provider);
    });
    // Write most of the data to the disk now. `make_moves` also waits for the disk, and until it is
    // done, Codex can't open the threads that are being moved.
    if (!moves.empty()) files::flush_disk(codex_home);
    const bool has_to_check = make_moves(codex_home, database, std::move(moves));
    // Keep the alias, the provider that replaces Korvel's while Korvel's service is off. Codex
    // still uses it for open threads, and may begin new threads with it.
    if (!is_users && (waiting > 0 || has_to_check || is_open)) return true;
    remove_alias();
    release_custom_name(codex_home);
    return is_open;
}

bool settle() {
    const auto codex_home = codex::codex_dir();
    // Korvel makes backups of Codex's files when its service is switched on. If there are none, the
    // service has never been on, so there are no threads to move.
    if (!files::is_folder(codex_home / ".korvel-backups")) return false;
    const auto database = thread_database(codex_home);
    const bool is_on = codex::relay_currently_applied();
    if (!database) {
        if (!is_on) release_custom_name(codex_home);
        return false;
    }
    const auto memory = read_memory(codex_home);
    return is_on ? settle_with_service_on(codex_home, *database, memory)
                 : settle_with_service_off(codex_home, *database, memory);
}

// ---- The terminal's server

bool any_turn_runs(const std::vector<Thread>& threads) {
    return std::ranges::any_of(threads, [](const Thread& thread) {
        const auto latest = codex_rollout::latest_lifecycle_event(thread.rollout_path, thread.id);
        return latest && latest->event &&
               latest->event->kind == codex_rollout::RolloutKind::task_started;
    });
}

void note_switch_at(const Path& codex_home, std::int64_t time_ms) {
    change_memory(codex_home, [&](Memory& memory) { memory.switched_at_ms = time_ms; });
}

// Returns Codex's terminal server if it was started before Korvel's service was last switched on or
// off, or before Korvel last changed Codex's menu of models.
std::optional<TerminalServer> old_terminal_server(const Path& codex_home) {
    auto server = terminal_server(codex_home);
    const auto menu_ms = codex_rollout::modified_ms(codex::model_catalog_path()).value_or(0);
    const auto changed_ms = std::max(read_memory(codex_home).switched_at_ms, menu_ms);
    const bool is_old = server && server->started_ms <= changed_ms;
    return is_old ? std::move(server) : std::nullopt;
}

// Returns when a thread was begun. Its id, a UUID, starts with the time. This also works for
// threads in which nothing was said yet, which aren't in Codex's database.
std::int64_t begun_ms(const std::string& thread_id) {
    auto digits = thread_id.substr(0, 13);
    std::erase(digits, '-');
    return std::strtoll(digits.c_str(), nullptr, 16);
}

// Restarts Codex's terminal server if it is old, so that it uses the new provider and shows the new
// menu of models. If the server is busy, returns true instead, and the caller has to try again
// later. `old` are the threads that the server had open at the switch.
bool restart_old_terminal_server(const std::set<std::string>& old) {
    const auto codex_home = codex::codex_dir();
    const auto server = old_terminal_server(codex_home);
    const auto database = thread_database(codex_home);
    if (!server || !database) return false;

    const std::vector ids(server->threads.begin(), server->threads.end());
    auto threads =
        find_threads(*database, "id in (select value from json_each(?1))", {json::to_text(ids)});
    const auto was_open_at_switch = [&](const std::string& id) { return old.contains(id); };
    const auto is_korvels = [](const Thread& thread) { return thread.provider == korvel_provider; };
    const bool is_on = codex::relay_currently_applied();
    // While Korvel's service is on, a server that has only the user's own threads open can go on
    // using the user's own account. This includes threads in which nothing was said yet: after a
    // restart, Codex would send Korvel's model to the user's provider. If the service was switched
    // off, even such a server needs a restart, because it would use Korvel's API key for new
    // threads.
    const auto service_since_ms = read_memory(codex_home).took_name_at_ms;
    const auto began_before_service = [&](const std::string& id) {
        return begun_ms(id) < service_since_ms;
    };
    const bool has_own =
        !threads.empty() || std::ranges::any_of(server->threads, began_before_service);
    if (is_on && has_own && !std::ranges::any_of(threads, is_korvels)) {
        note_switch_at(codex_home, 0);
        return false;
    }
    // If Korvel's service was switched off, don't wait for turns that still use it, because they
    // can only fail.
    if (!is_on)
        std::erase_if(threads, [&](const Thread& thread) { return was_open_at_switch(thread.id); });
    if (server->runs_commands || any_turn_runs(threads)) return true;
    restart(codex_home, *server);
    return false;
}

// ---- Following the switch

Wakeup& has_switched() {
    static Wakeup wakeup;
    return wakeup;
}

// Returns whether something is left to do: what `work` returns, or true if it fails.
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

void take_custom_name(bool service_was_on) {
    const auto codex_home = codex::codex_dir();
    const auto memory = read_memory(codex_home);
    if (memory.took_name_at_ms != 0) return;
    const auto now = times::now_ms();
    if (const auto database = thread_database(codex_home); database && !service_was_on) {
        std::vector<Move> moves;
        for (auto& thread : find_threads(*database, "model_provider = ?1", {korvel_provider})) {
            const auto former_provider = past_of(memory, thread).provider;
            if (former_provider && former_provider != korvel_provider) continue;
            moves.push_back({.thread = std::move(thread),
                             .provider = std::string(korvel_provider),
                             .keeps_file = true});
        }
        // `adopt_threads` saves the present model of each thread. The thread gets this model back
        // when Korvel's service is switched off. If saving fails, the thread then gets the model
        // that the user has chosen in Codex.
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
        co_await first_of(has_switched().wait(), codex_catalog::menu_has_changed().wait());
        auto old = co_await blocking(threads_in_terminal_server);
        const auto look = [&] {
            const std::scoped_lock alone(while_switching());
            const bool some_wait = try_to(settle);
            return try_to([&] { return restart_old_terminal_server(old); }) || some_wait;
        };
        // If Codex opens a thread at the moment of the switch, it undoes the thread's move about
        // 0.1 s later. So look once more after a second, even if nothing seems to be left.
        for (bool has_just_switched = true; co_await blocking(look) || has_just_switched;) {
            has_just_switched = co_await within(1s, has_switched().wait());
            if (has_just_switched) old = co_await blocking(threads_in_terminal_server);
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

std::uint64_t count_unlisted_threads() {
    const std::scoped_lock alone(while_switching());
    try_to(settle);
    try {
        const auto codex_home = codex::codex_dir();
        const auto database = thread_database(codex_home);
        const auto config = settings_with_profiles(codex_home);
        if (!database || !has_alias(config)) return 0;
        auto moves = moves_to_user(codex_home, *database, config, read_memory(codex_home));
        const auto waiting = remove_impossible(codex_home, moves);
        return waiting + moves.size();
    } catch (const Failure&) {
        return 0;
    }
}

}  // namespace desktop_lib::commands::codex_migrate
