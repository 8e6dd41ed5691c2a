#pragma once

#include <variant>

#include "base/json/records.h"

// What phones and this computer say to each other: lines of JSON, which either concern the
// connection itself or carry a message of the application.
namespace korvel_p2p::proto {

namespace json = korvel::json;

// The only protocol that we speak.
inline constexpr auto protocol = "korvel/remote/1";

inline constexpr std::size_t most_line_bytes = 4'194'304;

// ---- The connection itself

struct Hello {
    std::uint32_t protocol = 0;  // The phone's revision.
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
// JSON that is no message we know.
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

    // A Failure says what is wrong.
    void validate() const;
};
ZelvoEnvelope parse_zelvo_envelope(std::string_view line);

// Whether the line carries one, valid or not.
bool is_envelope(std::string_view line);

// With the line feed at its end.
std::string to_line(const json::Value& value);

}  // namespace korvel_p2p::proto
