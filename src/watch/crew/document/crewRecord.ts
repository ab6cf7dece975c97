// The crew as this device keeps it, and as one device hands it to another.
import { isRecord, listOf } from "../../../json.ts";
import { isFiniteNumber } from "../../../numbers.ts";
import type { CrewStepContext } from "../../context.ts";
import { CREW_KEY } from "../sealing/crewKeys.ts";
import { CREW_KV } from "../storeKeys.ts";
import type { CrewDoc } from "./crewDoc.ts";
import { type CrewDocUpdate, isUpdate } from "./docUpdate.ts";
import { type Hlc, isCount, parseHlc } from "./hlc.ts";
import { parseCrewDoc } from "./readCrewDoc.ts";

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
  /** Who had the crew's vessel before this account, while their devices and their key are still the crew's. */
  readonly seller?: string;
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
  /**
   * `more`: further parts follow. `d`: the digest of the whole, which tells whether an answer is owed. `proof`: of the
   * sender, for what goes under an earlier key. `key`: the sender's device key, for those who may not know it.
   */
  | {
      readonly kind: "state";
      readonly doc: CrewDoc;
      readonly more?: true;
      readonly d?: string;
      readonly proof?: string;
      readonly key?: string;
    }
  | { readonly kind: "digest"; readonly d: string; readonly key?: string };

const CREW_ID = /^[\w.:-]{1,160}$/;
const ACCOUNT_MAX = 64;
const DIGEST_MAX = 64;

const isAccount = (value: unknown): value is string =>
  typeof value === "string" && value !== "" && value.length <= ACCOUNT_MAX;

const isCrewKey = (value: unknown): value is string => typeof value === "string" && CREW_KEY.test(value);

/** Null when what the crew cannot do without is malformed; the rest is then left out by itself. */
export function parseCrewRecord(value: unknown): CrewRecord | null {
  if (!isRecord(value) || value.schema !== 1) return null;
  const { key, epoch, seq, account, seller } = value;
  const doc = parseCrewDoc(value.doc);
  const clock = parseHlc(value.clock);
  if (!doc || !clock || !isCrewKey(key) || !isCount(epoch) || !isCount(seq)) return null;
  const prev = parseEarlierKey(value.prev);
  const older = parseEarlierKeys(value.older, OLDER_KEYS_KEPT);
  const farewell = parseFarewell(value.farewell);
  return {
    ...{ schema: 1, doc, key, epoch, clock, seq },
    ...(prev && { prev }),
    ...(older.length > 0 && { older }),
    ...(farewell && { farewell }),
    ...(isAccount(account) && { account, ...(value.accountSure === true && { accountSure: true }) }),
    ...(isAccount(seller) && { seller }),
  };
}

export function parseCrewHandoff(value: unknown): CrewHandoff | null {
  if (!isRecord(value)) return null;
  const { crewId, epoch, key } = value;
  if (typeof crewId !== "string" || !CREW_ID.test(crewId) || !isCount(epoch) || !isCrewKey(key)) return null;
  const doc = parseCrewDoc(value.doc);
  if (doc?.crewId !== crewId) return null;
  const earlier = parseEarlierKeys(value.earlier, OLDER_KEYS_KEPT + 1);
  return { crewId, epoch, key, doc, ...(earlier.length > 0 && { earlier }) };
}

function parseFarewell(value: unknown): CrewRecord["farewell"] | null {
  if (!isRecord(value) || !isFiniteNumber(value.until)) return null;
  const crew = parseCrewHandoff(value.crew);
  return crew && { crew, until: value.until };
}

function parseEarlierKey(value: unknown): EarlierKey | null {
  if (!isRecord(value)) return null;
  const { key, epoch, until } = value;
  return isCrewKey(key) && isCount(epoch) && isFiniteNumber(until) ? { key, epoch, until } : null;
}

const parseEarlierKeys = (value: unknown, max: number): readonly EarlierKey[] =>
  listOf(value)
    .slice(0, max)
    .flatMap((entry) => parseEarlierKey(entry) ?? []);

/** Whether it has the shape of one. What is in it is read when it is taken. */
export function isPayload(value: unknown): value is DocPayload {
  if (!isRecord(value)) return false;
  const { kind, doc, more, d } = value;
  if (kind === "op") return isUpdate(value.update);
  if (kind === "digest") return isDigest(d);
  return kind === "state" && isRecord(doc) && (more === undefined || more === true) && (d === undefined || isDigest(d));
}

const isDigest = (value: unknown): boolean => typeof value === "string" && value.length <= DIGEST_MAX;

/** This device is in no crew from now on. Answers whether the store forgot it. */
export const forgetCrew = (c: CrewStepContext): boolean => c.kvPut(CREW_KV.crew, null);
