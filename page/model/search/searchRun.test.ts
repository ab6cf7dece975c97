/*
 * Runs the search with small made-up sources and with the real ones for positions, plans, tracks
 * and vessels, and reads the rows that come out. Most tests open the run first, so that changes of
 * a source are heard, then give it text and look at its results. Sources that answer at once can
 * be checked right after the call, while promised answers need a turn of the event loop. Picked
 * items are tested apart from typed words, both as they are kept and as they are brought up to
 * date.
 */
import { afterEach, expect, it, vi } from "vitest";
import type { AisTarget } from "../../../src/data/ais/aisTarget.ts";
import { emptyGraph } from "../../../src/route/planRecord.ts";
import { nameItem } from "../../../src/search/nameItem.ts";
import type { SearchItem, SearchSource } from "../../../src/search/searchItem.ts";
import { accountCopy } from "../../platform/accountCopy.ts";
import { RecentPicks } from "./recentPicks.ts";
import { routeSource } from "./routeSource.ts";
import { SearchRun } from "./searchRun.ts";
import { trackSource } from "./trackSource.ts";
import { typedPositionSource } from "./typedPositionSource.ts";
import { vesselSource } from "./vesselSource.ts";

/**
 * Each item has the same class and place, so tests tell them apart by title. The latitude of 38
 * matters too: a later test looks for it in the stored text.
 */
const name = (title: string): SearchItem => nameItem({ name: title, cls: "bay", rank: 3, lon: 20, lat: 38 }, new Set());

afterEach(() => vi.restoreAllMocks());

it("shows nothing that was found for older words, and goes on when a source fails", async () => {
  // Keeps the resolver of each request in the order of asking, so the test can answer the second
  // request before the first.
  const answers: ((items: readonly SearchItem[]) => void)[] = [];
  const slow: SearchSource = { id: "slow", items: () => new Promise((resolve) => answers.push(resolve)) };
  const broken: SearchSource = { id: "broken", items: () => Promise.reject(new Error("broken")) };
  vi.spyOn(console, "warn").mockImplementation(() => {});
  // Throws during the call itself, where the source above returns a rejected promise. The run
  // handles the two on different paths, a catch around the call and a rejection handler, so both
  // are needed here.
  const worse: SearchSource = {
    id: "worse",
    items: () => {
      throw new Error("worse");
    },
  };
  const run = new SearchRun(
    [slow, broken, worse, typedPositionSource],
    () => ({ lat: 38, lon: 20, kind: "boat" }),
    () => {},
  );
  const titles = () => run.results.rows.map(({ title }) => title);
  run.open();
  run.run("west");
  run.run("west b");
  // The answer for "west b" comes first and the one for "west" after it. The older one carries a
  // lower sequence number than the run has now, so it must neither replace the rows nor lower the
  // count of waiting sources.
  answers[1]?.([name("West Bay")]);
  answers[0]?.([name("West Beach")]);
  // Promise callbacks run before this immediate does, so both answers and the rejection are
  // settled when the results are read.
  await new Promise(setImmediate);
  expect([titles(), run.results.isWaiting]).toEqual([["West Bay"], false]);

  // The position source answers at once, so its row is there when the call returns, although the
  // slow source is waiting again.
  run.run("38 42.5 N 20 43.2 E");
  expect(titles()).toEqual(["38°\u00a042.500′\u00a0N 20°\u00a043.200′\u00a0E"]);
  // A latitude alone reads as an unfinished position. The run then empties the rows and asks no
  // source.
  run.run("38 42.5 N");
  expect(run.results).toMatchObject({ rows: [], looksLikePosition: true });
});

it("remembers what was picked, the newest first, and takes nothing else that stands there", () => {
  const kept = new Map<string, string>();
  let account = "ann";
  const texts = {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, text: string) => void kept.set(key, text),
    removeItem: (key: string) => void kept.delete(key),
  };
  const recent = new RecentPicks(accountCopy("recent", () => account, texts));
  // Picking "A" again moves it to the front and leaves a single copy, so three picks make two
  // items.
  for (const title of ["A", "B", "A"]) recent.add(name(title));
  expect(recent.items).toEqual([name("A"), name("B")]);
  // With a string as its pattern, replace changes only the first match in each text. The newest
  // item, "A", gets a latitude of 380, beyond the 90 that a latitude can reach, and is left out
  // while "B" stays.
  for (const [key, text] of kept) kept.set(key, text.replace('"lat":38', '"lat":380'));
  expect(recent.items).toEqual([name("B")]);
  // Her sign-in was lost, and somebody else uses the device.
  account = "ben";
  expect(recent.items).toEqual([]);
});

