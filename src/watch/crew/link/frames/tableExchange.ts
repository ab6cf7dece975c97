// Frames of newer builds wait here until their schema table is there; this build's own goes to whoever asks for it.
import { recordOf } from "../../../../json.ts";
import type { CrewStepContext } from "../../../context.ts";
import type { HeardBy } from "../../transport/routes.ts";
import type { HeardItem, ItemBodies } from "../../wire/crewItem.ts";
import { encodeItem } from "../../wire/wireItems.ts";
import type { WireWants } from "../../wire/wireWants.ts";
import type { Link } from "../linkState.ts";
import { type OutgoingLink, seal } from "./outgoing.ts";

export interface SealedFrame {
  readonly channel: string;
  readonly sealed: Uint8Array;
  readonly by: HeardBy;
  /** How long it had been under way when it came: another member carried it here. */
  readonly lagMs: number;
}

export interface HeldFrame extends SealedFrame {
  readonly atM: number;
}

export interface TableFields {
  readonly tableWants: WireWants<HeldFrame>;
  /** Their table has come, and they are to be received again. */
  readonly releasedFrames: HeldFrame[];
  /** The missing tables that the crew's view tells of. */
  tablesSaid: string;
}

export type TableLink = Pick<Link, "channel" | "viewDirty"> & TableFields & OutgoingLink;

export function holdFrame(link: TableLink, c: CrewStepContext, schemaId: string, frame: SealedFrame): void {
  link.tableWants.hold(c, schemaId, { ...frame, atM: c.m }, frame.sealed.length);
}

export function tableStep(link: TableLink, c: CrewStepContext): void {
  for (const id of link.tableWants.tick(c)) sendInBase(link, c, "wire-want", { id });
  if (link.tableWants.answer(c, false)) sendTable(link, c);
  const said = JSON.stringify(link.tableWants.said(c.m));
  if (said !== link.tablesSaid) link.viewDirty = true;
  link.tablesSaid = said;
}

export function takeWant(link: TableLink, c: CrewStepContext, { body }: HeardItem): void {
  const isOwn = recordOf(body).id === link.channel.tables.own.id;
  if (isOwn && link.tableWants.answer(c, true)) sendTable(link, c);
}

function sendTable(link: TableLink, c: CrewStepContext): void {
  const { tables } = link.channel;
  for (const part of tables.ownParts()) sendInBase(link, c, "wire-table", part);
  c.log("crew-wire", { action: "sent-table", id: tables.own.id });
}

/** Alone, to everybody, and in the table that every build reads. */
function sendInBase<Kind extends "wire-want" | "wire-table">(
  link: TableLink,
  c: CrewStepContext,
  kind: Kind,
  body: ItemBodies[Kind],
): void {
  const stamp = Math.round(c.t);
  const table = link.channel.tables.base;
  const item = encodeItem(kind, body, stamp, table);
  if (item) seal(link, c, { stamp, items: [item], route: { urgent: true }, table });
}

/** A table is taken only if one of the frames that wait for it opens by it. */
export function takeTablePart(link: TableLink, c: CrewStepContext, { sender: from, body }: HeardItem): void {
  const whole = link.tableWants.part(from, body);
  if (!whole) return;
  const { id, text } = whole;
  const { tables } = link.channel;
  const table = tables.check(id, text);
  const held = link.tableWants.held(id);
  if (typeof table === "string") {
    c.log("crew-wire", { action: "table-refused", id, from, why: table });
    return;
  }
  const unreadable = new Set<HeldFrame>();
  const isRead = held.some((frame) => {
    const opens = link.channel.opens(frame.channel, frame.sealed, table);
    if (opens === false) unreadable.add(frame);
    return opens;
  });
  if (!isRead) {
    c.log("crew-wire", { action: "table-refused", id, from, why: "frames" });
    // With the table sent again they would be tried again.
    link.tableWants.drop(c, id, unreadable);
    return;
  }
  tables.keep(c, table);
  c.log("crew-wire", { action: "table", id, fp: table.fp, from, held: held.length });
  link.releasedFrames.push(...link.tableWants.take(id));
  link.viewDirty = true;
}
