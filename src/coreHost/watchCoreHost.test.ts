/*
 * Drives the host with a core whose inputs say what it shall answer, a clock moved by hand, and a
 * queue of waits that stand for writes in flight. An input is stepped at once, while its output
 * goes through the release, where it may wait for writes, has its requests performed and is
 * changed for a lost watch or an empty battery. The tests compare what the core heard with what
 * left the host, and in which order.
 */
import { expect, test } from "vitest";
import { MadeClock } from "../../test/made/madeClock.ts";
import { QUIET_OUTPUT, QUIET_SNAPSHOT } from "../../test/made/quietCore.ts";
import type { CoreInput } from "../watch/input.ts";
import { DEADMAN } from "../watch/present/deadman.ts";
import type { CoreRequest, Persist } from "../watch/request.ts";
import type { CoreOutput, WatchCore } from "../watch/watchState.ts";
import type { LeftWatch } from "./hostMessages.ts";
import { LOST_CHIME_EVERY_MS } from "./lostWatch.ts";
import { WatchCoreHost } from "./watchCoreHost.ts";

/** A core that hears inputs and answers each with what the input says. */
class MadeCore implements WatchCore {
  /**
   * Every input that reached a step, in order. Its length is also the number of steps.
   */
  readonly heard: CoreInput[] = [];

  /**
   * The input carries the wanted requests, the wish to persist and, under `made`, other parts of
   * the output. An input without them gets the quiet output.
   */
  step(input: CoreInput): CoreOutput {
    this.heard.push(input);
    const steps = this.heard.length;
    const made = input.made as Partial<CoreOutput> | undefined;
    return {
      ...QUIET_OUTPUT,
      ...made,
      state: {
        ...made?.state,
        version: "made",
        stepCount: steps,
        lastInputKind: input.kind,
        lastMonotonicMs: input.m ?? 0,
      },
      watchLine: String(input.name ?? input.event ?? input.kind),
      requests: (input.requests ?? []) as CoreRequest[],
      persist: (input.persist ?? false) as Persist,
    };
  }

  /**
   * Numbered by the steps so far, which lets a test see after which step the snapshot was taken.
   */
  snapshot() {
    return { ...QUIET_SNAPSHOT, stepCount: this.heard.length };
  }
}

/**
 * `left` is what an earlier host left behind; without it no watch is lost at the start.
 */
function madeHost(left?: LeftWatch) {
  const core = new MadeCore();
  const clock = new MadeClock();
  const emitted: [name: string, snapshotAt: number | undefined][] = [];
  const outputs: CoreOutput[] = [];
  const performed: CoreRequest[] = [];
  const waits: (Promise<void> | undefined)[] = [];
  const complaints: string[] = [];
  const host = new WatchCoreHost({
    core,
    clock,
    timers: clock,
    soon: queueMicrotask,
    emit: (output, snapshot) => {
      outputs.push(output);
      emitted.push([output.watchLine, snapshot?.stepCount]);
    },
    // An http request is answered while its output is still being released, the earliest moment
    // there is. Only notifications are handed back to stay in the output.
    perform: (requests, feed) => {
      performed.push(...requests);
      for (const { kind, id } of requests) if (kind === "http") feed({ kind: "fetched", id, name: "answer" });
      return requests.filter(({ kind }) => kind === "notify");
    },
    // Each released output takes one entry, also the outputs of steps that the host itself caused.
    // An empty queue means no writes in flight.
    durable: () => waits.shift(),
    complain: (text) => complaints.push(text),
    damage: null,
    ...(left && { left }),
  });
  const say = (name: string, more: Partial<CoreInput> = {}) => host.input({ kind: "tide", name, ...more });
  const heard = () => core.heard.map(({ name, event, kind }) => name ?? event ?? kind);
  return { host, clock, core, emitted, outputs, performed, waits, complaints, say, heard };
}

/**
 * The immediate runs after the waiting microtasks are done, so all releases and fed answers that
 * need no further timer are through.
 */
