// How a person can be reached, and whom to call for them in an emergency.
import { isRecord, listOf } from "./json.ts";

export const CONTACT_KINDS = ["phone", "whatsapp", "signal", "email", "vhf", "other"] as const;

export type ContactKind = (typeof CONTACT_KINDS)[number];

export interface ContactMethod {
  readonly kind: ContactKind;
  readonly value: string;
  readonly label: string;
}

export interface EmergencyContact {
  readonly name: string;
  readonly relationship: string;
  /** At least one. */
  readonly phones: readonly string[];
}

export interface Contacts {
  readonly methods: readonly ContactMethod[];
  readonly emergency: EmergencyContact | null;
}

/**
 * parseContacts hands out this same object for input that is no record, so it is shared.
 */
export const NO_CONTACTS: Contacts = { methods: [], emergency: null };

/** How many there are of the lists, and how many characters the texts have. */
export const CONTACT_LIMITS = { methods: 8, value: 60, label: 20, name: 40, relationship: 20, phones: 3 } as const;

/**
 * After the plus a digit other than 0, then 7 to 14 more: 8 to 15 digits in all.
 */
const PHONE = /^\+[1-9]\d{7,14}$/;
const EMAIL = /^[^@\s]+@[^@\s]+\.[^@\s]+$/;
/**
 * Tested on upper-cased text: 1 to 12 characters, the first a letter or digit.
 */
const CALL_SIGN = /^[A-Z0-9][A-Z0-9 /-]{0,11}$/;

export const hasContacts = (contacts: Contacts | null | undefined): boolean =>
  contacts ? contacts.methods.length > 0 || contacts.emergency !== null : false;

/** What does not clean is dropped; the rest stays. */
export function parseContacts(value: unknown): Contacts {
  if (!isRecord(value)) return NO_CONTACTS;
  const methods: ContactMethod[] = [];
  for (const given of listOf(value.methods)) {
    // Counts what was kept, so bad or repeated entries use up no place.
    if (methods.length === CONTACT_LIMITS.methods) break;
    const method = cleanMethod(given);
    // Compares cleaned values, so the 0044 and +44 forms of a number count as one. The label is
    // not compared, and the first entry's stays. A null method matches nothing here and is dropped
    // by the next line.
    const isNew = !methods.some(({ kind, value }) => kind === method?.kind && value === method.value);
    if (method && isNew) methods.push(method);
  }
  return { methods, emergency: cleanEmergency(value.emergency) };
}

function cleanMethod(value: unknown): ContactMethod | null {
  const kind = isRecord(value) && CONTACT_KINDS.find((known) => known === value.kind);
  if (!kind) return null;
  const cleaned = cleanValue(kind, value.value);
  return cleaned === null ? null : { kind, value: cleaned, label: cleanText(value.label, CONTACT_LIMITS.label) };
}

/** The value as it is kept, or nothing when it is none of its kind. */
export function cleanValue(kind: ContactKind, value: unknown): string | null {
  const text = cleanText(value, CONTACT_LIMITS.value);
  switch (kind) {
    case "email":
      return EMAIL.test(text) ? text : null;
    case "vhf": {
      const callSign = text.toUpperCase();
      return CALL_SIGN.test(callSign) ? callSign : null;
    }
    case "other":
      return text || null;
    default:
      // Phone, whatsapp and signal. They get the raw value, since the cut to 60 characters in
      // `text` could make a valid number of an overlong one.
      return cleanPhone(value);
  }
}

export function cleanEmergency(value: unknown): EmergencyContact | null {
  if (!isRecord(value)) return null;
  const name = cleanText(value.name, CONTACT_LIMITS.name);
  // Bad and repeated numbers go before the cut, so that up to three different good ones remain.
  const phones = listOf(value.phones)
    .map(cleanPhone)
    .filter((phone, i, all): phone is string => phone !== null && all.indexOf(phone) === i)
    .slice(0, CONTACT_LIMITS.phones);
  if (name === "" || phones.length === 0) return null;
  return { name, relationship: cleanText(value.relationship, CONTACT_LIMITS.relationship), phones };
}

function cleanPhone(value: unknown): string | null {
  if (typeof value !== "string") return null;
  // Separators go first: in "(00) 44" the 00 stands at the start only once the bracket is gone.
  const phone = value.replace(/[\s().-]/g, "").replace(/^00/, "+");
  return PHONE.test(phone) ? phone : null;
}

function cleanText(value: unknown, maxLength: number): string {
  if (typeof value !== "string") return "";
  // The cut may end on a space, hence the second trim: "at the quay" cut to 7 gives "at the ".
  return value.trim().replace(/\s+/g, " ").slice(0, maxLength).trim();
}
