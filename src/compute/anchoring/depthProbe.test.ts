/*
 * Asks for answers at points of a made sea and compares them with the words and numbers expected.
 * The analysis is built by the real heat grid steps over a laid depth grid, and the probe reads
 * the point's depth again from the sampler of that same grid, so both must describe the same
 * water. Each case changes the place, the request or the context and leaves the rest as it was.
 */
import { expect, test } from "vitest";
import { madeRegistry, surveyRow } from "../../../test/made/madeChart.ts";
import { layDepthGrid } from "../../../test/made/madeDepthWindow.ts";
import { offsetMetres } from "../../geo.ts";
import { DEFAULT_PARAMS } from "../../settings/boatParams.ts";
import { finish } from "../workSteps.ts";
import { lowConfidence, type WaterAnalysis } from "./boatWindow.ts";
import { lowconfAt, type ProbeContext, type ProbeRequest, probeCell } from "./depthProbe.ts";
import { heatGridSteps } from "./heatGrid.ts";

const HERE = { lon: -30, lat: 46.8 };
const TIDE = { low: 0.5, high: 2, now: 1, rate: 0, z0: 1, datum: "LAT" };
const BOAT = { ...DEFAULT_PARAMS, maxRode: 100 };

/** A sea that is 7 m deep below the datum in the middle, 40 m in the east, and unknown in the far west. */
function madeView(sigmaM: number, fields: Partial<WaterAnalysis> = {}): WaterAnalysis {
  // The function takes metres east of the middle. With z0 at 1, the 8 and 41 laid here come out as
  // depths of 7 m and 40 m.
  const laid = layDepthGrid(HERE, (east) => (east < -500 ? Number.NaN : east > 300 ? 41 : 8), 256);
  const { grid, sampler } = laid;
  // The laid values are centimetres, with a very low number where there is no depth; the heat grid
  // gets metres and NaN.
  const elev = Float32Array.from(laid.elevations, (cm) => (cm < -1e6 ? Number.NaN : cm / 100));
  // With nothing charted, no refusal below comes from a hazard or a structure.
  const charted = { hazards: [], noAnchor: [], structures: [] };
  const heat = finish(heatGridSteps({ key: "", grid, elev, params: BOAT, tide: TIDE, ...charted }));
  const zoom = madeRegistry([surveyRow([9, 213, 180])]);
  const data = { ...sampler.frame.data, zoom, version: "", range: [0, 0, 0, 0] } as const;
  // The version has to equal the one in the context, or the probe answers that the charts were
  // updated.
  return {
    grid,
    sampler: { frame: { geo: sampler.frame.geo, data }, mosaics: sampler.mosaics, sourceMosaics: null },
    depthCD: heat.depthCD,
    known: heat.known,
    dist: heat.dist,
    tide: TIDE,
    tideStatus: "known",
    params: BOAT,
    hazardsOk: true,
    structures: [],
    lowConf: lowConfidence(new Float32Array(elev.length).fill(sigmaM), BOAT, TIDE),
    nativeResM: 6,
    version: "1",
    ...fields,
  };
}

const SURE = madeView(0.3);
const context = (fields: Partial<ProbeContext> = {}): ProbeContext => ({
  version: "1",
  official: [],
  // No window is held and keep does nothing, so a case about a boat must bring its own fix.
  fix: () => ({ win: null, building: false, failed: null }),
  keep: () => undefined,
  view: SURE,
  ...fields,
});
/**
 * Without a boat the view answers, with its own settings and, unless the request brings one, its
 * own tide.
 */
const ask = (east = 0, fields: Partial<ProbeRequest> = {}, given: Partial<ProbeContext> = {}) =>
  probeCell({ type: "probe", id: 1, ...offsetMetres(HERE, east, 0), ...fields }, context(given));

// The answers are worked out while the table is built, and only the fields listed are compared. An
// error of 6 m puts the 7 m depth between 1 m and 13 m, too shallow at one end only, so there is
// no verdict. The other tide stands 5 m above a datum with z0 at 3, which is 3 m above the view's
// with z0 at 1: 7 + 3 = 10.
test.each<[string, ReturnType<typeof ask>, object]>([
  ["room", ask(), { feasible: true, reason: "Room to swing clear", depth: 7, currentDepth: 8, tideStatus: "known" }],
  [
    "deep water that is well surveyed",
    ask(450),
    { feasible: false, reason: "Too deep or too steep for your scope with the chain aboard", depth: 40 },
  ],
  [
    "a depth that is not sure",
    ask(0, {}, { view: madeView(6) }),
    { feasible: false, reason: "Depth not known well enough to judge clearance", unconfirmed: "depth" },
  ],
  [
    "hazards on their way",
    ask(0, {}, { view: { ...SURE, hazardsOk: false, hazardNote: "Checking charted hazards" } }),
    { reason: "Checking charted hazards — can’t confirm this spot is clear", unconfirmed: "checking", feasible: false },
  ],
  ["no depth", ask(-600), { known: false, reason: "No depth data here", depth: Number.NaN }],
  ["outside the analysis", ask(9000), { inGrid: false, reason: "Outside the analysed area" }],
  ["no chart", ask(0, {}, { seen: [[0, 0, 1, 1]] }), { noChart: true, inGrid: true, reason: "No chart here" }],
  ["newer charts", ask(0, {}, { version: "2" }), { reason: "Loading — the chart data was updated…" }],
  ["no analysis yet", ask(0, {}, { view: null }), { reason: "No analysis loaded yet" }],
  ["no tide", ask(0, { tide: { state: "unknown", why: "pending" } }), { reason: "Loading the tide…", inGrid: false }],
  [
    "another time's tide, told above another datum",
    ask(0, { tide: { state: "known", ...TIDE, z0: 3, now: 5 } }),
    { currentDepth: 10, depth: 7 },
  ],
  [
    "a boat whose read failed close by",
    ask(
      0,
      { boat: "anchor", params: BOAT, tide: { state: "none" } },
      {
        // The failure lies at the very place asked about, within the 1024 m it speaks for, so it
        // is told even while a new build runs.
        fix: () => ({ win: null, building: true, failed: { at: 0, message: "off.", cLon: -30, cLat: 46.8, fails: 1 } }),
      },
    ),
    {
      winState: "failed",
      reason: "Depth here unavailable — off.",
      warning: "⚠ Depth here unavailable — off. Retrying…",
      tideStatus: "none",
    },
  ],
])("%s", (_, answer, expected) => {
  expect(answer).toMatchObject(expected);
});

test("a keel that a poor survey may not float is told at low water", () => {
  const view = madeView(6);
  // Low water adds 0.5 m to the 7 m depth. Less the error only 1 m is left below the datum, where
  // the keel needs 1.3 m.
  expect(ask(0, {}, { view }).uncertain).toEqual({ depth: 7.5, sigma: 6, draft: 1.8 });
  expect(ask().uncertain).toBeUndefined();
  // Here the depth is the one below the datum, without the 0.5 m of low water.
  const surface = { depthCD: 7, z0: 1 };
  expect(lowconfAt(view, { type: "lowconf-at", id: 3, ...HERE })).toEqual({
    type: "lowconf-at",
    id: 3,
    sigma: 6,
    surface,
  });
  // Without a view the answer still carries the id, but neither depth nor error.
  expect(lowconfAt(null, { type: "lowconf-at", id: 3, ...HERE })).toEqual({ type: "lowconf-at", id: 3 });
});
