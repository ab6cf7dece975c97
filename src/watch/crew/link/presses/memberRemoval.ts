// Removes members, and gives those that stay a new key.
import type { CrewStepContext } from "../../../context.ts";
import { memberOf } from "../../document/crewRoles.ts";
import { nextKeyCell } from "../../document/epochCell.ts";
import { crewRemovedToken } from "../../sealing/crewKeys.ts";
import { crewOf, type Link } from "../linkState.ts";

type RemovingLink = Pick<Link, "replica" | "leaving" | "vault" | "ends" | "announce" | "docChanged" | "forgetMembers">;

/** `isLeaving`: this device goes too, and gets no key. */
export function removeMembers(link: RemovingLink, c: CrewStepContext, ids: readonly string[], isLeaving = false): void {
  const replica = crewOf(link);
  if (!replica) return;
  const { selfId } = link.vault;
  const keys = replica.epochKeys(c.t);
  const removed = ids.filter(
    (id) =>
      id !== selfId &&
      memberOf(replica.doc, id) !== undefined &&
      replica.update(c, { t: "member", id, status: "removed" }) !== null,
  );
  if (removed.length === 0) return;
  if (isLeaving) replica.update(c, { t: "member", id: selfId, status: "left" });
  const { cell } = nextKeyCell((count) => c.rand(count), replica.doc, replica.epoch);
  replica.update(c, { t: "epoch", ...cell });
  // All in one document: whoever hears who is gone has the new key with it, and heeds little that comes under the old one.
  link.announce(c);
  // One that is switched off asks the server, under whichever key it has.
  link.ends.ended(
    c,
    removed.flatMap((id) => keys.map(({ key }) => crewRemovedToken(key, id))),
  );
  for (const id of removed) {
    link.forgetMembers(id);
    c.log("crew-doc", { action: "removed", id, epoch: cell.n, members: Object.keys(cell.keys).length });
  }
  link.docChanged(c);
}
