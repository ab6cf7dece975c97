/*
 * Checks on a faked clock that reading a profile goes on after failures and settles once an answer
 * comes.
 */
import "../../../test/made/pageGlobals.ts";
import { afterEach, expect, test, vi } from "vitest";
import { BackendError } from "../../backend/backendError.ts";
import { publicProfileOf } from "./publicProfile.ts";

afterEach(() => void vi.useRealTimers());

test("a profile that could not be read comes by itself once there is a connection", async () => {
  vi.useFakeTimers();
  let problem: BackendError | null = new BackendError("", 0);
  const failed = vi.fn();
  const read = publicProfileOf("ann", failed, async () => ({
    data: problem ? null : { id: "1", name: "Ann" },
    problem,
  }));
  // Asked at 0 s and at 10 s: two failures. The next question, at 20 s, falls within the second
  // advance.
  await vi.advanceTimersByTimeAsync(15_000);
  expect(failed).toHaveBeenCalledTimes(2);
  problem = null;
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await read).toMatchObject({ name: "Ann" });
});
