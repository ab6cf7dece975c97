/*
 * Runs HostShell on a made clock, with a core whose answers the test picks, and checks what
 * reaches the core, in which order and when. Inputs enter by receive(), wait in the queue or in a
 * batch of sentences, and leave through next(), which steps the core with one of them; settle()
 * then tells how long the step took. The core's answers, such as wakeAt or bulk, lead to timers
 * that bring the next wake. The last group carries the state of one shell over to another.
 */
import { describe, expect, test } from "vitest";
import { MadeClock } from "../../../../test/made/madeClock.ts";
import { QUIET_OUTPUT, QUIET_SNAPSHOT } from "../../../../test/made/quietCore.ts";
import type { CoreInput } from "../../input.ts";
import type { CoreOutput, WatchCore } from "../../watchState.ts";
import { HostShell, type HostShellOptions } from "./hostShell.ts";
import { HOST_INPUT_MAX_BYTES } from "./inputClass.ts";

function open(answer: (input: CoreInput) => Partial<CoreOutput> = () => ({}), options?: Partial<HostShellOptions>) {
  // Monotonic time starts at 1_000, so a wait of 250 ms ends at 1_250.
  const clock = new MadeClock(1_000);
  const core: WatchCore = {
    step: (input) => ({ ...QUIET_OUTPUT, ...answer(input) }),
    snapshot: () => QUIET_SNAPSHOT,
  };
  return { clock, core, shell: new HostShell({ core, clock, timers: clock, ...options }) };
}

/** The inputs of every step until nothing waits. */
function drain(shell: HostShell, elapsedMs = 0): CoreInput[] {
  const stepped: CoreInput[] = [];
  // The elapsed time given to settle() comes back later in the facts under host, as
  // maxStepMsByKind.
  for (let step = shell.next(); step !== undefined; step = shell.next()) {
    stepped.push(step.input);
    shell.settle(elapsedMs);
  }
  return stepped;
}

/**
 * A command is named by its type, since "command" alone would not tell two of them apart.
 */
const kinds = (inputs: readonly CoreInput[]) => inputs.map(({ kind, cmd }) => cmd?.type ?? kind);
const nmea = (sentence: string, time?: number): CoreInput => ({
  kind: "nmea",
  sentence,
  ...(time !== undefined && { time }),
});
const command = (type: string, fields = {}): CoreInput => ({ kind: "command", cmd: { type, ...fields } });
/**
 * The two sorts of sentence that the tests set against each other: a heading can wait for company,
 * a position goes at once.
 */
const HEADING = "$IIHDG,101.1,,,7.1,W*3C";
const POSITION = "$GPGLL,4916.45,N,12311.12,W,225444,A*31";

describe("sentences", () => {
  test("a heading waits 250 ms, later ones do not move it, and a wake that finds them is dropped", () => {
    const { clock, shell } = open();
    shell.receive(nmea(HEADING));
    clock.pass(200);
    shell.receive(nmea(HEADING));
    // The first heading came at 1_000 and fixes the end at 1_250; the one at 1_200 only takes
    // room, which leaves 62 of 64 lines.
    expect(shell.batching(clock.deadline)).toEqual({ until: 1_250, room: 62 });
    clock.pass(49);
    expect(shell.depth).toBe(0);
    clock.pass(1);
    expect(drain(shell)).toMatchObject([{ kind: "nmea-batch", m: 1_250, lines: [{ sentence: HEADING }, {}] }]);
    shell.receive(nmea(HEADING));
    // The heading is sent early, with the wake as its occasion. The batch steps the core anyway,
    // so no separate wake follows.
    shell.receive({ kind: "wake" });
    expect(kinds(drain(shell))).toEqual(["nmea-batch"]);
  });

  test.each([
    ["a position", POSITION, true],
    ["AIS", "!AIVDM,1,1,,A,13u?etPv2;0n:dDPwUM1U1Cb069D,0*24", true],
    ["a depth behind a tag block", "\\s:a,c:1*00\\$SDDPT,2.4,0.5*7E", true],
    ["a heading behind tag blocks", `\\s:a*00\\\\g:1-2-3*00\\ ${HEADING}`, false],
    ["a lower-case talker", "$iiHDG,1,,,,*00", true],
  ])("%s", (_, sentence, atOnce) => {
    const { shell } = open();
    shell.receive(nmea(sentence));
    // depth counts what is ready to step. A heading that is still being gathered does not show in
    // it.
    expect(shell.depth).toBe(atOnce ? 1 : 0);
  });

  test("the 64th line sends a batch, and an overlong line does not spoil the good ones before it", () => {
    const { shell } = open();
    for (let i = 0; i < 64; i += 1) shell.receive(nmea(HEADING));
    expect(shell.depth).toBe(1);
    shell.receive(nmea(HEADING));
    // The sentence alone has as many characters as the limit has bytes, so the input around it is
    // over. The one heading gathered before it must still arrive, as the batch of 1.
    shell.receive(nmea("x".repeat(HOST_INPUT_MAX_BYTES)));
    expect(drain(shell).map(({ lines }) => Array.isArray(lines) && lines.length)).toEqual([64, 1]);
    expect(shell.takeLog().rows).toMatchObject([{ kind: "watch-core-input-rejected", inputKind: "nmea-batch" }]);
  });

  test("nothing is received in the future", () => {
    const { clock, shell } = open();
    const now = clock.now();
    // A time ahead of the wall clock is drawn back to now, while one in the past stays as it is.
    // The same holds for bytes that are no sentence.
    shell.receive(nmea(POSITION, now + 5_000));
    shell.receive(nmea(POSITION, now - 5_000));
    shell.receive({ kind: "n2k-bytes", time: now + 5_000 });
    expect(drain(shell)).toMatchObject([
      { lines: [{ time: now }] },
      { lines: [{ time: now - 5_000 }] },
      { kind: "n2k-bytes", time: now },
    ]);
  });
});

