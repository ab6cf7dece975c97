/*
 * Runs the loop against a fake phone and a fake core, both built on the variables below. A test
 * sets `onStep`, hands in inputs as the program would, and then looks at what was stepped, logged,
 * stored, taped or set as timer. Time stands still unless a test or a step moves `m`. A second
 * `open` in the same test plays the engine that follows the first: it shares the store and the
 * rows, and knows of the old loop only by the carry and the death it is given.
 */
import { beforeEach, describe, expect, it } from "vitest";
import type { CoreInput } from "../watch/input.ts";
import type { CoreRequest, Persist } from "../watch/request.ts";
import type { CoreOutput, CoreSnapshot, WatchCore } from "../watch/watchState.ts";
import { type NativeLoop, nativeLoop } from "./nativeLoop.ts";
import { type NativeLoopIo, SNAPSHOT_KV, TURN_RECEIVE, TURN_START, TURN_TICK } from "./nativeLoopIo.ts";

let m: number;
let store: Map<string, string>;
let rows: Record<string, unknown>[];
let stepped: CoreInput[];
let tapes: [string, string | null, string | null][];
let timer: number;
/**
 * By the kind of the request. A kind that is not in it was performed.
 */
let answers: Map<string, string>;
let durable: string | null;
/** What the core does with its next input, beside noting it. */
let onStep: (input: CoreInput) => { readonly requests?: CoreRequest[]; readonly persist?: Persist; wakeAt?: number };

const io: NativeLoopIo = {
  log: (row) => rows.push(JSON.parse(row)),
  perform: (request) => answers.get(JSON.parse(request).kind) ?? null,
  random: (count) => new Uint8Array(count),
  kvGet: (key) => store.get(key) ?? null,
  kvPut: (key, value) => {
    if (value === null) store.delete(key);
    else store.set(key, value);
    return true;
  },
  // Both clocks follow `m`, so the wall clock never jumps against the monotonic one.
  wall: () => 1_750_000_000_000 + m,
  mono: () => m,
  zone: () => 120,
  tape: (...entry) => tapes.push(entry),
  // Gives the same answer at each call until the test changes it, so a test that wants the news
  // told once sets it back to null.
  durable: () => durable,
  state: () => {},
  output: () => {},
  page: () => {},
  timer: (delayMs) => {
    timer = delayMs;
  },
};

/**
 * Counts on from the snapshot, or from 0 without one. The step count "?" stands for a snapshot
 * that parses but that a core cannot start from.
 */
function makeCore(_config: object, snapshot: unknown): WatchCore {
  if (Object(snapshot).stepCount === "?") throw new TypeError("not a number");
  let stepCount = (snapshot as CoreSnapshot | null)?.stepCount ?? 0;
  return {
    step: (input) => {
      stepped.push(input);
      stepCount += 1;
      const { requests = [], persist = false, wakeAt = null } = onStep(input);
      const state = { version: "1", stepCount, lastInputKind: input.kind, lastMonotonicMs: m };
      const output: CoreOutput = {
        state,
        sound: null,
        alarm: null,
        watchLine: "",
        liveness: null,
        requests,
        log: [],
        persist,
        wakeAt,
      };
      return output;
    },
    snapshot: () => ({ version: "1", stepCount, lastInputKind: null, lastMonotonicMs: m, lang: "en" }) as CoreSnapshot,
  };
}

const open = (carry: string | null = null, death: object | null = null) =>
  nativeLoop(io, carry, death && JSON.stringify(death), makeCore);
/**
 * Both clocks of an entry are those of this call, so move `m` first for a later receipt. The
 * text's length serves as its bytes because the inputs here are plain ASCII.
 */
const entries = (...raws: object[]) =>
  JSON.stringify(raws.map((raw) => [raw, 1_750_000_000_000 + m, m, JSON.stringify(raw).length]));
const command = (type: string) => ({ kind: "command", cmd: { type } });
const said = (kind: string) => rows.filter((row) => row.kind === kind);
/**
 * Empties the list, so a call tells only what was stepped since the one before. A command goes by
 * its type, and an input with an event by that event.
 */
const kinds = () => stepped.splice(0).map(({ kind, cmd, event }) => cmd?.type ?? event ?? kind);
/** Calls the loop as a phone's program does, until there is nothing more to do. */
function drain(loop: NativeLoop, raws = "[]", flags = 0): number {
  // Only the first call has the inputs and flags. The repeats stop at 0 and also at 2, and an
  // error goes through to the test.
  let answer = loop.drain(raws, flags);
  while (answer === 1) answer = loop.drain("[]", 0);
  return answer;
}

