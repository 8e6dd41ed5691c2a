import { render } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { ReservedSpace } from "./ReservedSpace";

test("what is being read has the place that it took the last time", () => {
  vi.spyOn(HTMLElement.prototype, "offsetHeight", "get").mockReturnValue(80);
  const { container, rerender } = render(<ReservedSpace heightKey="news">news</ReservedSpace>);
  expect(container.querySelector("div")!.style.minHeight).toBe("");
  rerender(<ReservedSpace heightKey="news">{undefined}</ReservedSpace>);
  expect(container.querySelector("div")!.style.minHeight).toBe("80px");
});
