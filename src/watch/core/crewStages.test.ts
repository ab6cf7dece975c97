import { expect, test } from "vitest";
import type { CoreHost } from "../context.ts";
import type { CoreInput } from "../input.ts";
import { newCoreState } from "./coreState.ts";
import { crewStages } from "./crewStages.ts";
import type { CrewLinkPart } from "./partContracts.ts";
import { type CoreParts, makeParts } from "./parts.ts";
import { runStages } from "./stages.ts";
import { newFrame } from "./stepFrame.ts";

/** Records what the link is stepped with; anything else that a stage asks of it is a mistake of the test. */
function open(kvGet: CoreHost["kvGet"] = () => undefined, step: (input: CoreInput) => void = () => {}) {
  const heard: CoreInput[] = [];
  const link: Partial<CrewLinkPart> = {
    crewId: null,
    viewedDue: 70,
    setDemand: () => {},
    hostPower: () => {},
    takeSessionChange: () => {},
    step: (_, input) => {
      heard.push(input);
      step(input);
    },
    syncAnchor: () => null,
    view: () => ({ at: 0, self: { id: "me", trackShare: true }, crew: null, members: [], instruments: [], ais: [] }),
  };
  const host: CoreHost = { kvGet, kvPut: () => true, random: (count) => new Uint8Array(count) };
  const core = newCoreState({}, {}, host);
  const parts: CoreParts = { ...makeParts({}, host), makeCrewLink: () => link as CrewLinkPart };
  const run = (input: CoreInput, given: Partial<CoreParts> = {}) => {
    const frame = newFrame({ t: 1000, m: 10, ...input }, parts, core);
    runStages([crewStages.link, crewStages.nobodyToShareWith], { ...parts, ...given }, frame, core);
    return frame;
  };
  return { heard, core, run, anchor: parts.anchor };
}

const START: CoreInput = { kind: "command", cmd: { type: "crew.start" } };

test("the link waits for a crew command, and then hears of the network first", () => {
  let asked = 0;
  const { heard, core, run } = open((key) => {
    if (key.startsWith("crew.")) asked += 1;
    return undefined;
  });
  run({ kind: "net", online: true });
  run({ kind: "net", online: false });
  expect([core.crew, asked]).toEqual([null, 1]);
  const { crewWake, crewContext } = run(START);
  expect(heard).toEqual([
    { kind: "net", online: false, t: 1000, m: 10 },
    { ...START, t: 1000, m: 10 },
  ]);
  expect([crewWake, crewContext === null]).toEqual([70, false]);
  run({ kind: "wake" });
  expect(heard).toHaveLength(3);
});

test("a device that had a crew starts its link at once; a store that throws counts as one without", () => {
  const had = open((key) => (key === "crew.self" ? "{}" : undefined));
  had.run({ kind: "wake" });
  expect(had.heard).toHaveLength(1);
  const broken = open(() => {
    throw new Error("disk");
  });
  broken.run({ kind: "wake" });
  expect(broken.core.crew).toBeNull();
});

test("a link that fails the same way in every step says so once, and leaves no context", () => {
  const failure = new Error("torn");
  const { run } = open(undefined, () => {
    throw failure;
  });
  const frames = [run(START), run({ kind: "wake" })];
  expect(frames.map(({ logs }) => logs.map(({ kind }) => kind))).toEqual([["crew-error"], []]);
  expect(frames[1]?.crewContext).toBeNull();
});

test("an anchor set while the link cannot start waits for it; without a crew nothing waits", () => {
  const { run, anchor } = open();
  const drop = () => {
    const cmd = { type: "anchor.drop", lat: 43.5, lon: 16.25, radius: 35, source: { kind: "self" } };
    anchor.step({ t: 1000, m: 10 }, { kind: "command", cmd });
  };
  drop();
  run({ kind: "wake" });
  expect(anchor.anchorChanged).toBe(false);
  drop();
  const makeCrewLink = () => {
    throw new Error("no key");
  };
  run(START, { makeCrewLink });
  run({ kind: "wake" });
  expect(anchor.anchorChanged).toBe(true);
});
