/*
 * Runs the uploader and the backfill over the program's own stores, with an account, a network and
 * a clock made by hand. A test records positions in the history or the track store, changes
 * `facts`, and calls `step` itself, so time passes only where the test says so. What arrives is
 * unpacked into minutes and compared with those that lie inside the tracks. Databases, kept texts
 * and accounts outlive a page, while everything that an uploader holds in memory ends with it.
 */
import "../../../test/made/madeDatabases.ts";
import { afterEach, expect, test, vi } from "vitest";
import { b64url, fromB64url } from "../../../src/bytes.ts";
import { quantizeFix, type TrackMeta } from "../../../src/track/trackFix.ts";
import { readTrackFixChunk, writeTrackFixChunk } from "../../../src/track/trackFixChunk.ts";
import { SourceHistoryDb } from "../../../storage/history/sourceHistoryDb.ts";
import { SourceHistoryStore } from "../../../storage/history/sourceHistoryStore.ts";
import { openTrackDatabase } from "../../../storage/tracks/trackDatabase.ts";
import { TrackStore } from "../../../storage/tracks/trackStore.ts";
import { SeededRandom } from "../../../test/made/seededRandom.ts";
import { BACKFILL_SOON_MS, OwnFixBackfill } from "./ownFixBackfill.ts";
import { type TrackRecordRow, TrackUploader } from "./trackUploader.ts";

/**
 * A midnight in UTC and so a multiple of ten minutes: minutes 0 to 9 fill one chunk, 10 to 19 the
 * next.
 */
const START = 1_767_225_600_000;
const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const own = { kind: "device", id: "d1", name: "" };
/**
 * Takes fractions as well: `fix(second / 60)` gives a position for each second. Its `t` also
 * serves to set the clock.
 */
const fix = (minute: number) => ({ t: START + minute * MINUTE, lat: 46 + minute / 1e4, lon: -30 });
/**
 * Both ends are included: `minutes(5, 7)` is 5, 6, 7.
 */
const minutes = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, i) => from + i);

/**
 * Gives each device databases of its own name, so that no test finds the positions of another.
 */
