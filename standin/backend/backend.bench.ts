// Calls on a backend with much in it: 20,000 places, 10,000 boats, 300 of them in a flotilla, and 50,000 messages.
import { randomUUID } from "node:crypto";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, bench, describe } from "vitest";
import { placeCellAt } from "../../src/places/placeCells.ts";
import { BackendServer } from "./server.ts";
import { CALLS } from "./subjects.ts";

const PLACES = 20_000;
const BOATS = 10_000;
const FLOTILLA = 300;
const MESSAGES = 50_000;
const DAY_MS = 86_400_000;
/** For the boats that a page asks for. */
const SYNC_MAX_MS = 20;

/**
 * A fresh folder for each run, so that the rows below meet no earlier ones; afterAll removes it.
 */
const folder = mkdtempSync(join(tmpdir(), "quillomarn-bench-"));
const backend = await BackendServer.start({ folder });
const me = await backend.accounts.ensure("ann@boats.example", "correct horse", "Ann");
const other = await backend.accounts.ensure("ben@boats.example", "correct horse", "Ben");
const { db } = backend;

/** Over ten degrees each way. */
const spot = (i: number, n: number) => ({ lon: -35 + (10 * (i % 100)) / 100, lat: 40 + (10 * i) / n });

// One transaction for all rows, as a commit for each would make the filling far slower.
db.transact(() => {
  const now = Date.now();
  for (let i = 0; i < PLACES; i += 1) {
    // Place 250 lies at lon -30 and lat 40.125: the longitude repeats after 100 places, while the
    // latitude climbs slowly over all of them.
    const { lon, lat } = spot(i, PLACES);
    db.run(
      `INSERT INTO places (id, kind, name, lon, lat, cell, description, source, status, at)
      VALUES (:id, 'anchorage', :name, :lon, :lat, :cell, 'Sand', 'sailor', 'live', 1)`,
      { id: randomUUID(), name: `Cove ${i}`, lon, lat, cell: placeCellAt(lon, lat) },
    );
  }
  for (let i = 0; i < BOATS; i += 1) {
    // Every third boat shares with everyone, the others with those nearby.
    const row = { vessel: `b${i}`, ...spot(i, BOATS), now, share: i % 3 === 0 ? "everyone" : "nearby" };
    db.run("INSERT INTO boats (vessel, name, share) VALUES (:vessel, 'Boat', :share)", row);
    db.run("INSERT INTO boat_live (vessel, lon, lat, fixed_at, seen_at) VALUES (:vessel, :lon, :lat, :now, :now)", row);
  }
  // The device and the boat that the benchmarks below ask with.
  db.run("INSERT INTO seats VALUES ('b5000', '0a0a0a0a0a0a', :me, TRUE, 0, '')", { me });
  db.run("INSERT INTO crew_stays VALUES ('b5000', :me, 0, NULL, FALSE, NULL, FALSE)", { me });
  db.run("INSERT INTO flotillas VALUES ('f', 'Summer', :me, '', 0)", { me });
  // Boats b5000 to b5299. The first is the caller's and has its crew stay from above, so only the
  // others get one here.
  for (let i = 0; i < FLOTILLA; i += 1) {
    const [vessel, captain] = [`b${5000 + i}`, i === 0 ? me : other];
    if (i > 0)
      db.run("INSERT INTO crew_stays VALUES (:vessel, :captain, 0, NULL, FALSE, NULL, FALSE)", { vessel, captain });
    db.run("INSERT INTO flotilla_boats VALUES ('f', :vessel, :captain, 0)", { vessel, captain });
  }
  // Five messages for each boat: the thread of b5000 gets numbers 5000, 15000 and so on up to
  // 45000.
  for (let i = 0; i < MESSAGES; i += 1) {
    db.run("INSERT INTO messages VALUES (:id, :thread, NULL, 'Hello', :i, :i)", {
      id: randomUUID(),
      thread: `c:b${i % BOATS}`,
      i,
    });
  }
});

/**
 * `me` stands after the spread, so that the call runs as this account. An unknown name answers
 * undefined without an error, so names must match those in CALLS.
 */
const ask = (name: string, args: object) => backend.perform((asked) => CALLS.get(name)?.answer(args, { ...asked, me }));

afterAll(async () => {
  // Closed first, so that the folder is not removed under a running backend.
  await backend.close();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * A place with the caller as its author, for the benchmark that corrects it.
 */
const own = randomUUID();
db.run(
  `INSERT INTO places (id, kind, name, lon, lat, cell, description, source, status, author, at)
  VALUES (:id, 'anchorage', 'Own Cove', -30, 45, :cell, 'Sand', 'sailor', 'live', :me, 1)`,
  { id: own, me, cell: placeCellAt(-30, 45) },
);
let edits = 0;

describe("a backend with much in it", () => {
  // A function, so that each message gets the time at which it is sent; the id is drawn anew at
  // each call too.
  const line = () => ({ thread: "c:b5000", sender: me, body: "Hello", sent_at: new Date().toISOString() });
  bench("a message is stored", () => {
    ask("chat_put", { p_msgs: [{ id: randomUUID(), ...line() }] });
  });
  bench("a place is corrected", () => {
    edits += 1;
    // A day later each time: nobody may change so many in one.
    const nowMs = Date.now() + edits * DAY_MS;
    // The number makes each description differ from the one before, so every run has something to
    // change.
    const args = { p_id: own, p_rev: null, p_fields: { description: `Sand, ${edits}` } };
    backend.perform((asked) => CALLS.get("place_edit")?.answer(args, { ...asked, me, nowMs }));
  });
  const syncs: number[] = [];
  bench("the boats of a view, and those of a flotilla", () => {
    const from = performance.now();
    // The chart runs from lon -31, lat 44 to lon -29, lat 46 and holds the positions of 420 boats:
    // those from b4000 to b5999 whose last two digits are 40 to 60.
    ask("social_sync", { p_device: "0a0a0a0a0a0a", p_chart: [-31, 44, -29, 46], p_near: null });
    syncs.push(performance.now() - from);
    // Other programs only ever make it longer.
    const best = Math.min(...syncs);
    // Judged from the eleventh run on, by the fastest so far: a single run of 18 ms lets slower
    // ones pass, while a best of 21 ms fails.
    if (syncs.length > 10 && best > SYNC_MAX_MS) throw new Error(`it takes ${best.toFixed(1)} ms`);
  });
  bench("the places index", () => {
    ask("places_index", {});
  });
  bench("the messages since a while ago", () => {
    ask("chat_since", { p_after: "1970-01-01T00:00:00Z", p_after_id: null, p_n: 100 });
  });
});
