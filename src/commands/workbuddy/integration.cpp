#include "commands/workbuddy/integration.h"

#include <set>

#include "base/crypto.h"
#include "base/log.h"
#include "base/paths.h"
#include "base/text.h"
#include "commands/workbuddy/listener.h"
#include "commands/workbuddy/upstream.h"
#include "net/held_ports.h"

namespace desktop_lib::commands::workbuddy {

namespace {

constexpr auto changed_text = "WorkBuddy 配置已发生变化，请重新检测后核对。";

using Providers = std::map<std::string, Provider>;

Models read_expected_models(const Path& folder, const std::string& revision) {
    auto models = read_models(folder);
    if (models.revision != revision) throw Failure(changed_text);
    return models;
}

WorkBuddyStatus read_status(const App& app, const std::string& owner,
                            const std::optional<std::string>& requested) {
    const auto settings = settings_at(settings_path(app));
    const auto* account = settings.account_of(owner);
    const auto folder =
        directory(account ? std::optional<Path>(account->directory) : std::nullopt, requested);
    const auto models = read_models(folder);
    const auto ledger = ledger_at(folder);
    const auto found = installation();

    WorkBuddyStatus status{
        .installed = found.installed,
        .version = found.version,
        .directory = paths::text_of(folder),
        .revision = models.revision,
        .running = active().copy().owner == owner && listener_port() != 0,
        .foreign_owner = ledger && !same_owner(*ledger, settings.installation_id, owner),
    };
    if (!ledger || status.foreign_owner) return status;

    const auto counts = count_entries(models.document, *ledger);
    status.models = ledger->bindings;
    status.applied_count = counts.managed;
    status.conflict_count = counts.conflicting;
    status.pending = ledger->pending;
    status.needs_update = needs_name_update(models.document, *ledger);
    return status;
}

// ---- Applying

void check_model(const ModelBinding& binding, std::span<const ModelBinding> before) {
    const auto& model = binding.model;
    const bool is_repeated = std::ranges::any_of(
        before, [&](const ModelBinding& other) { return other.is_same_model(binding); });
    if (text::trim(model).empty() || model.size() > 512 || is_repeated ||
        std::ranges::any_of(text::characters(model), text::is_control)) {
        throw Failure("模型名称为空、重复或过长，请检查后重试。");
    }
}

Task<Providers> resolve_providers(App& app, const Active& session,
                                  const std::vector<ModelBinding>& models) {
    Providers providers;
    for (std::size_t i = 0; i < models.size(); ++i) {
        check_model(models[i], std::span(models).first(i));
        const auto& id = models[i].provider_id;
        if (!providers.contains(id)) providers[id] = co_await resolve_provider(app, session, id);
    }
    std::set<std::string> shown;
    for (const auto& binding : models) {
        if (!shown.insert(display_id(binding, providers[binding.provider_id])).second) {
            throw Failure("供应商模型标识重复，请先在 Pivra 中核对模型配置。");
        }
    }
    co_return providers;
}

// Throws a Failure if two models have the same name, or if one has a name that the other had
// earlier. WorkBuddy may still use the earlier names.
void check_names(const std::vector<ModelBinding>& models) {
    std::map<std::string, const ModelBinding*> owners;
    for (const auto& binding : models) {
        auto names = binding.previous_display_ids;
        names.push_back(*binding.menu_id);
        names.push_back(*binding.display_menu_id);
        for (const auto& name : names) {
            if (!owners.emplace(name, &binding).first->second->is_same_model(binding)) {
                throw Failure("供应商模型名称与已有接入重复，请先在 Pivra 中调整供应商名称。");
            }
        }
    }
}

// Throws a Failure if the user chooses another configuration folder of WorkBuddy while the previous
// one still contains our models. After the change, nobody would remove those models.
void check_old_folder(const Settings& settings, const std::string& owner, const Path& folder) {
    const auto* account = settings.account_of(owner);
    if (account && !paths::same(account->directory, folder) && ledger_at(account->directory)) {
        throw Failure("请先移除原目录中的接入，再更换配置目录。");
    }
}

// Copies WorkBuddy's list of models before we change it for the first time. Returns the path of the
// copy.
std::optional<std::string> back_up(const Path& folder) {
    const auto models = read_bytes(folder / "models.json");
    if (!models) return std::nullopt;
    const auto copy = folder / fmt::format(".korvel-workbuddy-backup-{}.json", crypto::new_uuid());
    atomic(copy, *models);
    return copy.native();
}

template <class T>
std::vector<T> united(std::vector<T> all, const std::vector<T>& more) {
    for (const auto& item : more) {
        if (std::ranges::count(all, item) == 0) all.push_back(item);
    }
    return all;
}

// Writes WorkBuddy's list of models. Before that, notes our old and new entries in a second file,
// the ledger. So we know which entries are ours even if the writing is interrupted.
void write_models(const Path& folder, Models models, const std::optional<Ledger>& previous,
                  Ledger ledger) {
    ledger.added_whitelist_ids =
        merge(models.document, previous ? &*previous : nullptr, ledger.desired_entries);
    ledger.known_entries = ledger.desired_entries;
    ledger.backup_path = previous ? previous->backup_path : back_up(folder);

    auto pending = ledger;
    pending.pending = true;
    if (previous) {
        pending.bindings = united(previous->bindings, ledger.bindings);
        pending.known_entries = united(previous->known_entries, ledger.known_entries);
        pending.added_whitelist_ids =
            united(previous->added_whitelist_ids, ledger.added_whitelist_ids);
    }
    write_json(ledger_path(folder), json::encode(pending));

    read_expected_models(folder, models.revision);
    write_json(folder / "models.json", models.document, json::Keys::sorted);
    try {
        write_json(ledger_path(folder), json::encode(ledger));
    } catch (const Failure&) {
        // Ignore the failure: the ledger that was written before the change also contains all our
        // entries, so the next change can use it.
        log_line("workbuddy config written but receipt pending");
    }
}

// Adds the models to WorkBuddy's list. Returns the lock of WorkBuddy's folder. The caller holds the
// lock until it has read the new status, so that no other change happens in between.
files::Lock apply(App& app, const std::string& owner, const std::string& config_directory,
                  const std::string& revision, std::vector<ModelBinding> models,
                  const Providers& providers) {
    const auto folder = checked_dir(config_directory);
    auto settings = settings_at(settings_path(app));
    check_old_folder(settings, owner, folder);
    if (!files::is_folder(folder)) {
        throw Failure("未检测到配置目录，请先运行 WorkBuddy，或选择其实际配置目录。");
    }
    auto lock = lock_directory(folder);

    auto document = read_expected_models(folder, revision);
    const auto previous = ledger_at(folder);
    if (previous && !same_owner(*previous, settings.installation_id, owner)) {
        throw Failure(other_owner_text);
    }
    for (auto& binding : models) {
        prepare_menu_binding(binding, providers.at(binding.provider_id),
                             previous ? &*previous : nullptr);
    }
    check_names(models);

    auto& account = settings.accounts[owner];
    account.directory = folder.native();
    if (is_taken_by_other_user(settings.port)) {
        // That user may have read what WorkBuddy has sent, so replace the port and all tokens.
        settings.port = 0;
        for (auto& [id, known] : settings.accounts) known.token = crypto::new_uuid();
    }
    if (account.token.empty()) account.token = crypto::new_uuid();
    ensure_listener(app, settings);
    write_settings(app, settings);

    Ledger ledger{.installation_id = settings.installation_id, .owner_user_id = owner};
    for (const auto& binding : models) {
        ledger.desired_entries.push_back(
            model_entry(binding, providers.at(binding.provider_id), settings.port, account.token));
    }
    ledger.bindings = std::move(models);
    write_models(folder, std::move(document), previous, std::move(ledger));
    return lock;
}

// ---- Removing

WorkBuddyRemoveResult remove(const App& app, const std::string& owner,
                             const std::string& config_directory, const std::string& revision) {
    auto settings = settings_at(settings_path(app));
    const auto folder = checked_dir(config_directory);
    const auto lock = lock_directory(folder);
    auto models = read_expected_models(folder, revision);
    const auto ledger = ledger_at(folder);
    if (!ledger) return {};
    if (!same_owner(*ledger, settings.installation_id, owner)) throw Failure(other_owner_text);

    const WorkBuddyRemoveResult result{remove_managed(models.document, *ledger)};
    read_expected_models(folder, revision);
    write_json(folder / "models.json", models.document, json::Keys::sorted);
    bool is_gone = false;
    try {
        is_gone = files::remove_file(ledger_path(folder));
    } catch (const Failure&) {
        // The failure is reported below.
    }
    if (!is_gone) {
        throw Failure("模型配置已移除，但接入记录尚未清理；请重新检测后再次移除。");
    }
    settings.accounts.erase(owner);
    try {
        write_settings(app, settings);
    } catch (const Failure&) {
        throw Failure("模型配置已移除，但本机设置尚未清理；请重新检测。");
    }
    return result;
}

}  // namespace

Task<WorkBuddyStatus> workbuddy_status(App& app, std::string owner,
                                       std::optional<std::string> config_directory) {
    check_owner(owner);
    const auto held = co_await command_lock().lock();
    co_return co_await blocking([&] { return read_status(app, owner, config_directory); });
}

Task<WorkBuddyStatus> workbuddy_apply(App& app, std::string owner, std::string config_directory,
                                      std::string revision, std::vector<ModelBinding> models) {
    check_owner(owner);
    const auto session = co_await current_session(owner);
    if (models.empty() || models.size() > 100) throw Failure("请选择 1 至 100 个接入模型。");
    // This may send requests, so take the lock only afterwards. Other commands can run meanwhile.
    const auto providers = co_await resolve_providers(app, session, models);

    std::optional<files::Lock> folder_lock;
    {
        const auto held = co_await command_lock().lock();
        if (!active().copy().is_same_session(session)) throw Failure(other_session_text);
        co_await blocking([&] {
            folder_lock = apply(app, owner, config_directory, revision, models, providers);
        });
    }
    co_return co_await workbuddy_status(app, owner, config_directory);
}

Task<WorkBuddyRemoveResult> workbuddy_remove(App& app, std::string owner,
                                             std::string config_directory, std::string revision) {
    check_owner(owner);
    const auto held = co_await command_lock().lock();
    if (active().copy().owner != owner) throw Failure(other_session_text);
    co_return co_await blocking([&] { return remove(app, owner, config_directory, revision); });
}

}  // namespace desktop_lib::commands::workbuddy