let count = 0;
function madeDevice() {
  count += 1;
  const history = new SourceHistoryStore(new SourceHistoryDb(`upload-${count}`, `upload-peers-${count}`));
  const store = new TrackStore(openTrackDatabase(`upload-tracks-${count}`));
  // The hosts read these fields anew with each call, so a change reaches a page that is already
  // open.
  const facts = { account: "ann", now: START + 3 * HOUR, online: true, rows: [] as TrackMeta[] };
  const accounts = new Map<string, Map<string, TrackRecordRow>>();
  const puts: number[] = [];
  const faults: ("lose" | "refuse")[] = [];
  const internet = { isDead: false };
  const heldBy = (account: string) => accounts.get(account) ?? new Map<string, TrackRecordRow>();
  const api = {
    // A dead internet uses up no fault; otherwise each call takes one. "lose" stores the rows and
    // then fails, so that the sender cannot know they arrived. "refuse" leaves out the first row
    // and names its place, 0.
    put: async (_device: string, rows: readonly TrackRecordRow[]) => {
      if (internet.isDead) throw new Error("no answer");
      const fault = faults.shift();
      const held = heldBy(facts.account);
      // Kept by stream and start: a newer version of a chunk replaces the older one, as when a
      // track's end cuts it differently.
      for (const row of fault === "refuse" ? rows.slice(1) : rows) held.set(`${row.s}@${row.c}`, row);
      accounts.set(facts.account, held);
      puts.push(rows.length);
      if (fault === "lose") throw new Error("no answer");
      return fault === "refuse" ? [[0, "no room"] as const] : [];
    },
    // Ignores the device and the times asked for and gives all that the account holds. The
    // uploader takes this for the last page as long as it has fewer than 1000 rows.
    have: async () => [...heldBy(facts.account).values()].map(({ s, c, h }) => [s, c, h] as const),
  };
  const cellOf = () => {
    const texts: string[] = [];
    // Null until something was written, which makes the uploader begin a new ledger.
    return { get: () => texts.at(-1) ?? null, set: (text: string) => void texts.push(text) };
  };
  // Made outside `open`, so that the next page reads what the one before wrote.
  const [cell, backfillCell] = [cellOf(), cellOf()];
  const shared = {
    ...{ account: () => facts.account, device: () => "d1", online: () => facts.online, now: () => facts.now },
    ...{ rows: () => facts.rows.filter(({ owner }) => owner === facts.account), settled: async () => {} },
  };
  let pages = 0;
  /** Takes the place of the page before, which does nothing any more. Everything that it did not keep is new. */
  const open = () => {
    pages += 1;
    const page = pages;
    // `page` stays the number this page was opened with, while `pages` goes on. Once another page
    // is open, a call from the old one fails before it reaches the account.
    const alive =
      <Args extends unknown[], Answer>(run: (...args: Args) => Answer) =>
      (...args: Args) => {
        if (page !== pages) throw new Error("this page was killed");
        return run(...args);
      };
    const sending = { put: alive(api.put), have: alive(api.have) };
    // A late write of a killed page is dropped without an error, or it would overwrite the ledger
    // of the page that took its place.
    const kept = { get: cell.get, set: (text: string) => void (page === pages && cell.set(text)) };
    // The backfill is not bound to its page: one that was opened earlier still works after another
    // `open`.
    return { uploader: uploaderOf(sending, kept), backfill: backfillOf() };
  };
  const uploaderOf = (given: typeof api, kept: typeof cell) =>
    new TrackUploader(
      {
        ...{ ...shared, loaded: () => true, store: history, observations: async () => [] },
        // Runs the work at once, as if no other tab were there.
        alone: (run) => run(),
      },
      given,
      kept,
    );
  const backfillOf = () =>
    new OwnFixBackfill(
      {
        ...{ ...shared, boat: () => null, history },
        counts: (from, to) => store.fixCounts(from, to),
        fixes: (from, to) => store.fixesBetween(from, to),
        keep: async (fixes) => history.append(own, fixes).then(() => true),
      },
      backfillCell,
    );
  // A minute that lies in two rows appears twice, so comparing with `toEqual` also finds what was
  // stored double. The sort is needed because newer chunks are sent first.
  const heldMinutes = (account: string) =>
    [...heldBy(account).values()]
      .flatMap(({ b }) => readTrackFixChunk(fromB64url(b)))
      .map(({ t }) => (t - START) / MINUTE)
      .sort((a, b) => a - b);
  return { history, store, facts, puts, faults, internet, open, heldMinutes };
}
const track = (id: string, from: number, to: number | null, owner = "ann"): TrackMeta => ({
  ...{ id, start: START + from * MINUTE, end: to === null ? null : START + to * MINUTE, owner },
});

// Gives back the real `console.warn`, which several tests silence because each failed or refused
// sending warns.
afterEach(() => vi.restoreAllMocks());

test("positions inside a track are in its account once, whatever was lost on the way, and in no other", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  const { history, facts, puts, faults, open, heldMinutes } = madeDevice();
  await history.append(own, minutes(0, 90).map(fix));
  facts.rows = [track("a", 5, 25), track("b", 40, 62), track("theirs", 70, 80, "ben")];
  // The rows arrive, but the step fails and does not note them as sent. The wait after a failure
  // is held in memory only, so the next page may send without moving the clock.
  faults.push("lose");
  let { uploader } = open();
  await uploader.step();
  // The page is killed: the next one asks the account what it has.
  ({ uploader } = open());
  await uploader.step();
  expect(heldMinutes("ann")).toEqual([...minutes(5, 25), ...minutes(40, 62)]);
  const sent = puts.length;
  // Far beyond the ten minutes between two passes. Without it the step would return before
  // planning, and the unchanged number of puts would prove nothing.
  facts.now += HOUR;
  await uploader.step();
  expect(puts).toHaveLength(sent);

  // No time has to pass here: a change of account clears the waiting times along with what was
  // sent.
  facts.account = "ben";
  await uploader.step();
  expect(heldMinutes("ben")).toEqual(minutes(70, 80));
  expect(heldMinutes("ann")).toEqual([...minutes(5, 25), ...minutes(40, 62)]);
});