describe("the queue", () => {
  test("live inputs keep their order; a newer one of a kind takes the older one's turn at the tail", () => {
    const { shell } = open();
    for (const kind of ["net", "battery", "fix"]) shell.receive({ kind });
    shell.receive({ kind: "net", online: true });
    shell.receive(command("anchor.drop"));
    const stepped = drain(shell);
    // The first net gives up its place and the newer one joins at the tail, behind the fix. In its
    // old place it would overtake inputs that came before it.
    expect(kinds(stepped)).toEqual(["battery", "fix", "net", "anchor.drop"]);
    // Nothing else waits at the last step, so a queueDepth of 1 counts the input being stepped.
    expect(stepped.at(-1)?.host).toMatchObject({ coalescedByKind: { net: 1 }, inputClass: "safety", queueDepth: 1 });
  });

  test("only what comes again is shed, by bytes: bulk answers, then readings", () => {
    const { shell } = open();
    shell.receive({ kind: "net" });
    for (let i = 0; i < 513; i += 1) shell.receive(command(`screen.${i % 7}`));
    // One net and 513 commands make 514: commands of the same type do not replace each other, and
    // their number alone sheds nothing.
    expect(shell.depth).toBe(514);
    const big = HOST_INPUT_MAX_BYTES;
    // The second argument gives the size in bytes, so a small object can weigh as much as the
    // largest input allowed.
    shell.receive(command("blocks.give", { ask: "a" }), big);
    for (let i = 0; i < 8; i += 1) shell.receive({ kind: "ais", i }, big);
    const stepped = drain(shell);
    // The bulk answer goes first, then the oldest reading, number 0. Seven readings of full size
    // fit beside the small inputs.
    expect(stepped.filter(({ kind }) => kind === "ais").map(({ i }) => i)).toEqual([1, 2, 3, 4, 5, 6, 7]);
    expect(stepped.at(-1)?.host?.droppedByKind).toEqual({ "blocks.give": 1, ais: 1 });
  });

  test("under pressure what the instruments say joins the last that waits", () => {
    const { shell } = open();
    const delta = (id: string, data: string): CoreInput => ({ kind: "socket", id, event: "message", data });
    // Sixteen waiting commands are enough to count as pressure; slice(16) takes them off again
    // below.
    for (let i = 0; i < 16; i += 1) shell.receive(command("x"));
    for (let i = 0; i < 100; i += 1) shell.receive(nmea(POSITION));
    for (const data of ["1", "2", "3"]) shell.receive(delta("boat-signalk", data));
    for (const data of ["4", "5"]) shell.receive(delta("relay", data));
    const [lines, deltas, ...others] = drain(shell).slice(16);
    // All 100 lines share one step, so the 64 lines of a gathered batch are no bound here. The
    // boat's deltas join as well, but the relay's two messages stay separate steps.
    expect(lines?.lines).toHaveLength(100);
    expect(deltas).toMatchObject({ data: "1", more: ["2", "3"] });
    expect(others.length).toBe(2);
  });

  test("a queue of thousands costs each newcomer nothing", () => {
    const { shell } = open();
    const began = performance.now();
    // Were the whole queue searched for each newcomer, 30,000 commands would take some 450 million
    // visits. The bound is meant for that kind of growth, not for small differences in speed.
    for (let i = 0; i < 30_000; i += 1) shell.receive(command("x"));
    expect(performance.now() - began).toBeLessThan(5000);
  });

  test("bulk work goes when nothing else waits, else every 15 s; a newer answer keeps the place", () => {
    const { clock, shell } = open();
    shell.receive(command("blocks.give", { ask: "a", try: 1 }));
    shell.receive(command("blocks.give", { ask: "b" }));
    // The second try for "a" replaces the first but keeps its place ahead of "b". The two fixes
    // below are both kept.
    shell.receive(command("blocks.give", { ask: "a", try: 2 }));
    shell.receive({ kind: "fix" });
    shell.receive({ kind: "fix" });
    // One millisecond short of 15 s the fix still goes first. At 15_000 bulk work gets a turn
    // before the second fix, and "b" then waits until the queue is otherwise empty.
    clock.pass(14_999);
    const first = shell.next();
    clock.pass(1);
    const rest = drain(shell);
    expect(kinds([...(first ? [first.input] : []), ...rest])).toEqual(["fix", "blocks.give", "fix", "blocks.give"]);
    expect(rest[0]).toMatchObject({ cmd: { ask: "a", try: 2 }, host: { bulkDepth: 2, coreLagMs: 15_000 } });
  });

  test("an input over the limit or without its form is refused with its reason", () => {
    const { shell } = open();
    // The name is padded by what the empty command leaves over, so the JSON text is exactly the
    // given number of bytes long.
    const sized = (bytes: number) => command("x".repeat(bytes - JSON.stringify(command("")).length));
    expect(shell.accepts(sized(HOST_INPUT_MAX_BYTES))).toBe(HOST_INPUT_MAX_BYTES);
    // An object that holds itself cannot be written as JSON, so it has no size and is refused as
    // malformed, like a command without its cmd.
    const cycle: { kind: string; self?: unknown } = { kind: "ui" };
    cycle.self = cycle;
    for (const refused of [sized(HOST_INPUT_MAX_BYTES + 1), { kind: "command" }, cycle]) {
      expect(shell.accepts(refused)).toBeUndefined();
    }
    expect(shell.takeLog().rows).toEqual([
      {
        kind: "watch-core-input-rejected",
        inputKind: "command",
        bytes: HOST_INPUT_MAX_BYTES + 1,
        limitBytes: HOST_INPUT_MAX_BYTES,
      },
      { kind: "watch-core-input-rejected", reason: "malformed" },
      { kind: "watch-core-input-rejected", reason: "malformed" },
    ]);
  });

  test("names made up outside never make the facts grow", () => {
    const { shell } = open();
    // Each round uses a new type and reports 1 ms for it, so a table without a bound would end
    // with some 2,000 entries.
    for (let i = 0; i < 2_000; i += 1) {
      shell.receive(command(`made.up.${i}`));
      drain(shell, 1);
    }
    shell.receive(command("last"));
    const facts = drain(shell)[0]?.host;
    expect(Object.keys(facts?.maxStepMsByKind ?? {}).length).toBeLessThan(300);
  });
});

