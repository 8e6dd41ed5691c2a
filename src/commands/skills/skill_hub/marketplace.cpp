/*
 * Sends requests to the marketplace and reads the responses within a size limit.
 * `skill_hub_client` checks the proxy settings before it hands out a client. `json_text` then
 * opens the request, follows redirects only to accepted hosts, and collects the body. A request
 * that gets no response becomes `MarketplaceUnreachable`, while a bad status, an oversized body or
 * a broken transfer becomes a plain `Failure`, so callers can tell a missing network from a bad
 * response. The helpers at the end limit how many jobs run at once and pick usable values from
 * responses.
 */
#include "commands/skills/skill_hub/marketplace.h"

#include "base/log.h"
#include "base/text.h"
#include "commands/network/network_proxy/network_proxy.h"
#include "deployment.h"

namespace desktop_lib::commands::skill_hub {

// ---- Requests

namespace {

// 4 << 20 is 4,194,304 bytes, or 4 MiB.
constexpr std::size_t skill_hub_json_max_bytes = 4 << 20;

// Returns the address of a redirect. Throws if it leads away from the marketplace's own hosts. We
// trust the marketplace's signing keys only because they come from these hosts over HTTPS.
std::string checked_redirect(const Url& url) {
    // The stand-in plays the marketplace in development and tests, so allow its address too.
    const bool stands_in = url.is_http() && url.origin() == deployment::stand_in();
    // Hosts are compared in full, so a subdomain of one of them doesn't count as the marketplace's
    // own.
    const bool is_own = url.host == Url::parse(deployment::skill_hub_api)->host ||
                        url.host == deployment::skill_storage_host ||
                        url.host == deployment::regional_skill_storage_host;
    if (!stands_in && !(url.scheme == "https" && is_own)) {
        throw http::RequestError({"SkillHub redirected outside its package hosts"});
    }
    return deployment::outside(url.text());
}

}  // namespace

MarketplaceClient::MarketplaceClient()
    : client_([] {
          auto options = network_proxy::builder();
          options.user_agent = "Korvel-Desktop/SkillHub";
          return options;
      }()) {}

Task<MarketplaceClient> skill_hub_client() {
    try {
        // The result isn't needed. The call is made so that unusable proxy settings are reported
        // here, before any request is sent.
        co_await blocking([] { network_proxy::proxy_for(deployment::skill_hub_api); });
    } catch (const Failure& failure) {
        log_line("skill_hub client build failed: {}", failure.message());
        throw Failure("技能市场暂时不可用，请稍后重试");
    }
    co_return MarketplaceClient();
}

Task<std::unique_ptr<http::Stream>> MarketplaceClient::open(MarketplaceRequest request) const {
    auto address = deployment::skill_hub_api + request.path;
    if (!request.query.empty()) address += "?" + form_encoded(request.query);
    auto response =
        co_await client_.open({.url = deployment::outside(address),
                               .connect_timeout = request.timeout,
                               .timeout = request.timeout,
                               .follow = [](auto&, auto& to) { return checked_redirect(to); },
                               .most_redirects = 4});
    // After four redirects the client stops following, so a response that is still a redirect
    // means that the limit was reached.
    if (http::redirect(response->status, response->headers)) {
        throw http::RequestError({"too many SkillHub redirects"});
    }
    co_return response;
}

// ---- Responses

namespace {

// Returns 0 if the header is missing, isn't a number or doesn't fit, because `from_chars` then
// leaves `size` unchanged. Such a response passes the first check, and the limit is applied while
// its body is read.
std::uint64_t announced_size(const http::Stream& response) {
    const auto text = response.headers.get("content-length");
    std::uint64_t size = 0;
    std::from_chars(text.data(), text.data() + text.size(), size);
    return size;
}

}  // namespace

Task<std::string> skill_hub_response_bytes(std::string label, http::Stream& response,
                                           std::size_t limit) {
    constexpr auto too_large = "SkillHub 返回的数据超出当前支持范围";
    if (response.status < 200 || response.status > 299) {
        log_line("skill_hub {} returned HTTP {} {}", label, response.status, response.reason);
        throw Failure("暂时无法从 SkillHub 获取数据，请稍后重试");
    }
    // Refuses before any of the body is read if the announced size is already too large.
    if (announced_size(response) > limit) {
        log_line("skill_hub {} response exceeds {} bytes", label, limit);
        throw Failure(too_large);
    }

    std::string body;
    try {
        while (const auto piece = co_await response.read()) {
            body += *piece;
            // Stops at the first piece that goes over the limit, so a body without an end can't
            // fill the memory.
            if (body.size() > limit) break;
        }
    } catch (const http::RequestError& error) {
        log_line("skill_hub {} body read failed: {}", label, error.message());
        throw Failure("SkillHub 数据传输未完成，请检查网络后重试");
    }
    // Also needed after the check of the announced size, which may be missing or too small.
    if (body.size() > limit) {
        log_line("skill_hub {} response body too large: {} > {}", label, body.size(), limit);
        throw Failure(too_large);
    }
    co_return body;
}

Task<std::string> MarketplaceClient::json_text(std::string label,
                                               MarketplaceRequest request) const {
    std::unique_ptr<http::Stream> response;
    try {
        response = co_await open(std::move(request));
    } catch (const http::RequestError& error) {
        log_line("skill_hub {} request failed: {}", label, error.message());
        // Has its own type because `skill_hub_installed` stops early when connections are lost,
        // but not when a single response is bad.
        throw MarketplaceUnreachable("无法连接 SkillHub，请检查网络后重试");
    }
    co_return co_await skill_hub_response_bytes(label, *response, skill_hub_json_max_bytes);
}

void MarketplaceClient::refuse_json(const std::string& label, const Failure& failure) {
    log_line("skill_hub {} JSON decode failed: {}", label, failure.message());
    throw Failure("SkillHub 返回的数据格式暂不兼容，请稍后重试");
}

// Each worker takes the next index when its job is done, so a slow job doesn't hold up the others.
// With `at_once` 4 and `count` 10, four workers begin with jobs 0 to 3, and the first to finish
// takes job 4. If `count` is 0, no worker is made.
Task<void> run_some_at_once(std::size_t at_once, std::size_t count,
                            std::function<Task<void>(std::size_t)> job) {
    // All jobs run on this task's thread, so `next` needs no lock.
    std::size_t next = 0;
    // The workers refer to this lambda and to `next`, so both must live until `all_of` has
    // finished.
    const auto work = [&]() -> Task<void> {
        while (next < count) co_await job(next++);
    };
    std::vector<Task<void>> workers;
    for (std::size_t i = 0; i < std::min(at_once, count); ++i) workers.push_back(work());
    co_await all_of(std::move(workers));
}

// ---- Values in responses

std::string best_text(const std::optional<std::string>& preferred,
                      const std::optional<std::string>& fallback) {
    for (const auto* text : {&preferred, &fallback}) {
        // Text of only spaces counts as missing, so the fallback is used. The chosen text is
        // returned untrimmed.
        if (*text && !text::trim(**text).empty()) return **text;
    }
    return {};
}

std::optional<std::string> safe_icon_url(const std::optional<std::string>& address) {
    const auto url = address ? Url::parse(text::trim(*address)) : std::nullopt;
    // A missing address, one that can't be parsed, and one with a user name or password all end
    // here without an icon.
    if (!url || url->scheme != "https" || url->has_credentials()) return {};
    const bool may_load = url->host == deployment::skill_storage_host ||
                          url->host == deployment::raw_files_host ||
                          url->host == deployment::image_cache_host;
    // Returns the text of the parsed address and not the input, so what was checked is also what
    // gets loaded.
    return may_load ? std::optional(url->text()) : std::nullopt;
}

}  // namespace desktop_lib::commands::skill_hub