test.each([1, 2, 3, 4, 5, 6])(
  "seed %i: through kills, lost answers and refusals each account has its own",
  async (seed) => {
    vi.spyOn(console, "warn").mockImplementation(() => undefined);
    const { next: random } = new SeededRandom(seed);
    const { history, facts, faults, open, heldMinutes } = madeDevice();
    let { uploader } = open();
    let minute = 0;
    const closeOpen = () => {
      facts.rows = facts.rows.map((row) => (row.end === null ? { ...row, end: fix(minute).t } : row));
    };
    for (let i = 0; i < 40; i += 1) {
      const first = minute + 1;
      // One to twelve minutes, without a gap to the round before: from minute 7, a random 0.5 adds
      // 7, and 8 to 14 are recorded.
      minute += 1 + Math.floor(random() * 12);
      await history.append(own, minutes(first, minute).map(fix));
      facts.now = fix(minute).t;
      const dice = random();
      // A quarter of the rounds end the track, and most of these begin another. A tenth change the
      // account, 15 in a hundred kill the page, and the other half only record.
      if (dice < 0.25) {
        closeOpen();
        // Begins a minute after the last one recorded, so that no minute belongs to two tracks.
        if (random() < 0.7) facts.rows = [...facts.rows, track(`${i}`, minute + 1, null, facts.account)];
      } else if (dice < 0.35) {
        // Closed before the account changes, so that no track of the account that left goes on
        // while the other one records.
        closeOpen();
        facts.account = facts.account === "ann" ? "ben" : "ann";
      } else if (dice < 0.5) ({ uploader } = open());
      if (random() < 0.3) faults.push(random() < 0.5 ? "lose" : "refuse");
      // Not awaited on purpose of the mix: when a track has ended, its flush is still running as
      // `step` is called, which then answers at once. The next round can so change the account or
      // kill the page in the middle of a sending.
      uploader.rowsChanged();
      await uploader.step();
    }
    closeOpen();
    faults.length = 0;
    // A refused chunk is held back for an hour in memory, which a new page does not know.
    ({ uploader } = open());
    for (const account of ["ann", "ben"]) {
      facts.account = account;
      // Each step sends one batch at most, and an hour outlasts both the pause between passes and
      // the wait after a failure.
      for (let calm = 0; calm < 10; calm += 1) {
        facts.now += HOUR;
        await uploader.step();
      }
    }
    // Both ends of a track count as inside. All tracks are closed by now, so the 0 for a missing
    // end does not come into play.
    const inside = (account: string) => (at: number) =>
      facts.rows.some(({ owner, start, end }) => owner === account && fix(at).t >= start && fix(at).t <= (end ?? 0));
    expect(heldMinutes("ann")).toEqual(minutes(1, minute).filter(inside("ann")));
    expect(heldMinutes("ben")).toEqual(minutes(1, minute).filter(inside("ben")));
  },
);

test("an open track goes out in whole chunks, its end at once, and what was refused an hour later", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  const { history, facts, faults, open, heldMinutes } = madeDevice();
  facts.now = START + 24 * MINUTE;
  facts.rows = [track("a", 0, null)];
  await history.append(own, minutes(0, 24).map(fix));
  const { uploader } = open();
  uploader.rowsChanged();
  await uploader.step();
  // A chunk of an open track waits until five minutes after its end: the first was due at minute
  // 15, the second is not before 25, and it is 24.
  expect(heldMinutes("ann")).toEqual(minutes(0, 9));
  facts.rows = [track("a", 0, 22)];
  faults.push("refuse");
  // True although a chunk was refused: what is held back does not count as left. The newest chunk
  // goes first, so the refused one is that with minutes 20 to 22.
  expect(await uploader.flush(track("a", 0, 22))).toBe(true);
  const missing = (minute: number) => !heldMinutes("ann").includes(minute);
  expect(minutes(0, 22).filter(missing).length).toBeGreaterThan(0);
  // Longer than the hour for which a refused chunk is held back.
  facts.now += 2 * HOUR;
  await uploader.step();
  expect(heldMinutes("ann")).toEqual(minutes(0, 22));
});

