// A shown plan as features of the map: its legs, the highlight of the next one, its waypoints and their names.
import type { Feature } from "geojson";
import type { LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import { type ActivePath, activePath, legPath, legRuns } from "../../../src/route/activePath.ts";
import type { RouteLeg, RouteStop } from "../../../src/route/planRecord.ts";
import type { Theme } from "../../../src/settings/themeRecord.ts";
import { legKey, type RouteView } from "../../model/routes/routeView.ts";
import { lineFeature, pointFeature } from "../map/features.ts";
import { dotImageId, nameImageId, type WaypointState } from "./routeImages.ts";

/**
 * JSON keeps the parts apart whatever characters they hold: "a", "b,c" and "a,b", "c" give
 * different ids. RouteLayer tells features apart by these ids, so two features of one result must
 * not share one.
 */
const idOf = (...parts: readonly string[]): string => JSON.stringify(parts);

/** `touching`: only what changes while this stop is dragged. */
export function routeFeatures(view: RouteView, theme: Theme, touching: string | null = null): readonly Feature[] {
  const { route, target } = view;
  const active = activePath(route);
  // With nothing dragged this lets everything through. An undefined id, as for the stop before the
  // first, cannot match a dragged one.
  const isTouched = (...ids: readonly (string | undefined)[]) => touching === null || ids.includes(touching);
  const into = target === null ? undefined : active.points[target];
  // The highlight runs between the target and the stop before it, so dragging either one changes
  // it. The test for null stands in this constant so that TypeScript knows target as a number
  // where activeFeatures is called.
  const isActiveTouched = target !== null && into && isTouched(into.id, active.points[target - 1]?.id);
  const { legs, stops } = route.graph;
  const leaving = new Map<string, number>();
  // Counts the legs that start at a stop, on the way or beside it. In a plan with b to c and b to
  // m, b gets 2 and so becomes a fork.
  for (const { from } of legs) leaving.set(from, (leaving.get(from) ?? 0) + 1);
  const place = new Map(active.points.map(({ id }, i) => [id, i]));
  const shown: Shown = {
    ...{ view, theme, active, touching, leaving },
    stops: new Map(stops.map((stop) => [stop.id, stop])),
    indexOf: (id) => place.get(id) ?? -1,
  };
  return [
    ...legs.filter(({ from, to }) => isTouched(from, to)).flatMap((leg) => legFeatures(leg, shown)),
    ...(isActiveTouched ? activeFeatures(shown, target) : []),
    ...stops.filter(({ id }) => isTouched(id)).map((stop) => stopFeature(stop, shown)),
  ];
}

/**
 * Made apart from routeFeatures, because the course moves with the boat while the plan's own
 * features can be kept.
 */
export function courseFeatures({ route, course }: RouteView): readonly Feature[] {
  if (!course) return [];
  return [{ ...lineFeature(course, { kind: "course", route: route.id }), id: idOf(route.id, "course") }];
}

interface Shown {
  readonly view: RouteView;
  readonly theme: Theme;
  readonly active: ActivePath;
  readonly touching: string | null;
  readonly leaving: ReadonlyMap<string, number>;
  readonly stops: ReadonlyMap<string, RouteStop>;
  /** On the way; -1 beside it. */
  readonly indexOf: (stopId: string) => number;
}

/**
 * Gives one line for each run of the leg, and a label where an alternate begins. A leg with an end
 * that is not among the plan's stops gives nothing.
 */
function legFeatures(leg: RouteLeg, { view, theme, active, touching, stops, indexOf }: Shown): readonly Feature[] {
  const { route, target, working, unchecked: doubted } = view;
  const { from, to } = leg;
  const isDoubted = doubted?.includes(legKey(from, to)) ?? false;
  const [start, end] = [stops.get(from), stops.get(to)];
  if (!start || !end) return [];
  // Compared as objects, so the active path must hold the very legs of the graph; a copy would
  // count as an alternate. A leg on the way takes the index of its end: a to b is 1. A shortcut
  // between two stops of the way still gets -1.
  const i = active.legs.includes(leg) ? indexOf(to) : -1;
  // A path of this leg by itself, whose end has index 1. Alternates can so be drawn by the same
  // functions as the way.
  const alone: ActivePath = { points: [start, end], legs: [leg] };
  const properties = {
    ...{ kind: "leg", route: route.id, from, to, i, alternate: i < 0, preview: touching === from || touching === to },
    done: i >= 0 && target !== null && i < target,
    working: working?.includes(legKey(from, to)) ?? false,
  };
  // A leg may be split where its state changes, and the run's number keeps the ids apart. A doubt
  // about the leg marks all its runs. shallow becomes false when left out, since the layers'
  // filters compare it with true or false and would pass over a missing value.
  const runs = legRuns(alone, 1).map(({ path, unchecked, shallow = false }, run) => ({
    ...lineFeature(path, { ...properties, unchecked: unchecked || isDoubted, shallow }),
    id: idOf(route.id, "leg", from, to, String(run)),
  }));
  // Once, where the alternate leaves the way.
  const isLabelled = i < 0 && indexOf(from) >= 0;
  return isLabelled ? [...runs, alternateLabel(route.id, leg, legPath(alone, 1), theme)] : runs;
}

function alternateLabel(planId: string, { from, to }: RouteLeg, path: readonly LatLon[], theme: Theme): Feature {
  // The label stands halfway along the middle piece. Five points give 2, so the piece from point 1
  // to point 2; two points give 1, the sole piece. The lower bound keeps the slice from starting
  // at -1.
  const middle = Math.max(1, Math.floor(path.length / 2));
  const line = lineFeature(path.slice(middle - 1, middle + 1)).geometry.coordinates;
  // Coordinates are longitude first. If the path has a single point, the end falls back to the
  // start and the label stands on that point.
  const [[west = 0, south = 0] = [], [east = west, north = south] = []] = line;
  const at = { lon: (west + east) / 2, lat: (south + north) / 2 };
  const nameImg = nameImageId(theme, t("plans.alternate"));
  return {
    ...pointFeature(at, { kind: "alternate", alternate: true, passed: false, nameImg }),
    id: idOf(planId, "alternate", from, to),
  };
}

function activeFeatures({ view, active, touching }: Shown, target: number): readonly Feature[] {
  const path = legPath(active, target);
  // A line needs two points, so a shorter path has no highlight.
  if (path.length < 2) return [];
  const { id } = view.route;
  const properties = { kind: "active", route: id, preview: touching !== null };
  return [{ ...lineFeature(path, properties), id: idOf(id, "active") }];
}

function stopFeature(stop: RouteStop, { view, theme, leaving, indexOf }: Shown): Feature {
  const { route, target, selectedId } = view;
  const i = indexOf(stop.id);
  const isTarget = i >= 0 && i === target;
  // Being picked outranks being the target, so a stop that is both gets the picked disc.
  const state: WaypointState = stop.id === selectedId ? "picked" : isTarget ? "target" : "plain";
  const fork = (leaving.get(stop.id) ?? 0) > 1;
  const name = i < 0 ? alternateName(stop.name) : stop.name;
  // The order lifts a picked or target disc above plain ones that it overlaps. Numbers start at 1,
  // so index 0 shows 1, and a stop beside the way shows none. A nameless stop on the way must lack
  // nameImg altogether, because the layer of names takes whatever has that property.
  const properties = {
    ...{ kind: "wpt", route: route.id, id: stop.id, i, alternate: i < 0, fork, order: state === "plain" ? 0 : 1 },
    passed: i >= 0 && target !== null && i < target,
    img: dotImageId({ theme, state, number: i < 0 ? null : i + 1, fork }),
    ...(name === "" ? {} : { nameImg: nameImageId(theme, name) }),
  };
  return { ...pointFeature(stop, properties), id: idOf(route.id, "wpt", stop.id) };
}

const alternateName = (name: string): string =>
  name === "" ? t("plans.alternate") : t("plans.alternateNamed", { name });
