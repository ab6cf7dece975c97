/*
 * Builds depth mosaics from small made-up tiles and checks single texels, whose values can be
 * worked out by hand from the formula that filled the tile. Depths are in centimetres and negative
 * below the datum. The first groups go through a planned grid and read its cells back; the later
 * ones run the chart's build, with stub ports that write recognisable values in place of shores,
 * free water and land. Builds that reuse an earlier one are compared with the same build from
 * nothing, texel by texel. The ports are installed globally, so each group that needs them
 * installs them before every test.
 */
import { beforeEach, describe, expect, test } from "vitest";
import {
  colourTile,
  coverTile,
  depthTile,
  madeRegistry,
  officialRow,
  surveyRow,
} from "../../../test/made/madeChart.ts";
import { madeCamera, madeStyle } from "../../../test/made/madeFrame.ts";
import { type GridPlan, gridElevations, planGrid } from "../../compute/depthWindow/gridPlan.ts";
import { BATHY_API } from "../../data/bathymetry/dataRoots.ts";
import type { BathyRegistry } from "../../data/bathymetry/registry.ts";
import type { BathyRow } from "../../data/bathymetry/registryRow.ts";
import type { TileRoute } from "../../data/bathymetry/tileRouting.ts";
import { tileBoundsAt } from "../../geo.ts";
import type { Ring } from "../../rings.ts";
import { FREE_E0, FREE_LAND, UNKNOWN } from "../depthCodes.ts";
import { mosaicOrigin } from "../depthSample.ts";
import { referenceField } from "../field/depthField.ts";
import { planCamera, plannedGeometry } from "../frame/cameraPlan.ts";
import { type EncFrame, type GeometryAt, type PlannedFrame, planOver } from "../frame/framePlan.ts";
import { chartReads } from "../frame/frameReads.ts";
import type { Mosaic } from "../frame/plannedFrame.ts";
import { paintRecord } from "../style/paintRecord.ts";
import type { MemoFrom } from "./buildMemo.ts";
import { clearedTexels, rowSpans } from "./clearedTexels.ts";
import { CoarseLevels, smoothCoarseCells } from "./coarseCells.ts";
import { buildDepthMosaics, buildUncertaintyMosaics, type DepthBuild, depthBuild, finished } from "./depthBuild.ts";
import { type DepthPorts, installDepthPorts } from "./depthPorts.ts";
import { buildRoutedMosaics, type PickedTile, routeBytes, type TilesByUrl } from "./routedMosaics.ts";
import { letArraysGo } from "./spareArrays.ts";

/** The grid lies on one tile of zoom 11, a texel to a cell. */
const TILE_11 = [11, 852, 720] as const;
const grid = { bbox: tileBoundsAt(...TILE_11), width: 256, height: 256 };
/**
 * The default place is the tile under the grid, so tests that name no place speak of that one
 * tile.
 */
const url = (name: string, place = "11/852/720") => `${BATHY_API}/${name}/${place}.png`;
const survey = surveyRow([9, 213, 180]);

/**
 * Plans the grid, builds its mosaics and samples them again. The function at turns the metres of a
 * cell back into whole centimetres, and gives NaN where the cell has no depth.
 */
function read(rows: readonly BathyRow[], tiles: TilesByUrl, encFrame?: EncFrame) {
  const registry = madeRegistry(rows);
  const plan = planGrid(registry, grid, encFrame);
  const built = buildDepthMosaics(registry, plan.data, tiles);
  const { values } = gridElevations(plan, built.mosaics);
  return { registry, plan, built, at: (i: number, j: number) => Math.round((values[j * 256 + i] ?? 0) * 100) };
}

