/*
 * Builds the list of skills in the user's folder, first from the disk and then with details from
 * the marketplace. `local_installs` sorts each folder into managed by Korvel, local, or no skill.
 * `skill_hub_installed` requests details for the managed ones only, a few at a time, and falls
 * back to the list from the disk if the marketplace can't be reached. Once the requests are over,
 * it merges the details, compares versions, and stores names and icons in the owner records for
 * later runs without a network.
 */
#include "commands/skills/skill_hub/installed.h"

#include "base/files.h"
#include "base/log.h"
#include "base/paths.h"
#include "base/version.h"
#include "commands/codex/home.h"
#include "commands/skills/skill_hub/front_matter.h"
#include "commands/skills/skill_hub/marketplace.h"
#include "commands/skills/skill_hub/names.h"
#include "commands/skills/skill_hub/switching.h"

namespace desktop_lib::commands::skill_hub {

// ---- Skills on the disk

namespace {

// Believes a marker only if it names this very folder and its values are well formed. If the
// folder `review-copy` has a marker for `review`, the skill counts as local. The id later goes
// into a request path as it is, so it must be valid.
bool is_managed(const std::optional<OwnerMarker>& marker, const std::string& name) {
    return marker && marker->id == name && valid_id(name) && Version::parse(marker->version) &&
           valid_checksum(marker->checksum);
}

// `about` may be empty: a managed skill stays in the list even if its front matter can't be read.
SkillHubManagedInstall managed_install(const Path& skills_root, const Path& state_root,
                                       const OwnerMarker& marker,
                                       const std::optional<SkillFrontmatter>& about) {
    // Used where the marker has no usable name: the name from the front matter, or else the id.
    const auto fallback = about ? about->name : marker.id;
    SkillHubCatalogItem skill{
        .id = marker.id,
        .skill_name = marker.skill_name.value_or(fallback),
        .display_name = safe_display_name(marker.display_name).value_or(fallback),
        .icon_url = safe_icon_url(marker.icon_url),
        .summary = about ? about->description : "",
        .version = marker.version,
        .homepage = homepage_of(marker.id),
        .installable = true,
    };
    // The marketplace's latest version isn't known yet, so this asks with the installed one, and
    // `compare_with_latest` asks again later. It reads `skill`, so it must come before the move
    // below.
    auto status = status_for(skills_root, state_root,
                             {marker.checksum, marker.id, marker.version, skill.skill_name});
    return {.skill = std::move(skill), .status = std::move(status), .managed = true};
}

// `managed` stays false, so no details are requested for this skill and no record is written.
SkillHubManagedInstall local_install(const Path& folder, const std::string& name,
                                     const std::optional<OwnerMarker>& marker,
                                     const SkillFrontmatter& about) {
    // A marker that `is_managed` turned down still supplies the skill's name, but nothing else
    // from it is used.
    const auto skill_name = marker ? marker->skill_name : std::nullopt;
    return {
        .skill = {.id = name,
                  .skill_name = skill_name.value_or(about.name),
                  .display_name = about.name,
                  .summary = about.description},
        .status = {.id = name, .state = SkillState::local, .install_path = paths::text_of(folder)},
    };
}

// Returns nothing if the folder contains no skill.
std::optional<SkillHubManagedInstall> install_at(const Path& folder, const Path& state_root) {
    const auto name = paths::text_of(folder.filename());
    std::error_code error;
    // With an error code, a missing SKILL.md doesn't throw. An unrelated folder is skipped, and
    // the rest of the list is still built.
    const auto size = std::filesystem::file_size(folder / "SKILL.md", error);
    // The size is checked before the front matter is read, so an oversized file is never loaded
    // for the list.
    if (error || size > most_skill_file_bytes || !files::is_folder(folder) ||
        !files::is_file(folder / "SKILL.md") || !safe_local_component(name)) {
        return {};
    }
    const auto about = read_frontmatter(folder);
    // Korvel never installs a skill as a link. If the folder is one, the user has added the skill,
    // even if a marker file in it says otherwise.
    const auto marker = std::filesystem::is_symlink(folder, error)
                            ? std::nullopt
                            : read_marker(state_root, folder, name);
    if (is_managed(marker, name)) {
        return managed_install(folder.parent_path(), state_root, *marker, about);
    }
    // Without a valid marker, only readable front matter shows that this is a skill.
    return about ? std::optional(local_install(folder, name, marker, *about)) : std::nullopt;
}

std::vector<SkillHubManagedInstall> local_installs() {
    const auto skills_root = codex::user_skills_root(), state_root = user_state_root();
    // The configuration is read once and then used for all folders.
    const SkillSwitches switches(read_codex_config());
    const auto folders =
        io_step("scan managed skills", skills_root, "无法读取本机已安装 Skill，请稍后重试", [&] {
            // A missing folder just means that there are no skills yet. Only a folder that can't
            // be read is reported as a failure.
            return files::info(skills_root) ? files::entries(skills_root) : std::vector<Path>();
        });
    std::vector<SkillHubManagedInstall> installs;
    for (const auto& folder : folders) {
        auto install = install_at(folder, state_root);
        if (!install) continue;
        install->enabled = switches.is_on(folder);
        installs.push_back(std::move(*install));
    }
    std::ranges::sort(installs, {}, [](const auto& install) { return install.skill.id; });
    return installs;
}

}  // namespace

// ---- Details from the marketplace

namespace {

// Counts that the response leaves out stay 0.
struct ApiSkillStats {
    std::uint64_t downloads = 0, installs = 0, stars = 0;

