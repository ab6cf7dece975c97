// Who is signed in, and the copy of the account's rows that lets a page without a network know its account at once.
import { type Contacts, parseContacts } from "../../../src/contacts.ts";
import { asText, isRecord, parseJson } from "../../../src/json.ts";
import type { BackendSession, BackendUser } from "../../backend/backendSession.ts";
import { deviceTexts } from "../../platform/deviceTexts.ts";

export interface AccountProfile {
  readonly username: string | null;
  readonly display_name: string | null;
  readonly bio: string | null;
  readonly contributor_since: string | null;
}

/** Replaced at every change, never altered. */
export interface AccountState {
  readonly user: BackendUser | null;
  readonly session: BackendSession | null;
  readonly isAdmin: boolean;
  readonly profile: AccountProfile | null;
  /** Nothing while never read. */
  readonly contacts: Contacts | null;
  readonly developer: boolean;
  /** The session ended without a sign-out on this page; the rest is kept. */
  readonly sessionLost: boolean;
  /** The session began with a sign-in on this page. */
  readonly signedInHere: boolean;
}

export const SIGNED_OUT: AccountState = {
  user: null,
  session: null,
  isAdmin: false,
  profile: null,
  contacts: null,
  developer: false,
  sessionLost: false,
  signedInHere: false,
};

/** What is read of an account. */
export type AccountRows = Pick<AccountState, "isAdmin" | "profile" | "contacts" | "developer">;

const KEY = "quillomarn:account";

export function parseProfile(value: unknown): AccountProfile | null {
  if (!isRecord(value)) return null;
  return {
    username: asText(value.username),
    display_name: asText(value.display_name),
    bio: asText(value.bio),
    contributor_since: asText(value.contributor_since),
  };
}

/** Nothing when the device holds none of this account. */
export function readSavedAccount(userId: string): AccountRows | null {
  const saved = parseJson(deviceTexts.getItem(KEY));
  if (!isRecord(saved) || saved.userId !== userId) return null;
  return {
    isAdmin: saved.admin === true,
    profile: parseProfile(saved.profile),
    contacts: isRecord(saved.contacts) ? parseContacts(saved.contacts) : null,
    developer: saved.developer === true,
  };
}

export function keepSavedAccount(userId: string, { isAdmin, profile, contacts, developer }: AccountRows): void {
  deviceTexts.setItem(KEY, JSON.stringify({ userId, admin: isAdmin, profile, contacts, developer }));
}

/** Of the account that was last signed in on this device, and did not sign out. */
export function savedAccountId(): string | null {
  const saved = parseJson(deviceTexts.getItem(KEY));
  return isRecord(saved) ? asText(saved.userId) : null;
}

export const forgetSavedAccount = (): void => deviceTexts.removeItem(KEY);

const DELETION_KEY = "quillomarn:account-deletion";

/** The account whose deletion was asked for, while nobody knows whether it happened. */
export const askedDeletion = {
  get: (): string | null => deviceTexts.getItem(DELETION_KEY),
  keep: (userId: string): void => deviceTexts.setItem(DELETION_KEY, userId),
  forget: (): void => deviceTexts.removeItem(DELETION_KEY),
} as const;
