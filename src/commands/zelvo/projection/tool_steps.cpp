#include "commands/zelvo/projection/tool_steps.h"

#include "base/text.h"

namespace desktop_lib::commands::zelvo_codex {

namespace {

// Returns the text without white space at its ends. It is empty if the value isn't a text.
std::string_view filled(const json::Value& value) {
    return value.string() ? text::trim(*value.string()) : std::string_view();
}

std::string_view base_name(std::string_view path) {
    return path.substr(path.rfind('/') + 1);
}

std::string command_line(const json::Value& command) {
    if (!command.array()) return {};
    std::vector<std::string_view> words;
    for (const auto& word : *command.array()) {
        if (word.string()) words.push_back(*word.string());
    }
    const auto line = fmt::format("{}", fmt::join(words, " "));
    std::string_view shown = line;
    for (const std::string_view shell : {"/bin/zsh -lc ", "/bin/bash -lc "}) {
        if (!line.starts_with(shell)) continue;
        shown.remove_prefix(shell.size());
        break;
    }
    return std::string(text::trim(shown));
}

bool only_looks(const json::Array& actions) {
    constexpr auto looks = [](const json::Value& action) {
        const auto* type = action["type"].string();
        return type && (*type == "read" || *type == "list_files" || *type == "search");
    };
    return !actions.empty() && std::ranges::all_of(actions, looks);
}

// Returns the title for a shell command that Codex ran. `actions` is what Codex has recognized in
// the command, such as reading a file.
std::string command_title(const std::string& line, const json::Array* actions) {
    const json::Value none;
    const auto& action = actions && actions->size() == 1 ? actions->front() : none;
    const auto type = action["type"].string() ? *action["type"].string() : "";
    const auto path = filled(action["path"]);
    const auto file = base_name(path);

    if (type == "list_files") {
        if (path.empty()) return "已列出的文件";
        return fmt::format("已列出 {} 中的文件", text::clamp_text(file, 80));
    }
    if (type == "search") {
        const auto query = filled(action["query"]);
        if (query.empty()) return "已搜索文件";
        if (path.empty()) return fmt::format("已对“{}”进行搜索", text::clamp_text(query, 80));
        return fmt::format("已在 {} 中搜索“{}”", text::clamp_text(file, 60),
                           text::clamp_text(query, 60));
    }
    const auto name = filled(action["name"]);
    if (type == "read" && !(name.empty() && path.empty())) {
        return fmt::format("已读取 {}", text::clamp_text(name.empty() ? file : name, 80));
    }
    return fmt::format("已运行 {}", text::clamp_text(line, 120));
}

std::size_t count_of(const json::Value& changes) {
    if (changes.array()) return changes.array()->size();
    return changes.object() ? changes.object()->size() : 0;
}

std::string tool_name(const json::Value& item) {
    for (const auto* key : {"tool", "tool_name"}) {
        if (const auto* name = item[key].string()) return *name;
    }
    return "外部工具";
}

}  // namespace

json::Object ToolFacts::payload() const {
    json::Object payload;
    if (explore) payload.add("explore", true);
    if (files > 0) payload.add("files", files);
    payload.add("kind", kind);
    payload.add("ok", ok);
    payload.add("title", title);
    return payload;
}

std::optional<ToolFacts> tool_title(const json::Value& item, std::string_view type) {
    const auto* status = item["status"].string();
    ToolFacts facts{.kind = "other", .ok = !status || text::lower_ascii(*status) != "failed"};
    if (type == "CommandExecution") {
        const auto line = command_line(item["command"]);
        if (line.empty()) return {};
        const auto* actions = item["parsed_cmd"].array();
        facts.kind = "command";
        facts.title = command_title(line, actions);
        facts.explore = actions && only_looks(*actions);
    } else if (type == "FileChange") {
        facts.kind = "file-change";
        facts.files = count_of(item["changes"]);
        facts.title = facts.files > 0 ? fmt::format("编辑了 {} 个文件", facts.files) : "编辑了文件";
    } else if (type == "McpToolCall" || type == "DynamicToolCall") {
        facts.kind = "mcp";
        facts.title = fmt::format("调用工具 {}", text::clamp_text(tool_name(item), 80));
    } else if (type == "WebSearch") {
        facts.kind = "web-search";
        facts.title = "联网检索";
    } else if (type == "ImageView") {
        facts.title = "查看图片";
    } else if (type == "Extension") {
        const auto* kind = item["kind"].string();
        facts.title = kind && *kind == "image_gen.generation" ? "生成图片" : "运行扩展";
    } else if (type == "ContextCompaction") {
        facts.title = "上下文已自动压缩";
    } else if (type == "EnteredReviewMode") {
        facts.title = "开始代码审查";
    } else if (type == "ExitedReviewMode") {
        facts.title = "代码审查已结束";
    } else if (type == "CollabAgentToolCall" || type == "SubAgentActivity") {
        facts.title = "子任务协作";
    } else {
        return {};
    }
    return facts;
}

}  // namespace desktop_lib::commands::zelvo_codex