/** Where the first mosaic has a texel of a tile. */
function texelAt({ data }: GridPlan, [, x, y]: readonly [number, number, number], i: number, j: number): number {
  const [mosaic = { zs: 0, x0: 0, y0: 0, w: 0, h: 0 }] = data.mosaics;
  const { gx0, gy0 } = mosaicOrigin(data, mosaic);
  // gx0 and gy0 are the texel column and row, counted over the whole zoom, at which the mosaic
  // begins. The tile's own zoom is ignored, so it has to be the zoom of the mosaic.
  return (y * 256 + j - gy0) * mosaic.w + x * 256 + i - gx0;
}

describe("survey tiles", () => {
  test("are copied texel by texel, and repeated where the source is coarser", () => {
    const slope = depthTile((i, j) => 10 * (i - 2 * j) - 3000);
    const { at } = read([survey], new Map([[url("survey"), slope]]));
    // The formula gives 10 * (1 - 2) - 3000 = -3010, 10 * (200 - 60) - 3000 = -1600 and 10 * (60 -
    // 500) - 3000 = -7400. A swap of columns and rows would show at once.
    expect([at(1, 1), at(200, 30), at(60, 250)]).toEqual([-3010, -1600, -7400]);
    const { built, plan } = read(
      [surveyRow([9, 213, 180], { maxzoom: 10 })],
      new Map([[url("survey", "10/426/360"), slope]]),
    );
    // With tiles up to zoom 10 alone the mosaic stays at zoom 10, and 10/426/360 is the parent of
    // the grid's tile. Texel 9, 7 holds 10 * (9 - 14) - 3000 = -3050.
    expect([plan.data.mosaics[0]?.zs, built.mosaics[0]?.[texelAt(plan, [10, 426, 360], 9, 7)]]).toEqual([10, -3050]);
  });

  test("an absent tile gives way to its fallback, one not read to a stand-in, a failed one to nothing", () => {
    const { registry, plan } = read([{ ...survey, complete: false }], new Map());
    const [mosaic] = plan.data.mosaics;
    const route = { url: "own", src: { z: 11, x: 852, y: 720, nativeZ: 11, row: null }, interval: 1, absentOk: true };
    const routed = { ...route, fallback: { ...route, url: "base", fallback: null } };
    const bytes = depthTile(() => 0);
    const standIn: PickedTile = { bytes, url: "stand-in", src: route.src, interval: 1 };
    // The URL of the chosen tile tells which of the three sources won. A tile left out of the map
    // counts as not read yet, which differs from "absent" and "failed".
    const pick = (...tiles: [string, Uint8Array | "absent" | "failed"][]) =>
      routeBytes(new Map(tiles), routed, () => standIn)?.url;
    expect(pick(["own", bytes])).toBe("own");
    expect(pick(["own", "absent"], ["base", bytes])).toBe("base");
    expect(pick(["own", "absent"])).toBe("stand-in");
    expect(pick()).toBe("stand-in");
    expect(pick(["own", "failed"])).toBeUndefined();
    expect(pick(["own", "absent"], ["base", "absent"])).toBeUndefined();
    expect([mosaic?.zs, buildRoutedMosaics(registry, plan.data, new Map())[0]?.every((cm) => cm === UNKNOWN)]).toEqual([
      11,
      true,
    ]);
  });
});

