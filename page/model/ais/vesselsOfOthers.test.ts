/*
 * Drives the relay poller, the store of what vessels say of themselves, the sharing of what is
 * heard and the photos through seconds to days, without a network or a disk. Functions handed in
 * as options answer the requests and note them in arrays; the assertions are about what was asked,
 * when, and what is held afterwards. Time is moved by hand. The steps of a test build on each
 * other, so their order and the waits between them matter.
 */
import { gunzipSync } from "node:zlib";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { AisSnapshot, AisTarget } from "../../../src/data/ais/aisTarget.ts";
import { BackendError } from "../../backend/backendError.ts";
import { AisIngest, type AisIngestOptions } from "./aisIngest.ts";
import { AisRelayPoller } from "./aisRelayPoller.ts";
import { AisStaticsStore } from "./aisStaticsStore.ts";
import { VesselPhotos } from "./vesselPhotos.ts";

const NOW = 1_750_000_000_000;
// Only these three are faked, so promises still settle as usual. Date starts at NOW, which makes
// the times in the assertions exact.
beforeEach(() => {
  vi.useFakeTimers({ now: NOW, toFake: ["setTimeout", "clearTimeout", "Date"] });
});
afterEach(() => {
  vi.useRealTimers();
});

/**
 * `more` is spread last and so overrides the defaults. Mind the units: `t` is in seconds,
 * `staticAt` in milliseconds.
 */
const ship = (mmsi: number, more: Partial<AisTarget> = {}): AisTarget => ({
  ...{ mmsi, lat: 50, lon: -2, t: NOW / 1000, source: "local", cls: "A", name: `SHIP ${mmsi}` },
  ...{ callsign: null, type: 70, dim: null, staticAt: NOW, ...more },
});

test("vessels are read around the boat; after nonsense anew, and after failures ever more seldom", async () => {
  const asked: { readonly at: number; readonly tag: string | null }[] = [];
  let answer = () => new Response("{}", { status: 500 });
  const good = () => {
    const rows = { p: [[7, 50, -2, 1, "A", 0]], s: [[7, "ADA", null, null, null, null]], d: [], a: [], i: [] };
    return Response.json({ v: 1, r: "x", n: 1, b: null, ...rows }, { headers: { etag: 'W/"x"' } });
  };
  const poller = new AisRelayPoller({
    ...{ url: "http://127.0.0.1/ais", token: () => "t", boat: () => ({ lat: 50, lon: -2 }), isAwake: () => true },
    view: () => [-2.01, 49.99, -1.99, 50.01],
    fetch: async (_, { headers }) => {
      asked.push({ at: (Date.now() - NOW) / 1000, tag: new Headers(headers).get("if-none-match") });
      return answer();
    },
    onData: () => {},
  });
  const warned = vi.spyOn(console, "warn").mockImplementation(() => {});
  answer = good;
  poller.setEnabled(true);
  await vi.advanceTimersByTimeAsync(1000);
  expect(poller.boatSnapshot?.targets).toMatchObject([{ mmsi: 7, name: "ADA" }]);
  expect(asked).toEqual([{ at: 0, tag: null }]);

  answer = () => new Response("nonsense");
  await vi.advanceTimersByTimeAsync(15_000);
  // Both fall at 15 s: the request with the tag gets text that is not JSON, and the poller asks
  // again at once without the tag, so that the server can't answer that nothing has changed.
  expect(asked.slice(1)).toEqual([
    { at: 15, tag: 'W/"x"' },
    { at: 15, tag: null },
  ]);
  // What was read before still stands.
  expect(poller.boatSnapshot?.targets).toHaveLength(1);
  answer = () => new Response("", { status: 500 });
  asked.length = 0;
  await vi.advanceTimersByTimeAsync(3_600_000);
  // One request every 15 s would make 240 in this hour. Fewer than 40 shows that the waits grow,
  // more than 10 that the poller does not give up.
  expect(asked.length).toBeLessThan(40);
  expect(asked.length).toBeGreaterThan(10);
  poller.setEnabled(false);
  expect([poller.boatSnapshot, vi.getTimerCount()]).toEqual([null, 0]);
  warned.mockRestore();
});

