#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/json/outline.h"
#include "net/http_client.h"

// When a thread has grown long, Codex requests a compact form of it from the service. Codex can't
// read the compact form, but sends it back with later requests. If a service can't make compact
// forms, the proxy asks the model for a summary instead, and wraps it in a capsule that takes the
// compact form's place. In spite of its name, this file is for all relay services, not only
// DeepSeek.
namespace desktop_lib::commands::deepseek_compaction {

using namespace korvel;

// The message is for the user, `code` is for programs.
class CompactionFailure : public Failure {
 public:
    CompactionFailure(std::string_view code, const char* message)
        : Failure(message), code("deepseek_compaction_" + std::string(code)) {}
    const std::string code;
};

// Returns whether this is DeepSeek's own service, with a model whose summaries of long threads no
// other service can use.
bool supports(std::string_view base_url, std::string_view model);

enum class Service {
    native,  // Makes compact forms itself.
    deepseek,
    other,
};

struct Prepared {
    std::optional<std::string> body;  // The changed request. Nothing if it can stay as it is.
    // Whether the request asks the model for a summary. If so, `convert` the response.
    bool is_compaction = false;
    bool client_stream = false;  // Whether Codex expects an event stream.
    Service service = Service::native;
};
// Changes a request for a service that can't compact threads itself. If Codex asks for a compact
// form of the thread, asks the model for a summary instead. For DeepSeek, also unpacks earlier
// summaries. Throws a CompactionFailure if the service can't use a summary in the request. `known`
// is the body's outline, if the caller already has it. It may contain another model name than
// `body`.
Prepared prepare(std::string_view body, Service service, const json::Outline* known = nullptr);

struct ConvertedAnswer {
    std::optional<std::uint64_t> input_tokens, output_tokens, cached_tokens;
    std::string body;
    std::string_view content_type;
};
// Converts the model's response, a summary of the thread, into the response that Codex expects.
ConvertedAnswer convert(std::string_view body, bool upstream_sse, const Prepared& request);

// Reads the model's response and converts it. Waits three minutes for DeepSeek, and half an hour
// for other services.
Task<ConvertedAnswer> collect(http::Stream& response, const Prepared& request);

// Packs a summary into the text that Codex keeps in place of the older part of the thread.
std::string encode(const std::string& summary, Service service);

}  // namespace desktop_lib::commands::deepseek_compaction
