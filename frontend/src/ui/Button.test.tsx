import { render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test, vi } from "vitest";
import { Button } from "./Button";

test("a button keeps the keyboard while its work runs, and takes no second click", async () => {
  const work = vi.fn();
  const submit = vi.fn((event: Event) => event.preventDefault());
  const page = (busy: boolean) => (
    <form onSubmit={(event) => submit(event.nativeEvent)}>
      <Button type="submit" busy={busy} onClick={work}>
        保存
      </Button>
    </form>
  );
  const { rerender } = render(page(false));
  await userEvent.click(screen.getByRole("button"));
  rerender(page(true));
  await userEvent.keyboard("{Enter} ");
  expect(document.activeElement).toBe(screen.getByRole("button", { busy: true }));
  rerender(page(false));
  expect([work.mock.calls.length, submit.mock.calls.length]).toEqual([1, 1]);
  await userEvent.keyboard("{Enter}");
  expect([work.mock.calls.length, submit.mock.calls.length]).toEqual([2, 2]);
});