test.each([
  ["", {}],
  [" though the page was closed", { closed: true }],
  [" though another begins at once", { next: [track("b", 22, null)] }],
])(
  "a track that ended without a network is whole as soon as there is one%s",
  async (_, { closed = false, next = [] }: { closed?: boolean; next?: TrackMeta[] }) => {
    const { history, facts, open, heldMinutes } = madeDevice();
    facts.now = START + 18 * MINUTE;
    facts.rows = [track("a", 0, null)];
    await history.append(own, minutes(0, 22).map(fix));
    let { uploader } = open();
    // The first call only notes which tracks are open. Without it the later one could not tell
    // that this track has just ended.
    uploader.rowsChanged();
    await uploader.step();
    expect(heldMinutes("ann")).toEqual(minutes(0, 9));
    facts.online = false;
    facts.now = START + 22 * MINUTE;
    facts.rows = [track("a", 0, 22), ...next];
    // Starts a flush that gives up at once, as the device is offline.
    await uploader.rowsChanged();
    if (closed) ({ uploader } = open());
    // At minute 23 neither chunk is due by its age, which would be at 25 and 35. They go because
    // the track has ended, which a new page reads from the rows, too.
    facts.now += MINUTE;
    facts.online = true;
    uploader.connected();
    await uploader.step();
    expect(heldMinutes("ann")).toEqual(minutes(0, 22));
  },
);

test.each([
  ["a minute after it came back", false, MINUTE],
  ["as soon as somebody looks at the device", true, 0],
])("a track that ended on a Wi-Fi without internet is whole %s", async (_, isTakenUp, withinMs) => {
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  const { history, facts, internet, open, heldMinutes } = madeDevice();
  facts.now = START + 18 * MINUTE;
  facts.rows = [track("a", 0, null)];
  await history.append(own, minutes(0, 22).map(fix));
  const { uploader } = open();
  await uploader.rowsChanged();
  await uploader.step();
  // The device still counts as online, so each attempt is made and fails, and the waits between
  // them grow up to a minute.
  internet.isDead = true;
  facts.now = START + 22 * MINUTE;
  facts.rows = [track("a", 0, 22)];
  expect(await uploader.rowsChanged()).toBe(false);
  // Moves the clock by what each step answers, as a timer would, and so stops just when the next
  // attempt is due.
  while (facts.now < START + 2 * HOUR) facts.now += await uploader.step();
  // Before it would ask again.
  facts.now -= 1;
  internet.isDead = false;
  const backAt = facts.now;
  if (isTakenUp) expect(uploader.awake()).toBe(true);
  // The clock moves only while some of the 23 minutes are missing, so the time measured ends with
  // the step that brought the last.
  for (let delayMs = await uploader.step(); heldMinutes("ann").length < 23; delayMs = await uploader.step()) {
    facts.now += delayMs;
  }
  expect(facts.now - backAt).toBeLessThanOrEqual(withinMs);
});

test("ten minutes are sent for a fifth of what they take unpacked, where each position names its vessel", async () => {
  const { history, facts, open } = madeDevice();
  const random = new SeededRandom(1);
  // One position a second for 600 seconds fills exactly one chunk, which lies wholly inside the
  // track and goes out in a single post.
  const fixes = Array.from({ length: 600 }, (_, second) => {
    const { t, lat, lon } = fix(second / 60);
    const place = { lat: lat + random.between(0, 2e-6), lon: lon + random.between(0, 2e-6) };
    const motion = { speed: random.between(2.5, 3.5), course: random.between(80, 100) };
    return quantizeFix({ t, ...place, ...motion, accuracy: 3, vesselId: "5f0c2a52-0b6e-7c3a-8f00-000000000001" });
  });
  await history.append(own, fixes);
  facts.rows = [track("a", 0, 10)];
  const { uploader } = open();
  await uploader.step();
  expect(uploader.stats.posts).toBe(1);
  // Both sides are base64 text. The bytes counted by the uploader also include 60 for the row
  // itself.
  expect(uploader.stats.bytes).toBeLessThan(b64url(writeTrackFixChunk(START, fixes)).length / 5);
});

