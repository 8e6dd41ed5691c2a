#pragma once

#include "base/json/records.h"

namespace desktop_lib::hub_mcp {

// Something that can answer questions of the user's team: either plain documents, or a "knowledge
// role", which answers questions about one subject from the documents assigned to it.
struct DirectorySource {
    std::string id, name, description;
    std::string entity_kind = "source";  // "role" for a knowledge role
    std::string slug;                    // the short name of a role
    std::string cannot_answer;
    std::string authorization_scope = "interface";
    std::string consent = "notify_owner";
    std::vector<std::string> source_ids;
    std::string owner_label, reviewer_label;
    std::uint32_t freshness_days = 30;
    std::vector<std::string> example_questions;
    std::string version, synced_at;
    bool online = false;

    static constexpr auto fields = std::tuple{
        json::required("id", &DirectorySource::id),
        json::required("name", &DirectorySource::name),
        json::defaulted("description", &DirectorySource::description),
        json::defaulted("entityKind", &DirectorySource::entity_kind),
        json::defaulted("slug", &DirectorySource::slug),
        json::defaulted("cannotAnswer", &DirectorySource::cannot_answer),
        json::defaulted("authorizationScope", &DirectorySource::authorization_scope),
        json::defaulted("consent", &DirectorySource::consent),
        json::defaulted("sourceIds", &DirectorySource::source_ids),
        json::defaulted("ownerLabel", &DirectorySource::owner_label),
        json::defaulted("reviewerLabel", &DirectorySource::reviewer_label),
        json::defaulted("freshnessDays", &DirectorySource::freshness_days),
        json::defaulted("exampleQuestions", &DirectorySource::example_questions),
        json::required("version", &DirectorySource::version),
        json::required("syncedAt", &DirectorySource::synced_at),
        json::required("online", &DirectorySource::online),
    };
};

struct DirectoryWorkspace {
    std::string name;

    static constexpr auto fields = std::tuple{json::required("name", &DirectoryWorkspace::name)};
};

struct DirectoryResponse {
    DirectoryWorkspace workspace;
    bool hub_online = false;
    std::vector<DirectorySource> sources;

    static constexpr auto fields = std::tuple{
        json::required("workspace", &DirectoryResponse::workspace),
        json::required("hubOnline", &DirectoryResponse::hub_online),
        json::required("sources", &DirectoryResponse::sources),
    };
};

// Asks the hub for everything in the user's team that can answer questions. Throws a Failure that
// the user can read. Blocks.
DirectoryResponse fetch_directory();

// Returns one of the sources. `who` is its id, its name, a part of its name, or the short name of a
// role. Throws a Failure if no source matches, or more than one.
const DirectorySource& choose_source(const std::vector<DirectorySource>& sources,
                                     std::string_view who);

// Returns a text from which an agent learns what it can ask the user's team.
std::string listing(const DirectoryResponse& directory);

}  // namespace desktop_lib::hub_mcp
