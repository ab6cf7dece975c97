// Hands each item to the part of the link that it is for.
import { recordOf } from "../../../../json.ts";
import { CHAT_KINDS } from "../../../chat/chatItem.ts";
import type { CrewStepContext } from "../../../context.ts";
import type { HeardItem } from "../../wire/crewItem.ts";
import { guard } from "../guard.ts";
import type { Link } from "../linkState.ts";
import { answerClock, type ClockFields, takeClock } from "./clockExchange.ts";
import { takeAis, takeInstruments, takePosition } from "./peerRecord.ts";
import { type TableLink, takeTablePart, takeWant } from "./tableExchange.ts";

/**
 * Older signals fall out, but the numbers go on: counted from 1, after 65 signals the list holds 2
 * to 65.
 */
const SIGNALS_KEPT = 64;

export interface SignalFields {
  /** The number of the next camera signal. */
  nextSignal: number;
}

export type DispatchLink = Link & ClockFields & TableLink & SignalFields;

/**
 * Handlers that need fewer arguments may declare fewer; `takeItem` passes all four to each.
 */
type Take = (link: DispatchLink, c: CrewStepContext, item: HeardItem, lateMs: number) => void;

const takePress: Take = (link, c, item, lateMs) => link.takePress(c, item, lateMs);
const takeChat: Take = (link, c, item) => link.takeChat(c, item);

/**
 * The kind comes from the wire and may be any string. A Map has no inherited keys, so a kind like
 * "constructor" finds nothing, which a plain object would not ensure.
 */
const TAKES: ReadonlyMap<string, Take> = new Map<string, Take>([
  ["doc", (link, c, item) => link.docFrame(c, item)],
  ["clock-query", answerClock],
  ["clock-reply", takeClock],
  ["pos", takePosition],
  ["inst", takeInstruments],
  ["ais", (link, _, item) => takeAis(link, item)],
  ["lnk", (link, c, item) => link.takeAdvert(c, item)],
  ["raise", takePress],
  ["silence", takePress],
  [
    "hist",
    (link, c, { sender, body }) =>
      guard(c, "crew-history-error", () => link.hist.addMsg(c.m, sender, recordOf(body).b)),
  ],
  ["wire-want", takeWant],
  ["wire-table", takeTablePart],
  ["call", (link, c, { sender, body }) => link.callFrame(c, sender, recordOf(body).c)],
  ["cam", takeCamera],
  ...CHAT_KINDS.map((kind) => [kind, takeChat] as const),
]);

/** An item of a kind that this build does not know is passed over. `lateMs`: how long it was under way. */
export function takeItem(link: DispatchLink, c: CrewStepContext, item: HeardItem, lateMs: number): void {
  // The `?.` is what passes over an unknown kind: the lookup gives undefined, and nothing is
  // called.
  TAKES.get(item.kind)?.(link, c, item, lateMs);
}

/**
 * Only a frame from which `link.camera` makes a signal uses up a number and marks the view as
 * changed.
 */
function takeCamera(link: DispatchLink, c: CrewStepContext, { sender: from, body }: HeardItem): void {
  const signal = link.camera.frame(c, from, body);
  if (!signal) return;
  // Builds a new array instead of pushing, so whoever still holds the earlier list does not see it
  // change. The number must be read before it is raised below, or the first signal would skip one.
  link.signals = [...link.signals, { n: link.nextSignal, from, signal }].slice(-SIGNALS_KEPT);
  link.nextSignal += 1;
  link.viewDirty = true;
}
