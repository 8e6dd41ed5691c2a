/*
 * Turns the records that Codex writes for a thread into events with JSON payloads. Records go one
 * at a time through `Projector::read`, which picks a builder by type; the builders tidy the text
 * and pass files to `media`. Session records have to come before the items that depend on them,
 * because their ids serve to recognize foreign messages and to find generated pictures. The
 * projector also keeps the window of newest events, the number of pictures left and the collected
 * contents, until `finish` moves the result out. `event_of_message` uses the same builders for a
 * single message.
 */
#include "commands/zelvo/projection/rollout.h"

#include <deque>

#include "base/crypto.h"
#include "base/files.h"
#include "base/json/records.h"
#include "base/paths.h"
#include "base/text.h"
#include "base/url.h"
#include "commands/codex/rollout/conversation.h"
#include "commands/zelvo/projection/tool_steps.h"
#include "commands/zelvo/zelvo_media/probe.h"
#include "commands/zelvo/zelvo_media/registry.h"

namespace desktop_lib::commands::zelvo_codex {

using std::filesystem::path;

namespace {

constexpr std::size_t longest_text = 8000;  // characters
// Counts references, not distinct files: of 65 views of one picture, the last goes without it.
constexpr int most_media = 64;
constexpr std::size_t most_timeline_events = 600;

// ---- Reading records

// Returns the path in a record, which may be written as a URL: "file:///tmp/a%20b.png".
path path_in(std::string_view text) {
    constexpr std::string_view scheme = "file://";
    text = text::trim(text);
    if (text.starts_with(scheme)) text.remove_prefix(scheme.size());
    const bool stands_as_it_is = !text.contains('%') || files::is_file(text);
    return stands_as_it_is ? path(text) : path(percent_decoded(text));
}

// Returns what the user typed. Codex's apps put information about the editor before it.
std::string_view request_in(std::string_view message) {
    constexpr std::string_view mark = "\n## My request:\n";
    // "ctx\n## My request:\n\n please fix " becomes "please fix". A message without the mark is
    // only trimmed.
    const auto start = message.find(mark);
    if (start != message.npos) message.remove_prefix(start + mark.size());
    return text::trim(message);
}

// Returns the type in lower case, because versions of Codex write it differently.
std::string type_of(const json::Value& part) {
    return text::lower_ascii(part["type"].text());
}

// Joins the text parts of a message with blank lines: " a " and "b" give "a\n\nb". Pictures and
// blank parts add nothing, and content that isn't an array gives an empty text. The views in
// `texts` point into `content`, so they must not outlive it.
std::string text_of(const json::Value& content) {
    std::vector<std::string_view> texts;
    if (!content.array()) return {};
    for (const auto& part : *content.array()) {
        const auto* text = part["text"].string();
        if (!text || type_of(part) != "text") continue;
        const auto trimmed = text::trim(*text);
        if (!trimmed.empty()) texts.push_back(trimmed);
    }
    return fmt::format("{}", fmt::join(texts, "\n\n"));
}

// Reads the whole field as a number, and returns nothing if a character is left over, so "5Z"
// isn't taken for 5. `from_chars` doesn't accept a plus sign, so it is removed first. `start` must
// not lie beyond the end of `text`, or `substr` throws; the caller checks the length.
std::optional<int> number_at(std::string_view text, std::size_t start, std::size_t size) {
    text = text.substr(start, size);
    if (text.starts_with('+') && text.substr(1, 1) != "-") text.remove_prefix(1);
    int number = 0;
    const auto [rest, error] = std::from_chars(text.begin(), text.end(), number);
    if (error != std::errc() || rest != text.end()) return {};
    return number;
}

// Reads a time as Codex writes it, always in UTC: "2025-01-02T03:04:05.678Z". Returns 0 for
// anything else.
std::int64_t parse_timestamp_ms(std::string_view text) {
    if (text.size() < 19) return 0;
    const auto year = number_at(text, 0, 4), month = number_at(text, 5, 2),
               day = number_at(text, 8, 2), hour = number_at(text, 11, 2),
               minute = number_at(text, 14, 2), second = number_at(text, 17, 2);
    if (!year || !month || !day || !hour || !minute || !second) return 0;
    if (*month < 1 || *month > 12 || *day < 1 || *day > 31) return 0;

    using namespace std::chrono;
    const sys_days first_of_month = std::chrono::year(*year) / *month / 1;
    const auto time =
        first_of_month + days(*day - 1) + hours(*hour) + minutes(*minute) + seconds(*second);
    // Milliseconds count only if three digits follow the seconds and one separator. "05.6Z" ends
    // too early, and in "05+08:00" the three characters are "08:", so both give whole seconds.
    const auto fraction = text.size() >= 23 ? text.substr(20, 3) : "";
    const bool has_ms =
        !fraction.empty() && fraction.find_first_not_of("0123456789") == fraction.npos;
    return duration_cast<milliseconds>(time.time_since_epoch()).count() +
           (has_ms ? *number_at(fraction, 0, 3) : 0);
}

// ---- Turning records into events

// Turns the records of a thread into timeline events. Earlier records affect the meaning of later
// ones.
class Projector {
 public:
    Projector(const std::optional<MediaContext>& context, std::size_t max_events,
              UnknownItems unknown)
        : context_(context), max_events_(max_events), unknown_(unknown) {
        // The mode is the index into this array, so its order must match that of `MediaMode`.
        constexpr std::array keys = {"media", "mediaLocal", blob_media};
        if (context) media_key_ = keys[static_cast<std::size_t>(context->mode)];
    }

