// Takes the ways that were found for a plan's legs, each with the shorter way over the shallows that was offered beside it.
import type { LatLon } from "../geo.ts";
import { SHALLOW_ID, viaStop } from "./activePath.ts";
import { deleteStop, setLegs, splitLeg } from "./planEdits.ts";
import { latLonOf, noChoices, type Plan, type RouteLeg, type RouteStop } from "./planRecord.ts";

export interface ShallowNaming {
  newId(): string;
  /** Of a stop over the shallows that is new. */
  readonly name: string;
}

/** A leg that was found, and the way over the shallows from its first to its second stop. */
export interface FoundLeg {
  readonly leg: RouteLeg;
  readonly line?: RouteLeg | undefined;
}

/** A stop in the middle of the line's least water, and the vertex at which it splits the line. */
export function shallowStop(
  line: RouteLeg,
  id: string,
  name: string,
): { readonly stop: RouteStop; readonly vertex: number } {
  const path = (line.path ?? []).map(latLonOf);
  const least = (line.shallow ?? []).reduce<readonly [number, number, number] | null>(
    (best, stretch) => (!best || stretch[2] < best[2] ? stretch : best),
    null,
  );
  const [first, last] = least ?? [0, path.length - 1];
  const vertex = Math.max(1, Math.ceil((first + last) / 2));
  const [a, b] = [path[vertex - 1] as LatLon, path[vertex] as LatLon];
  // A vertex that lies between two others will do as it is; the line's own ends are stops already.
  const at = vertex < path.length - 1 ? b : { lat: (a.lat + b.lat) / 2, lon: middleLon(a.lon, b.lon) };
  return { stop: { id, name, ...at }, vertex };
}

function middleLon(a: number, b: number): number {
  const turn = b - a > 180 ? -360 : b - a < -180 ? 360 : 0;
  const middle = (a + b + turn) / 2;
  return middle >= 180 ? middle - 360 : middle < -180 ? middle + 360 : middle;
}

/**
 * The app's own alternates give way to the new ones and hand their name, note and days on. The deep way stays the one
 * followed unless the user had chosen the shallow one.
 */
export function acceptRoutedLegs(plan: Plan, found: readonly FoundLeg[], naming: ShallowNaming): Plan {
  const before = new Map<RouteLeg, { readonly stop: RouteStop; readonly chosen: boolean }>();
  let result = plan;
  for (const { leg } of found) {
    if (leg.stale) continue;
    const stop = viaStop(result.graph, leg.from, leg.to);
    if (!stop) continue;
    before.set(leg, { stop, chosen: result.graph.choices[leg.from] === stop.id });
    result = deleteStop(result, stop.id);
  }
  result = setLegs(
    result,
    found.map(({ leg }) => leg),
  );
  for (const { leg, line } of found) {
    if (leg.stale || !line?.path || !line.shallow?.length) continue;
    const old = before.get(leg);
    const placed = shallowStop(line, old?.stop.id ?? `${SHALLOW_ID}${naming.newId()}`, naming.name);
    const stop = old ? { ...old.stop, lat: placed.stop.lat, lon: placed.stop.lon } : placed.stop;
    const { graph } = result;
    const choices = Object.assign(noChoices(), graph.choices);
    if (old?.chosen) choices[leg.from] = stop.id;
    result = {
      ...result,
      graph: {
        ...graph,
        stops: [...graph.stops, stop],
        legs: [...graph.legs, ...splitLeg(line, stop, placed.vertex)],
        choices,
      },
    };
  }
  return result;
}
