// Simulates the skill marketplace, from which Korvel installs skills for Codex: a catalogue to
// search, and signed packages. Tests add skills or new versions by POST to "/control/marketplace":
//     {"slug": "code-review", "version": "1.1.0", "files": {"SKILL.md": "…", "../evil": "…"}}
// The package gets a valid signature, whatever files it contains.
#include <openssl/evp.h>

#include "base/crypto.h"
#include "base/text.h"
#include "service/marketplace_skills.h"
#include "service/stand_in.h"

namespace korvel::service {

namespace {

using json::Array;
using json::Object;
using json::Value;

// The issuer and the key id appear both in each signature and in the list of public keys. Clients
// can match the two only if both places use these constants.
constexpr auto issuer = "skills.test";
constexpr auto key_id = "skills-2026";

using Files = std::map<std::string, std::string>;

// The state behind all routes of the marketplace. The handlers share one instance and reach it
// through Guarded.
struct Marketplace {
    std::vector<Skill> skills = all_skills();
    std::map<std::pair<std::string, std::string>, Files> packages;  // Added by tests.
    // Each instance generates its own Ed25519 key pair, so signatures from an earlier run do not
    // verify with the public key of this one.
    std::shared_ptr<EVP_PKEY> key{EVP_PKEY_Q_keygen(nullptr, nullptr, "ED25519"), EVP_PKEY_free};

