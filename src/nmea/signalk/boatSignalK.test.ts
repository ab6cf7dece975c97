/*
 * Drives the Signal K stream without a network or a real clock. The tests hand in monotonic times,
 * wall times and socket events, and look at the requests that come back, the state, the next due
 * time and the news read from messages. A tick must ask for a socket before events count, since
 * events without one are ignored. Further tests cover the link's parsing, the slowing retries, a
 * change of server and a change of the device's clock.
 */
import { expect, test } from "vitest";
import type { CoreRequest } from "../../watch/request.ts";
import { BoatSignalK, parseBoatLink, streamUrl } from "./boatSignalK.ts";

const LINK = { url: "ws://boat.local:3000/signalk/v1/stream", token: null };
const T = Date.parse("2026-06-01T10:00:00Z");

/** A stream under a made-up clock, and what it asks of its host. */
function streamOf(link = parseBoatLink(LINK)) {
  const boat = new BoatSignalK(link);
  // Each call gets a list of its own, so a test sees just the operations that this one step asked
  // for.
  const asked = (act: (requests: CoreRequest[]) => void): string[] => {
    const requests: CoreRequest[] = [];
    act(requests);
    return requests.map((request) => `${request.op}`);
  };
  return {
    boat,
    tick: (m: number, wanted = true) => asked((requests) => boat.tick(m, wanted, requests)),
    event: (m: number, event: string, more = {}) =>
      asked((requests) => boat.socket(m, T + m, { kind: "socket", event, ...more }, requests)),
    // Wall time runs along with monotonic time from T. Only the news comes back here; requests are
    // dropped.
    hear: (m: number, message: unknown, data = JSON.stringify(message)) =>
      boat.socket(m, T + m, { kind: "socket", event: "message", data }, []),
  };
}

test("the user's server", () => {
  expect(parseBoatLink({ url: " wss://boat/stream ", token: "", selfContext: "urn:a" })).toEqual({
    url: "wss://boat/stream",
    token: null,
    selfContext: "vessels.urn:a",
  });
  // A query is refused because streamUrl appends its own. The others have a user name, another
  // scheme, no host, a space, or are no text.
  for (const url of ["ws://boat?x", "ws://me@boat", "http://boat", "ws://", "ws://a b", 3]) {
    expect(parseBoatLink({ url })).toBeNull();
  }
  expect(streamUrl({ ...LINK, token: "a b" })).toBe(`${LINK.url}?subscribe=none&token=a%20b`);
  // encodeURIComponent throws on half a surrogate pair, so it is replaced by U+FFFD first, whose
  // UTF-8 bytes are EF BF BD.
  expect(streamUrl({ ...LINK, token: "\ud800" })).toMatch(/token=%EF%BF%BD$/);
});

test("subscribes once open, and reads", () => {
  const { boat, tick, event, hear } = streamOf();
  expect([boat.state, boat.due(true)]).toEqual(["connecting", null]);
  expect(tick(0)).toEqual(["open"]);
  // The socket was asked for at 0 and still counts as alive at 15 000, so the step is due one
  // millisecond later.
  expect(boat.due(true)).toBe(15_001);
  const requests: CoreRequest[] = [];
  boat.socket(5, T, { kind: "socket", event: "open" }, requests);
  expect(requests.map(({ data }) => JSON.parse(`${data}`))).toMatchObject([
    {
      context: "vessels.self",
      subscribe: [{ path: "navigation.*" }, { path: "environment.*" }, { path: "steering.*" }],
    },
    { context: "vessels.*" },
  ]);
  // Once open, the silence limit holds instead: 5 + 30 000 + 1.
  expect([boat.state, boat.due(true), tick(6)]).toEqual(["connected", 30_006, []]);

  // The server's clock runs two and a half minutes late.
  const stamp = (m: number) => new Date(T + m - 150_000).toISOString();
  // A greeting holds no values and so gives no news, but it teaches the mapper the boat's own
  // context and the server's offset of -150 000 ms.
  expect(hear(100, { name: "server", self: "vessels.urn:mrn:imo:mmsi:230099999", timestamp: stamp(100) })).toBeNull();
  const update = {
    timestamp: stamp(200),
    values: [{ path: "navigation.position", value: { latitude: 60, longitude: 24 } }],
  };
  const news = hear(200, { context: "vessels.urn:mrn:imo:mmsi:230099999", updates: [update] });
  // The stamp of T + 200 - 150 000 is moved by the greeted offset back to T + 200.
  expect(news?.snapshot.position).toMatchObject({ lat: 60, lon: 24, time: T + 200 });
  expect(news?.ais).toEqual([{ mmsi: 230099999, own: true, t: (T + 200) / 1000 }]);
  // The offset is told in whole minutes: -2.5 is rounded to -2, which is -120 000 ms.
  expect(boat.clockOffMs(T)).toBe(-120_000);
  expect(event(300, "closed")).toEqual([]);
  expect(tick(300, false)).toEqual([]);
});

test("of many messages at once each vessel is told once, with all that they said of her", () => {
  const { boat, tick, event } = streamOf();
  tick(0);
  event(0, "open");
  const told = (mmsi: number, path: string, value: unknown) =>
    JSON.stringify({ context: `vessels.urn:mrn:imo:mmsi:${mmsi}`, updates: [{ values: [{ path, value }] }] });
  const position = "navigation.position";
  const more = [
    told(230000002, position, { latitude: 61, longitude: 25 }),
    told(230000001, "name", "ANN"),
    told(230000001, position, { latitude: 60.1, longitude: 24 }),
  ];
  const data = told(230000001, position, { latitude: 60, longitude: 24 });
  // The first vessel stays in front because she was mentioned first, yet shows her latest
  // position. Her name came in a message between the two positions and is kept.
  expect(boat.socket(1, T, { kind: "socket", event: "message", data, more }, [])?.ais).toMatchObject([
    { mmsi: 230000001, lat: 60.1, name: "ANN" },
    { mmsi: 230000002, lat: 61 },
  ]);
});