/** The page is told a quarter of a second later, which is the earliest deadline until then. */
function tellPage(loop: NativeLoop): void {
  m += 250;
  drain(loop, "[]", TURN_TICK);
}

beforeEach(() => {
  m = 1000;
  store = new Map();
  rows = [];
  stepped = [];
  tapes = [];
  // Equal neither to a delay nor to -1, so a test cannot pass on a timer that the loop did not
  // set.
  timer = Number.NaN;
  answers = new Map();
  durable = null;
  onStep = () => ({});
});

it("starts with a wake, keeps the inputs that came with it, and sets the timer for what the core asked", () => {
  onStep = () => ({ wakeAt: 5000 });
  const loop = open();
  // On a start the loop drops TURN_RECEIVE, so the wake is stepped at once. The command waits in
  // the loop, which is why the answer is 1.
  expect(loop.drain(entries(command("a")), TURN_START | TURN_RECEIVE)).toBe(1);
  expect(kinds()).toEqual(["wake"]);
  drain(loop, entries(command("b")));
  // What was held back goes before what is handed in now.
  expect(kinds()).toEqual(["a", "b"]);
  tellPage(loop);
  // `m` is 1250 by now, and 5000 - 1250 = 3750.
  expect(timer).toBe(3750);
  m = 5000;
  drain(loop, "[]", TURN_TICK);
  expect(kinds()).toEqual(["wake"]);
  onStep = () => ({});
  m = 6000;
  drain(loop, "[]", TURN_TICK);
  // No deadline is left once a step asks for no wake, so the loop rests.
  expect([loop.drain("[]", 0), timer]).toEqual([0, -1]);
});

it.each([
  [5000, false],
  [5001, true],
])("a step of %i ms replaces the engine: %s", (ms, isOver) => {
  const loop = open();
  drain(loop, "[]", TURN_START);
  // The step itself moves the clock. The loop reads it before and after, and so measures exactly
  // `ms`.
  onStep = () => {
    m += ms;
    return { persist: "durable" };
  };
  expect(loop.drain(entries(command("slow")), 0)).toBe(isOver ? 2 : 1);
  // Nothing was stored before, so the key shows whether this step's snapshot was kept. The check
  // that finds a step too long answers before it writes one.
  expect(store.has(SNAPSHOT_KV)).toBe(!isOver);
  expect(said("watch-core-watchdog")).toHaveLength(isOver ? 1 : 0);
});

it("goes on in a new engine with every input but the one that ended the old one", () => {
  const old = open();
  drain(old, "[]", TURN_START);
  onStep = ({ cmd }) => {
    if (cmd?.type === "bad") throw new RangeError("stack");
    return { wakeAt: 9000 };
  };
  const raws = entries(command("good"), { kind: "net", online: true }, command("bad"), command("later"));
  expect(() => drain(old, raws)).toThrow("stack");
  // Throws away what the old core stepped, so that the list below is the new core's alone.
  kinds();
  // The old loop must still answer `failed` and `carry` after its core has thrown.
  const failed = old.failed();
  expect(JSON.parse(failed).cmd.type).toBe("bad");
  const next = open(old.carry(), { reason: "throw", error: "RangeError: stack", failed });
  // The failed input is taped by the new loop while it opens, with the error and without an
  // output.
  expect(tapes.at(-1)).toEqual([failed, null, "RangeError: stack"]);
  drain(next, "[]", TURN_START);
  // "good" was settled in the old engine and is not told twice, and "bad" is left out so that it
  // cannot end the new engine too.
  expect(kinds()).toEqual(["wake", "net", "later"]);
  expect(said("watch-core-restart")).toHaveLength(1);
  tellPage(next);
  // 9000 - 1250, as the page was told at 1250.
  expect(timer).toBe(7750);
});

it("takes a call that rang in an engine before it when the phone's own screen answers it", () => {
  onStep = ({ cmd }) => (cmd?.type === "ring" ? { requests: [{ kind: "ring", call: { id: "c", name: "Ada" } }] } : {});
  const old = open();
  drain(old, "[]", TURN_START);
  drain(old, entries({ kind: "power", anchor: true }, command("ring")));
  // The ringing call is known to the new engine only through the carry.
  const next = open(old.carry());
  drain(next, "[]", TURN_START);
  kinds();
  drain(next, entries({ kind: "command", cmd: { type: "call.event", event: "answer", id: "c", handle: 1 } }));
  // A phone stays awake for a call.
  expect(kinds()).toEqual(["crew.call-answer", "power"]);
});

