/*
 * Replaces the judging parts with recorders that note each call by name, runs one wake input
 * through the real stages and compares the whole list of calls. The tide part throws on purpose,
 * to show that the stages after it still run and that the throw becomes a log row. Afterwards
 * buildOutput turns the same frame and parts into an output, whose fields are traced back to the
 * recorders' fixed answers.
 */
import { expect, test } from "vitest";
import type { CoreHost } from "../context.ts";
import type { CoreInput } from "../input.ts";
import { buildOutput } from "./buildOutput.ts";
import { newCoreState } from "./coreState.ts";
import { type CoreParts, makeParts } from "./parts.ts";
import { runStages, stagesFor } from "./stages.ts";
import { newFrame } from "./stepFrame.ts";

/**
 * Finds nothing in the store, accepts every write and gives the same bytes each time, so no run
 * differs from another through its host.
 */
const HOST: CoreHost = { kvGet: () => undefined, kvPut: () => true, random: (count) => new Uint8Array(count) };

/** Stands for a part: its fields and answers are those given; every call is noted with the part's name. */
function recorder(calls: string[], part: string, fields: object, answers: Record<string, unknown>): never {
  const methods = Object.entries(answers).map(([name, answer]) => {
    // Arguments are ignored and the same answer comes back at every call, so what is tested is the
    // order of calls and not what they were given.
    const call = () => {
      calls.push(`${part}.${name}`);
      return answer;
    };
    return [name, call];
  });
  // The cast to never fits any part's type, so the compiler does not tell of a method left out
  // here; a stage that calls it throws at run time. An answer replaces a field of the same name.
  return { ...fields, ...Object.fromEntries(methods) } as never;
}

function judges(calls: string[]): Partial<CoreParts> {
  const anchorFields = {
    source: { kind: "self" },
    judgedSource: { kind: "self" },
    circle: null,
    insideRing: true,
    alarmOn: true,
    hull: 12,
    sharedAnchor: null,
  };
  const drag = { anchor: { lat: 1, lon: 2, time: 3 }, boot: 1 };
  const anchor = recorder(
    calls,
    "anchor",
    { ...anchorFields, watchSpans: [], heardRaises: [] },
    {
      instrumentProblem: undefined,
      step: [{ type: "crew.raise" }],
      sharedWritten: undefined,
      crewFacts: undefined,
      ofBoat: { snapshot: {}, sources: {} },
      boatAt: undefined,
      instruments: undefined,
      dragFacts: { sounding: false },
      noteWatch: false,
      outputView: drag,
      takePersist: false,
      takeEnd: null,
      logRows: [{ kind: "anchor-watch" }],
      due: 900.5,
    },
  );
  // Reaches the output by way of alarms.evaluate; its watchLine "line" is looked for at the end of
  // the test.
  const presented = {
    sourceStatus: null,
    alarm: null,
    sound: null,
    watchLine: "line",
    liveness: { stall: "NO_GPS", watch: "anchor", statusLine: null },
  };
  const alarms = recorder(
    calls,
    "alarms",
    { deadmanState: { watching: true, armed: true } },
    {
      step: undefined,
      anchorAlarm: undefined,
      raisedHere: undefined,
      crewFacts: undefined,
      armed: { anchor: true },
      instruments: undefined,
      louderThanWeather: false,
      sources: { anchor: ["gps"], grounding: [], sounder: [], weather: [] },
      recording: undefined,
      evaluate: { presented, logs: [{ kind: "liveness" }], requests: [], due: null, ticking: true },
      takePersist: false,
      depthView: {},
    },
  );
  const depth = recorder(
    calls,
    "depth",
    { heldDepthWindow: null, hazardNotices: false, collisionMotion: null },
    {
      anchorRing: undefined,
      depthNeed: "hold",
      depthWindowRead: undefined,
      tideResolved: undefined,
      hazardBasis: { fix: null, motion: { speedMps: null } },
    },
  );
  // augmentSilence answers with a wake of the same t and m as the test's input, so the times do
  // not change on the way. takePersist says "durable", where anchor and alarms say false.
  const weather = recorder(
    calls,
    "weather",
    { armed: true, sources: ["network"] },
    {
      augmentSilence: { kind: "wake", t: 1_000_000, m: 20_000 },
      endByRaise: undefined,
      step: undefined,
      takeRequests: [],
      takeLogs: [],
      presentation: { sounding: false, text: "", status: null },
      view: {},
      takePersist: "durable",
      due: null,
    },
  );
  // Written by hand because a recorder can only answer, and this step has to throw.
  const tide: CoreParts["tide"] = {
    utcAheadMs: 0,
    at: () => ({ state: "none" }),
    take: () => false,
    step: () => {
      // Noted before the throw, so the list still shows that the stage was reached.
      calls.push("tide.step");
      throw new Error("no grid");
    },
  };
  const depthWindow = recorder(calls, "depthWindow", { asks: null, bulk: true }, { step: null, due: null });
  return { anchor, alarms, depth, weather, tide, depthWindow };
}

