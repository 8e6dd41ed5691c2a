/*
 * Fetches categories and skills from the marketplace and turns them into the types that pages get.
 * A catalog query is first cleaned up and checked, and then its sort order picks one of two ways.
 * Showcases arrive as a whole list, so filtering, counting and paging happen here. For other
 * orders, the filters and the page number go to the server, which returns one page and the total.
 * Both ways end in `map_api_skill`, so pages see the same shape of item either way.
 */
#include "commands/skills/skill_hub/catalog.h"

#include "base/log.h"
#include "base/text.h"
#include "base/version.h"
#include "commands/skills/skill_hub/marketplace.h"
#include "commands/skills/skill_hub/names.h"
#include "deployment.h"

namespace desktop_lib::commands::skill_hub {

std::optional<bool> api_key_label(const std::optional<ApiSkillLabels>& labels) {
    // The label is text, so there are three results: "True" gives true, "false" gives false, and a
    // missing label or any other word gives nothing.
    const auto label = labels ? labels->requires_api_key : std::nullopt;
    const auto word = text::lower_ascii(label.value_or(""));
    if (word == "true") return true;
    if (word == "false") return false;
    return {};
}

std::string homepage_of(std::string_view id) {
    return fmt::format("{}/skills/{}", deployment::skill_hub_site, id);
}

// ---- Categories

namespace {

struct ApiCategory {
    std::string key, name, name_en;
    // A category without this field counts as inactive and so isn't shown.
    bool active = false;

    static constexpr auto fields = std::tuple{
        json::required("key", &ApiCategory::key),
        json::required("name", &ApiCategory::name),
        json::required("nameEn", &ApiCategory::name_en),
        json::defaulted("active", &ApiCategory::active),
    };
};

struct ApiCategoriesResponse {
    std::vector<ApiCategory> items;

    static constexpr auto fields =
        std::tuple{json::required("items", &ApiCategoriesResponse::items)};
};

// The keys of categories follow the same rules as the ids of skills.
bool valid_category(std::string_view key) {
    return valid_id(key);
}

}  // namespace

Task<std::vector<SkillHubCategory>> skill_hub_categories() {
    const auto client = co_await skill_hub_client();
    const auto response = co_await client.json<ApiCategoriesResponse>(
        "load categories", {.path = "/api/v1/categories"});
    std::vector<SkillHubCategory> categories;
    for (const auto& [key, name, name_en, active] : response.items) {
        // Leaves out keys that `check` would reject, because a page sends the key back as a
        // filter.
        if (active && valid_category(key)) categories.push_back({key, name, name_en});
    }
    co_return categories;
}

// ---- Skills

namespace {

struct ApiSkill {
    // The slug is the one required field. The others may be missing, and `map_api_skill` then
    // fills in a fallback or passes on that there is no value.
    std::string slug;
    std::optional<std::string> name, icon_url, description, description_zh, category, version;
    std::uint64_t downloads = 0, installs = 0, stars = 0;
    std::optional<std::string> source, owner_name;
    std::optional<ApiSkillLabels> labels;
    std::optional<ApiNamespace> space;
    std::optional<ApiPublisher> publisher;
    std::vector<SkillHubSubcategory> subcategories;

    static constexpr auto fields = std::tuple{
        json::required("slug", &ApiSkill::slug),
        json::optional("name", &ApiSkill::name),
        json::optional("iconUrl", &ApiSkill::icon_url),
        json::optional("description", &ApiSkill::description),
        json::optional("description_zh", &ApiSkill::description_zh),
        json::optional("category", &ApiSkill::category),
        json::optional("version", &ApiSkill::version),
        json::defaulted("downloads", &ApiSkill::downloads),
        json::defaulted("installs", &ApiSkill::installs),
        json::defaulted("stars", &ApiSkill::stars),
        json::optional("source", &ApiSkill::source),
        json::optional("ownerName", &ApiSkill::owner_name),
        json::optional("labels", &ApiSkill::labels),
        json::optional("namespace", &ApiSkill::space),
        json::optional("publisher", &ApiSkill::publisher),
        json::defaulted("subCategories", &ApiSkill::subcategories),
    };
};

struct ApiSkillsData {
    std::vector<ApiSkill> skills;
    std::uint64_t total = 0;

    static constexpr auto fields = std::tuple{
        json::required("skills", &ApiSkillsData::skills),
        json::required("total", &ApiSkillsData::total),
    };
};

// The marketplace's response with one page of the list of skills. Only this response has its
// content in `data`, beside a code and a message.
struct ApiSkillsResponse {
    std::int64_t code = 0;
    ApiSkillsData data;
    std::string message;