// The columns are the stored snapshot, the carry and the number of losses logged. A null snapshot
// makes the store itself throw. The carry with "queue":7 parses as a record, so it fails only when
// the opening tries its fields.
it.each([
  ["the store", null, null, 1],
  ["a snapshot", '{"stepCount":', null, 1],
  ["what the snapshot means", '{"stepCount":"?"}', null, 1],
  ["a carry", "{}", '{"queue":[', 1],
  ["a carry of another build", "{}", '{"queue":7}', 1],
  ["nothing", "{}", null, 0],
])("watches on when it cannot read %s", (_, snapshot, carry, lost) => {
  if (snapshot !== null) store.set(SNAPSHOT_KV, snapshot);
  else store.get = () => expect.unreachable("a bad sector");
  drain(open(carry), entries(command("a")), TURN_START);
  expect(kinds()).toEqual(["wake", "a"]);
  expect(said("watch-core-shell-lost")).toHaveLength(lost);
});

describe("of the program's inputs", () => {
  it("names those that never reach the core, and keeps the page's positions out while the phone watches", () => {
    const loop = open();
    drain(loop, "[]", TURN_START);
    const page = { kind: "page", input: { kind: "fix", lat: 1, lon: 2 } };
    // The first position comes before the phone watches and is stepped, the second comes after and
    // is dropped. A page's command still passes.
    drain(loop, entries(page, { kind: "power", anchor: true }, page, { kind: "page", input: command("anchor.raise") }));
    drain(loop, entries({ kind: "rejected", inputKind: "tide", bytes: 600_000 }));
    // A list, so the loop takes it, but neither of its two elements is an entry. Each is rejected
    // by itself.
    drain(loop, "[[3], 4]");
    expect(kinds().slice(1)).toEqual(["fix", "power", "anchor.raise"]);
    expect(said("watch-core-input-rejected").map(({ reason, inputKind }) => reason ?? inputKind)).toEqual([
      "tide",
      "malformed",
      "malformed",
    ]);
  });

  it("connects the instruments, and hands their sentences to the core", () => {
    const loop = open();
    const requests: Record<string, unknown>[] = [];
    const perform = (request: string) => {
      requests.push(JSON.parse(request));
      return null;
    };
    const listening = nativeLoop({ ...io, perform }, null, null, makeCore);
    drain(loop, "[]", TURN_START);
    drain(listening, entries({ kind: "stream", op: "start", transport: "tcp", host: "10.0.0.5" }), TURN_START);
    // The stream's id is chosen inside the loop, so it has to be read from the open request before
    // the program's answers can name it.
    const sid = requests.find(({ op }) => op === "open")?.sid;
    const b64 = Buffer.from("$SDDPT,7.4,0.5*7B\r\n").toString("base64url");
    drain(listening, entries({ kind: "stream", op: "opened", sid }, { kind: "stream", op: "bytes", sid, b64 }));
    expect(kinds()).toContain("nmea-batch");
    const ofStreams = requests.filter(({ kind }) => kind !== "call-notify");
    // A state with a comment is shown by that comment. The first state has no word of its own and
    // shows as its kind. The start named no port, and 10110 was filled in.
    expect(ofStreams.map(({ kind, comment }) => comment ?? kind)).toEqual([
      "instrument-state",
      "stream",
      "connected: 10.0.0.5:10110",
      "instrument-line",
    ]);
  });
});

it("names requests that the phone does not know or cannot perform, and tells the core of a store that fails", () => {
  answers = new Map([
    ["speak", "?"],
    ["ring", "no player"],
  ]);
  onStep = ({ kind }) => (kind === "command" ? { requests: [{ kind: "speak" }, { kind: "ring" }] } : {});
  const loop = open();
  drain(loop, "[]", TURN_START);
  durable = "disk full";
  // One turn alone, so that a single step sees the news. The storage input it leads to waits in
  // the loop and is stepped by the `drain` below.
  loop.drain(entries(command("a")), 0);
  durable = null;
  drain(loop);
  durable = "1";
  loop.drain(entries(command("b")), 0);
  durable = null;
  drain(loop);
  expect(kinds().slice(1)).toEqual(["a", "storage-failed", "b", "storage-kept"]);
  expect(said("watch-core-request-unknown")[0]).toMatchObject({ request: "speak" });
  expect(said("watch-core-request-failed")[0]).toMatchObject({ request: "ring", error: "no player" });
});

it("tells a core that writes in each step of a full store once for each input, and comes to rest", () => {
  const loop = open();
  durable = "disk full";
  let turns = 0;
  // The failure is reported after every step here. The wake's failure brings one storage-failed
  // input, and the failure of that input's own step is passed over, so the loop rests. The limit
  // of 20 turns ends the test if it does not.
  for (let flags = TURN_START; turns < 20 && loop.drain("[]", flags) === 1; flags = 0) turns += 1;
  expect(kinds()).toEqual(["wake", "storage-failed"]);
});
