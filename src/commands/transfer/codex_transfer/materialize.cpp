#include "commands/transfer/codex_transfer/materialize.h"

#include "base/files.h"
#include "base/paths.h"
#include "base/text.h"
#include "commands/transfer/codex_transfer/friendly.h"
#include "commands/transfer/codex_transfer/staging.h"
#include "commands/transfer/codex_transfer/threads.h"
#include "net/json_lines.h"

namespace desktop_lib::commands::codex_transfer {

using namespace std::chrono_literals;

namespace {

constexpr auto response_timeout = 30s;
constexpr auto cannot_prepare = "暂时无法准备聊天导入。";

// A running `codex app-server`. Send it one request at a time, and give each request a new id.
class AppServer {
 public:
    // Starts Codex with these environment variables changed. Without a working folder, Codex gets
    // ours. Throws a SystemFailure if that fails.
    static Task<AppServer> start(Path program,
                                 std::map<std::string, std::optional<std::string>> environment,
                                 Path folder = {}) {
        co_return AppServer(co_await JsonLines::start({.program = program,
                                                       .arguments = {"app-server"},
                                                       .environment = std::move(environment),
                                                       .folder = std::move(folder)}));
    }

    // Returns the whole response, with its "result" or "error".
    Task<json::Value> ask(int id, std::string method, json::Object parameters) {
        return with_timeout(codex_.ask(id, std::move(method), std::move(parameters)));
    }

    // Sends the messages that begin every connection. Returns false if Codex refuses them.
    Task<bool> initialize(std::string name) {
        const auto response =
            co_await ask(1, "initialize",
                         {{"capabilities", json::Object{{"experimentalApi", true}}},
                          {"clientInfo", json::Object{{"name", name}, {"version", "0.1.0"}}}});
        if (response.object()->find("error")) co_return false;
        try {
            co_await codex_.send(
                json::Object{{"method", "initialized"}, {"params", json::Object()}});
        } catch (const ProgramEnded&) {
            throw Failure("本机任务程序暂时无法启动。");
        }
        co_return true;
    }

    Task<json::Value> import_completed(std::string import_id) {
        return with_timeout(find_completed(std::move(import_id)));
    }

 private:
    explicit AppServer(JsonLines codex) : codex_(std::move(codex)) {}

    Task<json::Value> find_completed(std::string import_id) {
        for (;;) {
            auto message = co_await codex_.receive();
            if (message["method"] == "externalAgentConfig/import/completed" &&
                message["params"]["importId"] == import_id) {
                co_return message;
            }
        }
    }

    static Task<json::Value> with_timeout(Task<json::Value> response) {
        constexpr auto too_late = "聊天导入响应超时。";
        try {
            auto received = co_await within(response_timeout, std::move(response));
            if (received) co_return std::move(*received);
        } catch (const ProgramEnded&) {
            // Codex has ended, so no response will come.
        }
        throw Failure(too_late);
    }

