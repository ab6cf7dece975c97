import "../../../test/made/madeDatabases.ts";
import { zlibSync } from "fflate";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { b64url } from "../../../src/bytes.ts";
import type { HistoryRow } from "../../../src/watch/crew/history/ownHistoryPages.ts";
import { AT_ONCE } from "../../../src/workRunner.ts";
import { SourceHistoryDb } from "../../../storage/history/sourceHistoryDb.ts";
import { SourceHistoryStore } from "../../../storage/history/sourceHistoryStore.ts";
import { emptyCrewView, type MergedCrewView } from "../crew/crewViewSource.ts";
import { SourceHistorySync } from "./sourceHistorySync.ts";

const NOW = Date.parse("2026-05-02T12:00:00Z");
const HOUR_MS = 3_600_000;
const [A, B, C] = ["aaaaaaaaaaaa", "bbbbbbbbbbbb", "cccccccccccc"] as const;

let made = 0;

/** A page with its store. What it sends goes to the other one, as two cores would carry it. */
class MadeSide {
  readonly store: SourceHistoryStore;
  readonly sync: SourceHistorySync;
  readonly sent: string[] = [];
  /** Whose positions it sent, and how many hours old they were. */
  readonly chunks: string[] = [];
  readonly seen: object[] = [];
  other: MadeSide | null = null;
  private readonly id: string;
  private readonly peer: string;
  private msgs: MergedCrewView["history"]["msgs"] = [];
  quietMs = 0;
  startId = "1";
  lost = 0;

  constructor(id: string, peer: string) {
    made += 1;
    this.id = id;
    this.peer = peer;
    this.store = new SourceHistoryStore(new SourceHistoryDb(`exchange-${made}`, `exchange-inventories-${made}`));
    this.sync = new SourceHistorySync({
      ...{ store: this.store, work: AT_ONCE, now: () => Date.now() },
      send: (command) => {
        if (command.type === "crew.history-seen") this.seen.push(command);
        if (command.type !== "crew.history") return;
        const { t, s, c } = JSON.parse(command.b);
        this.sent.push(t);
        if (t === "D") this.chunks.push(`${s} ${(NOW - c) / HOUR_MS}`);
        this.other?.hear(command.b);
      },
    });
  }

  hear(b: string): void {
    this.msgs = [...this.msgs, { n: this.msgs.length + 1, from: this.peer, b }];
    this.take();
  }

  take(fixes: readonly HistoryRow[] = []): void {
    const view = emptyCrewView(this.id, Date.now());
    this.sync.take({
      ...view,
      startId: this.startId,
      crew: { crewId: "c" } as MergedCrewView["crew"],
      members: [
        { id: this.peer, trackShare: true, quietMs: this.quietMs },
        { id: C, trackShare: true, quietMs: null },
      ] as unknown as MergedCrewView["members"],
      history: { fixes, msgs: this.msgs, lost: this.lost },
    });
  }

  /** One fix a minute. */
  async record(id: string, fromMs: number, toMs: number, lat = 50): Promise<void> {
    const fixes = Array.from({ length: (toMs - fromMs) / 60_000 }, (_, i) => ({
      ...{ t: fromMs + i * 60_000, lat: lat + i / 1e4, lon: 10 },
    }));
    await this.store.append({ kind: "device", id, name: id.slice(0, 1) }, fixes);
  }
}

function pair(): [MadeSide, MadeSide] {
  const [a, b] = [new MadeSide(A, B), new MadeSide(B, A)];
  a.other = b;
  b.other = a;
  return [a, b];
}

/** Until nobody says anything any more. */
async function exchange(a: MadeSide, b: MadeSide): Promise<void> {
  for (let quiet = 0, count = -1; quiet < 5; ) {
    for (const side of [a, b]) side.take();
    await vi.advanceTimersByTimeAsync(1100);
    await Promise.all([a.sync.settled(), b.sync.settled()]);
    // Each answer takes the store many turns.
    for (let turn = 0; turn < 100; turn += 1) await new Promise((resolve) => setImmediate(resolve));
    const now = a.sent.length + b.sent.length;
    quiet = now === count ? quiet + 1 : 0;
    count = now;
  }
}

const digests = async ({ store }: MadeSide) =>
  (await store.digests()).sort((x, y) => x.start - y.start || (x.src < y.src ? -1 : 1));

