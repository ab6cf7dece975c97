// A plan: waypoints joined by directed legs, with an alternate way where a waypoint has several. Records and their checks.
import { distanceM, type LatLon, validLatLon } from "../geo.ts";
import { isRecord, type JsonRecord } from "../json.ts";
import { isFiniteNumber } from "../numbers.ts";

export const PLAN_ID_MAX = 64;
export const PLAN_NAME_MAX = 1000;
export const PLAN_NOTES_MAX = 100_000;
export const STOP_ID_MAX = 64;
export const STOP_NAME_MAX = 200;
export const STOP_NOTE_MAX = 2000;
export const ROUTE_LEGS_MAX = 1000;
/** Waypoints and the vertices of all ways between them. */
export const ROUTE_POINTS_MAX = 10_000;
/** Characters of the graph's JSON text. */
export const ROUTE_SIZE_MAX = 512 * 1024;

/** Two places this near are one: a way's ends are written with fewer digits than a waypoint by some programs. */
const SAME_SPOT_M = 1;

export interface Plan {
  readonly id: string;
  /** Empty while nobody named it. */
  readonly name: string;
  readonly graph: RouteGraph;
  readonly notes: string;
  readonly source: PlanSource;
  /** Wall ms, as all times here. */
  readonly createdAt: number;
  readonly updatedAt: number;
}

/** "agent": an assistant saved it through the backend. */
export type PlanSource = "user" | "agent";

export interface RouteGraph {
  /** Null exactly when there are no stops. */
  readonly start: string | null;
  /** In the order in which they were made, not in that of the way. */
  readonly stops: readonly RouteStop[];
  /** Where nothing is chosen, the first leg that leaves a stop is followed. */
  readonly legs: readonly RouteLeg[];
  /** From a stop to the end of the leg chosen there. Without a prototype: ids come from files and other devices. */
  readonly choices: Readonly<Record<string, string>>;
}

/** A waypoint. */
export interface RouteStop extends LatLon {
  readonly id: string;
  readonly name: string;
  /** Days, as "2026-11-20". */
  readonly arrive?: string;
  readonly depart?: string;
  readonly note?: string;
}

export type Vertex = readonly [lat: number, lon: number];

/** From the first to the last vertex a way is too shallow at low water; the least charted depth there in metres. */
export type ShallowStretch = readonly [first: number, last: number, depthM: number];

/** What a way was found for. */
export interface RoutedFor {
  readonly draft: number;
  /** Kept under the keel, metres. */
  readonly ukc: number;
  readonly level: number;
  /** No draft was set, and one was assumed. */
  readonly assumed?: true;
}

export interface RouteLeg {
  readonly from: string;
  readonly to: string;
  /** Absent on a plain leg, which is the straight line; empty on a stale one. */
  readonly path?: readonly Vertex[];
  /** The depth of the first or last piece was not checked. */
  readonly unchecked?: { readonly start?: true; readonly end?: true };
  /** Its way no longer fits its stops. */
  readonly stale?: true;
  readonly routedFor?: RoutedFor;
  readonly shallow?: readonly ShallowStretch[];
}

export const sameSpot = (a: LatLon, b: LatLon): boolean => distanceM(a, b) <= SAME_SPOT_M;

export const latLonOf = ([lat, lon]: Vertex): LatLon => ({ lat, lon });

export const emptyGraph = (): RouteGraph => ({ start: null, stops: [], legs: [], choices: noChoices() });

export const noChoices = (): Record<string, string> => Object.create(null);

export const plainLeg = (from: string, to: string): RouteLeg => ({ from, to });

export const staleLeg = (from: string, to: string): RouteLeg => ({ from, to, path: [], stale: true });

/** By code points: a text is never cut within a character. */
export function cutText(text: string, most: number): string {
  if (text.length <= most) return text;
  const end = /[\uD800-\uDBFF]/.test(text[most - 1] ?? "") ? most - 1 : most;
  return text.slice(0, end);
}

const isId = (value: unknown, most: number): value is string =>
  typeof value === "string" && value.length >= 1 && value.length <= most;

const isTextTo = (value: unknown, most: number): value is string => typeof value === "string" && value.length <= most;

