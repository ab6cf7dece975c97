/*
 * Runs the depth reader second by second against a made host that serves sample chart files, and
 * checks the fact it answers. The helper class keeps the current need, hands it to the reader at
 * each host step and stores the answer. The tests change the need or the host's answers, let time
 * pass, and compare facts by identity where nothing should have changed. The sample files are
 * built once and shared, while each test starts with a new reader that has already run ten
 * seconds.
 */
import { beforeAll, beforeEach, describe, expect, it, test, vi } from "vitest";
import { OBJECTS } from "../../../standin/data/area.ts";
import { sampleData } from "../../../standin/data/sampleData.ts";
import { fileAnswer, MadeDataHost, type ServedFiles } from "../../../test/made/madeDataHost.ts";
import type { DepthNeed, DepthWindowFact } from "../../compute/depthWindowFact.ts";
import { TerrainDecode } from "../../data/blocks/terrainPayload.ts";
import { type LatLon, localDestination } from "../../geo.ts";
import type { CoreInput } from "../input.ts";
import { CORE_WIN_DIM, CoreDepth } from "./coreDepth.ts";
import { AHEAD_DEADLINE_MS } from "./readDeadlines.ts";

const LEVELS = { low: 0, high: 4, now: 2, rate: 0, z0: 2.26, datum: "LAT" };
let files: ServedFiles;
beforeAll(() => {
  files = sampleData();
}, 120_000);

class Reader {
  readonly host: MadeDataHost;
  readonly depth: CoreDepth;
  need: DepthNeed | "hold" | null;
  fact: DepthWindowFact | null = null;

  constructor(at: LatLon, from = new MadeDataHost(files)) {
    this.host = from;
    this.depth = new CoreDepth(from.release);
    this.need = needAt(at);
    // Takes the need afresh at each step, so a test changes what is asked just by assigning to it.
    from.reader = (context, input) => {
      this.fact = this.depth.step(context, input, this.need);
    };
  }

  get data() {
    return this.fact?.data ?? undefined;
  }

  /** Seconds, with every answer and as many bulk steps as are asked for. */
  run(seconds = 10): this {
    // The order matters: the step sends out reads, serving answers them, and the bulk steps work
    // the answers off, all within the same second.
    for (let i = 0; i < seconds; i += 1) {
      this.host.pass(1000);
      this.host.step();
      this.host.serve();
      this.work();
    }
    return this;
  }

  work(): void {
    const { host, depth } = this;
    // The cap of 500 ends the loop even if the release or the reader keeps asking for bulk steps.
    for (let i = 0; i < 500 && (host.release.bulk || depth.bulk); i += 1) host.step({ kind: "wake", bulk: true });
  }

  /**
   * Moves add up, since each starts from the fix in the current need. Speed and heading are not
   * carried over: without `fields` the boat lies still again.
   */
  move(eastM: number, fields: Partial<DepthNeed["fix"]> = {}): void {
    const { lat, lon } = fixOf(this.need);
    this.need = needAt(localDestination(lat, lon, eastM, 90), fields);
  }
}

const needAt = ({ lat, lon }: LatLon, fix: Partial<DepthNeed["fix"]> = {}): DepthNeed => ({
  fix: { lat, lon, speed: 0, heading: null, ...fix },
  tide: { state: "known", ...LEVELS },
  offset: 0,
  groundAlarmSec: 5,
});
/**
 * A need that is "hold" or null has no fix, so a move after one would start from 0, 0.
 */
const fixOf = (need: Reader["need"]): LatLon => (typeof need === "object" && need ? need.fix : { lat: 0, lon: 0 });

const { westBay, middleGround } = OBJECTS;
let reader: Reader;
beforeEach(() => {
  reader = new Reader(middleGround).run();
});

it("answers the same record until something changes, and holds it through a GPS gap", () => {
  const { fact, host, depth } = reader;
  expect(fact).toMatchObject({ id: "core:1", data: { segs: [], aheadFailure: null, tideStatus: "known" } });
  const { length } = host.asked;
  reader.run(3);
  expect(reader.fact).toBe(fact);
  // Holding keeps the fact and asks for nothing new; a null need, further down, also lets go of
  // everything held.
  reader.need = "hold";
  reader.run(3);
  expect([reader.fact === fact, depth.bulk, host.asked.length]).toEqual([true, false, length]);
  reader.need = null;
  reader.run(1);
  expect([reader.fact, depth.held]).toEqual([null, { rgba: 0, squares: 0, layers: 0, plans: 0 }]);
});

it("lays the window again once the boat has moved by 0.4 of its half width, and shows the old one till then", () => {
  const win = reader.data?.win;
  const halfM = (CORE_WIN_DIM / 2) * (win?.grid.cellSize ?? 0);
  reader.move(0.39 * halfM);
  reader.run(2);
  expect(reader.data?.win).toBe(win);
  // Together with the first move this makes 0.41 of the half width, just past the limit that 0.39
  // stayed under.
  reader.move(0.02 * halfM);
  reader.host.pass(1000);
  // A bare step without serving or bulk work stops midway: the new window is still to be laid, and
  // the old one must be the one shown.
  reader.host.step();
  expect([reader.data?.win === win, reader.depth.bulk]).toEqual([true, true]);
  reader.run(1);
  expect(reader.data?.win.grid.bbox[0]).toBeGreaterThan(win?.grid.bbox[0] ?? 0);
});

