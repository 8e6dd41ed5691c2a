#include "commands/skills/skill_hub/marketplace.h"

#include "base/log.h"
#include "base/text.h"
#include "commands/network/network_proxy/network_proxy.h"
#include "deployment.h"

namespace desktop_lib::commands::skill_hub {

// ---- Requests

namespace {

constexpr int most_redirects = 4;

bool may_follow(const Url& from, const Url& to) {
    // Where one program stands in for the marketplace, its address is the marketplace's too.
    if (to.is_http() && to.origin() == deployment::stand_in()) return true;
    // What arrives is trusted because of the encrypted connection, the signing keys above all.
    if (from.scheme == "https" && to.scheme != "https") return false;
    return to.host == Url::parse(deployment::skill_hub_api)->host ||
           to.host == deployment::skill_storage_host ||
           to.host == deployment::regional_skill_storage_host;
}

std::chrono::milliseconds time_until(std::chrono::steady_clock::time_point deadline) {
    const auto left = std::chrono::duration_cast<std::chrono::milliseconds>(
        deadline - std::chrono::steady_clock::now());
    return std::max(left, std::chrono::milliseconds(1));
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
        co_await blocking([] { network_proxy::proxy_for(deployment::skill_hub_api); });
    } catch (const Failure& failure) {
        log_line("skill_hub client build failed: {}", failure.message());
        throw Failure("技能市场暂时不可用，请稍后重试");
    }
    co_return MarketplaceClient();
}

Task<std::unique_ptr<http::Stream>> MarketplaceClient::open(MarketplaceRequest request) const {
    const auto deadline = std::chrono::steady_clock::now() + request.limit;
    auto address = deployment::skill_hub_api + request.path;
    if (!request.query.empty()) address += "?" + form_encoded(request.query);
    auto url = *Url::parse(address);
    for (int redirects = 0;; ++redirects) {
        const auto limit = time_until(deadline);
        auto answer = co_await client_.open(
            {.url = deployment::outside(url.text()), .connect_limit = limit, .limit = limit});
        const auto* location = http::redirect(answer->status, answer->headers);
        if (!location) co_return answer;
        if (redirects == most_redirects) {
            throw http::RequestError({"too many SkillHub redirects"});
        }
        const auto target = url.join(*location);
        if (!target || !may_follow(url, *target)) {
            throw http::RequestError({"SkillHub redirected outside its package hosts"});
        }
        url = *target;
    }
}

// ---- Answers

namespace {

std::uint64_t announced_size(const http::Stream& answer) {
    const auto text = answer.headers.get("content-length");
    std::uint64_t size = 0;
    std::from_chars(text.data(), text.data() + text.size(), size);
    return size;
}

}  // namespace

Task<std::string> skill_hub_response_bytes(std::string label, http::Stream& answer,
                                           std::size_t limit) {
    constexpr auto too_large = "SkillHub 返回的数据超出当前支持范围";
    if (answer.status < 200 || answer.status > 299) {
        log_line("skill_hub {} returned HTTP {} {}", label, answer.status, answer.reason);
        throw Failure("暂时无法从 SkillHub 获取数据，请稍后重试");
    }
    if (announced_size(answer) > limit) {
        log_line("skill_hub {} response exceeds {} bytes", label, limit);
        throw Failure(too_large);
    }

    std::string body;
    try {
        while (const auto piece = co_await answer.read()) {
            body += *piece;
            if (body.size() > limit) break;
        }
    } catch (const http::RequestError& error) {
        log_line("skill_hub {} body read failed: {}", label, error.message());
        throw Failure("SkillHub 数据传输未完成，请检查网络后重试");
    }
    if (body.size() > limit) {
        log_line("skill_hub {} response body too large: {} > {}", label, body.size(), limit);
        throw Failure(too_large);
    }
    co_return body;
}

Task<std::string> MarketplaceClient::json_text(std::string label,
                                               MarketplaceRequest request) const {
    std::unique_ptr<http::Stream> answer;
    try {
        answer = co_await open(std::move(request));
    } catch (const http::RequestError& error) {
        log_line("skill_hub {} request failed: {}", label, error.message());
        throw MarketplaceUnreachable("无法连接 SkillHub，请检查网络后重试");
    }
    co_return co_await skill_hub_response_bytes(label, *answer, skill_hub_json_max_bytes);
}

void MarketplaceClient::refuse_json(const std::string& label, const Failure& failure) {
    log_line("skill_hub {} JSON decode failed: {}", label, failure.message());
    throw Failure("SkillHub 返回的数据格式暂不兼容，请稍后重试");
}

Task<void> run_some_at_once(std::size_t at_once, std::size_t count,
                            std::function<Task<void>(std::size_t)> job) {
    // All run on this task's thread, so they need no lock to share the number of the next job.
    std::size_t next = 0;
    const auto work = [&]() -> Task<void> {
        while (next < count) co_await job(next++);
    };
    std::vector<Task<void>> workers;
    for (std::size_t i = 0; i < std::min(at_once, count); ++i) workers.push_back(work());
    co_await all_of(std::move(workers));
}

// ---- What the answers hold

std::string best_text(const std::optional<std::string>& preferred,
                      const std::optional<std::string>& fallback) {
    for (const auto* text : {&preferred, &fallback}) {
        if (*text && !text::trim(**text).empty()) return **text;
    }
    return {};
}

std::optional<std::string> safe_icon_url(const std::optional<std::string>& address) {
    const auto url = address ? Url::parse(text::trim(*address)) : std::nullopt;
    if (!url || url->scheme != "https" || url->has_credentials()) return {};
    const bool may_load = url->host == deployment::skill_storage_host ||
                          url->host == deployment::raw_files_host ||
                          url->host == deployment::image_cache_host;
    return may_load ? std::optional(url->text()) : std::nullopt;
}

}  // namespace desktop_lib::commands::skill_hub