    // Returns null for an unknown slug. The pointer leads into `skills`, so it is invalid once a
    // skill has been appended.
    Skill* find(std::string_view slug) {
        const auto found = std::ranges::find(skills, slug, &Skill::slug);
        return found == skills.end() ? nullptr : &*found;
    }
    // A package added by a test takes precedence over the skill's own files. An unknown slug gives
    // an empty set. The manifest, the signature and the file download all read from here, which
    // keeps their contents consistent with each other. The result is a copy and remains usable
    // outside the guard.
    Files files(const std::string& slug, const std::string& version) {
        if (const auto added = packages.find({slug, version}); added != packages.end()) {
            return added->second;
        }
        const auto* skill = find(slug);
        return skill ? skill->files(version) : Files();
    }
};

// ---- The catalogue

Object labels_of(const Skill& skill) {
    // The label for the API key is the string "true" or "false", not a JSON boolean.
    return {{"pricing_type", skill.paid ? "paid" : "free"},
            {"requires_api_key", skill.needs_api_key ? "true" : "false"}};
}

// The short form for lists. details_of reports much the same data under other names and nesting,
// such as "summaryZh" for "description_zh" and the counters under "stats", so a change to a field
// usually concerns both.
Object list_entry_of(const Skill& skill) {
    return {{"slug", skill.slug},
            {"name", skill.name},
            {"description_zh", skill.summary},
            {"category", skill.category},
            {"version", skill.version},
            {"downloads", skill.downloads},
            {"installs", skill.installs},
            {"stars", skill.stars},
            {"source", skill.publisher.source},
            {"labels", labels_of(skill)},
            {"namespace", Object{{"displayName", skill.publisher.handle}}},
            {"publisher",
             Object{{"name", skill.publisher.name}, {"verified", skill.publisher.verified}}},
            {"subCategories", Array{Object{{"key", skill.topic}, {"name", skill.topic_name}}}}};
}

Object details_of(const Skill& skill) {
    return {{"namespace", Object{{"displayName", skill.publisher.handle}}},
            {"publisher",
             Object{{"name", skill.publisher.name}, {"verified", skill.publisher.verified}}},
            {"skill", Object{{"slug", skill.slug},
                             {"displayName", skill.name},
                             {"summaryZh", skill.summary},
                             {"category", skill.category},
                             {"source", skill.publisher.source},
                             {"labels", labels_of(skill)},
                             {"subCategories",
                              Array{Object{{"key", skill.topic}, {"name", skill.topic_name}}}},
                             {"stats", Object{{"downloads", skill.downloads},
                                              {"installs", skill.installs},
                                              {"stars", skill.stars}}}}},
            {"latestVersion", Object{{"version", skill.version}}}};
}

// A skill must pass all four filters. An empty filter lets everything through; an empty keyword
// does so because it is found at position 0.
bool matches(const Skill& skill, const Request& request) {
    const auto keyword = text::lower(request.query("keyword"));
    const auto category = request.query("category"), source = request.query("source");
    const auto label = request.query("labels");
    // The line breaks keep a keyword from matching across two fields: with the slug "lint" and the
    // name "er", "linter" is not found. Both sides are in lower case, so case does not matter.
    const auto said = text::lower(skill.slug + "\n" + skill.name + "\n" + skill.summary + "\n" +
                                  skill.publisher.name);
    // "pay-skill" is not a stored category but selects paid skills from all of them. The source
    // only separates "clawhub" from the rest: "community" also finds skills from any other source
    // that is not "clawhub". A label that ends in "true" selects skills that need an API key, and
    // any other label those that do not.
    return said.find(keyword) != said.npos &&
           (category.empty() ||
            (category == "pay-skill" ? skill.paid : category == skill.category)) &&
           (source.empty() || (source == "clawhub") == (skill.publisher.source == "clawhub")) &&
           (label.empty() || label.ends_with("true") == skill.needs_api_key);
}

// Puts the highest value first. An unknown or empty `by` sorts by score. Only the pointers move,
// so the order in the marketplace stays as it is. The order of skills with equal values is not
// defined.
void sort(std::vector<const Skill*>& skills, std::string_view by) {
    const auto key = by == "downloads"    ? &Skill::downloads
                     : by == "stars"      ? &Skill::stars
                     : by == "updated_at" ? &Skill::updated
                                          : &Skill::score;
    std::ranges::sort(skills, std::greater(), [key](const Skill* skill) { return skill->*key; });
}

// Filters, then sorts, then cuts out the page, so that the pages together form one ordered list.
Value listing(const Marketplace& market, const Request& request) {
    std::vector<const Skill*> found;
    for (const auto& skill : market.skills) {
        if (matches(skill, request)) found.push_back(&skill);
    }
    sort(found, request.query("sortBy"));

    const std::size_t size = std::stoul(request.query("pageSize"));
    // Pages count from 1. With a page size of 20 and 45 matches, page 3 starts at index 40 and
    // ends at 45, and page 4 starts at 60 and is empty.
    const std::size_t first = (std::stoul(request.query("page")) - 1) * size;
    Array page;
    for (auto i = first; i < std::min(first + size, found.size()); ++i)
        page.push_back(list_entry_of(*found[i]));
    // "total" counts all matches, not just those on this page, so a client can work out the number
    // of pages.
    return Object{{"code", 0},
                  {"data", Object{{"skills", page}, {"total", found.size()}}},
                  {"message", "ok"}};
}

Value showcase(const Marketplace& market, const Request& request) {
    std::vector<const Skill*> found;
    for (const auto& skill : market.skills) found.push_back(&skill);
    // "trending" shows the most recently updated skills; every other name in the path shows those
    // with the most stars.
    const bool trending = request.parameters[0] == "trending";
    sort(found, trending ? "updated_at" : "stars");
    Array skills;
    for (std::size_t i = 0; i < 60; ++i) skills.push_back(list_entry_of(*found[i]));
    return Object{{"skills", skills}};
}

Value list_categories() {
    Array items;
    for (const auto& [key, name, name_en] : categories()) {
        items.push_back(
            Object{{"key", key}, {"name", name}, {"nameEn", name_en}, {"active", true}});
    }
    return Object{{"items", items}};
}

// ---- Packages

Value manifest(const Files& files) {
    Array entries;
    for (const auto& [path, content] : files) {
        entries.push_back(Object{
            {"path", path}, {"sha256", crypto::sha256_hex(content)}, {"size", content.size()}});
    }
    return Object{{"files", entries}, {"count", files.size()}};
}

std::string sign(EVP_PKEY* key, const std::string& text) {
    const std::unique_ptr<EVP_MD_CTX, void (*)(EVP_MD_CTX*)> context(EVP_MD_CTX_new(),
                                                                     EVP_MD_CTX_free);
    // Ed25519 does its own hashing, so no digest may be named here, and the text must be signed in
    // a single call.
    EVP_DigestSignInit(context.get(), nullptr, nullptr, nullptr, key);
    // An Ed25519 signature has exactly 64 bytes. `size` passes the room in the buffer to OpenSSL.
    std::string signature(64, '\0');
    std::size_t size = signature.size();
    EVP_DigestSign(context.get(), reinterpret_cast<unsigned char*>(signature.data()), &size,
                   reinterpret_cast<const unsigned char*>(text.data()), text.size());
    return signature;
}

// Signs a package in two stages: the files are reduced to one hash, and the signature covers a
// payload that contains this hash, the slug and the version. A signature therefore does not fit
// another skill or version.
Value signature(EVP_PKEY* key, const std::string& slug, const std::string& version,
                const Files& files) {
    // One line per file, "path:hash", in the byte order of the paths: "SKILL.md" comes before
    // "a.txt" because capitals sort first. A client must build the list in the same order to get
    // the same hash.
    std::string list;
    for (const auto& [path, content] : files)
        list += path + ":" + crypto::sha256_hex(content) + "\n";
    const auto hash = crypto::sha256_hex(list);
    const auto payload = json::write(Object{{"content_hash", hash},
                                            {"file_count", files.size()},
                                            {"issuer", issuer},
                                            {"skill_slug", slug},
                                            {"skill_version", version}});
    // The payload is sent as the very string that was signed. A client has to verify these bytes,
    // since JSON written anew could differ in spacing or order.
    return Object{{"content_hash", hash},
                  {"key_id", key_id},
                  {"payload", payload},
                  {"signature", crypto::to_base64(sign(key, payload))},
                  {"signed", true}};
}

// Publishes the raw key, which has 32 bytes for Ed25519, in Base64 and without a PEM or DER
// wrapper.
Value public_keys(EVP_PKEY* key) {
    std::string bytes(32, '\0');
    std::size_t size = bytes.size();
    EVP_PKEY_get_raw_public_key(key, reinterpret_cast<unsigned char*>(bytes.data()), &size);
    return Object{{"keys", Array{Object{{"key_id", key_id},
                                        {"algorithm", "Ed25519"},
                                        {"public_key_raw_b64", crypto::to_base64(bytes)},
                                        {"status", "active"},
                                        {"issuer", issuer}}}}};
}

// Adds a skill if its slug is new, and makes the given version its current one. For a known skill,
// the name, the category and the counters stay as they are.
void add_package(Marketplace& market, const Value& package) {
    const auto slug = *package["slug"].string(), version = *package["version"].string();
    if (!market.find(slug)) {
        market.skills.push_back(
            {.slug = slug,
             .name = slug,
             .summary = slug,
             .category = "development",
             .publisher = {.name = "Test", .handle = "test", .source = "community"}});
    }
    // Searches again because push_back may have moved the skills. The slug is certain to exist by
    // now.
    market.find(slug)->version = version;
    // Without files, only the version changes; Marketplace::files then uses the skill's own files,
    // unless a test added this version before.
    if (!package["files"].object()) return;
    Files files;
    for (const auto& [path, content] : *package["files"].object()) files[path] = *content.string();
    // Replaces the whole package for this slug and version; files from an earlier one are not
    // merged in.
    market.packages[{slug, version}] = files;
}

}  // namespace

void add_marketplace(StandIn& stand_in) {
    const auto market = std::make_shared<Guarded<Marketplace>>();
    // Sets the handler for GET requests with this path. The response is the JSON that the handler
    // returns, or an error with status 404 if the handler returns null.
    const auto on = [&](std::string path,
                        std::function<Value(Marketplace&, const Request&)> handler) {
        // The handler builds its complete result inside `with`, so its pointers into the list of
        // skills stay valid while it runs. The response is sent afterwards.
        stand_in.on("GET", std::move(path),
                    [market, handler](const Request& request,
                                      http::Exchange& exchange) -> korvel::Task<void> {
                        auto value =
                            market->with([&](Marketplace& all) { return handler(all, request); });
                        // The status must be read before the value is moved into the response.
                        const int status = value.is_null() ? 404 : 200;
                        co_await respond_json(exchange, status, std::move(value));
                    });
    };
    on("/api/v1/categories", [](auto&, auto&) { return list_categories(); });
    on("/api/skills", listing);
    on("/api/v1/showcase/{name}", showcase);
    on("/api/v1/open/platform/keys",
       [](auto& market, auto&) { return public_keys(market.key.get()); });
    // Of the handlers registered through `on`, only this one can return null and so cause a 404.
    on("/api/v1/skills/{slug}", [](auto& market, auto& request) {
        const auto* skill = market.find(request.parameters[0]);
        return skill ? Value(details_of(*skill)) : Value();
    });
    // For an unknown slug, this is a list with a count of 0 and status 200, not an error.
    on("/api/v1/skills/{slug}/files", [](auto& market, auto& request) {
        return manifest(market.files(request.parameters[0], request.query("version")));
    });
    on("/api/v1/open/skills/{slug}/versions/{version}/signature", [](auto& market, auto& request) {
        const auto slug = request.parameters[0], version = request.parameters[1];
        return signature(market.key.get(), slug, version, market.files(slug, version));
    });
    // Registered directly, because the response is the file's plain content and not JSON.
    stand_in.on("GET", "/api/v1/skills/{slug}/file",
                [market](const Request& request, http::Exchange& exchange) -> korvel::Task<void> {
                    const auto files = market->with([&](Marketplace& all) {
                        return all.files(request.parameters[0], request.query("version"));
                    });
                    // The path is only a key in the map and is compared exactly. Nothing is read
                    // from disk, so a name such as "../evil" is found if the package contains it.
                    const auto file = files.find(request.query("path"));
                    const bool found = file != files.end();
                    co_await exchange.respond(found ? 200 : 404, {}, found ? file->second : "");
                });
    // The change applies to all routes as soon as `with` returns, so a test can request the new
    // version right after the 204.
    stand_in.on("POST", "/control/marketplace",
                [market](const Request& request, http::Exchange& exchange) -> korvel::Task<void> {
                    market->with([&](Marketplace& all) { add_package(all, request.json()); });
                    co_await exchange.respond(204);
                });
}

}  // namespace korvel::service