describe("wakes", () => {
  test("the wake comes when the core asked, however far off", () => {
    // The core answers with the value that this variable has at the time of a step, so a change
    // takes effect with the next step.
    let wakeAt: number | null = 6_000;
    const { clock, shell } = open(() => ({ wakeAt }));
    shell.start();
    shell.settle(0);
    clock.runTo(5_999);
    expect(shell.depth).toBe(0);
    clock.runTo(6_000);
    wakeAt = 1e15;
    expect(kinds(drain(shell))).toEqual(["wake"]);
    expect(shell.takeWakes()).toBe(1);
    // Platform timers commonly hold a delay in 32 signed bits, at most 2 ** 31 - 1 ms, and a wake
    // at 1e15 is far beyond that.
    expect(clock.nextDue(6_000 + 2 ** 31 - 1)).toBeDefined();
    // Once a step answers that no wake is wanted, the timer for the far one must go too.
    wakeAt = null;
    shell.receive({ kind: "fix" });
    drain(shell);
    expect(clock.waiting).toBe(0);
  });

  test("the ninth wake in a row that was already due lets the thread breathe", () => {
    // Time 0 has already passed, so the core asks to be woken at once after every step, which
    // could go on without end.
    const { clock, shell } = open(() => ({ wakeAt: 0 }));
    shell.start();
    shell.settle(0);
    const stepped: CoreInput[] = [];
    while (stepped.length < 9) {
      clock.pass(0);
      stepped.push(...drain(shell));
    }
    // Eight wakes pass. In place of the ninth the core gets a host input that names the count, and
    // the log gets a row.
    expect(kinds(stepped)).toEqual([...Array(8).fill("wake"), "host"]);
    expect(stepped.at(-1)).toMatchObject({ event: "immediate-wake", message: "yielded after 9 immediate wakes" });
    expect(shell.takeLog().rows).toEqual([{ kind: "watch-core-immediate-wake", count: 9, action: "yield" }]);
  });

  test("bulk work is woken for once, behind what came meanwhile, and not after it is done", () => {
    // Two portions of bulk work: a bulk step takes one, and the core asks for more while any is
    // left.
    let left = 2;
    const { clock, shell } = open((input) => {
      if (input.bulk) left -= 1;
      return left > 0 ? { bulk: true } : {};
    });
    shell.start();
    shell.settle(0);
    // The fix arrives before the timer for the bulk wake has fired, so it is stepped first. Its
    // own answer asks for bulk again, yet that adds no second wake.
    shell.receive({ kind: "fix" });
    clock.pass(0);
    const first = drain(shell);
    clock.pass(0);
    expect([...first, ...drain(shell)].map((input) => input.bulk ?? input.kind)).toEqual(["fix", true, true]);
    expect(clock.waiting).toBe(0);
  });
});

