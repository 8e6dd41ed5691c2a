/*
 * Defines the records that pass between the marketplace, this program and its pages, and the two
 * tasks that load them. Each record lists its JSON names in `fields`, so a renamed member can keep
 * its name in the data. Types that start with `Api` describe what the marketplace sends, and the
 * others what pages send or receive. A page loads the categories, puts a key into a query, and
 * gets back one page of items with the total.
 */
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/records.h"
#include "net/task.h"

// What the marketplace offers: its categories, and its skills page by page.
namespace desktop_lib::commands::skill_hub {

// ---- Data from the marketplace

struct SkillHubSubcategory {
    // Used in both directions: read from the marketplace's skills and passed on unchanged to
    // pages.
    std::string key, name;

    static constexpr auto fields = std::tuple{
        json::required("key", &SkillHubSubcategory::key),
        json::required("name", &SkillHubSubcategory::name),
    };
};

struct ApiSkillLabels {
    // Both labels are text, even the one that means yes or no, so `api_key_label` has to interpret
    // it. The pricing type decides which skills the "pay-skill" category selects in a showcase.
    std::optional<std::string> pricing_type, requires_api_key;

    static constexpr auto fields = std::tuple{
        json::optional("pricing_type", &ApiSkillLabels::pricing_type),
        json::optional("requires_api_key", &ApiSkillLabels::requires_api_key),
    };
};

struct ApiNamespace {
    // Becomes the publisher's handle in an item, and also the publisher's name if the skill has no
    // publisher.
    std::string display_name;

    static constexpr auto fields = std::tuple{
        json::required("displayName", &ApiNamespace::display_name),
    };
};

struct ApiPublisher {
    std::string name;
    // False if the marketplace leaves it out, so a publisher counts as verified only if that is
    // stated.
    bool verified = false;

    static constexpr auto fields = std::tuple{
        json::required("name", &ApiPublisher::name),
        json::defaulted("verified", &ApiPublisher::verified),
    };
};

// Returns whether the skill needs an API key, or nothing if the marketplace doesn't say.
std::optional<bool> api_key_label(const std::optional<ApiSkillLabels>& labels);

// ---- Data for pages

struct SkillHubCategory {
    std::string key, name, name_en;

    static constexpr auto fields = std::tuple{
        json::required("key", &SkillHubCategory::key),
        json::required("name", &SkillHubCategory::name),
        json::required("nameEn", &SkillHubCategory::name_en),
    };
};

struct SkillHubCatalogItem {
    // The id and the skill name are both the marketplace's slug. The display name falls back to
    // it.
    std::string id, skill_name, display_name;
    std::optional<std::string> icon_url;
    std::string summary, category, version;
    // Has three states. No value means that the marketplace doesn't say, which isn't the same as
    // false.
    std::optional<bool> requires_api_key;
    std::uint64_t downloads = 0, installs = 0, stars = 0;
    // Empty texts, not missing values, if the marketplace gives none.
    std::string source, publisher_name, publisher_handle;
    bool publisher_verified = false;
    std::vector<SkillHubSubcategory> subcategories;
    std::string homepage;
    // False if the id isn't valid or the version can't be parsed. Such a skill is still listed.
    bool installable = false;

    static constexpr auto fields = std::tuple{
        json::required("id", &SkillHubCatalogItem::id),
        json::required("skillName", &SkillHubCatalogItem::skill_name),
        json::required("displayName", &SkillHubCatalogItem::display_name),
        json::optional("iconUrl", &SkillHubCatalogItem::icon_url),
        json::required("summary", &SkillHubCatalogItem::summary),
        json::required("category", &SkillHubCatalogItem::category),
        json::required("version", &SkillHubCatalogItem::version),
        json::optional("requiresApiKey", &SkillHubCatalogItem::requires_api_key),
        json::required("downloads", &SkillHubCatalogItem::downloads),
        json::required("installs", &SkillHubCatalogItem::installs),
        json::required("stars", &SkillHubCatalogItem::stars),
        json::required("source", &SkillHubCatalogItem::source),
        json::required("publisherName", &SkillHubCatalogItem::publisher_name),
        json::required("publisherHandle", &SkillHubCatalogItem::publisher_handle),
        json::required("publisherVerified", &SkillHubCatalogItem::publisher_verified),
        json::required("subcategories", &SkillHubCatalogItem::subcategories),
        json::required("homepage", &SkillHubCatalogItem::homepage),
        json::required("installable", &SkillHubCatalogItem::installable),
    };
};

// Returns the address of the skill's page on the marketplace's website.
std::string homepage_of(std::string_view id);

struct SkillHubCatalogQuery {
    // A blank filter counts as none. The source is "community" or "clawhub", and the API key
    // filter is "required" or "none". Anything else there makes the query fail.
    std::optional<std::string> keyword, category, source, api_key;
    // Also selects where the skills come from: "rank" and "curated_score" load showcases, and the
    // other allowed orders load the general listing.
    std::string sort_by;
    // Pages count from 1 up to 10,000, with 1 to 100 skills each. The default 0 is outside both
    // ranges, so a query must set both numbers.
    std::uint32_t page = 0, page_size = 0;

    static constexpr auto fields = std::tuple{
        json::optional("keyword", &SkillHubCatalogQuery::keyword),
        json::optional("category", &SkillHubCatalogQuery::category),
        json::optional("source", &SkillHubCatalogQuery::source),
        json::optional("apiKey", &SkillHubCatalogQuery::api_key),
        json::required("sortBy", &SkillHubCatalogQuery::sort_by),
        json::required("page", &SkillHubCatalogQuery::page),
        json::required("pageSize", &SkillHubCatalogQuery::page_size),
    };
};

struct SkillHubCatalogResponse {
    std::vector<SkillHubCatalogItem> skills;
    std::uint64_t total = 0;  // The number of skills on all pages.
    // Copied from the query, so a page of results shows which request it answers.
    std::uint32_t page = 0, page_size = 0;

    static constexpr auto fields = std::tuple{
        json::required("skills", &SkillHubCatalogResponse::skills),
        json::required("total", &SkillHubCatalogResponse::total),
        json::required("page", &SkillHubCatalogResponse::page),
        json::required("pageSize", &SkillHubCatalogResponse::page_size),
    };
};

// Leaves out categories that are inactive or whose key isn't valid.
Task<std::vector<SkillHubCategory>> skill_hub_categories();
// Throws a Failure for an invalid query before it contacts the marketplace.
Task<SkillHubCatalogResponse> skill_hub_catalog(SkillHubCatalogQuery query);

}  // namespace desktop_lib::commands::skill_hub
