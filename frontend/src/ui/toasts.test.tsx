import { act, fireEvent, render, screen, within } from "@testing-library/react";
import { useState } from "react";
import { expect, test, vi } from "vitest";
import { Dialog } from "./Dialog";
import { toast, Toasts } from "./toasts";

test("a toast goes after a while, but not from under the pointer; a failure stays until it is closed", () => {
  vi.useFakeTimers();
  try {
    render(<Toasts />);
    act(() => {
      toast("已保存");
      toast("已复制");
      toast("打不开浏览器", "warn");
    });
    const shown = () => ["已保存", "已复制", "打不开浏览器"].filter((text) => screen.queryByText(text));
    fireEvent.pointerEnter(screen.getByText("已保存").parentElement!);
    act(() => vi.advanceTimersByTime(60_000));
    expect(shown()).toEqual(["已保存", "打不开浏览器"]);
    fireEvent.pointerLeave(screen.getByText("已保存").parentElement!);
    act(() => vi.advanceTimersByTime(60_000));
    expect(shown()).toEqual(["打不开浏览器"]);
    fireEvent.click(screen.getByTitle("关闭"));
    expect(shown()).toEqual([]);
  } finally {
    vi.useRealTimers();
  }
});

test("failures can be closed while a dialog is open, and none gives way to others", () => {
  const failures = ["一", "二", "三", "四"].map((name) => `打不开文件${name}`);
  const { rerender } = render(<Toasts />);
  act(() => failures.forEach((text) => toast(text, "danger")));
  rerender(
    <>
      <Toasts />
      <Dialog title="手机号" />
    </>,
  );
  // Nothing outside of an open dialog can be clicked, so the toasts must be inside.
  const inDialog = within(screen.getByRole("dialog"));
  for (const text of failures) {
    inDialog.getByText(text);
    fireEvent.click(inDialog.getAllByTitle("关闭")[0]!);
  }
  expect(screen.queryByTitle("关闭")).toBeNull();
});

test("what is said as a dialog closes appears in the page", async () => {
  const Page = () => {
    const [open, setOpen] = useState(true);
    const finish = () => {
      toast("已兑换");
      setOpen(false);
    };
    return (
      <>
        {open && <Dialog title="兑换码" onClose={finish} />}
        <Toasts />
      </>
    );
  };
  render(<Page />);
  fireEvent.click(screen.getByTitle("关闭"));
  await screen.findByText("已兑换");
});
