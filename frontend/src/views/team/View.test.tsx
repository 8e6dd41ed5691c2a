import { screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { beforeEach, expect, test } from "vitest";
import { fillSamples, user } from "../../../test/samples";
import { bridge, service } from "../../../test/setup";
import { show } from "../../../test/show";
import { place } from "../../navigation";
import { session, workspaceId } from "../../session/session";
import Team from "./View";

const team = "/api/team/workspaces/team-1";

beforeEach(() => {
  fillSamples(bridge, service);
  session.set({ phase: "signedIn", current: { token: "t1", user } });
  place.set({ view: "team", target: "team-1", visit: 0 });
});

test("the owner gives a free seat to a member", async () => {
  service.answer(`PATCH ${team}/seats/s2`, {});
  show(<Team target="team-1" />);
  await userEvent.click((await screen.findAllByRole("button", { name: "调整席位" }))[1]!);
  await userEvent.selectOptions(screen.getByLabelText("使用者"), "小林");
  await userEvent.click(screen.getByRole("button", { name: "保存" }));
  await waitFor(() => expect(screen.queryByRole("dialog")).toBeNull());
  expect(service.requestsTo(`PATCH ${team}/seats/s2`)[0]!.body).toEqual({ userId: "u2" });
});

test("a team is deleted by its name, and its money only when given up", async () => {
  workspaceId.set("team-1");
  service.answer(`DELETE ${team}`, {});
  show(<Team target={null} />);
  const open = await screen.findByRole("button", { name: "删除团队" });
  await screen.findByText("团队余额 ¥360.00");
  await userEvent.click(open);
  const submit = () => screen.getAllByRole<HTMLButtonElement>("button", { name: "删除团队" }).at(-1)!;
  await userEvent.type(screen.getByLabelText(/输入团队名称/), "云杉工作室");
  expect(submit().disabled).toBe(true);
  await userEvent.click(screen.getByRole("switch"));
  await userEvent.click(submit());
  await waitFor(() => expect(place.get().view).toBe("overview"));
  expect(service.requestsTo(`DELETE ${team}`)[0]!.body).toEqual({
    confirmName: "云杉工作室",
    forfeitPositiveBalance: true,
  });
  expect(workspaceId.get()).toBe("personal");
});
