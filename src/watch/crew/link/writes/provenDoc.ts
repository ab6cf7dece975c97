// What goes to one member under an earlier key of the crew. Whoever was removed has that key too, so its sender proves who it is.
import { b64url, parseB64url, utf8 } from "../../../../bytes.ts";
import { stableStringify } from "../../../../canonicalText.ts";
import { recordOf } from "../../../../json.ts";
import type { CrewDoc } from "../../document/crewDoc.ts";
import type { DocPayload } from "../../document/crewRecord.ts";
import { memberOf } from "../../document/crewRoles.ts";
import { sharedTag } from "../../sealing/deviceKeys.ts";
import { crewOf, type Link } from "../linkState.ts";

type ProvingLink = Pick<Link, "replica" | "leaving" | "vault">;

/** `doc`: a part of the crew's document. The member is not to answer: it would do so under its earlier key. */
export function provenDoc(link: ProvingLink, member: string, doc: CrewDoc): DocPayload {
  const proof = proofOf(link, member, doc);
  return { kind: "state", doc, more: true, ...(proof !== null && { proof }) };
}

/** Whether the member sent it that this device's own document lists, with the device key that it has there. */
export function isProven(link: ProvingLink, sender: string, body: unknown): boolean {
  const { doc, proof } = recordOf(body);
  const crew = crewOf(link);
  if (typeof proof !== "string" || !crew || memberOf(crew.doc, sender)?.status.v !== "active") return false;
  return proofOf(link, sender, doc) === proof;
}

/** The same on both sides. Null: no device key is known of the other. */
function proofOf({ replica, vault }: ProvingLink, other: string, doc: unknown): string | null {
  const key = replica ? parseB64url(memberOf(replica.doc, other)?.key?.v) : undefined;
  const tag = key && sharedTag(vault.devicePriv, key, utf8(`doc|${stableStringify(doc)}`));
  return tag ? b64url(tag) : null;
}
