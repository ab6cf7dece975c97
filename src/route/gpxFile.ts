// Plans and marks as GPX 1.1, and those of other programs' files.
import { distanceM, type LatLon } from "../geo.ts";
import { isRecord, parseJson, recordOf } from "../json.ts";
import { activePath, hasAlternates } from "./activePath.ts";
import { MARK_NAME_MAX, MARK_NOTE_MAX, type Mark, parseMark } from "./mark.ts";
import { linearGraph } from "./planEdits.ts";
import {
  cutText,
  emptyGraph,
  latLonOf,
  PLAN_NAME_MAX,
  PLAN_NOTES_MAX,
  type Plan,
  parsePath,
  parsePlan,
  parseStop,
  ROUTE_POINTS_MAX,
  type RouteLeg,
  type RouteStop,
  STOP_NAME_MAX,
  STOP_NOTE_MAX,
  sameSpot,
  staleLeg,
  type Vertex,
} from "./planRecord.ts";
import { escapeXml, parseXml, type XmlNode } from "./xml.ts";

/** A mark of the same name this near is the same one. */
export const MARK_MATCH_M = 10;
/** A row of latitudes is a little higher than that. */
const ROWS_PER_DEGREE = 10_000;

const CREATOR = "Quillomarn";
/** Begins the description of a route that has others beside it, before the plan's notes. */
const ALTERNATES_OMITTED = "Active route only; alternates omitted.";

export interface GpxImport {
  readonly plans: readonly Plan[];
  /** The new ones alone. */
  readonly marks: readonly Mark[];
  readonly members: readonly { readonly planId: string; readonly markId: string }[];
  /** Routes of the file that were left out. */
  readonly refused: number;
}

export interface GpxWriting {
  /** The site's address, under which what GPX has no element for has its namespace. */
  readonly site: string;
  readonly creator?: string;
}

/** Never with an exponent; 7 decimals are a centimetre. */
const degrees = (value: number): string => value.toFixed(7).replace(/\.?0+$/, "");

const place = ({ lat, lon }: LatLon): string => `lat="${degrees(lat)}" lon="${degrees(lon)}"`;

const element = (name: string, text: string): string => (text === "" ? "" : `<${name}>${escapeXml(text)}</${name}>`);

export function writeRoutesGpx(
  plans: readonly Plan[],
  marks: readonly Mark[],
  { site, creator = CREATOR }: GpxWriting,
): string {
  const routes = plans.flatMap(routeLines);
  const namespace = routes.some((line) => line.includes("<qm:"))
    ? ` xmlns:qm="${escapeXml(`${site.replace(/\/+$/, "")}/gpx/1`)}"`
    : "";
  const once = new Map(marks.toReversed().map((mark) => [mark.id, mark]));
  const lines = [
    '<?xml version="1.0" encoding="UTF-8"?>',
    `<gpx version="1.1" creator="${escapeXml(creator)}" xmlns="http://www.topografix.com/GPX/1/1"${namespace}>`,
    ...marks.filter((mark) => once.get(mark.id) === mark).map(markLine),
    ...routes,
    "</gpx>",
  ];
  return `${lines.join("\n")}\n`;
}

const markLine = (mark: Mark): string =>
  `  <wpt ${place(mark)}>${element("name", mark.name)}${element("desc", mark.note)}<sym>${mark.icon}</sym></wpt>`;

function routeLines(plan: Plan): readonly string[] {
  const { points, legs } = activePath(plan);
  if (points.length === 0) return [];
  const notes = [hasAlternates(plan) ? ALTERNATES_OMITTED : "", plan.notes].filter(Boolean).join("\n\n");
  const texts = [element("name", plan.name), element("desc", notes)].filter(Boolean);
  return [
    "  <rte>",
    ...texts.map((text) => `    ${text}`),
    ...points.flatMap((stop, i) => [pointLine(stop, legs[i]), ...wayLines(legs[i])]),
    "  </rte>",
  ];
}