/** A day of the calendar: "2026-02-30" is none. */
function isDay(value: unknown): value is string {
  if (typeof value !== "string" || !/^\d{4}-\d{2}-\d{2}$/.test(value)) return false;
  const time = Date.parse(`${value}T00:00:00Z`);
  return Number.isFinite(time) && new Date(time).toISOString().startsWith(value);
}

export function parseStop(value: unknown): RouteStop | undefined {
  if (!isRecord(value)) return undefined;
  const { id, name = "", lat, lon, arrive, depart, note } = value;
  if (!isId(id, STOP_ID_MAX) || !isTextTo(name, STOP_NAME_MAX)) return undefined;
  if (!isFiniteNumber(lat) || !isFiniteNumber(lon) || !validLatLon(lat, lon)) return undefined;
  if (arrive !== undefined && !isDay(arrive)) return undefined;
  if (depart !== undefined && !isDay(depart)) return undefined;
  if (arrive !== undefined && depart !== undefined && depart < arrive) return undefined;
  if (note !== undefined && !isTextTo(note, STOP_NOTE_MAX)) return undefined;
  return {
    id,
    name,
    lat,
    lon,
    ...(arrive === undefined ? {} : { arrive }),
    ...(depart === undefined ? {} : { depart }),
    ...(note === undefined ? {} : { note }),
  };
}

export function parsePath(value: unknown): readonly Vertex[] | undefined {
  if (!Array.isArray(value) || value.length > ROUTE_POINTS_MAX) return undefined;
  const path: Vertex[] = [];
  for (const vertex of value) {
    if (!Array.isArray(vertex) || vertex.length !== 2) return undefined;
    const [lat, lon] = vertex as readonly unknown[];
    if (!isFiniteNumber(lat) || !isFiniteNumber(lon) || !validLatLon(lat, lon)) return undefined;
    path.push([lat, lon]);
  }
  return path;
}

function parseRoutedFor(value: unknown): RoutedFor | undefined {
  if (!isRecord(value)) return undefined;
  const { draft, ukc, level, assumed } = value;
  if (!isFiniteNumber(draft) || draft < 0 || !isFiniteNumber(ukc) || ukc < 0 || !isFiniteNumber(level))
    return undefined;
  return { draft, ukc, level, ...(assumed === true ? { assumed } : {}) };
}

function parseShallow(value: unknown, vertices: number): readonly ShallowStretch[] | undefined {
  if (!Array.isArray(value) || value.length === 0 || value.length >= vertices) return undefined;
  const stretches: ShallowStretch[] = [];
  for (const stretch of value) {
    if (!Array.isArray(stretch) || stretch.length !== 3) return undefined;
    const [first, last, depthM] = stretch as readonly unknown[];
    if (!Number.isInteger(first) || !Number.isInteger(last) || !isFiniteNumber(depthM)) return undefined;
    const [a, b] = [first as number, last as number];
    if (a < 0 || b <= a || b >= vertices) return undefined;
    stretches.push([a, b, depthM]);
  }
  return stretches;
}

/** Absent and without a key are the same. */
function parseUnchecked(value: unknown): RouteLeg["unchecked"] | null | undefined {
  if (value === undefined) return null;
  if (!isRecord(value)) return undefined;
  const keys = Object.keys(value);
  if (!keys.every((key) => (key === "start" || key === "end") && value[key] === true)) return undefined;
  if (keys.length === 0) return null;
  return { ...(value.start ? { start: true } : {}), ...(value.end ? { end: true } : {}) };
}

function parseLeg(value: unknown, stops: ReadonlyMap<string, RouteStop>): RouteLeg | undefined {
  if (!isRecord(value)) return undefined;
  const { from, to, stale } = value;
  const [a, b] = [stops.get(from as string), stops.get(to as string)];
  if (!a || !b || (stale !== undefined && stale !== true)) return undefined;
  const unchecked = parseUnchecked(value.unchecked);
  if (unchecked === undefined) return undefined;
  const leg = { from: a.id, to: b.id, ...(unchecked ? { unchecked } : {}) };
  if (value.path === undefined) return stale ? { ...leg, stale } : leg;

  const path = parsePath(value.path);
  if (!path || (path.length < 2 && !(stale && path.length === 0))) return undefined;
  if (stale) return { ...leg, path, stale };
  const [first, last] = [path[0], path.at(-1)];
  if (!first || !last || !sameSpot(latLonOf(first), a) || !sameSpot(latLonOf(last), b)) return undefined;
  const routedFor = parseRoutedFor(value.routedFor);
  const shallow = routedFor && parseShallow(value.shallow, path.length);
  return { ...leg, path, ...(routedFor ? { routedFor } : {}), ...(shallow ? { shallow } : {}) };
}

