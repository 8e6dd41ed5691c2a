#include "commands/codex/configuration/config_snapshot.h"

#include "base/json/json_file.h"
#include "base/paths.h"
#include "commands/codex/configuration/auth.h"
#include "commands/codex/configuration/codex_config.h"
#include "commands/codex/configuration/secrets.h"

namespace desktop_lib::commands::codex {

namespace {

std::optional<Path> skills_folder() {
    try {
        return user_skills_root();
    } catch (const Failure&) {
        return {};
    }
}

codex_digest::CodexConfigDigest read_config_digest(const std::vector<Drift>& link_drift) {
    try {
        const auto config = codex_config::read();
        if (!config) return {};
        return codex_digest::digest_of({
            .link_drift = link_drift,
            .config = *config,
            .auth = read_auth(),
            .skills_folder = skills_folder(),
            .catalog = json::try_parse_file(model_catalog_path()),
        });
    } catch (const Failure&) {
        // "config.toml" can't be read or isn't valid TOML. The page sees that in the empty digest,
        // because `parsed` is false there.
        return {};
    }
}

}  // namespace

CodexConfigSnapshot read_codex_config_snapshot() {
    const auto codex_home = codex_dir();
    const auto status = read_status();
    CodexConfigSnapshot snapshot{
        .codex_home = paths::text_of(codex_home),
        .active_provider = status.active_provider,
        .base_url = status.base_url.transform(mask_secrets_within),
        .has_api_key = status.has_api_key,
        .config = read_preview_file(codex_home / "config.toml"),
        .auth = read_preview_file(codex_home / "auth.json"),
        .env = codex_env_preview(),
        .managed_status = config_managed_status(),
        .digest = read_config_digest(status.link_drift),
    };
    snapshot.config.line_marks = config_line_marks(snapshot.config.content);
    snapshot.auth.line_marks = auth_line_marks(snapshot.auth.content);
    return snapshot;
}

}  // namespace desktop_lib::commands::codex
