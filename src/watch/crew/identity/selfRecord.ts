// What a device keeps of itself in every crew.
import type { Contacts } from "../../../contacts.ts";
import type { FromBow } from "../document/crewDoc.ts";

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
}

const KIND_MAX = 40;

/** A device's kind as it is kept; empty for anything but a text. */
export const cleanKind = (value: unknown): string => (typeof value === "string" ? value.trim().slice(0, KIND_MAX) : "");
