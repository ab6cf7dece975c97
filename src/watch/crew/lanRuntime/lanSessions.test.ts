/*
 * Runs `LanSessions` against a made-up socket, sink and clock, and compares what reached them. The
 * socket and the sink only append to arrays, so each test reads off which bytes were written,
 * which sockets were closed and which lines were taken. The hook builds everything anew and sets
 * the clock to 0, so no connection or record count passes from one test to the next. Time moves
 * only when a test sets `now`.
 */
import { beforeEach, describe, expect, it } from "vitest";
import { b64url } from "../../../bytes.ts";
import { KEEPALIVE, LIMITS, lineRecord } from "./lanRecord.ts";
import { LanSessions } from "./lanSessions.ts";

let now: number;
let taken: string[];
let written: string[];
let closed: string[];
let sessions: LanSessions;

beforeEach(() => {
  now = 0;
  taken = [];
  written = [];
  closed = [];
  sessions = new LanSessions({
    socket: {
      write: (cid, bytes) => written.push(`${cid} ${bytes.length}`),
      close: (cid) => closed.push(cid),
    },
    sink: (line, from) => {
      taken.push(`${from} ${line}`);
      // Thrown after the line was noted, so a test sees both that it arrived and that the records
      // behind it still do.
      if (line === "AAAA") throw new Error("not a line of this crew");
    },
    now: () => now,
  });
});

const recordOf = (line: string): Uint8Array => {
  const record = lineRecord(line);
  if (record === undefined) throw new Error(`no line: ${line}`);
  return record;
};
const bytes = (...records: Uint8Array[]) => Uint8Array.from(records.flatMap((record) => [...record]));

// "abcd" decodes to three bytes, hence the head 0, 3. Five characters cannot be base64url, and the
// last case is one byte over the limit.
it.each([
  ["abcd", [0, 3, 0x69, 0xb7, 0x1d]],
  ["", undefined],
  ["ab==", undefined],
  ["a+b/", undefined],
  ["abcde", undefined],
  [b64url(new Uint8Array(LIMITS.maxRecord + 1)), undefined],
])("makes a record of %.10s or refuses it", (line, record) => {
  expect(lineRecord(line)).toEqual(record && Uint8Array.from(record));
});

describe("reading", () => {
  it("hands over whole records, however the network cuts them", () => {
    sessions.admit("a", "::ffff:10.0.0.2");
    const stream = bytes(recordOf("abcd"), KEEPALIVE, recordOf("AAAA"), recordOf("efgh"), recordOf("ijkl"));
    // The cuts fall in the first head, in the first body, just behind the third record (5 + 2 + 5
    // = 12), in the next head, and at the end, where an empty chunk follows. Five rounds of four
    // lines stay below the 40 that an address may send.
    for (const cut of [1, 4, 12, 13, stream.length]) {
      sessions.feed("a", stream.subarray(0, cut));
      sessions.feed("a", stream.subarray(cut));
      expect(taken.splice(0)).toEqual(["abcd", "AAAA", "efgh", "ijkl"].map((line) => `10.0.0.2 ${line}`));
    }
    sessions.feed("stranger", stream);
    expect(taken).toEqual([]);
  });

  it("ends a connection whose record is too long, and reads nothing behind it", () => {
    sessions.admit("a", "10.0.0.2");
    // The head 64, 1 announces 64 * 256 + 1 = 16385 bytes, one more than a record may have.
    sessions.feed("a", bytes(recordOf("abcd"), Uint8Array.of(64, 1), recordOf("efgh")));
    expect([taken, closed, sessions.count]).toEqual([["10.0.0.2 abcd"], ["a"], 0]);
  });

  it("takes only so much from each address and from all strangers together", () => {
    const talk = (address: string, count = 401) => {
      sessions.admit(address, address);
      for (let i = 0; i < count; i += 1) sessions.feed(address, recordOf("abcd"));
      return taken.splice(0).length;
    };
    sessions.trust("10.0.0.9");
    // Three strangers with 40 each use up the 120 for all strangers, so the fourth gets nothing.
    // The crew address has its own 400 and does not draw on them.
    expect(["1", "2", "3", "4", "10.0.0.9"].map((address) => talk(address))).toEqual([40, 40, 40, 0, 400]);
    now = LIMITS.windowMs;
    expect(talk("4")).toBe(40);
  });
});

it("makes room for new sockets, and writes on the newest to an address", () => {
  for (const cid of ["a", "b", "c"]) sessions.admit(cid, "10.0.0.2");
  expect(closed).toEqual(["a"]);
  expect(sessions.send("::ffff:10.0.0.2", KEEPALIVE)).toBe(true);
  expect(sessions.send("10.0.0.3", KEEPALIVE)).toBe(false);
  for (let i = 0; i < 7; i += 1) sessions.admit(`d${i}`, `10.0.1.${i}`);
  // The seventh of these makes nine connections, and "b" goes as the oldest stranger.
  expect([written, closed, sessions.count]).toEqual([["c 2"], ["a", "b"], 8]);
  sessions.ended("c");
  sessions.closeAll();
  // "c" was ended by the host and is not closed again: two earlier ones and seven here make nine.
  expect([closed.length, sessions.has("10.0.0.2")]).toEqual([9, false]);
});

it("keeps the crew's sockets while strangers open any number", () => {
  for (const address of ["10.0.0.2", "10.0.0.3"]) sessions.trust(address);
  sessions.admit("ada", "10.0.0.2");
  sessions.admit("ben", "::ffff:10.0.0.3");
  for (let i = 0; i < 50; i += 1) sessions.admit(`s${i}`, `10.0.1.${i}`);
  expect([sessions.has("10.0.0.2"), sessions.has("10.0.0.3"), sessions.count]).toEqual([true, true, 8]);
  // The first six newcomers push out the six strangers left. With only crew open the oldest goes,
  // "ada" and then "ben".
  for (let i = 4; i < 12; i += 1) {
    sessions.trust(`10.0.0.${i}`);
    sessions.admit(`c${i}`, `10.0.0.${i}`);
  }
  expect([closed.at(-1), sessions.count]).toEqual(["ben", 8]);
});
