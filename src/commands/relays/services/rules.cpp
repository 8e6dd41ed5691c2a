#include "commands/relays/services/rules.h"

#include "base/crypto.h"
#include "base/text.h"
#include "base/url.h"
#include "commands/codex/configuration/auth.h"
#include "commands/codex/relay/relay.h"
#include "commands/proxy/codex_http_proxy/upstreams.h"
#include "deployment.h"

namespace desktop_lib::commands::custom_relay {

namespace {

constexpr std::size_t most_services = 10;
constexpr std::size_t longest_name = 64, longest_key = 8192, longest_address = 2048;
constexpr int last_suffix = 12;

bool is_invisible(char32_t character) {
    const auto between = [&](char32_t first, char32_t last) {
        return first <= character && character <= last;
    };
    return character == 0xAD || between(0x200B, 0x200F) || between(0x202A, 0x202E) ||
           character == 0x2060 || between(0x2066, 0x2069) || character == 0xFEFF;
}

bool is_letter_or_number(char32_t character) {
    return text::is_alphabetic(character) || text::is_numeric(character);
}

bool is_allowed(char32_t character) {
    return is_letter_or_number(character) || character == ' ' || character == '-' ||
           character == '_' || character == '.';
}

std::string_view without_end(std::string_view text, std::string_view characters) {
    return text.substr(0, text.find_last_not_of(characters) + 1);
}

std::string_view first_bytes(std::string_view text, std::size_t most) {
    if (text.size() <= most) return text;
    const auto is_inside_character = [&] {
        return (static_cast<unsigned char>(text[most]) & 0xC0) == 0x80;
    };
    while (most > 0 && is_inside_character()) --most;
    return text.substr(0, most);
}

std::string normalize_name(std::string_view name) {
    std::string visible;
    for (const auto character : text::characters(name)) {
        if (!is_invisible(character)) visible += text::to_utf8(character);
    }
    return text::with_single_blanks(visible);
}

// Returns the name in lower case, with "-" between the words: "My Relay!" becomes "my-relay".
std::string slug_of(std::string_view name) {
    std::string slug;
    for (const auto character : text::characters(text::trim(name))) {
        if (is_letter_or_number(character)) {
            slug += text::lower(text::to_utf8(character));
        } else if (!slug.ends_with('-')) {
            slug += '-';
        }
    }
    const auto start = text::first_characters(text::strip(slug, "-"), 16);
    return std::string(without_end(start, "-"));
}

}  // namespace

std::string validate_name(std::string_view name) {
    auto result = normalize_name(name);
    if (result.empty()) throw Failure("请填写名称");
    if (result.size() > longest_name) throw Failure("名称过长，请精简后重试");
    if (!std::ranges::all_of(text::characters(result), is_allowed)) {
        throw Failure("名称只能包含中英文、数字、空格和 - _ . 这几种字符");
    }
    return result;
}

std::string sanitize_name_for_import(std::string_view name) {
    std::string allowed;
    for (const auto character : text::characters(normalize_name(name))) {
        if (is_allowed(character)) allowed += text::to_utf8(character);
    }
    return normalize_name(allowed);
}

bool name_taken(const std::vector<CustomRelayService>& services, std::string_view name,
                const std::optional<std::string>& except_id) {
    const auto wanted = text::lower(name);
    if (wanted == text::lower(deployment::product_name)) return true;
    return std::ranges::any_of(services, [&](const auto& service) {
        return service.id != except_id && text::lower(service.name) == wanted;
    });
}

void reject_duplicate_name(const std::vector<CustomRelayService>& services, std::string_view name,
                           const std::optional<std::string>& except_id) {
    if (name_taken(services, name, except_id)) throw Failure("已有同名的中转站，请换一个名称");
}

std::optional<std::string> dedupe_name_for(const CustomRelayStore& store, const std::string& owner,
                                           const std::string& name) {
    const auto* account = store.bucket(owner);
    const auto services = account ? account->services : std::vector<CustomRelayService>();
    if (!name_taken(services, name)) return name;
    for (int number = 2; number <= last_suffix; ++number) {
        const auto suffix = fmt::format("-{}", number);
        const auto start = without_end(first_bytes(name, longest_name - suffix.size()), "- ");
        if (start.empty()) return std::nullopt;
        auto candidate = std::string(start) + suffix;
        if (!name_taken(services, candidate)) return candidate;
    }
    return std::nullopt;
}

void check_service_limit(const CustomRelayAccount& account) {
    if (account.services.size() >= most_services) {
        throw Failure(fmt::format("最多保存 {} 个自定义中转站", most_services));
    }
}

std::string slug_key_from(std::string_view name, const std::vector<CustomRelayService>& others) {
    const auto is_free = [&](const std::string& key) {
        // The key "korvel" is reserved for Korvel's own service.
        return key != "korvel" && std::ranges::none_of(others, [&](const auto& service) {
                   return relay_key_of(service) == key;
               });
    };
    auto base = slug_of(name);
    if (base.empty()) base = "relay";
    if (is_free(base)) return base;
    for (int number = 2; number <= last_suffix; ++number) {
        auto candidate = fmt::format("{}-{}", base, number);
        if (is_free(candidate)) return candidate;
    }
    return crypto::new_uuid().substr(0, 8);
}

std::string validate_api_key(std::string_view key) {
    key = text::trim(key);
    if (key.starts_with(codex_http_proxy::account_key_start)) {
        throw Failure("这是本机账号连接令牌，请通过账号登录添加供应商。");
    }
    if (key.empty()) throw Failure("请填写 API Key");
    if (key.size() > longest_key || key.find_first_of("\r\n") != key.npos) {
        throw Failure("API Key 格式不正确");
    }
    if (codex::is_local_token(key)) {
        throw Failure(
            "这串 Key 是 Korvel 本机代理的临时令牌,不是该供应商的 API Key,请填写供应商提供的 Key");
    }
    return std::string(key);
}

std::string normalize_base_url(std::string_view address) {
    address = without_end(text::trim(address), "/");
    if (address.empty() || address.size() > longest_address) {
        throw Failure("请填写有效的 API 地址");
    }
    if (!codex::is_safe_base_url(address)) {
        throw Failure("API 地址必须使用 HTTPS；仅本机 localhost 可使用 HTTP");
    }
    const auto url = Url::parse(address);
    // Refuse a backslash in the host: programs disagree on where such a host ends, so the key could
    // be sent to another server.
    const auto host = address.substr(0, address.find_first_of("/?#", address.find("://") + 3));
    if (!url || host.contains('\\')) throw Failure("请填写有效的 API 地址");
    if (url->has_credentials() || url->query || url->fragment) {
        throw Failure("API 地址不能包含账号、查询参数或片段");
    }
    const auto path = without_end(url->path, "/");
    for (const auto end : {"/responses", "/chat/completions", "/messages", "/completions"}) {
        if (path.ends_with(end)) {
            throw Failure("请填写 API 的基础地址，不要带上具体接口路径");
        }
    }
    return std::string(address);
}

std::string normalize_website_url(std::string_view address) {
    address = text::trim(address);
    if (address.empty()) return "";
    const auto url = Url::parse(address);
    if (address.size() > longest_address || !url) throw Failure("请填写有效的官网地址");
    if (!url->is_http()) throw Failure("官网地址必须以 http:// 或 https:// 开头");
    if (url->has_credentials()) throw Failure("官网地址不能包含账号信息");
    return std::string(address);
}

}  // namespace desktop_lib::commands::custom_relay
