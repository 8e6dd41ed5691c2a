#pragma once

#include "base/json/json.h"
#include "net/event_stream.h"
#include "net/http.h"

// Converts responses of ChatGPT's backend for Codex. Error messages that could contain a token are
// replaced.
namespace desktop_lib::commands::provider_oauth {

using namespace korvel;

// An error in the form that model services use.
struct ErrorDetails {
    std::string code, message;
};
// Reads the error in an event or a response. If the code or the message is missing or may not be
// shown, uses a general one that fits the HTTP status.
ErrorDetails upstream_error_details(const json::Value& response, int status);
bool has_json_error(const json::Value& response);
// Returns {"error": {…}}.
json::Value error_body(const ErrorDetails& details);

// Returns only those of the backend's headers that Codex needs.
http::Headers session_headers(const http::Headers& upstream);

// Returns the ids of the models that the user may choose, from the backend's list of models.
std::vector<std::string> models(const json::Value& catalogue);

// ---- Events

// Returns the event's JSON. If necessary, its "type" is taken from the event's name. Returns
// nothing for "[DONE]", which ends some streams. Throws a Failure if the event isn't JSON.
std::optional<json::Value> event_value(const http::Event& event);

// Replaces the event's error details with those that may be shown. Returns whether it is the last
// event of its stream.
bool sanitize_event(json::Value& event);
// Returns whether the last event of a stream says that the response failed.
bool terminal_failed(const json::Value& event);

// The next two functions return a whole stream with a single event: "completed" or "failed".
std::string completed_stream(const json::Value& response);
std::string failed_stream(const json::Value& response, int status);

// Forwards a stream of events. The client always gets a last event that tells how the response has
// ended: if the backend's stream breaks off, we write one ourselves.
class EventRelay {
 public:
    // If `images` is set, the stream ends after that number of images. Otherwise, the backend's
    // last event ends it.
    explicit EventRelay(std::optional<std::uint64_t> images = std::nullopt);

    // Takes a piece of the backend's stream. Returns what to send to the client, maybe nothing.
    std::string push(std::string_view piece);
    // Returns the last event for a stream that broke off.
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

// Returns the size limit for a single event.
std::size_t longest_event(bool images);

}  // namespace desktop_lib::commands::provider_oauth