function pointLine(stop: RouteStop, leg: RouteLeg | undefined): string {
  const { name, note = "", arrive, depart } = stop;
  let ours = "";
  // Days at a place: GPX knows the time alone at which a point was written.
  if (arrive || depart) ours += ownElement("route-stop", { arrive, depart });
  if (leg?.path) {
    const { path, unchecked, stale, routedFor, shallow } = leg;
    ours += ownElement("route-leg", { path, unchecked, stale, routedFor, shallow });
  }
  const inner = element("name", name) + element("desc", note) + (ours && `<extensions>${ours}</extensions>`);
  return inner === "" ? `    <rtept ${place(stop)}/>` : `    <rtept ${place(stop)}>${inner}</rtept>`;
}

const ownElement = (name: "route-stop" | "route-leg", fields: object): string =>
  `<qm:${name}>${escapeXml(JSON.stringify(fields))}</qm:${name}>`;

/** Other programs lead from point to point: without these, straight over land. */
function wayLines(leg: RouteLeg | undefined): readonly string[] {
  const path = (leg?.path ?? []).map(latLonOf);
  const [start, end] = [path[0], path.at(-1)];
  if (!start || !end) return [];
  const along = path.slice(1, -1).filter((at) => !sameSpot(at, start) && !sameSpot(at, end));
  return along.map((at) => `    <rtept ${place(at)}/>`);
}

// ---- reading

const childText = (node: XmlNode, name: string): string =>
  node.children.find((child) => child.name === name)?.text.trim() ?? "";

function positionOf({ attrs }: XmlNode): LatLon | undefined {
  const [lat, lon] = [attrs.get("lat"), attrs.get("lon")];
  return lat?.trim() && lon?.trim() ? { lat: Number(lat), lon: Number(lon) } : undefined;
}

/** Tracks are somebody else's, and so is what programs add of their own. */
const isOthers = ({ name }: XmlNode): boolean => name === "trk" || name === "extensions";

/** The point to which a way leads: those before it lie along it. Undefined where somebody changed the file. */
function endOfWay(points: readonly LatLon[], start: number, path: readonly Vertex[]): number | undefined {
  const isAt = (vertex: number, point: number) => {
    const [at, there] = [points[point], path[vertex]];
    return at !== undefined && there !== undefined && sameSpot(at, latLonOf(there));
  };
  const last = path.length - 1;
  let vertex = 0;
  if (!isAt(vertex, start)) return undefined;
  for (let point = start + 1; point < points.length; point++) {
    if (isAt(last, point)) return point;
    do vertex += 1;
    while (vertex < last && !isAt(vertex, point));
    if (vertex >= last) return undefined;
  }
  return undefined;
}

const ownText = (node: XmlNode, element: "route-stop" | "route-leg"): string | undefined =>
  node.children
    .filter(({ name }) => name === "extensions")
    .flatMap(({ children }) => children)
    .find(({ name }) => name === element)
    ?.text.trim();

/** Nothing where any of it is broken. Whatever names the point in GPX holds: another program may have changed it. */
function readPoint(node: XmlNode, id: string): RouteStop | undefined {
  const at = positionOf(node);
  const name = cutText(childText(node, "name"), STOP_NAME_MAX);
  const note = cutText(childText(node, "desc"), STOP_NOTE_MAX) || undefined;
  return at && parseStop({ ...recordOf(parseJson(ownText(node, "route-stop"))), id, name, note, ...at });
}

const notesOf = (route: XmlNode): string =>
  cutText(childText(route, "desc").replace(ALTERNATES_OMITTED, "").trim(), PLAN_NOTES_MAX);

/** Nothing where any of it is broken: half a route leads somewhere else. */
function readRoute(route: XmlNode, newId: () => string): Plan["graph"] | undefined {
  const nodes = route.children.filter(({ name }) => name === "rtept");
  if (nodes.length === 0 || nodes.length > ROUTE_POINTS_MAX) return undefined;
  const points: RouteStop[] = [];
  for (const node of nodes) {
    const stop = readPoint(node, newId());
    if (!stop) return undefined;
    points.push(stop);
  }
  const stops: RouteStop[] = [];
  const legs: RouteLeg[] = [];
  let next = 0;
  for (const [i, node] of nodes.entries()) {
    const from = points[i];
    if (!from || i < next) continue;
    stops.push(from);
    next = i + 1;
    const text = ownText(node, "route-leg");
    // Turned round or cut short elsewhere, a route may end where a way began.
    if (!text || next === nodes.length) continue;
    const way = parseJson(text);
    if (!isRecord(way)) return undefined;
    const path = parsePath(way.path);
    const isWay = path !== undefined && path.length >= 2;
    const end = isWay ? endOfWay(points, i, path) : next;
    next = end ?? next;
    const to = points[next] as RouteStop;
    if (end === undefined) legs.push(staleLeg(from.id, to.id));
    // Whatever else the file says of the leg is checked with the whole plan.
    else legs.push({ ...way, ...(isWay && { path: between(from, path, to) }), from: from.id, to: to.id } as RouteLeg);
  }
  return linearGraph(stops, legs);
}

