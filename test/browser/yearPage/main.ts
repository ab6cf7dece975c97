// A page that lives days aboard in some minutes: it keeps what the application would have kept, through the same stores.
import { openChatDb } from "../../../page/model/chat/chatDb.ts";
import { openMarkDb } from "../../../page/model/marks/marksStore.ts";
import { openPlanDb } from "../../../page/model/routes/planStore.ts";
import { TrackUploader } from "../../../page/model/tracks/trackUploader.ts";
import { MARK_ICONS } from "../../../src/route/mark.ts";
import { linearGraph } from "../../../src/route/planEdits.ts";
import { historyChunk } from "../../../src/track/sourceHistory.ts";
import { CHUNK_MS, quantizeFix, type TrackFix, type TrackMeta } from "../../../src/track/trackFix.ts";
import {
  chunkKey,
  foldRuns,
  ledgerText,
  newLedger,
  openChunks,
  signature,
  trackSpans,
  versionOf,
} from "../../../src/track/uploadPlan.ts";
import { AlarmLog } from "../../../storage/alarmLog/alarmLog.ts";
import { inTransaction, openKvStore } from "../../../storage/database.ts";
import { type ChunkFold, SourceHistoryDb } from "../../../storage/history/sourceHistoryDb.ts";
import { SourceHistoryStore } from "../../../storage/history/sourceHistoryStore.ts";
import { TrackStore } from "../../../storage/tracks/trackStore.ts";
import { SeededRandom } from "../../made/seededRandom.ts";

/**
 * Writes days of life aboard into the browser's stores, and can then time how long the uploader
 * needs to find what is new among them. Filling comes first: positions, observations and tracks, a
 * ledger that says they were sent, and then marks, plans, messages, vessels and alarm events. The
 * timing works on that state with a copy of the ledger in memory. All of it hangs on the user and
 * device that the application left in localStorage, and on one present moment, both read once as
 * the page loads.
 */
const SECOND_MS = 1000;
const HOUR_MS = 3_600_000;
const DAY_MS = 24 * HOUR_MS;
const HOME = { lat: 46.83, lon: -29.99 } as const;
const VESSEL = "5f0c2a52-0b6e-7c3a-8f00-000000000001";

/**
 * The seed is fixed, so the same calls in the same order get the same numbers on each run.
 */
const random = new SeededRandom(1);
const near = (span: number) => random.between(-span, span);
/**
 * idOf(7) ends in 000000000007: the ids differ in their last twelve digits and sort in the order
 * of n.
 */
const idOf = (n: number) => `0b0a0000-0000-7000-8000-${String(n).padStart(12, "0")}`;
const many = <Item>(count: number, make: (i: number) => Item) => Array.from({ length: count }, (_, i) => make(i));

const SENT = "quillomarn:track-upload";
const COPIED = "quillomarn:track-backfill";
/** Whose profile this is. */
const { user, device }: { user: string; device: string } = JSON.parse(localStorage.getItem(SENT) ?? "{}");

const database = new SourceHistoryDb();
const history = new SourceHistoryStore(database);
const store = new TrackStore();
const now = Date.now();

/** A position a second, on the way along the coast or round the anchor. */
function fixesOf(from: number, to: number, isSailing: boolean): TrackFix[] {
  // One radian takes turnMs, so a full round takes about 6.28 times as long: 8.7 hours at 0.1
  // degrees to each side when sailing, 8.4 minutes at 0.0002 degrees, some 22 m, at anchor.
  const [wayDeg, turnMs] = isSailing ? [0.1, 5000 * SECOND_MS] : [0.0002, 80 * SECOND_MS];
  return many((to - from) / SECOND_MS, (i) => {
    const t = from + i * SECOND_MS;
    // Apart from a tiny noise the place follows from the time alone, so chunks that are made one
    // by one join without a jump.
    const [lat, lon] = [Math.sin(t / turnMs), Math.cos(t / turnMs)].map((way) => way * wayDeg + near(1e-6));
    const motion = { speed: isSailing ? 3 + near(0.5) : 0.3, course: 180 + near(50) };
    const place = { lat: HOME.lat + (lat ?? 0), lon: HOME.lon + (lon ?? 0) };
    return quantizeFix({ t, ...place, accuracy: 3, ...motion, vesselId: VESSEL, aboard: true });
  });
}

