import { render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { Held } from "./Held";

const view = (answer?: string) => (
  <main>
    <section>
      <Held name="news">{answer}</Held>
    </section>
    <button>next</button>
  </main>
);
/** The style sheet hides what follows something marked. */
const nextIsShown = () => !screen.getByText("next").matches("[data-waits] ~ *");

test("what follows a place of unknown height is shown once the place is filled, or after a while", () => {
  const { rerender, unmount } = render(view());
  expect(nextIsShown()).toBe(false);
  rerender(view("news"));
  expect(nextIsShown()).toBe(true);
  unmount();

  vi.useFakeTimers();
  render(view());
  vi.advanceTimersByTime(5_000);
  expect(nextIsShown()).toBe(true);
  vi.useRealTimers();
});
