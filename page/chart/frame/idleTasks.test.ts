/*
 * Turns are collected in an array and run by hand, one for each call of `turn`, so the order of
 * the queue shows without any frame or timer.
 */
import { expect, test, vi } from "vitest";
import { IdleTaskQueue } from "./idleTasks.ts";

test("tasks run one a turn, by rank, each once and as it was asked for last, and only while the chart lies still", () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const turns: (() => void)[] = [];
  const ran: string[] = [];
  let busy = true;
  const tasks = new IdleTaskQueue(
    () => busy,
    (run) => turns.push(run),
  );
  tasks.soon("frame", () => ran.push("frame"), 3);
  tasks.soon("limits", () => ran.push("old limits"), 1);
  tasks.soon("names", () => {
    throw new Error("failed");
  });
  tasks.soon("limits", () => ran.push("limits"), 1);
  const turn = () => {
    expect(turns).toHaveLength(1);
    turns.shift()?.();
    return ran.join();
  };
  expect(turn()).toBe("");
  busy = false;
  // The first free turn goes to the rank 0 task that throws: nothing is added, yet the next turn
  // is still asked for.
  expect([turn(), turn(), turn()]).toEqual(["", "limits", "limits,frame"]);
  expect([tasks.idle, turns.length]).toEqual([true, 0]);
});