it("reads a strip along the course of a fast boat, grid by grid", () => {
  reader.need = needAt(middleGround, { speed: 20, heading: 80 });
  reader.run(1);
  const { segs = [], aheadFailure } = reader.data ?? {};
  expect([segs.length, segs.every(({ sampler }) => sampler !== null), aheadFailure]).toEqual([4, true, null]);
  const { fact } = reader;
  reader.move(50, { speed: 20, heading: 80 });
  reader.run(1);
  expect(reader.fact).toBe(fact);
  // Twenty-five times the speed must not multiply the plans held in proportion: at speed 20 there
  // were 4 segments, and here fewer than 8 plans are allowed.
  reader.need = needAt(middleGround, { speed: 500, heading: 80 });
  reader.host.step();
  expect(reader.depth.held.plans).toBeLessThan(8);
});

// Each row overrides fields of a still boat's need. A tide that is pending withholds the data,
// while having no tide at all still gives a window, with a `z0` of 0.
test.each([
  ["a tide not known yet", { tide: { state: "unknown", why: "pending" } }, { id: "core:no-tide", data: null }],
  ["no tide", { tide: { state: "none" } }, { data: { tideStatus: "none", win: { tide: { z0: 0 } } } }],
  ["a corrected chart depth", { offset: 0.5 }, { data: { win: { offset: 0.5 } } }],
  [
    "a place beyond the chart's tiles",
    { fix: needAt({ lat: 86, lon: 0 }).fix },
    { id: "core:no-chart", noChart: true },
  ],
] as const)("with %s", (_, fields, expected) => {
  reader.need = { ...needAt(middleGround), ...fields };
  reader.run(2);
  expect(reader.fact).toMatchObject(expected);
});

describe("reads that fail", () => {
  const isWater = (path: string) => path.includes("/b/water/13/");

  it("leave a hole that is marked, until they succeed", () => {
    const lost = new Reader(middleGround);
    // Only the water tiles get the failing answer; returning undefined leaves the other paths to
    // the host's own files.
    lost.host.answer = (path) => (isWater(path) ? fileAnswer(undefined) : undefined);
    lost.run(20);
    expect(lost.fact).toMatchObject({
      data: { win: { failedAreas: { length: 4 }, incompleteSince: expect.any(Number) } },
    });
    expect(lost.data?.win.known.includes(1)).toBe(false);
    const why = /^area-[0-9a-f]{12}\.pmtiles\/13\/\d+\/\d+\.png: its read failed/;
    const problem = lost.host.log.find(({ kind }) => kind === "depth-read-failed");
    expect(problem?.why).toMatch(why);
    // From here the host answers the water tiles too, and the later reads must fill the hole and
    // clear its marks.
    lost.host.answer = () => undefined;
    lost.run(30);
    expect(lost.fact).toMatchObject({ data: { win: { failedAreas: [], incompleteSince: null } } });
    expect(lost.data?.win.known.includes(0)).toBe(false);
  });

  it("count as failed after a minute without an answer, the host's delays left out", () => {
    const silent = new Reader(westBay);
    silent.host.serve = () => undefined;
    silent.run(1);
    const since = silent.host.t;
    expect([silent.fact, silent.depth.due(silent.host)]).toEqual([
      { id: "core:loading", data: null },
      silent.host.m + AHEAD_DEADLINE_MS,
    ]);
    // This step reports a host lag of 2000 ms, and the minute starts again from it. So 59,999 ms
    // later, 89,999 ms after the start, nothing has failed yet, and one millisecond more brings
    // the failure. The time reported is still that of the start, not of the restart.
    const late = { kind: "wake", host: { inputClass: "low", coreLagMs: 2000 } } as unknown as CoreInput;
    silent.host.pass(30_000);
    silent.host.step(late);
    silent.host.pass(59_999);
    silent.host.step();
    expect(silent.fact?.failedSince).toBeUndefined();
    silent.host.pass(1);
    silent.host.step();
    expect(silent.fact).toEqual({ id: "core:loading", data: null, failedSince: since });
  });

  it("of a tile that does not decode are not tried again", () => {
    const rows = vi.spyOn(TerrainDecode.prototype, "rows").mockImplementation(() => {
      throw new Error("damaged");
    });
    const broken = new Reader(middleGround).run(10);
    // Counts the decode attempts so far; five more seconds must add none. The count above zero
    // proves that decoding was tried at all.
    const { length } = rows.mock.calls;
    broken.run(5);
    expect([length > 0, rows.mock.calls.length - length]).toEqual([true, 0]);
    rows.mockRestore();
    expect(broken.data?.win.known.includes(1)).toBe(false);
  });
});