describe("official charts over a survey of 30 m", () => {
  const enc = officialRow([9, 213, 180]);
  const other = officialRow([9, 213, 180], 2);
  // The survey has 30 m everywhere, so any other value in a result comes from a chart.
  const tiles = (...more: [string, Uint8Array | "failed" | "absent"][]) =>
    new Map<string, Uint8Array | "failed" | "absent">([[url("survey"), depthTile(() => -3000)], ...more]);
  // Covers columns 0 to 127. Column 60 therefore lies on the chart and column 200 off it in the
  // tests below.
  const west = coverTile((i) => i < 128);

  // With a matching datum the 2.26 m are taken off: -500 - 226 = -726. With another datum, or
  // none, the chart's -500 is kept.
  test.each([
    ["the same datum: brought down to mean water", { z0: 2.26, datum: "LAT" }, -726],
    ["another datum: left as they are", { z0: 2.26, datum: "MLLW" }, -500],
    ["no tide", { z0: 0, datum: null }, -500],
  ])("on %s", (_, encFrame, expected) => {
    const { at, built } = read(
      [survey, enc],
      tiles([url("enc1"), depthTile((i) => (i < 128 ? -500 : undefined))], [url("enc1-cover"), west]),
      encFrame,
    );
    // The shift touches the chart's depths alone: the survey beside them stays at -3000 in all
    // three cases.
    expect([at(60, 100), at(200, 100)]).toEqual([expected, -3000]);
    const [sources] = built.sourceMosaics ?? [];
    expect(new Set(sources)).toEqual(new Set([0, 1]));
  });

  test("where two overlap the shoaler depth holds; where a chart has none, nobody has", () => {
    const blank = depthTile((i) => (i < 128 && i > 20 ? -500 : undefined));
    const { at } = read(
      [survey, enc, other],
      tiles(
        [url("enc1"), blank],
        [url("enc1-cover"), west],
        [url("enc2"), depthTile((i) => (i > 60 ? (i < 90 ? -900 : -100) : undefined))],
        [url("enc2-cover"), coverTile((i) => i > 60)],
      ),
    );
    // Column 40 has the first chart alone. At 80 the charts say -500 and -900, at 110 they say
    // -500 and -100, and the higher value wins both times. Column 200 has the second chart alone.
    expect([at(40, 9), at(80, 9), at(110, 9), at(200, 9)]).toEqual([-500, -500, -100, -100]);
    // The first chart covers column 10 but gives no depth there. The survey's -3000 must not show
    // through, as it would hide that the chart is silent.
    expect(at(10, 9)).toBeNaN();
  });

  test("a chart that cannot be read leaves no depth: the survey may miss what it shows", () => {
    const depths: [string, Uint8Array] = [url("enc1"), depthTile((i) => (i < 128 ? -500 : undefined))];
    const { at } = read([survey, enc], tiles(depths, [url("enc1-cover"), "failed"]));
    // Without the cover nobody can tell whether the chart reaches column 200, so the survey's
    // depth is withheld there. Depths that the chart does give still count.
    expect([at(60, 100), at(200, 100)]).toEqual([-500, Number.NaN]);
    const lost = read([survey, enc], tiles([url("enc1"), "failed"], [url("enc1-cover"), west]));
    // The other way round the cover is known: the covered half loses its depth, and the survey
    // keeps the rest.
    expect([lost.at(60, 100), lost.at(200, 100)]).toEqual([Number.NaN, -3000]);
  });

  test("their uncertainty takes the survey's place too", () => {
    const { registry, plan } = read([survey, enc], new Map());
    const [mosaic] = buildUncertaintyMosaics(
      registry,
      plan.data,
      new Map([
        [url("survey-sigma"), depthTile(() => 50)],
        [url("enc1-sigma"), depthTile(() => 200)],
        [url("enc1-cover"), west],
      ]),
    );
    // The chart's figure of 200 fills its whole tile, so the survey's 50 must be left nowhere.
    expect(new Set(mosaic)).toEqual(new Set([UNKNOWN, 200]));
  });
});

/** What the ports were asked for. Each changes the texels that it is given, and no others. */
const calls: string[] = [];
/**
 * Takes any mark above zero, because it is given masks of ones as well as the levels of coarse
 * texels, which can be 2 or more.
 */
function change(mosaic: Mosaic | undefined, marks: Uint8Array, value: (before: number) => number): void {
  marks.forEach((mark, at) => {
    if (mosaic && mark > 0) mosaic[at] = value(mosaic[at] ?? 0);
  });
}
/**
 * Holds just the ports that these tests reach, hence the cast. A test that needs another one adds
 * it to a copy.
 */