async function record(from: number, hours: number, isSailing: boolean): Promise<void> {
  const folds: ChunkFold[] = [];
  for (let start = from; start < from + hours * HOUR_MS; start += CHUNK_MS) {
    const fixes = fixesOf(start, start + CHUNK_MS, isSailing);
    // Nights at anchor go into the history only, sailed hours into the track store as well.
    if (isSailing) await store.putFixes(fixes);
    const own = historyChunk({ kind: "device", id: device, name: "Laptop" }, start, fixes);
    // The same positions once more under the boat's name, so that both streams of the ledger have
    // chunks.
    const boat = { ...own, kind: "boat", src: `boat:${device}` };
    folds.push({ chunk: own, expected: "absent" }, { chunk: boat, expected: "absent" });
  }
  await database.fold(folds, []);
  // 360 frames an hour are ten seconds apart and 720 depths are five: a night of 8 hours gives
  // 2880 and 5760.
  await store.putObservations({
    frames: many(hours * 360, (i) => ({
      t: from + i * 10 * SECOND_MS,
      trueWindMeanKt: 12 + near(4),
      heelDeg: near(5),
    })),
    depths: many(hours * 720, (i) => ({ t: from + i * 5 * SECOND_MS, depthM: 7 + near(1), source: "DPT" })),
    events: [],
  });
}

/** Two days of three have a track of five hours, every other one begins with a night at anchor. All of it was sent. */
async function sail(days: number): Promise<void> {
  // Midnight in UTC, so many days before today's. The last day lived is yesterday, and nothing is
  // recorded in the future.
  const first = Math.floor(now / DAY_MS - days) * DAY_MS;
  const rows: TrackMeta[] = [];
  for (let day = 0; day < days; day += 1) {
    const midnight = first + day * DAY_MS;
    // Of the days 0 to 5, the nights fall on 0, 2 and 4 and the tracks on 0, 1, 3 and 4, while day
    // 5 stays empty.
    if (day % 2 === 0) await record(midnight, 8, false);
    if (day % 3 === 2) continue;
    const start = midnight + 9 * HOUR_MS;
    await record(start, 5, true);
    rows.push({ id: idOf(day), start, end: start + 5 * HOUR_MS - 1, owner: user, name: `Day ${day}`, vessel: VESSEL });
  }
  await store.replaceTracks(rows, []);
  const sent = { ...newLedger(now), user, device, spans: trackSpans(rows), obsFrom: now, verify: false };
  // Read back only after all records are written, as the signatures below are made from what the
  // history holds.
  const known = await history.days(first);
  const daysOf = (kind: string) => known.filter(({ src }) => src === `${kind}:${device}`);
  const streams = { own: daysOf("device"), boat: daysOf("boat") };
  for (const stream of ["own", "boat"] as const) {
    // Chunks that are still open under this ledger are entered with the signature of their
    // version. That has to be done before foldRuns takes the ledger, and the text is stored after
    // both.
    for (const { clip, start, ...digest } of streams[stream].flatMap((day) => openChunks(day, { ...sent, stream }))) {
      sent.sent.set(chunkKey({ stream, start }), signature(versionOf(digest), clip));
    }
  }
  foldRuns(sent, streams, now - 7 * DAY_MS);
  localStorage.setItem(SENT, ledgerText(sent));
  // A position a second for five hours: 18,000 for each track.
  const copied = Object.fromEntries(rows.map(({ id }) => [id, { all: 5 * 3600 }]));
  localStorage.setItem(COPIED, JSON.stringify({ v: 1, boat: VESSEL, rows: copied }));
}

