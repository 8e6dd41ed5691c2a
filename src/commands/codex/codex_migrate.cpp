#include "commands/codex/codex_migrate.h"

#include "base/files.h"
#include "base/paths.h"
#include "base/sqlite.h"
#include "base/text.h"
#include "base/times.h"
#include "commands/codex/catalog/zelvo_models.h"
#include "commands/codex/home.h"
#include "commands/codex/tool/program.h"

namespace desktop_lib::commands::codex_migrate {

using namespace std::chrono_literals;
using codex::Path;
using sqlite::Database;

namespace {

constexpr std::string_view current_provider = "custom";
constexpr auto patience_when_counting = 1500ms;
constexpr auto patience_when_writing = 10s;

struct LegacyThreads {
    std::int64_t active = 0, archived = 0;

    static constexpr auto fields = std::tuple{
        json::required("active", &LegacyThreads::active),
        json::required("archived", &LegacyThreads::archived),
    };
};

struct Adoption {
    std::uint64_t migrated = 0;
    std::optional<std::string> skipped;  // why not all

    static constexpr auto fields = std::tuple{
        json::required("migrated", &Adoption::migrated),
        json::optional("skipped", &Adoption::skipped),
    };
};

bool has_column(const Database& database, std::string_view name) {
    return database
        .first<bool>("select exists(select 1 from pragma_table_info('threads') where name = ?1)",
                     {name})
        .value_or(false);
}

// SQLite would take parts of such a path for something else.
void check_path(const Path& path) {
    if (!text::is_valid_utf8(path.native())) throw Failure("会话库路径含无法处理的字符");
    if (path.native().find_first_of("?#") != std::string::npos) {
        throw Failure("会话库路径含 URI 保留字符");
    }
}

LegacyThreads count_legacy(const Path& path) {
    const auto database = Database::open_read_only(path, patience_when_counting);
    const auto is_archived = has_column(database, "archived") ? "archived <> 0" : "0";
    const auto counts = database.first<std::int64_t, std::int64_t>(
        fmt::format("select coalesce(sum(not ({0})), 0), coalesce(sum({0}), 0) from threads "
                    "where model_provider <> ?1",
                    is_archived),
        {current_provider});
    return {std::get<0>(*counts), std::get<1>(*counts)};
}

// ---- The backup

Path back_up(const Path& codex_home, const Path& database) {
    const auto folder = codex_home / ".korvel-backups";
    try {
        files::make_private_folder(folder);
    } catch (const SystemFailure& failure) {
        throw Failure(fmt::format("创建备份目录失败: {}", failure.message()));
    }
    // The number is the second, or the next one that is free: each copy is the only one of its
    // time.
    for (auto number = std::max<std::int64_t>(times::now_ms(), 0) / 1000;; ++number) {
        const auto path = folder / fmt::format("state-before-provider-migration-{}.sqlite", number);
        if (files::info(path, files::Links::refuse)) continue;
        try {
            files::Replacement copy(path, files::Replacement::own_name(path));
            Database::open_read_only(database, patience_when_writing)
                .run("VACUUM INTO ?1", {copy.temporary_path().native()});
            if (copy.take_place_of({})) return path;
        } catch (const Failure& failure) {
            throw Failure(fmt::format("备份会话库失败,已放弃迁移: {}", failure.message()));
        }
    }
}

// ---- One thread

// Codex restores its database from the first record of a thread's file, so that must name the
// provider too. The rest of the file stays as it is, its times as well.
void rewrite_provider(const Path& rollout, std::string_view provider) {
    constexpr std::size_t longest_record = 4 << 20;
    if (!files::is_file(rollout)) return;
    const files::Reader file(rollout);
    const auto start = file.read(0, longest_record);
    const auto end = std::min(start.find('\n'), start.size());
    auto record = json::try_parse(std::string_view(start).substr(0, end));
    auto* const members = record ? record->object() : nullptr;
    auto* const payload = members ? members->find("payload") : nullptr;
    if (!payload || !(*payload)["model_provider"].string()) return;
    payload->object()->set("model_provider", provider);

    // Codex takes every file for a conversation whose name begins with "rollout-": this one's
    // doesn't. One that a killed program has left has the same name.
    const auto temporary_name = ".korvel-" + rollout.filename().native();
    files::remove_file(rollout.parent_path() / temporary_name);
    const auto written = std::filesystem::last_write_time(rollout);
    files::Replacement replacement(rollout, temporary_name);
    replacement.write(json::write(*record));
    replacement.write(file, end);
    std::filesystem::last_write_time(replacement.temporary_path(), written);
    replacement.take_place();
}

struct Thread {
    std::int64_t row;
    std::string id, rollout_path;
};

// Does that while Codex can't open the thread. False when it has it open already: it would go on
// writing into the file that it knows.
bool while_closed(const Path& codex_home, const Thread& thread, const std::function<void()>& work) {
    const auto locks = codex_home / "thread-writer-locks";
    std::optional<files::Lock> lock;
    if (files::is_file(thread.rollout_path) && files::is_folder(locks)) {
        lock = files::Lock::take(locks / (thread.id + ".lock"), 0ms);
        if (!lock) return false;
    }
    work();
    return true;
}

// ---- Moving

// The models that Codex offers now, and the one for threads whose model is gone.
struct Models {
    json::Array offered;
    std::string target;  // empty: threads keep what they have
};

// Which threads are to be moved, and where to.
struct Order {
    std::string condition;  // on a row of `threads`, with a provider in it
    std::string_view provider;
    std::string_view to;
    Models models;
    std::string_view failure;  // how the user calls it
};

struct Moved {
    std::uint64_t count = 0;
    std::optional<std::string> problem;  // why the others have stayed
};

std::vector<Thread> find_threads(const Database& database, const Order& order) {
    const auto text_in = [&](std::string_view column) {
        return has_column(database, column) ? fmt::format("coalesce({}, '')", column) : "''";
    };
    std::vector<Thread> threads;
    for (const auto& row :
         database.query(fmt::format("select rowid, {}, {} from threads where {}", text_in("id"),
                                    text_in("rollout_path"), order.condition),
                        {order.provider})) {
        threads.push_back(
            {row.get<std::int64_t>(0), row.get<std::string>(1), row.get<std::string>(2)});
    }
    return threads;
}

// Files go first: where this is interrupted, Codex itself brings its database in line with them.
Moved move_threads(const Path& codex_home, const Path& path, const Order& order) {
    const auto database = Database::open(path, patience_when_writing);
    Moved moved;
    json::Array rows;
    try {
        for (const auto& thread : find_threads(database, order)) {
            const auto move = [&] { rewrite_provider(thread.rollout_path, order.to); };
            if (while_closed(codex_home, thread, move)) rows.push_back(thread.row);
        }
    } catch (const std::exception& failure) {
        // Those that have been moved until now count.
        moved.problem = failure.what();
    }

    const auto chosen = json::write(rows);
    constexpr auto are_chosen = "rowid in (select value from json_each(?1))";
    sqlite::Transaction transaction(database);
    if (!order.models.target.empty() && !order.models.offered.empty() &&
        has_column(database, "model")) {
        database.run(fmt::format("update threads set model = ?2 where {} and model is not null and "
                                 "trim(model) <> '' and model not in (select value from "
                                 "json_each(?3))",
                                 are_chosen),
                     {chosen, order.models.target, json::write(order.models.offered)});
    }
    moved.count = static_cast<std::uint64_t>(
        database.run(fmt::format("update threads set model_provider = ?2 where {}", are_chosen),
                     {chosen, order.to}));
    const auto left = database.first<std::int64_t>(
        fmt::format("select count(*) from threads where {} and model_provider <> ?2", are_chosen),
        {chosen, order.to});
    if (left != 0) throw Failure(fmt::format("{} threads keep their provider", *left));
    transaction.commit();
    return moved;
}

// Nothing has been changed by then.
template <class Count>
auto counted(Count count) {
    try {
        return count();
    } catch (const Failure& failure) {
        throw Failure(fmt::format("读取会话库失败: {}", failure.message()));
    }
}

bool can_move_any(const Path& codex_home, const Path& path, const Order& order) {
    const auto threads =
        find_threads(Database::open_read_only(path, patience_when_counting), order);
    return std::ranges::any_of(
        threads, [&](const Thread& thread) { return while_closed(codex_home, thread, [] {}); });
}

// The same behind a backup. Without one it fails, and nothing is changed. Nothing moves, and no
// backup is made, while Codex has all of them open.
Moved back_up_and_move(const Path& codex_home, const Path& path, const Order& order) {
    if (!counted([&] { return can_move_any(codex_home, path, order); })) return {};
    const auto backup = back_up(codex_home, path);
    Moved moved;
    try {
        moved = move_threads(codex_home, path, order);
    } catch (const Failure& failure) {
        moved.problem = failure.message();
    }
    if (moved.problem) {
        moved.problem =
            fmt::format("{}(备份在 {}): {}", order.failure, paths::text_of(backup), *moved.problem);
    }
    return moved;
}

// ---- Adopting

std::vector<zelvo_models::CodexModelOption> offered_models(const Path& codex_home) {
    try {
        return zelvo_models::model_options(codex::resolve_catalog_source_bin(), codex_home);
    } catch (const Failure&) {
        return {};  // then all threads keep their models
    }
}

Models current_models(const Path& codex_home) {
    Models models;
    const auto options = offered_models(codex_home);
    for (const auto& option : options) models.offered.push_back(option.id);

    std::string config;
    try {
        config = files::read(codex_home / "config.toml");
    } catch (const SystemFailure&) {
        // As good as an empty one.
    }
    const auto usual =
        std::ranges::find(options, true, &zelvo_models::CodexModelOption::is_default);
    const auto fallback = usual == options.end() ? "" : usual->id;
    const auto target = zelvo_models::config_defaults(config).model.value_or(fallback);
    models.target = text::trim(target);
    return models;
}

LegacyThreads codex_legacy_thread_count() {
    try {
        const auto path = codex::state_db_path(codex::codex_dir());
        check_path(path);
        return files::is_file(path) ? count_legacy(path) : LegacyThreads();
    } catch (const Failure&) {
        return {};
    }
}

Adoption adopt_codex_legacy_threads() {
    const auto codex_home = codex::codex_dir();
    const auto path = codex::state_db_path(codex_home);
    if (!files::is_file(path)) return {};
    try {
        check_path(path);
        if (counted([&] { return count_legacy(path); }).active == 0) return {};
        const bool has_archived = counted([&] {
            return has_column(Database::open_read_only(path, patience_when_counting), "archived");
        });
        const auto moved =
            back_up_and_move(codex_home, path,
                             {.condition = fmt::format("model_provider <> ?1{}",
                                                       has_archived ? " and archived = 0" : ""),
                              .provider = current_provider,
                              .to = current_provider,
                              .models = current_models(codex_home),
                              .failure = "接入失败"});
        if (moved.count == 0 && !moved.problem) {
            return {.skipped = "这些对话正在 Codex 中打开，请退出 Codex 后重试"};
        }
        return {moved.count, moved.problem};
    } catch (const Failure& failure) {
        return {.skipped = failure.message()};
    }
}

}  // namespace

std::uint64_t migrate_provider(const std::string& from, const std::string& to) {
    const auto codex_home = codex::codex_dir();
    const auto path = codex::state_db_path(codex_home);
    if (!files::is_file(path)) return 0;
    check_path(path);
    const auto count = counted([&] {
        return Database::open_read_only(path, patience_when_counting)
            .first<std::int64_t>("select count(*) from threads where model_provider = ?1", {from});
    });
    if (count == 0) return 0;
    const auto moved = back_up_and_move(
        codex_home, path,
        {.condition = "model_provider = ?1", .provider = from, .to = to, .failure = "迁移失败"});
    if (moved.problem) throw Failure(*moved.problem);
    return moved.count;
}

void add_commands(Commands& commands) {
    commands.in_background("codex_legacy_thread_count", codex_legacy_thread_count);
    commands.in_background("adopt_codex_legacy_threads", adopt_codex_legacy_threads);
}

}  // namespace desktop_lib::commands::codex_migrate
