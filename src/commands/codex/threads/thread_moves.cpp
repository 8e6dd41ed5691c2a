#include "commands/codex/threads/thread_moves.h"

#include "base/files.h"
#include "base/json/json.h"
#include "base/text.h"
#include "base/times.h"
#include "commands/codex/catalog/zelvo_models.h"
#include "commands/codex/tool/program.h"

namespace desktop_lib::commands::codex_migrate {

using namespace std::chrono_literals;
using sqlite::Database;

namespace {

constexpr auto patience_when_reading = 1500ms;
constexpr auto patience_when_writing = 10s;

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
        const auto database = Database::open_read_only(path, patience_when_reading);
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
                               row.get<std::string>(2), row.get<std::string>(3),
                               row.get<std::optional<std::string>>(4)});
        }
        return threads;
    } catch (const Failure& failure) {
        throw Failure(fmt::format("读取会话库失败: {}", failure.message()));
    }
}

// ---- Models

std::optional<std::string> Models::instead_of(const std::optional<std::string>& model) const {
    const bool stays = !model || text::trim(*model).empty() || offered.empty() || target.empty() ||
                       std::ranges::find(offered, *model) != offered.end();
    return stays ? model : target;
}

Models current_models(const Path& codex_home) {
    std::vector<zelvo_models::CodexModelOption> options;
    std::string config;
    try {
        options = zelvo_models::model_options(codex::resolve_catalog_source_bin(), codex_home);
        config = files::read_if_exists(codex_home / "config.toml").value_or("");
    } catch (const Failure&) {
        // Without a list all threads keep their models, without a file there is no chosen one.
    }
    Models models;
    for (const auto& option : options) models.offered.push_back(option.id);
    const auto usual =
        std::ranges::find(options, true, &zelvo_models::CodexModelOption::is_default);
    const auto fallback = usual == options.end() ? "" : usual->id;
    models.target = text::trim(zelvo_models::config_defaults(config).model.value_or(fallback));
    return models;
}

// ---- The backup

namespace {

void remove_oldest(const Path& folder, std::string_view name, std::size_t most) {
    std::vector<Path> copies;
    for (auto& entry : files::entries(folder)) {
        if (entry.filename().native().starts_with(name)) copies.push_back(std::move(entry));
    }
    // The numbers in their names have the same number of digits.
    std::ranges::sort(copies);
    for (std::size_t i = 0; i + most < copies.size(); ++i) files::remove_file(copies[i]);
}

Path back_up(const Path& codex_home, const Path& database, const Manner& manner) {
    const auto folder = codex_home / ".korvel-backups";
    try {
        files::make_private_folder(folder);
    } catch (const SystemFailure& failure) {
        throw Failure(fmt::format("创建备份目录失败: {}", failure.message()));
    }
    // The number is the second, or the next one that is free: each copy is the only one of its
    // time.
    for (auto number = std::max<std::int64_t>(times::now_ms(), 0) / 1000;; ++number) {
        const auto path = folder / fmt::format("{}-{}.sqlite", manner.backup, number);
        if (files::info(path, files::Links::refuse)) continue;
        try {
            files::Replacement copy(path, files::Replacement::own_name(path));
            Database::open_read_only(database, patience_when_writing)
                .run("VACUUM INTO ?1", {copy.temporary_path().native()});
            if (!copy.take_place_of({})) continue;
            remove_oldest(folder, manner.backup, manner.most_backups);
            return path;
        } catch (const Failure& failure) {
            throw Failure(fmt::format("备份会话库失败,已放弃迁移: {}", failure.message()));
        }
    }
}

// ---- One thread's file

// Codex restores its database from the first record of a thread's file, so that must name the
// provider too.
struct FirstRecord {
    explicit FirstRecord(const files::Reader& file) {
        constexpr std::size_t usual_size = 64 << 10, longest = 4 << 20;
        for (const auto size : {usual_size, longest}) {
            text = file.read(0, size);
            const auto end = text.find('\n');
            text.resize(std::min(end, text.size()));
            if (end != text.npos) break;
        }
    }

    // The provider's name in it, in its quotes, with the blanks behind that.
    std::optional<std::pair<std::size_t, std::size_t>> place() const {
        constexpr std::string_view key = R"("model_provider":)";
        const auto found = text.find(key);
        if (found == text.npos) return {};
        const auto start = found + key.size();
        const auto quote = text.find('"', start + 1);
        const auto end = text.find_first_not_of(' ', quote + 1);
        if (text[start] != '"' || quote == text.npos || end == text.npos) return {};
        return std::pair(start, end - start);
    }

