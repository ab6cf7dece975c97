// The crew as this device keeps it, and as one device hands it to another.
import type { CrewDoc } from "./crewDoc.ts";
import type { CrewDocUpdate } from "./docUpdate.ts";
import type { Hlc } from "./hlc.ts";

export interface CrewRecord {
  readonly schema: 1;
  readonly doc: CrewDoc;
  /** 32 bytes, base64url. */
  readonly key: string;
  readonly epoch: number;
  /** The latest stamp made or taken in this crew. */
  readonly clock: Hlc;
  /** The number of this device's last change. */
  readonly seq: number;
  /** The key before this one. */
  readonly prev?: EarlierKey;
  /** Those before it, the newest first. Older builds drop them. */
  readonly older?: readonly EarlierKey[];
  /** The crew that this device has just left, and how long it is still told so. */
  readonly farewell?: { readonly crew: CrewHandoff; readonly until: number };
  /** The account as which this device is of the crew. */
  readonly account?: string;
  /** The server agrees, or nobody else ever was. */
  readonly accountSure?: true;
}

/** A key that is still opened until that wall time, ms. */
export interface EarlierKey {
  readonly key: string;
  readonly epoch: number;
  readonly until: number;
}

export const OLDER_KEYS_KEPT = 7;

/** All that a device needs to be of the crew. */
export interface CrewHandoff {
  readonly crewId: string;
  readonly epoch: number;
  readonly key: string;
  readonly doc: CrewDoc;
  /** The keys before it, so that a joiner hears who still speaks under them. Older builds hand over none. */
  readonly earlier?: readonly EarlierKey[];
}

/** The body of a "doc" item. */
export type DocPayload =
  | { readonly kind: "op"; readonly update: CrewDocUpdate }
  /** `more`: further parts follow. `d`: the digest of the whole, which tells whether an answer is owed. */
  | { readonly kind: "state"; readonly doc: CrewDoc; readonly more?: true; readonly d?: string }
  | { readonly kind: "digest"; readonly d: string };
