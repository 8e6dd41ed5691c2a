#include "base/crypto.h"
#include "base/text.h"
#include "base/times.h"
#include "base/url.h"
#include "commands/transfer/codex_transfer/friendly.h"
#include "commands/transfer/codex_transfer/session.h"

namespace desktop_lib::commands::codex_transfer {

using http::Exchange;

namespace {

constexpr std::size_t most_received = 50, longest_id = 80;
constexpr std::uint64_t largest_upload = 512 << 20;
constexpr std::size_t piece_size = 64 * 1024;

// Refuses a request. The text is always the same: only the status tells the phone the reason.
Task<void> refuse(Exchange& exchange, int status) {
    co_await exchange.respond(status, {{"content-type", "text/plain; charset=utf-8"}},
                              "聊天迁移连接无效或已经过期。");
}

Task<void> respond_json(Exchange& exchange, std::string text) {
    co_await exchange.respond(200, {{"content-type", "application/json"}}, std::move(text));
}

// ---- What the phone fetches

Task<void> send_manifest(Exchange& exchange, LanServerState& state, std::string) {
    co_await respond_json(exchange,
                          json::write(json::Object{{"version", 1},
                                                   {"sessionId", state.session_id},
                                                   {"expiresAt", state.expires_at},
                                                   {"packages", json::encode(state.packages)}}));
}

Task<void> send_package(Exchange& exchange, LanServerState& state, std::string id) {
    const auto package = std::ranges::find(state.packages, id, &LanPackageFile::id);
    if (package == state.packages.end()) co_return co_await refuse(exchange, 404);

    const auto file = co_await blocking([&]() -> std::optional<files::Reader> {
        try {
            return files::Reader(package->file);
        } catch (const Failure& failure) {
            log_failure("lan_package_open", failure);
            return {};
        }
    });
    if (!file) co_return co_await refuse(exchange, 500);

    // Change the phase only if the session is still waiting: it may already have ended.
    auto expected = TransferPhase::waiting;
    state.phase.compare_exchange_strong(expected, TransferPhase::transferring);

    co_await exchange.begin_response(
        200, {{"content-type", "application/octet-stream"}, {"x-korvel-sha256", package->sha256}},
        package->bytes);
    for (std::uint64_t place = 0; place < package->bytes;) {
        const auto piece = co_await blocking([&] { return file->read(place, piece_size); });
        // The file has become shorter. Return without `finish`, so that the phone notices the
        // missing rest.
        if (piece.empty()) co_return;
        co_await exchange.write(piece);
        place += piece.size();
    }
    co_await exchange.finish();
}

Task<void> complete_package(Exchange& exchange, LanServerState& state, std::string id) {
    if (std::ranges::count(state.packages, id, &LanPackageFile::id) == 0) {
        co_return co_await refuse(exchange, 404);
    }
    const auto count = state.completed.with([&](auto& ids) {
        ids.insert(id);
        return ids.size();
    });
    if (count == state.packages.size()) state.phase = TransferPhase::completed;
    co_await exchange.respond(204);
}

// ---- What the phone sends

// The file of an upload that is still arriving. The destructor deletes it, unless it was renamed to
// become a package of the inbox.
struct ArrivingFile {
    // Use a random name, since two uploads may have the same id. Ids contain no dot, so no finished
    // package has this name.
    explicit ArrivingFile(const path& inbox) : name(inbox / (crypto::new_uuid() + ".part")) {}
    ArrivingFile(const ArrivingFile&) = delete;
    ~ArrivingFile() { unlink(name.c_str()); }

