#include "commands/codex/configuration/applied_snapshot.h"

#include "base/crypto.h"
#include "base/files.h"
#include "commands/codex/configuration/codex_merge.h"
#include "commands/codex/home.h"

namespace desktop_lib::commands::codex {

namespace {

Path snapshot_folder() {
    return codex_dir() / ".korvel-snapshot";
}

// Older versions of Korvel also saved the user's previous settings in the snapshot, including API
// keys. This function leaves them out.
json::Object without_former_settings(const json::Object& snapshot) {
    json::Object rest;
    for (const auto& [key, value] : snapshot) {
        if (!key.starts_with("prev")) rest.set(key, value);
    }
    return rest;
}

}  // namespace

void record_applied_config(const RelayConfig& config) {
    const auto folder = snapshot_folder();
    const auto former = read_snapshot();
    auto snapshot = former.object() ? without_former_settings(*former.object()) : json::Object();
    snapshot.set("appliedApiKeyFingerprint", secret_fingerprint(config.api_key));
    snapshot.set("appliedBaseUrl", config.base_url);
    snapshot.set("appliedDisableResponseStorage", true);
    snapshot.set("appliedModel", config.model);
    snapshot.set("appliedProviderId", codex_merge::korvel_provider);
    snapshot.set("appliedProviderName", config.provider_name);
    snapshot.set("appliedVia", config.via.value_or("direct"));

    try {
        files::make_folders(folder);
    } catch (const Failure& failure) {
        throw Failure(fmt::format("创建快照目录失败: {}", failure.message()));
    }
    try {
        files::write_atomic(folder / "snapshot.json",
                            json::write(std::move(snapshot), json::Keys::sorted));
    } catch (const Failure& failure) {
        throw Failure(fmt::format("写入快照清单失败: {}", failure.message()));
    }
}

void forget_applied_config() {
    // Ignore errors, because an outdated snapshot does no harm: Korvel only compares Codex's files
    // with it.
    std::error_code ignored;
    std::filesystem::remove_all(snapshot_folder(), ignored);
}

json::Value read_snapshot() {
    try {
        return json::parse(files::read(snapshot_folder() / "snapshot.json"));
    } catch (const Failure&) {
        return nullptr;
    }
}

std::optional<AppliedConfigExpectation> applied_config_expectation() {
    const auto snapshot = read_snapshot();
    const auto text = [&](std::string_view key) -> std::optional<std::string> {
        const auto* value = snapshot[key].string();
        return value && !value->empty() ? std::optional(*value) : std::nullopt;
    };
    const auto provider_id = text("appliedProviderId");
    if (!provider_id) return {};
    return AppliedConfigExpectation{
        .provider_id = *provider_id,
        .provider_name = text("appliedProviderName"),
        .base_url = text("appliedBaseUrl"),
        .key_fingerprint = text("appliedApiKeyFingerprint"),
    };
}

std::string secret_fingerprint(std::string_view secret) {
    return crypto::fnv1a_hex(secret);
}

std::optional<std::string> provider_string(const toml::Document& config, std::string_view provider,
                                           std::string_view key) {
    return config.root()["model_providers"][provider][key].string();
}

}  // namespace desktop_lib::commands::codex
