#pragma once

#include <filesystem>

#include "base/json/records.h"
#include "p2p/keys.h"

// The phones that the user allows to connect.
namespace korvel_p2p::auth {

struct PeerGrant {
    std::string endpoint_id;
    std::string label;
    std::uint64_t granted_at_ms = 0;

    static constexpr auto fields = std::tuple{
        korvel::json::required("endpoint_id", &PeerGrant::endpoint_id),
        korvel::json::required("label", &PeerGrant::label),
        korvel::json::required("granted_at_ms", &PeerGrant::granted_at_ms),
    };
};

enum class AuthCheck { no_grants, not_authorized, authorized };

class Authorizer {
 public:
    // Creates an empty list of phones that exists in memory only. A list from `bound_to` can be
    // saved to a file.
    Authorizer() = default;
    static Authorizer bound_to(std::filesystem::path path);
    // Reads the list of phones from a file. If the file doesn't exist, the list is empty.
    static Authorizer load(const std::filesystem::path& path);

    void save() const;
    AuthCheck check(const PublicKey& peer) const;
    void add(PeerGrant grant);
    void clear() { grants_.clear(); }
    std::size_t size() const { return grants_.size(); }
    const std::optional<std::filesystem::path>& path() const { return path_; }

 private:
    std::optional<std::filesystem::path> path_;
    std::map<std::string, PeerGrant> grants_;  // By endpoint id.
};

}  // namespace korvel_p2p::auth
