// Flotillas: boats that see each other on the chart, with the people and devices on them.
import { asText, isRecord, listOf, recordsOf } from "../../../src/json.ts";

export interface Flotilla {
  /** Its join code is made from it: only who is in it may know it. */
  readonly id: string;
  readonly name: string;
  /** The account that owns it. */
  readonly ownerId: string;
  /** Seals calls between its boats; base64url. */
  readonly key: string;
  readonly boats: readonly FlotillaBoat[];
}

export interface FlotillaBoat {
  readonly vesselId: string;
  readonly name: string;
  /** An account; empty for a boat whose captain deleted it. */
  readonly captainId: string;
  readonly captainName: string;
  readonly crew: FlotillaCrew;
}

export interface FlotillaCrew {
  readonly accounts: readonly FlotillaPerson[];
  /** Devices that are signed in to no account. */
  readonly unsigned: readonly FlotillaDevice[];
}

export interface FlotillaPerson {
  readonly userId: string;
  readonly name: string | null;
  readonly devices: readonly FlotillaDevice[];
}

export interface FlotillaDevice {
  readonly name: string;
  readonly kind: string;
  readonly aboard: boolean;
}

/** `message`: why it was not done, in words. */
export interface FlotillaActionResult {
  readonly ok: boolean;
  readonly message?: string;
}

/** Null for what is no flotilla. */
export function parseFlotilla(value: unknown): Flotilla | null {
  if (!isRecord(value)) return null;
  const { id, name, owner_id: ownerId, key, boats } = value;
  if (typeof id !== "string" || typeof ownerId !== "string" || typeof key !== "string") return null;
  return { id, name: asText(name) ?? "", ownerId, key, boats: listOf(boats).flatMap((boat) => parseBoat(boat) ?? []) };
}

function parseBoat(value: unknown): FlotillaBoat | null {
  if (!isRecord(value) || typeof value.vessel_id !== "string") return null;
  return {
    vesselId: value.vessel_id,
    name: asText(value.name) ?? "",
    captainId: asText(value.captain_id) ?? "",
    captainName: asText(value.captain_name)?.trim() ?? "",
    crew: parseFlotillaCrew(value.crew),
  };
}

export function parseFlotillaCrew(value: unknown): FlotillaCrew {
  if (!isRecord(value)) return { accounts: [], unsigned: [] };
  const accounts = recordsOf(value.accounts).flatMap(({ user_id: userId, name, devices }) =>
    typeof userId === "string" ? [{ userId, name: asText(name)?.trim() || null, devices: devicesOf(devices) }] : [],
  );
  return { accounts, unsigned: devicesOf(value.unsigned) };
}

const devicesOf = (value: unknown): FlotillaDevice[] =>
  recordsOf(value).map(({ name, kind, aboard }) => ({
    ...{ name: asText(name) ?? "", kind: asText(kind) ?? "", aboard: aboard === true },
  }));
