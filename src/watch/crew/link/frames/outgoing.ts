// Gathers items into as few frames as possible: a radio that sends one frame wakes once.
import { keepRecent } from "../../../../keepRecent.ts";
import type { CrewStepContext } from "../../../context.ts";
import type { FrameRoute } from "../../transport/routes.ts";
import { FRAME_FULL_BYTES, type ItemBodies, type ItemKind, WIRE_MAX_ITEMS } from "../../wire/crewItem.ts";
import type { SchemaTable } from "../../wire/schemaTable.ts";
import { encodeItem } from "../../wire/wireItems.ts";
import type { WireBits } from "../../wire/wireType.ts";
import { type Link, others, type SendHow } from "../linkState.ts";
import { GRID_ROUTE, routeKey, routeOf, URGENT_KINDS } from "./route.ts";

/** These come several times a second, and wait a little for others to the same members. */
const WAITING_KINDS: ReadonlySet<ItemKind> = new Set(["pos", "inst", "ais"]);
const BATCH_MS = 250;
/** After so many frames that waited for nothing, the next goes with its own step. */
const LONE_FRAMES = 2;
const PACES_KEPT = 32;

export interface OutgoingFields {
  /** Frames that fill up, by the keys of their routes. */
  readonly batches: Map<string, Batch>;
  readonly paces: Map<string, Pace>;
  /** The grid's frame is being put together: nothing goes before it is complete. */
  holding: boolean;
}

interface Batch {
  readonly route: FrameRoute;
  /** The times of its items count from here, wall ms. */
  readonly stamp: number;
  readonly items: WireBits[];
  bytes: number;
  dueM: number;
  readonly openedM: number;
  /** The link's step in which it opened. */
  readonly step: number;
  /** An item joined in a later step. */
  gathered: boolean;
  /** It holds an item that waits. */
  waits: boolean;
}

/** Of the frames with waiting items on one route. */
interface Pace {
  /** When the last one left. */
  readonly outM: number;
  /** How many in a row had gathered nothing. */
  readonly lone: number;
}

export const newOutgoing = (): OutgoingFields => ({ batches: new Map(), paces: new Map(), holding: false });

export type OutgoingLink = Pick<
  Link,
  "replica" | "vault" | "othersMemo" | "channel" | "transport" | "lastToM" | "lastToGrid" | "gridIndex" | "steps"
> &
  OutgoingFields;

export function send<Kind extends ItemKind>(
  link: OutgoingLink,
  c: CrewStepContext,
  kind: Kind,
  body: ItemBodies[Kind],
  how: SendHow = {},
): boolean {
  const route = routeOf(how, URGENT_KINDS.has(kind), others(link));
  if (!route) return true;
  if (how.only !== undefined || how.channel !== undefined) {
    const stamp = Math.round(c.t);
    const item = encodeItem(kind, body, stamp);
    return seal(link, c, { stamp, items: item ? [item] : [], route, ...how });
  }
  const key = routeKey(route);
  const { batch, item, isNew } = roomFor(link, c, route, key, (stamp) => encodeItem(kind, body, stamp));
  if (item) {
    batch.items.push(item);
    batch.bytes += item.bytes.length;
  }
  markSent(link, c, route);
  if (WAITING_KINDS.has(kind)) {
    batch.waits = true;
    const pace = link.paces.get(key);
    if (isNew && pace && pace.lone >= LONE_FRAMES && c.m - pace.outM >= BATCH_MS) batch.dueM = c.m;
  } else if (!link.holding) {
    return flush(link, c, key);
  }
  return true;
}

/** The frame that fills up for that route, with the item encoded for it. A full one goes first, and the item opens the next. */
function roomFor(
  link: OutgoingLink,
  c: CrewStepContext,
  route: FrameRoute,
  key: string,
  encode: (stamp: number) => WireBits | null,
): { readonly batch: Batch; readonly item: WireBits | null; readonly isNew: boolean } {
  const filling = link.batches.get(key);
  if (filling) {
    const item = encode(filling.stamp);
    const bytes = filling.bytes + (item?.bytes.length ?? 0);
    if (bytes <= FRAME_FULL_BYTES && filling.items.length < WIRE_MAX_ITEMS) {
      if (filling.step !== link.steps) filling.gathered = true;
      return { batch: filling, item, isNew: false };
    }
    flush(link, c, key);
  }
  const stamp = Math.round(c.t);
  const opened = { openedM: c.m, dueM: c.m + BATCH_MS, step: link.steps };
  const batch: Batch = { route, stamp, items: [], bytes: 0, ...opened, gathered: false, waits: false };
  link.batches.set(key, batch);
  return { batch, item: encode(stamp), isNew: true };
}

function flush(link: OutgoingLink, c: CrewStepContext, key: string): boolean {
  const batch = link.batches.get(key);
  if (!batch) return true;
  link.batches.delete(key);
  if (batch.waits) {
    const before = link.paces.get(key);
    const isLone = !batch.gathered && batch.openedM - (before?.outM ?? Number.NEGATIVE_INFINITY) >= BATCH_MS;
    const lone = isLone ? Math.min(LONE_FRAMES, (before?.lone ?? 0) + 1) : 0;
    keepRecent(link.paces, key, { outM: c.m, lone }, PACES_KEPT);
  }
  return seal(link, c, batch);
}

/** Sends the frames that have waited long enough. */
export function flushDue(link: OutgoingLink, c: CrewStepContext): void {
  for (const [key, { dueM }] of [...link.batches]) if (dueM <= c.m) flush(link, c, key);
}

/** When `run` throws, what it sent so far waits like any other frame. */
export function inGridFrame(link: OutgoingLink, c: CrewStepContext, run: () => void): void {
  link.holding = true;
  try {
    run();
  } finally {
    link.holding = false;
  }
  flush(link, c, routeKey(GRID_ROUTE));
}

export function sealOut(
  link: OutgoingLink,
  c: CrewStepContext,
  stamp: number,
  items: readonly WireBits[],
  how: SendHow = {},
): boolean {
  const route = routeOf(how, false, others(link));
  return route === null || seal(link, c, { stamp, items, route, ...how });
}

interface SealedAs {
  readonly stamp: number;
  readonly items: readonly WireBits[];
  readonly route: FrameRoute;
  readonly only?: string;
  readonly channel?: string;
  readonly table?: SchemaTable;
}

/** False: there is no such key, or no frame number could be stored. */
export function seal(link: OutgoingLink, c: CrewStepContext, as: SealedAs): boolean {
  const { stamp, items, route, only, channel, table } = as;
  const sealed = link.channel.sealWire(c, stamp, items, {
    ...(only !== undefined && { to: only }),
    ...(channel !== undefined && { channel }),
    ...(table && { table }),
  });
  if (!sealed) return false;
  link.transport.put(c, sealed.channel, sealed.sealed, route);
  markSent(link, c, route);
  return true;
}

/** Heartbeats go to those to whom nothing went for a while. */
function markSent(link: OutgoingLink, c: CrewStepContext, { to }: FrameRoute): void {
  const tick = link.gridIndex(c);
  for (const member of to ?? others(link)) {
    link.lastToM.set(member, c.m);
    link.lastToGrid.set(member, tick);
  }
}