    static constexpr auto fields = std::tuple{
        json::defaulted("downloads", &ApiSkillStats::downloads),
        json::defaulted("installs", &ApiSkillStats::installs),
        json::defaulted("stars", &ApiSkillStats::stars),
    };
};

// Only the slug is required, because `load_details` compares it with the requested id. A response
// that lacks any of the rest can still be used.
struct ApiInstalledPresentation {
    std::string slug;
    std::optional<std::string> display_name, icon_url, summary, summary_zh, category, source;
    std::optional<ApiSkillLabels> labels;
    std::vector<SkillHubSubcategory> subcategories;
    std::optional<ApiSkillStats> stats;

    static constexpr auto fields = std::tuple{
        json::required("slug", &ApiInstalledPresentation::slug),
        json::optional("displayName", &ApiInstalledPresentation::display_name),
        json::optional("iconUrl", &ApiInstalledPresentation::icon_url),
        json::optional("summary", &ApiInstalledPresentation::summary),
        json::optional("summaryZh", &ApiInstalledPresentation::summary_zh),
        json::optional("category", &ApiInstalledPresentation::category),
        json::optional("source", &ApiInstalledPresentation::source),
        json::optional("labels", &ApiInstalledPresentation::labels),
        json::defaulted("subCategories", &ApiInstalledPresentation::subcategories),
        json::optional("stats", &ApiInstalledPresentation::stats),
    };
};

struct ApiLatestVersion {
    std::string version;

    static constexpr auto fields =
        std::tuple{json::required("version", &ApiLatestVersion::version)};
};

struct ApiSkillDetailResponse {
    // Called `namespace` in the JSON, which is a reserved word in C++.
    std::optional<ApiNamespace> space;
    std::optional<ApiPublisher> publisher;
    ApiInstalledPresentation skill;
    std::optional<ApiLatestVersion> latest_version;