const PORTS = {
  // Adding 3 instead of setting a value makes a repeated pass visible: one pass turns -3000 into
  // -2997, two would give -2994.
  coarseCoast: (_d, mosaics, lines, k, levels) => {
    calls.push(`coast ${k}`);
    for (const set of [mosaics, lines]) change(set?.[k], levels.texels, (before) => before + 3);
  },
  freeGate: (_d, mosaics, k, marks) => {
    calls.push(`gate ${k}`);
    change(mosaics[k], marks, () => FREE_E0 - 100);
  },
  // Hands its arguments back as the want, so that a test can read the gate flag from what the
  // build yields.
  freeGateWant: (d, k, want, gate) => ({ d, m: d.mosaics[k], want, gate }),
  freeLand: (_d, mosaics, k, marks) => {
    calls.push(`land ${k}`);
    change(mosaics[k], marks, () => FREE_LAND);
  },
  // The key and the clock stand still, so two builds in one test see the same values.
  landKey: () => "land",
  now: () => 0,
} as Partial<DepthPorts> as DepthPorts;

describe("for the chart", () => {
  beforeEach(() => {
    // Emptied in place, since the ports write to this very array.
    calls.length = 0;
    installDepthPorts(PORTS);
  });

  const rows = [survey, officialRow([9, 213, 180])];
  // Columns 100 to 127 are covered but have no depth: these are the blanks that land has to fill.
  // The contour tile has band 20 up to column 49, an unknown band up to 59 and nothing beyond.
  const tiles: TilesByUrl = new Map([
    [url("survey"), depthTile(() => -3000)],
    [url("enc1"), depthTile((i) => (i < 100 ? -1500 : undefined))],
    [url("enc1-cover"), coverTile((i) => i < 128)],
    [url("enc1-lines"), colourTile((i) => (i < 50 ? 20 : i < 60 ? 2 ** 24 - 1 : undefined))],
  ]);
  const build = (plan: GridPlan["data"]) => depthBuild(madeRegistry(rows), plan, tiles, "chart");

  test("land fills what a chart leaves blank, after a pause that names the distances it needs", () => {
    const { plan } = read(rows, tiles);
    const pauses: boolean[][] = [];
    const running = build(plan.data);
    // Drives the generator by hand to see what each pause asks for; finished would run through
    // them unseen.
    for (let step = running.next(); !step.done; step = running.next()) pauses.push(step.value.map(({ gate }) => gate));
    // Beyond its coverage the chart has holes, which show neither its depths nor the survey's.
    expect(pauses.filter(({ length }) => length > 0)).toEqual([[true, true], [false]]);
    // No coast is listed because no tile here is coarser than its mosaic. Land comes after both
    // gates, for only then is it known which covered texels are still without a depth.
    expect(calls).toEqual(["gate 0", "gate 1", "land 0"]);
  });

  test("contour lines follow the chart's own contours, in mosaics after those of the depths", () => {
    const { plan } = read(rows, tiles);
    // Two mosaics of depths are followed by two for the lines, so the lines of mosaic k are found
    // at k + 2.
    const { mosaics, allKnown } = finished(build({ ...plan.data, contourBand: true }));
    expect([mosaics.length, allKnown]).toEqual([4, [false, false]]);
    const at = (k: number, i: number) => mosaics[k]?.[texelAt(plan, TILE_11, i, 100)];
    // Between the 2.0 m and the 2.1 m contour, says the chart; elsewhere its depths say it.
    expect([at(0, 20), at(2, 20), at(2, 55), at(2, 80)]).toEqual([-1500, -209, -1500, -1500]);
  });
});

