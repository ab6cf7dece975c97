/*
 * Sends plans and marks through the writer and back through the reader, and compares what returns
 * with what went in. Between the two steps some tests edit the text as another program might: a
 * point moved, a note reworded, the route turned round. The rest feed hand-written GPX or broken
 * XML straight to the reader or the parser. Ids are handed out in reading order, so expectations
 * either take them from the result or supply them in exactly that order.
 */
import { expect, it } from "vitest";
import { activePath } from "./activePath.ts";
import { readGpx, writeRoutesGpx } from "./gpxFile.ts";
import { type Mark, parseMark } from "./mark.ts";
import { insertStop, linearGraph } from "./planEdits.ts";
import { type Plan, parsePlan, type RoutedFor, type RouteLeg, type RouteStop } from "./planRecord.ts";
import { parseXml } from "./xml.ts";

const site = "https://quillomarn.example";
/**
 * Each call starts a counter of its own, so every reading begins again at n0.
 */
const made = () => {
  let next = 0;
  return () => `n${next++}`;
};
const read = (text: string, existing: readonly Mark[] = []) => readGpx(text, made(), 100, "Cruise", existing);
const gpx = (inner: string) => `<?xml version="1.0"?><gpx version="1.1" xmlns="x">${inner}</gpx>`;

/**
 * Chosen to be awkward: a name that needs escaping, empty names, and 0.0000001, which JavaScript
 * would print as 1e-7 if it were simply turned into a string.
 */
const stops = [
  { id: "a", name: "Fish & <chips>", lat: 46, lon: -30 },
  { id: "b", name: "", lat: 46.1, lon: -29.9999999 },
  { id: "c", name: "", lat: 0.0000001, lon: -30 },
];
/**
 * The first path starts and ends exactly on its stops, as the reader needs to recognise it; its
 * middle vertex is no stop. The second leg has an empty path and is stale, which must survive too.
 */
const legs: RouteLeg[] = [
  {
    from: "a",
    to: "b",
    path: [
      [46, -30],
      [46.05, -30.01],
      [46.1, -29.9999999],
    ],
    unchecked: { end: true },
    routedFor: { draft: 2, ukc: 1, level: 0, assumed: true },
    shallow: [[0, 1, 1.2]],
  },
  { from: "b", to: "c", path: [], stale: true },
];
/**
 * The form feed in the name is a character that XML 1.0 does not allow, even escaped.
 */
const plan = parsePlan({
  id: "p",
  name: 'To "Kioni"\f',
  source: "user",
  createdAt: 1,
  updatedAt: 1,
  graph: linearGraph(stops, legs),
}) as Plan;
const mark = parseMark({
  id: "m",
  name: "Rock",
  note: "dries",
  icon: "rockDanger",
  lat: 46,
  lon: -30,
  createdAt: 1,
  updatedAt: 1,
}) as Mark;

it("what is written comes back: the way followed, what is known of its legs, and the marks in their plan", () => {
  // The mark is passed twice but written once, since the writer keeps one for each id.
  const text = writeRoutesGpx([plan], [mark, mark], { site });
  expect(text).toContain(`xmlns:qm="${site}/gpx/1"`);
  expect(text).not.toMatch(/\f|e-7/);
  const back = read(text);
  expect(back.refused).toBe(0);
  expect(back.plans[0]?.name).toBe('To "Kioni"');
  const { points, legs: ways } = activePath(back.plans[0] as Plan);
  expect(points.map(({ name }) => name)).toEqual(["Fish & <chips>", "", ""]);
  // The bend at 46.05 was written as a route point too, but the reader follows the stored path
  // from 46 to 46.1 and takes it for a vertex, so three stops return, not four. Only the ids
  // differ.
  expect(ways).toEqual([
    { ...legs[0], from: points[0]?.id, to: points[1]?.id },
    { ...legs[1], from: points[1]?.id, to: points[2]?.id },
  ]);
  expect(back.marks).toMatchObject([{ name: "Rock", note: "dries", icon: "rockDanger" }]);
  expect(back.members).toEqual([{ planId: back.plans[0]?.id, markId: back.marks[0]?.id }]);
  // The same file once more: the mark is there already, and joins the new plan.
  const again = read(text, [mark]);
  // Same name and less than 10 m away: no new mark is made, and the membership points to the
  // existing id.
  expect([again.marks, again.members[0]?.markId]).toEqual([[], "m"]);
});

