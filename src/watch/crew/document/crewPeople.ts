// Whom a crew let aboard and took off, as its document tells: people, whatever devices they have.
import type { CrewDoc } from "./crewDoc.ts";
import { accountOf } from "./crewRights.ts";
import { compareHlc, type Hlc } from "./hlc.ts";

export interface CrewPerson {
  readonly account: string;
  readonly aboard: boolean;
  /** The stamp with which somebody else let them aboard or took them off, as text: a later one is greater. Empty: they came by themselves. */
  readonly at: string;
}

/** The backend takes no more at once. */
const PEOPLE_MAX = 64;
const ACTOR_MAX = 24;

const stampText = ({ wall, logical, actor }: Hlc): string =>
  [...[wall, logical].map((count) => String(count).padStart(16, "0")), actor.slice(0, ACTOR_MAX)].join(" ");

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
    // The latest stand last.
    people.delete(account.v);
    const at = isByOthers ? stampText(status.at) : "";
    if (aboard) {
      people.set(account.v, { account: account.v, aboard, at: before?.aboard && before.at > at ? before.at : at });
    } else if (status.v === "removed" && isByOthers) people.set(account.v, { account: account.v, aboard, at });
  }
  return [...people.values()].slice(-PEOPLE_MAX);
}
