/*
 * Pins the exact wording that users get when data fails to load: advice from counts of reasons,
 * one line for a layer or an index, and plain words for a thrown error.
 */
import { expect, test } from "vitest";
import { FetchFailed } from "./blocks/fetchFailed.ts";
import {
  failureAdvice,
  failureLine,
  indexFailureLine,
  plainWords,
  type ReasonCounts,
  SayError,
} from "./failureWords.ts";

// A reason counted 0 gives no advice, and the advice to update comes first even when `truncated`
// is the first key.
test.each<[ReasonCounts, string]>([
  [{}, "Try again."],
  [{ timeout: 2 }, "Check your connection and try again."],
  [
    { truncated: 1, update: 1 },
    "Update the app to download charts. Too much here for one answer — use a smaller area.",
  ],
  [{ missing: 0, http: 3 }, "The data server returned an error — try again in a few minutes."],
])("advice for %o", (counts, words) => expect(failureAdvice(counts)).toBe(words));

test("a layer's line names each reason once", () => {
  expect(failureLine("depth", ["timeout", "http", "timeout"])).toBe(
    "Some depth data failed to load (timed out, server error)",
  );
  // Without reasons the line has no brackets, and for tides it speaks of data in general.
  expect(failureLine("tides")).toBe("Some data failed to load");
  expect(indexFailureLine("names", "invalid")).toBe("Place name data unreadable (invalid)");
  expect(indexFailureLine("official-chart", "network")).toBe("Official chart data unreachable (no connection)");
});

test("an error's own words count, else what the reader says of it", () => {
  const logged: string[] = [];
  // The log is collected so that the test can tell which errors were reported.
  const words = (error: unknown) => plainWords(error, "Depth not read", (line) => logged.push(line));
  const full = Object.assign(new Error("disk"), { name: "QuotaExceededError" });
  expect(
    [new SayError("No depth here"), new FetchFailed("http", "503"), full, new TypeError("x"), 5].map(words),
  ).toEqual([
    "No depth here",
    "Depth not read (server error)",
    "this device is out of storage",
    "Depth not read",
    "Depth not read",
  ]);
  // Only the TypeError is logged; the bare 5 gets the same fallback words silently.
  expect(logged).toEqual(["plain words for: TypeError x"]);
});
