/*
 * Keeps the list of phones that may connect and stores it as indented JSON. A list from `bound_to`
 * or `load` remembers its path, which `save` needs. `add`, `clear` and `check` work on memory
 * alone, so a change reaches the file only through `save`.
 */
#include "p2p/auth.h"

#include "base/files.h"
#include "p2p/replace_file.h"

namespace korvel_p2p::auth {

using namespace korvel;

namespace {

struct GrantsFile {
    std::vector<PeerGrant> grants;

    static constexpr auto fields = std::tuple{json::defaulted("grants", &GrantsFile::grants)};
};

}  // namespace

Authorizer Authorizer::bound_to(std::filesystem::path path) {
    Authorizer authorizer;
    authorizer.path_ = std::move(path);
    return authorizer;
}

Authorizer Authorizer::load(const std::filesystem::path& path) {
    auto authorizer = bound_to(path);
    std::optional<std::string> text;
    try {
        text = files::read_if_exists(path);
    } catch (const Failure& error) {
        throw Failure(fmt::format("授权表存在但无法读取：{}: {}", path.native(), error.message()));
    }
    // A missing file is no error: the result is empty but bound to the path, so a later `save`
    // creates the file.
    if (!text) return authorizer;
    try {
        for (auto& grant : json::read<GrantsFile>(*text).grants) authorizer.add(std::move(grant));
    } catch (const Failure& error) {
        throw Failure(fmt::format("授权表内容非法：{}: {}", path.native(), error.message()));
    }
    return authorizer;
}

void Authorizer::save() const {
    if (!path_) throw Failure("这个 Authorizer 没有绑定路径，无法保存");
    GrantsFile file;
    for (const auto& [id, grant] : grants_) file.grants.push_back(grant);
    replace_file(*path_, "json.tmp",
                 json::to_text(file, json::Keys::as_given, json::Layout::indented),
                 {.folder = "创建授权目录失败：{}",
                  .file = "写入临时授权表失败：{}",
                  .place = "落盘授权表失败：{}"});
}

AuthCheck Authorizer::check(const PublicKey& peer) const {
    if (grants_.empty()) return AuthCheck::no_grants;
    return grants_.contains(peer.text()) ? AuthCheck::authorized : AuthCheck::not_authorized;
}

void Authorizer::add(PeerGrant grant) {
    // Copy the id first, because `grant` is moved in the same call. A second grant with the same
    // id replaces the first.
    auto id = grant.endpoint_id;
    grants_.insert_or_assign(std::move(id), std::move(grant));
}

}  // namespace korvel_p2p::auth
