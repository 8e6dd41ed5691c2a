import { screen, waitFor, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { beforeEach, expect, test } from "vitest";
import { bridge } from "../../../test/setup";
import { show } from "../../../test/show";
import { codexRestart } from "../../codex/restart";
import fillSkills from "./samples";
import SkillHub from "./SkillHubView";

beforeEach(() => {
  fillSkills(bridge);
  bridge.answer("codex_app_running", () => true);
  show(<SkillHub />);
});

const click = async (name: string | RegExp, role = "button") =>
  userEvent.click(await screen.findByRole(role, { name }));
const card = async (name: string) => within((await screen.findByRole("button", { name })).closest("li")!);
const queries = () => bridge.callsOf("skill_hub_catalog").map(({ query }) => query);

test("a skill is installed with one click, switched off, removed and brought back", async () => {
  codexRestart.needed.set(null);
  await userEvent.click(await (await card("React 组件代码审查")).findByRole("button", { name: "安装" }));
  await screen.findByText("“React 组件代码审查”已安装。当前工具通常会自动识别;若暂未出现,请重启当前工具。");
  expect(bridge.callsOf("install_skill_hub_skill")[0]!.request).toMatchObject({
    slug: "skill-0",
    version: "1.0.0",
  });
  expect(codexRestart.needed.get()).toBe("settings");

  await click("已安装 5", "radio");
  await userEvent.click((await card("React 组件代码审查")).getByRole("switch", { name: "停用 Skill" }));
  await screen.findByText("Skill 已停用。重启当前工具后生效。");
  await userEvent.click((await card("React 组件代码审查")).getByRole("button", { name: "移除" }));
  const dialog = within(await screen.findByRole("dialog", { name: "移除“React 组件代码审查”" }));
  await userEvent.click(dialog.getByRole("button", { name: "移除" }));
  await screen.findByText("“React 组件代码审查”已移除。");
  await click("恢复");
  await screen.findByText("“React 组件代码审查”已恢复。");
  await card("React 组件代码审查");
});

test("among the installed skills, a card shows at once what an action has changed", async () => {
  await userEvent.click(await (await card("React 组件重构助手")).findByRole("button", { name: "移除" }));
  await userEvent.click(within(await screen.findByRole("dialog")).getByRole("button", { name: "移除" }));
  await click("已安装 3", "radio");

  await userEvent.click(await (await card("React 组件测试补全")).findByRole("button", { name: "更新" }));
  await (await card("React 组件测试补全")).findByText("已安装");
  await click("恢复");
  await (await card("React 组件重构助手")).findByText("已安装");
});

test("what one types is searched for once, from the first page on", async () => {
  await card("React 组件代码审查");
  await click("下一页");
  await screen.findByText("第 2 / 3 页，共 45 个");
  await userEvent.type(screen.getByRole("searchbox"), "安全");
  await screen.findByRole("button", { name: "Vue 页面安全检查" });
  await waitFor(() => expect(screen.queryByRole("button", { name: "Vue 页面代码审查" })).toBeNull());
  expect(queries().map(({ keyword, page }) => [keyword, page])).toEqual([
    [null, 1],
    [null, 2],
    ["安全", 1],
  ]);
  await userEvent.type(screen.getByRole("searchbox"), "没有");
  await screen.findByText("没有匹配的 Skill");
});

test("a failed action says so where the user is and leaves everything as it was", async () => {
  bridge.answer("install_skill_hub_skill", () => {
    throw "Skill 安装未完成，原版本已保留，请稍后重试";
  });
  const failed = await card("React 组件代码审查");
  await userEvent.click(await failed.findByRole("button", { name: "安装" }));
  await failed.findByText("Skill 安装未完成，原版本已保留，请稍后重试");
  await click("React 组件测试补全");
  const dialog = within(await screen.findByRole("dialog"));
  await dialog.findByText("12 个文件 · 47.2 KiB");
  await userEvent.click(dialog.getByRole("button", { name: "更新" }));
  await dialog.findByText("Skill 安装未完成，原版本已保留，请稍后重试");
  expect(dialog.getByRole("button", { name: "更新" })).toBeTruthy();
});

test("where no browser opens, the user reads the address", async () => {
  bridge.answerShell("opener|open_url", () => {
    throw "no browser";
  });
  await click("SkillHub");
  await screen.findByText("打不开浏览器。网址：https://skills.test");
  await click("React 组件代码审查");
  await click("在 SkillHub 查看");
  await screen.findByText("打不开浏览器。网址：https://skills.test/skills/skill-0");
});

test("without the marketplace the installed skills still show", async () => {
  bridge.answer("skill_hub_catalog", () => {
    throw "无法连接 SkillHub，请检查网络后重试";
  });
  await click("下载量", "radio");
  await screen.findByText("暂时无法加载 SkillHub 技能目录");
  await click("已安装 4", "radio");
  await card("release-notes");
});