describe("after another build", () => {
  beforeEach(() => installDepthPorts(PORTS));

  /** The middle is a place among the frame's tiles. */
  function frameAt(chart: BathyRegistry, z: number, x: number, y: number, width: number, height: number): PlannedFrame {
    const geoAt: GeometryAt = (vx, vy) => {
      // Places are in tiles of 256 texels, and each texel has 4096 units. They are taken relative
      // to the origin that planOver passes in.
      const [cx, cy] = [(x * 256 - vx) * 4096, (y * 256 - vy) * 4096];
      return { width, height, ext: 0, z, hold: 1, cx, cy, a: 4096, b: 0, c: 0, d: 4096 };
    };
    // The contour band is switched on so that the mosaics for lines are built and compared too.
    return { ...planOver(chart, z, geoAt, 0, 0, 0, true), contourBand: true };
  }

  /** The second frame, taken from the first where it can be, and from nothing. `early`: the first was without its shores. */
  function second(
    chart: BathyRegistry,
    frames: readonly [PlannedFrame, PlannedFrame],
    tiles: TilesByUrl,
    early = false,
  ) {
    // keep makes the build hand back what a later one can draw on; from says what this one may
    // draw on, with null for nothing.
    const run = (frame: PlannedFrame, from: MemoFrom | null, coastPass = true) =>
      finished(depthBuild(chart, frame, tiles, "chart", null, coastPass, { from, keep: true }));
    const { built, mosaics, sourceMosaics: sources } = run(frames[0], null, !early);
    if (!built) throw new Error("nothing kept");
    // The same frame is built twice, with the first build's arrays and without. The second result
    // is the standard that the first has to meet.
    return [run(frames[1], { built, mosaics, sources, current: () => true }), run(frames[1], null)] as const;
  }

  // Gives for each mosaic the index of the first texel that differs, so -1 means equal and any
  // other number shows where to look.
  const differing = (one: DepthBuild, other: DepthBuild, arrays: keyof Pick<DepthBuild, "mosaics" | "sourceMosaics">) =>
    one[arrays]?.map((mosaic, k) => mosaic.findIndex((value, at) => value !== other[arrays]?.[k]?.[at]));

  test("only the new tiles and those beside them are built, and the picture is the same", () => {
    const chart = madeRegistry([
      surveyRow([9, 213, 180], { maxzoom: 10 }),
      officialRow([12, 1706, 1443], 1, { maxzoom: 12 }),
    ]);
    // The middle moves by one tile, 256 texels, in a frame 1500 wide, so most tiles are shared and
    // a few are new.
    const frames = [frameAt(chart, 12, 1707, 1443.5, 1500, 200), frameAt(chart, 12, 1708, 1443.5, 1500, 200)] as const;
    // Each file gets its own offset n, so that a tile taken over from the wrong place would show.
    // Holes in the depths and strips without cover bring the gates and the land into play as well.
    // A URL that both frames read keeps its later contents, the same for all builds.
    const tiles = new Map(
      frames
        .flatMap((frame) => [...chartReads(chart, frame).keys()])
        .map((url, n) => [
          url,
          url.includes("cover")
            ? coverTile((i) => i % 50 > 9)
            : depthTile((i, j) => ((i + j) % 40 === 7 ? undefined : -((i * j) % 977) - n)),
        ]),
    );
    const [panned, whole] = second(chart, frames, tiles);
    // Three mosaics of depths and three for the lines; the sources have no copy for lines and come
    // to three.
    expect(differing(panned, whole, "mosaics")).toEqual(Array(6).fill(-1));
    expect(differing(panned, whole, "sourceMosaics")).toEqual(Array(3).fill(-1));
    expect(panned.reuse?.taken).toBeGreaterThan(4);
    // The lines are reused for as many tiles as the depths, and the build from nothing reuses
    // none.
    expect([panned.reuse?.bandTaken, whole.reuse?.taken]).toEqual([panned.reuse?.taken, 0]);
  });

  test("a chart that comes into the frame clears its ground in tiles that were built before", () => {
    const [west, south, east, north] = tileBoundsAt(...TILE_11);
    // The chart has the eastern quarter of the tile, from 852.75 on.
    const bounds = [east - (east - west) / 4, south, east, north] as const;
    const chart = madeRegistry([survey, officialRow(TILE_11, 1, { bounds })]);
    // 60 texels are about 0.23 of a tile. The first frame ends near 852.42, short of the chart,
    // and the second reaches from about 852.68 to 852.92, across the chart's edge but on the same
    // tile.
    const frames = [frameAt(chart, 11, 852.3, 720.5, 60, 60), frameAt(chart, 11, 852.8, 720.5, 60, 60)] as const;
    const [panned, whole] = second(chart, frames, new Map([[url("survey"), depthTile(() => -3000)]]));
    // The chart's own tiles are not at hand, so its ground is a hole and gets the value of the
    // gate stub. This first proves that the full build has both kinds of ground, without which the
    // comparison below would say little.
    expect(new Set(whole.mosaics[0])).toEqual(new Set([-3000, FREE_E0 - 100]));
    expect(differing(panned, whole, "mosaics")).toEqual(Array(4).fill(-1));
  });

  test("finer depths reach little beyond the part of the frame that they serve, and with more of them it looks the same", () => {
    const deep = [12, 1706, 1443] as const;
    const chart = madeRegistry([surveyRow([9, 213, 180], { maxzoom: 10 }), officialRow(deep, 1, { maxzoom: 12 })]);
    const [west, south, east, north] = tileBoundsAt(...deep);
    const cam = madeCamera({ lon: (west + east) / 2, lat: (south + north) / 2, zoom: 11, width: 1000, height: 60 });
    const style = madeStyle();
    const data = planCamera(chart, cam, style);
    const [finest = { zs: 0, x0: 0, y0: 0, w: 0, h: 0 }, ...others] = data.mosaics;
    // The chart's single tile is 256 texels wide, and the mosaic adds 64 on each side, though the
    // frame itself is far wider.
    expect([finest.zs, finest.w]).toEqual([12, 256 + 2 * 64]);

    // Adds 320 texels on either side, which makes 384 + 640 = 1024. The other mosaics stay as they
    // are.
    const wider = { ...data, mosaics: [{ ...finest, x0: finest.x0 - 320, w: finest.w + 640 }, ...others] };
    // The tiles are listed for the wider plan, so that both builds can read all they ask for.
    const tiles = new Map(
      [...chartReads(chart, wider).keys()].map((url, n) => [
        url,
        url.includes("cover") ? coverTile((i) => i % 50 > 9) : depthTile((i, j) => ((i * j) % 977) - 500 - n),
      ]),
    );
    // The mosaics differ in size and cannot be compared directly. Both are sampled through the
    // same camera instead, once for the depths and once for the lines.
    const [shown, expected] = [data, wider].map((frame) => {
      const { mosaics } = finished(depthBuild(chart, frame, tiles, "chart"));
      const chartFrame = { geo: plannedGeometry(cam, style, frame), data: frame, paint: paintRecord(cam, style) };
      return [false, true].map((line) => referenceField(chartFrame, mosaics, null, line));
    });
    expect(shown).toEqual(expected);
  });

  test("coarse depths get their shore once all tiles are there", () => {
    const chart = madeRegistry([{ ...survey, complete: false }]);
    const frame = frameAt(chart, 11, 852.5, 720.5, 60, 60);
    // Collects the fallbacks alone: the survey's own tile is marked absent below, so the depths
    // have to come from these coarser ones.
    const reads = [...chartReads(chart, frame).values()].flatMap(({ fallback }) => fallback?.url ?? []);
    const tiles = new Map<string, Uint8Array | "absent">(reads.map((base) => [base, depthTile(() => -3000, 100)]));
    tiles.set(url("survey"), "absent");
    const [shaped, whole] = second(chart, [frame, frame], tiles, true);
    // -3000 + 3 shows that the shore was added exactly once.
    expect(new Set(whole.mosaics[0])).toEqual(new Set([-2997]));
    // The first run left the shore out, so a second one that took its texels as finished would
    // still show -3000 here.
    expect(differing(shaped, whole, "mosaics")).toEqual(Array(4).fill(-1));
  });

  test("nothing lies beyond the edge of the world, whatever the memory held", () => {
    const chart = madeRegistry([]);
    // Zoom 2 has rows 0 to 3, so a middle at row 4 puts the lower half of the frame beyond the
    // edge.
    const frame = frameAt(chart, 2, 2, 4, 60, 60);
    // Offers the build a used array full of -7. Any texel that the build neither fills nor clears
    // would give it away.
    letArraysGo([new Int32Array(512 * 512).fill(-7)]);
    const { mosaics } = finished(depthBuild(chart, frame, new Map(), "chart", null, true, { from: null, keep: true }));
    expect(mosaics.every((mosaic) => mosaic.every((value) => value === UNKNOWN))).toBe(true);
  });
});

