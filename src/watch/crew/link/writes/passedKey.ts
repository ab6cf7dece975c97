// The crew's present key as the server passes it on to members that slept: sealed for each, and proven to each by who tells it.
import { isRecord, listOf } from "../../../../json.ts";
import type { CrewStepContext } from "../../../context.ts";
import type { CrewDoc } from "../../document/crewDoc.ts";
import { crewEntry } from "../../document/docParts.ts";
import { keyIn } from "../../document/epochCell.ts";
import { crewOf, type Link, others } from "../linkState.ts";
import { isProven, type ProvingLink, proofOf } from "./provenDoc.ts";

export interface PassedKey {
  readonly doc: CrewDoc;
  /** By member. */
  readonly proofs: Readonly<Record<string, string>>;
}

/** Null: the crew never changed her key, or this device has another one than the document gives. */
export function keyToPass(link: ProvingLink & Pick<Link, "othersMemo">): PassedKey | null {
  const replica = crewOf(link);
  const { selfId, devicePriv } = link.vault;
  if (!replica || keyIn(replica.doc, selfId, devicePriv)?.key !== replica.key) return null;
  const doc = crewEntry(replica.doc);
  const proofs = others(link).flatMap((id) => {
    const proof = proofOf(link, id, doc);
    return proof === null ? [] : [[id, proof]];
  });
  return { doc, proofs: Object.fromEntries(proofs) };
}

/**
 * Taken as if its teller had sent it: a server that makes one up, or tells an old one, changes nothing. What gives no key may be
 * an old word that this member was removed, and it was invited again since.
 */
export function takePassedKeys(link: ProvingLink & Pick<Link, "docFrame">, c: CrewStepContext, keys: unknown): void {
  for (const { sender, doc, proof } of listOf(keys).filter(isRecord)) {
    const body = { kind: "state", doc, more: true, proof };
    if (typeof sender !== "string" || !isRecord(doc) || !doc.epoch || !isProven(link, sender, body)) continue;
    link.docFrame(c, { sender, kind: "doc", body, dev: "", seq: 0, hlc: 0 });
  }
}
