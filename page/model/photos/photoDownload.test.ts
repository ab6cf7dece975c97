/*
 * Drives the download with fake timers and a made fetch that answers only when the test says so.
 * The paths asked for are recorded in order, which shows how many photos are fetched at once and
 * which go first.
 */
import "../../../test/made/pageGlobals.ts";
import { expect, test, vi } from "vitest";
import { PhotoDownload } from "./photoDownload.ts";

function madeDownload() {
  const asked: string[] = [];
  const ends = new Map<string, () => void>();
  const download = new PhotoDownload({
    client: { signedUrls: async (_, paths) => ({ urls: new Map(paths.map((path) => [path, path])), error: null }) },
    fetch: (path, signal) => {
      asked.push(path);
      return new Promise((resolve, reject) => {
        ends.set(path, () => resolve(new Response(path)));
        // Rejects on abort as a real fetch does; otherwise a photo given up would never settle.
        signal.addEventListener("abort", () => reject(signal.reason));
      });
    },
    ...{ bucket: "", maxBytes: 100, changed: () => {} },
  });
  return { asked, ends, download };
}

test("a few photos come at a time, and those that somebody looks at now before all that still wait", async () => {
  vi.useFakeTimers();
  const { asked, ends, download } = madeDownload();
  for (const path of "abcdef") void download.get(path);
  await vi.advanceTimersByTimeAsync(50);
  for (const path of "xy") void download.get(path);
  await vi.advanceTimersByTimeAsync(50);
  expect(asked.join("")).toBe("abcd");
  for (const path of "abcd") ends.get(path)?.();
  await vi.advanceTimersByTimeAsync(0);
  // Four were on their way, with e and f in line. The later x and y were put before them, so they
  // take the first free places.
  expect(asked.join("")).toBe("abcdxyef");
  vi.useRealTimers();
});

test("a photo that never comes is given up, and tried again in a while", async () => {
  vi.useFakeTimers();
  const { asked, download } = madeDownload();
  const photo = download.get("a");
  await vi.advanceTimersByTimeAsync(31_000);
  expect([await photo, download.isFailing("a")]).toEqual([null, true]);
  // The first retry has come by now and cleared the failure, but the photo is fetched only once
  // somebody asks again.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(download.isFailing("a")).toBe(false);
  void download.get("a");
  await vi.advanceTimersByTimeAsync(50);
  expect(asked).toEqual(["a", "a"]);
  vi.useRealTimers();
});
