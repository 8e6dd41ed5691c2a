#include "commands/codex/configuration/managed_status.h"

#include <unistd.h>

#include <set>

#include "base/program.h"
#include "base/text.h"
#include "commands/codex/configuration/applied_snapshot.h"
#include "commands/codex/configuration/auth.h"
#include "commands/codex/configuration/codex_config.h"
#include "commands/codex/configuration/secrets.h"

namespace desktop_lib::commands::codex {

namespace {

// Returns whether Codex uses this variable instead of the value in "config.toml" or "auth.json".
bool overrides_codex(const std::string& name, const std::optional<std::string>& value) {
    return (name == "OPENAI_API_KEY" || name == "OPENAI_BASE_URL") && value &&
           !text::trim(*value).empty();
}

class Issues {
 public:
    void add(IssueCode code, std::optional<std::string> expected = {},
             std::optional<std::string> actual = {}) {
        list_.push_back({code, std::move(expected), std::move(actual)});
    }

    void compare(IssueCode code, const std::string& expected,
                 const std::optional<std::string>& actual) {
        if (actual != expected) add(code, expected, actual);
    }

    void compare(IssueCode code, bool expected, std::optional<bool> actual) {
        const auto text = [](bool value) { return std::string(value ? "true" : "false"); };
        if (actual != expected) add(code, text(expected), actual.transform(text));
    }

    void compare_key(const std::optional<std::string>& key,
                     const std::optional<std::string>& fingerprint, IssueCode missing,
                     IssueCode mismatch) {
        if (!key || key->empty()) {
            add(missing);
        } else if (fingerprint && secret_fingerprint(*key) != fingerprint) {
            add(mismatch);
        }
    }

    CodexConfigManagedStatus status(StatusSource source) && {
        const auto is_warning = [](const CodexConfigIssue& issue) {
            return issue.code == IssueCode::legacy_snapshot ||
                   issue.code == IssueCode::env_openai_api_key_set ||
                   issue.code == IssueCode::env_openai_base_url_set;
        };
        const auto level = list_.empty()                            ? StatusLevel::ok
                           : std::ranges::all_of(list_, is_warning) ? StatusLevel::warning
                                                                    : StatusLevel::error;
        return {level, source, std::move(list_)};
    }