    static constexpr auto fields = std::tuple{
        json::optional("namespace", &ApiSkillDetailResponse::space),
        json::optional("publisher", &ApiSkillDetailResponse::publisher),
        json::required("skill", &ApiSkillDetailResponse::skill),
        json::optional("latestVersion", &ApiSkillDetailResponse::latest_version),
    };
};

// Returns nothing if the marketplace gives no usable response. Throws only if it can't be reached.
Task<std::optional<ApiSkillDetailResponse>> load_details(const MarketplaceClient& client,
                                                         std::string id) {
    try {
        auto details = co_await client.json<ApiSkillDetailResponse>(
            "load installed skill metadata",
            {.path = fmt::format("/api/v1/skills/{}", id), .timeout = std::chrono::seconds(5)});
        // Details of another skill would otherwise be shown here and stored in this skill's
        // record.
        if (details.skill.slug == id) co_return details;
        log_line("skill_hub installed metadata slug mismatch: {} != {}", details.skill.slug, id);
    } catch (const MarketplaceUnreachable&) {
        // The caller counts lost connections to decide when to give up, so they must not become an
        // empty result like other failures.
        throw;
    } catch (const Failure&) {
        // Return nothing. The list of installed skills then shows this skill without details from
        // the marketplace. The client has already logged the failure.
    }
    co_return std::nullopt;
}

void show(SkillHubCatalogItem& item, const ApiSkillDetailResponse& details) {
    const auto& skill = details.skill;
    // An unusable name leaves the one from the disk in place. The icon on the next line is
    // replaced in any case, so it disappears if the marketplace no longer offers a usable one.
    if (const auto name = safe_display_name(skill.display_name)) item.display_name = *name;
    item.icon_url = safe_icon_url(skill.icon_url);
    item.summary = best_text(skill.summary_zh, skill.summary);
    item.category = skill.category.value_or("");
    item.source = skill.source.value_or("");
    item.requires_api_key = api_key_label(skill.labels);
    item.subcategories = skill.subcategories;
    // Without statistics, the item keeps the counts that it had.
    if (const auto& stats = skill.stats) {
        item.downloads = stats->downloads;
        item.installs = stats->installs;
        item.stars = stats->stars;
    }
    if (details.space) item.publisher_handle = details.space->display_name;
    if (details.publisher) {
        item.publisher_name = details.publisher->name;
        item.publisher_verified = details.publisher->verified;
    }
}

void compare_with_latest(SkillHubManagedInstall& install, const ApiSkillDetailResponse& details) {
    // Without a version that can be compared, the status from the disk stays.
    if (!details.latest_version || !Version::parse(details.latest_version->version)) return;
    auto& skill = install.skill;
    // From here on, this is the version on offer. It was the installed one before.
    skill.version = details.latest_version->version;
    try {
        // The response gives only a version and no checksum, so the checksum is left out.
        install.status = status_for(codex::user_skills_root(), user_state_root(),
                                    {std::nullopt, skill.id, skill.version, skill.skill_name});
    } catch (const Failure&) {
        // Keep the previous status.
    }
}

// Stores the skill's name and icon, so that the list of installed skills can show them even if the
// marketplace can't be reached.
void store_presentation(const std::string& id, const ApiInstalledPresentation& skill) {
    try {
        // The record is read, compared and written under one lock, so that a change to the skill
        // can't slip in between.
        mutation_lock().with([&](auto) {
            const auto folder = codex::user_skills_root() / id, state_root = user_state_root();
            // The skill may have been removed or updated while its details were being requested.
            if (!files::is_folder(folder)) return;
            auto marker = read_marker(state_root, folder, id);
            if (!marker || marker->id != id) return;
            const auto before = *marker;
            if (const auto name = safe_display_name(skill.display_name))
                marker->display_name = name;
            marker->icon_url = safe_icon_url(skill.icon_url);
            // Avoids a write each time the list is shown. If a marker file is still in the skill's
            // folder, go on even without changes, to move its content into the state folder.
            if (*marker == before && !files::info(folder / marker_file)) return;
            // The record must be written before the marker file is removed. If the program ended
            // in between in the other order, nothing would show that Korvel owns the skill.
            write_owner_record(state_root, *marker);
            remove_marker_file(folder);
        });
    } catch (const Failure& failure) {
        // The list is complete without this record, so a failure here is only logged.
        log_line("skill_hub installed metadata record update failed ({}): {}", id,
                 failure.message());
    }
}

}  // namespace

Task<std::vector<SkillHubManagedInstall>> skill_hub_installed() {
    constexpr std::size_t most_requests_at_once = 4;
    auto installs = co_await blocking(local_installs);
    // Points into `installs`, so nothing may be added to or removed from that vector until the
    // details are merged.
    std::vector<SkillHubManagedInstall*> managed;
    for (auto& install : installs) {
        if (install.managed) managed.push_back(&install);
    }
    if (managed.empty()) co_return installs;

    // Entry `i` belongs to `managed[i]`, so the responses may arrive in any order.
    std::vector<std::optional<ApiSkillDetailResponse>> details(managed.size());
    bool reached = false;
    std::size_t lost = 0;
    try {
        const auto client = co_await skill_hub_client();
        co_await run_some_at_once(
            most_requests_at_once, managed.size(), [&](std::size_t i) -> Task<void> {
                try {
                    details[i] = co_await load_details(client, managed[i]->skill.id);
                    reached = true;
                } catch (const MarketplaceUnreachable&) {
                    // If all of the first requests are lost, there is probably no network. Stop, so
                    // that the user doesn't wait for each skill.
                    if (!reached && ++lost == most_requests_at_once) throw;
                }
            });
    } catch (const Failure&) {
        co_return installs;
    }
    // Merging reads and writes files, so it runs as blocking work, after all requests have ended.
    co_await blocking([&] {
        for (std::size_t i = 0; i < managed.size(); ++i) {
            if (!details[i]) continue;
            show(managed[i]->skill, *details[i]);
            compare_with_latest(*managed[i], *details[i]);
            store_presentation(managed[i]->skill.id, details[i]->skill);
        }
    });
    co_return installs;
}

}  // namespace desktop_lib::commands::skill_hub
