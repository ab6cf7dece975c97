// A crew's document for tests. Frozen to its leaves: documents are shared, so nobody may change one.
import type { CrewDoc } from "../../src/watch/crew/document/crewDoc.ts";
import {
  applyCrewDocUpdate,
  createCrewDoc,
  type DocPatch,
  type MemberPatch,
  makeCrewDocUpdate,
} from "../../src/watch/crew/document/docUpdate.ts";
import type { Hlc } from "../../src/watch/crew/document/hlc.ts";

/** A stamp of that wall time. */
export const stampAt = (wall: number, actor = "a", logical = 0): Hlc => ({ wall, logical, actor });

/** The members joined one after the other, from wall time 0 on; the first is captain. */
export function madeCrewDoc(...ids: readonly [captain: string, ...others: string[]]): CrewDoc {
  const [captain, ...others] = ids;
  const first = { id: captain, name: captain, label: "", kind: "", contacts: null };
  return others.reduce(
    (doc, id, i) => written(doc, { t: "member", id, name: id, joinedAt: stampAt(i + 1, captain) }, i + 1, captain),
    frozen(createCrewDoc("c1", stampAt(0, captain), first)),
  );
}

/** The document after that write. */
export const written = (doc: CrewDoc, patch: DocPatch, wall: number, by = "a"): CrewDoc =>
  frozen(applyCrewDocUpdate(doc, makeCrewDocUpdate(by, wall, stampAt(wall, by), patch)));

/** The document after a member wrote into its own entry. */
export const wrote = (doc: CrewDoc, id: string, cells: Omit<MemberPatch, "t" | "id">, wall: number): CrewDoc =>
  written(doc, { t: "member", id, ...cells }, wall, id);

export function frozen<T>(value: T): T {
  if (typeof value === "object" && value !== null && !Object.isFrozen(value)) {
    Object.freeze(value);
    Object.values(value).forEach(frozen);
  }
  return value;
}
