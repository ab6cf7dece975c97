// A sign-in to the account's backend, and what its access token says.

import { fromB64url, fromUtf8 } from "../../../bytes.ts";
import { isRecord, type JsonRecord } from "../../../json.ts";
import { isFiniteNumber } from "../../../numbers.ts";

export interface Session {
  readonly accessToken: string;
  readonly refreshToken: string;
  /** Wall-clock milliseconds. */
  readonly expiresAt: number;
}

export interface Backend {
  readonly url: string;
  /** Names the application; it is no secret. */
  readonly anonKey: string;
}

/** Kept before a refresh is sent, so that a restart knows which token may have been used up. */
export interface PendingRefresh {
  readonly refreshToken: string;
  /** Wall-clock milliseconds of the first attempt. */
  readonly sentAt: number;
}

/** What a core begins with: the sign-in as it was kept. */
export interface KeptAccount {
  readonly session: Session | null;
  readonly backend: Backend | null;
  readonly pending: PendingRefresh | null;
  /** False: the page refreshes the session. */
  readonly refreshes: boolean;
}

export function isSession(value: unknown): value is Session {
  return (
    isRecord(value) &&
    typeof value.accessToken === "string" &&
    typeof value.refreshToken === "string" &&
    isFiniteNumber(value.expiresAt)
  );
}

export function isBackend(value: unknown): value is Backend {
  return isRecord(value) && typeof value.url === "string" && typeof value.anonKey === "string";
}

export function isPendingRefresh(value: unknown): value is PendingRefresh {
  return isRecord(value) && typeof value.refreshToken === "string" && isFiniteNumber(value.sentAt);
}

/** `path`: from its first "/" on. */
export const addressAt = ({ url }: Backend, path: string): string => url.replace(/\/+$/, "") + path;

const CLAIMS_KEPT = 8;
const ACCOUNT_MAX_LENGTH = 64;
const known = new Map<string, JsonRecord | null>();

/** What the token carries, unread and unproven: only the backend can tell whether it is true. */
export function tokenClaims(token: string): JsonRecord | null {
  const before = known.get(token);
  if (before !== undefined) return before;
  const claims = readClaims(token);
  if (known.size >= CLAIMS_KEPT) known.clear();
  known.set(token, claims);
  return claims;
}

function readClaims(token: string): JsonRecord | null {
  try {
    const claims: unknown = JSON.parse(fromUtf8(fromB64url(token.split(".")[1] ?? "")));
    return isRecord(claims) ? claims : null;
  } catch {
    return null;
  }
}

/** The id of the account that the token was given to; empty when it names none. */
export function tokenAccount(token: string): string {
  const sub = tokenClaims(token)?.sub;
  return typeof sub === "string" && sub.length <= ACCOUNT_MAX_LENGTH ? sub : "";
}

export const sessionAccount = (session: Session | null): string => (session ? tokenAccount(session.accessToken) : "");

/** The same for every refresh of one sign-in. */
export function sessionLineage(token: string): string {
  const id = tokenClaims(token)?.session_id;
  return typeof id === "string" && id !== "" ? id : token;
}