    // Takes the next record. A later session record replaces the session id but adds its thread id
    // to the earlier ones, so that messages of those threads aren't taken for foreign ones.
    // Records of other types than these two are ignored.
    void read(const json::Outline& record) {
        const auto type = record.string({"type"});
        if (type == "session_meta") {
            if (auto id = record.string({"payload", "session_id"})) session_id_ = std::move(*id);
            if (auto id = record.string({"payload", "id"})) thread_ids_.insert(std::move(*id));
        } else if (type == "event_msg") {
            if (auto event = event_in(record)) {
                event->at_ms = parse_timestamp_ms(record.string({"timestamp"}).value_or(""));
                events_.push_back(std::move(*event));
            }
            // The oldest event makes room for the new one: with a limit of 600, the 601st event
            // pushes out the first.
            if (events_.size() > max_events_) {
                events_.pop_front();
                truncated_ = true;
            }
        }
    }

    // Moves the events and contents out, so call it once, after the last record. A conversation
    // that wasn't read as a whole counts as truncated even if the projector dropped nothing. It is
    // incomplete if the reader says so or if `without_data` has emptied a string.
    RolloutProjection finish(codex_rollout::Extent extent) {
        using codex_rollout::Extent;
        RolloutProjection projection{.truncated = truncated_ || extent != Extent::whole,
                                     .incomplete = incomplete_ || extent == Extent::incomplete};
        projection.events.assign(std::make_move_iterator(events_.begin()),
                                 std::make_move_iterator(events_.end()));
        for (auto& [digest, blob] : blobs_) projection.blobs.push_back(std::move(blob));
        return projection;
    }

    using Event = std::optional<ProjectedEvent>;

    Event message_event(std::string_view type, const json::Value& message) {
        return type == "user_message" ? user_message_event(message)
                                      : assistant_event(message["message"].text());
    }

 private:
    // Returns the event that the record describes, if any. Parses only records of types that can
    // describe an event, because other records can be long.
    Event event_in(const json::Outline& record) {
        const auto type = record.string({"payload", "type"});
        if (type == "item_completed") {
            const auto item = record.value({"payload", "item"});
            if (!item || !item->object()) return {};
            // Skip user messages with the id of another thread. The user hasn't written them: they
            // are tasks that Codex gives to the agents that review its work.
            const auto thread_id = record.string({"payload", "thread_id"});
            const bool is_foreign =
                thread_id && !thread_ids_.empty() && !thread_ids_.contains(*thread_id);
            // Only user messages are skipped. Steps and answers with the id of another thread
            // stay.
            if (is_foreign && (*item)["type"] == "UserMessage") return {};
            return item_event(*item);
        }
        if (type != "user_message" && type != "agent_message") return {};
        return message_event(*type, *record.value({"payload"}));
    }

