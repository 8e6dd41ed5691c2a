#pragma once

#include <set>

#include "base/guarded.h"
#include "bridge/app.h"
#include "commands/transfer/codex_transfer/staging.h"
#include "net/http_server.h"

// A transfer on the local network: a server that lives for ten minutes and talks only to the phone
// that has scanned its code. There is at most one.
namespace desktop_lib::commands::codex_transfer {

using std::filesystem::path;

// ---- What a session holds

struct LanPackageFile {
    std::string id;
    std::uint64_t bytes = 0;
    std::uint64_t estimated_stored_bytes = 0;
    std::string sha256;
    std::string download_path;
    path file;

    // What the phone learns of it.
    static constexpr auto fields = std::tuple{
        json::required("id", &LanPackageFile::id),
        json::required("bytes", &LanPackageFile::bytes),
        json::required("estimatedStoredBytes", &LanPackageFile::estimated_stored_bytes),
        json::required("sha256", &LanPackageFile::sha256),
        json::required("downloadPath", &LanPackageFile::download_path),
    };
};

struct ReceivedPackage {
    std::uint64_t bytes = 0;
    std::string id;
    std::string sha256;
    path file;

    static constexpr auto fields = std::tuple{
        json::required("bytes", &ReceivedPackage::bytes),
        json::required("id", &ReceivedPackage::id),
        json::required("sha256", &ReceivedPackage::sha256),
    };
};

// Where the phone puts what it sends.
struct LanInbox {
    path folder;
    std::function<void(const ReceivedPackage&)> on_received;
    Guarded<std::vector<ReceivedPackage>> received;
};

enum class TransferPhase : std::uint8_t { waiting, transferring, completed, ended };
constexpr auto json_names(TransferPhase) {
    using enum TransferPhase;
    return std::array{json::named("waiting", waiting), json::named("transferring", transferring),
                      json::named("completed", completed), json::named("expired", ended)};
}

// Shared by the session's owner and the requests that it serves.
struct LanServerState {
    std::string session_id;
    std::string token;             // lets the phone in
    std::string password;          // of the packages, both ways
    std::uint64_t expires_at = 0;  // ms
    std::vector<LanPackageFile> packages;
    std::unique_ptr<LanInbox> inbox;  // of a session that receives

    Guarded<std::set<std::string>> completed;  // ids of the packages that the phone has confirmed
    std::atomic<TransferPhase> phase = TransferPhase::waiting;
    std::atomic<int> running_requests = 0;
};

// The server's routes. The state must outlive them.
http::Handler lan_routes(LanServerState& state);

// ---- The session's life

// What the page shows when a session has begun.
struct LanTransferOffer {
    std::string session_id;
    std::string qr_payload;
    std::uint64_t expires_at = 0;
    std::uint64_t conversation_count = 0;
    std::uint64_t total_bytes = 0;

    static constexpr auto fields = std::tuple{
        json::required("sessionId", &LanTransferOffer::session_id),
        json::required("qrPayload", &LanTransferOffer::qr_payload),
        json::required("expiresAt", &LanTransferOffer::expires_at),
        json::required("conversationCount", &LanTransferOffer::conversation_count),
        json::required("totalBytes", &LanTransferOffer::total_bytes),
    };
};

// Of all the machine's addresses, as numbers, those that a phone nearby can reach. The likeliest
// first.
std::vector<std::uint32_t> reachable(std::vector<std::uint32_t> addresses);

// A session, from its preparation until its files are deleted.
struct LanTransferRuntime {
    LanTransferRuntime();
    // Requests that still run get two seconds.
    ~LanTransferRuntime();

    Staging folder;
    LanServerState state;
    std::optional<http::Server> server;
    Running expiry;
};

enum class Direction { send, receive };

// Prepares a session, calls `fill` to give it its packages or its inbox, and opens it to the phone
// that scans the code. The session before it ends first. Fails when another one is being prepared.
LanTransferOffer open_session(Direction direction, const std::string& account_id,
                              const std::function<void(LanTransferRuntime&)>& fill);

// Ends the session if it is this one, or whichever there is. False when there was none.
bool stop_lan_transfer(const std::optional<std::string>& session_id = {});

struct TransferStatus {
    TransferPhase status = TransferPhase::ended;
    std::uint64_t completed = 0, total = 0;
    std::uint64_t expires_at = 0;

    static constexpr auto fields = std::tuple{
        json::required("status", &TransferStatus::status),
        json::required("completed", &TransferStatus::completed),
        json::required("total", &TransferStatus::total),
        json::required("expiresAt", &TransferStatus::expires_at),
    };
};
TransferStatus codex_chat_transfer_status(const std::string& session_id);

struct StoredPackage {
    path file;
    std::string password;
};
// What the phone has sent under this id. It stays until its session is cancelled or another begins.
StoredPackage received_package_of(const std::string& upload_id);

}  // namespace desktop_lib::commands::codex_transfer
