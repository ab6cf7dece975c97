/*
 * Runs the reader against a small pretended backend and a store in memory. The first test follows
 * one track through two readers that share a store, and then changes the track; its steps build on
 * each other, so their order matters. The second test covers the loss of access.
 */
import { expect, it } from "vitest";
import type { TrackPoint } from "./liveBoat.ts";
import { SharedTrackReader, type TrackRequest } from "./sharedTrackReader.ts";

const HOUR = 3_600_000;
/**
 * Longitude, latitude and time; the hour serves as longitude too.
 */
const point = (hour: number): TrackPoint => [hour, 46, hour * HOUR];
/** The reader's own store, which outlives it. */
const kept = () => {
  const texts = new Map<string, string>();
  return {
    get: async (key: string) => texts.get(key) ?? null,
    put: async (key: string, text: string) => void texts.set(key, text),
    clear: async () => texts.clear(),
  };
};

it("lays fine pieces over the coarse line, asks for each piece once, and begins anew with another track", async () => {
  const pages = kept();
  // Changed further down, to let the boat get another track.
  const server = { start: 0, last: 12 };
  const asked: string[] = [];
  const ask = async (request: TrackRequest) => {
    asked.push(request.mode);
    const head = { start: server.start, since: server.last * HOUR };
    if (request.mode === "manifest") return { ...head, chunks: [{ id: "0", rev: 4 }] };
    if (request.mode === "detail") return { ...head, detail: [{ id: "0", rev: 4, points: [0, 1, 2, 5].map(point) }] };
    // Nothing new: an answer without `overview`, whose times match what the reader holds.
    if (request.start === head.start && request.since === head.since) return head;
    return { ...head, overview: [point(0), point(5), point(server.last)] };
  };
  const read = (reader: SharedTrackReader) =>
    reader.read({ ask, why: "poll", view: () => [0, 0, 1, 1], changed: () => {}, isWanted: () => true });
  const hours = (reader: SharedTrackReader, finer?: readonly TrackPoint[]) =>
    reader.points(finer).map(([, , at]) => at / HOUR);

  const first = new SharedTrackReader(pages);
  // A piece lasts six hours, so piece "0" replaces the coarse points at 0 and 5, while the one at
  // 12 lies outside it and stays.
  expect([await read(first), hours(first)]).toEqual([true, [0, 1, 2, 5, 12]]);
  // The point at 12 is there twice and is shown once.
  expect([await read(first), hours(first, [point(13), point(12)])]).toEqual([true, [0, 1, 2, 5, 12, 13]]);
  // Nothing is new: the pieces are not asked about.
  expect(asked).toEqual(["overview", "manifest", "detail", "overview"]);
  const second = new SharedTrackReader(pages);
  await second.restore();
  // `restore` brings back only the coarse line; the pieces come from the store during the next
  // `read`.
  expect(hours(second)).toEqual([0, 5, 12]);
  await read(second);
  expect(asked.filter((mode) => mode === "detail")).toHaveLength(1);
  // Stored pieces are keyed by the track's start as well, so the old piece "0" does not serve the
  // new track.
  server.start = 6 * HOUR;
  server.last = 14;
  expect([await read(second), hours(second)]).toEqual([true, [0, 1, 2, 5, 14]]);
});

it("forgets what it kept when the backend no longer answers with a track", async () => {
  const reader = new SharedTrackReader(kept());
  const read = (answer: object) =>
    reader.read({
      ...{ why: "poll", view: () => null, changed: () => {}, isWanted: () => true },
      ask: async () => answer as Record<string, unknown>,
    });
  expect(await read({ start: 0, since: 5, overview: [[1, 2, 5]] })).toBe(true);
  expect(reader.points()).toHaveLength(1);
  // The times differ from those held and no line comes with them, so the reader empties itself and
  // its store.
  expect([await read({ start: 3, since: 9 }), reader.points()]).toEqual([false, []]);
});
