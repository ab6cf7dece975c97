import { expect, test } from "vitest";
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
  let now = Date.UTC(2026, 5, 1, 23, 0);
  const track = new PhoneTrack({ ask: (request) => policy(request), folder: madeFolder(), now: () => now });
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
  expect(kept.map(({ t }) => t)).toEqual(Array.from({ length: 5003 }, (_, i) => now - (5003 - i) * 1000));
  expect(kept[0]).toMatchObject({ aboard: true, vesselId: "skerry", accuracy: 4 });
  expect(observed.flatMap(({ depths }) => depths).length).toBeGreaterThan(5);
});
