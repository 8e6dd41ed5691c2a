import { render } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { Held } from "./Held";

test("what is being read has the place that it took the last time", () => {
  vi.spyOn(HTMLElement.prototype, "offsetHeight", "get").mockReturnValue(80);
  const { container, rerender } = render(<Held name="news">news</Held>);
  expect(container.querySelector("div")!.style.minHeight).toBe("");
  rerender(<Held name="news">{undefined}</Held>);
  expect(container.querySelector("div")!.style.minHeight).toBe("80px");
});
