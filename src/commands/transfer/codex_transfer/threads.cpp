#include "commands/transfer/codex_transfer/threads.h"

#include "base/crypto.h"
#include "base/files.h"
#include "base/text.h"
#include "base/times.h"
#include "chat-transfer/identity.h"
#include "commands/codex/rollout/rollout_file.h"
#include "commands/transfer/codex_transfer/friendly.h"

namespace desktop_lib::commands::codex_transfer {

using zelvo_codex::ProjectedEvent;

namespace {

constexpr std::chrono::milliseconds busy_limit{1500};
// Returns the text of a payload that contains nothing else, or null.
const std::string* plain_text(const json::Value& payload) {
    const auto* object = payload.object();
    return object && object->size() == 1 ? payload["text"].string() : nullptr;
}

zelvo_codex::MediaContext media_of(const ThreadRow& thread, const Path& codex_home) {
    return {thread.id, thread.cwd, codex_home, zelvo_codex::MediaMode::blobs};
}

}  // namespace

sqlite::Database open_state_db(const Path& codex_home) {
    return friendly("open_state_db", "暂时无法读取本机聊天记录,请稍后重试。", [&] {
        return sqlite::Database::open_read_only(codex::state_db_path(codex_home), busy_limit);
    });
}

ThreadRow query_thread(const Path& codex_home, const std::string& thread_id) {
    const auto database = open_state_db(codex_home);
    const auto query = [&](std::string_view cwd) {
        const auto row = database.first<std::string, std::string, std::string, std::string,
                                        std::string, std::string>(
            fmt::format("SELECT id, rollout_path, COALESCE(NULLIF(name,''), NULLIF(title,''), "
                        "NULLIF(preview,''), '新对话'), COALESCE(cli_version,''), "
                        "COALESCE(history_mode,'legacy'), {} FROM threads WHERE id = ?1 "
                        "LIMIT 1",
                        cwd),
            {thread_id});
        if (!row) throw Failure("no such thread");
        return std::make_from_tuple<ThreadRow>(*row);
    };
    try {
        return query("COALESCE(cwd,'')");
    } catch (const Failure&) {
        // Try again without the column for the working folder, which older versions of Codex don't
        // have.
        return friendly("query_thread", "未找到这条本机聊天记录。", [&] { return query("''"); });
    }
}

bool has_thread(const Path& codex_home, const std::string& thread_id) {
    return open_state_db(codex_home)
        .first<bool>("SELECT EXISTS(SELECT 1 FROM threads WHERE id = ?1)", {thread_id})
        .value();
}

RolloutState rollout_state(const ThreadRow& thread) {
    const auto info = files::info(codex_rollout::stored_rollout(thread.rollout_path));
    if (!info) throw SystemFailure(std::errc::no_such_file_or_directory);
    return {info->size, info->modified_ns};
}

std::string short_hash(std::initializer_list<std::string_view> parts) {
    crypto::Sha256 hash;
    for (const auto part : parts) {
        hash.add(part);
        hash.add(std::string_view("\0", 1));
    }
    return crypto::hex(hash.finish()).substr(0, 32);
}

ParsedRollout parse_rollout(const ThreadRow& thread, const std::string& conversation_id,
                            const std::string& device_id, const Path& codex_home) {
    auto projection = zelvo_codex::project_rollout_full(
        thread.rollout_path, media_of(thread, codex_home), zelvo_codex::all_events,
        zelvo_codex::UnknownItems::include);

    // Several threads can contain the same conversation and continue it differently. So each of
    // them is a branch of the conversation, with its own id.
    const auto branch_id = "branch_" + short_hash({conversation_id, thread.id});
    ParsedRollout result{.blobs = std::move(projection.blobs), .incomplete = projection.incomplete};
    std::string previous_id;
    for (auto& projected : projection.events) {
        auto& [kind, payload, at_ms] = projected;
        const auto sequence = result.events.size() + 1;
        const auto content_hash = korvel_chat_transfer::content_hash(payload);
        auto id = "evt_" + short_hash({conversation_id, kind, previous_id, std::to_string(sequence),
                                       content_hash});
        result.events.push_back({
            .event_id = id,
            .conversation_id = conversation_id,
            .branch_id = branch_id,
            .sequence = sequence,
            .created_at = times::to_rfc3339(times::utc_time(at_ms)),
            .kind = std::move(kind),
            .payload = std::move(payload),
            .origin = {.device_id = device_id, .native_thread_id = thread.id},
            .content_hash = content_hash,
        });
        if (sequence > 1) result.events.back().parent_event_ids = {previous_id};
        previous_id = std::move(id);
    }
    return result;
}

std::optional<Message> message_of(const PortableEvent& event) {
    if (const auto* text = plain_text(event.payload)) {
        if (text::trim(*text).empty()) return {};
        return Message{event.kind == "user.message", *text};
    }
    const json::Object carried{{"kind", event.kind}, {"payload", event.payload}};
    return Message{false, json::write(json::Object{{zelvo_codex::carried_event, carried}},
                                      json::Keys::sorted)};
}

bool user_begins(std::span<const PortableEvent> events) {
    for (const auto& event : events) {
        if (const auto message = message_of(event)) return message->from_user;
    }
    return false;
}

std::optional<ProjectedEvent> read_back(const PortableEvent& event, const ThreadRow& thread,
                                        const Path& codex_home) {
    const auto message = message_of(event);
    if (!message) return {};
    return zelvo_codex::event_of_message(message->from_user ? "user_message" : "agent_message",
                                         message->text, media_of(thread, codex_home));
}

std::uint64_t estimated_mobile_storage_bytes(const PortableConversation& conversation,
                                             std::uint64_t package_bytes,
                                             std::size_t account_id_bytes) {
    constexpr std::uint64_t page = 4096, fixed = 16384;
    const auto pages = [](std::uint64_t bytes) { return (bytes + page - 1) / page; };
    const auto ids = conversation.conversation_id.size() + account_id_bytes;

    std::uint64_t rows = 80 + conversation.title.size() + ids;
    if (conversation.project) rows += json::to_text(*conversation.project).size();
    for (const auto& event : conversation.events) {
        const auto payload = event.payload.object() ? json::write(event.payload).size() : 2;
        rows += 312 + 3 * ids + payload + event.kind.size();

        // The phone also stores the text by which its search finds the event.
        const bool is_message =
            event.kind == "user.message" || event.kind == "codex.assistant-message";
        const auto* text = event.payload[is_message ? "text" : "title"].string();
        const auto found_by = text ? text::trim(*text).size() : 0;
        if (found_by == 0) continue;
        rows += 176 + 3 * account_id_bytes + found_by +
                2 * (event.event_id.size() + conversation.conversation_id.size() + 32) +
                (is_message ? 0 : 6);
    }
    return page * (pages(package_bytes) + pages(rows + rows / 4 + fixed));
}

}  // namespace desktop_lib::commands::codex_transfer