 private:
    std::vector<CodexConfigIssue> list_;
};

void compare_protocol(const toml::Item& provider, Issues& issues) {
    issues.compare(IssueCode::wire_api_mismatch, "responses", provider["wire_api"].string());
    issues.compare(IssueCode::requires_openai_auth_mismatch, false,
                   provider["requires_openai_auth"].boolean());
}

void compare_auth(const std::optional<std::string>& fingerprint, Issues& issues) {
    if (!allows_api_key()) return;
    issues.compare_key(auth_field("OPENAI_API_KEY"), fingerprint, IssueCode::api_key_missing,
                       IssueCode::api_key_mismatch);
    issues.compare(IssueCode::auth_mode_mismatch, "apikey", auth_field("auth_mode"));
}

void compare_with_applied(const toml::Item& config, const AppliedConfigExpectation& applied,
                          Issues& issues) {
    issues.compare(IssueCode::model_provider_mismatch, applied.provider_id,
                   config["model_provider"].string());
    issues.compare(IssueCode::disable_response_storage_mismatch, true,
                   config["disable_response_storage"].boolean());

    const auto& provider = config["model_providers"][applied.provider_id];
    if (provider.exists()) {
        issues.compare(IssueCode::provider_name_mismatch, *applied.provider_name,
                       provider["name"].string());
        if (const auto address = provider["base_url"].string(); address != applied.base_url) {
            issues.add(IssueCode::base_url_mismatch, mask_secrets_within(*applied.base_url),
                       address.transform(mask_secrets_within));
        }
        compare_protocol(provider, issues);
        issues.compare_key(provider["experimental_bearer_token"].string(), applied.key_fingerprint,
                           IssueCode::bearer_token_missing, IssueCode::bearer_token_mismatch);
    } else {
        issues.add(IssueCode::provider_missing, applied.provider_id);
    }
    compare_auth(applied.key_fingerprint, issues);
}

// Used if an older version of Korvel has recorded only a part of what it wrote into Codex's
// configuration. Checks only settings that every version of Korvel writes in the same way.
void compare_with_habits(const toml::Item& config, Issues& issues) {
    const auto id = config["model_provider"].string();
    if (!id) return issues.add(IssueCode::model_provider_missing, "Korvel");

    const auto& provider = config["model_providers"][*id];
    if (provider.exists()) {
        compare_protocol(provider, issues);
    } else {
        issues.add(IssueCode::provider_missing, *id);
    }
    compare_auth({}, issues);
}

void add_env_override_issues(Issues& issues) {
    const auto add = [&](const std::string& name, IssueCode code) {
        const auto value = environment_variable(name);
        if (overrides_codex(name, value)) issues.add(code, {}, mask_secret(*value));
    };
    add("OPENAI_API_KEY", IssueCode::env_openai_api_key_set);
    add("OPENAI_BASE_URL", IssueCode::env_openai_base_url_set);
}

}  // namespace

CodexConfigManagedStatus config_managed_status() {
    Issues issues;
    if (read_snapshot().is_null()) {
        issues.add(IssueCode::no_snapshot);
        return std::move(issues).status(StatusSource::none);
    }
    const auto applied = applied_config_expectation();
    const bool is_complete = applied && applied->is_complete();
    if (!is_complete) issues.add(IssueCode::legacy_snapshot);

    try {
        const auto config = codex_config::read();
        if (!config) throw SystemFailure(std::errc::no_such_file_or_directory);
        if (is_complete) {
            compare_with_applied(config->root(), *applied, issues);
        } else {
            compare_with_habits(config->root(), issues);
        }
        add_env_override_issues(issues);
    } catch (const toml::ParseError& error) {
        issues.add(IssueCode::config_parse_failed, {}, error.message());
    } catch (const Failure& failure) {
        issues.add(IssueCode::config_read_failed, {}, failure.message());
    }
    return std::move(issues).status(is_complete ? StatusSource::snapshot : StatusSource::legacy);
}

namespace {

std::string shown_value(const std::string& name, const std::string& value) {
    if (may_name_secret(name)) return mask_secret(value);
    // The address of a proxy may lack "http://". Add "://", so that a password in it is found.
    constexpr std::string_view scheme_end = "://";
    if (value.contains(scheme_end)) return mask_secrets_within(value);
    return mask_secrets_within(fmt::format("{}{}", scheme_end, value)).substr(scheme_end.size());
}

}  // namespace

std::vector<CodexEnvVarPreview> codex_env_preview() {
    std::set<std::string> names = {"CODEX_HOME",    "OPENAI_API_KEY", "OPENAI_BASE_URL",
                                   "OPENAI_ORG_ID", "OPENAI_PROJECT", "HTTPS_PROXY",
                                   "HTTP_PROXY",    "ALL_PROXY",      "NO_PROXY"};
    for (auto** entry = environ; *entry; ++entry) {
        const std::string_view variable = *entry;
        const bool may_matter = variable.starts_with("CODEX_") || variable.starts_with("OPENAI_");
        const auto name = variable.substr(0, variable.find('='));
        if (may_matter && text::is_valid_utf8(name)) names.emplace(name);
    }

    std::vector<CodexEnvVarPreview> previews;
    for (const auto& name : names) {
        const auto value = environment_variable(name);
        auto& preview = previews.emplace_back(name, std::nullopt, value.has_value());
        if (value) preview.value = shown_value(name, *value);
        if (overrides_codex(name, value)) preview.level = MarkLevel::mismatch;
    }
    return previews;
}

}  // namespace desktop_lib::commands::codex