/** What else gathers in the time. */
async function gather(days: number): Promise<void> {
  // 33 messages a day are one every 43.6 minutes, and the last falls just short of now.
  const [first, stepMs] = [now - days * DAY_MS, DAY_MS / 33];
  const synced = { createdAt: first, updatedAt: first, deleted: false, dirty: true, owner: user, base: null };
  const place = () => ({ lat: HOME.lat + near(0.2), lon: HOME.lon + near(0.2) });
  const put = <Row>(rows: Row[]) => ({ result: null, put: rows });
  // 300 days give 510 marks and 38 plans, one day gives two and one: rounding up leaves no profile
  // without either.
  const marks = many(Math.ceil(days * 1.7), (i) => ({
    ...{ ...synced, ...place(), id: idOf(i), name: `Rock ${i}`, note: "Some words about it.", planId: null },
    icon: MARK_ICONS[i % MARK_ICONS.length] ?? "pin",
  }));
  const plans = many(Math.ceil(days / 8), (i) => {
    const stops = many(9, (k) => ({ id: `s${k}`, name: `Stop ${k}`, ...place() }));
    return { ...synced, id: idOf(i), name: `Plan ${i}`, notes: "", source: "user" as const, graph: linearGraph(stops) };
  });
  await openMarkDb().transact(() => put(marks));
  await openPlanDb().transact(() => put(plans));
  const chat = (await openChatDb()()).transaction(["messages", "facts"], "readwrite");
  await inTransaction(chat, async () => {
    await chat.objectStore("facts").put(user, "owner");
    const messages = many(days * 33, (i) => ({
      ...{ id: idOf(i), thread: `d:${VESSEL}:${user}`, sender: i % 2 ? user : VESSEL, mine: i % 2 === 1 },
      ...{ body: `Message ${i}: are you coming over for dinner at seven?`, sentAt: first + i * stepMs },
    }));
    // The puts are all requested at once. An IndexedDB transaction stays open while requests are
    // pending, and commits by itself when it is left idle.
    await Promise.all(messages.map((message) => chat.objectStore("messages").put(message)));
  });
  const vessels = many(days * 7, (i) => ({ mmsi: 211_000_000 + i, time: now - i * SECOND_MS, name: `SHIP ${i}` }));
  const asked = vessels.map(({ mmsi }) => [mmsi, now]);
  await openKvStore("quillomarn-vessels", indexedDB).put("statics", { vessels, owed: [], asked });
  const log = new AlarmLog();
  const events = many(days * 10, (i) => ({ t: now - i * SECOND_MS, kind: "drag-judged", source: "core", data: { i } }));
  await Promise.all(events.map((event) => log.record(event)));
}

const year = {
  async live(days: number): Promise<void> {
    await sail(days);
    await gather(days);
  },
  /** How many milliseconds the uploader takes to find and send what is new, each time. */
  async looks(times: number): Promise<readonly number[]> {
    // The clock starts times + 2 hours back and goes on by an hour each round: with 20 looks, from
    // 22 hours ago to 1 hour ago after 21 rounds, so it stays behind the real time.
    let clock = now - (times + 2) * HOUR_MS;
    // A track without an end is added, so that the new positions fall into one that is still going
    // on.
    const tracks = [...(await store.listTracks()), { id: "now", start: clock, end: null }];
    // The application's own goes on as it was.
    let text = localStorage.getItem(SENT);
    const set = (next: string) => {
      text = next;
    };
    const host = {
      ...{ account: () => user, device: () => device, online: () => true, loaded: () => true, now: () => clock },
      ...{ rows: () => tracks, settled: async () => {}, store: history, alone: <Answer>(run: () => Answer) => run() },
      observations: (from: number, limit: number) => store.observationChunksFrom(from, limit),
    };
    // Answers at once and with nothing, so no network is part of the measured time.
    const api = { put: async () => [], have: async () => [] };
    const uploader = new TrackUploader(host, api, { get: () => text, set });
    const took: number[] = [];
    for (let i = 0; i <= times; i += 1) {
      // Half an hour of new positions, 1800 of them, and then an hour on the clock: they are
      // between half an hour and an hour old when the uploader looks.
      await history.append({ kind: "device", id: device, name: "" }, fixesOf(clock, clock + HOUR_MS / 2, true));
      await history.compact();
      clock += HOUR_MS;
      // Appending and compacting stay outside the measured time.
      const startMs = performance.now();
      await uploader.step();
      took.push(performance.now() - startMs);
    }
    // The first one looks at everything, as after each start.
    return took.slice(1);
  },
  /** Resolves once a position from that time on is on the disk. */
  async stored(since: number): Promise<void> {
    while ((await history.between(since, Number.POSITIVE_INFINITY)).length === 0) {
      await new Promise((resolve) => setTimeout(resolve, 50));
    }
  },
};
declare global {
  interface Window {
    year: typeof year;
  }
}
window.year = year;