    // Handles the types with a form of their own first and asks `tool_title` about the rest, so an
    // item counts as unknown only if nothing else describes it.
    Event item_event(const json::Value& item) {
        const auto type = item["type"].text();
        if (type.empty() || type == "Reasoning") return {};
        if (type == "UserMessage") return user_item_event(item["content"]);
        if (type == "AgentMessage") return assistant_event(text_of(item["content"]));
        // In plan mode, the plan is Codex's whole answer.
        if (type == "Plan") return assistant_event(item["text"].text());
        // The step appears even if its picture can't be shown. `tool_title` has to know this type,
        // because its result is used without a check.
        if (type == "ImageView") {
            json::Array media;
            if (const auto* file = item["path"].string()) add_media(media, path_in(*file));
            return tool_event(tool_title(item, type)->payload(), std::move(media));
        }
        // A generated picture becomes a message of the assistant without text. If it can't be
        // shown, the code goes on to `tool_title`, which gives a plain step.
        if (type == "Extension" && item["kind"] == "image_gen.generation") {
            if (auto image = generated_image(item)) {
                return message_with_media("codex.assistant-message", "", {std::move(*image)});
            }
        }
        if (const auto facts = tool_title(item, type)) return tool_event(facts->payload(), {});
        if (unknown_ == UnknownItems::leave_out) return {};
        return tool_event(
            {{"kind", "other"},
             {"ok", true},
             {unknown_item, without_data(item)},
             {"title", fmt::format("当前版本无法解读的记录({})", text::clamp_text(type, 40))}},
            {});
    }

    // Empties long strings of data, such as the content of a picture. They would only fill the
    // context of the model that continues the conversation.
    json::Value without_data(json::Value value) {
        // Only printable ASCII without a single space counts as data, so long prose is kept. Such
        // a string has one byte per character, so its size can be compared with `longest_text`:
        // 8001 letters are emptied, 8000 stay.
        constexpr auto is_data = [](const std::string& text) {
            return text.size() > longest_text && std::ranges::all_of(text, [](unsigned char byte) {
                       return byte > ' ' && byte < 0x7f;
                   });
        };
        if (auto* text = value.string(); text && is_data(*text)) {
            text->clear();
            incomplete_ = true;
        }
        if (auto* array = value.array()) {
            for (auto& part : *array) part = without_data(std::move(part));
        }
        if (auto* object = value.object()) {
            for (auto& [key, member] : *object) member = without_data(std::move(member));
        }
        return value;
    }

    Event tool_event(json::Object payload, json::Array media) const {
        return ProjectedEvent{"codex.tool-completed",
                              with_media(std::move(payload), std::move(media))};
    }

    // ---- Messages

    Event user_message_event(const json::Value& message) {
        json::Array media;
        // Pictures that the event can't show. `user_event` mentions their number in the text.
        std::size_t hidden = 0;
        if (const auto* images = message["local_images"].array()) {
            for (const auto& image : *images) {
                if (image.string() && !add_media(media, path_in(*image.string()))) ++hidden;
            }
        }
        if (const auto* images = message["images"].array()) hidden += images->size();
        return user_event(message["message"].text(), std::move(media), hidden);
    }

    Event user_item_event(const json::Value& content) {
        json::Array media;
        std::size_t hidden = 0;
        if (content.array()) {
            for (const auto& part : *content.array()) {
                const auto type = type_of(part);
                if (type != "image" && type != "local_image") continue;
                const auto file = part["path"].text();
                if (file.empty() || !add_media(media, path_in(file))) ++hidden;
            }
        }
        return user_event(text_of(content), std::move(media), hidden);
    }

    // Adds the number after the editor's information is gone. It also preserves a message that has
    // nothing but pictures that can't be shown: the text becomes "[1 张图片]" instead of staying
    // empty, which would give no event.
    Event user_event(std::string_view message, json::Array media, std::size_t hidden) const {
        return message_with_media("user.message", with_count(request_in(message), hidden),
                                  std::move(media));
    }

    // Appends the number of pictures that can't be shown.
    static std::string with_count(std::string_view text, std::size_t hidden) {
        if (hidden == 0) return std::string(text);
        return fmt::format("{}{}[{} 张图片]", text, text.empty() ? "" : "\n\n", hidden);
    }