    // What to write there, so that the rest stays where it is. Nothing when that doesn't work: the
    // name needs more room, or a power cut could leave half of it.
    std::optional<std::string> name_in_place(std::string_view provider) const {
        constexpr std::size_t sector = 512;
        const auto found = place();
        auto name = json::quoted(provider);
        if (!found || name.size() > found->second) return {};
        const auto [start, size] = *found;
        if (start / sector != (start + size - 1) / sector) return {};
        name.resize(size, ' ');
        return name;
    }

    std::string text;
};

// The rest of the file stays as it is, its times as well.
void rewrite_provider(const Path& rollout, std::string_view provider) {
    if (!files::is_file(rollout)) return;
    const files::Reader file(rollout);
    const FirstRecord first(file);
    auto record = json::try_parse(first.text);
    auto* const members = record ? record->object() : nullptr;
    auto* const payload = members ? members->find("payload") : nullptr;
    const auto* const present = payload ? (*payload)["model_provider"].string() : nullptr;
    if (!present || *present == provider) return;
    payload->object()->set("model_provider", provider);

    if (const auto name = first.name_in_place(provider)) {
        const auto [start, size] = *first.place();
        auto changed = first.text;
        if (json::try_parse(changed.replace(start, size, *name)) == record) {
            return files::overwrite(rollout, start, *name);
        }
    }

    // Codex takes every file for a conversation whose name begins with "rollout-": this one's
    // doesn't. One that a killed program has left has the same name.
    const auto temporary_name = ".korvel-" + rollout.filename().native();
    files::remove_file(rollout.parent_path() / temporary_name);
    const auto written = std::filesystem::last_write_time(rollout);
    files::Replacement replacement(rollout, temporary_name);
    replacement.write(json::write(*record));
    replacement.write(file, first.text.size());
    std::filesystem::last_write_time(replacement.temporary_path(), written);
    replacement.take_place();
}

// Does that while Codex can't open the thread. False when it has it open already.
bool while_closed(const Path& codex_home, const std::string& thread_id,
                  const std::function<void()>& work) {
    const auto locks = codex_home / "thread-writer-locks";
    std::optional<files::Lock> lock;
    if (files::is_folder(locks)) {
        lock = files::Lock::take(locks / (thread_id + ".lock"), 0ms);
        if (!lock) return false;
    }
    work();
    return true;
}

}  // namespace

bool is_open(const Path& codex_home, const std::string& thread_id) {
    return !while_closed(codex_home, thread_id, [] {});
}

namespace {

// ---- Moving

void update(const Path& path, const std::vector<Move>& moves, const Manner& manner) {
    const auto database = Database::open(path, patience_when_writing);
    const bool has_models = has_column(database, "model");
    sqlite::Transaction transaction(database);
    for (const auto& [thread, provider, model] : moves) {
        database.run("update threads set model_provider = ?2 where rowid = ?1",
                     {thread.row, provider});
        if (has_models && model != thread.model) {
            database.run("update threads set model = ?2 where rowid = ?1", {thread.row, model});
        }
        const auto now = database.first<std::string>(
            "select model_provider from threads where rowid = ?1", {thread.row});
        if (now && now != provider) throw Failure("a thread keeps its provider");
    }
    if (manner.remember) manner.remember(moves);
    transaction.commit();
}

}  // namespace

// Files go first: where this is interrupted, Codex itself brings its database in line with them.
Moved move_threads(const Path& codex_home, const Path& database, std::vector<Move> moves,
                   const Manner& manner) {
    Moved moved;
    std::erase_if(moves, [&](const Move& move) {
        const bool stays = is_open(codex_home, move.thread.id);
        if (stays) moved.open.push_back(move.thread.id);
        return stays;
    });
    if (moves.empty()) return moved;
    moved.backup = back_up(codex_home, database, manner);

    std::vector<Move> done;
    try {
        for (auto& move : moves) {
            const auto& [thread, provider, model] = move;
            const auto rewrite = [&] { rewrite_provider(thread.rollout_path, provider); };
            if (while_closed(codex_home, thread.id, rewrite)) {
                done.push_back(std::move(move));
            } else {
                moved.open.push_back(thread.id);
            }
        }
    } catch (const std::exception& failure) {
        // Those that have been moved until now count.
        moved.problem = failure.what();
    }
    try {
        update(database, done, manner);
        moved.count = done.size();
    } catch (const Failure& failure) {
        moved.problem = failure.message();
    }
    return moved;
}

}  // namespace desktop_lib::commands::codex_migrate