    JsonLines codex_;
};

// Thrown if Codex hasn't imported the whole conversation.
class Incomplete : public Failure {
 public:
    using Failure::Failure;
};

// Writes the conversation into `home` as the only session of Claude Code, whose sessions Codex can
// import. If `opening` isn't empty, it becomes the user's first message.
void write_session(const Path& home, const PortableConversation& conversation,
                   const std::string& work_folder, const std::string& opening) {
    const auto folder = home / ".claude/projects/korvel-transfer";
    friendly("adapter_session_dir", cannot_prepare, [&] { files::make_folders(folder); });
    friendly("adapter_session", cannot_prepare, [&] {
        const auto file = files::create_private(folder / "session.jsonl", files::Existing::refuse);
        const auto add = [&](const json::Object& line) {
            files::write_all(file, json::write(line) + '\n');
        };
        const auto add_message = [&](const Message& message, const std::string& said_at) {
            add({{"cwd", work_folder},
                 {"message", json::Object{{"content", message.text}}},
                 {"timestamp", said_at},
                 {"type", message.from_user ? "user" : "assistant"}});
        };
        add({{"customTitle", conversation.title}, {"type", "custom-title"}});
        if (!opening.empty()) add_message({true, opening}, conversation.events[0].created_at);
        for (const auto& event : conversation.events) {
            if (const auto message = message_of(event)) add_message(*message, event.created_at);
        }
    });
}

// Appends all strings in the value to `texts`, each followed by a line feed.
void collect_json_strings(const json::Value& value, std::string& texts) {
    if (const auto* string = value.string()) texts += *string + '\n';
    if (const auto* array = value.array()) {
        for (const auto& item : *array) collect_json_strings(item, texts);
    }
    if (const auto* object = value.object()) {
        for (const auto* member : object->sorted()) collect_json_strings(member->value, texts);
    }
}

// Returns the rest of the text after the message, or nothing if the text doesn't contain it.
std::optional<std::string_view> text_after(std::string_view message, std::string_view text) {
    const auto* found = memmem(text.data(), text.size(), message.data(), message.size());
    if (!found) return {};
    text.remove_prefix(static_cast<const char*>(found) - text.data() + message.size());
    return text;
}

// Returns whether Codex's response contains every message of the conversation. With `in_order`,
// each message must follow the one before it, so two messages with the same text must be there
// twice.
bool contains_all_messages(const json::Value& response, const PortableConversation& conversation,
                           bool in_order) {
    if (response.object()->find("error")) return false;
    std::string texts;
    collect_json_strings(response["result"]["thread"]["turns"], texts);
    std::string_view rest = texts;
    for (const auto& event : conversation.events) {
        const auto message = message_of(event);
        if (!message) continue;
        auto next = text_after(message->text, rest);
        if (!next && !in_order) next = text_after(message->text, texts);
        if (!next) return false;
        rest = *next;
    }
    return true;
}

// Returns the id of the first thread that the import has created.
std::optional<std::string> imported_thread(const json::Value& completed) {
    const auto* results = completed["params"]["itemTypeResults"].array();
    for (const auto& result : results ? *results : json::Array()) {
        const auto* successes = result["successes"].array();
        for (const auto& success : successes ? *successes : json::Array()) {
            if (const auto* target = success["target"].string()) return *target;
        }
    }
    return {};
}

Task<std::string> import_session(AppServer& codex) {
    const auto detected = co_await codex.ask(2, "externalAgentConfig/detect",
                                             {{"includeHome", true},
                                              {"maxSessionAgeDays", 1},
                                              {"maxSessions", 1},
                                              {"migrationSource", "claude-code"}});
    json::Array sessions;
    const auto* items = detected["result"]["items"].array();
    for (const auto& item : items ? *items : json::Array()) {
        if (item["itemType"] == "SESSIONS") sessions.push_back(item);
    }
    if (sessions.size() != 1) {
        throw Failure("本机任务程序无法识别迁移记录,请先更新当前工具。");
    }

    const auto begun = co_await codex.ask(3, "externalAgentConfig/import",
                                          {{"migrationItems", std::move(sessions)},
                                           {"migrationSource", "claude-code"},
                                           {"providerId", "korvel-chat-transfer"},
                                           {"source", "korvel-chat-transfer"}});
    const auto* import_id = begun["result"]["importId"].string();
    if (!import_id || import_id->empty()) {
        throw Failure("本机任务程序未能开始导入,请先更新当前工具。");
    }
    const auto thread_id = imported_thread(co_await codex.import_completed(*import_id));
    if (!thread_id) throw Incomplete("本机任务程序未能完成导入,请检查记录后重试。");
    co_return *thread_id;
}

// Deletes Codex's list of imported sessions if a power cut has emptied the file or filled it with
// zeros. With such a list, Codex can't import anything.
void remove_empty_import_list(const Path& codex_home) {
    const auto list = codex_home / "external_agent_session_imports.json";
    const auto text = files::read_if_exists(list);
    if (text && text->find_first_not_of('\0') == text->npos) files::remove_file(list);
}

// Starts Codex with `home` as the home folder, where Codex finds only the session that it should
// import. Codex still saves the new thread in the user's `codex_home`.
Task<AppServer> start_importer(Path program, Path codex_home, Path home) {
    std::map<std::string, std::optional<std::string>> environment{{"HOME", home},
                                                                  {"CODEX_HOME", codex_home}};
    // `program` may belong to a version manager (mise, Volta or asdf), which looks for Codex in
    // these folders of the user's home. Name them, because `home` doesn't contain them.
    constexpr std::pair<const char*, const char*> version_managers[] = {
        {"XDG_CONFIG_HOME", ".config"},     {"XDG_DATA_HOME", ".local/share"},
        {"XDG_STATE_HOME", ".local/state"}, {"VOLTA_HOME", ".volta"},
        {"ASDF_DATA_DIR", ".asdf"},
    };
    const auto user_home = paths::home_folder();
    for (const auto& [variable, folder] : version_managers) {
        if (user_home && !std::getenv(variable)) environment[variable] = *user_home / folder;
    }
    try {
        // Start it in the user's home folder, which contains the file that tells asdf which version
        // to use. asdf also looks for that file in the working folder.
        co_return co_await AppServer::start(program, std::move(environment),
                                            user_home.value_or(Path()));
    } catch (const SystemFailure& cause) {
        fail("spawn_importer", "本机任务程序暂时无法启动,请重启后重试。", cause);
    }
}

// Waits until the imported thread is safely on the disk, because the user may delete the
// conversation on the phone after the import. Codex itself doesn't wait for the disk.
void flush_thread(const json::Value& thread) {
    const auto* rollout = thread["path"].string();
    if (!rollout) return;
    try {
        files::flush_tree(Path(*rollout).parent_path());
    } catch (const SystemFailure& failure) {
        // Continue: the system writes the files by itself within a minute.
        log_line("codex chat transfer: flush: {}", failure.message());
    }
}

// Never throws, because the thread is complete even without its project.
Task<void> assign_project(AppServer& codex, std::string thread_id, std::string project_id) {
    bool is_assigned = false;
    try {
        const auto response = co_await codex.ask(
            6, "thread/metadata/update", {{"projectId", project_id}, {"threadId", thread_id}});
        is_assigned = !response.object()->find("error");
    } catch (const Failure&) {
        // Logged below.
    }
    if (!is_assigned) {
        log_line("codex chat transfer: thread/metadata/update 未能设置项目归属 (thread={})",
                 thread_id);
    }
}

Task<std::string> import_with(Path codex_program, Path codex_home,
                              const PortableConversation& conversation, std::string work_folder,
                              std::optional<std::string> project_id, std::string opening) {
    const auto home = co_await blocking([&] {
        if (!files::is_folder(work_folder)) throw Failure("所选的工作目录不存在,请重新选择。");
        const auto real_folder = friendly("adapter_workdir", "暂时无法读取所选的工作目录。",
                                          [&] { return paths::canonical(work_folder); });
        friendly("import_list", cannot_prepare, [&] { remove_empty_import_list(codex_home); });
        auto home = friendly("adapter_temp", cannot_prepare, [] { return Staging(); });
        write_session(home.path(), conversation, paths::text_of(real_folder), opening);
        return home;
    });
    auto codex = co_await start_importer(codex_program, codex_home, home.path());
    if (!co_await codex.initialize("korvel_chat_transfer")) {
        throw Failure("本机任务程序不支持聊天迁移,请先更新当前工具。");
    }
    const auto thread_id = co_await import_session(codex);

    const auto read =
        co_await codex.ask(4, "thread/read", {{"includeTurns", true}, {"threadId", thread_id}});
    // If the conversation doesn't begin with a message from the user, Codex may have dropped the
    // first messages. Later messages with the same texts could hide that, so also check the order.
    const bool in_order = opening.empty() && !user_begins(conversation.events);
    if (!contains_all_messages(read, conversation, in_order)) {
        try {
            co_await codex.ask(5, "thread/delete", {{"threadId", thread_id}});
        } catch (const Failure&) {
            // Ignore this failure: the user only has to know that the import is incomplete.
        }
        throw Incomplete("导入后的记录校验失败,未保留不完整会话。");
    }
    co_await blocking([&] { flush_thread(read["result"]["thread"]); });
    if (project_id) co_await assign_project(codex, thread_id, *project_id);
    co_return thread_id;
}

}  // namespace

Task<std::string> materialize_with_codex(Path codex_program, Path codex_home,
                                         const PortableConversation& conversation,
                                         std::string work_folder,
                                         std::optional<std::string> project_id) {
    // Codex drops everything before the user's first message. If that makes the import incomplete,
    // try again with the title as the user's first message.
    std::string opening;
    if (!user_begins(conversation.events)) {
        try {
            co_return co_await import_with(codex_program, codex_home, conversation, work_folder,
                                           project_id, opening);
        } catch (const Incomplete&) {
            const auto title = text::trim(conversation.title);
            opening = title.empty() ? "新对话" : title;
        }
    }
    co_return co_await import_with(codex_program, codex_home, conversation, work_folder, project_id,
                                   opening);
}

Task<void> delete_codex_thread(Path codex_program, Path codex_home, std::string thread_id) {
    auto codex = co_await AppServer::start(codex_program, {{"CODEX_HOME", codex_home}});
    if (!co_await codex.initialize("korvel_chat_transfer_rollback")) {
        throw Failure("initialize rejected");
    }
    const auto response = co_await codex.ask(2, "thread/delete", {{"threadId", thread_id}});
    if (response.object()->find("error")) throw Failure("thread delete rejected");
}

}  // namespace desktop_lib::commands::codex_transfer
