#include "commands/codex/threads/thread_moves.h"

#include <sys/stat.h>

#include <fstream>

#include "base/files.h"
#include "base/guarded.h"
#include "base/json/json.h"
#include "base/log.h"
#include "base/processes.h"
#include "base/text.h"
#include "base/times.h"
#include "commands/codex/catalog/zelvo_models.h"
#include "commands/codex/configuration/codex_config.h"
#include "commands/codex/rollout/rollout_file.h"
#include "commands/codex/tool/program.h"

namespace desktop_lib::commands::codex_migrate {

using namespace std::chrono_literals;
using sqlite::Database;

namespace {

constexpr auto reading_timeout = 1500ms;

}  // namespace

// ---- Finding

std::optional<Path> thread_database(const Path& codex_home) {
    auto path = codex::state_db_path(codex_home);
    if (!files::is_file(path)) return {};
    if (!text::is_valid_utf8(path.native())) throw Failure("会话库路径含无法处理的字符");
    if (path.native().find_first_of("?#") != std::string::npos) {
        throw Failure("会话库路径含 URI 保留字符");
    }
    return path;
}

bool has_column(const Database& database, std::string_view name) {
    return database
        .first<bool>("select exists(select 1 from pragma_table_info('threads') where name = ?1)",
                     {name})
        .value_or(false);
}

std::vector<Thread> find_threads(const Path& path, const std::string& condition,
                                 sqlite::Values values) {
    try {
        const auto database = Database::open_read_only(path, reading_timeout);
        const auto column = [&](std::string_view name, std::string_view otherwise) {
            return has_column(database, name) ? name : otherwise;
        };
        std::vector<Thread> threads;
        for (const auto& row : database.query(
                 fmt::format("select rowid, coalesce({}, ''), coalesce({}, ''), model_provider, {} "
                             "from threads where {}",
                             column("id", "''"), column("rollout_path", "''"),
                             column("model", "null"), condition),
                 values)) {
            threads.push_back({row.get<std::int64_t>(0), row.get<std::string>(1),
                               codex_rollout::unpacked_name(row.get<std::string>(2)),
                               row.get<std::string>(3), row.get<std::optional<std::string>>(4)});
        }
        return threads;
    } catch (const Failure& failure) {
        throw Failure(fmt::format("读取会话库失败: {}", failure.message()));
    }
}

// ---- Models

std::optional<std::string> Models::instead_of(const std::optional<std::string>& model) const {
    const bool stays = !model || text::trim(*model).empty() || offered.empty() ||
                       replacement.empty() || std::ranges::find(offered, *model) != offered.end();
    return stays ? model : replacement;
}

Models current_models(const Path& codex_home) {
    std::vector<zelvo_models::CodexModelOption> options;
    std::string config;
    try {
        options = zelvo_models::model_options(codex::resolve_catalog_source_bin(), codex_home);
        config = codex_config::effective().text();
    } catch (const Failure&) {
        // Go on with what could be read. Without Codex's list of models, all threads keep their
        // models. Without Codex's configuration, use the default model where a thread needs another
        // one.
    }
    Models models;
    for (const auto& option : options) models.offered.push_back(option.id);
    const auto usual =
        std::ranges::find(options, true, &zelvo_models::CodexModelOption::is_default);
    const auto fallback = usual == options.end() ? "" : usual->id;
    models.replacement = text::trim(zelvo_models::config_defaults(config).model.value_or(fallback));
    return models;
}

// ---- The log

namespace {

Guarded<std::set<std::string>>& known_problems() {
    static Guarded<std::set<std::string>> problems;
    return problems;
}

}  // namespace

void log_once(const std::string& problem) {
    const bool is_new =
        known_problems().with([&](auto& known) { return known.insert(problem).second; });
    if (is_new) log_line("[codex-threads] {}", problem);
}

void forget_problems() {
    known_problems().with([](auto& known) { known.clear(); });
}

std::string reason_of(const std::exception& failure) {
    const auto* error = dynamic_cast<const std::filesystem::filesystem_error*>(&failure);
    return error ? error->code().message() : failure.what();
}

// ---- The backup

namespace {

Path back_up(const Path& codex_home, const Path& database, const MoveOptions& options) {
    const auto folder = codex_home / ".korvel-backups";
    try {
        files::make_private_folder(folder);
    } catch (const SystemFailure& failure) {
        throw Failure(fmt::format("创建备份目录失败: {}", failure.message()));
    }
    // The number in the name is the present time in seconds, or the next higher number for which no
    // backup exists.
    for (auto number = std::max<std::int64_t>(times::now_ms(), 0) / 1000;; ++number) {
        const auto path = folder / fmt::format("{}-{}.sqlite", options.backup, number);
        if (files::info(path, files::Links::refuse)) continue;
        try {
            files::Replacement copy(path, files::Replacement::temporary_name_for(path));
            Database::open_read_only(database, options.timeout)
                .run("VACUUM INTO ?1", {copy.temporary_path().native()});
            if (copy.commit_over({})) return path;
        } catch (const Failure& failure) {
            throw Failure(fmt::format("备份会话库失败,已放弃迁移: {}", failure.message()));
        }
    }
}

// ---- The rollout file of a thread

// The first record of a thread's rollout file, which names the thread's provider. When a thread
// moves to another provider, this record must change, too, because Codex may restore its database
// from the rollout files.
class FirstRecord {
 public:
    explicit FirstRecord(const files::Reader& file) {
        constexpr std::size_t usual_size = 64 << 10, longest = 4 << 20;
        for (const auto size : {usual_size, longest}) {
            text_ = file.read(0, size);
            const auto end = text_.find('\n');
            text_.resize(std::min(end, text_.size()));
            if (end != text_.npos) break;
        }
        record_ = json::try_parse(text_).value_or(nullptr);
    }

