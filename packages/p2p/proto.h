#pragma once

#include <variant>

#include "base/json/records.h"

// The messages that phones and this computer exchange, as lines of JSON. Some concern the
// connection itself, such as pings. All others belong to features of Korvel.
namespace korvel_p2p::proto {

namespace json = korvel::json;

// The only protocol that we speak.
inline constexpr auto protocol = "korvel/remote/1";

inline constexpr std::size_t most_line_bytes = 4'194'304;

// ---- The connection itself

struct Hello {
    std::uint32_t protocol = 0;  // The revision of the phone's protocol.
    std::string app_version;
    std::string device_label;

    static constexpr auto fields = std::tuple{
        json::required("protocol", &Hello::protocol),
        json::required("app_version", &Hello::app_version),
        json::required("device_label", &Hello::device_label),
    };
};
struct Ping {};
struct Pong {};
// A JSON message of a type that we don't know.
struct Unknown {
    std::string type;
};
struct Malformed {
    std::string reason;
};

using TransportControl = std::variant<Hello, Ping, Pong, Unknown, Malformed>;
TransportControl parse_transport_control(std::string_view line);

json::Value pong();

// ---- Messages of the application

struct ZelvoEnvelope {
    std::uint32_t v = 0;
    std::string id;
    std::string type;
    std::optional<std::string> request_id;
    std::optional<std::string> reply_to;
    json::Value body;

    static constexpr auto fields = std::tuple{
        json::required("v", &ZelvoEnvelope::v),
        json::required("id", &ZelvoEnvelope::id),
        json::required("type", &ZelvoEnvelope::type),
        json::left_out("requestId", &ZelvoEnvelope::request_id),
        json::left_out("replyTo", &ZelvoEnvelope::reply_to),
        json::required("body", &ZelvoEnvelope::body),
    };

    // Throws a Failure that says what is wrong.
    void validate() const;
};
ZelvoEnvelope parse_zelvo_envelope(std::string_view line);

// Returns whether the line carries a ZelvoEnvelope, valid or not.
bool is_envelope(std::string_view line);

// Returns the value as a line, including the line feed.
std::string to_line(const json::Value& value);

}  // namespace korvel_p2p::proto