const settled = () => new Promise((resolve) => setImmediate(resolve));

test("without writes in flight an output leaves at once, with a snapshot whenever it asks to persist", () => {
  const { host, emitted, say } = madeHost();
  host.start();
  say("a", { persist: "lazy" });
  say("b");
  say("c", { persist: "durable" });
  // The wake is step 1, so `a` has the snapshot of step 2 and `c` that of step 4. Lazy and durable
  // make no difference here: only `false` withholds the snapshot.
  expect(emitted).toEqual([
    ["wake", undefined],
    ["a", 2],
    ["b", undefined],
    ["c", 4],
  ]);
});

test("outputs leave in order behind their writes, and the core hears of each failure and of the recovery", async () => {
  const { host, emitted, waits, say, heard, complaints } = madeHost();
  host.start();
  let keep = () => {};
  // The second output has nothing to wait for itself, yet must stay behind the first.
  waits.push(new Promise((resolve) => (keep = resolve)), undefined);
  say("waits");
  say("wrote nothing");
  await settled();
  expect(emitted.map(([name]) => name)).toEqual(["wake"]);
  keep();
  await settled();
  expect(emitted.map(([name]) => name)).toEqual(["wake", "waits", "wrote nothing"]);
  // The `undefined` is neither a failure nor a recovery: an output without writes says nothing
  // about the disk.
  waits.push(Promise.reject(new Error("disk full")), Promise.reject(new Error("disk full")), undefined);
  for (const name of ["lost", "lost too", "no write"]) say(name);
  await settled();
  // Added only now, since the steps on the two failures release outputs too and would have taken
  // these entries.
  waits.push(Promise.resolve(), Promise.resolve());
  say("kept");
  say("kept too");
  await settled();
  // Each failed wait is told, but of two good ones only the first ends the failing state. The
  // first three inputs were checked above.
  expect(heard().slice(3)).toEqual([
    ...["lost", "lost too", "no write", "storage-failed", "storage-failed"],
    ...["kept", "kept too", "storage-kept"],
  ]);
  // An output leaves even when its writes failed, so none is missing.
  expect(emitted).toHaveLength(heard().length);
  expect(complaints).toEqual([]);
});

test("a core that writes in each step hears of a full disk once for each of its inputs, not for ever", async () => {
  const { host, waits, say, heard } = madeHost();
  let left = 20;
  // The failures are limited to 20. Were each one answered by another step without end, the
  // microtasks would never let `settled` return; this way the test would end with a list that is
  // too long.
  waits.shift = () => (left-- > 0 ? Promise.reject(new Error("disk full")) : undefined);
  host.start();
  await settled();
  say("depth");
  await settled();
  // The output of a `storage-failed` step fails as well, but that failure is not fed back.
  expect(heard()).toEqual(["wake", "storage-failed", "depth", "storage-failed"]);
});

test("requests are performed when their output leaves, and an answer comes after the work in hand", async () => {
  const { host, outputs, performed, waits, say, heard } = madeHost();
  host.start();
  performed.length = 0;
  let keep = () => {};
  waits.push(new Promise((resolve) => (keep = resolve)));
  const requests = [
    { kind: "http", id: "1" },
    { kind: "notify", key: "k" },
  ];
  say("asks", { requests });
  await settled();
  expect(performed).toEqual([]);
  keep();
  await settled();
  expect(performed).toEqual(requests);
  // Output 0 is the wake, 1 is `asks`. The http request was performed by the host and is gone from
  // it.
  expect(outputs.at(1)?.requests).toEqual([{ kind: "notify", key: "k" }]);
  expect(heard()).toEqual(["wake", "asks", "answer"]);
});

test("an input that is too large is not stepped, and the next output says so", () => {
  const { host, outputs, say, heard } = madeHost();
  host.start();
  say("x".repeat(600 * 1024));
  say("next");
  expect(heard()).toEqual(["wake", "next"]);
  // The refused input makes no output of its own; its log row waits in the shell until the next
  // step collects it.
  expect(outputs.at(-1)?.log).toMatchObject([{ kind: "watch-core-input-rejected", inputKind: "tide" }]);
});

