// Whom a crew let aboard and took off, as its document tells: people, whatever devices they have.
import type { CrewDoc } from "./crewDoc.ts";
import { accountOf } from "./crewRights.ts";
import { compareHlc } from "./hlc.ts";

export interface CrewPerson {
  readonly account: string;
  readonly aboard: boolean;
  /** When somebody else let them aboard or took them off, wall ms; 0: they came by themselves. */
  readonly at: number;
}

/** Aboard is who has a device there. Of who left by themselves nothing is told. */
export function crewPeople(doc: CrewDoc): readonly CrewPerson[] {
  const people = new Map<string, CrewPerson>();
  // What counts more comes later: devices aboard, and what was written last.
  const devices = Object.values(doc.members).sort(
    (a, b) => Number(a.status.v === "active") - Number(b.status.v === "active") || compareHlc(a.status.at, b.status.at),
  );
  for (const { account, status } of devices) {
    if (!account?.v) continue;
    const aboard = status.v === "active";
    const isByOthers = accountOf(doc, status.by) !== account.v;
    const before = people.get(account.v);
    if (aboard) {
      const at = Math.max(isByOthers ? status.at.wall : 0, before?.aboard ? before.at : 0);
      people.set(account.v, { account: account.v, aboard, at });
    } else if (status.v === "removed" && isByOthers) {
      people.set(account.v, { account: account.v, aboard, at: status.at.wall });
    } else people.delete(account.v);
  }
  return [...people.values()];
}
