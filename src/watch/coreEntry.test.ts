/*
 * Builds the core script once and runs it in bare engines, to show that the bundle works without
 * the surroundings of Node or a browser. Each life of a core gets a fresh engine, while clock and
 * store are handed in and can outlast it. A `HostShell` drives the core: input is received, the
 * clock moves on, and `next` is called until no step is due, with `settle` after each one. One
 * test carries a snapshot from one life into the next, the other follows an anchor alarm through
 * several languages.
 */
import { createContext, runInContext } from "node:vm";
import { build } from "vite";
import { beforeAll, expect, test } from "vitest";
import { gpsSentences, MadeBoat } from "../../test/made/madeBoat.ts";
import { MadeClock } from "../../test/made/madeClock.ts";
import type { create } from "./core/idleWatchCore.ts";
import { HostShell } from "./host/shell/hostShell.ts";
import type { WatchState } from "./watchState.ts";
import { mergeWatchState } from "./watchStateChanges.ts";

let script = "";

beforeAll(async () => {
  // `write: false` keeps the bundle in memory, so the test reads no earlier build from disk.
  const built = await build({
    configFile: "vite.scripts.config.ts",
    mode: "core",
    logLevel: "error",
    build: { write: false },
  });
  // Vite may return one result, a list of them, or a watcher, which has no `output`. Flattening
  // and the check cover all three.
  const files = [built].flat().flatMap((result) => ("output" in result ? result.output : []));
  script = files.find((file) => file.type === "chunk")?.code ?? "";
}, 60_000);

/** The script in an engine of its own, which has nothing but the language. */
function load(): { readonly create: typeof create; readonly version: string } {
  const engine = createContext(Object.create(null));
  // A new context still gets these three from V8 itself, even over an empty object. Without the
  // deletion a use of them in the script would go unnoticed.
  runInContext("delete globalThis.Intl; delete globalThis.console; delete globalThis.WebAssembly;", engine);
  runInContext(script, engine);
  return runInContext("QuillomarnWatchCore", engine);
}

/** One life of a core: a new engine over the same store and clock. */
function live(clock: MadeClock, store: Map<string, string>, snapshot: unknown) {
  const core = load().create({}, snapshot, {
    kvGet: (key) => store.get(key),
    // Reports success on every path: `set` returns the map, which then has the key, and a deletion
    // gives true whether or not the key was there.
    kvPut: (key, value) => (typeof value === "string" ? store.set(key, value).has(key) : !store.delete(key) || true),
    random: (count) => new Uint8Array(count),
  });
  const shell = new HostShell({ core, clock, timers: clock });
  let state: WatchState = shell.start().out.state;
  shell.settle(0);
  const pass = (ms: number) => {
    clock.pass(ms);
    // One stretch of time can make several steps due. Each step's state is merged into the last,
    // so that `state` stays whole.
    for (let step = shell.next(); step !== undefined; step = shell.next()) {
      state = mergeWatchState(state, step.out.state);
      shell.settle(0);
    }
  };
  // `state` is handed out as a function because the variable is replaced at every step; a plain
  // value would stay at the first one.
  return { core, shell, pass, state: () => state };
}

test("the built script runs in a bare engine and goes on from its restart record", () => {
  expect(load().version).toMatch(/^[0-9a-f]{10}$/);
  const clock = new MadeClock(5_000);
  const store = new Map<string, string>();
  const boat = new MadeBoat({ lat: 10.5, lon: -60.25 });
  const sail = ({ shell, pass }: ReturnType<typeof live>, seconds: number) => {
    for (let i = 0; i < seconds; i += 1) {
      shell.receive({ kind: "nmea", sentence: gpsSentences.rmc(boat.at(clock.m), clock.now()) });
      pass(1_000);
    }
  };

  const first = live(clock, store, null);
  sail(first, 60);
  const before = first.state();
  expect(before.instruments?.position?.lat).toBeCloseTo(boat.at(clock.m).lat, 4);
  expect(before.instruments?.position?.lon).toBeCloseTo(boat.at(clock.m).lon, 4);
  const boatBefore = before.aboard?.boat;
  expect(boatBefore?.live).toBe(true);

  // The trip through JSON leaves only what a stored record can carry. Clock and store are the same
  // as before, the engine is new.
  const second = live(clock, store, JSON.parse(JSON.stringify(first.core.snapshot())));
  expect(second.state().stepCount).toBe(before.stepCount + 1);
  // The boat is known from the record at once, but does not count as live before a new position
  // has come.
  expect(second.state().aboard?.boat).toEqual({ ...boatBefore, live: false });
  sail(second, 2);
  expect(second.state().instruments?.position?.lat).toBeCloseTo(boat.at(clock.m).lat, 4);
});

test.each([
  ["nn-NO", "ANKERET SLEPER", "Ankeralarmen dempet · 90 m fra ankeret", "Overvåker ikke: åpne {app}"],
  ["pt-BR", "ÂNCORA A GARRAR", "Alarme de garrar silenciado · 90 m da âncora", "Sem vigilância: abra o {app}"],
  ["de-AT", "ANKER SLIPPT", "Ankeralarm: Ton aus · 90 m vom Anker", "Keine Überwachung: {app} öffnen"],
  ["ja", "DRAGGING ANCHOR", "Drag alarm silenced · 90 m from anchor", "Not watching: open {app}"],
])("told the language %s, the built script words its alarm, its watch line and a dead core's", (lang, ...words) => {
  const clock = new MadeClock(5_000);
  const { shell } = live(clock, new Map(), null);
  // Alarm and dead core's words keep the last ones said, as a step may bring none. The watch line
  // is taken from every step.
  const said = { alarm: "", watchLine: "", dead: "" };
  const drain = () => {
    for (let step = shell.next(); step !== undefined; step = shell.next()) {
      const { alarm, watchLine, deadman } = step.out;
      said.alarm = alarm?.title ?? said.alarm;
      said.watchLine = watchLine;
      said.dead = deadman?.lost.open ?? said.dead;
      shell.settle(0);
    }
  };
  const anchor = { lat: 10.5, lon: -60.25 };
  const fixAt = (metresNorth: number) => {
    // Metres along the meridian become degrees of latitude: 90 / 111,195 is about 0.0008.
    const lat = anchor.lat + metresNorth / 111_195;
    const now = clock.now();
    shell.receive({ kind: "fix", source: "gps", lat, lon: anchor.lon, accuracy: 4, fixTime: now, gpsTime: now });
  };
  // Another language first: an unknown one must bring English back.
  for (const tag of ["fi", lang]) shell.receive({ kind: "command", cmd: { type: "i18n.lang", lang: tag } });
  fixAt(0);
  drain();
  shell.receive({ kind: "command", cmd: { type: "anchor.drop", ...anchor, radius: 30 } });
  for (let second = 0; second < 8; second += 1) {
    clock.pass(1_000);
    // Two fixes 5 m off lie inside the radius of 30 m, then six at 90 m lie outside it. The 90 m
    // return in the expected watch line.
    fixAt(second < 2 ? 5 : 90);
    drain();
  }
  shell.receive({ kind: "command", cmd: { type: "anchor.silence" } });
  drain();
  expect([said.alarm, said.watchLine, said.dead]).toEqual(words);
});
