// What a crew says of people, as its document has it, whatever devices they have.
import { sinceOf } from "./cell.ts";
import type { Absence, CrewDoc, CrewMember } from "./crewDoc.ts";
import { accountOf } from "./crewRights.ts";
import { activeMembers } from "./crewRoles.ts";
import { compareHlc } from "./hlc.ts";

export interface CrewPerson {
  readonly account: string;
  /** "left": by themselves; "off": somebody else took them off. */
  readonly word: "aboard" | "left" | "off";
  /** Since when that is so, wall ms. */
  readonly since: number;
  /** Of who is aboard: when they were not, the last time. */
  readonly away?: Absence;
}

/** The backend takes no more at once. */
const PEOPLE_MAX = 64;

/**
 * By account since when the first of its devices aboard is a member, wall ms: a person gets nothing that the crew wrote earlier.
 * Not since `joinedAt`, which stays the first time for who was taken off and invited again.
 */
export function aboardSince(doc: CrewDoc): ReadonlyMap<string, number> {
  const since = new Map<string, number>();
  for (const { account, status } of activeMembers(doc)) {
    if (account?.v) since.set(account.v, Math.min(since.get(account.v) ?? sinceOf(status), sinceOf(status)));
  }
  return since;
}

/** Aboard is who has a device there; of the others the last one tells. */
export function crewPeople(doc: CrewDoc): readonly CrewPerson[] {
  // What counts more comes later: devices aboard, and what was written last.
  const devices = Object.values(doc.members).sort(
    (a, b) => Number(a.status.v === "active") - Number(b.status.v === "active") || compareHlc(a.status.at, b.status.at),
  );
  const aboard = aboardSince(doc);
  const people = new Map<string, CrewPerson>();
  for (const { account: cell, status } of devices) {
    const account = cell?.v;
    if (!account) continue;
    const isOff = status.v === "removed" && accountOf(doc, status.by) !== account;
    const word = status.v === "active" ? "aboard" : isOff ? "off" : "left";
    people.delete(account);
    const away = word === "aboard" ? awayWithAll(devices.filter((device) => device.account?.v === account)) : null;
    people.set(account, { account, word, since: aboard.get(account) ?? sinceOf(status), ...(away && { away }) });
  }
  return [...people.values()].slice(-PEOPLE_MAX);
}

/** From when the last of a person's devices was gone until the first was back, or a new one came. */
function awayWithAll(devices: readonly CrewMember[]): Absence | null {
  const from = Math.max(
    ...devices.map(({ status, away }) => (status.v === "active" ? (away?.from ?? 0) : sinceOf(status))),
  );
  const back = devices.filter(({ status }) => status.v === "active");
  const until = Math.min(...back.map(({ joinedAt, away }) => away?.until ?? joinedAt.wall));
  return from > 0 && from < until ? { from, until } : null;
}
