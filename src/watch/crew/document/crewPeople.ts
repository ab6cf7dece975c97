// What a crew says of people, as its document has it, whatever devices they have.
import { sinceOf } from "./cell.ts";
import type { CrewDoc, CrewMember } from "./crewDoc.ts";
import { accountOf } from "./crewRights.ts";
import { compareHlc } from "./hlc.ts";
import { joinStays, type Stay } from "./stays.ts";

export interface CrewPerson {
  readonly account: string;
  /** "left": by themselves; "off": somebody else took them off. */
  readonly word: "aboard" | "left" | "off";
  /** When they were aboard, the last one last, and only that one without an end. The crew may have forgotten earlier ones. */
  readonly stays: readonly Stay[];
}

/** The backend takes no more at once. */
const PEOPLE_MAX = 64;
/** Of one person. */
export const STAYS_MAX = 16;

/** Aboard is who has a device there; of the others the last one tells. */
export function crewPeople(doc: CrewDoc): readonly CrewPerson[] {
  // What counts more comes later: devices aboard, and what was written last.
  const devices = Object.values(doc.members).sort(
    (a, b) => Number(a.status.v === "active") - Number(b.status.v === "active") || compareHlc(a.status.at, b.status.at),
  );
  const people = new Map<string, CrewPerson>();
  for (const device of devices) {
    const { status } = device;
    const account = device.account?.v;
    if (!account) continue;
    const isOff = status.v === "removed" && accountOf(doc, status.by) !== account;
    const word = status.v === "active" ? "aboard" : isOff ? "off" : "left";
    const stays = joinStays([...(people.get(account)?.stays ?? []), ...staysOf(device)]).slice(-STAYS_MAX);
    people.delete(account);
    people.set(account, { account, word, stays });
  }
  return [...people.values()].slice(-PEOPLE_MAX);
}

/** Of one device. One that is gone, and of which the crew knows no more, was aboard for no time. */
function staysOf({ status, earlier = [] }: CrewMember): readonly Stay[] {
  const stays: Stay[] = [];
  for (const word of [status, ...earlier].reverse()) {
    const since = sinceOf(word);
    const last = stays.at(-1);
    if (word.v === "active") {
      if (last?.until !== null) stays.push({ from: since, until: null });
      // Who is aboard may be invited once more, or was let in again before the crew heard of the invitation.
      else if (since > (stays.at(-2)?.until ?? 0)) stays.splice(-1, 1, { ...last, from: Math.min(last.from, since) });
    } else if (!last) stays.push({ from: since, until: since });
    else if (last.until === null) stays.splice(-1, 1, { from: last.from, until: Math.max(last.from, since) });
  }
  return stays;
}

/**
 * Since when each member's person is aboard, wall ms: they get nothing that the crew wrote earlier. Without an account it is the
 * device alone.
 */
export function aboardSince(doc: CrewDoc): (member: CrewMember) => number {
  const people = new Map(crewPeople(doc).map(({ account, stays }) => [account, stays]));
  return (member) => (people.get(member.account?.v ?? "") ?? staysOf(member)).at(-1)?.from ?? 0;
}
