// Who is aboard, read off the crew's document.
import type { DocCell } from "./cell.ts";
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