    static constexpr auto fields = std::tuple{
        json::required("code", &ApiSkillsResponse::code),
        json::required("data", &ApiSkillsResponse::data),
        json::required("message", &ApiSkillsResponse::message),
    };
};

struct ApiShowcaseResponse {
    // Unlike in `ApiSkillsResponse`, the list is at the top level, and there is no code to check
    // and no total.
    std::vector<ApiSkill> skills;

    static constexpr auto fields =
        std::tuple{json::required("skills", &ApiShowcaseResponse::skills)};
};

std::string publisher_of(const ApiSkill& skill) {
    // The first source that exists wins, even if its name is empty: the publisher, then the
    // namespace, then the owner's name.
    if (skill.publisher) return skill.publisher->name;
    if (skill.space) return skill.space->display_name;
    return skill.owner_name.value_or("");
}

SkillHubCatalogItem map_api_skill(const ApiSkill& skill) {
    // A missing version becomes an empty text, which both the item and the check for `installable`
    // below use.
    const auto version = skill.version.value_or("");
    // The slug serves as both id and skill name, and as the fallback for the display name. The
    // Chinese description is preferred to the general one. A skill can be installed only if its
    // slug is a valid id and its version can be parsed; others are still listed.
    return {
        .id = skill.slug,
        .skill_name = skill.slug,
        .display_name = best_text(skill.name, skill.slug),
        .icon_url = safe_icon_url(skill.icon_url),
        .summary = best_text(skill.description_zh, skill.description),
        .category = skill.category.value_or(""),
        .version = version,
        .requires_api_key = api_key_label(skill.labels),
        .downloads = skill.downloads,
        .installs = skill.installs,
        .stars = skill.stars,
        .source = skill.source.value_or(""),
        .publisher_name = publisher_of(skill),
        .publisher_handle = skill.space ? skill.space->display_name : "",
        .publisher_verified = skill.publisher && skill.publisher->verified,
        .subcategories = skill.subcategories,
        .homepage = homepage_of(skill.slug),
        .installable = valid_id(skill.slug) && Version::parse(version),
    };
}

// ---- The query

void normalize(std::optional<std::string>& filter, std::size_t most_characters) {
    if (!filter) return;
    // The limits apply to the trimmed text, so spaces around a filter don't count towards its
    // length.
    const std::string trimmed(text::trim(*filter));
    // The length 3 is needed because the characters start with a NUL. Without it, the view would
    // end there and be empty, and no character would be refused.
    if (text::length(trimmed) > most_characters ||
        trimmed.find_first_of(std::string_view("\0\n\r", 3)) != trimmed.npos) {
        throw Failure("技能市场筛选条件无效，请重新输入");
    }
    // A blank filter becomes no filter, so later code needs to test only whether there is a value.
    filter = trimmed.empty() ? std::nullopt : std::optional(trimmed);
}

bool is_one_of(std::string_view text, std::initializer_list<std::string_view> values) {
    return std::ranges::find(values, text) != values.end();
}

void check(SkillHubCatalogQuery& query) {
    // Normalizing comes first, because the checks below compare exact words: " clawhub " passes
    // only once it is trimmed.
    normalize(query.keyword, 100);
    normalize(query.category, 64);
    normalize(query.source, 16);
    normalize(query.api_key, 16);
    if (query.category && !valid_category(*query.category)) {
        throw Failure("技能市场分类无效，请刷新后重试");
    }
    // A missing source or API key filter is replaced by an allowed word, so it passes. Pages must
    // start at 1, because `load_showcase` subtracts 1 from the unsigned number, and 0 would wrap
    // to a huge value.
    const bool is_valid =
        is_one_of(query.sort_by,
                  {"rank", "stars", "score", "downloads", "updated_at", "curated_score"}) &&
        query.page >= 1 && query.page <= 10'000 && query.page_size >= 1 && query.page_size <= 100 &&
        is_one_of(query.source.value_or("community"), {"community", "clawhub"}) &&
        is_one_of(query.api_key.value_or("none"), {"none", "required"});
    if (!is_valid) throw Failure("技能市场查询条件无效，请刷新后重试");
}

// ---- Showcases: short lists that the marketplace sends whole, so they are filtered here

std::optional<std::string_view> showcase_endpoint(std::string_view sort_by) {
    // These two sort orders are lists of their own on the marketplace. For the others, the empty
    // result sends the query to the general listing.
    if (sort_by == "rank") return "trending";
    if (sort_by == "curated_score") return "recommended";
    return {};
}

bool in_category(const ApiSkill& skill, const std::string& category) {
    // "pay-skill" isn't a category of the marketplace. It selects all skills that cost money.
    if (category != "pay-skill") return skill.category == category;
    const auto pricing = skill.labels ? skill.labels->pricing_type : std::nullopt;
    return text::lower_ascii(pricing.value_or("")) == "paid";
}

bool from_source(const ApiSkill& skill, std::string_view source) {
    // Every source other than "clawhub" counts as the community. With the filter "community", a
    // skill from "clawhub" gives true == false and is left out. A skill without a source matches
    // neither filter.
    return skill.source && (*skill.source == "clawhub") == (source == "clawhub");
}

bool mentions(const ApiSkill& skill, const std::string& keyword) {
    const auto wanted = text::lower(keyword);
    // Copied into an optional so that the slug can stand in one array with the other fields, which
    // are optional. The array holds pointers, so this copy must outlive the search.
    const std::optional<std::string> slug = skill.slug;
    return std::ranges::any_of(
        std::array{&slug, &skill.name, &skill.description_zh, &skill.description,
                   &skill.owner_name},
        [&](const auto* text) { return *text && text::lower(**text).contains(wanted); });
}

bool showcase_matches(const ApiSkill& skill, const SkillHubCatalogQuery& query) {
    // A missing filter lets every skill through, and the filters given must all match. A skill
    // that doesn't say whether it needs an API key matches neither "required" nor "none", because
    // an empty optional equals neither true nor false.
    return (!query.category || in_category(skill, *query.category)) &&
           (!query.source || from_source(skill, *query.source)) &&
           (!query.api_key || api_key_label(skill.labels) == (query.api_key == "required")) &&
           (!query.keyword || mentions(skill, *query.keyword));
}

Task<SkillHubCatalogResponse> load_showcase(const MarketplaceClient& client, std::string_view name,
                                            SkillHubCatalogQuery query) {
    const auto response = co_await client.json<ApiShowcaseResponse>(
        "load showcase", {.path = fmt::format("/api/v1/showcase/{}", name)});
    SkillHubCatalogResponse page{.page = query.page, .page_size = query.page_size};
    // Page 3 with 20 skills per page starts at position 40 and takes the positions 40 to 59.
    const auto first = (std::uint64_t{query.page} - 1) * query.page_size;
    for (const auto& skill : response.skills) {
        if (!showcase_matches(skill, query)) continue;
        // Positions count matching skills, not all that were sent. The loop goes on after the page
        // is full, because `total` must cover all pages. A page past the end is therefore empty
        // but still has the right total.
        const auto position = page.total++;
        if (position >= first && position < first + query.page_size) {
            page.skills.push_back(map_api_skill(skill));
        }
    }
    co_return page;
}

FormFields listing_query(const SkillHubCatalogQuery& query) {
    FormFields fields = {{"sortBy", query.sort_by},
                         {"order", "desc"},
                         {"page", std::to_string(query.page)},
                         {"pageSize", std::to_string(query.page_size)}};
    if (query.keyword) fields.emplace_back("keyword", *query.keyword);
    if (query.category) fields.emplace_back("category", *query.category);
    if (query.source) fields.emplace_back("source", *query.source);
    if (query.api_key) {
        // fmt writes the comparison as a word, so "required" gives "requires_api_key:true" and
        // "none" gives "requires_api_key:false".
        fields.emplace_back("labels",
                            fmt::format("requires_api_key:{}", query.api_key == "required"));
    }
    return fields;
}

Task<SkillHubCatalogResponse> load_listing(const MarketplaceClient& client,
                                           SkillHubCatalogQuery query) {
    const auto response = co_await client.json<ApiSkillsResponse>(
        "load catalog", {.path = "/api/skills", .query = listing_query(query)});
    // A response can be well formed and still report an error in its code. The server's message
    // goes to the log, and the user gets a general one.
    if (response.code != 0) {
        log_line("skill_hub catalog API returned code {}: {}", response.code, response.message);
        throw Failure("SkillHub 暂时无法返回技能目录，请稍后重试");
    }
    SkillHubCatalogResponse page{
        .total = response.data.total, .page = query.page, .page_size = query.page_size};
    for (const auto& skill : response.data.skills) page.skills.push_back(map_api_skill(skill));
    co_return page;
}

}  // namespace

Task<SkillHubCatalogResponse> skill_hub_catalog(SkillHubCatalogQuery query) {
    // Changes the query in place and throws on a bad one before the client is created. Both
    // loaders rely on its trimmed filters and checked page numbers.
    check(query);
    const auto client = co_await skill_hub_client();
    if (const auto showcase = showcase_endpoint(query.sort_by)) {
        // The loader takes the client by reference. It must be awaited here, so that the client in
        // this coroutine outlives it.
        co_return co_await load_showcase(client, *showcase, query);
    }
    co_return co_await load_listing(client, query);
}

}  // namespace desktop_lib::commands::skill_hub
