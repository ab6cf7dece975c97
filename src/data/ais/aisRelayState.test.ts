/*
 * Plays the service against a state that holds one area, with rows built as they come over the
 * wire. Fixed cases cover changes laid over a held list, answers refused without a trace, and the
 * limits on time and number. A random run then compares the held vessels with a plain model of the
 * service. An answer always goes with the request it belongs to, because a newer request makes the
 * older one void.
 */
import { expect, test } from "vitest";
import { SeededRandom } from "../../../test/made/seededRandom.ts";
import { AisRelayError, AisRelayState, parseAisRelayResponse, type RelayRequest, weakTag } from "./aisRelayState.ts";

/**
 * The mask has bits 0 and 6 set, which announce `sog` and `source`, so exactly two values follow
 * it: 7 and "crowd".
 */
const position = (mmsi: number, lat = 50, t = 100) => [mmsi, lat, -2, t, "A", 0b100_0001, 7, "crowd"];
const said = (mmsi: number, name = `SHIP ${mmsi}`) => [mmsi, name, null, 70, null, 90];
/**
 * With `b` null an answer is a whole list, so a case that means changes has to set `b` to the
 * cursor held.
 */
const EMPTY = { v: 1, n: 100, b: null, p: [], s: [], d: [], a: [], i: [], o: [] };

/**
 * Tag and body get the same `r`, since an answer in which they differ is refused.
 */
function answer(state: AisRelayState, request: RelayRequest, body: object, r = "r1") {
  const whole = { ...EMPTY, r, ...body };
  return state.accept(request, { status: 200, etag: weakTag(r), body: whole, receivedAt: 5 });
}

function held(): AisRelayState {
  const state = new AisRelayState();
  answer(state, state.request("here"), { p: [position(1), position(2)], s: [said(1), said(2)] });
  return state;
}

test("changes are laid over what is held, and what is the same needs no list", () => {
  const state = held();
  const body = {
    b: "r1",
    p: [position(3, 51, 200)],
    s: [said(3)],
    d: [1],
    a: [3],
    i: [[3, " ADA ", "X", 36, null, 9]],
  };
  // Vessel 1 is deleted, 2 stays without being told again, and 3 comes first because its time is
  // 200 against 100. The looked-up name is trimmed and handed out beside the picture; the target
  // keeps SHIP 3.
  const news = answer(state, state.request("here"), body, "r2");
  expect(news.snapshot.targets).toMatchObject([
    { mmsi: 3, lat: 51, name: "SHIP 3", sog: 7, source: "crowd", staticAt: 90_000 },
    { mmsi: 2 },
  ]);
  expect([news.checked, news.identities]).toMatchObject([[3], [{ mmsi: 3, name: "ADA", time: 9 }]]);
  const same = { status: 304, etag: weakTag("r2"), body: null, receivedAt: 6 };
  expect(state.accept(state.request("here"), same).snapshot).toBe(news.snapshot);
  // Another area has no list yet.
  expect(state.request("there").cursor).toBeNull();
});

// Rows without `b` are whole lists, those with "r1" are changes to vessels 1 and 2. Seven fields
// use bits 0 to 6, so `1 << 7` has no field, and a mask of 3 announces two values where one comes.
test.each<[why: string, body: object]>([
  ["changes of another list", { b: "r0" }],
  ["a field beyond those known", { p: [[5, 50, -2, 1, "A", 1 << 7, 1]], s: [said(5)] }],
  ["fewer values than announced", { p: [[5, 50, -2, 1, "A", 3, 1]], s: [said(5)] }],
  ["a vessel that nothing is said of", { p: [position(5)] }],
  ["one told twice", { p: [position(5), position(5)], s: [said(5)] }],
  ["one told and deleted", { b: "r1", p: [position(1)], d: [1] }],
  ["a position off the earth", { p: [position(5, 91)], s: [said(5)] }],
  ["an order that lacks one", { b: "r1", o: [1] }],
  ["nonsense for a list", { p: "none" }],
  ["a name for one that nobody asked for", { i: [[9, "X", null, null, null, 1]] }],
])("an answer with %s changes nothing", (_, body) => {
  const state = held();
  expect(() => answer(state, state.request("here"), body, "r2")).toThrow(AisRelayError);
  // Some of these answers fail only after rows were already worked in, so this shows that the work
  // is done on copies.
  expect(state.mmsis).toEqual([1, 2]);
});

