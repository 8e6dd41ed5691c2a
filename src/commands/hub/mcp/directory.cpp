/*
 * Fetches the team's directory from the hub, finds the one source that a name refers to, and
 * describes the directory as text for an agent. Failures are worded for the user: the hub's own
 * message if it sent one, otherwise a general text.
 */
#include "commands/hub/mcp/directory.h"

#include "base/text.h"
#include "commands/hub/mcp/client.h"

namespace desktop_lib::hub_mcp {

DirectoryResponse fetch_directory() {
    constexpr auto unreadable_text = "团队知识目录暂时无法访问，请稍后重试。";
    const auto response = authorized_request({.path = "hub/directory"});
    if (!response.ok()) throw Failure(refusal_of(response, unreadable_text));
    try {
        return json::read<DirectoryResponse>(response.body);
    } catch (const Failure&) {
        // Replaces the parser's message, which would tell the user nothing useful.
        throw Failure(unreadable_text);
    }
}

const DirectorySource& choose_source(const std::vector<DirectorySource>& sources,
                                     std::string_view who) {
    who = text::trim(who);
    if (who.empty()) {
        // The name may be left out only if there is no choice to make.
        if (sources.size() == 1) return sources.front();
        throw Failure("请指定要查询的知识角色；可先调用 list_teammates 查看团队目录。");
    }
    // Ids are compared exactly and before names, so a source whose name equals another's id can't
    // take its place.
    const auto same_id = std::ranges::find(sources, who, &DirectorySource::id);
    if (same_id != sources.end()) return *same_id;

    const auto wanted = text::lower(who);
    // With the sources "API" and "API Docs", "api" is similar to both but the same as only one, so
    // "API" is chosen. "docs" is the same as none but similar to one, so "API Docs" is chosen. The
    // pointers lead into `sources`, so the result is valid only as long as the caller's vector.
    std::vector<const DirectorySource*> same, similar;
    for (const auto& source : sources) {
        const auto name = text::lower(source.name);
        if (name == wanted || source.slug == wanted) same.push_back(&source);
        if (name.contains(wanted)) similar.push_back(&source);
    }
    if (same.size() == 1) return *same.front();
    if (similar.size() == 1) return *similar.front();
    throw Failure(same.empty() && similar.empty()
                      ? "团队目录中没有这个知识角色，可能已被移除或尚未开放。"
                      : "该名称对应多个知识入口，请先查看团队目录并使用完整名称。");
}

namespace {

// Returns a view of one of its arguments, which must outlive the result.
std::string_view or_else(std::string_view text, std::string_view otherwise) {
    text = text::trim(text);
    return text.empty() ? otherwise : text;
}

// Any other value gets the label for notifying the owner, in line with the record's default,
// "notify_owner".
std::string_view consent_label(std::string_view consent) {
    if (consent == "auto_answer") return "自动应答";
    if (consent == "require_approval") return "负责人审批后返回";
    return "应答并通知负责人";
}

std::string entry(const DirectorySource& source) {
    const bool is_role = source.entity_kind == "role" && !source.slug.empty();
    std::string text =
        fmt::format("\n- {}{}", source.name,
                    is_role ? fmt::format(" (角色标识:{})", source.slug) : std::string());
    const auto add = [&](std::string_view label, std::string_view value) {
        text += fmt::format("\n  {}: {}", label, value);
    };
    // choose_source() accepts this id even if several sources share a name.
    add("id", source.id);
    add("能回答", or_else(source.description, "未提供范围说明"));
    add("不能回答", or_else(source.cannot_answer, "未提供边界说明"));
    // Any scope but "full_content" is shown as the interface level, so an unknown value never
    // promises more access.
    add("授权范围", source.authorization_scope == "full_content" ? "全部内容" : "接口层");
    add("负责人", or_else(source.owner_label, "团队所有者"));
    add("复核人", or_else(source.reviewer_label, "团队所有者"));
    add("应答方式", consent_label(source.consent));
    // An entry without source ids is shown with 1, not 0.
    add("绑定资料", fmt::format("{} 个", std::max<std::size_t>(source.source_ids.size(), 1)));
    add("新鲜度期限", fmt::format("{} 天", source.freshness_days));
    add("示例", source.example_questions.empty()
                    ? "未提供"
                    : fmt::format("{}", fmt::join(source.example_questions, "；")));
    add("版本", source.version);
    add("更新时间", source.synced_at);
    add("状态", source.online ? "可查询" : "Hub 当前离线");
    return text;
}

}  // namespace

std::string listing(const DirectoryResponse& directory) {
    auto text =
        fmt::format("团队：{}\nHub 状态：{}\n可查询知识入口：{} 个", directory.workspace.name,
                    directory.hub_online ? "在线" : "离线", directory.sources.size());
    for (const auto& source : directory.sources) text += entry(source);
    return text;
}

}  // namespace desktop_lib::hub_mcp