const between = (from: LatLon, path: readonly Vertex[], to: LatLon): readonly Vertex[] => [
  [from.lat, from.lon],
  ...path.slice(1, -1),
  [to.lat, to.lon],
];

/** `defaultName`: of a route without a name. Throws for what is no XML. */
export function readGpx(
  text: string,
  newId: () => string,
  now: number,
  defaultName: string,
  existing: readonly Mark[],
): GpxImport {
  const marks: Mark[] = [];
  const taken = new Set<string>();
  // Thousands may have the same name, or none: only those about as far north are compared.
  const known = new Map<string, Map<number, Mark[]>>();
  const rowOf = (lat: number) => Math.floor(lat * ROWS_PER_DEGREE);
  const remember = (mark: Mark) => {
    const name = mark.name.trim();
    const rows = known.get(name) ?? new Map<number, Mark[]>();
    known.set(name, rows);
    const row = rowOf(mark.lat);
    const marksThere = rows.get(row);
    if (marksThere) marksThere.push(mark);
    else rows.set(row, [mark]);
  };
  const knownAt = (name: string, at: LatLon): Mark | undefined => {
    const rows = known.get(name.trim());
    if (!rows) return undefined;
    const near = [-1, 0, 1].flatMap((step) => rows.get(rowOf(at.lat) + step) ?? []);
    return near.find((mark) => distanceM(mark, at) <= MARK_MATCH_M);
  };
  for (const mark of existing) remember(mark);
  const takeMark = (node: XmlNode): void => {
    const at = positionOf(node);
    if (!at) return;
    const name = cutText(childText(node, "name"), MARK_NAME_MAX);
    const same = knownAt(name, at);
    const time = now + marks.length;
    const note = cutText(childText(node, "desc"), MARK_NOTE_MAX);
    const icon = childText(node, "sym");
    const mark = same ?? parseMark({ id: newId(), name, note, icon, ...at, createdAt: time, updatedAt: time });
    if (!mark) return;
    taken.add(mark.id);
    if (same) return;
    marks.push(mark);
    remember(mark);
  };
  const routes: (Pick<Plan, "name" | "notes"> & { readonly graph: Plan["graph"] | undefined })[] = [];
  parseXml(text, (node, around) => {
    if (node.name === "trkpt") return true;
    if ((node.name !== "rte" && node.name !== "wpt") || around.some(isOthers)) return false;
    if (node.name === "wpt") takeMark(node);
    else routes.push({ name: childText(node, "name"), notes: notesOf(node), graph: readRoute(node, newId) });
    return true;
  });
  const plans: Plan[] = [];
  for (const [i, { name, notes, graph }] of routes.entries()) {
    const given = name || (routes.length === 1 ? defaultName : `${defaultName} ${i + 1}`);
    const plan = graph && parsePlan({ ...newPlan(newId(), given, graph, now + plans.length), notes });
    if (plan) plans.push(plan);
  }
  const refused = routes.length - plans.length;
  if (routes.length === 0 && taken.size > 0) plans.push(newPlan(newId(), defaultName, emptyGraph(), now));
  const home = routes.length <= 1 ? plans[0] : undefined;
  return { plans, marks, refused, members: home ? [...taken].map((markId) => ({ planId: home.id, markId })) : [] };
}

const newPlan = (id: string, name: string, graph: Plan["graph"], time: number): Plan => ({
  id,
  name: cutText(name, PLAN_NAME_MAX),
  graph,
  notes: "",
  source: "user",
  createdAt: time,
  updatedAt: time,
});
