// A step of the core with a frame of the crew in it, beside one with a sentence of the boat.
import { bench, describe } from "vitest";
import { MadeCrew } from "../../../../../test/made/madeCrew.ts";
import { MadeStep, madeLink } from "../../../../../test/made/madeLink.ts";
import { SeededRandom } from "../../../../../test/made/seededRandom.ts";
import type { CoreHost } from "../../../context.ts";
import { buildOutput } from "../../../core/buildOutput.ts";
import { newCoreState } from "../../../core/coreState.ts";
import { makeParts } from "../../../core/parts.ts";
import { runStages, stagesFor } from "../../../core/stages.ts";
import { newFrame } from "../../../core/stepFrame.ts";
import type { CoreInput } from "../../../input.ts";
import { newCrewKey } from "../../sealing/crewKeys.ts";
import { FrameChannel, type SealedOut } from "../../sealing/frameChannel.ts";
import { encodeItem } from "../../wire/wireItems.ts";
import { WireTables } from "../../wire/wireTables.ts";
import type { WireBits } from "../../wire/wireType.ts";
import { frameFolder } from "./frameFolder.ts";

const FRAMES = 4000;
const START = Date.UTC(2026, 5, 1, 12);
/**
 * Seeded, so each run has the same key and the same random bytes.
 */
const random = new SeededRandom(1);
const host: CoreHost = { kvGet: () => undefined, kvPut: () => true, random: (count) => random.bytes(count) };
const KEY = { crewId: "wild-duck", epoch: 1, key: newCrewKey((count) => random.bytes(count)) };
const [ME, ADA] = ["0a0a0a0a0a0a", "0b0b0b0b0b0b"];

/**
 * Each channel counts its frames from 1 and has the same key, so what one seals the other can
 * open.
 */
function channelOf(selfId: string): FrameChannel {
  let seq = 0;
  const ledger = { selfId, dev: "01".repeat(8), highWaters: {}, saveHighWaters: () => {} };
  const takeSeq = () => {
    seq += 1;
    return seq;
  };
  const channel = new FrameChannel({ ...ledger, takeSeq }, new WireTables(new MadeStep()));
  channel.setEpochs([KEY]);
  return channel;
}

/** A core in a crew. What comes on the local network is a frame. */
const crew = new MadeCrew();
const core = newCoreState({}, {}, host);
/**
 * Takes the place of the real start of a crew: the core runs its usual stages, but with the made
 * crew in them.
 */
const parts = { ...makeParts({}, host), startCrew: () => crew.parts() };
const stages = stagesFor(parts);
const transport = { heard: () => 0, bridgeTick: () => {}, bridgeOffer: () => {} };
const members = Object.fromEntries([ME, ADA].map((id) => [id, { id, status: { v: "active" } }]));
/**
 * Shares the core's clock, so setting that clock below holds for the link too.
 */
const { link } = madeLink({
  clock: parts.clock,
  channel: channelOf(ME),
  transport: transport as never,
  vault: { selfId: ME } as never,
  replica: { doc: { members } } as never,
  hist: { addFix: () => {} } as never,
});
const { ops } = frameFolder(link);
// A frame that is not taken stops the run. Otherwise the cost of refusing frames could pass for
// that of reading them.
crew.hear = (c, { kind, frame }) => {
  const { channel, sealed } = (frame ?? {}) as SealedOut;
  if (kind === "lan" && !ops.received(c, channel, sealed, "lan", null)) throw new Error("not taken");
};

let m = 0;
function step(input: CoreInput): void {
  // Each step is 250 ms after the last, on the wall clock and the monotonic one alike.
  m += 250;
  const frame = newFrame({ ...input, t: START + m, m }, parts, core);
  runStages(stages, parts, frame, core);
  buildOutput(parts, frame, core, "bench");
}
// The crew has to be started before the first frame comes. This step also moves `m` to 250, the
// moment for which the clock is then set, with an error of 10 ms.
step({ kind: "command", cmd: { type: "crew.start" } });
parts.clock.discipline(START + m, m, 10);

const sender = channelOf(ADA);
const speed = { speedKt: 12, speedMps: 6.2 };
/**
 * All are sealed beforehand, so that only the receiving is measured. Their stamps lie 250 ms
 * apart, like the steps.
 */
const frames = Array.from({ length: FRAMES }, (_, i) => {
  const stamp = START + i * 250;
  const times = { observedAt: stamp, uncertaintyMs: 10, talker: "II" };
  const readings = {
    position: { ...times, source: "RMC", lat: 54, lon: -9 },
    depth: { ...times, source: "DPT", depthBelowTransducerM: 4.3 },
    apparentWind: { ...times, ...speed, source: "MWV", angleDeg: 40 },
  };
  const pos = { lat: 54, lon: -9, acc: 3, sog: 0, cog: null, observedAt: stamp, uncertaintyMs: 10 };
  // Position and instruments travel as two items in one frame.
  const items = [encodeItem("pos", pos, stamp), encodeItem("inst", { readings, attitudeHistory: [] }, stamp)];
  return sender.sealWire(new MadeStep(), stamp, items as WireBits[]);
});

describe("a step with", () => {
  // With no time given, the iterations decide: 1000 to warm up and 2000 measured. Each takes a
  // frame of its own from the list, so 3000 of the 4000 are used and it does not run empty.
  const options = { time: 0, warmupTime: 0, iterations: FRAMES / 2, warmupIterations: FRAMES / 4 };
  const sentence = "$IIMWV,040.0,R,12.0,N,A*0A";
  bench("a sentence", () => step({ kind: "nmea", sentence, time: START + m, source: "tcp" }), options);
  bench("a frame", () => step({ kind: "lan", frame: frames.shift() }), options);
});
