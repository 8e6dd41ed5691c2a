#pragma once

#include "base/json/json.h"
#include "net/event_stream.h"
#include "net/http.h"

// What happens to the answers of ChatGPT's backend on their way to Codex. Errors get texts that are
// fit to be shown: the backend's own may hold tokens.
namespace desktop_lib::commands::provider_oauth {

using namespace korvel;

// Why a request failed, as model services tell it.
struct ErrorDetails {
    std::string code, message;
};
// Reads an event or an answer; what is missing or unfit comes from the status.
ErrorDetails upstream_error_details(const json::Value& answer, int status);
bool has_json_error(const json::Value& answer);
// {"error": {…}}
json::Value error_body(const ErrorDetails& details);

// The few headers that Codex needs.
http::Headers session_headers(const http::Headers& upstream);

// The ids in the backend's catalogue that the user may choose.
std::vector<std::string> models(const json::Value& catalogue);

// ---- Events

// The event with its type, nothing for the mark at the end of some streams. Fails when it is no
// JSON.
std::optional<json::Value> event_value(const http::Event& event);

// Replaces what a failure tells. True for an event after which no other is expected.
bool sanitize_event(json::Value& event);
// Whether such an event says that the response failed.
bool terminal_failed(const json::Value& event);

// A whole stream that tells of a finished response, and of a failed one.
std::string completed_stream(const json::Value& response);
std::string failed_stream(const json::Value& answer, int status);

// Passes a stream of events on. It always ends with an event that says how: where the backend's
// stream breaks off, one of ours.
class EventRelay {
 public:
    // Requests for images tell how many are to come; the events of others end by themselves.
    explicit EventRelay(std::optional<std::uint64_t> images = std::nullopt);

    // What is to be sent on after this piece; may be empty.
    std::string push(std::string_view piece);
    // The last event of a stream that broke off.
    std::string interrupt();
    bool ended() const { return ended_; }

 private:
    std::string take(const http::Event& event);

    http::EventDecoder decoder_;
    const std::optional<std::uint64_t> images_;
    std::uint64_t finished_images_ = 0;
    std::uint64_t next_number_ = 0;
    std::optional<std::string> response_id_;
    bool ended_ = false;
};

// The most that one event may take.
std::size_t longest_event(bool images);

}  // namespace desktop_lib::commands::provider_oauth
