#include "commands/transfer/codex_transfer/registry.h"

#include "base/crypto.h"
#include "base/files.h"
#include "commands/transfer/codex_transfer/friendly.h"

namespace desktop_lib::commands::codex_transfer {

namespace {

Path registry_path(const App& app) {
    return app.folders().data / "chat-transfer" / "registry.json";
}

// The name that this computer gets when the registry has none. It becomes lasting with the first
// entry, until when everything sent must agree.
const std::string& new_device_id() {
    static const std::string id = "desktop_" + crypto::new_uuid();
    return id;
}

// Nothing when the file can't be used.
std::optional<TransferRegistry> read_registry(const Path& path) {
    try {
        return json::read<TransferRegistry>(files::read(path));
    } catch (const Failure&) {
        return {};
    }
}

TransferRegistry registry_at(const Path& path) {
    auto registry = read_registry(path).value_or(TransferRegistry());
    if (registry.device_id.empty()) registry.device_id = new_device_id();
    std::erase_if(registry.threads, [](const auto& thread) {
        return thread.second.events_schema != RegistryThread::current_schema;
    });
    return registry;
}

// What Codex adds when it has imported a conversation. Nobody said it.
bool is_import_marker(const PortableEvent& event) {
    return event.kind == "codex.assistant-message" &&
           event.payload == json::Object{{"text", "<EXTERNAL SESSION IMPORTED>"}};
}

void follow(PortableEvent& event, std::span<const PortableEvent> before) {
    event.parent_event_ids.clear();
    if (!before.empty()) event.parent_event_ids.push_back(before.back().event_id);
}

// The number of events at the start that stand for the recorded ones; nothing when they differ.
std::optional<std::size_t> matching_prefix(const std::vector<PortableEvent>& events,
                                           std::span<const PortableEvent> recorded,
                                           const ThreadRow& thread, const Path& codex_home) {
    std::size_t place = 0;
    for (const auto& event : recorded) {
        const auto matches = [&](const std::string& kind, const json::Value& payload) {
            return place < events.size() && events[place].kind == kind &&
                   events[place].payload == payload;
        };
        if (!matches(event.kind, event.payload)) {
            const auto content = read_back(event, thread, codex_home);
            if (!content) continue;
            if (!matches(content->kind, content->payload)) return {};
        }
        ++place;
    }
    return place;
}

}  // namespace

TransferRegistry load_registry(const App& app) {
    return registry_at(registry_path(app));
}

void save_thread(const App& app, const std::string& thread_id, RegistryThread entry) {
    static std::mutex mutex;
    const std::scoped_lock lock(mutex);
    const auto path = registry_path(app);
    constexpr auto message = "暂时无法保存聊天迁移数据。";
    friendly("registry_mkdir", message, [&] { files::make_private_folder(path.parent_path()); });
    friendly("registry_write", message, [&] {
        if (files::is_file(path) && !read_registry(path)) files::set_aside(path);
        auto registry = registry_at(path);
        registry.threads.insert_or_assign(thread_id, std::move(entry));
        files::write_atomic(path, json::to_text(registry));
    });
}

std::optional<std::uint64_t> imported_boundary(const RegistryThread& entry,
                                               const std::string& thread_id) {
    if (entry.imported_event_count) return entry.imported_event_count;
    const auto& events = entry.base_events;
    if (events.empty() || events[0].origin.native_thread_id == thread_id) return {};
    return events.size();
}

Alignment align_imported_prefix(std::vector<PortableEvent> events, const RegistryThread* entry,
                                const ThreadRow& thread, const Path& codex_home) {
    if (!entry) return {std::move(events)};
    const std::span recorded(entry->base_events);
    const auto event_at = [&](std::size_t place) {
        return events.begin() + static_cast<std::ptrdiff_t>(place);
    };

    if (const auto boundary = imported_boundary(*entry, thread.id)) {
        // Usually at the boundary itself; before it where Codex has dropped empty messages.
        const auto imported = recorded.first(std::min<std::size_t>(*boundary, recorded.size()));
        const auto place =
            matching_prefix(events, imported, thread, codex_home).value_or(*boundary);
        if (place < events.size() && is_import_marker(events[place])) {
            const auto next = events.erase(event_at(place));
            if (next != events.end()) follow(*next, std::span(events).first(place));
        }
    }

    const auto known = matching_prefix(events, recorded, thread, codex_home);
    if (!known) return {std::move(events), false};
    auto result = entry->base_events;
    for (auto event = event_at(*known); event != events.end(); ++event) {
        follow(*event, result);
        result.push_back(std::move(*event));
    }
    return {std::move(result)};
}

}  // namespace desktop_lib::commands::codex_transfer
