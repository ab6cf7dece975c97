// Opens what came, once, whichever way it came first.

import { recordOf } from "../../../../json.ts";
import { isFiniteNumber } from "../../../../numbers.ts";
import type { CrewStepContext } from "../../../context.ts";
import { isAshore, wasRemoved } from "../../document/crewRoles.ts";
import type { TakenFrame } from "../../sealing/frameChannel.ts";
import type { PathName } from "../../transport/routes.ts";
import { crewOf, type Link } from "../linkState.ts";
import type { FrameLateness } from "./frameLateness.ts";
import { type DispatchLink, takeItem } from "./itemDispatch.ts";
import { peer } from "./peerRecord.ts";
import { holdFrame, type SealedFrame } from "./tableExchange.ts";

/** A carrier that claims more is not believed: the frame's own stamp tells better. */
const LAG_MAX_MS = 60_000;
/** From so much on, the view tells that a member's clock is wrong. */
const SKEW_MS = 60_000;

export type IncomingLink = DispatchLink & { readonly lateness: FrameLateness };

export function received(
  link: IncomingLink,
  c: CrewStepContext,
  channel: string,
  message: Uint8Array | object,
  path: PathName,
  address: string | null,
): boolean {
  if (!link.channel.owns(channel)) return link.pairing.receive(c, channel, message);
  if (link.leaving || !(message instanceof Uint8Array)) return false;
  link.channel.stepBegins();
  const taken = open(link, c, { channel, sealed: message, by: { path, bridged: false, address }, lagMs: 0 });
  // A table that came in this frame may open others.
  for (let held = link.releasedFrames.shift(); held; held = link.releasedFrames.shift()) {
    open(link, c, { ...held, lagMs: held.lagMs + c.m - held.atM });
  }
  return taken;
}

/** `lagMs`: how long it is known to have been under way, and to have waited here. */
function open(link: IncomingLink, c: CrewStepContext, frame: SealedFrame): boolean {
  const { channel, sealed, by } = frame;
  const taken = link.channel.take(c, channel, sealed);
  if (!taken) return false;
  if ("schemaId" in taken) {
    // Under an earlier key it is left: somebody removed could fill the places of all that wait.
    if (channel === link.channel.open[0]?.channel) holdFrame(link, c, taken.schemaId, frame);
    return false;
  }
  const { sender, hlc } = taken.head;
  if (taken.stale) return openStale(link, c, taken, channel);
  if (taken.dup) {
    link.transport.credit(c, sender, by);
    return false;
  }
  if (link.replica && wasRemoved(link.replica.doc, sender)) {
    // Nothing that it says counts any more. It may not know: it is told.
    link.greet(c, sender, channel, 0);
    return false;
  }
  heard(link, c, taken, frame);
  const lateMs = Math.max(frame.lagMs, link.lateness.take(sender, hlc, c));
  const carried = taken.items.find(({ kind }) => kind === "fwd");
  if (carried) {
    openCarried(link, c, frame, carried.body);
    return true;
  }
  if (!by.bridged) offerBridge(link, c, taken, frame);
  for (const item of taken.forMe ? taken.items : []) {
    // The item before may have ended the crew.
    if (crewOf(link)) takeItem(link, c, item, lateMs);
  }
  return true;
}

/**
 * Whoever was removed has the earlier keys as well, and can speak in any member's name: nothing counts but what leads to the
 * present key, here or there. Nobody is heard by it, or a member that is silent would seem to be there.
 */
function openStale(
  link: IncomingLink,
  c: CrewStepContext,
  { head, items, forMe }: TakenFrame,
  channel: string,
): boolean {
  // What leads here comes alone.
  const [item] = forMe && items.length === 1 ? items : [];
  const isLed = item !== undefined && link.leadFrame(c, item);
  // Under the present key it may be recorded, or this device the one that is late: the sender would be told wrong things.
  const isEarlier = channel !== link.channel.open[0]?.channel;
  if (!isLed && isEarlier) link.greet(c, head.sender, channel, 0);
  return isLed;
}

function heard(link: IncomingLink, c: CrewStepContext, { head }: TakenFrame, { channel, by }: SealedFrame): void {
  const { sender, hlc } = head;
  const quietMs = link.transport.heard(c, sender, by);
  link.transport.bridgeTick(c);
  const skewMs = hlc - c.t;
  peer(link, sender).skewMs = Math.abs(skewMs) >= SKEW_MS ? skewMs : null;
  link.greet(c, sender, channel, quietMs);
  link.readvertise(c, sender, quietMs);
}

/** The frame of another member, which the sender carried here. One is carried once, never again. */
function openCarried(link: IncomingLink, c: CrewStepContext, frame: SealedFrame, body: unknown): void {
  const { f: sealed, lag } = recordOf(body);
  if (frame.by.bridged || !(sealed instanceof Uint8Array)) return;
  const lagMs = isFiniteNumber(lag) && lag > 0 && lag <= LAG_MAX_MS ? lag : 0;
  const by = { path: frame.by.path, bridged: true, address: null };
  open(link, c, { channel: frame.channel, sealed, by, lagMs: frame.lagMs + lagMs });
}

/** Members that only this device reaches get it too. */
function offerBridge(link: IncomingLink, c: CrewStepContext, { head, items }: TakenFrame, frame: SealedFrame): void {
  const { sender, dev, seq, to } = head;
  link.transport.bridgeOffer(c, {
    channel: frame.channel,
    sealed: frame.sealed,
    path: frame.by.path,
    sender,
    key: `${sender}.${dev}.${seq}`,
    kinds: items.map(({ kind }) => kind),
    heldMs: frame.lagMs,
    ...(to !== undefined && { to }),
  });
}

/** Whether the member has a use for a frame with items of these kinds. */
export function wantedBy(
  { replica, instRelay, vault }: Pick<Link, "replica" | "instRelay" | "vault">,
  member: string,
  kinds: readonly string[],
): boolean {
  const { live, groups } = instRelay.wantsOf(member, vault.selfId);
  const isWanted = (kind: string) => {
    if (kind === "inst") return groups !== 0;
    return kind !== "ais" || replica === null || !isAshore(replica.doc, member);
  };
  return live || kinds.some(isWanted);
}
