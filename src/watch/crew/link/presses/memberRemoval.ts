// Removes members, and gives those that stay a new key.
import type { CrewStepContext } from "../../../context.ts";
import { memberOf } from "../../document/crewRoles.ts";
import { nextKeyCell } from "../../document/epochCell.ts";
import { crewRemovedTokens } from "../../sealing/crewKeys.ts";
import { crewOf, type Link } from "../linkState.ts";

type RemovingLink = Pick<Link, "replica" | "leaving" | "vault" | "ends" | "announce" | "docChanged" | "forgetMembers">;

export function removeMembers(link: RemovingLink, c: CrewStepContext, ids: readonly string[]): void {
  // Without a crew there is nothing to remove, and the call ends with no effect.
  const replica = crewOf(link);
  if (!replica) return;
  const { selfId } = link.vault;
  // Taken before the new epoch is written, because the removal tokens further down are made from
  // the keys held until now.
  const keys = replica.epochKeys(c.t);
  // This filter does the removing itself. An id stays in the list only if it is a member other
  // than this device and the update was accepted, so the later steps skip refused ids.
  const removed = ids.filter(
    (id) =>
      id !== selfId &&
      memberOf(replica.doc, id) !== undefined &&
      replica.update(c, { t: "member", id, status: "removed" }) !== null,
  );
  // Without a real removal the key stays and nobody is told.
  if (removed.length === 0) return;
  // Must follow the removals, because the new cell is made from the document as it now stands.
  const { cell } = nextKeyCell((count) => c.rand(count), replica.doc, replica.epoch);
  replica.update(c, { t: "epoch", ...cell });
  // Both in one document: whoever hears of the removal has the new key with it.
  link.announce(c);
  link.ends.ended(c, crewRemovedTokens(keys, removed));
  for (const id of removed) {
    link.forgetMembers(id);
    c.log("crew-doc", { action: "removed", id, epoch: cell.n, members: Object.keys(cell.keys).length });
  }
  link.docChanged(c);
}
