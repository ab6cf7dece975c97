/*
 * Drives the policy of the local line with made-up facts and compares what it answers, with no
 * sockets and no real time. Each test shares one policy, a clock that stands still unless the test
 * moves it, and the wake time of the latest answer. The facts of a test build on each other, so
 * the order of its calls is part of what it checks, and so is the order of the actions in an
 * answer.
 */
import { beforeEach, describe, expect, it } from "vitest";
import { createLanPolicy, type LanAction } from "./lan.ts";

const CREW = "10.0.0.2";
const STRANGER = "10.0.0.3";

let policy: ReturnType<typeof createLanPolicy>;
let m: number;
let wakeAt: number | null;

/** What a fact makes the phone do, in short. */
function on(op: string, fields: object = {}): string[] {
  const answer = policy({ op, m, ...fields });
  wakeAt = answer.wakeAt;
  return answer.actions.map(shortly);
}

/**
 * Joins the values in the order the action was built, so a reordered object literal in the policy
 * breaks these tests. An input of kind "lan", event "state" and running true becomes "lan state
 * true"; an empty address list leaves no trace, as in "lan peers 0".
 */
function shortly(action: LanAction): string {
  if (action.op === "input") return Object.values(action.input).flat().join(" ");
  const { op, ...fields } = action;
  return [op, ...Object.values(fields)].join(" ").replace(/quillomarn-[0-9a-f]{12}\b/, "OWN");
}

beforeEach(() => {
  policy = createLanPolicy();
  m = 0;
});

describe("its life", () => {
  it("listens once, announces itself, and ends", () => {
    expect(on("stop")).toEqual([]);
    expect(on("start")).toEqual(["listen 45000"]);
    expect(on("start")).toEqual([]);
    expect(on("listening", { port: 700 })).toEqual([
      "advertise OWN _quillomarn._tcp 700",
      "multicast true",
      "running true",
      "lan state true",
    ]);
    expect(on("start")).toEqual(["lan state true"]);
    on("accepted", { cid: "a", address: CREW });
    on("found", { name: "x", host: CREW, port: 1 });
    expect(on("stop")).toEqual(["multicast false", "close a", "lan peers 0", "shutdown", "running false"]);
    expect(wakeAt).toBeNull();
    expect(on("accepted", { cid: "b", address: CREW })).toEqual(["close b"]);
  });

  it("closes a server that opens after a stop, and tells why one does not open", () => {
    on("start");
    expect(on("stop")).toEqual(["shutdown", "running false"]);
    expect(on("listening", { port: 700 })).toEqual(["shutdown"]);
    on("start");
    expect(on("listenFailed", { error: "busy" })).toEqual(["lan state false Could not open a local socket: busy"]);
  });
});

describe("while it runs", () => {
  beforeEach(() => {
    on("start");
    on("listening", { port: 700 });
  });

  it("hears crew first, connects where no socket is open, and sends there", () => {
    on("found", { name: "s", host: STRANGER, port: 2 });
    on("keep", { from: `::ffff:${CREW}` });
    on("keep", { from: "crew.local" });
    expect(on("found", { name: "c", host: CREW, port: 1 })).toEqual([`lan peers 2 ${CREW} ${STRANGER}`]);
    expect(on("send", { line: "abcd" })).toEqual([
      `connect 1 ${CREW} 1 1500 45000`,
      `connect 2 ${STRANGER} 2 1500 45000`,
    ]);
    // An empty list means nobody, unlike the missing list above, which reached both peers.
    expect(on("send", { line: "efgh", to: [] })).toEqual([]);
    // Job 1 to this address is still unanswered, so no second connect is asked for yet.
    expect(on("send", { line: "efgh", to: [CREW] })).toEqual([]);
    expect(on("connected", { job: 1, cid: "a" })).toEqual(["write a AANptx0", `connect 3 ${CREW} 1 1500 45000`]);
    // Job 1 was answered already, so a second socket for it has no taker and is closed.
    expect(on("connected", { job: 1, cid: "b" })).toEqual(["close b"]);
    expect(on("send", { line: "efgh", to: [CREW] })).toEqual(["write a AAN5-CE"]);
    expect(on("bytes", { cid: "a", b64: "AANptx0" })).toEqual([`lan line abcd ${CREW}`]);
    expect(on("bytes", { cid: "a", b64: "?" })).toEqual(["close a"]);
  });

  it("keeps connections alive, and listens for multicast ever more seldom", () => {
    on("accepted", { cid: "a", address: CREW });
    on("keep", { from: CREW });
    const windowsS: number[] = [];
    let keepalives = 0;
    // Jumps from one due time to the next, so an hour passes without waiting.
    while (m < 3_600_000 && wakeAt !== null) {
      m = wakeAt;
      for (const action of on("wake")) {
        if (action === "multicast true") windowsS.push(m / 1000);
        else if (action === "write a AAA") keepalives += 1;
      }
    }
    // The gaps are 60, 120, 240 and 480 seconds, then 900 each time: they double up to a ceiling.
    expect(windowsS).toEqual([60, 180, 420, 900, 1800, 2700, 3600]);
    // One in every 10 seconds: 3600 / 10 = 360.
    expect(keepalives).toBe(360);
    m += 20_000;
    on("wake");
    expect(on("network")).toEqual(["multicast true"]);
  });

  it("forgets strangers before crew, and the oldest of too many at one address", () => {
    on("keep", { from: CREW });
    on("found", { name: "c", host: CREW, port: 1 });
    for (let i = 0; i < 16; i += 1) on("found", { name: `s${i}`, host: `10.0.1.${i}`, port: 1 });
    // Seventeen names were found and s0 is gone already, so losing it changes nothing. Losing s1
    // then leaves 15 of 16, with crew still in front.
    expect(on("lost", { name: "s0" })).toEqual([]);
    expect(on("lost", { name: "s1" })[0]).toMatch(`lan peers 15 ${CREW} 10.0.1.2 `);
    for (const name of ["x", "y", "z"]) on("found", { name, host: STRANGER, port: 1 });
    expect(on("lost", { name: "x" })).toEqual([]);
  });
});