test("a step that throws on an answer is an error of the whole process, which then starts anew", async () => {
  const { host, core, say } = madeHost();
  host.start();
  // Bound before it is replaced, as the new step still needs the old one for all other inputs.
  const step = core.step.bind(core);
  core.step = (input) => {
    if (input.kind === "fetched") throw new Error("half a step");
    return step(input);
  };
  const others = process.listeners("uncaughtException");
  // The test runner's own listeners would count the expected error as a failure, so they are set
  // aside and put back at the end.
  process.removeAllListeners("uncaughtException");
  const uncaught = new Promise<Error>((resolve) => process.once("uncaughtException", resolve));
  say("asks", { requests: [{ kind: "http", id: "a" }] });
  expect((await uncaught).message).toBe("half a step");
  for (const other of others) process.on("uncaughtException", other);
});

test("a lost anchor watch is told until one is set, or until somebody has seen that: no depth alarm stands in for it", () => {
  const left = { watching: true, anchor: true };
  const silence = { kind: "command", cmd: { type: "anchor.silence" } };
  const sound = { ...DEADMAN.sound, tone: "siren" } as const;
  // The core itself says that nothing is watched. While the loss lasts the host must send this
  // record as watching and armed.
  const deadman = { ...DEADMAN, watching: false, armed: false };
  const { host, outputs, say, clock } = madeHost(left);
  host.start();
  say("tells", { made: { deadman } });
  expect(outputs.at(-1)?.deadman).toMatchObject({ watching: true, armed: true });
  // Only the grounding alarm is armed, which does not bring the anchor watch back.
  say("aground", { made: { sound, state: { armed: { anchor: false, grounding: true, sounder: false } } } });
  // It answers the siren, behind which nobody could see the loss.
  host.input(silence);
  const before = outputs.length;
  clock.runTo(LOST_CHIME_EVERY_MS);
  // The reminder is one wake step, whose output shows the loss with a chime.
  expect(outputs.slice(before).map(({ alarm, sound }) => [alarm?.title, sound?.tone])).toEqual([
    [DEADMAN.alarm.title, "chime"],
  ]);
  expect(host.watches).toEqual({ watching: true, anchor: true });
  host.input(silence);
  // The second silence meets the visible loss and ends it. The host then hands out the core's own
  // record again, which it kept since `tells`.
  expect([outputs.at(-1)?.alarm, outputs.at(-1)?.deadman, host.watches.anchor]).toEqual([null, deadman, false]);
  const back = madeHost(left);
  back.host.start();
  // Here no silence is needed: the anchor watch is set again, and the same output is already
  // without the alarm.
  back.say("anchored", { made: { state: { armed: { anchor: true, grounding: false, sounder: false } } } });
  expect(back.outputs.at(-1)?.alarm).toBeNull();
});

test("the last per cent of a battery is heard while a watch is set, once in each discharge", () => {
  const { host, outputs } = madeHost();
  const battery = (pct: number, charging = false, armed = true) => {
    // The armed state comes with the battery input itself, and the host takes it over before it
    // decides on the chime.
    const state = { armed: { anchor: armed } } as unknown as CoreOutput["state"];
    host.input({ kind: "battery", pct, charging, made: { state } });
    return outputs.at(-1)?.sound?.tone ?? null;
  };
  // 1.2 counts as empty and chimes, the 1 after it is the same discharge. Charging at 1 resets
  // that, so the next 1 chimes again and 0 stays silent.
  const told = [battery(2), battery(1.2), battery(1), battery(1, true), battery(1), battery(0), battery(30, true)];
  expect(told).toEqual([null, "chime", null, null, "chime", null, null]);
  // Without a watch the chime is not used up: it sounds as soon as one is set at the same level.
  expect([battery(1, false, false), battery(1)]).toEqual([null, "chime"]);
});