test("a server that never opens, or falls silent, is tried again ever more slowly", () => {
  const { boat, tick, event, hear } = streamOf();
  tick(0);
  expect(tick(15_000)).toEqual([]);
  expect(tick(15_001)).toEqual(["close"]);
  // The first failure costs a wait of 1000 ms from 15 001.
  expect([boat.state, boat.linkProblem, boat.due(true)]).toEqual(["disconnected", "unreachable", 16_001]);
  expect(tick(16_000)).toEqual([]);

  let m = 16_001;
  const delays = Array.from({ length: 6 }, () => {
    expect(tick(m)).toEqual(["open"]);
    event(m, "closed");
    const delay = (boat.due(true) ?? 0) - m;
    m += delay;
    return delay;
  });
  // These are the waits after the second to the seventh failure, as the first was the timeout
  // above. Doubling would give 32 000 for the sixth, which is cut to 30 000.
  expect(delays).toEqual([2000, 4000, 8000, 16_000, 30_000, 30_000]);

  tick(m);
  event(m, "open");
  // An open socket alone does not clear the problem; the first readable message does, and it also
  // resets the count of failures.
  expect(boat.linkProblem).toBe("unreachable");
  hear(m, {});
  expect(boat.linkProblem).toBeNull();
  // Too long to be taken, but a sign of life.
  expect(hear(m + 20_000, null, " ".repeat(65_537))).toBeNull();
  expect(tick(m + 50_000)).toEqual([]);
  expect(tick(m + 50_001)).toEqual(["close"]);
  // The oversized message at m + 20 000 moved the deadline to m + 50 000. The count had been
  // reset, so the wait is 1000 ms again.
  expect(boat.due(true)).toBe(m + 51_001);
});

// The status must stand as a word of its own, so 4010 does not count as 401. An error that is not
// a string is never searched.
test.each([
  ["Unexpected server response: 401", "refused"],
  ["403 Forbidden", "refused"],
  ["code 4010", "unreachable"],
  [{ toString: 1 }, "unreachable"],
])("closed with %j: %s", (error, problem) => {
  const { boat, tick, event } = streamOf();
  tick(0);
  event(1, "closed", { error });
  expect(boat.linkProblem).toBe(problem);
});

test("another link starts afresh at once, the same one changes nothing", () => {
  const { boat, tick, event, hear } = streamOf();
  tick(0);
  event(0, "open");
  const heading = { updates: [{ values: [{ path: "navigation.headingTrue", value: 1 }] }] };
  expect(hear(0, heading)?.snapshot.heading).toBeDefined();
  // Links are compared by their contents, so a copy is the same link.
  expect(boat.setLink({ ...LINK })).toBe(false);
  expect(tick(1)).toEqual([]);
  expect(boat.setLink({ ...LINK, token: "t" })).toBe(true);
  // The change also drops any retry wait, so a single tick closes the old socket and asks for the
  // new one.
  expect(tick(1)).toEqual(["close", "open"]);
  event(2, "open");
  const depth = { updates: [{ values: [{ path: "environment.depth.belowKeel", value: 1 }] }] };
  // The heading came from the old connection, and its snapshot was emptied before the new one
  // opened.
  expect(hear(2, depth)?.snapshot.heading).toBeUndefined();
  expect(boat.setLink(null)).toBe(true);
  expect([tick(3), boat.due(true), tick(4)]).toEqual([["close"], null, []]);
});

test("what an old server said is forgotten even when the link changes between two attempts", () => {
  const { boat, tick, event, hear } = streamOf();
  tick(0);
  hear(0, { self: "vessels.urn:a" });
  event(1, "closed");
  // No socket is left to close at this point, so the forgetting has to happen when the next one is
  // asked for. The link change also lifts the wait, which would have lasted until 1001.
  boat.setLink({ url: "ws://other", token: null });
  tick(2);
  const other = { context: "vessels.urn:a", updates: [{ values: [{ path: "navigation.headingTrue", value: 1 }] }] };
  // The context was the boat's own only by word of the old server.
  expect(hear(3, other)).toBeNull();
});

test.each([-3_600_000, -5000, 5000, 3_600_000])(
  "keeps the boat's position when this device's clock is set by %d ms",
  (byMs) => {
    const { boat, tick } = streamOf();
    tick(0);
    const positionAgeMs = (m: number, wall: number) => {
      const values = [{ path: "navigation.position", value: { latitude: 60, longitude: 24 } }];
      const updates = [{ $source: "gps", timestamp: new Date(T + m - 150_000).toISOString(), values }];
      const input = { kind: "socket", event: "message", data: JSON.stringify({ updates }) };
      const position = boat.socket(m, wall, input, [])?.snapshot.position;
      return position && wall - position.time;
    };
    // The first stamp of a field teaches nothing, as its value may be old. The second has moved,
    // and so tells the 150 s by which the server is late.
    for (const m of [1000, 2000]) positionAgeMs(m, T + m);
    expect(positionAgeMs(3000, T + 3000)).toBe(0);
    boat.clocksApart(byMs);
    // The learned offset was forgotten, but the field's last stamp was not, so this one message is
    // enough to learn it anew on the changed clock.
    expect(positionAgeMs(4000, T + 4000 + byMs)).toBe(0);
  },
);