    const path name;
};

bool is_upload_id(std::string_view id) {
    return !id.empty() && id.size() <= longest_id &&
           id.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789-") == id.npos;
}

struct UploadResult {
    std::optional<ReceivedPackage> package;
    int problem = 500;  // the response's status if there is no package
};

// Returns the result if the upload needn't be stored: the package that arrived earlier with this
// id, or a refusal because the inbox is full.
std::optional<UploadResult> known_or_full(const std::vector<ReceivedPackage>& packages,
                                          const std::string& id) {
    const auto known = std::ranges::find(packages, id, &ReceivedPackage::id);
    if (known != packages.end()) return UploadResult{.package = *known};
    if (packages.size() >= most_received) return UploadResult{.problem = 409};
    return {};
}

// Adds the complete upload to the inbox and announces it. If a phone loses its connection, it may
// upload a package twice. Then only the first complete upload is added.
UploadResult add_package(LanInbox& inbox, const ArrivingFile& file,
                         const ReceivedPackage& package) {
    const auto other = inbox.received.with([&](auto& packages) {
        auto other = known_or_full(packages, package.id);
        if (other) return other;
        if (rename(file.name.c_str(), package.file.c_str()) != 0) throw SystemFailure(errno);
        packages.push_back(package);
        return other;
    });
    if (other) return *other;
    inbox.on_received(package);
    return {.package = package};
}

Task<UploadResult> store_body(Exchange& exchange, LanInbox& inbox, std::string id) {
    const ArrivingFile arriving(inbox.folder);
    std::uint64_t bytes = 0;
    std::string_view stage = "lan_upload_create";
    try {
        const auto file = co_await blocking(
            [&] { return files::create_private(arriving.name, files::Existing::refuse); });
        stage = "lan_upload_write";
        while (const auto piece = co_await exchange.read_piece()) {
            bytes += piece->size();
            if (bytes > largest_upload) co_return UploadResult{.problem = 413};
            co_await blocking([&] { files::write_all(file, *piece); });
        }
        if (bytes == 0) co_return UploadResult{.problem = 400};
        stage = "lan_upload_hash";
        const auto sha256 =
            co_await blocking([&] { return crypto::sha256_hex_of_file(arriving.name); });
        stage = "lan_upload_add";
        // Add and announce the package in one job: if the phone disconnects, this task ends at its
        // next `co_await`, and the package might never be announced.
        co_return co_await blocking(
            [&] { return add_package(inbox, arriving, {bytes, id, sha256, inbox.folder / id}); });
    } catch (const http::ClientGone& gone) {
        log_failure("lan_upload_stream", gone);
        throw;
    } catch (const Failure& failure) {
        log_failure(stage, failure);
    }
    co_return UploadResult{};
}

Task<void> receive_package(Exchange& exchange, LanServerState& state, std::string id) {
    if (!state.inbox) co_return co_await refuse(exchange, 404);
    if (!is_upload_id(id)) co_return co_await refuse(exchange, 400);
    auto& inbox = *state.inbox;

    auto received =
        inbox.received.with([&](const auto& packages) { return known_or_full(packages, id); });
    if (!received) received = co_await store_body(exchange, inbox, id);
    if (!received->package) co_return co_await refuse(exchange, received->problem);
    co_await respond_json(exchange, json::to_text(*received->package));
}

// ---- Access

// Counts a running request, so that the session's server isn't stopped in the middle of it.
class Request {
 public:
    explicit Request(std::atomic<int>& count) : count_(count) { ++count_; }
    Request(const Request&) = delete;
    ~Request() { --count_; }

 private:
    std::atomic<int>& count_;
};

enum class Open { until_completed, until_expired };

// Returns the status for a request that has the wrong token or comes too late, or nothing if the
// request is allowed.
std::optional<int> refusal(const Exchange& exchange, const LanServerState& state, Open open) {
    const auto* given = exchange.headers().find("authorization");
    if (!given || !crypto::same_secret(*given, "Bearer " + state.token)) return 401;
    const bool is_over = open == Open::until_completed && state.phase >= TransferPhase::completed;
    if (is_over || static_cast<std::uint64_t>(times::now_ms()) >= state.expires_at) return 410;
    return {};
}

}  // namespace

http::Handler lan_routes(LanServerState& state) {
    using RequestHandler = Task<void> (*)(Exchange&, LanServerState&, std::string);
    http::Router router;
    const auto add = [&](std::string method, const std::string& path, Open open,
                         RequestHandler handler) {
        router.add(
            std::move(method), "/v1/chat-transfer/" + path,
            [&state, open, handler](Exchange& exchange,
                                    const http::Router::Parameters& parameters) -> Task<void> {
                const Request request(state.running_requests);
                const auto id = parameters.empty() ? "" : percent_decoded(parameters[0]);
                if (!text::is_valid_utf8(id)) co_return co_await exchange.respond(400);
                if (const auto status = refusal(exchange, state, open)) {
                    co_return co_await refuse(exchange, *status);
                }
                co_await handler(exchange, state, id);
            });
    };
    add("GET", "manifest", Open::until_completed, send_manifest);
    add("GET", "package/{id}", Open::until_completed, send_package);
    add("POST", "complete/{id}", Open::until_expired, complete_package);
    add("POST", "upload/{id}", Open::until_expired, receive_package);
    return router;
}

}  // namespace desktop_lib::commands::codex_transfer
