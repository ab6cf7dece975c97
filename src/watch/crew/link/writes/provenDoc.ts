// What goes to one member under an earlier key of the crew. Whoever was removed has that key too, so its sender proves who it is.
import { b64url, parseB64url, utf8 } from "../../../../bytes.ts";
import { stableStringify } from "../../../../canonicalText.ts";
import { recordOf } from "../../../../json.ts";
import { keepRecent } from "../../../../keepRecent.ts";
import type { CrewDoc } from "../../document/crewDoc.ts";
import type { DocPayload } from "../../document/crewRecord.ts";
import { memberOf } from "../../document/crewRoles.ts";
import { tagBy, tagKey } from "../../sealing/deviceKeys.ts";
import { crewOf, type Link } from "../linkState.ts";

export interface ProofFields {
  /** What the tags are made with, by the other's device key. */
  readonly tagKeys: Map<string, Uint8Array | null>;
}

export type ProvingLink = Pick<Link, "replica" | "leaving" | "vault"> & ProofFields;

const KEYS_KEPT = 64;

/**
 * `doc`: a part of the crew's document. The member is not to answer: it would do so under its earlier key. `deviceKey`: as it
 * says itself, for one that this device's document does not list.
 */
export function provenDoc(link: ProvingLink, member: string, doc: CrewDoc, deviceKey?: string): DocPayload {
  const proof = proofOf(link, member, doc, deviceKey);
  return { kind: "state", doc, more: true, key: link.vault.devicePub, ...(proof !== null && { proof }) };
}

/** Whether the member sent it that this device's own document lists, with the device key that it has there. */
export function isProven(link: ProvingLink, sender: string, body: unknown): boolean {
  const { doc, proof } = recordOf(body);
  const crew = crewOf(link);
  if (typeof proof !== "string" || !crew || memberOf(crew.doc, sender)?.status.v !== "active") return false;
  return proofOf(link, sender, doc) === proof;
}

/** The same on both sides. Null: no device key is known of the other. */
export function proofOf(link: ProvingLink, other: string, doc: unknown, told?: string): string | null {
  const deviceKey = (link.replica && memberOf(link.replica.doc, other)?.key?.v) ?? told;
  const key = deviceKey ? keyWith(link, deviceKey) : null;
  return key && b64url(tagBy(key, utf8(`doc|${stableStringify(doc)}`)));
}

function keyWith({ tagKeys, vault }: ProvingLink, deviceKey: string): Uint8Array | null {
  const known = tagKeys.get(deviceKey);
  if (known !== undefined) return known;
  const pub = parseB64url(deviceKey);
  const key = pub ? tagKey(vault.devicePriv, pub) : null;
  keepRecent(tagKeys, deviceKey, key, KEYS_KEPT);
  return key;
}
