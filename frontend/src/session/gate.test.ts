import { expect, test } from "vitest";
import { Cancelled, ServiceGate } from "./gate";

test("any switch of the service ends work beside it; only closing ends the switch", () => {
  const gate = new ServiceGate();
  expect(gate.capture().isValid()).toBe(false);
  gate.open();
  const beside = gate.capture();
  expect(beside.isValid()).toBe(true);

  const first = gate.transition();
  expect([beside.isValid(), gate.capture().isValid(), first.isValid()]).toEqual([false, false, true]);
  const second = gate.transition();
  first.finish();
  expect([first.isLatest(), gate.capture().isValid()]).toEqual([false, false]);
  second.finish();
  expect(gate.capture().isValid()).toBe(true);

  gate.close();
  gate.open();
  expect([second.isValid(), gate.capture().isValid()]).toEqual([false, true]);
});

test("writes wait for each other, and look at the gate before and after", async () => {
  const gate = new ServiceGate();
  gate.open();
  const permit = gate.capture();
  const order: string[] = [];
  let finishFirst = () => {};
  const first = permit.write(async () => {
    order.push("first begins");
    await new Promise<void>((resolve) => (finishFirst = resolve));
    order.push("first ends");
  });
  const second = permit.write(async () => order.push("second"));
  await Promise.resolve();
  gate.close();
  const last = gate.writeAnyway(async () => order.push("cleaning up"));
  finishFirst();

  await expect(first).rejects.toThrow(Cancelled);
  await expect(second).rejects.toThrow("服务操作已取消");
  await last;
  expect(order).toEqual(["first begins", "first ends", "cleaning up"]);
});