it("other programs are led along the way that was found; moved there, a leg is looked for anew", () => {
  const text = writeRoutesGpx([plan], [], { site });
  const led = [...text.matchAll(/<rtept lat="([^"]+)" lon="([^"]+)"/g)].map(([, lat, lon]) => [
    Number(lat),
    Number(lon),
  ]);
  // Three points come from the first leg's path, its ends being the stops themselves, and the last
  // is the third stop; the empty path adds none.
  expect(led).toEqual([...(legs[0]?.path ?? []), [0.0000001, -30]]);
  const moved = read(text.replace('<rtept lat="46.05"', '<rtept lat="46.06"')).plans[0] as Plan;
  expect(activePath(moved).points.map(({ lat }) => lat)).toEqual([46, 46.06, 46.1, 0.0000001]);
  // At 46.06 the point fits no vertex of the stored path, so the path is given up and the bend
  // becomes a stop. The leg into it is stale, the one after it is a plain new leg, and the last
  // was stale before.
  expect(moved.graph.legs.map(({ stale }) => stale === true)).toEqual([true, false, true]);
});

it("a plan with an alternate is written as the way followed, and says so", () => {
  const fork = insertStop({ ...plan, notes: "With Ben." }, { id: "d", name: "", lat: 46.2, lon: -30 }, "a");
  const text = writeRoutesGpx([fork], [], { site });
  expect(text).toContain("<desc>Active route only; alternates omitted.\n");
  expect(text).not.toContain('lat="46.2"');
  // The sentence about alternates is taken off again in reading; otherwise it would pile up in the
  // notes with each export.
  const back = read(text).plans[0] as Plan;
  expect([activePath(back).points.length, back.notes]).toEqual([3, "With Ben."]);
});

it("every field of a plan comes back, and what another program changed holds", () => {
  // Typed in full: a field that is added later has to be written here, and then into the file.
  const days = { arrive: "2027-06-01", depart: "2027-06-03" };
  // Required makes the compiler ask for each optional field, so a new one cannot be left out here
  // unnoticed.
  const a: Required<RouteStop> = { id: "a", name: "Kioni", lat: 46, lon: -30, note: "Fuel <till 5>\n& water", ...days };
  const b: RouteStop = { id: "b", name: "", lat: 46.1, lon: -30, depart: "2027-06-04" };
  const c: RouteStop = { id: "c", name: "Home", lat: 46.2, lon: -30, note: "Key at the bar" };
  const found: Omit<Required<RouteLeg>, "stale"> = {
    from: "a",
    to: "b",
    path: [
      [46, -30],
      [46.05, -30.01],
      [46.1, -30],
    ],
    unchecked: { start: true, end: true } satisfies Required<RouteLeg["unchecked"]>,
    routedFor: { draft: 2, ukc: 1, level: 0.5, assumed: true } satisfies Required<RoutedFor>,
    shallow: [[0, 1, 1.2]],
  };
  const full: Required<Plan> = {
    ...{ id: "p", name: "Round the islands", notes: "With Ben.\n\nBring the charts.", source: "user" },
    ...{ createdAt: 100, updatedAt: 100, graph: linearGraph([a, b, c], [found]) },
  };
  const text = writeRoutesGpx([full], [], { site });
  const readPlan = (changed: string) => {
    // One id is drawn for each route point, the bend included, and then one for the plan. "bend"
    // is used up without appearing in the result, which lets the whole plan be compared, ids and
    // all.
    const ids = ["a", "bend", "b", "c", "p"];
    return readGpx(changed, () => ids.shift() ?? "", 100, "", []).plans[0] as Plan;
  };
  expect(readPlan(text)).toEqual(full);
  // Name, note and description stand only in GPX's own elements, not in the stored JSON, so an
  // edit made there is what gets read.
  const elsewhere = readPlan(text.replace("With Ben", "With Ann").replace("Key at", "Key behind"));
  expect(elsewhere).toMatchObject({
    notes: "With Ann.\n\nBring the charts.",
    graph: { stops: [a, b, { note: "Key behind the bar" }] },
  });
  // Turned round, it ends where the way began.
  const point = /<rtept.*?(?:\/>|<\/rtept>)/gs;
  const points = text.match(point) ?? [];
  // Popping from the end puts the last point first. The stored path travels with its first stop,
  // which now comes last and has nothing after it, so the path is ignored and the bend at 46.05
  // becomes a stop; the days stay with their places.
  const turned = readPlan(text.replace(point, () => points.pop() ?? ""));
  expect(activePath(turned).points.map(({ lat, depart }) => [lat, depart])).toEqual([
    [46.2, undefined],
    [46.1, b.depart],
    [46.05, undefined],
    [46, a.depart],
  ]);
});

const point = (lat: number, inner = "") => `<rtept lat="${lat}" lon="1">${inner}</rtept>`;
/**
 * The prefix differs from the writer's and is declared nowhere: elements are found by their local
 * name.
 */
