// A server that sends damaged messages, or makes up names without end: nothing is raised, and nothing held grows.
import { expect, test } from "vitest";
import { damaged } from "../../../test/made/damaged.ts";
import { SeededRandom } from "../../../test/made/seededRandom.ts";
import { isRecord, parseJson } from "../../json.ts";
import { BoatSignalK } from "./boatSignalK.ts";
import { SignalKMapper } from "./mapper.ts";

const T = Date.parse("2026-06-01T10:00:00Z");

/**
 * The three kinds are a greeting, an update of the own boat and the static data of another vessel.
 * They are kept as text because the damage is done to the raw message.
 */
const MESSAGES = [
  { self: "vessels.urn:mrn:imo:mmsi:230099999", timestamp: "2026-06-01T10:00:00Z" },
  {
    context: "vessels.self",
    updates: [
      {
        source: { label: "n2k", src: "3" },
        timestamp: "2026-06-01T10:00:00Z",
        values: [
          { path: "navigation.position", value: { latitude: 60, longitude: 24 } },
          { path: "navigation.speedOverGround", value: 3.5 },
          { path: "environment.depth.belowTransducer", value: 4.5 },
        ],
      },
    ],
  },
  {
    context: "vessels.urn:mrn:imo:mmsi:230000001",
    updates: [
      { $source: "ais", values: [{ path: "", value: { name: "SALTY DOG", communication: { callsignVhf: "OHAB" } } }] },
    ],
  },
].map((message) => JSON.stringify(message)) as [string, ...string[]];

test("damaged messages", () => {
  // The fixed seed makes a failing run repeatable.
  const random = new SeededRandom(3);
  const boat = new BoatSignalK({ url: "ws://boat", token: null });
  // Without this tick there is no socket, and every message below would be ignored unread.
  boat.tick(0, true, []);
  let read = 0;
  for (let m = 0; m < 50_000; m += 1) {
    const data = damaged(random.pick(MESSAGES), random, random.pick(MESSAGES));
    const news = boat.socket(m, T + m, { kind: "socket", event: "message", data }, []);
    const position = news?.snapshot.position;
    // A damaged latitude may be lost or changed, but must not come out beyond the poles.
    if (position) expect(Math.abs(position.lat)).toBeLessThanOrEqual(90);
    if (news) read += 1;
  }
  // Guards the test itself: if nearly all messages were dropped, the checks above would hold
  // without having tested much.
  expect(read).toBeGreaterThan(1000);
});

test("names without end", () => {
  const mapper = new SignalKMapper();
  for (let i = 0; i < 10_000; i += 1) {
    const now = T + i * 10;
    // Each round brings one path never seen before, one known path with text instead of a number,
    // and the bare path "self" with a new name.
    const values = [`navigation.made${i}`, "navigation.speedOverGround", "self"].map((path) => ({
      path,
      value: `urn:made:${i}`,
    }));
    // Without a context the update counts for the own boat; the other context is a new vessel in
    // each round.
    for (const context of [undefined, `vessels.urn:mrn:imo:mmsi:${230000000 + i}`]) {
      // Two stamps of each source, so that its clock is learned.
      for (const at of [now, now + 1]) {
        const update = { $source: `source${i}`, timestamp: new Date(at).toISOString(), values };
        // JSON.stringify leaves out an undefined context, so that message really has none.
        const message: unknown = parseJson(JSON.stringify({ context, updates: [update] }));
        if (isRecord(message)) mapper.accept(message, now);
      }
    }
  }
  // Ten thousand made-up paths went to the own boat, and next to none may be kept.
  expect(mapper.self.size).toBeLessThan(20);
  expect(mapper.selfContexts.size).toBeLessThanOrEqual(64);
  expect(mapper.vessels.size).toBeLessThanOrEqual(512);
  for (const clocks of [mapper.clocks, mapper.vesselClocks]) {
    // Both sets of clocks met 10 000 source names. Beyond 1024 the source heard longest ago is
    // dropped.
    expect(clocks.sources.size).toBeLessThanOrEqual(1024);
    // The remembered stamps are cleared as a whole when 16 384 are held, just before the next is
    // added, so the size never passes that number.
    expect(clocks.seen.size).toBeLessThanOrEqual(16_384);
  }
});
