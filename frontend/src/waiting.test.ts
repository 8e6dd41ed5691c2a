import { expect, test } from "vitest";
import { oneByOne } from "./waiting";

test("each job begins when the one before has ended, also when that failed", async () => {
  const inTurn = oneByOne();
  const steps: string[] = [];
  const job = (name: string, fails = false) =>
    inTurn(async () => {
      steps.push(`${name} begins`);
      await Promise.resolve();
      steps.push(`${name} ends`);
      if (fails) throw new Error(name);
    });
  const [failed, next] = [job("a", true), job("b")];
  await expect(failed).rejects.toThrow("a");
  await next;
  expect(steps).toEqual(["a begins", "a ends", "b begins", "b ends"]);
});
