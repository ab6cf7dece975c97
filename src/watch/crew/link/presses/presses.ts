// Raise and Silence: pressed on one device, they act on every other one once, and never on an alarm that began later.
import { recordOf } from "../../../../json.ts";
import { isFiniteNumber } from "../../../../numbers.ts";
import { sinceMs } from "../../../../time/sinceMs.ts";
import type { CrewStepContext } from "../../../context.ts";
import { isAnchorName } from "../../document/crewAnchors.ts";
import { memberName } from "../../document/crewRoles.ts";
import { type CrewSilence, parseCrewSilence } from "../../document/silenceRecords.ts";
import { randomId } from "../../randomId.ts";
import { Seen } from "../../seen.ts";
import type { HeardItem } from "../../wire/crewItem.ts";
import type { Link } from "../linkState.ts";
import { notice } from "../notices.ts";

/** Each press is sent several times: one of them may be lost. */
const BURST_AT_MS = [0, 5000, 10_000];
/** An older press is not taken from a frame: it may be about an alarm of before. The document still brings it. */
export const PRESS_FRESH_MS = 30_000;
export const PRESSES_KEPT = 256;

export interface PressFields {
  /** Still to be sent. */
  bursts: readonly Burst[];
  /** Presses of members that were taken or settled here, by `pressKey`. They outlive a crew. */
  readonly pressesSeen: Seen;
  /** Silences that the document brought before their own frames: the user was told of them. */
  readonly toldByRecord: Seen;
}

/** A Silence, or a Raise with the names of the anchors that it ends. */
type Press = { readonly silence: CrewSilence } | { readonly ends: readonly string[] };

interface Burst {
  readonly atM: number;
  readonly id: string;
  readonly what: Press;
  readonly pressed: { readonly t: number; readonly m: number };
}

export const newPressFields = (): PressFields => ({
  ...{ bursts: [], pressesSeen: new Seen(PRESSES_KEPT) },
  toldByRecord: new Seen(PRESSES_KEPT),
});

export type PressLink = Pick<Link, "replica" | "vault" | "notices" | "viewDirty" | "send" | "sendDigest"> & PressFields;

/** The same for a press's frames and for its record in the document. */
export const pressKey = (member: string, press: string): string => `${member}:${press}`;

export const isAnySilence = ({ drag, weather }: CrewSilence): boolean => drag !== null || weather.length > 0;

/** Answers the press's id; null in no crew. */
export function press(link: PressLink, c: CrewStepContext, what: Press): string | null {
  if (!link.replica) return null;
  const id = randomId(c);
  const pressed = { t: c.t, m: c.m };
  link.bursts = [...link.bursts, ...BURST_AT_MS.map((ms) => ({ atM: c.m + ms, id, what, pressed }))];
  c.log("silence" in what ? "crew-silence" : "crew-raise", { from: link.vault.selfId, sent: true });
  return id;
}

export function sendBursts(link: PressLink, c: CrewStepContext): void {
  const due = link.bursts.filter(({ atM }) => atM <= c.m);
  if (due.length === 0) return;
  link.bursts = link.bursts.filter(({ atM }) => atM > c.m);
  for (const { id, what, pressed } of due) {
    const body = { id, age: sinceMs(pressed, c) };
    if ("silence" in what) link.send(c, "silence", { ...what, ...body });
    else link.send(c, "raise", { ...what, ...body });
  }
}

export function takePress(
  link: PressLink,
  c: CrewStepContext,
  { sender, kind, body }: HeardItem,
  lateMs: number,
): void {
  const { id, age, silence, ends } = recordOf(body);
  const ageMs = lateMs + (isFiniteNumber(age) && age > 0 ? age : 0);
  if (!link.replica || typeof id !== "string" || id === "") return;
  // One that is too old is not marked, for a younger copy of it may come by another way.
  if (ageMs > PRESS_FRESH_MS || !link.pressesSeen.fresh(pressKey(sender, id))) return;
  if (kind === "raise") {
    const name = memberName(link.replica.doc, sender);
    const at = c.t - ageMs;
    c.log("crew-raise", { from: sender, name, ageMs });
    const named = Array.isArray(ends) && { ends: ends.filter(isAnchorName) };
    c.crewFact({ kind: "crew-raise", from: sender, name, at, ...named });
    notice(link, c, { kind: "raised", from: sender, name: name || null, at });
    // What the Raise did to the document is settled with the raiser at once.
    link.sendDigest(c, { only: sender });
    return;
  }
  const pressed = parseCrewSilence(silence);
  if (!pressed || !isAnySilence(pressed)) return;
  if (!link.toldByRecord.has(pressKey(sender, id))) tellSilence(link, c, sender, pressed);
  silenceHere(link, c, sender, pressed, ageMs);
}

/** `via`: "doc" when the document was quicker than the press itself. */
export function tellSilence(
  link: PressLink,
  c: CrewStepContext,
  from: string,
  silence: CrewSilence,
  via?: "doc",
): void {
  const name = nameOf(link, from);
  const { drag, weather } = silence;
  c.log("crew-silence", { from, name, drag: drag !== null, weather: weather.length, ...(via && { via }) });
  notice(link, c, { kind: "silenced", from, name: name || null, silence });
}

/** As if it had been pressed here then. */
export function silenceHere(
  link: PressLink,
  c: CrewStepContext,
  from: string,
  silence: CrewSilence,
  ageMs: number,
): void {
  c.crewFact({ kind: "crew-silence", from, name: nameOf(link, from), at: c.t - ageMs, silence });
}

const nameOf = ({ replica }: PressLink, member: string): string => (replica ? memberName(replica.doc, member) : "");
