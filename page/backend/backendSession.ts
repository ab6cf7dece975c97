// A sign-in as the backend gives it and as the page keeps it.
import { isRecord } from "../../src/json.ts";
import { isFiniteNumber } from "../../src/numbers.ts";

export interface BackendUser {
  /** The account. */
  readonly id: string;
  readonly email: string | null;
}

export interface BackendSession {
  readonly access_token: string;
  readonly refresh_token: string;
  readonly token_type: "bearer";
  /** Seconds, from when it was given. */
  readonly expires_in: number;
  /** Seconds since 1970, by this device's clock. */
  readonly expires_at: number;
  readonly user: BackendUser;
}

export function parseUser(value: unknown): BackendUser | null {
  if (!isRecord(value) || typeof value.id !== "string" || value.id === "") return null;
  return { id: value.id, email: typeof value.email === "string" ? value.email : null };
}

/**
 * With `nowMs`, the answer came just now: its end is then counted by this device's clock, which may be far from the
 * backend's.
 */
export function parseBackendSession(value: unknown, nowMs?: number): BackendSession | null {
  if (!isRecord(value)) return null;
  const { access_token, refresh_token, expires_in, expires_at } = value;
  const user = parseUser(value.user);
  if (typeof access_token !== "string" || typeof refresh_token !== "string" || !user) return null;
  const lives = isFiniteNumber(expires_in) ? expires_in : 3600;
  const ends = nowMs === undefined && isFiniteNumber(expires_at) ? expires_at : Math.round((nowMs ?? 0) / 1000 + lives);
  return { access_token, refresh_token, token_type: "bearer", expires_in: lives, expires_at: ends, user };
}
