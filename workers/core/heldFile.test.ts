/*
 * Feeds whenLetGo a held file, two impossible sizes and a good one, and checks that only the good
 * one is returned.
 */
import { expect, test } from "vitest";
import { whenLetGo } from "./heldFile.ts";

test("a file that is held, or whose size is nonsense, is opened again until it is free", async () => {
  const answers = [new DOMException("held", "NoModificationAllowedError"), 2 ** 64, -1, 7];
  let isOpen = false;
  const file = await whenLetGo(async () => {
    // Each handle with a bad size must have been closed before the next try.
    expect(isOpen).toBe(false);
    const answer = answers.shift() ?? 0;
    if (typeof answer !== "number") throw answer;
    isOpen = true;
    const close = () => {
      isOpen = false;
    };
    return { getSize: () => answer, close };
  });
  expect(file.getSize()).toBe(7);
  // Any other error is passed on without another try.
  await expect(whenLetGo(() => Promise.reject(new Error("no such file")))).rejects.toThrow("no such file");
});
