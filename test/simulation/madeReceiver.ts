// The GPS receivers of a boat: each has a clock that is wrong in its own way until it is set right in a jump.
import type { BoatState } from "../../standin/boat/sentences.ts";
import { gpsSentences, sentence } from "../made/madeBoat.ts";
import type { StutteringLink } from "./stutteringLink.ts";
import type { Air } from "./world.ts";

type Sentences = readonly (keyof typeof gpsSentences)[];

const SENTENCES: readonly [Sentences, ...Sentences[]] = [
  ["rmc"],
  ["rmc", "gga"],
  ["gll", "vtg"],
  ["gga", "rmc", "vtg", "gll"],
];

export interface ReceiverOptions {
  readonly talker: string;
  readonly source: string;
  /** What it tells of the boat, once a second. */
  readonly seen: () => BoatState | null;
  readonly startMs?: number;
}

export function startReceiver(
  air: Air,
  link: StutteringLink,
  { talker, source, seen, startMs = 0 }: ReceiverOptions,
): void {
  const { clock, random } = air;
  const types = random.pick(SENTENCES);
  const delayMs = random.whole(0, 900);
  // A receiver that knows no leap seconds yet, one that is slow, and one that lost a day.
  const clockErrorMs = random.pick([0, 0, 0, 18_000, 2_000, -6_000, -86_400_000]);
  const rightAtM = random.whole(0, 300_000);
  if (clockErrorMs !== 0) clock.set(() => air.disturb(), rightAtM - clock.m);
  const second = () => {
    const boat = seen();
    const utc = Math.floor(air.gpsTime()) + (clock.m < rightAtM ? clockErrorMs : 0);
    clock.set(() => {
      if (boat === null) return;
      for (const type of types) {
        const body = gpsSentences[type](boat, utc).replace(/^\$GP|\*..$/g, "");
        link.hear(sentence(talker + body), source);
      }
    }, delayMs);
    clock.set(second, 1_000);
  };
  clock.set(second, startMs);
}
