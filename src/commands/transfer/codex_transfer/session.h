#pragma once

#include <set>

#include "base/guarded.h"
#include "bridge/app.h"
#include "commands/transfer/codex_transfer/staging.h"
#include "net/http_server.h"

// A transfer session: a server on the local network, which serves only the phone that has scanned
// its QR code. A session lasts ten minutes, and only one exists at a time.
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

    // The fields that the phone gets. `file` isn't among them.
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

// Where a receiving session stores the packages that the phone uploads.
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

// The part of a session that its server uses.
struct LanServerState {
    std::string session_id;
    std::string token;             // the phone sends it with each request
    std::string password;          // encrypts the packages, in both directions
    std::uint64_t expires_at = 0;  // ms
    std::vector<LanPackageFile> packages;
    std::unique_ptr<LanInbox> inbox;  // null in a session that sends

    Guarded<std::set<std::string>> completed;  // ids of the packages that the phone has confirmed
    std::atomic<TransferPhase> phase = TransferPhase::waiting;
    std::atomic<int> running_requests = 0;
};

// Returns the routes of a session's server. `state` must outlive them.
http::Handler lan_routes(LanServerState& state);

// ---- Opening and ending a session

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

// Returns the addresses that a phone in the same network can reach, the most likely first. If there
// are too many, prefers those in `with_router`, because phones usually are in a network with a
// router, and containers aren't.
std::vector<std::uint32_t> reachable(std::vector<std::uint32_t> addresses,
                                     const std::set<std::uint32_t>& with_router = {});

// A session with its server and files. The destructor ends it.
struct LanTransferRuntime {
    LanTransferRuntime();
    // Gives running requests two seconds to finish.
    ~LanTransferRuntime();

    Staging folder;
    LanServerState state;
    std::optional<http::Server> server;
    Running expiry;
};

enum class Direction { send, receive };

// Ends the current session and begins a new one. `fill` has to add the packages to send or, in a
// session that receives packages, the inbox. Throws a Failure if another session is being prepared
// at the same time.
LanTransferOffer open_session(Direction direction, const std::string& account_id,
                              const std::function<void(LanTransferRuntime&)>& fill);

// Ends the session with this id or, without an id, the current one. Returns false if there is none.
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
// Returns the package that the phone has uploaded with this id. Its file exists until the session
// is cancelled or another one begins.
StoredPackage received_package_of(const std::string& upload_id);

}  // namespace desktop_lib::commands::codex_transfer