test("coarse cells are rounded off upwards only", () => {
  const { plan } = read([survey], new Map());
  const [mosaic = { zs: 11, x0: 0, y0: 0, w: 1, h: 1 }] = plan.data.mosaics;
  const { w, h } = mosaic;
  const from = texelAt(plan, TILE_11, 40, 100);
  // Cells of four texels, each a metre deeper than the one to its west.
  const steps = Int32Array.from({ length: w * h }, (_, at) => -100 * Math.floor(((at % w) - (from % w) + 400) / 4));
  const out = steps.slice();
  const levels = new CoarseLevels(w * h);
  levels.fill({ i0: 0, i1: w, j0: 0, j1: h }, w, 2, true);
  smoothCoarseCells(plan.data, mosaic, out, levels);
  expect([...steps.slice(from, from + 4)]).toEqual([-10_000, -10_000, -10_000, -10_000]);
  // The highest depths about the two sides of this cell are -9900 and -10000, a fall of 25 per
  // texel. Half a texel in, with 0.5 for rounding, that gives -9900 - 12.5 + 0.5 = -9912, and then
  // 25 less each time.
  expect([...out.slice(from, from + 4)]).toEqual([-9912, -9937, -9962, -9987]);
  expect(out.every((cm, at) => cm >= (steps[at] ?? 0))).toBe(true);

  // Cells of two texels, taken together and texel by texel.
  const { gx0, gy0 } = mosaicOrigin(plan.data, mosaic);
  // Starts on an even column and row of the whole zoom. Otherwise cells would begin outside the
  // part, and the quick way for pairs would not be taken even with isWhole set.
  const [i0, j0] = [gx0 & 1, gy0 & 1];
  const smoothed = [true, false].map((isWhole) => {
    // Halving the column and row gives the four texels of a cell one value, as isWhole promises,
    // while neighbouring cells differ irregularly.
    const bumps = Int32Array.from({ length: w * h }, (_, at) => {
      const [x, y] = [(gx0 + (at % w)) >> 1, (gy0 + Math.floor(at / w)) >> 1];
      return Math.round(900 * Math.sin(x * 7 + y * y));
    });
    const pairs = new CoarseLevels(w * h);
    pairs.fill({ i0, i1: i0 + 200, j0, j1: j0 + 200 }, w, 1, isWhole);
    smoothCoarseCells(plan.data, mosaic, bumps, pairs);
    return bumps;
  });
  // smoothPairs works in sixteenths with whole numbers and the general loop with fractions; both
  // have to round to the same centimetre.
  expect(smoothed[0]).toEqual(smoothed[1]);
});

