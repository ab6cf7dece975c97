// Silences in the crew's document: for devices that were away when they were pressed.
import { type BothClocks, sinceMs } from "../../../../time/sinceMs.ts";
import type { CrewStepContext, StepClock } from "../../../context.ts";
import type { CrewDoc, CrewMember } from "../../document/crewDoc.ts";
import { activeMembers, memberName, memberOf } from "../../document/crewRoles.ts";
import {
  type CrewSilence,
  parseSilenceRecords,
  SILENCE_RECORDS_KEPT,
  type SilenceRecord,
} from "../../document/silenceRecords.ts";
import { Seen } from "../../seen.ts";
import { crewOf, type Link } from "../linkState.ts";
import {
  isAnySilence,
  PRESS_FRESH_MS,
  PRESSES_KEPT,
  type PressLink,
  pressKey,
  silenceHere,
  tellSilence,
} from "./presses.ts";

/** What was silenced longer ago sounds again. */
const RECORD_MS = 1_800_000;

export interface LateFields {
  /** The records that the document had when the crew began here were looked at: they count as handled. */
  silencesKnown: boolean;
  /** When this device joined the crew; null for a crew kept from before. What was pressed earlier was not for it. */
  joined: StepClock | null;
  /** The document has some that were neither taken nor settled. */
  silencesWait: boolean;
  /** Since when each of those is here, by `pressKey`. */
  silencesMet: ReadonlyMap<string, BothClocks>;
  /**
   * Records that were settled. They do not settle the press itself: where GPS time is wrong a new one looks older than
   * the alarm that it is for, while the press tells its age by itself.
   */
  readonly recordsSeen: Seen;
}

export const newLateFields = (joined: StepClock | null = null): LateFields => ({
  ...{ silencesKnown: false, silencesWait: false, silencesMet: new Map() },
  ...{ joined, recordsSeen: new Seen(PRESSES_KEPT) },
});

type LateLink = PressLink & Pick<Link, "leaving" | "clock" | "write"> & LateFields;

const recordsOf = (member: CrewMember | undefined): readonly SilenceRecord[] =>
  parseSilenceRecords(member?.silenced?.v) ?? [];

/** Into this device's entry. */
export function keepSilence(link: LateLink, c: CrewStepContext, id: string, silence: CrewSilence): void {
  const doc = crewOf(link)?.doc;
  if (!doc) return;
  const { selfId } = link.vault;
  const now = link.clock.now(c.m);
  const record: SilenceRecord = {
    ...{ id, silence, set: doc.anchor?.v?.setAt ?? null },
    ...(now && { observedAt: now.gpsTime, uncertaintyMs: Math.ceil(now.uncertaintyMs) }),
  };
  const isYoung = ({ observedAt }: SilenceRecord) =>
    now !== undefined && observedAt !== undefined && now.gpsTime - observedAt < RECORD_MS;
  const silenced = [...recordsOf(memberOf(doc, selfId)).filter(isYoung), record].slice(-SILENCE_RECORDS_KEPT);
  link.write(c, { t: "member", id: selfId, silenced });
}

/** After each change of the document. */
export function silencesMayDiffer(link: LateLink, { t, m }: StepClock): void {
  const doc = crewOf(link)?.doc;
  if (!doc) return;
  const keys = othersRecords(link, doc).map(([from, { id }]) => pressKey(from, id));
  if (!link.silencesKnown) for (const key of keys) link.pressesSeen.fresh(key);
  link.silencesKnown = true;
  const waiting = keys.filter((key) => !isSettled(link, key));
  link.silencesMet = new Map(waiting.map((key) => [key, link.silencesMet.get(key) ?? { t, m }]));
  link.silencesWait = waiting.length > 0;
}

/**
 * Takes those that this device has not heard. The document also changes when this device's judges have spoken: what they
 * were told then would be lost to them. Without GPS time nobody can tell how old a record is.
 */
export function takeLateSilences(link: LateLink, c: CrewStepContext): void {
  const doc = crewOf(link)?.doc;
  if (!doc || !link.silencesWait || !link.clock.now(c.m)) return;
  link.silencesWait = false;
  for (const [from, record] of othersRecords(link, doc)) takeRecord(link, c, doc, from, record);
}

/** In a step of its own, at once. */
export const lateSilencesDue = (link: LateLink & Pick<Link, "lastM">): number | null =>
  crewOf(link) && link.silencesWait && link.clock.now(link.lastM) ? link.lastM + 1 : null;

const othersRecords = ({ vault }: LateLink, doc: CrewDoc): readonly (readonly [from: string, SilenceRecord])[] =>
  activeMembers(doc)
    .filter(({ id }) => id !== vault.selfId)
    .flatMap((member) => recordsOf(member).map((record) => [member.id, record] as const));

const isSettled = ({ pressesSeen, recordsSeen }: LateLink, key: string): boolean =>
  pressesSeen.has(key) || recordsSeen.has(key);

function takeRecord(link: LateLink, c: CrewStepContext, doc: CrewDoc, from: string, record: SilenceRecord): void {
  const key = pressKey(from, record.id);
  if (isSettled(link, key)) return;
  const toldMs = link.clock.age(record, c.m);
  // Its device did not know GPS time, or this one knows it badly: it waits for another change.
  if (toldMs === undefined) return;
  // It is no younger than it has been here: a slow clock that catches up with it would have it pressed just now.
  const ageMs = Math.max(toldMs, sinceMs(link.silencesMet.get(key) ?? c, c));
  const isYoung = ageMs <= PRESS_FRESH_MS;
  if (link.joined && ageMs > sinceMs(link.joined, c)) {
    (isYoung ? link.pressesSeen : link.recordsSeen).fresh(key);
    return;
  }
  link.recordsSeen.fresh(key);
  if (ageMs >= RECORD_MS) {
    c.log("crew-silence", { from, late: true, taken: false, ageMs: Math.round(ageMs) });
  } else if (isYoung) {
    link.toldByRecord.fresh(key);
    tellSilence(link, c, from, record.silence, "doc");
    silenceHere(link, c, from, record.silence, ageMs);
  } else {
    takeLate(c, doc, from, record, ageMs);
  }
}

/** A drag that was silenced under another anchor says nothing of this one. */
function takeLate(
  c: CrewStepContext,
  doc: CrewDoc,
  from: string,
  { silence, set }: SilenceRecord,
  ageMs: number,
): void {
  const isSameSet = set !== null && set === doc.anchor?.v?.setAt;
  const counting: CrewSilence = { drag: isSameSet ? silence.drag : null, weather: silence.weather };
  if (!isAnySilence(counting)) return;
  const name = memberName(doc, from);
  const { drag, weather } = counting;
  const told = { drag: drag !== null, weather: weather.length };
  c.log("crew-silence", { from, name, late: true, ageMs: Math.round(ageMs), ...told });
  c.crewFact({ kind: "crew-silence", from, name, at: c.t - ageMs, silence: counting, late: true });
}
