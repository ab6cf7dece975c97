/*
 * Pins down which device of a boat publishes her, who counts as aboard, and how long the server's
 * word is believed. Beats go in through `receive`, so they must pass `parseBeat` before they count
 * in an election. No clock is read: each call is handed its time as a number, so cases can stand
 * on a limit and one millisecond before it.
 */
import { describe, expect, it } from "vitest";
import { type BoatBeat, BoatBeats, byeOf, parseBeat } from "./boatBeats.ts";
import { aboardFixAgeMs, aboardIds, publishableCrew } from "./publishedCrew.ts";
import { ServiceControl } from "./serviceControl.ts";

/**
 * Twelve lower-case hex digits, or `parseBeat` refuses the beat. Their order matters too, since
 * the election falls back to the smallest id.
 */
const [A, B, C] = ["aaaaaaaaaaaa", "bbbbbbbbbbbb", "cccccccccccc"] as const;
const beat = (d: string, more: Partial<BoatBeat> = {}): BoatBeat => ({ ...byeOf(d), k: "beat", tier: 2, ...more });

describe("the election among the devices of a boat", () => {
  // The electing device is A each time, with tier 2 and no hold; in the last case B's hold is lost
  // on tier 1.
  it.each([
    ["the smallest id of equals", [beat(B), beat(C)], A],
    ["who holds the lease, against a smaller id", [beat(B, { hold: true })], B],
    ["the better position, against the holder", [beat(B, { tier: 1, hold: true })], A],
  ])("is won by %s", (_, heard, winner) => {
    const beats = new BoatBeats();
    for (const other of heard) beats.receive(other, 0, A);
    expect(beats.elect(beat(A), 0)).toBe(winner);
  });

  it("counts a silent device for 90 seconds, one that says good-bye no longer, and nobody without a position", () => {
    const beats = new BoatBeats();
    beats.receive(beat(A, { start: 5 }), 0, C);
    expect([beats.elect(beat(C), 89_999), beats.earliestStart(89_999)]).toEqual([A, 5]);
    // At 90,000 - 0 the limit is reached and `live` deletes A, which must be heard again before
    // its good-bye can be tried.
    expect([beats.elect(beat(C), 90_000), beats.earliestStart(90_000)]).toEqual([C, null]);
    beats.receive(beat(A), 90_000, C);
    beats.receive(byeOf(A), 90_001, C);
    expect(beats.elect(beat(C, { tier: 0 }), 90_001)).toBeNull();
  });

  it.each<[string, object, boolean]>([
    ["a fix without heading and speed", { fix: [1, 2, null, null, 3] }, true],
    ["a heading in words", { fix: [1, 2, "N", null, 3] }, false],
    ["a short fix", { fix: [1, 2, null, 3] }, false],
    ["no fix at all", { fix: undefined }, false],
    ["an id in capitals", { d: A.toUpperCase() }, false],
  ])("reads %s: %o", (_, more, isGood) => {
    expect(parseBeat({ ...beat(A), ...more }) !== null).toBe(isGood);
  });
});

it("names who is aboard with a fresh position and shares it, and tells at most twelve devices with short names", () => {
  const member = { trackShare: true, aboard: { ashore: false }, fix: { ageMs: 0 } };
  const members = [
    { ...member, id: A },
    { ...member, id: B, fix: { ageMs: 120_000 } },
    { ...member, id: C, aboard: { ashore: true } },
    { ...member, id: "dddddddddddd", trackShare: false },
  ] as unknown as Parameters<typeof aboardIds>[1];
  // One millisecond under the two-minute limit, while B's 120,000 is already too old.
  const self = { id: "e", ashore: false, trackShare: true, fixAgeMs: 119_999 };
  expect(aboardIds(self, members)).toEqual(["e", A]);
  // Cut to 32 characters, the name is 31 letters and a blank; the second trim takes the blank.
  const devices = Array.from({ length: 14 }, (__, i) => ({
    id: `${i}`,
    name: `${"n".repeat(31)} more`,
    kind: " iPad ",
  }));
  const told = publishableCrew(devices, ["1"]);
  expect(told).toHaveLength(12);
  expect(told[1]).toEqual({ device: "1", name: "n".repeat(31), kind: "iPad", aboard: true });
});

it.each([
  ["hears the boat's GPS itself", {}, 5000],
  ["has it from the crew, wherever it is", { position: { deviceId: A, name: "", heard: 0 } }, null],
])("knows of a computer that it is aboard when it %s", (_, sources, ageMs) => {
  const snapshot = { position: { lat: 50, lon: 10, time: 1000 } } as never;
  expect(aboardFixAgeMs(null, { snapshot, sources }, 6000)).toBe(ageMs);
});

describe("the server's word on the boat", () => {
  const state = { at: 1000, requests: [], owner: null, start: 7, revision: 3, viewed_until: 31_000 };
  const held = () => {
    const control = new ServiceControl();
    control.scope({ account: "a", vessel: "v", device: A, backend: "b", crew: "c" });
    control.recording = true;
    return control;
  };

  it("counts for a while, whatever the clocks say", () => {
    const control = held();
    // An undefined owner is neither null nor text: the state is refused and a read stays due at
    // once.
    expect([control.accept({ ...state, owner: undefined }, 0), control.readDue(0)]).toEqual([false, true]);
    expect(control.accept(state, 50)).toBe(true);
    // 31,000 - 1000 is 30,000 ms on the server's clock; counted from arrival at 50, `viewed` ends
    // at 30,050. The start lasts 360,000 ms from arrival, and the revision outlives both.
    expect(control.view(30_049)).toMatchObject({ viewed: true, start: 7, revision: 3 });
    expect(control.view(30_050)).toMatchObject({ viewed: false, start: 7 });
    expect(control.view(360_050)).toEqual({
      ...{ account: "a", vessel: "v", start: null, viewed: false, revision: 3, publishes: false },
    });
    // 398,000 ms are granted here, but one answer counts for 60,000 at most.
    control.accept({ ...state, at: 2000, viewed_until: 400_000 }, 0);
    expect([control.view(59_999).viewed, control.view(60_000).viewed]).toEqual([true, false]);
  });

  it("is not asked in every step when the server's clock was set back", () => {
    const control = held();
    control.accept(state, 0);
    // The older `at` leaves revision 3 in place, yet the answer is true and the next read moves to
    // 240,000.
    expect(control.accept({ ...state, at: 500, revision: 9 }, 120_000)).toBe(true);
    expect([control.readDue(120_001), control.view(120_001).revision]).toEqual([false, 3]);
  });

  it("comes by itself only for this device of this boat", () => {
    const control = held();
    const push = (stream: string) => control.event({ v: 1, family: "boat", stream, data: state }, 0);
    push(`v:${B}`);
    expect(control.data).toBeNull();
    push(`v:${A}`);
    expect(control.data).toEqual(state);
  });
});
