/*
 * Turns items that only one service can decrypt into JSON that others can read, and seals and
 * opens the summaries that Korvel makes itself. `readable` drops reasoning, replaces a compact
 * form with a user message, and strips encrypted parts from other items. For a compact form, it
 * first tries `sealed_summary`, which reverses `seal_summary`, and otherwise writes a note that
 * quotes the last answers.
 */
#include "commands/codex/rollout/sealed_items.h"

#include "base/crypto.h"
#include "base/json/records.h"

namespace desktop_lib::codex_rollout {

using json::Array;
using json::Object;
using json::Value;

// ---- Summaries

namespace {

constexpr std::string_view checkpoint_start =
    "Context checkpoint: the following is a summary of earlier conversation, not a new task. "
    "Resume the outstanding task using these facts.\n";

// The JSON inside the second kind of summary. `sealed_summary` accepts only the version and
// provider that are the defaults here, so change them in both places.
struct DeepseekSummary {
    std::uint8_t version = 1;
    std::string provider = "deepseek";
    std::string summary;

    static constexpr auto fields = std::tuple{
        json::required("version", &DeepseekSummary::version),
        json::required("provider", &DeepseekSummary::provider),
        json::required("summary", &DeepseekSummary::summary),
    };
};

}  // namespace

// With `summary_start`, the summary "abc" becomes "korvel:summary:v1:abc". With any other start,
// it is wrapped in a DeepseekSummary and encoded as base64, but `sealed_summary` recognizes only
// the two starts in the header.
std::string seal_summary(const std::string& summary, std::string_view start) {
    const bool is_open = start == summary_start;
    return std::string(start) +
           (is_open ? summary
                    : crypto::to_base64(json::to_text(DeepseekSummary{.summary = summary})));
}

std::optional<std::string> sealed_summary(std::string_view text) {
    if (text.starts_with(summary_start)) return std::string(text.substr(summary_start.size()));
    if (!text.starts_with(deepseek_summary_start)) return {};
    try {
        const auto record = crypto::from_base64(text.substr(deepseek_summary_start.size()));
        // Text that isn't base64 is read as an empty record, which isn't valid JSON either.
        auto sealed = json::read<DeepseekSummary>(record.value_or(""));
        if (sealed.version == 1 && sealed.provider == "deepseek") return std::move(sealed.summary);
    } catch (const Failure&) {
        // Return nothing for a damaged summary, as for one that another service has encrypted.
    }
    return {};
}

Value user_message(std::string text) {
    return Object{{"type", "message"},
                  {"role", "user"},
                  {"content", Array{Object{{"type", "input_text"}, {"text", std::move(text)}}}}};
}

Value checkpoint(std::string_view summary) {
    return user_message(std::string(checkpoint_start) += summary);
}

// ---- Items that another service has sealed

namespace {

constexpr std::string_view missing =
    "Context checkpoint: earlier parts of this conversation were compacted by another service, and "
    "that compact form can't be read here. What the user said then is still there, tool calls and "
    "their results are not. Look again at files and other sources where something is missing.";

// Keeps the order of the answers and puts an empty line between them. Without answers, the heading
// for them is left out too.
Value note(const std::deque<std::string>& answers) {
    if (answers.empty()) return user_message(std::string(missing));
    return user_message(fmt::format("{} The assistant's last answers from that time:\n\n{}",
                                    missing, fmt::join(answers, "\n\n")));
}

// Removes encrypted parts from a tool call or its result, and keeps what every service can read.
// Returns whether there were encrypted parts.
bool unseal(Value& item) {
    // An item that isn't an object, such as an array, stays as it is.
    auto* members = item.object();
    if (!members) return false;
    bool changed = members->erase("encrypted_content");
    // `|=` always runs the second `erase`. With `||`, an item with both members would keep this
    // one.
    changed |= members->erase("encrypted_function_args");
    for (const auto* key : {"content", "output"}) {
        auto* parts = members->find(key);
        // These members can also be plain strings, which stay.
        if (!parts || !parts->array()) continue;
        for (auto& part : *parts->array()) {
            if (part["type"] != "encrypted_content") continue;
            // The replacement takes the same place in the list, so the other parts keep their
            // positions.
            part = Object{{"type", "input_text"},
                          {"text", "Only another service can read this part."}};
            changed = true;
        }
    }
    return changed;
}

}  // namespace

bool is_compact_form(const json::Outline::Place& item) {
    const auto type = item["type"].string();
    return type == "compaction" || type == "context_compaction";
}

std::optional<std::string> readable(const json::Outline::Place& item,
                                    const std::deque<std::string>& answers) {
    // This doesn't depend on the content: reasoning is left out even if its "encrypted_content" is
    // null.
    if (item["type"].string() == "reasoning") return "";
    if (is_compact_form(item)) {
        // A compact form without this text counts as one that can't be opened, and gets the note.
        const auto summary = sealed_summary(item["encrypted_content"].string().value_or(""));
        return json::write(summary ? checkpoint(*summary) : note(answers), json::Keys::sorted);
    }
    // A quick search spares most items the parsing. It can also hit a message that merely quotes
    // such a name, so `unseal` decides.
    if (!item.text().contains("\"encrypted_")) return {};
    auto value = item.value().value_or(nullptr);
    if (!unseal(value)) return {};
    return json::write(value, json::Keys::sorted);
}

}  // namespace desktop_lib::codex_rollout
