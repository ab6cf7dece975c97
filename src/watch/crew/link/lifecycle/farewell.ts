// Tells a crew that this device left it, a few times: the others may not hear the first.
import type { CrewStepContext } from "../../../context.ts";
import type { CrewHandoff } from "../../document/crewRecord.ts";
import { docParts } from "../../document/docParts.ts";
import { FrameChannel } from "../../sealing/frameChannel.ts";
import { encodeItem } from "../../wire/wireItems.ts";
import { crewOf, type Farewell, type Link, type Parting } from "../linkState.ts";

/** How long a device that left says so. */
export const FAREWELL_MS = 5000;
const AGAIN_MS = [1500, 3000];

/** `atOnce`: the first time is still to come. */
export const partingFrom = (m: number, atOnce: boolean, forMs = FAREWELL_MS): Parting => ({
  untilM: m + forMs,
  again: (atOnce ? [0, ...AGAIN_MS] : AGAIN_MS).map((ms) => m + ms),
});

/** `crew`: with this device marked as gone. Its frames are numbered like all of this device's. */
export function farewellTo(
  { vault, channel }: Pick<Link, "vault" | "channel">,
  { m }: CrewStepContext,
  crew: CrewHandoff,
  forMs?: number,
): Farewell {
  const own = new FrameChannel(vault, channel.tables);
  own.setEpochs([crew]);
  return { ...partingFrom(m, true, forMs), channel: own, crew };
}

/** On every way, whoever is heard: this device no longer follows who is where in that crew. */
function sendFarewell({ farewell, transport }: Pick<Link, "farewell" | "transport">, c: CrewStepContext): void {
  if (!farewell) return;
  const { channel, crew } = farewell;
  const stamp = Math.round(c.t);
  for (const part of docParts(crew.doc, "")) {
    // As if another part came: nobody is to answer a device that has gone.
    const item = encodeItem("doc", { ...part, more: true }, stamp);
    const frame = item && channel.sealWire(c, stamp, [item]);
    if (frame) transport.post(c, frame.channel, frame.sealed);
  }
}

export function farewellReady(link: Link, c: CrewStepContext, channel: string | null): void {
  if (channel === null || link.farewell?.channel.owns(channel)) sendFarewell(link, c);
}

export function partingStep(link: Link, c: CrewStepContext): void {
  const { farewell, leaving } = link;
  if (farewell) {
    const { isDue, left } = nextOf(farewell, c.m);
    link.farewell = left;
    if (!left) crewOf(link)?.clearFarewell(c);
    else if (isDue) sendFarewell(link, c);
  }
  if (leaving) {
    const { isDue, left } = nextOf(leaving, c.m);
    if (isDue) {
      link.announce(c);
      link.sayGone(c);
    }
    if (left) link.leaving = left;
    else link.dropCrew(c, "left");
  }
}

/** Whether it is said now, and what is left of it after that. */
function nextOf<P extends Parting>(parting: P, m: number): { readonly isDue: boolean; readonly left: P | null } {
  const again = parting.again.filter((atM) => atM > m);
  const isDue = again.length < parting.again.length;
  return { isDue, left: m < parting.untilM ? (isDue ? { ...parting, again } : parting) : null };
}

export const partingDue = ({ farewell, leaving }: Pick<Link, "farewell" | "leaving">): readonly number[] =>
  [farewell, leaving].flatMap((parting) => (parting ? [parting.untilM, ...parting.again] : []));