describe("amid coarse depths", () => {
  beforeEach(() => installDepthPorts(PORTS));

  /** The first mosaic, with tiles of the next coarser zoom for those that are not at hand. */
  function build(registry: BathyRegistry, { data }: GridPlan, tiles: TilesByUrl, bytes = depthTile(() => -3000)) {
    // Every tile that is not in the map is replaced by its parent, one zoom coarser, so the
    // survey's cells are two texels wide. The coast pass is off, so that the stub's 3 cm do not
    // blur the numbers.
    const coarser = ({ src: { z, x, y }, url }: TileRoute): PickedTile => {
      return { bytes, url, src: { z: z - 1, x: x >> 1, y: y >> 1 }, interval: 0.1 };
    };
    return finished(depthBuild(registry, data, tiles, "chart", coarser, false)).mosaics[0];
  }

  // The rock is one texel, smaller than the coarse cell of two by two that it lies in. The chart
  // covers this texel and nothing else.
  const isRock = (i: number, j: number) => i === 100 && j === 100;
  const charted: TilesByUrl = new Map([
    [url("enc1"), depthTile((i, j) => (isRock(i, j) ? -50 : undefined))],
    [url("enc1-cover"), coverTile(isRock)],
  ]);

  test.each([
    ["an official chart", madeRegistry([survey, officialRow([9, 213, 180])]), charted],
    [
      "the softened depths of a public release",
      { ...madeRegistry([survey]), public: { root: BATHY_API, nativeMaxzoom: 11, stepM: 0.1 } },
      new Map(),
    ],
  ])("no rock is smoothed away that is in %s", (_, registry, tiles) => {
    const plan = planGrid(registry, grid);
    const rock = texelAt(plan, TILE_11, 100, 100);
    // Writes the rock straight into the first mosaic, where a public release would have its
    // softened depth.
    const sketchPublicDepth: DepthPorts["sketchPublicDepth"] = (_d, [mosaic]) => mosaic?.fill(-50, rock, rock + 1);
    installDepthPorts({ ...PORTS, sketchPublicDepth });
    // Taken as a whole pair, this cell would be averaged from corners of -50 and -3000, and the
    // rock would sink to -1341. Handled texel by texel it keeps its own -50, since a lower result
    // is dropped.
    expect(build(registry, plan, tiles)?.[rock]).toBe(-50);
  });

  test("a hole stays one", () => {
    const registry = madeRegistry([survey]);
    const plan = planGrid(registry, grid);
    const holed = depthTile((i, j) => (i === 50 && j === 50 ? undefined : -3000));
    const depths = build(registry, plan, new Map(), holed);
    // Texel 50 of the coarse tile becomes 100 and 101 here, and 102 belongs to the next cell. The
    // hole is neither filled from its neighbours nor does it pull them down.
    expect([100, 102].map((i) => depths?.[texelAt(plan, TILE_11, i, 100)])).toEqual([UNKNOWN, -3000]);
  });
});