    // Looks for the key in the raw text first, so that ordinary messages aren't parsed as JSON.
    // Returns nothing for damaged JSON or a kind that starts with neither "codex." nor "user.";
    // the caller then treats the message as plain text.
    Event event_carried_by(std::string_view message) const {
        if (!message.contains(carried_event)) return {};
        const auto carried = json::try_parse(message).value_or(nullptr)[carried_event];
        const auto& kind = carried["kind"].text();
        if (!kind.starts_with("codex.") && !kind.starts_with("user.")) return {};
        auto payload = carried["payload"];
        auto* const members = payload.object();
        if (members && !is_for_package()) {
            // The event was imported from another device, and Codex has only imported its text. So
            // the phone can't load the pictures: only say how many there were.
            const auto* pictures = payload[blob_media].array();
            // Has to be counted before the erasing, which destroys the array that `pictures`
            // points to.
            const auto count = pictures ? pictures->size() : 0;
            members->erase(blob_media);
            members->erase(unknown_item);
            if (auto* text = members->find("text")) {
                *text = text::clamp_text(with_count(text->text(), count), longest_text);
            }
        }
        return ProjectedEvent{kind, std::move(payload)};
    }

    Event assistant_event(std::string_view message) {
        // Skip the text that Codex adds when it imports a conversation.
        if (text::trim(message) == "<EXTERNAL SESSION IMPORTED>") return {};
        // Carried events return here, before `extract_images`, so Markdown pictures in their text
        // aren't looked up on this computer.
        if (auto event = event_carried_by(message)) return event;
        json::Array media;
        const auto text = extract_images(message, media);
        return message_with_media("codex.assistant-message", text::trim(text), std::move(media));
    }

    // Returns nothing if there is neither text nor picture. Callers trim the text first, because a
    // single space would otherwise become a message. For a timeline, 8001 letters are cut to 8000
    // and "…".
    Event message_with_media(std::string kind, std::string_view text, json::Array media) const {
        if (text.empty() && media.empty()) return {};
        // Chat packages contain the whole text. Timelines shorten it.
        auto shown = is_for_package() ? std::string(text) : text::clamp_text(text, longest_text);
        return ProjectedEvent{std::move(kind),
                              with_media({{"text", std::move(shown)}}, std::move(media))};
    }

    bool is_for_package() const { return context_ && context_->mode == MediaMode::blobs; }

    json::Object with_media(json::Object payload, json::Array media) const {
        return zelvo_media::with_media(std::move(payload), media_key_, std::move(media));
    }

    // Moves pictures that are files on this computer, such as "![chart](/tmp/chart.png)", from the
    // text to `media`. If one can't be shown, its description stays in the text.
    std::string extract_images(std::string_view text, json::Array& media) {
        std::string rest;
        // Each round handles one picture and removes the text up to its closing bracket, so the
        // loop ends. "see ![x](/a.png), ok" becomes "see , ok" if the file can be shown, and "see
        // x, ok" if not. An unfinished picture at the end is kept as it stands.
        for (;;) {
            const auto start = text.find("![");
            const auto middle = start == text.npos ? text.npos : text.find("](", start + 2);
            const auto end = middle == text.npos ? text.npos : text.find(')', middle + 2);
            if (end == text.npos) return rest += text;

            const auto description = text.substr(start + 2, middle - start - 2);
            const auto target = text::trim(text.substr(middle + 2, end - middle - 2));
            const bool is_local = target.starts_with('/') || target.starts_with("file://");
            rest += text.substr(0, start);
            // Web addresses and relative paths stay as Markdown. So does a description with a line
            // break, which keeps a stray "![" from swallowing the lines up to a later link.
            if (!is_local || description.contains('\n')) {
                rest += text.substr(start, end + 1 - start);
            } else if (!add_media(media, path_in(target))) {
                rest += text::trim(description);
            }
            text.remove_prefix(end + 1);
        }
    }

    // ---- Media

    bool add_media(json::Array& list, const path& file) {
        // Moving the content out doesn't empty the optional, so `has_value` below still tells
        // whether the file was accepted.
        auto value = media(file);
        if (value) list.push_back(std::move(*value));
        return value.has_value();
    }

    // Returns the handle, path or digest by which an event refers to the file, or nothing if the
    // file can't be shown.
    std::optional<json::Value> media(const path& file) {
        if (!context_ || media_left_ == 0) return {};
        auto value =
            context_->mode == MediaMode::register_handles ? registered(file) : checked(file);
        // Files that can't be shown don't use up the limit.
        if (value) --media_left_;
        return value;
    }

    std::optional<json::Value> registered(const path& file) const {
        const auto media = zelvo_media::register_media(file, context_->cwd, context_->codex_home,
                                                       context_->codex_thread_id);
        return media ? std::optional(json::encode(*media)) : std::nullopt;
    }

