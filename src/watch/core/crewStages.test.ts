/*
 * Runs the stages of the crew link against a made crew, one core step at a time. `open` keeps one
 * core state for a whole test, and each `run` sends a new frame through the stages and builds the
 * output, so what a step leaves behind, such as a pending network fact or a retry time, is met by
 * the next. The tests look at what the crew heard and was told, and at logs, requests, state and
 * wake time.
 */
import { expect, test } from "vitest";
import { MadeCrew } from "../../../test/made/madeCrew.ts";
import { ALL_GROUPS } from "../../crew/relayGroups.ts";
import type { CoreHost } from "../context.ts";
import type { CoreInput } from "../input.ts";
import { buildOutput } from "./buildOutput.ts";
import { newCoreState } from "./coreState.ts";
import { type CoreParts, makeParts } from "./parts.ts";
import { runStages, stagesFor } from "./stages.ts";
import { newFrame } from "./stepFrame.ts";

function open(kvGet: CoreHost["kvGet"] = () => undefined) {
  const crew = new MadeCrew();
  const host: CoreHost = { kvGet, kvPut: () => true, random: (count) => new Uint8Array(count) };
  const core = newCoreState({}, {}, host);
  const parts: CoreParts = { ...makeParts({}, host), startCrew: () => crew.parts() };
  // Time stands at t 1000 and m 10 unless the input says otherwise. `given` swaps parts for this
  // step alone, so a start can fail in one step and succeed in a later one.
  const run = (input: CoreInput, given: Partial<CoreParts> = {}) => {
    const all = { ...parts, ...given };
    const frame = newFrame({ t: 1000, m: 10, ...input }, all, core);
    runStages(stagesFor(all), all, frame, core);
    return { ...frame, out: buildOutput(all, frame, core, "test") };
  };
  return { crew, core, run, anchor: parts.anchor };
}

const START: CoreInput = { kind: "command", cmd: { type: "crew.start" } };

test("the link waits for a crew command, and then hears of the network first", () => {
  let asked = 0;
  const { crew, core, run } = open((key) => {
    if (key === "crew.self") asked += 1;
    return undefined;
  });
  run({ kind: "net", online: true });
  run({ kind: "net", online: false, internetPath: "none", metered: true });
  // One read for two steps: a store that holds nothing sets the retry time to null, and from then
  // on a crew command is needed. The later network fact has replaced the earlier.
  expect([core.crew, asked]).toEqual([null, 1]);
  const { out } = run(START);
  expect(crew.heard).toEqual([
    { kind: "net", online: false, internetPath: "none", metered: true, t: 1000, m: 10 },
    { ...START, t: 1000, m: 10 },
  ]);
  expect([out.wakeAt, out.state.crew]).toEqual([70, crew.view]);
  run({ kind: "wake" });
  expect(crew.heard).toHaveLength(3);
});

test("a device that had a crew starts its link at once, and asks again while its store or its link fails", () => {
  let reads = 0;
  const { crew, core, run } = open((key) => {
    if (key !== "crew.self") return undefined;
    reads += 1;
    if (reads === 1) throw new Error("disk");
    return "{}";
  });
  const startCrew = () => {
    throw new Error("no key");
  };
  // The store throws at 0, so the next try is due at 5000, and 4999 reads nothing. At 5000 the
  // store answers but the start throws, which moves the try to 10,000.
  const wakes = [0, 4999, 5000, 5001].map((m) => run({ kind: "wake", m }, { startCrew }).out.wakeAt);
  expect([wakes, reads]).toEqual([[5000, 5000, 10_000, 10_000], 2]);
  expect(core.crew).toBeNull();
  run({ kind: "wake", m: 10_000 });
  expect(crew.heard).toHaveLength(1);
});

test("a link that fails the same way in every step says so once, and is told nothing more in that step", () => {
  const { crew, run } = open();
  const failure = new Error("torn");
  crew.hear = () => {
    throw failure;
  };
  const frames = [run(START), run({ kind: "wake" })];
  const isCrewError = ({ kind }: { readonly kind: string }) => kind === "crew-error";
  // The second failure has the message that the core remembers, so it adds no log. Nothing is
  // published, because the link's stage did not reach its end.
  expect(frames.map(({ logs }) => logs.filter(isCrewError).length)).toEqual([1, 0]);
  expect(crew.published).toBeNull();
});

test("an anchor set while the link cannot start waits for it; without a crew nothing waits", () => {
  const { run, anchor } = open();
  const cmd = { type: "anchor.drop", lat: 43.5, lon: 16.25, radius: 35, source: { kind: "self" } };
  run({ kind: "command", cmd });
  expect(anchor.anchorChanged).toBe(false);
  const startCrew = () => {
    throw new Error("no key");
  };
  // The failed start leaves a retry time of 5010, and while there is one the changed anchor is not
  // marked as written. The later steps run at m 10, too early for another try.
  run(START, { startCrew });
  run({ kind: "command", cmd: { ...cmd, lat: 43.6 } }, { startCrew });
  run({ kind: "wake" }, { startCrew });
  expect(anchor.anchorChanged).toBe(true);
});

test("what the crew said is judged in the same step, and the host has it as a request", () => {
  const { crew, run } = open();
  const raise = { kind: "crew-raise", from: "0b0b0b0b0b0b", name: "Ann", at: 900 } as const;
  crew.hear = (c) => c.crewFact(raise);
  const { out } = run(START);
  expect(out.log).toContainEqual({ kind: "alarm-ended", reason: "crew-raise", at: 900, ended: "" });
  expect(out.requests).toContainEqual(raise);
});

test("a step shows the crew as its record stands at the end, and tells it what was judged here", () => {
  const { crew, run } = open();
  const track = { v: { id: "t1", start: 1000, by: "m" }, at: { wall: 1000, logical: 0, actor: "m" }, by: "m" };
  crew.hear = () => crew.join();
  crew.afterPublish = () => crew.join({ track });
  run({ kind: "battery", pct: 55 });
  const { out } = run(START);
  expect(crew.published).toMatchObject({ alarm: null, battery: { pct: 55 }, watch: [], swing: [] });
  expect(out.state.track).toMatchObject({ crew: "c1", vessel: "v1", record: true });
  expect(crew.device).toMatchObject({ appOpen: true, demand: { live: true, groups: 0 } });
  // The open track takes every reading of the boat, on a device that records it.
  const groups = [{ kind: "wake" }, { kind: "track-host", recording: true }, { kind: "wake" }].map((input) => {
    run(input);
    return crew.device?.demand.groups;
  });
  // What is wanted is worked out at the end of a step and reaches the link in the next. Recording
  // begins in the second step, so the third is the first to ask for all groups.
  expect(groups).toEqual([0, 0, ALL_GROUPS]);
});