test("a name that is dated years ahead gives way to what the vessel says herself", async () => {
  // 1e12 ms is nearly 32 years, so by date alone this record would win over what the vessel says
  // today.
  const ahead = { mmsi: 3, name: "OLD", callsign: null, type: null, dim: null, time: NOW + 1e12 };
  const store = new AisStaticsStore({
    ...{ load: async () => ({ vessels: [ahead] }), save: async () => true, account: () => true },
    ...{ read: async () => null, send: async () => true },
  });
  await vi.advanceTimersByTimeAsync(1000);
  // Vessel 3 comes from what was saved, vessel 4 from an answer: neither way in may let such a
  // date win.
  store.accept([4], [{ ...ahead, mmsi: 4 }]);
  await vi.advanceTimersByTimeAsync(1000);
  store.heard([3, 4].map((mmsi) => ship(mmsi, { staticAt: Date.now() })));
  expect([3, 4].map((mmsi) => store.get(mmsi)?.name)).toEqual(["SHIP 3", "SHIP 4"]);
});

test("a nameless vessel is asked for as soon as she is heard, and the next ones a minute later", async () => {
  const asked: (readonly number[])[] = [];
  const store = new AisStaticsStore({
    ...{ load: async () => null, save: async () => true, send: async () => true, account: () => true },
    read: async (mmsis) => {
      asked.push(mmsis);
      return [];
    },
  });
  // The reads fall at 0, 1, 2 and 60 s. The empty one does not start the minute, so vessel 1 is
  // asked for at 1 s; at 60 s only 59 s have gone by, and vessel 2 waits for the read at 61 s.
  for (const [heard, afterMs] of [
    [[], 1000],
    [[1], 1000],
    [[1, 2], 58_000],
    [[1, 2], 1000],
  ] as const) {
    await store.read(() => heard);
    await vi.advanceTimersByTimeAsync(afterMs);
  }
  expect(asked).toEqual([[1]]);
  await store.read(() => [1, 2]);
  expect(asked).toEqual([[1], [2]]);
});

test("what a vessel says is told once, again when it failed, and again after a day", async () => {
  const sent: number[][] = [];
  let isTaken = false;
  const store = new AisStaticsStore({
    ...{ load: async () => null, save: async () => true, read: async () => null, account: () => true },
    send: async (records) => {
      sent.push(records.map(({ mmsi }) => mmsi));
      return isTaken;
    },
  });
  const hear = async (afterMs: number, more: Partial<AisTarget> = {}) => {
    await vi.advanceTimersByTimeAsync(afterMs);
    store.heard([ship(1, { staticAt: Date.now(), ...more }), ship(2, { source: "crowd" })]);
    // Advancing by 0 ms lets a send that is due, and its promise, finish before the next
    // assertion.
    await vi.advanceTimersByTimeAsync(0);
  };
  await hear(0);
  isTaken = true;
  await hear(1000);
  // A second after the failure is too soon to try again; the report at 61 s brings the second try.
  expect(sent).toEqual([[1]]);
  await hear(60_000);
  await hear(60_000);
  expect(sent).toEqual([[1], [1]]);
  await hear(86_400_000);
  await hear(60_000, { name: "RENAMED" });
  // The third is due to the day that has passed, the fourth to the new name, though only a minute
  // lies between them.
  expect(sent).toHaveLength(4);
  expect(store.get(1)?.name).toBe("RENAMED");
  store.accept([1, 3], []);
  // An empty answer settles 1 and 3 for now, and 4 is listed once though given twice. A day later
  // 3 is due again, but 1 is not: her name is known from herself.
  expect(store.needed([1, 3, 4, 4])).toEqual([4]);
  await vi.advanceTimersByTimeAsync(86_400_000);
  expect(store.needed([1, 3])).toEqual([3]);
});