    std::size_t size() const { return text_.size(); }
    // Returns whether the record names this provider, or none at all.
    bool fits(std::string_view provider) const {
        const auto* present = record_["payload"]["model_provider"].string();
        return !present || *present == provider;
    }
    std::string with(std::string_view provider) const {
        auto record = record_;
        record.object()->find("payload")->object()->set("model_provider", provider);
        return json::write(record);
    }

    // Returns the position and the text for changing the provider's name inside the file, which is
    // possible while Codex has the file open. Returns nothing if the new name is longer than the
    // old one, or if it spans two disk sectors, because a power cut could then leave half of it.
    std::optional<std::pair<std::size_t, std::string>> in_place(std::string_view provider) const {
        constexpr std::string_view key = R"("model_provider":)";
        const auto found = text_.find(key);
        if (found == text_.npos) return {};
        const auto start = found + key.size();
        const auto quote = text_.find('"', start + 1);
        const auto end = text_.find_first_not_of(' ', quote + 1);
        if (text_[start] != '"' || quote == text_.npos || end == text_.npos) return {};

        constexpr std::size_t sector = 512;
        auto name = json::quoted(provider);
        if (name.size() > end - start || start / sector != (end - 1) / sector) return {};
        name.resize(end - start, ' ');
        auto changed = text_;
        changed.replace(start, name.size(), name);
        if (json::try_parse(changed) != json::try_parse(with(provider))) return {};
        return std::pair(start, std::move(name));
    }