/** Whether no way leads back to where it came from, and every stop is met. Without recursion: a file may be deep. */
function isWayFromStart({ start, stops, legs }: RouteGraph): boolean {
  if (start === null) return stops.length === 0;
  const ends = new Map<string, string[]>(stops.map(({ id }) => [id, []]));
  for (const { from, to } of legs) ends.get(from)?.push(to);
  const done = new Set<string>();
  const open = new Set([start]);
  const walk = [{ id: start, next: 0 }];
  for (let at = walk.at(-1); at; at = walk.at(-1)) {
    const to = ends.get(at.id)?.[at.next++];
    if (to === undefined) {
      open.delete(at.id);
      done.add(at.id);
      walk.pop();
    } else if (open.has(to)) {
      return false;
    } else if (!done.has(to)) {
      open.add(to);
      walk.push({ id: to, next: 0 });
    }
  }
  return done.size === stops.length;
}

function parseChoices(value: JsonRecord, legs: readonly RouteLeg[]): Readonly<Record<string, string>> | undefined {
  const pairs = new Set(legs.map(({ from, to }) => JSON.stringify([from, to])));
  const choices = noChoices();
  for (const [from, to] of Object.entries(value)) {
    if (typeof to !== "string" || !pairs.has(JSON.stringify([from, to]))) return undefined;
    choices[from] = to;
  }
  return choices;
}

export function parseRouteGraph(value: unknown): RouteGraph | undefined {
  if (!isRecord(value) || !Array.isArray(value.stops) || !Array.isArray(value.legs)) return undefined;
  if (value.legs.length > ROUTE_LEGS_MAX || value.stops.length > ROUTE_POINTS_MAX) return undefined;
  if (!isRecord(value.choices)) return undefined;

  const stops = new Map<string, RouteStop>();
  for (const item of value.stops) {
    const stop = parseStop(item);
    if (!stop || stops.has(stop.id)) return undefined;
    stops.set(stop.id, stop);
  }
  const start = stops.size === 0 ? null : value.start;
  if (start !== null && !stops.has(start as string)) return undefined;
  if (stops.size === 0 && value.start !== null) return undefined;

  const pairs = new Set<string>();
  const legs: RouteLeg[] = [];
  for (const item of value.legs) {
    const leg = parseLeg(item, stops);
    if (!leg) return undefined;
    pairs.add(JSON.stringify([leg.from, leg.to]));
    legs.push(leg);
    if (pairs.size !== legs.length) return undefined;
  }
  const choices = parseChoices(value.choices, legs);
  if (!choices) return undefined;
  const graph: RouteGraph = { start: start as string | null, stops: [...stops.values()], legs, choices };
  return isWayFromStart(graph) && fits(graph) ? graph : undefined;
}

function fits(graph: RouteGraph): boolean {
  const points = graph.legs.reduce((sum, { path }) => sum + (path?.length ?? 0), graph.stops.length);
  return points <= ROUTE_POINTS_MAX && JSON.stringify(graph).length <= ROUTE_SIZE_MAX;
}

/** Nothing for whatever is no plan: an edit whose result is refused here is refused as a whole. */
export function parsePlan(value: unknown): Plan | undefined {
  if (!isRecord(value)) return undefined;
  const { id, name, source, notes = "", createdAt, updatedAt } = value;
  if (!isId(id, PLAN_ID_MAX) || !isTextTo(name, PLAN_NAME_MAX) || !isTextTo(notes, PLAN_NOTES_MAX)) return undefined;
  if (source !== "user" && source !== "agent") return undefined;
  if (!isFiniteNumber(createdAt) || !isFiniteNumber(updatedAt)) return undefined;
  const graph = parseRouteGraph(value.graph);
  return graph && { id, name, graph, notes, source, createdAt, updatedAt };
}