test("only what receivers aboard hear of others is shared, while it is allowed and for a megabyte a day", async () => {
  const texts = new Map<string, string>();
  const bodies: string[] = [];
  let spent = 0;
  const options: AisIngestOptions = {
    texts: {
      getItem: (key) => texts.get(key) ?? null,
      setItem: (key, text) => void texts.set(key, text),
      removeItem: (key) => void texts.delete(key),
    },
    ...{ account: () => "ada", way: () => null },
    send: async (body) => {
      spent += body.length;
      bodies.push(gunzipSync(body).toString());
      return true;
    },
  };
  const ingest = new AisIngest(options);
  const picture = (...targets: AisTarget[]): AisSnapshot => {
    return { now: NOW / 1000, receivedAt: NOW, targets, own: [{ mmsi: 9, time: NOW, uncertaintyMs: 0 }] };
  };
  // Of these three only vessel 1 may go out: 2 comes from the crowd, and 9 is listed in `own`.
  ingest.heard(picture(ship(1, { via: "Ben" }), ship(2, { source: "crowd" }), ship(9)));
  await ingest.tick();
  const [first = ""] = bodies;
  expect(JSON.parse(first).targets).toMatchObject([{ mmsi: 1, name: "SHIP 1", type: 70 }]);
  expect(first).not.toContain("Ben");
  // The same report is not told twice.
  vi.setSystemTime(NOW + 200_000);
  ingest.heard(picture(ship(1, { via: "Ben" })));
  await ingest.tick();
  expect(bodies).toHaveLength(1);

  const [key = ""] = texts.keys();
  // Leaves room today for half of what the first body took: had it been 200 bytes, 999,900 would
  // count as spent. Another body of about that size would pass the megabyte, so it must stay here.
  texts.set(key, JSON.stringify({ day: Math.floor(NOW / 86_400_000), bytes: 1_000_000 - spent / 2 }));
  ingest.heard(picture(ship(3)));
  await ingest.tick();
  expect(bodies).toHaveLength(1);

  ingest.setEnabled(false);
  // The two share nothing but the options, so the refusal has to be read back from `texts`.
  expect(new AisIngest(options).enabled).toBe(false);
});

test("photos are asked again for another vessel, for one that is looked at, after a failure, and after a while", async () => {
  let now = NOW;
  let error: BackendError | null = null;
  const asked: (readonly number[])[] = [];
  const rpc = async (_: string, { p_mmsis }: { readonly p_mmsis: readonly number[] }) => {
    asked.push(p_mmsis);
    return error ? { data: null, error, status: 500 } : { data: [], error, status: 200 };
  };
  const photos = new VesselPhotos({ rpc, account: () => "ada", now: () => now });
  // `splice(0)` hands over the requests and empties the list, so each expectation sees only those
  // of its own call.
  const later = async (seconds: number, ...mmsis: number[]) => {
    now += seconds * 1000;
    await photos.load(() => mmsis);
    return asked.splice(0);
  };
  expect(await later(0, 1, 2)).toEqual([[1, 2]]);
  expect(await later(60, 2)).toEqual([]);
  error = new BackendError("", 500);
  expect(await later(60, 2, 3)).toEqual([[2, 3]]);
  expect(photos.hasFailed).toBe(true);
  error = null;
  photos.retry();
  // One second after the failed request the minute would still hold; `retry` lifts it.
  expect([await later(1, 2, 3), photos.hasFailed]).toEqual([[[2, 3]], false]);
  expect(await later(540, 2, 3)).toEqual([]);
  // 540 s after the last answer it still counts, at 600 s it is too old.
  expect(await later(60, 2, 3)).toEqual([[2, 3]]);
  photos.lookAt(3);
  // The last request was made this very moment, so the look does not lift the minute: nothing at
  // 30 s, and at 60 s both are asked for, because 3 no longer counts as answered.
  expect([await later(30, 2, 3), await later(30, 2, 3)]).toEqual([[], [[2, 3]]]);
  now += 90_000;
  expect(await later(0, 2, 3)).toEqual([]);
  photos.lookAt(2);
  // Here the last request is 90 s old, so the look takes effect at once.
  expect(await later(0, 2, 3)).toEqual([[2, 3]]);
});

test("photos that come for an account that has gone are nobody's", async () => {
  let account = "ada";
  let answer = (_: unknown) => {};
  const rpc = () =>
    new Promise<{ data: unknown; error: null; status: number }>((done) => {
      answer = (data) => done({ data, error: null, status: 200 });
    });
  const photos = new VesselPhotos({ rpc, account: () => account });
  // Only the first row is usable; the text as `mmsi` and the null must be skipped without an
  // error.
  const rows = [{ mmsi: 1, photo_id: "p", mine: true }, { mmsi: "1" }, null];
  // `load` runs up to the request before it returns, so `answer` is already the one that ends it.
  const first = photos.load(() => [1]);
  account = "ben";
  answer(rows);
  await first;
  expect(photos.of(1)).toEqual([]);
  // No time has passed since the first request: the change of account alone gets this one past the
  // minute.
  const second = photos.load(() => [1]);
  answer(rows);
  await second;
  expect(photos.of(1)).toEqual([{ id: "p", isMine: true }]);
  photos.hide("p");
  expect(photos.of(1)).toEqual([]);
  account = "ada";
  expect(photos.of(1)).toEqual([]);
});