const way = (text: string) => `<extensions><q:route-leg>${text}</q:route-leg></extensions>`;

// Marks become members only if the file has at most one route, since with two it is open which
// they belong to. Marks alone get an empty plan to hold them, a track alone gets nothing. Broken
// JSON refuses its route, unless it stands on the last point, where it is not read.
it.each<[string, string, { plans: string[]; marks: number; members: number; refused: number }]>([
  ["one unnamed route", `<rte>${point(1)}${point(2)}</rte>`, { plans: ["Cruise"], marks: 0, members: 0, refused: 0 }],
  [
    "two routes and a mark that belongs to none",
    `<wpt lat="1" lon="2"/><rte>${point(1)}</rte><rte>${point(2)}</rte>`,
    { plans: ["Cruise 1", "Cruise 2"], marks: 1, members: 0, refused: 0 },
  ],
  [
    "marks alone",
    '<wpt lat="1" lon="2"><sym>Anchor</sym></wpt>',
    { plans: ["Cruise"], marks: 1, members: 1, refused: 0 },
  ],
  [
    "a track alone",
    '<trk><trkseg><trkpt lat="1" lon="2"/></trkseg></trk>',
    { plans: [], marks: 0, members: 0, refused: 0 },
  ],
  ["a point that is nowhere", `<rte>${point(91)}</rte>`, { plans: [], marks: 0, members: 0, refused: 1 }],
  [
    "a way after the last point",
    `<rte>${point(1, way("{}"))}</rte>`,
    { plans: ["Cruise"], marks: 0, members: 0, refused: 0 },
  ],
  [
    "a way that is no JSON",
    `<rte>${point(1, way("{"))}${point(2)}</rte>`,
    { plans: [], marks: 0, members: 0, refused: 1 },
  ],
])("%s", (_, inner, expected) => {
  const { plans, marks, members, refused } = read(gpx(inner));
  expect({ plans: plans.map(({ name }) => name), marks: marks.length, members: members.length, refused }).toEqual(
    expected,
  );
});

it("comments, sections and a document type are read past; prefixes don't count", () => {
  // The quoted ">" inside the brackets must not end the document type. In CDATA "&amp;" stays as
  // it is, while the references after it become A and B.
  const text =
    "<!DOCTYPE gpx [<!ENTITY a \">\">]><g:gpx a='1 &lt; 2'><!-- <x> --><n><![CDATA[<&amp;]]>&#65;&#x42;</n><e/></g:gpx>";
  const top = parseXml(text).children[0];
  expect(top).toMatchObject({ name: "gpx", children: [{ name: "n", text: "<&amp;AB" }, { name: "e" }] });
  expect(top?.attrs.get("a")).toBe("1 < 2");
});

// The last case opens 2000 elements, past the limit on depth, so it is refused for that and not
// for being unclosed.
it.each([
  ["<gpx>", "<gpx> not closed"],
  ["<a></b>", "unexpected </b>"],
  ["<a b></a>", "attribute"],
  ["a < b", "tag"],
  ["<!-- a", "comment"],
  ["<a b=c>", "attribute"],
  ["<a b='c>", "attribute"],
  ["<a>".repeat(2000), "more than 1000 elements inside each other"],
])("%s is refused in words", (text, reason) => {
  expect(() => parseXml(text)).toThrow(`not a readable GPX file (${reason})`);
});

it("ten megabytes are read or refused in about a second", { timeout: 20_000 }, () => {
  const points = Array.from(
    { length: 130_000 },
    (_, i) => `<trkpt lat="${46 + i / 1e6}" lon="-30"><ele>0</ele><time>2026-08-01T00:00:00Z</time></trkpt>`,
  );
  const text = gpx(`<trk><trkseg>${points.join("")}</trkseg></trk>`);
  expect(text.length).toBeGreaterThan(10e6);
  // Many programs give every waypoint the same name.
  const named = Array.from(
    { length: 100_000 },
    (_, i) => `<wpt lat="${46 + i / 5000}" lon="-30"><name>WP</name></wpt>`,
  );
  const start = performance.now();
  // Latitudes lie 1/5000 degree apart, about 22 m, beyond the 10 m within which equal names are
  // one mark, so all 100,000 stay. That is also two rows of the lookup, so each is compared with
  // hardly any others.
  expect(read(gpx(named.join(""))).marks).toHaveLength(100_000);
  expect(read(text).plans).toEqual([]);
  expect(() => read("<".repeat(10e6))).toThrow("tag");
  // The machine may be busy: what grows with the square of the size takes minutes.
  expect(performance.now() - start).toBeLessThan(8000);
});