beforeEach(() => {
  vi.useFakeTimers({ now: NOW, toFake: ["setTimeout", "clearTimeout", "setInterval", "clearInterval", "Date"] });
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

it("gives a device that slept what the other one recorded meanwhile, and then both keep quiet", async () => {
  const [a, b] = pair();
  await a.record(A, NOW - 4 * HOUR_MS, NOW - HOUR_MS);
  await b.record(B, NOW - 26 * HOUR_MS, NOW - 25 * HOUR_MS);
  // What B heard of A differs from what A knows of itself.
  await b.record(A, NOW - 4 * HOUR_MS, NOW - 3 * HOUR_MS, 51);
  await exchange(a, b);
  expect(await digests(b)).toEqual(await digests(a));
  expect((await b.store.chunk(`device:${A}`, NOW - 4 * HOUR_MS))?.fixes[0]?.lat).toBe(50);
  expect((await a.store.digests()).filter(({ src }) => src === `device:${B}`)).toHaveLength(6);

  for (const side of [a, b]) side.sent.length = 0;
  vi.setSystemTime(NOW + HOUR_MS);
  await exchange(a, b);
  expect([a.sent, b.sent]).toEqual([["S"], ["S"]]);
});

it("takes no positions of itself from others", async () => {
  const [a, b] = pair();
  const c = NOW - 2 * HOUR_MS;
  for (const id of [A, C]) {
    await b.record(id, c, c + 60_000);
    const { bytes = new Uint8Array() } = (await b.store.stored(`device:${id}`, c)) ?? {};
    a.hear(JSON.stringify({ t: "D", s: `device:${id}`, nm: "", c, x: b64url(zlibSync(bytes)) }));
    await a.sync.settled();
  }
  expect((await a.store.digests()).map(({ src }) => src)).toEqual([`device:${C}`]);
});

it("sends its own positions first, the newest before all, also while its page is hidden", async () => {
  // Its timers rest then.
  vi.spyOn(globalThis, "setInterval").mockReturnValue(setTimeout(() => {}));
  const [a, b] = pair();
  for (const id of [B, C]) {
    for (const hours of [3, 2]) await b.record(id, NOW - hours * HOUR_MS, NOW - hours * HOUR_MS + 60_000);
  }
  await exchange(a, b);
  expect(b.chunks).toEqual([`device:${B} 2`, `device:${B} 3`, `device:${C} 2`, `device:${C} 3`]);
});

it("gives others what it has when its own disk is full", async () => {
  const warned = vi.spyOn(console, "warn").mockImplementation(() => {});
  const [a, b] = pair();
  await b.record(B, NOW - 2 * HOUR_MS, NOW - HOUR_MS);
  vi.spyOn(b.store, "putInventory").mockRejectedValue(new Error("disk full"));
  await exchange(a, b);
  expect(warned).toHaveBeenCalled();
  expect(await digests(a)).toEqual(await digests(b));
});

it("compares again soon after its own disk was full", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const [a, b] = pair();
  await b.record(B, NOW - 2 * HOUR_MS, NOW - HOUR_MS);
  const full = vi.spyOn(a.store, "replace").mockRejectedValue(new Error("disk full"));
  await exchange(a, b);
  expect([full.mock.calls.length, await a.store.digests()]).toEqual([6, []]);
  full.mockRestore();
  await vi.advanceTimersByTimeAsync(HOUR_MS / 12);
  await exchange(a, b);
  expect(await digests(a)).toEqual(await digests(b));
});

it("compares soon after rows were lost, also those of a core that started anew", async () => {
  const [a, b] = pair();
  a.lost = 5;
  await exchange(a, b);
  vi.setSystemTime(NOW + HOUR_MS / 6);
  await exchange(a, b);
  expect(a.sent).toEqual(["S"]);
  [a.startId, a.lost] = ["2", 1];
  await exchange(a, b);
  expect(a.sent).toEqual(["S", "S"]);
});

it("takes the core's rows into the store before it says so, and again after the store refused them", async () => {
  const [a] = pair();
  a.quietMs = 20_000;
  const warned = vi.spyOn(console, "warn").mockImplementation(() => {});
  const append = vi.spyOn(a.store, "append").mockRejectedValueOnce(new Error("disk full"));
  a.take([[1, 0, B, NOW - HOUR_MS, 50, 10, 5, 1, 90, null]]);
  await vi.advanceTimersByTimeAsync(1000);
  expect([a.seen, warned.mock.calls.length]).toEqual([[], 1]);
  await vi.advanceTimersByTimeAsync(10_000);
  await a.sync.settled();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(append).toHaveBeenCalledTimes(2);
  expect(a.seen).toEqual([{ type: "crew.history-seen", startId: "1", fixes: 1, msgs: 0 }]);
  // Nobody was there to talk to.
  expect(a.sent).toEqual([]);
});

it("does not try ever more often while its disk stays full", async () => {
  const [a] = pair();
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const append = vi.spyOn(a.store, "append").mockRejectedValue(new Error("disk full"));
  const minute = async (eachSecond = () => {}) => {
    for (let second = 0; second < 60; second += 1) {
      eachSecond();
      await vi.advanceTimersByTimeAsync(1000);
      await a.sync.settled();
    }
  };
  await minute(() => a.take([[1, 0, B, NOW - HOUR_MS, 50, 10, 5, 1, 90, null]]));
  append.mockClear();
  await minute();
  expect(append.mock.calls.length).toBeLessThan(3);
});
