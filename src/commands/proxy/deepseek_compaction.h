#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/json/outline.h"
#include "net/http_client.h"

// When a conversation has grown long, Codex asks the service for a compact form of it, which it
// keeps without reading it and sends back later. Most services know no such thing: there the model
// writes a summary, and a capsule around it takes the place of the compact form.
namespace desktop_lib::commands::deepseek_compaction {

using namespace korvel;

// The message is the user's, the code is for programs.
class CompactionFailure : public Failure {
 public:
    CompactionFailure(std::string_view code, const char* message)
        : Failure(message), code("deepseek_compaction_" + std::string(code)) {}
    const std::string code;
};

// Whether this is DeepSeek's own service with a model whose capsules no other service gets.
bool supports(std::string_view base_url, std::string_view model);

enum class Service {
    native,  // Makes compact forms itself.
    deepseek,
    other,
};

struct Prepared {
    std::optional<std::string> body;  // To be sent; nothing when it goes as it came.
    // The model is asked for a summary: its answer has to be converted.
    bool is_compaction = false;
    bool client_stream = false;  // Codex wants an event stream.
    Service service = Service::native;
};
// Looks through a request for what the service doesn't know. Fails when its capsules and the
// service don't go together. Who knows the body's outline, or one that differs in the model's name,
// saves the search.
Prepared prepare(std::string_view body, Service service, const json::Outline* known = nullptr);

struct ConvertedAnswer {
    std::optional<std::uint64_t> input_tokens, output_tokens, cached_tokens;
    std::string body;
    std::string_view content_type;
};
// The answer that Codex expects, made from the model's summary.
ConvertedAnswer convert(std::string_view body, bool upstream_sse, const Prepared& request);

// Reads the model's answer and converts it. DeepSeek gets three minutes for it.
Task<ConvertedAnswer> collect(http::Stream& answer, const Prepared& request);

// The capsule that holds a summary.
std::string encode(const std::string& summary, Service service);

}  // namespace desktop_lib::commands::deepseek_compaction