test("every judge is fed in the order that the alarms rely on, and a throw costs one stage", () => {
  const calls: string[] = [];
  // The judges are spread last and so replace the parts of the same name from makeParts; the
  // remaining parts are the real ones.
  const parts: CoreParts = { ...makeParts({}, HOST), ...judges(calls) };
  const core = newCoreState({}, {}, HOST);
  const input: CoreInput = { kind: "wake", t: 1_000_000, m: 20_000 };
  const step = newFrame(input, parts, core);
  runStages(stagesFor(parts), parts, step, core);
  // The whole list is compared, so an extra call fails the test as much as a missing or misplaced
  // one. alarms.step stands in it twice, and depth.depthNeed right after tide.step shows that the
  // throw did not end the run.
  expect(calls).toEqual([
    "weather.augmentSilence",
    "anchor.instrumentProblem",
    "anchor.step",
    "depth.anchorRing",
    "alarms.step",
    "alarms.anchorAlarm",
    "alarms.raisedHere",
    "weather.endByRaise",
    "anchor.sharedWritten",
    "anchor.crewFacts",
    "alarms.crewFacts",
    "anchor.ofBoat",
    "alarms.armed",
    "anchor.boatAt",
    "anchor.instruments",
    "alarms.instruments",
    "tide.step",
    "depth.depthNeed",
    "depthWindow.step",
    "depth.depthWindowRead",
    "anchor.dragFacts",
    "alarms.louderThanWeather",
    "weather.step",
    "weather.takeRequests",
    "weather.takeLogs",
    "weather.presentation",
    "alarms.step",
    "depth.hazardBasis",
    "anchor.noteWatch",
    "alarms.sources",
    "anchor.takeEnd",
    "alarms.recording",
    "alarms.evaluate",
    "anchor.outputView",
    "weather.view",
  ]);

  const out = buildOutput(parts, step, core, "test");
  // The throw's row and the one from evaluate were gathered while the stages ran; the row from
  // anchor.logRows follows them. That call is absent from the list above because the list was
  // compared before the output was built.
  expect(out.log.map(({ kind }) => kind)).toEqual(["tide-error", "liveness", "anchor-watch"]);
  // The anchor's due of 900.5 is rounded up to 901, so the wake does not come before the deadline.
  // One part that says "durable" is enough for persist, and bulk comes from depthWindow.
  expect(out).toMatchObject({ persist: "durable", wakeAt: 901, bulk: true, watchLine: "line", alarm: null });
  // The weather entry of alarmSources is the weather part's own list, not the empty one that
  // alarms.sources gave.
  expect(out.state).toMatchObject({
    drag: { distanceStale: true },
    anchorAlarmOn: true,
    alarmSources: { anchor: ["gps"], weather: ["network"] },
  });
});
