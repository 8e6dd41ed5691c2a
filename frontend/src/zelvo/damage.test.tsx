import { act, render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { ask, closeQuestion, Questions } from "../ui/questions";
import { tellOfDamage } from "./damage";

test("a damaged store is told of until the user has read it", async () => {
  render(<Questions />);
  const isTold = async (file: string) => {
    await act(async () => void tellOfDamage(file));
    return screen.queryByText(new RegExp(file)) !== null;
  };
  expect(await isTold("broken-1")).toBe(true);
  // Another dialog replaces the notice before the user has confirmed it, so the notice must appear again.
  await act(async () => closeQuestion());
  expect(await isTold("broken-1")).toBe(true);
  await act(async () => closeQuestion(true));
  expect(await isTold("broken-1")).toBe(false);
  expect(await isTold("broken-2")).toBe(true);
});

test("it interrupts no question", async () => {
  render(<Questions />);
  const answer = ask({ title: "Delete?", yes: "Delete" });
  await act(async () => void tellOfDamage("broken-3"));
  await act(async () => closeQuestion(true));
  expect(await answer).toBe(true);
  expect(screen.queryByText(/broken-3/)).not.toBeNull();
});
