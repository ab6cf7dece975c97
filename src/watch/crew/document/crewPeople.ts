// What a crew says of people, as its document has it, whatever devices they have.
import type { CrewDoc } from "./crewDoc.ts";
import { accountOf } from "./crewRights.ts";
import { compareHlc } from "./hlc.ts";

export interface CrewPerson {
  readonly account: string;
  /** "left": by themselves; "off": somebody else took them off. */
  readonly word: "aboard" | "left" | "off";
}

/** The backend takes no more at once. */
const PEOPLE_MAX = 64;

/** Aboard is who has a device there; of the others the last one tells. */
export function crewPeople(doc: CrewDoc): readonly CrewPerson[] {
  // What counts more comes later: devices aboard, and what was written last.
  const devices = Object.values(doc.members).sort(
    (a, b) => Number(a.status.v === "active") - Number(b.status.v === "active") || compareHlc(a.status.at, b.status.at),
  );
  const people = new Map<string, CrewPerson>();
  for (const { account, status } of devices) {
    if (!account?.v) continue;
    const isOff = status.v === "removed" && accountOf(doc, status.by) !== account.v;
    people.delete(account.v);
    people.set(account.v, { account: account.v, word: status.v === "active" ? "aboard" : isOff ? "off" : "left" });
  }
  return [...people.values()].slice(-PEOPLE_MAX);
}
