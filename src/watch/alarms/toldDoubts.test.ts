import { expect, it } from "vitest";
import { ToldDoubts } from "./toldDoubts.ts";

const MINUTE = 60_000;

it.each([
  ["that lasts", () => true, 135],
  ["with a good moment every ten minutes", (minute: number) => minute % 10 !== 0, 136],
  ["that was gone for half an hour alone", (minute: number) => minute > 150, null],
])("a doubt told in the evening is told once more in the night: one %s", (_, isThere, dueAt) => {
  const told = new ToldDoubts();
  told.heard("coarse");
  const goneFrom = dueAt === null ? 120 : 30;
  let due: number | null = null;
  for (let minute = 0; minute < 240; minute++) {
    const there = minute < goneFrom || (minute >= 120 && isThere(minute));
    told.observe(minute * MINUTE, new Set(there ? ["coarse"] : []));
    if (!told.has("coarse")) due ??= minute;
  }
  expect(due).toBe(dueAt);
});
