// Who is aboard, read off the crew's document.
import { deviceName, personName } from "../../../deviceNames.ts";
import type { DocCell } from "./cell.ts";
import type { CrewDoc } from "./crewDoc.ts";
import { compareHlc, type Hlc } from "./hlc.ts";

interface Member {
  readonly id: string;
  readonly joinedAt: Hlc;
  readonly status: DocCell<"active" | "left" | "removed">;
}

/** In the order in which they joined. */
export const activeMembers = <M extends Member>({ members }: { readonly members: Readonly<Record<string, M>> }): M[] =>
  Object.values(members)
    .filter(({ status }) => status.v === "active")
    .sort((a, b) => compareHlc(a.joinedAt, b.joinedAt) || (a.id < b.id ? -1 : 1));

/** As said to a person: the member's name, else its device's. Empty for nobody. */
export function memberName({ members }: Pick<CrewDoc, "members">, id: string): string {
  const member = Object.hasOwn(members, id) ? members[id] : undefined;
  return member ? personName(member.name.v) || deviceName(member.label?.v, member.deviceKind?.v) : "";
}

/** By its own word; who has not said is aboard. */
export const isAshore = ({ members }: Pick<CrewDoc, "members">, id: string): boolean =>
  members[id]?.aboard?.v?.ashore === true;
