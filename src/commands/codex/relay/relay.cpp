#include "commands/codex/relay/relay.h"

#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "base/url.h"
#include "commands/codex/configuration/applied_snapshot.h"
#include "commands/codex/configuration/auth.h"
#include "commands/codex/configuration/codex_config.h"
#include "commands/codex/home.h"
#include "commands/codex/hub_tools/codex_tools.h"
#include "commands/codex/relay/saved_settings.h"
#include "commands/codex/threads/codex_migrate.h"
#include "commands/codex/threads/korvel_threads.h"

namespace desktop_lib::commands::codex {

using codex_merge::korvel_provider;
using codex_merge::old_korvel_provider;

bool is_safe_base_url(std::string_view address) {
    constexpr std::string_view secure = "https://", plain = "http://";
    address = text::trim(address);
    if (address.starts_with(secure)) {
        return address.size() > secure.size() && address[secure.size()] != '/';
    }
    if (!address.starts_with(plain)) return false;

    // Programs may find different hosts in an unusual address. So look for the host in two ways, in
    // the text and with Url::parse. Both must find this computer.
    auto host = address.substr(plain.size());
    host = host.substr(0, host.find_first_of("/?#"));
    if (host.contains('\\')) return false;
    host = host.substr(host.rfind('@') + 1);
    const auto name = text::lower_ascii(text::trim(host.substr(0, host.find(':'))));
    if (name != "localhost" && name != "127.0.0.1") return false;
    const auto url = Url::parse(address);
    return url && url->host == name;
}

namespace {

void clear_everywhere(bool in_use) {
    if (in_use) {
        cleanup_config_to_official();
        remove_our_key();
    }
    remove_model_catalog();
    hub_mcp::cleanup_codex_tools();
    forget_applied_config();
}

// Returns whether Codex's files still contain Korvel's API key or provider.
bool anything_is_left() {
    if (our_key_is_left()) return true;
    try {
        const auto config = codex_config::read().value_or(toml::Document());
        return codex_merge::config_written_by(config, korvel_provider) ==
               codex_merge::korvel_writer;
    } catch (const Failure&) {
        return false;
    }
}

// Returns the address and the key with which Codex sends requests to Korvel.
std::string address_and_key() {
    try {
        const auto config = codex_config::read().value_or(toml::Document());
        return provider_string(config, korvel_provider, "base_url").value_or("") + "\n" +
               provider_string(config, korvel_provider, "experimental_bearer_token").value_or("");
    } catch (const Failure&) {
        return "";
    }
}

void move_threads_after_switch(const std::string& address_and_key_before) {
    if (address_and_key() != address_and_key_before) codex_migrate::note_switch();
    codex_migrate::settle_threads();
}

// Call this with `while_switching` locked.
void clear(const std::optional<std::string>& provider_id) {
    // If the user has deleted Codex's folder, nothing is left to undo.
    if (!files::is_folder(codex_dir())) return;
    const bool named = provider_id && !provider_id->empty();
    const auto address_and_key_before = address_and_key();
    save_user_settings(Before::clearing);
    clear_everywhere(named || read_status().active_provider || anything_is_left());
    restore_user_auth();
    move_threads_after_switch(address_and_key_before);
}

}  // namespace

RelayStatus apply_relay_config(App& app, const RelayConfig& config) {
    if (!is_safe_base_url(config.base_url)) {
        throw Failure("中转地址不合法(必须是 https:// 链接),已拒绝写入以防泄漏密钥");
    }
    const std::scoped_lock alone(codex_migrate::while_switching());
    const auto codex_home = codex_dir();
    try {
        files::make_folders(codex_home);
    } catch (const Failure& failure) {
        throw Failure(fmt::format("创建 ~/.codex 失败: {}", failure.message()));
    }

    const auto address_and_key_before = address_and_key();
    const bool was_applied = relay_currently_applied();
    save_user_settings(Before::applying);
    auto changes = write_config_toml(config, app);
    // Codex also works if only "config.toml" contains the API key.
    if (allows_api_key())
        write_auth_json(config.api_key);
    else
        remove_our_key();
    record_applied_config(config);
    try {
        codex_migrate::migrate_provider(std::string(old_korvel_provider),
                                        std::string(korvel_provider));
        codex_migrate::take_custom_name(was_applied);
    } catch (const Failure&) {
        // Ignore the error. Codex works through Korvel even if older threads haven't been moved to
        // Korvel's provider, and the user can still move them later.
    }
    move_threads_after_switch(address_and_key_before);

    auto status = read_status();
    status.config_changes = std::move(changes);
    return status;
}

void clear_relay_config(const std::optional<std::string>& provider_id) {
    const std::scoped_lock alone(codex_migrate::while_switching());
    clear(provider_id);
}

void clear_relay_config_at(std::uint16_t port) {
    const std::scoped_lock alone(codex_migrate::while_switching());
    const auto config = codex_config::read().value_or(toml::Document());
    const auto address = provider_string(config, korvel_provider, "base_url").value_or("");
    const auto url = Url::parse(address);
    if (url && url->port == port) clear(std::string(korvel_provider));
}

void finish_clearing() {
    const std::scoped_lock alone(codex_migrate::while_switching());
    try {
        remove_empty_auth();
        const auto config = codex_config::read().value_or(toml::Document());
        const auto provider = config.root()["model_provider"].string().value_or("");
        const bool is_off = !codex_merge::config_written_by(config, provider);
        if (is_off && anything_is_left()) {
            save_user_settings(Before::clearing);
            clear_everywhere(true);
        }
        if (is_off && restore_is_pending()) restore_user_auth();
    } catch (const Failure& failure) {
        log_line("[codex] what the service has left in Codex's files stays: {}", failure.message());
    }
    codex_migrate::settle_threads();
}

void on_start(App& app) {
    app.background().start(codex_migrate::follow_codex());
    app.background().start_blocking([&app] {
        finish_clearing();
        retire_stale_top_keys_on_startup(app);
    });
}

void add_relay_commands(Commands& commands) {
    commands.in_background("apply_relay_config", apply_relay_config, "config");
    commands.set_unexpected_error_text("apply_relay_config", "配置写入任务失败: {}");
    commands.in_background("clear_relay_config", clear_relay_config, "providerId");
    commands.set_unexpected_error_text("clear_relay_config", "清理任务失败: {}");
    commands.in_background("read_relay_status", read_status);
    commands.set_unexpected_error_text("read_relay_status", "读取当前工具状态任务失败: {}");
}

}  // namespace desktop_lib::commands::codex
