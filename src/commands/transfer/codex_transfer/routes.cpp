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

// The status alone tells the phone why.
Task<void> refuse(Exchange& exchange, int status) {
    co_await exchange.answer(status, {{"content-type", "text/plain; charset=utf-8"}},
                             "聊天迁移连接无效或已经过期。");
}

Task<void> answer_json(Exchange& exchange, std::string text) {
    co_await exchange.answer(200, {{"content-type", "application/json"}}, std::move(text));
}

// ---- What the phone fetches

Task<void> send_manifest(Exchange& exchange, LanServerState& state, std::string) {
    co_await answer_json(exchange,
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

    // A download that begins late must not undo the end.
    auto expected = TransferPhase::waiting;
    state.phase.compare_exchange_strong(expected, TransferPhase::transferring);

    co_await exchange.begin_answer(
        200, {{"content-type", "application/octet-stream"}, {"x-korvel-sha256", package->sha256}},
        package->bytes);
    for (std::uint64_t place = 0; place < package->bytes;) {
        const auto piece = co_await blocking([&] { return file->read(place, piece_size); });
        // Without the rest the connection is cut, and the phone knows that something is missing.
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
    co_await exchange.answer(204);
}

// ---- What the phone sends

// A package on its way into the inbox. Unless it is kept, its file and its place are free again
// when this ends, also when the phone has gone.
class Arrival {
 public:
    Arrival(LanInbox& inbox, std::string id) : inbox_(inbox), id_(std::move(id)) {}
    Arrival(const Arrival&) = delete;
    ~Arrival() {
        if (!kept_) unlink(file().c_str());
        inbox_.content.with([&](auto& content) { content.arriving.erase(id_); });
    }

    path file() const { return inbox_.folder / id_; }

    ReceivedPackage keep(std::uint64_t bytes, std::string sha256) {
        ReceivedPackage package{bytes, id_, std::move(sha256), file()};
        inbox_.content.with([&](auto& content) { content.received.push_back(package); });
        kept_ = true;
        return package;
    }

 private:
    LanInbox& inbox_;
    const std::string id_;
    bool kept_ = false;
};

bool is_upload_id(std::string_view id) {
    return !id.empty() && id.size() <= longest_id &&
           id.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789-") == id.npos;
}

struct Received {
    std::optional<ReceivedPackage> package;
    int problem = 500;  // the answer when there is none
};

Task<Received> store_body(Exchange& exchange, LanInbox& inbox, std::string id) {
    Arrival arrival(inbox, std::move(id));
    std::uint64_t bytes = 0;
    std::string_view stage = "lan_upload_create";
    try {
        const auto file = co_await blocking(
            [&] { return files::create(arrival.file(), files::Existing::replace); });
        stage = "lan_upload_write";
        while (const auto piece = co_await exchange.read_piece()) {
            bytes += piece->size();
            if (bytes > largest_upload) co_return Received{.problem = 413};
            co_await blocking([&] { files::write_all(file, *piece); });
        }
        if (bytes == 0) co_return Received{.problem = 400};
        stage = "lan_upload_hash";
        auto sha256 = co_await blocking([&] { return crypto::sha256_hex_of_file(arrival.file()); });
        co_return Received{.package = arrival.keep(bytes, std::move(sha256))};
    } catch (const http::ClientGone& gone) {
        log_failure("lan_upload_stream", gone);
        throw;
    } catch (const Failure& failure) {
        log_failure(stage, failure);
    }
    co_return Received{};
}

Task<void> receive_package(Exchange& exchange, LanServerState& state, std::string id) {
    if (!state.inbox) co_return co_await refuse(exchange, 404);
    if (!is_upload_id(id)) co_return co_await refuse(exchange, 400);
    auto& inbox = *state.inbox;

    std::optional<ReceivedPackage> known;
    const bool has_room = inbox.content.with([&](LanInbox::Content& content) {
        const auto found = std::ranges::find(content.received, id, &ReceivedPackage::id);
        if (found != content.received.end()) known = *found;
        return !known && content.received.size() + content.arriving.size() < most_received &&
               content.arriving.insert(id).second;
    });
    if (known) co_return co_await answer_json(exchange, json::to_text(*known));
    if (!has_room) co_return co_await refuse(exchange, 409);

    const auto [package, problem] = co_await store_body(exchange, inbox, id);
    if (!package) co_return co_await refuse(exchange, problem);
    inbox.on_received(*package);
    co_await answer_json(exchange, json::to_text(*package));
}

// ---- Who may ask

// Tells the session that somebody still needs it.
class Request {
 public:
    explicit Request(std::atomic<int>& count) : count_(count) { ++count_; }
    Request(const Request&) = delete;
    ~Request() { --count_; }

 private:
    std::atomic<int>& count_;
};

enum class Open { until_completed, until_expired };

// Why the request is refused before anything else is looked at; nothing when it is fine.
std::optional<int> refusal(const Exchange& exchange, const LanServerState& state, Open open) {
    const auto* given = exchange.headers().find("authorization");
    if (!given || !crypto::same_secret(*given, "Bearer " + state.token)) return 401;
    const bool is_over = open == Open::until_completed && state.phase >= TransferPhase::completed;
    if (is_over || static_cast<std::uint64_t>(times::now_ms()) >= state.expires_at) return 410;
    return {};
}

}  // namespace

http::Handler lan_routes(LanServerState& state) {
    using Operation = Task<void> (*)(Exchange&, LanServerState&, std::string);
    http::Router router;
    const auto add = [&](std::string method, const std::string& path, Open open,
                         Operation operation) {
        router.add(
            std::move(method), "/v1/chat-transfer/" + path,
            [&state, open, operation](Exchange& exchange,
                                      const http::Router::Parameters& parameters) -> Task<void> {
                const Request request(state.running_requests);
                const auto id = parameters.empty() ? "" : percent_decoded(parameters[0]);
                if (!text::is_valid_utf8(id)) co_return co_await exchange.answer(400);
                if (const auto status = refusal(exchange, state, open)) {
                    co_return co_await refuse(exchange, *status);
                }
                co_await operation(exchange, state, id);
            });
    };
    add("GET", "manifest", Open::until_completed, send_manifest);
    add("GET", "package/{id}", Open::until_completed, send_package);
    add("POST", "complete/{id}", Open::until_expired, complete_package);
    add("POST", "upload/{id}", Open::until_expired, receive_package);
    return router;
}

}  // namespace desktop_lib::commands::codex_transfer