test("whoever takes up the device for a moment sends what is new, but not with every glance", async () => {
  const { history, facts, open, heldMinutes } = madeDevice();
  facts.now = START + 24 * MINUTE;
  facts.rows = [track("a", 0, null)];
  await history.append(own, minutes(0, 24).map(fix));
  const { uploader } = open();
  await uploader.step();
  // Less than a minute has passed since the last post.
  expect(uploader.awake()).toBe(false);
  facts.now += 2 * MINUTE;
  // Minutes 10 to 19 are due since minute 25, but the next pass is not before 34. Only `awake`
  // brings it forward.
  await uploader.step();
  expect(heldMinutes("ann")).toEqual(minutes(0, 9));
  expect(uploader.awake()).toBe(true);
  await uploader.step();
  expect(heldMinutes("ann")).toEqual(minutes(0, 19));
});

test("what only the track recorder has reaches the history, an hour at a time, and is not copied again", async () => {
  const { history, store, facts, open } = madeDevice();
  const vessel = "5f0c2a52-0b6e-7c3a-8f00-000000000001";
  await store.putFixes(minutes(0, 130).map(fix));
  await history.append(own, [fix(3)]);
  facts.rows = [{ ...track("a", 0, 130), vessel }];
  const { backfill } = open();
  let steps = 0;
  while ((await backfill.step()) === BACKFILL_SOON_MS) steps += 1;
  // Minutes 0 to 130 reach into three hours, the last of them only in part.
  expect(steps).toBe(3);
  const [source] = await history.between(START, START + 3 * HOUR);
  expect(source?.fixes).toHaveLength(131);
  // Holds for minute 3 as well, which was in the history before without a vessel.
  expect(source?.fixes.every(({ vesselId, aboard }) => vesselId === vessel && aboard === true)).toBe(true);
  const append = vi.spyOn(history, "append");
  // A new page knows from the kept text that the track was copied.
  await open().backfill.step();
  expect(append).not.toHaveBeenCalled();
  // The track goes on after all.
  await store.putFixes([fix(135)]);
  facts.rows = [{ ...track("a", 0, 140), vessel }];
  // The first backfill goes on here, not the one opened in between.
  while ((await backfill.step()) === BACKFILL_SOON_MS);
  expect(append).toHaveBeenCalledOnce();
});

test("of a long track that is still open each chunk is counted twice, later only those of its last days", async () => {
  const { store, facts, open } = madeDevice();
  const days = 30;
  // One position every six hours, so each of the 120 lies in a chunk of its own, and the chunks
  // counted can be at most 240.
  await store.putFixes(minutes(0, days * 4 - 1).map((quarter) => fix(quarter * 360)));
  facts.now = START + days * 24 * HOUR;
  facts.rows = [track("a", 0, null)];
  const count = vi.spyOn(store, "fixCounts");
  const counted = async () => {
    const answers = await Promise.all(
      count.mock.results.map(({ value }) => value as ReturnType<typeof store.fixCounts>),
    );
    // Forgets the calls so far, so that each sum covers only the steps since the one before.
    count.mockClear();
    return answers.reduce((sum, { size }) => sum + size, 0);
  };
  let { backfill } = open();
  while ((await backfill.step()) === BACKFILL_SOON_MS);
  expect(await counted()).toBeLessThanOrEqual(days * 4 * 2);
  ({ backfill } = open());
  await backfill.step();
  await backfill.step();
  expect(await counted()).toBeLessThan(8 * 4);
  // A position that came late.
  await store.putFixes([fix((days - 3) * 24 * 60 + 1)]);
  facts.now += HOUR;
  expect(await backfill.step()).toBe(BACKFILL_SOON_MS);
});

test("a long track whose end is told late is found whole, too", async () => {
  const { store, facts, open } = madeDevice();
  const days = 10;
  await store.putFixes(minutes(0, days * 24 * 6 - 1).map((slot) => fix(slot * 10)));
  facts.now = START + days * 24 * HOUR;
  facts.rows = [track("a", 0, null)];
  const first = open().backfill;
  while ((await first.step()) === BACKFILL_SOON_MS);
  // Ends 35 minutes before the recording does: the positions of the last three slots now lie
  // outside the track.
  facts.rows = [track("a", 0, days * 24 * 60 - 35)];
  const { backfill } = open();
  const due = [await backfill.step(), await backfill.step(), await backfill.step()];
  // A long wait by the third step shows that the ten days are not gone through again hour by hour.
  expect(due.at(-1)).toBeGreaterThan(BACKFILL_SOON_MS);
});
