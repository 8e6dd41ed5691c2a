#include "commands/codex/rollout/readable_history.h"

#include <fstream>

#include "base/files.h"
#include "base/text.h"
#include "commands/codex/rollout/conversation.h"
#include "commands/codex/rollout/history.h"
#include "commands/codex/rollout/rollout_file.h"
#include "commands/codex/rollout/sealed_items.h"

namespace desktop_lib::codex_rollout {

using std::filesystem::path;

namespace {

// Texts by which records with reasoning or settings are recognized. Only a time, a number and a
// type can come before these texts, so it is enough to search the start of a line.
constexpr std::string_view reasoning = R"("type":"response_item","payload":{"type":"reasoning")",
                           settings = R"("payload":{"type":"thread_settings_applied")";
std::string_view head_of(std::string_view line) {
    return line.substr(0, 200);
}

// Korvel hides reasoning from Codex by giving it an unknown type. In older threads, the record
// around the reasoning gets this type. Codex still has to number these records, and couldn't do
// that if the reasoning itself had an unknown type. In newer threads, only the reasoning's own type
// changes. If the record's type were unknown, Codex would use its number for another record, too.
constexpr std::string_view hidden_record = "response_ite_";

// Encrypted items other than reasoning can't be hidden. Instead, Korvel appends a record with a
// readable copy of the thread's history, which Codex then uses. When the thread returns to the
// service that can decrypt the original items, this record is disabled by changing its end. Codex's
// own records never end like this, because Codex writes the type at the beginning.
constexpr std::string_view active_end = R"(,"type":"compacted"})",
                           disabled_end = R"(,"type":"compacte_"})";

struct Line {
    const path& file;
    std::uint64_t start;
    std::string_view text;

    void overwrite(std::size_t place, std::string_view bytes) const {
        files::overwrite(file, start + place, bytes);
    }
    void change_end(std::string_view end, std::string_view other) const {
        if (text.ends_with(end)) overwrite(text.size() - end.size(), other);
    }
};

// Calls `take` with every line of all files of the thread. This includes turns that the user has
// rolled back, because a fork may still need them.
void read_lines(const path& rollout, const std::function<void(const Line&)>& take) {
    for (const auto& file : files_of(rollout)) {
        unpack(file);
        std::ifstream lines(file, std::ios::binary);
        std::uint64_t start = 0;
        for (std::string text; std::getline(lines, text); start += text.size() + 1) {
            take({file, start, text});
        }
    }
}

// Hides the reasoning that the provider's service has encrypted. Also enables the readable copies
// of the history that Korvel has appended before. Returns whether there are other encrypted items
// that the last of these copies doesn't replace.
bool hide_reasoning(const path& rollout, std::string_view provider) {
    constexpr std::string_view sealed = R"("encrypted_content":")",
                               sealed_call = R"("encrypted_function_args":")";
    bool is_used = false, has_more = false;
    read_lines(rollout, [&](const Line& line) {
        if (line.text.ends_with(disabled_end) || line.text.ends_with(active_end)) {
            line.change_end(disabled_end, active_end);
            // This record contains a readable copy of the history, which replaces all earlier
            // encrypted items. That is certain only in the thread's newest file. If the user has
            // gone back to an earlier turn, Codex has begun a new file and may ignore this record
            // in the older one.
            if (line.file == rollout) has_more = false;
            return;
        }
        const auto head = head_of(line.text);
        if (head.contains(settings)) {
            const auto record = json::Outline::of(line.text);
            const auto next = record ? provider_from(*record) : std::nullopt;
            if (next) is_used = *next == provider;
        }
        if (!is_used) return;
        const auto found = head.find(reasoning);
        if (found != head.npos) {
            const bool has_number = head.substr(0, found).contains(R"("ordinal":)");
            const auto place = reasoning.find(has_number ? "reasoning" : "response_item");
            line.overwrite(found + place, has_number ? hidden_reasoning : hidden_record);
        } else if (!head.contains(hidden_reasoning) && !head.contains(hidden_record) &&
                   (text::contains(line.text, sealed) || text::contains(line.text, sealed_call))) {
            has_more = true;
        }
    });
    return has_more;
}