 private:
    std::string text_;
    json::Value record_;
};

// Writes a new file with another provider in the first record. The rest of the content and the time
// of the last change stay the same.
void replace_first_record(const Path& rollout, const files::Reader& file, const FirstRecord& first,
                          std::string_view provider) {
    const auto written = std::filesystem::last_write_time(rollout);
    files::Replacement replacement(rollout, files::Replacement::temporary_name_for(rollout));
    replacement.reserve(file.size());
    replacement.write(first.with(provider));
    replacement.write(file, first.size());
    std::filesystem::last_write_time(replacement.temporary_path(), written);
    replacement.commit();
}

// Calls `work` while Codex can't open the thread. If Codex already has it open, returns false
// instead.
bool while_closed(const Path& codex_home, const std::string& thread_id,
                  const std::function<void()>& work) {
    // Check this first: if we took the lock while the user is editing a message, Codex couldn't
    // open the thread again.
    if (is_open(codex_home, thread_id)) return false;
    const auto locks = codex_home / codex::thread_locks;
    std::optional<files::Lock> lock;
    if (files::is_folder(locks)) {
        lock = files::Lock::take(locks / (thread_id + ".lock"), 0ms);
        if (!lock) return false;
    }
    work();
    return true;
}

enum class Attempt { check, change };
enum class Outcome { possible, waits, impossible };

// Writes the new provider into the thread's file, or with Attempt::check only finds out whether
// that is possible.
Outcome change_provider(const Path& codex_home, const Move& move, Attempt attempt) {
    if (move.keeps_file) return Outcome::possible;
    const Path rollout = move.thread.rollout_path;
    // If a compressed rollout file is damaged, don't move its thread, because Codex can't open the
    // thread anyway.
    if (attempt == Attempt::change && !codex_rollout::unpack(rollout)) return Outcome::impossible;
    if (!files::is_file(rollout)) return Outcome::possible;
    if (access(rollout.c_str(), R_OK | W_OK) != 0) return Outcome::impossible;
    const files::Reader file(rollout);
    const FirstRecord first(file);
    if (first.fits(move.provider)) return Outcome::possible;

    if (const auto change = first.in_place(move.provider)) {
        if (attempt == Attempt::change) files::overwrite(rollout, change->first, change->second);
        return Outcome::possible;
    }
    // Replace the whole file, but only while Codex has the thread closed: otherwise, Codex would go
    // on writing into the old file.
    const bool closed = while_closed(codex_home, move.thread.id, [&] {
        if (attempt == Attempt::change) replace_first_record(rollout, file, first, move.provider);
    });
    return closed ? Outcome::possible : Outcome::waits;
}

// ---- Moving

std::string text_of(const Move& move) {
    if (move.provider == move.thread.provider) return move.thread.id + ": new model";
    return fmt::format("{}: {} → {}", move.thread.id, move.thread.provider, move.provider);
}

// Returns whether the move can be made, and logs the reason if it can't.
bool is_possible(const Move& move, Outcome outcome) {
    if (outcome == Outcome::waits) log_once(text_of(move) + " waits: Codex has it open");
    if (outcome == Outcome::impossible) {
        log_once(text_of(move) + " fails: its file is damaged or can't be written");
    }
    return outcome == Outcome::possible;
}

void update(const Path& path, const std::vector<Move>& moves, const MoveOptions& options) {
    const auto database = Database::open(path, options.timeout);
    const bool has_models = has_column(database, "model");
    sqlite::Transaction transaction(database);
    for (const auto& [thread, provider, model, is_open, keeps_file] : moves) {
        database.run("update threads set model_provider = ?2 where rowid = ?1",
                     {thread.row, provider});
        if (has_models && model != thread.model) {
            database.run("update threads set model = ?2 where rowid = ?1", {thread.row, model});
        }
        const auto now = database.first<std::string>(
            "select model_provider from threads where rowid = ?1", {thread.row});
        if (now && now != provider) throw Failure("a thread keeps its provider");
    }
    if (options.remember) options.remember(moves);
    transaction.commit();
}

}  // namespace

std::size_t remove_impossible(const Path& codex_home, std::vector<Move>& moves) {
    std::size_t waiting = 0;
    std::erase_if(moves, [&](Move& move) {
        move.is_open = is_open(codex_home, move.thread.id);
        const auto outcome = change_provider(codex_home, move, Attempt::check);
        if (outcome == Outcome::waits) ++waiting;
        return !is_possible(move, outcome);
    });
    return waiting;
}

// Changes the rollout files before the database. If that is interrupted, Codex corrects its
// database from the rollout files.
Moved move_threads(const Path& codex_home, const Path& database, std::vector<Move> moves,
                   const MoveOptions& options) {
    Moved moved;
    if (!options.backup.empty()) moved.backup = back_up(codex_home, database, options);
    std::erase_if(moves, [&](const Move& move) {
        try {
            const auto outcome = change_provider(codex_home, move, Attempt::change);
            if (outcome == Outcome::waits) ++moved.waiting;
            return !is_possible(move, outcome);
        } catch (const std::exception& failure) {
            moved.problem = reason_of(failure);
            log_once(text_of(move) + " fails: " + *moved.problem);
            return true;
        }
    });
    try {
        // Write the files to the disk first. Otherwise, after a power cut, the database could name
        // the new provider, but the files still the old one.
        files::flush_disk(codex_home);
        update(database, moves, options);
        moved.count = moves.size();
        for (const auto& move : moves) {
            // Don't log threads of which only the model has changed.
            const bool has_moved = move.provider != move.thread.provider;
            if (has_moved) log_line("[codex-threads] {}", text_of(move));
        }
    } catch (const Failure& failure) {
        moved.problem = failure.message();
        for (const auto& move : moves) log_once(text_of(move) + " fails: " + *moved.problem);
    }
    return moved;
}

// ---- Open threads

namespace {

// How often a thread has been found closed since it was last found open.
struct FoundClosed {
    std::optional<pid_t> program = {};  // The process that had the thread open, if it is known.
    int times = 0;
    times::Steady last = {};
};

// The threads that count as open, by their ids.
using OpenThreads = std::map<std::string, FoundClosed>;

Guarded<OpenThreads>& open_threads() {
    static Guarded<OpenThreads> threads;
    return threads;
}

// Returns the process that has locked this file. Returns nothing if that process can't be found,
// for example because Korvel runs in a container and the process doesn't.
std::optional<pid_t> holder_of(const Path& lock) {
    struct stat file;
    if (stat(lock.c_str(), &file) != 0) return {};
    std::ifstream locks("/proc/locks");
    for (std::string line; std::getline(locks, line);) {
        pid_t process = 0;
        ino_t inode = 0;
        constexpr auto form = "%*s FLOCK %*s %*s %d %*x:%*x:%lu";
        if (std::sscanf(line.c_str(), form, &process, &inode) != 2 || inode != file.st_ino)
            continue;
        // Another device can have a file with the same inode. Don't compare the device, because for
        // Btrfs the list names another one than `stat`. Check that the process has the file open.
        const auto is_lock = [&](const Path& open) { return open.filename() == lock.filename(); };
        if (std::ranges::any_of(processes::open_files_of(process), is_lock)) return process;
    }
    return {};
}

}  // namespace

bool is_open(const Path& codex_home, const std::string& thread_id) {
    const auto lock = codex_home / codex::thread_locks / (thread_id + ".lock");
    const bool is_locked = files::is_file(lock) && !files::Lock::take(lock, 0ms);
    const auto program = is_locked ? holder_of(lock) : std::nullopt;
    return open_threads().with([&](auto& threads) {
        if (is_locked) threads[thread_id] = {program};
        const auto thread = threads.find(thread_id);
        if (is_locked || thread == threads.end()) return is_locked;
        // Count the checks, not the seconds: while the disk is busy, many seconds can pass between
        // two checks, and Codex may have had the thread open in between.
        auto& found_closed = thread->second;
        const auto now = times::steady_now();
        if (found_closed.times == 0 || now - found_closed.last >= 1s) {
            ++found_closed.times;
            found_closed.last = now;
        }
        const bool has_ended = found_closed.program && processes::is_ending(*found_closed.program);
        if (found_closed.times < 4 && !has_ended) return true;
        threads.erase(thread);
        return false;
    });
}

bool any_is_open(const Path& codex_home) {
    std::set<std::string> ids;
    for (const auto& lock : files::entries_or_none(codex_home / codex::thread_locks)) {
        ids.insert(lock.stem());
    }
    // Codex deletes the lock of a thread that it closes, so also look for threads without one.
    open_threads().with([&](const auto& threads) {
        for (const auto& [id, found_closed] : threads) ids.insert(id);
    });
    // Don't stop at the first open thread: each thread counts as open until `is_open` has found it
    // closed four times.
    return std::ranges::count_if(ids, [&](const auto& id) { return is_open(codex_home, id); }) > 0;
}

void forget_closed_threads() {
    open_threads().with([](auto& threads) { threads.clear(); });
}

}  // namespace desktop_lib::commands::codex_migrate
