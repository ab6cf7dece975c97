// A made-up plan with the names and figures that are hardest to find room for: whoever reviews the screens looks at these.
import type { LatLon } from "../../../src/geo.ts";
import { activePath, legInto } from "../../../src/route/activePath.ts";
import { shallowLine, stopLabel } from "../../../src/route/legWords.ts";
import { editStop, linearGraph, setLegs } from "../../../src/route/planEdits.ts";
import { type Plan, plainLeg, type RouteLeg, type RouteStop, STOP_NOTE_MAX } from "../../../src/route/planRecord.ts";
import type { RouteReadout } from "../../../src/route/routeProgress.ts";
import { M_PER_NM } from "../../../src/units.ts";
import type { FollowReadout } from "./routeFollowing.ts";

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;

/** East and north of where the plan is wanted, degrees, with a short and a long name. */
const STOPS = [
  [-0.004, -0.003, ""],
  [-0.002, 0.002, "Kastos"],
  [0.002, 0.003, "Fiskardo", "Porto Katsiki anchorage, south side"],
  [0.004, -0.001, ""],
  [0.005, 0.002, "Vathi"],
] as const;
/** The one that is sailed to, and whose card is shown. */
const SHOWN = 2;

export const LAYOUT_STOP_ID = `layout-wp${SHOWN}`;

function layoutPlan(at: LatLon, isLong: boolean): Plan {
  const stops = STOPS.map(
    ([east, north, name, long = name], i): RouteStop => ({
      ...{ id: `layout-wp${i}`, name: isLong ? long : name, lat: at.lat + north, lon: at.lon + east },
    }),
  );
  const name = isLong ? "Lefkas to Ithaca by the outside of Kalamos" : "Lefkas to Ithaca";
  return {
    ...{ id: "layout-route", name, graph: linearGraph(stops), notes: "" },
    ...{ source: "user", createdAt: 0, updatedAt: 0 },
  };
}

/** With the time that is left to the next waypoint and to the end. */
const SHORT = {
  figures: { bearingT: 87.2, bearingM: 82.6, distM: 2.4 * M_PER_NM, xteM: -64 },
  leftMs: [34 * MINUTE_MS, 3 * HOUR_MS],
} as const;
const WIDE = {
  figures: { bearingT: 354.4, bearingM: 359.4, distM: 12.35 * M_PER_NM, xteM: 1.24 * M_PER_NM },
  leftMs: [30 * HOUR_MS, 50 * HOUR_MS],
} as const;
const LONG = {
  figures: { bearingT: 174, bearingM: 169, distM: 20.17 * M_PER_NM, xteM: -423 },
  leftMs: [4 * HOUR_MS, 25 * HOUR_MS],
} as const;

/** `variant`: "" for short texts, "long" for the longest name, "shallow" for a leg that needs the tide, else long figures. */
export function layoutFollow(
  at: LatLon,
  variant: string,
  now: number,
): { readonly plan: Plan; readonly readout: FollowReadout } {
  const isLong = variant === "long";
  const index = isLong ? 1 : SHOWN;
  let plan = layoutPlan(at, variant !== "");
  if (isLong) plan = editStop(plan, `layout-wp${index}`, { name: "Night 1 (Thu 15): Lourdas Bay, at anchor" }) ?? plan;
  if (variant === "shallow") plan = setLegs(plan, [shallowLeg(plan, index)]);
  const active = activePath(plan);
  const point = active.points[index] as RouteStop;
  const { figures, leftMs } = isLong ? LONG : variant === "" ? SHORT : WIDE;
  const [etaMs, endEtaMs] = [now + leftMs[0], now + leftMs[1]];
  const readout: RouteReadout = {
    ...{ ...figures, index, point, aim: point, etaMs, endEtaMs, lastStop: false },
    ...{ remainingM: 9 * M_PER_NM, speedMps: 2.5, speedKind: "made" },
  };
  const label = stopLabel(active, point);
  return { plan, readout: { label, readout, stale: false, shallow: shallowLine(legInto(active, index)) } };
}

function shallowLeg({ graph }: Plan, index: number): RouteLeg {
  const [from, to] = graph.stops.slice(index - 1, index + 1) as [RouteStop, RouteStop];
  return {
    from: from.id,
    to: to.id,
    path: [from, to].map(({ lat, lon }) => [lat, lon]),
    routedFor: { draft: 1.8, ukc: 0.5, level: 0 },
    shallow: [[0, 1, 1.4]],
  };
}

/** `variant`: "note", "long" for the longest one, "fork" for a waypoint from which two ways lead on. */
export function layoutStopPlan(at: LatLon, variant: string): Plan {
  const plan = layoutPlan(at, variant === "long");
  const edited = (depart: string, note: string) =>
    editStop(plan, LAYOUT_STOP_ID, { arrive: "2026-11-20", depart, note }) ?? plan;
  if (variant === "note") return edited("2026-11-21", "Anchor off the north quay; water at the town pontoon.");
  if (variant === "long") return edited("2026-11-23", "The holding is good in sand. ".repeat(STOP_NOTE_MAX));
  return variant === "fork" ? forked(plan) : plan;
}

function forked(plan: Plan): Plan {
  const { graph } = plan;
  const [from, to] = graph.stops.slice(SHOWN, SHOWN + 2) as [RouteStop, RouteStop];
  const place = { lat: (from.lat + to.lat) / 2, lon: (from.lon + to.lon) / 2 + 0.002 };
  const beside = { id: "layout-alt", name: "Kioni, the bay inside the point", ...place };
  const legs = [...graph.legs, plainLeg(from.id, beside.id), plainLeg(beside.id, to.id)];
  return { ...plan, graph: { ...graph, stops: [...graph.stops, beside], legs } };
}