describe("a new script engine", () => {
  test("goes on with what waited, is told the network again first, and puts off what killed it", () => {
    const { clock, core, shell } = open(() => ({ wakeAt: 9_000 }), { keepsLive: true });
    shell.receive({ kind: "net", online: false });
    drain(shell, 7);
    shell.receive({ kind: "fix" });
    shell.receive(command("blocks.give", { ask: "a" }));
    shell.enqueue({ kind: "wake", bulk: true });
    shell.receive(nmea(HEADING));
    const restored = (from: HostShell) => {
      const next = new HostShell({ core, clock, timers: clock, keepsLive: true });
      // The trip through JSON shows that the carried state survives as plain text, which is all
      // that a new engine can be given.
      next.restore(JSON.parse(JSON.stringify(from.carry(clock.deadline))));
      return next;
    };

    const second = restored(shell);
    const receipt = clock.now();
    clock.pass(100);
    const replay = second.next();
    // The replay keeps the time at which the fact was received, 1_000 and not 1_100, so an old
    // network state does not pass for a fresh one.
    expect(replay).toMatchObject({ replay: true, kind: "net", input: { online: false, t: receipt, m: 1_000 } });
    expect(replay?.input.host).toBeUndefined();
    expect(JSON.parse(second.failed())).toMatchObject({ kind: "net" });

    // The engine dies in the replay, twice.
    const third = restored(second);
    // The third shell learns that the replay was in hand when the second ended. It puts it off for
    // 5_000 ms, or each new engine would die of the same input before it reached the fix.
    expect(third.takeLog().flush).toEqual([{ kind: "watch-core-replay-deferred", inputKind: "net", retryMs: 5_000 }]);
    const stepped = drain(third);
    // The clock stands at 1_100, so the heading from 1_000 is still within its 250 ms and not
    // among these steps.
    expect(stepped.map((input) => input.bulk ?? input.kind)).toEqual(["fix", true]);
    // The 7 ms measured in the first shell have come through two restores.
    expect(stepped[0]?.host).toMatchObject({ lastStepKind: "net", maxStepMsByKind: { net: 7 } });
    clock.pass(5_000);
    expect(kinds(drain(third))).toEqual(["net", "nmea-batch"]);
  });

  test("a newer fact of the kind replaces the one owed", () => {
    const { clock, core, shell } = open(undefined, { keepsLive: true });
    shell.receive({ kind: "net", online: false });
    drain(shell);
    const next = new HostShell({ core, clock, timers: clock, keepsLive: true });
    next.restore(shell.carry(clock.deadline));
    // The restored shell still owes the core the offline state. The newer net takes its place, so
    // the core hears of the network once, and before the fix.
    next.receive({ kind: "net", online: true });
    next.receive({ kind: "fix" });
    expect(drain(next)).toMatchObject([{ kind: "net", online: true }, { kind: "fix" }]);
  });

  test("a step that threw stays in hand, sets no wake and is named to the next engine", () => {
    const { clock, shell } = open(() => {
      throw new Error("broken");
    });
    shell.receive({ kind: "fix" });
    // The core's error passes through next() to the caller. settle() does not clear the step after
    // that, so failed() and carry() can still name it.
    expect(() => shell.next()).toThrow("broken");
    shell.settle(3);
    expect(JSON.parse(shell.failed())).toMatchObject({ kind: "fix" });
    expect(shell.carry(clock.deadline).stepping).toEqual({ replay: null, kind: "fix" });
    expect(clock.waiting).toBe(0);
  });
});
