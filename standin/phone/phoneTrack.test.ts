/*
 * Checks that track rows written by the phone reach the page complete and in order. PhoneTrack
 * writes rows to a folder and hands them out in parts after a mark, and PhoneTrackRows reads them
 * and keeps the mark. The first test joins the two directly, the second gives the reader a host
 * that hangs, and the third reads PhoneTrack alone while its clock jumps and a write fails.
 */
import { mkdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { PhoneTrackRows } from "../../page/model/tracks/phoneTrackRows.ts";
import type { JsonRecord } from "../../src/json.ts";
import type { ObservationSeries } from "../../src/track/observationSeries.ts";
import type { RawFix } from "../../src/track/trackFix.ts";
import { createLogPolicy } from "../../src/watch/host/log/logPolicy.ts";
import { encodeTrackTag } from "../../src/watch/trackState.ts";
import { madeFolder } from "../../test/made/madeFolder.ts";
import { PhoneTrack } from "./phoneTrack.ts";

test("the page takes over each row that the phone wrote without it, once it can keep them", async () => {
  const policy = createLogPolicy({ kvGet: () => null, kvPut: () => true, random: (count) => new Uint8Array(count) });
  // Months count from 0, so this is 1 June, 23:00 UTC. 5000 rows a second apart last 83 min 20 s
  // and end on 2 June.
  let now = Date.UTC(2026, 5, 1, 23, 0);
  const track = new PhoneTrack({
    ask: (request) => policy(request),
    folder: madeFolder(),
    now: () => now,
    warn: (words) => expect.unreachable(words),
  });
  const record = (count: number) => {
    for (let i = 0; i < count; i += 1, now += 1000) {
      track.position({ fixTime: now, lat: 10.5, lon: -60.25, acc: 4 }, encodeTrackTag(true, "skerry"));
      const depth = { depthBelowTransducerM: 5 + i / 10, reference: "surface", time: now, source: "sounder" };
      track.instruments({ t: now, instruments: { depth } });
    }
  };
  let mark: string | null = null;
  let isKept = false;
  const kept: RawFix[] = [];
  const observed: ObservationSeries[] = [];
  const rows = new PhoneTrackRows({
    host: { call: async (_, args: JsonRecord = {}) => track.rows(args.mark as string | null) },
    // While `isKept` is false the page refuses the rows, and they must come again. `push` answers
    // the new length of the whole list.
    keep: async (fixes) => isKept && kept.push(...fixes) > 0,
    observed: (series) => observed.push(series),
    mark: {
      get: () => mark,
      set: (text) => {
        mark = text;
      },
    },
  });
  // Over midnight, and more than goes at a time.
  record(5000);
  await rows.read();
  expect(kept).toEqual([]);
  isKept = true;
  await rows.read();
  record(3);
  await rows.read();
  await rows.read();
  // `now` stands one second past the last row: i = 0 gives the first fix, 5,003 s back, and i =
  // 5002 gives now - 1000. Equality also rules out doubled rows.
  expect(kept.map(({ t }) => t)).toEqual(Array.from({ length: 5003 }, (_, i) => now - (5003 - i) * 1000));
  expect(kept[0]).toMatchObject({ aboard: true, vesselId: "skerry", accuracy: 4 });
  expect(observed.flatMap(({ depths }) => depths).length).toBeGreaterThan(5);
});

test("a phone that does not answer once is asked again", async () => {
  vi.useFakeTimers();
  const call = vi.fn().mockReturnValueOnce(new Promise(() => {}));
  const mark = { get: () => null, set: () => {} };
  const rows = new PhoneTrackRows({ host: { call }, keep: async () => true, observed: () => {}, mark });
  // Not awaited, since its call never settles.
  void rows.read();
  await vi.advanceTimersByTimeAsync(31_000);
  await rows.read();
  vi.useRealTimers();
  expect(call).toHaveBeenCalledTimes(2);
});

test("a clock that is set and a full disk cost none of the other rows", () => {
  const folder = madeFolder();
  const said: string[] = [];
  let now = Date.UTC(2026, 5, 8, 12);
  let count = 0;
  // Each row is just its number, so the lines read back show the order of writing.
  const ask = () => {
    count += 1;
    return String(count);
  };
  const track = new PhoneTrack({ ask, folder, now: () => now, warn: (words) => said.push(words) });
  const recordOn = (year: number, day: number) => {
    now = Date.UTC(year, 5, day, 12);
    track.position({}, null);
  };
  recordOn(2026, 8);
  const { mark } = track.rows(null);
  // Wrong by years for a moment, then right again, and once more a day behind.
  for (const [year, day] of [
    [2036, 8],
    [2026, 8],
    [2026, 7],
  ] as const) {
    recordOn(year, day);
  }
  const read: string[] = [];
  // `more: true` forces the first turn; after that each part brings the mark for the next.
  for (let at = { mark, more: true }; at.more; ) {
    const part = track.rows(at.mark);
    read.push(...part.lines);
    at = part;
  }
  // Rows come in the order they were written, not by date, though 2036 stands before 2026.
  expect(read).toEqual(["2", "3", "4"]);

  // A folder under the name of the next file makes the write fail. It is the fifth, as each change
  // of day before it began a file.
  const full = join(folder, "000005-2026-06-09");
  mkdirSync(full);
  recordOn(2026, 9);
  expect(said).toEqual([expect.stringMatching(/^the track was not written: /)]);
  rmSync(full, { recursive: true });
  recordOn(2026, 9);
  // A mark whose first word fits nothing starts again from the oldest row.
  expect(track.rows(mark.replace(/^.*? /, "gone ")).lines).toEqual(["1"]);
});