test("surveys keep eight texels of the ground that a display leaves to a chart", () => {
  const { plan } = read([survey], new Map());
  const [mosaic = { zs: 11, x0: 0, y0: 0, w: 1, h: 1 }] = plan.data.mosaics;
  // The mosaic has the zoom of the frame here, so a texel is 4096 units wide. The outline is a
  // square of 100 texels from the mosaic's corner.
  const [west, north] = [mosaic.x0 * 4096, mosaic.y0 * 4096];
  const [east, south] = [west + 100 * 4096, north + 100 * 4096];
  const ring: Ring = [
    [west, north],
    [east, north],
    [east, south],
    [west, south],
  ];
  const rects = clearedTexels({ ...plan.data, clears: [[[ring]]] }, mosaic);
  // In blocks of four.
  const reached = rects.flat();
  // The flat list mixes columns and rows. That does no harm, as the outline is square and starts
  // at the mosaic's corner, so the same limits hold for both.
  expect([Math.min(...reached), Math.max(...reached)]).toEqual([8, 88]);
  expect(clearedTexels(plan.data, mosaic)).toEqual([]);
  const spans = rowSpans(
    [
      [4, 8, 1, 2],
      [0, 4, 0, 2],
      [10, 12, 1, 3],
    ],
    3,
  );
  // Without rectangles there are no rows at all, not five empty ones. In row 1 the spans 0 to 4
  // and 4 to 8 touch and become one, though they were given out of order, while 10 to 12 stays
  // apart.
  expect([rowSpans([], 5), spans]).toEqual([
    [],
    [
      [0, 4],
      [0, 8, 10, 12],
      [10, 12],
    ],
  ]);
});
