#include "commands/transfer/codex_transfer/registry.h"

#include "base/crypto.h"
#include "base/files.h"
#include "base/json/outline.h"
#include "commands/transfer/codex_transfer/attachments.h"
#include "commands/transfer/codex_transfer/friendly.h"

namespace desktop_lib::commands::codex_transfer {

namespace {

Path registry_path(const App& app) {
    return app.folders().data / "chat-transfer" / "registry.json";
}

// Creates the id that this computer has in exported conversations. The id is saved only after the
// first export, so every call until then has to return the same one.
const std::string& new_device_id() {
    static const std::string id = "desktop_" + crypto::new_uuid();
    return id;
}

// The file with the conversations that were sent or received. It can be hundreds of megabytes in
// size, so its entries are parsed only when needed.
class RegistryFile {
 public:
    explicit RegistryFile(const Path& path)
        : text_(read(path)), outline_(json::Outline::of(text_)) {}
    RegistryFile(const RegistryFile&) = delete;

    // Returns nothing if the file is missing or damaged.
    std::optional<std::string> device_id() const {
        return outline_ ? outline_->string({"deviceId"}) : std::nullopt;
    }
    std::map<std::string, json::Outline::Place> threads() const {
        if (!device_id()) return {};
        auto threads = outline_->root()["threads"].members();
        std::erase_if(threads, [](const auto& thread) {
            return thread.second["eventsSchema"].value() != RegistryThread::current_schema;
        });
        return threads;
    }

 private:
    static std::string read(const Path& path) {
        try {
            return files::read(path);
        } catch (const SystemFailure&) {
            return "";
        }
    }

    const std::string text_;
    const std::optional<json::Outline> outline_;
};

std::string device_id_in(const RegistryFile& file) {
    const auto id = file.device_id().value_or("");
    return id.empty() ? new_device_id() : id;
}

void set_parent(PortableEvent& event, std::span<const PortableEvent> before) {
    event.parent_event_ids.clear();
    if (!before.empty()) event.parent_event_ids.push_back(before.back().event_id);
}

// Returns whether both events come from the same message, which has a picture. Their payloads may
// differ, because the picture's file may have changed or vanished.
bool is_same_with_other_media(const PortableEvent& recorded, const PortableEvent& read) {
    const auto has_media = [](const PortableEvent& event) {
        return event.payload[zelvo_codex::blob_media].array() != nullptr;
    };
    return recorded.origin.native_thread_id == read.origin.native_thread_id &&
           recorded.created_at == read.created_at && (has_media(recorded) || has_media(read));
}

// How many events at the start of a thread are the same as at its last transfer. `recorded` counts
// them in our record of the transfer, and `read` in the thread. `read` can be smaller, because
// Codex doesn't import every event.
struct Common {
    std::size_t recorded = 0, read = 0;
};
Common common_start(const std::vector<PortableEvent>& events,
                    std::span<const PortableEvent> recorded, const ThreadRow& thread,
                    const Path& codex_home) {
    Common common;
    for (const auto& event : recorded) {
        const auto* read = common.read < events.size() ? &events[common.read] : nullptr;
        const auto matches = [&](const std::string& kind, const json::Value& payload) {
            return read && read->kind == kind && read->payload == payload;
        };
        if (!matches(event.kind, event.payload) &&
            !(read && is_same_with_other_media(event, *read))) {
            const auto content = read_back(event, thread, codex_home);
            if (!content) {
                ++common.recorded;
                continue;
            }
            if (!matches(content->kind, content->payload)) break;
        }
        ++common.recorded;
        ++common.read;
    }
    return common;
}

}  // namespace

TransferRegistry load_registry(const App& app, const Wanted& wanted) {
    const RegistryFile file(registry_path(app));
    TransferRegistry registry{device_id_in(file), {}};
    for (const auto& [id, entry] : file.threads()) {
        if (!wanted(id, entry["conversationId"].string().value_or(""))) continue;
        try {
            registry.threads.emplace(id, json::read<RegistryThread>(entry.text()));
        } catch (const Failure&) {
            // Treat a damaged entry as missing.
        }
    }
    return registry;
}

void save_thread(const App& app, const std::string& thread_id, const RegistryThread& entry,
                 const Path& attachments) {
    static std::mutex mutex;
    const std::scoped_lock lock(mutex);
    const auto path = registry_path(app);
    constexpr auto message = "暂时无法保存聊天迁移数据。";
    constexpr auto temporary_name = "registry.json.tmp";
    friendly("registry_mkdir", message, [&] { files::make_private_folder(path.parent_path()); });

    std::optional<files::Replacement> replacement;
    friendly("registry_write", message, [&] {
        keep_attachments(thread_id, attachments);
        const RegistryFile known(path);
        if (files::is_file(path) && !known.device_id()) files::set_aside(path);
        // Remove a temporary file that a killed process may have left.
        files::remove_file(path.parent_path() / temporary_name);
        replacement.emplace(path, temporary_name);
        replacement->write(fmt::format(R"({{"deviceId":{},"threads":{{{}:{})",
                                       json::quoted(device_id_in(known)), json::quoted(thread_id),
                                       json::to_text(entry)));
        for (const auto& [id, other] : known.threads()) {
            if (id == thread_id) continue;
            replacement->write(fmt::format(",{}:", json::quoted(id)));
            replacement->write(other.text());
        }
        replacement->write("}}");
        replacement->flush();
    });
    friendly("registry_rename", message, [&] { replacement->commit(); });
}

std::optional<std::uint64_t> imported_boundary(const RegistryThread& entry,
                                               const std::string& thread_id) {
    if (entry.imported_event_count) return entry.imported_event_count;
    const auto& events = entry.base_events;
    if (events.empty() || events[0].origin.native_thread_id == thread_id) return {};
    return events.size();
}

std::vector<PortableEvent> align_imported_prefix(std::vector<PortableEvent> events,
                                                 const RegistryThread* entry,
                                                 const ThreadRow& thread, const Path& codex_home) {
    if (!entry) return events;
    const std::span recorded(entry->base_events);
    if (imported_boundary(*entry, thread.id) && !user_begins(recorded) && user_begins(events)) {
        // Remove the title, which the import has added as the user's first message.
        events.erase(events.begin());
        if (!events.empty()) set_parent(events[0], {});
    }

    // If the user has edited or removed a message since the transfer, everything from that message
    // on counts as new.
    const auto common = common_start(events, recorded, thread, codex_home);
    auto result = entry->base_events;
    result.resize(common.recorded);
    for (auto& event : std::span(events).subspan(common.read)) {
        set_parent(event, result);
        result.push_back(std::move(event));
    }
    return result;
}

}  // namespace desktop_lib::commands::codex_transfer