    std::optional<json::Value> checked(const path& file) {
        // Has to come before `probe`, so that a file whose path isn't allowed isn't opened at all.
        if (!zelvo_media::path_allowed(file, context_->cwd, context_->codex_home)) return {};
        const auto media = zelvo_media::probe(file);
        if (!media) return {};
        if (context_->mode == MediaMode::local_paths) return paths::text_of(file);
        return blob(file, *media);
    }

    // Stores the contents in `blobs_` and returns a reference by digest. The reference has
    // "sha256:" before the digest, the stored blob doesn't.
    std::optional<json::Value> blob(const path& file, const zelvo_media::ProbedMedia& media) {
        std::string bytes;
        try {
            bytes = files::read(file, media.size);
        } catch (const SystemFailure&) {
            return {};
        }
        // Leave the file out if it has changed since `probe` has read it.
        if (bytes.size() != media.size) return {};
        const auto digest = crypto::sha256_hex(bytes);
        auto name = file.filename().native();
        // The name goes into JSON, which is UTF-8, but on disk it may consist of other bytes.
        if (name.empty() || !text::is_valid_utf8(name)) name = "image";
        json::Object value{{"blob", "sha256:" + digest},
                           {"mime", media.mime},
                           {"name", name},
                           {"size", media.size}};
        // Does nothing if the digest is already there: the blob keeps the name of the first file,
        // while each reference has the name of its own. `name` is moved away here, so `value` has
        // to be built earlier.
        blobs_.try_emplace(digest, digest, std::move(bytes), media.mime, std::move(name));
        return value;
    }

    std::optional<json::Value> generated_image(const json::Value& item) {
        const auto saved = path_in(item["savedPath"].text());
        if (!saved.empty()) {
            if (auto value = media(saved)) return value;
        }

        // Older records contain only the file's name, as the id.
        const auto id = item["id"].text();
        if (!context_ || !context_->codex_home || session_id_.empty()) return {};
        // The id must be a bare name: "../s1/ig_1" is refused.
        if (id.empty() || id.size() > 128 || id.contains("..") ||
            id.find_first_of("/\\") != id.npos) {
            return {};
        }
        try {
            for (const auto& file :
                 files::entries(*context_->codex_home / "generated_images" / session_id_)) {
                // The id has no extension, so "ig_1" matches "ig_1.png". If several files match,
                // the first that can be shown is used.
                if (file.stem() != id) continue;
                if (auto value = media(file)) return value;
            }
        } catch (const SystemFailure&) {
            // The folder doesn't exist, so there is no picture.
        }
        return {};
    }

    // Refers to the caller's object, which must outlive the projector.
    const std::optional<MediaContext>& context_;
    const std::size_t max_events_;
    const UnknownItems unknown_;
    std::string media_key_ = "media";

    std::string session_id_;
    std::set<std::string> thread_ids_;  // Of this thread and the threads that it was forked from.
    int media_left_ = most_media;
    std::deque<ProjectedEvent> events_;
    // The digest is the key, which gives the order and the uniqueness that rollout.h promises.
    std::map<std::string, ProjectedBlob> blobs_;
    bool truncated_ = false, incomplete_ = false;
};

}  // namespace

// Returns an empty result with both flags false if there is no stored file. The reader passes its
// records to `projector` and returns how much it could read. As this is the argument of `finish`,
// reading is over before the result is moved out.
RolloutProjection project_rollout_full(const path& rollout,
                                       const std::optional<MediaContext>& media,
                                       std::size_t max_events, UnknownItems unknown) {
    if (!files::is_file(codex_rollout::stored_rollout(rollout))) return {};
    Projector projector(media, max_events, unknown);
    return projector.finish(codex_rollout::read_conversation(
        rollout, [&](const json::Outline& record) { projector.read(record); }));
}

RolloutProjection project_rollout(const path& rollout, const std::optional<MediaContext>& media) {
    return project_rollout_full(rollout, media, most_timeline_events, UnknownItems::leave_out);
}

// The projector lives only for this call, so in blob mode the event has the digests, but the
// contents are discarded. Nothing passes through `read`, so the limit of 1 has no effect and the
// time stays 0.
std::optional<ProjectedEvent> event_of_message(std::string_view type, const std::string& text,
                                               const std::optional<MediaContext>& media) {
    return Projector(media, 1, UnknownItems::leave_out)
        .message_event(type, json::Object{{"message", text}});
}

}  // namespace desktop_lib::commands::zelvo_codex
