/*
 * Reads and writes the JSON lines between phones and this computer. Control lines become one of
 * the `TransportControl` types, and malformed JSON there is a value, not an exception. Envelopes
 * are handled more strictly: a line that is too long or has a wrong field throws a Failure.
 * `is_envelope` lets a caller tell the kinds apart without validating.
 */
#include "p2p/proto.h"

#include "base/text.h"

namespace korvel_p2p::proto {

using namespace korvel;

TransportControl parse_transport_control(std::string_view line) {
    const auto text = text::trim(line);
    if (text.empty()) return Malformed{"空行"};
    try {
        const auto value = json::parse(text);
        const auto* object = value.object();
        const auto* type = object ? object->find("t") : nullptr;
        const auto* name = type ? type->string() : nullptr;
        if (!name || name->empty()) return Malformed{"missing field `t`"};
        if (*name == "ping") return Ping();
        if (*name == "pong") return Pong();
        if (*name != "hello") return Unknown{*name};
        // A `hello` whose fields don't fit, for example without `app_version`, counts as unknown
        // rather than malformed.
        try {
            return json::decode<Hello>(value);
        } catch (const json::DecodeError&) {
            return Unknown{*name};
        }
    } catch (const json::ParseError& error) {
        return Malformed{error.message()};
    }
}

json::Value pong() {
    return json::Object{{"t", "pong"}};
}

void ZelvoEnvelope::validate() const {
    const auto names_something = [](const std::string& text) {
        // White space alone names nothing. The limit counts bytes and includes any space around
        // the text.
        return !text::trim(text).empty() && text.size() <= 512;
    };
    if (v != 1) throw Failure(fmt::format("unsupported protocol major {}", v));
    if (!names_something(id)) throw Failure("invalid message id");
    if (!names_something(type)) throw Failure("invalid message type");
    if (!body.object()) throw Failure("message body must be an object");
    if (request_id && !names_something(*request_id)) throw Failure("invalid request id");
    if (reply_to && !names_something(*reply_to)) throw Failure("invalid reply id");
}

ZelvoEnvelope parse_zelvo_envelope(std::string_view line) {
    // The limit applies before trimming and parsing, so an oversized line costs no parse.
    if (line.size() > most_line_bytes) throw Failure("control frame exceeds byte limit");
    auto envelope = json::read<ZelvoEnvelope>(text::trim(line));
    envelope.validate();
    return envelope;
}

bool is_envelope(std::string_view line) {
    const auto value = json::try_parse(line);
    const auto* object = value ? value->object() : nullptr;
    // The keys needn't have valid values. `validate` judges those.
    return object && object->find("v") && object->find("type");
}

std::string to_line(const json::Value& value) {
    return json::write(value, json::Keys::sorted) + "\n";
}

}  // namespace korvel_p2p::proto