it("finds again what was picked before as it is now, with whoever opens it, and leaves out what is gone", () => {
  const place = (id: string, title: string): SearchItem => ({ ...name(title), key: `place:${id}`, kind: "place" });
  // The source has no resolve, so the run looks for the pick's key among its items, and does that
  // only for a source with open.
  const places: SearchSource = { id: "places", items: () => [place("1", "New name")], open: () => {} };
  const run = new SearchRun(
    [typedPositionSource, places],
    () => ({ lat: 38, lon: 20, kind: "boat" }),
    () => {},
  );
  const inGerman = { ...name("West Bay"), line: ["Bucht"] };
  // The first pick matches by key and takes the new title, the second has no match and drops out,
  // and the charted name only has its line worded anew.
  const found = run.present([place("1", "Old name"), place("2", "Gone"), inGerman]);
  expect(found.map(({ title, line }) => [title, ...line])).toEqual([
    ["New name", "Bay"],
    ["West Bay", "Bay"],
  ]);
  // Nothing was typed, so no answers are stored. The place has its owner from being presented,
  // while the charted name is never given one.
  expect(found.map((item) => run.sourceOf(item)?.id)).toEqual(["places", undefined]);
});

it("finds a plan by its stops, and opens it where plans are shown", async () => {
  const opened: string[] = [];
  const stops = [
    { id: "1", lat: 39, lon: 20, name: "Start" },
    { id: "2", lat: 38.1, lon: 20, name: "Gull Rocks" },
  ];
  // The empty name makes the row fall back to the title "Plan", so "gull" can match only through
  // the second stop.
  const plan = { id: "p", name: "", graph: { ...emptyGraph(), stops }, notes: "", source: "user" } as const;
  const source = routeSource({
    plans: () => [{ ...plan, createdAt: 1, updatedAt: 1 }],
    onChange: () => () => {},
    open: (id) => opened.push(id),
  });
  const run = new SearchRun(
    [source],
    () => ({ lat: 38, lon: 20, kind: "boat" }),
    () => {},
  );
  run.open();
  run.run("gull");
  const [row] = run.results.rows;
  // From latitude 38 the stop at 38.1 is nearer than the one at 39, so the row stands there
  // although that stop comes second.
  expect(row).toMatchObject({ title: "Plan", line: ["Route", "2 stops"], at: { lat: 38.1, lon: 20 } });
  // Pressed before the newer answer was drawn.
  run.run("gull");
  // The row belongs to the earlier answer, and the second run has built a new object for the same
  // plan. The source is therefore found by key and not by identity.
  if (row) run.sourceOf(row)?.open?.(row, () => {});
  expect(opened).toEqual(["p"]);
});

it("finds a track with a name by its days, and hears of one that is new", () => {
  const track = (id: string, name: string) => ({ id, name, start: 0, end: 1, vessel: "" }) as const;
  let tracks = [track("1", "Crossing")];
  let changed = () => {};
  const source = trackSource({
    tracks: () => tracks,
    title: ({ name = "" }) => name,
    when: () => "3–5 July",
    line: () => "",
    // Keeps the listener that the run hands over on opening, so the test can report a change
    // itself.
    onChange: (hear) => {
      changed = hear;
      return () => {};
    },
    open: () => {},
  });
  const run = new SearchRun(
    [source],
    () => ({ lat: 38, lon: 20, kind: "boat" }),
    () => {},
  );
  const titles = () => run.results.rows.map(({ title }) => title);
  run.open();
  run.run("july");
  expect(titles()).toEqual(["Crossing"]);
  tracks = [...tracks, track("2", "Back home")];
  // The track source drops its stored list before it passes the change on. Otherwise the same
  // minute would give the old list again, without the second track.
  changed();
  expect(titles()).toHaveLength(2);
});

it("lists a friend before a vessel that is called alike, and says what each is", () => {
  const target = { mmsi: 235000001, callsign: null, type: 70 } as AisTarget;
  const vessels = vesselSource({
    vessels: () => [{ target, title: "Anna", lat: 38, lon: 20 }],
    onChange: () => () => {},
    open: () => {},
  });
  // The friend is a tenth of a degree away and the vessel at the very place of the search, so
  // distance alone would put the vessel first. Importance is 0 here and 2 for the vessel.
  const friend: SearchItem = {
    ...name("Anna"),
    key: "person:1",
    source: "social",
    importance: 0,
    at: { lat: 38.1, lon: 20 },
  };
  const run = new SearchRun(
    [vessels, { id: "people", items: () => [friend] }],
    () => ({ lat: 38, lon: 20, kind: "boat" }),
    () => {},
  );
  run.open();
  run.run("anna");
  expect(run.results.rows.map(({ key, line }) => [key, ...line])).toEqual([
    ["person:1", "Bay"],
    ["ais:235000001", "AIS", "Cargo"],
  ]);
});
