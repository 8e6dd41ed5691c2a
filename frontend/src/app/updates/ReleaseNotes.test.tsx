import { render } from "@testing-library/react";
import { expect, test } from "vitest";
import { ReleaseNotes } from "./ReleaseNotes";

test("release notes are read as text with headings and lists, not as Markdown", () => {
  const text =
    "## 新增\n\n- **更快**的 `codex` 启动\n* 见[说明](https://korvel.example/a)\n1. 一\n#1 已修复 2*3*4";
  const { container } = render(<ReleaseNotes text={text} />);
  expect([...container.children].map((line) => `${line.localName} ${line.textContent}`)).toEqual([
    ...["h3 新增", "p •更快的 codex 启动", "p •见说明", "p 1.一", "p #1 已修复 2*3*4"],
  ]);
});
