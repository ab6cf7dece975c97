/*
 * Follows AIS messages from the sending side to the receiving one. AisShare gathers observations,
 * hands them out in bodies and keeps a table for late members; AisHeard turns such bodies back
 * into vessels and own numbers. Each test starts with a new share, and the receiving tests fill
 * their bodies through it.
 */
import { beforeEach, describe, expect, it } from "vitest";
import type { AisObservation } from "../../data/ais/aisTarget.ts";
import { encodeAisMessage } from "../../nmea/ais/aisEncode.ts";
import type { AisMessage } from "../../nmea/aisRecord.ts";
import { ObservationClock } from "../../time/observationClock.ts";
import { AisHeard } from "./aisHeard.ts";
import type { AisItemBody } from "./aisItem.ts";
import { AisShare } from "./aisShare.ts";

const NOW = 1_750_000_000_000;

const shipAt = (mmsi: number, lat = 50, more: Partial<AisMessage> = {}): AisMessage => ({
  messageType: 1,
  mmsi,
  own: false,
  position: { lat, lon: -2, cls: "A", sog: 10, cog: 90, status: 0 },
  ...more,
});

/** As it came by radio. */
const heard = (message: AisMessage, time = NOW): AisObservation => {
  const [raw] = encodeAisMessage(message);
  return { message: { ...message, receivedAt: time, ...(raw && { raw }) }, time, uncertaintyMs: 5 };
};

/**
 * For each body, the number of messages and of own numbers.
 */
const sizes = (bodies: readonly AisItemBody[]) => bodies.map(({ m, o }) => [m.length, o?.length ?? 0]);

let share: AisShare;
beforeEach(() => {
  share = new AisShare();
});

describe("what is heard aboard", () => {
  it("goes out once, in bodies of 48, the own numbers with the first", () => {
    for (let i = 0; i < 100; i += 1) share.add(heard(shipAt(211_000_000 + i)), 1000 + i);
    // Same ship, same time, same payload: the key is known, so this adds nothing to the hundred.
    share.add(heard(shipAt(211_000_000)), 2000);
    for (let i = 1; i <= 9; i += 1) share.add({ message: { messageType: 0, mmsi: i, own: true }, time: NOW }, 2000);
    // The wait counts from the first thing that arrived, not from the last.
    expect(share.due()).toBe(1000);
    const bodies = share.take();
    expect(sizes(bodies)).toEqual([
      [48, 8],
      [48, 0],
      [4, 0],
    ]);
    // Nine own numbers came and eight are kept, so number 1, the oldest, has gone.
    expect(bodies[0]?.o?.[0]).toEqual({ t: NOW, u: 0, i: 2 });
    expect([share.due(), share.take()]).toEqual([null, []]);
    // One millisecond later makes another key, so the same report goes out again.
    share.add(heard(shipAt(211_000_000), NOW + 1), 3000);
    expect(sizes(share.take())).toEqual([[1, 0]]);
  });

  it("goes out without a message where only an own number is known, and as a message where there is one", () => {
    share.add({ message: { messageType: 0, mmsi: 7, own: true }, time: NOW }, 0);
    expect(share.take()).toEqual([{ m: [], o: [{ t: NOW, u: 0, i: 7 }] }]);
    share.add(heard(shipAt(7, 50, { own: true })), 0);
    expect(share.take()).toMatchObject([{ m: [{ o: true, t: NOW, u: 5 }] }]);
  });

  it("is kept for a late member: the last of each kind from every vessel, for seven minutes", () => {
    const partB = {
      messageType: 24,
      mmsi: 5,
      own: false,
      raw: { payload: "H000005T>rjnpoh00000000001H0", fill: 2, channel: "A" },
    };
    // The seventh character holds bits 36 to 41, and the part number is bits 38 and 39: "5" is
    // 000101 and gives part 1, "1" is 000001 and gives part 0. The two parts thus have slots of
    // their own and do not replace each other.
    const partA = { ...partB, raw: { ...partB.raw, payload: "H000001T>rjnpoh00000000001H0" } };
    share.add(heard(shipAt(1)), 0);
    share.add(heard(shipAt(2)), 1000);
    share.add(heard(shipAt(1, 51), NOW + 5), 2000);
    for (const message of [partA, partB]) share.add({ message, time: NOW }, 3000);
    // Taking empties what waits but leaves the table for late members as it is.
    share.take();
    // Ship 2 was heard at 1000, so at 421,000 it is exactly 420,000 ms old and still offered; one
    // millisecond later it is dropped. Ship 1 counts once, with its newer report from 2000.
    expect(sizes(share.table(421_000))).toEqual([[4, 0]]);
    expect(sizes(share.table(421_001))).toEqual([[3, 0]]);
    expect(share.table(421_001)[0]?.m[0]?.t).toBe(NOW + 5);
  });
});

describe("what a crew member hears", () => {
  const clock = new ObservationClock();
  // Ties monotonic 0 to NOW, so the views below at 1000 are one second after receipt.
  clock.discipline(NOW, 0, 10);
  const relayed = (...observations: AisObservation[]): unknown => {
    for (const observation of observations) share.add(observation, 0);
    // The trip through JSON gives the receiver plain data, as a body that has travelled would be.
    // Only the first body is used, which is enough for a few messages.
    return JSON.parse(JSON.stringify(share.take()[0]));
  };

  it("is the same picture here, without the boat's own transponder", () => {
    const member = new AisHeard();
    member.take(relayed(heard(shipAt(1)), heard(shipAt(2, 50, { own: true }))));
    expect(member.view(1000, clock)).toMatchObject([{ mmsi: 1, lat: 50, lon: -2, sog: 10, cog: 90, cls: "A" }]);
    expect(member.view(1000, clock)[0]).not.toHaveProperty("source");
    // Number 2 was never listed in `o`; the store learns it from the message marked as own.
    expect(member.identities(1000, clock)).toEqual([{ mmsi: 2, time: NOW, uncertaintyMs: 5 }]);
    expect([member.view(700_000, clock), member.identities(700_000, clock)]).toEqual([[], []]);
    const unset = new ObservationClock();
    expect([member.view(0, unset), member.identities(0, unset)]).toEqual([[], []]);
  });

  it("is taken entry by entry: a bad one costs no other", () => {
    const member = new AisHeard();
    const { m } = relayed(heard(shipAt(1))) as AisItemBody;
    const [good] = m;
    // Each entry spoils one field of a good message, so each check is met on its own.
    const bad = [{ f: 6 }, { f: 1.5 }, { t: "soon" }, { p: "not a payload" }, { p: 7 }].map((field) => ({
      ...good,
      ...field,
    }));
    // The good message comes last, so it is reached only if the bad ones are skipped. Of the own
    // numbers, MMSI 0 and the bare 5 are dropped, while the uncertainty of -1 becomes 0.
    member.take({ m: [null, ...bad, good], o: [{ t: NOW, i: 0 }, 5, { t: NOW, u: -1, i: 9 }] });
    member.take(7);
    member.take({ m: "none" });
    expect(member.view(0, clock).map(({ mmsi }) => mmsi)).toEqual([1]);
    expect(member.identities(0, clock)).toEqual([{ mmsi: 9, time: NOW, uncertaintyMs: 0 }]);
  });
});
