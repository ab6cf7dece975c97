// What a device keeps of itself in every crew.
import { type Contacts, NO_CONTACTS, parseContacts } from "../../../contacts.ts";
import { cleanName } from "../../../deviceNames.ts";
import { asText, isRecord } from "../../../json.ts";
import type { FromBow } from "../document/crewDoc.ts";
import { FLOOR_HLC, type Hlc, isCount, parseHlc } from "../document/hlc.ts";
import { parseFromBow } from "../document/memberCells.ts";
import { DEVICE_ID } from "../sealing/deviceKeys.ts";

export interface SelfRecord {
  /** This device's member id: 12 hexadecimal digits. */
  readonly id: string;
  /** The person's name. */
  readonly name: string;
  /** The person was asked for it once. */
  readonly nameAsked: boolean;
  /** The device's own name. */
  readonly label: string;
  /** The account that name and contact details belong to; empty after a sign-out, null before any account. */
  readonly nameFor: string | null;
  readonly contacts: Contacts;
  readonly kind: string;
  readonly trackShare: boolean;
  readonly fromBow: FromBow | null;
  /** The owner offers the device's cameras. */
  readonly cameraShare: boolean;
  /** The last frame number reserved. */
  readonly seq: number;
  /** Later than all that it wrote or heard in the crews that it was in. */
  readonly clock: Hlc;
}

const KIND_MAX = 40;

/** A device's kind as it is kept; empty for anything but a text. */
export const cleanKind = (value: unknown): string => (typeof value === "string" ? value.trim().slice(0, KIND_MAX) : "");

export const newSelf = (id: string): SelfRecord => ({
  ...{ id, name: "", nameAsked: false, label: "", nameFor: null, contacts: NO_CONTACTS, kind: "" },
  ...{ trackShare: true, fromBow: null, cameraShare: false, seq: 0, clock: FLOOR_HLC },
});

/** Null without a member id. Any other field that cannot be read is as in a new record. */
export function parseSelf(value: unknown): SelfRecord | null {
  if (!isRecord(value) || typeof value.id !== "string" || !DEVICE_ID.test(value.id)) return null;
  return {
    id: value.id,
    name: cleanName(value.name),
    nameAsked: value.nameAsked === true,
    label: cleanName(value.label),
    nameFor: asText(value.nameFor),
    contacts: parseContacts(value.contacts),
    kind: cleanKind(value.kind),
    trackShare: value.trackShare !== false,
    fromBow: parseFromBow(value.fromBow),
    cameraShare: value.cameraShare === true,
    seq: isCount(value.seq) ? value.seq : 0,
    clock: parseHlc(value.clock) ?? FLOOR_HLC,
  };
}