bool ends_with_line(const path& rollout) {
    const files::Reader file(rollout);
    return file.size() > 0 && file.read(file.size() - 1, 1) == "\n";
}

// Appends a line to a file that should end at `end`. Returns false if Codex has written to it
// meanwhile. Appends blanks first and then overwrites them: if this program ended while it appended
// the text itself, Codex's next record would continue our line.
bool append_line(const path& rollout, std::uint64_t end, const std::string& line) {
    if (std::filesystem::file_size(rollout) != end) return false;
    const auto room = std::string(line.size(), ' ') + "\n";
    files::append(rollout, room);
    if (files::Reader(rollout).read(end, room.size()) != room) return false;
    files::overwrite(rollout, end, line);
    return true;
}

// Returns the history with replacements for what the provider's service has encrypted, or nothing
// if there is nothing to replace.
std::optional<std::string> readable_items(const History& history, std::string_view provider) {
    std::vector<std::string> items;
    bool changes = false;
    for (const auto& [item, whose] : history.items) {
        std::optional<std::string> other;
        if (whose == provider) {
            other = readable(json::Outline::of(item)->root(), history.answers_before);
        }
        changes = changes || other;
        if (other != "") items.push_back(other.value_or(item));
    }
    return changes ? std::optional(fmt::format("[{}]", fmt::join(items, ","))) : std::nullopt;
}

}  // namespace

void make_history_readable(const path& rollout, std::string_view provider) {
    if (!hide_reasoning(rollout, provider)) return;

    const auto size = std::filesystem::file_size(rollout);
    const auto history = history_of(rollout);
    const auto items = readable_items(history, provider);
    // If a crash has cut off the last record, wait until Codex has repaired it.
    if (!items || history.extent != Extent::whole || !ends_with_line(rollout)) return;

    // Give this record the number of the last record, so that forks of the thread, which refer to
    // records by number, include both or neither. Codex may be about to use the next number itself.
    const auto number = history.number ? fmt::format(R"("ordinal":{},)", *history.number) : "";
    const auto record =
        fmt::format(R"({{"timestamp":{},{}"payload":{{"message":"","replacement_history":{}}}{})",
                    json::quoted(history.time), number, *items, active_end);
    const auto written_at = std::filesystem::last_write_time(rollout);
    const bool is_in_place = append_line(rollout, size, record);
    std::filesystem::last_write_time(rollout, written_at);
    if (!is_in_place) make_history_readable(rollout, provider);
}

void change_settings(const path& rollout, std::string_view provider,
                     const std::optional<std::string>& model) {
    std::string last_settings, last;
    std::ifstream file(rollout, std::ios::binary);
    for (std::string line; std::getline(file, line); last.swap(line)) {
        if (head_of(line).contains(settings)) last_settings = line;
    }
    auto record = json::try_parse(last_settings).value_or(nullptr);
    const auto end = json::try_parse(last);
    const auto* present = record["payload"]["thread_settings"]["model_provider_id"].string();
    if (!present || *present == provider || !end || !ends_with_line(rollout)) return;
    auto& changed = *record.object()->find("payload")->object()->find("thread_settings")->object();
    changed.set("model_provider_id", provider);
    if (model) changed.set("model", *model);
    // Repeat the last record's time and number, because Codex may be about to write a record with
    // the next number.
    for (const auto* key : {"timestamp", "ordinal"}) {
        if (const auto* value = end->object()->find(key)) record.object()->set(key, *value);
    }
    const auto written_at = std::filesystem::last_write_time(rollout);
    append_line(rollout, std::filesystem::file_size(rollout), json::write(record));
    std::filesystem::last_write_time(rollout, written_at);
}

void restore_history(const path& rollout) {
    read_lines(rollout, [](const Line& line) { line.change_end(active_end, disabled_end); });
}

}  // namespace desktop_lib::codex_rollout