test("an answer to an older request is none, and neither is 'the same' for who holds nothing", () => {
  const state = held();
  const older = state.request("here");
  state.request("here");
  // The cursor still fits; it is the sequence, 2 against 3, that makes the answer void.
  expect(() => answer(state, older, {}, "r2")).toThrow(AisRelayError);
  const same = { status: 304, etag: weakTag("r1"), body: null, receivedAt: 6 };
  expect(() => state.accept(state.request("here", true), same)).toThrow(AisRelayError);
});

test("nothing was said later than now", () => {
  const targets = [{ mmsi: 1, lat: 0, lon: 0, t: 90, name: "ADA", st: 9e9 }];
  expect(parseAisRelayResponse({ now: 100, targets }, 0).targets).toMatchObject([{ staticAt: 100_000 }]);
});

test("of too many the nearest are kept, else the newest", () => {
  const targets = Array.from({ length: 600 }, (_, i) => ({ mmsi: i + 1, lat: i / 10, lon: 0, t: i }));
  const newest = parseAisRelayResponse({ now: 1, targets }, 0);
  // Vessel 600 has the greatest time, 599. With a place given below, vessel 1 leads although it is
  // the oldest, being 0 m away.
  expect([newest.targets.length, newest.targets[0]?.mmsi]).toEqual([512, 600]);
  expect(parseAisRelayResponse({ now: 1, targets }, 0, { lat: 0, lon: 0 }).targets[0]?.mmsi).toBe(1);
});

test.each([1, 2, 3])(
  "after any changes, lost, late and doubled answers the vessels are the service's (seed %i)",
  (seed) => {
    const random = new SeededRandom(seed).next;
    const pick = (most: number) => Math.floor(random() * most);
    // What the service had at each cursor, so that changes can be worked out from any list the
    // state may still hold.
    const versions = new Map<string, Map<number, number>>();
    let now = new Map<number, number>();
    const state = new AisRelayState();
    let late: (() => void) | null = null;
    for (let round = 1; round <= 200; round++) {
      // A new map each round, otherwise the versions kept above would change with it.
      now = new Map(now);
      for (let i = 0; i < 3; i++) {
        if (random() < 0.4) now.delete(1 + pick(20));
        else now.set(1 + pick(20), pick(80));
      }
      const r = `v${round}`;
      versions.set(r, now);
      const served = now;
      // Asks at once but returns the arrival as a function, so that an answer can come late, twice
      // or not at all.
      const ask = (isFresh: boolean) => {
        const request = state.request("here", isFresh);
        // Without a base each vessel differs from `undefined`, so all are told.
        const base = request.cursor === null ? undefined : versions.get(request.cursor);
        const changed = [...served].filter(([mmsi, lat]) => base?.get(mmsi) !== lat);
        const body = {
          b: base ? request.cursor : null,
          p: changed.map(([mmsi, lat]) => position(mmsi, lat)),
          s: changed.map(([mmsi]) => said(mmsi)),
          d: [...(base?.keys() ?? [])].filter((mmsi) => !served.has(mmsi)),
        };
        return () => void answer(state, request, body, r);
      };
      const arrives = ask(random() < 0.1);
      const luck = random();
      if (luck < 0.2) {
        late = arrives;
        // The state keeps its older cursor, and the next changes span the lost round too.
        continue;
      }
      if (late && random() < 0.5) expect(late).toThrow(AisRelayError);
      arrives();
      // The same answer once more: it no longer fits, or changes nothing.
      if (luck > 0.8) {
        // After changes the cursor has moved on and the repeat throws. After a whole list the
        // request had no cursor, so the same list is taken again.
        try {
          arrives();
        } catch (error) {
          expect(error).toBeInstanceOf(AisRelayError);
        }
      }
      expect([...state.mmsis].sort()).toEqual([...served.keys()].sort());
    }
  },
);
