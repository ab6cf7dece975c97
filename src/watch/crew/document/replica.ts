// This device's copy of its crew: writes changes, takes those of the others, and holds the keys.
import { b64url, hex, utf8 } from "../../../bytes.ts";
import { stableStringify } from "../../../canonicalText.ts";
import { hasContacts } from "../../../contacts.ts";
import { sha256 } from "../../../crypto.ts";
import { cleanName } from "../../../deviceNames.ts";
import { parseJson } from "../../../json.ts";
import type { SharedAnchor } from "../../anchor/sharedAnchor.ts";
import type { CrewStepContext } from "../../context.ts";
import type { TrackAboard } from "../../trackState.ts";
import type { SelfRecord } from "../identity/selfRecord.ts";
import { newCrewKey } from "../sealing/crewKeys.ts";
import type { EpochKey } from "../sealing/sealedFrame.ts";
import { CREW_KV } from "../storeKeys.ts";
import { endedTrack, mergeTrackList, sessionStart, shortReplacedTrack } from "./boatTrack.ts";
import { cell } from "./cell.ts";
import { mergeAnchors } from "./crewAnchors.ts";
import type { CrewDoc, CrewEpoch, CrewMember } from "./crewDoc.ts";
import {
  type CrewHandoff,
  type CrewRecord,
  type DocPayload,
  type EarlierKey,
  isPayload,
  OLDER_KEYS_KEPT,
  parseCrewRecord,
} from "./crewRecord.ts";
import { memberOf } from "./crewRoles.ts";
import { statusEntry } from "./docParts.ts";
import {
  applyCrewDocUpdate,
  type CrewDocUpdate,
  createCrewDoc,
  type DocPatch,
  makeCrewDocUpdate,
} from "./docUpdate.ts";
import { FLOOR_HLC, type Hlc, isCount, observeHlc, tickHlc } from "./hlc.ts";
import { keepTrack } from "./keepTrack.ts";
import { latestDocHlc, mergeCrewDocs, seedCrewAnchor } from "./mergeDocs.ts";
import { parseCrewDoc } from "./readCrewDoc.ts";

/** Of a document's digest. */
const DIGEST_BYTES = 12;
const CREW_ID_BYTES = 16;
/** A record that the store refused is written again after so long. */
const SAVE_AGAIN_MS = 30_000;

export type PatchOrMake = DocPatch | ((at: Hlc) => DocPatch);

export type DocReceipt =
  | {
      readonly taken: false;
      readonly reason: "bad-payload" | "not-member" | "bad-op" | "bad-state-doc" | "other-crew";
    }
  /** `answer`: the sender should be sent this device's document. */
  | { readonly taken: true; readonly changed: boolean; readonly answer: boolean };

/** How this device comes into a crew. */
export interface CrewArrival {
  /** The crew that it is in. */
  readonly from: Replica | null;
  /** How long that one is told that the device left; 0 when it has been told. */
  readonly farewellMs: number;
}

export class Replica {
  private readonly actor: string;
  private kept: CrewRecord;
  /** The canonical text and the digest of the document that they were made from. */
  private textOf: { readonly doc: CrewDoc; readonly text: string; digest: string | null } | null = null;
  /** When the record is to be written again, monotonic ms; null while the store has it. */
  private unsavedM: number | null = null;

  private constructor(actor: string, record: CrewRecord) {
    this.actor = actor;
    // A document of an older build holds one anchor, without its entry.
    this.kept = { ...record, doc: { ...record.doc, ...mergeAnchors(record.doc, {}) } };
  }

  // ---- into a crew. Each answers null when the store refuses the record.

  /** The crew as it was kept; null in none. A store that throws has not answered, and the throw goes on. */
  static load(c: CrewStepContext, selfId: string): Replica | null {
    const stored = parseJson(c.kvGet(CREW_KV.crew));
    const record = parseCrewRecord(stored);
    if (!record) {
      // It is not deleted: a later build may read it.
      if (stored !== undefined) c.log("crew-doc", { action: "unreadable" });
      return null;
    }
    const replica = new Replica(selfId, record);
    if (stableStringify(replica.record) !== stableStringify(stored)) replica.persist(c);
    return replica;
  }

  /** A new crew, with this device as its captain. */
  static mint(c: CrewStepContext, self: SelfRecord, devicePub: string, how: CrewArrival & Founding): Replica | null {
    const { id, name, label, kind, contacts } = self;
    const at: Hlc = { wall: Math.floor(c.t), logical: 0, actor: id };
    const first = { id, name, label, kind, contacts: hasContacts(contacts) ? contacts : null };
    const doc = createCrewDoc(hex(c.rand(CREW_ID_BYTES)), at, first);
    const { vessel } = how;
    const captain = {
      ...(memberOf(doc, id) as CrewDoc["members"][string]),
      key: cell(devicePub, at),
      ...(vessel && { vessel: cell({ id: vessel.id, name: cleanName(vessel.name), values: {} }, at) }),
    };
    return Replica.adopt(c, id, {
      schema: 1,
      doc: {
        ...doc,
        members: { [id]: captain },
        ...(vessel && { settings: { captain: cell({ vesselId: vessel.id }, at) } }),
      },
      ...{ key: newCrewKey((count) => c.rand(count)), epoch: 0, clock: at, seq: 0 },
      ...farewellTo(c, how),
    });
  }

  /** The crew that an inviter handed over. Of the very crew that this device is in, what it wrote meanwhile stays. */
  static handed(c: CrewStepContext, selfId: string, crew: CrewHandoff, how: CrewArrival): Replica | null {
    const { crewId, epoch, key, earlier = [] } = crew;
    const { from } = how;
    const isSame = from?.crewId === crewId;
    const doc = isSame ? mergeCrewDocs(from.doc, crew.doc) : crew.doc;
    const floor = from?.record.clock ?? { wall: 0, logical: 0, actor: selfId };
    const seen = Object.hasOwn(doc.seen, selfId) ? doc.seen[selfId] : undefined;
    return Replica.adopt(c, selfId, {
      ...{ schema: 1, doc, key, epoch },
      // After every stamp of the document, so that this device's next writes win over what the inviter wrote of it.
      clock: observeHlc(floor, latestDocHlc(doc), c.t, selfId),
      seq: Math.max(from?.record.seq ?? 0, seen?.seq ?? 0),
      ...earlierKeys(earlier),
      ...(!isSame && farewellTo(c, how)),
    });
  }

  private static adopt(c: CrewStepContext, selfId: string, record: CrewRecord): Replica | null {
    const replica = new Replica(selfId, record);
    return replica.persist(c) ? replica : null;
  }

  // ---- what it holds

  get record(): CrewRecord {
    return this.kept;
  }

  get doc(): CrewDoc {
    return this.kept.doc;
  }

  get crewId(): string {
    return this.doc.crewId;
  }

  get epoch(): number {
    return this.kept.epoch;
  }

  get key(): string {
    return this.kept.key;
  }

  /** The account as which this device is of the crew. */
  get account(): string | null {
    return this.kept.account ?? null;
  }

  get accountSure(): boolean {
    return this.kept.accountSure === true;
  }

  /** Of the document: members whose digests differ have different documents. */
  get digest(): string {
    const known = this.canonical;
    known.digest ??= b64url(sha256(utf8(known.text)).subarray(0, DIGEST_BYTES));
    return known.digest;
  }

  /** The keys to open at that wall time, the current one first. */
  epochKeys(t: number): EpochKey[] {
    const { crewId, epoch, key } = this;
    const open = earlierOf(this.kept).filter(({ until }) => until > t);
    return [{ crewId, epoch, key }, ...open.map((earlier) => ({ crewId, epoch: earlier.epoch, key: earlier.key }))];
  }

  /** For a joiner. */
  handoff(): CrewHandoff {
    const { crewId, epoch, key, doc } = this;
    const earlier = earlierOf(this.kept);
    return { crewId, epoch, key, doc, ...(earlier.length > 0 && { earlier }) };
  }

  /** The same with this device marked as gone, for a crew that it leaves. The record stays as it is. */
  departure(c: CrewStepContext): CrewHandoff {
    const { crewId, epoch, key } = this;
    const at = tickHlc(this.kept.clock, c.t, this.actor);
    const left = dated(c, { t: "member", id: this.actor, status: "left" }, at);
    const doc = applyCrewDocUpdate(this.doc, makeCrewDocUpdate(this.actor, nextSeq(this.kept), at, left));
    return { crewId, epoch, key, doc };
  }

  // ---- the document

  /**
   * Writes a change. A function gets its stamp. `endReplacedTrack`: an open track that the change replaces is listed as
   * ended. Null when the change does not apply or could not be stored: nothing changed.
   */
  update(c: CrewStepContext, patch: PatchOrMake, endReplacedTrack = false): CrewDocUpdate | null {
    const before = this.kept;
    const clock = tickHlc(before.clock, c.t, this.actor);
    const seq = nextSeq(before);
    const made = dated(c, typeof patch === "function" ? patch(clock) : patch, clock);
    const isBox = made.t === "epoch" && addsBox(before.doc.epoch?.v, made);
    const update = makeCrewDocUpdate(this.actor, seq, isBox ? this.boxStamp() : clock, made);
    let doc: CrewDoc;
    try {
      doc = applyCrewDocUpdate(before.doc, update);
    } catch {
      return null;
    }
    if (endReplacedTrack) doc = withReplacedTrack(before.doc, doc, clock, c.t);
    this.kept = { ...before, doc, clock, seq };
    if (!this.persist(c)) {
      this.kept = before;
      return null;
    }
    return update;
  }

  /** One box more makes the key no younger: one that was made since, without somebody who was removed, stays the present one. */
  private boxStamp(): Hlc {
    return tickHlc(this.doc.epoch?.at ?? FLOOR_HLC, 0, this.actor);
  }

  /** Of a member: as if it had been heard then, so whatever was written since wins. Answers whether the document changed. */
  restate(c: CrewStepContext, member: string, status: CrewMember["status"]): boolean {
    return this.take(c, mergeCrewDocs(this.doc, statusEntry(this.doc, member, status)), this.kept.clock);
  }

  /** Whatever is written from now on is later than that stamp. */
  observe(c: CrewStepContext, stamp: Hlc): void {
    this.kept = { ...this.kept, clock: observeHlc(this.kept.clock, stamp, c.t, this.actor) };
  }

  /** `aboard`: this device's last fix aboard during the open track. */
  receive(c: CrewStepContext, from: string, payload: unknown, aboard: TrackAboard | null): DocReceipt {
    if (!isPayload(payload)) return refused("bad-payload");
    const status = memberOf(this.doc, from)?.status.v;
    if (status === "removed") return refused("not-member");
    if (payload.kind === "digest") return { taken: true, changed: false, answer: payload.d !== this.digest };
    if (payload.kind === "state") return this.receiveState(c, payload, aboard);
    const { update } = payload;
    if (update.op.actor === this.actor) return { taken: true, changed: false, answer: false };
    if (update.op.actor !== from || status !== "active") return refused("not-member");
    return this.receiveOp(c, update, aboard);
  }

  private receiveOp(c: CrewStepContext, update: CrewDocUpdate, aboard: TrackAboard | null): DocReceipt {
    let applied: CrewDoc;
    try {
      applied = applyCrewDocUpdate(this.doc, update);
    } catch {
      return refused("bad-op");
    }
    const clock = observeHlc(this.kept.clock, update.op.hlc, c.t, this.actor);
    const kept = keepTrack(this.doc, applied, clock, { t: c.t, aboard });
    return { taken: true, changed: this.take(c, kept, clock), answer: kept !== applied };
  }

  private receiveState(c: CrewStepContext, { doc, more, d }: StatePayload, aboard: TrackAboard | null): DocReceipt {
    const theirs = parseCrewDoc(doc);
    if (!theirs) return refused("bad-state-doc");
    if (theirs.crewId !== this.crewId) return refused("other-crew");
    const clock = observeHlc(this.kept.clock, latestDocHlc(theirs), c.t, this.actor);
    const merged = mergeCrewDocs(this.doc, theirs);
    const changed = this.take(c, keepTrack(this.doc, merged, clock, { t: c.t, aboard }), clock);
    // Only who has all parts can tell whether the sender lacks something.
    const differs = () => (d === undefined ? stableStringify(theirs) !== this.canonical.text : d !== this.digest);
    return { taken: true, changed, answer: !more && differs() };
  }

  /** The crew takes over the anchor of this device's own watch. Answers whether the document changed. */
  seedAnchor(c: CrewStepContext, anchor: SharedAnchor): boolean {
    const doc = seedCrewAnchor(this.doc, anchor, this.actor);
    return doc !== this.doc && this.take(c, doc, observeHlc(this.kept.clock, latestDocHlc(doc), c.t, this.actor));
  }

  /** Answers whether the document changed. A refused write does not undo the change: the others have it. */
  private take(c: CrewStepContext, doc: CrewDoc, clock: Hlc): boolean {
    const text = doc === this.doc ? this.canonical.text : stableStringify(doc);
    const isChanged = text !== this.canonical.text;
    this.kept = { ...this.kept, clock, ...(isChanged && { doc }) };
    if (!isChanged) return false;
    this.textOf = { doc, text, digest: null };
    this.persist(c);
    return true;
  }

  // ---- keys, farewell and account

  /** Refuses only the key that is current. The one before stays open for `graceMs`. */
  rekey(c: CrewStepContext, key: string, epoch: number, graceMs: number): boolean {
    const { kept } = this;
    if (key === kept.key) return false;
    const before: EarlierKey = { key: kept.key, epoch: kept.epoch, until: c.t + graceMs };
    const earlier = earlierOf(kept).filter((other) => other.key !== key && other.until > c.t);
    this.kept = { ...withoutEarlier(kept), key, epoch, ...earlierKeys([before, ...earlier]) };
    return this.persist(c);
  }

  /** Drops earlier keys whose time is over. Answers whether any was. */
  dropPrevious(c: CrewStepContext): boolean {
    const earlier = earlierOf(this.kept);
    const open = earlier.filter(({ until }) => until > c.t);
    if (open.length === earlier.length) return false;
    this.kept = { ...withoutEarlier(this.kept), ...earlierKeys(open) };
    this.persist(c);
    return true;
  }

  clearFarewell(c: CrewStepContext): void {
    const { farewell, ...record } = this.kept;
    this.kept = record;
    if (farewell) this.persist(c);
  }

  setAccount(c: CrewStepContext, account: string, sure: boolean): void {
    const { accountSure, ...record } = this.kept;
    this.kept = { ...record, account, ...(sure && { accountSure: true }) };
    this.persist(c);
  }

  setSeller(c: CrewStepContext, account: string | null): void {
    const { seller, ...record } = this.kept;
    if (account === (seller ?? null)) return;
    this.kept = { ...record, ...(account !== null && { seller: account }) };
    this.persist(c);
  }

  private get canonical() {
    const { doc } = this;
    if (this.textOf?.doc !== doc) this.textOf = { doc, text: stableStringify(doc), digest: null };
    return this.textOf;
  }

  get saveDue(): number | null {
    return this.unsavedM;
  }

  /** What the others told goes on without the store, but a restart must not find the key and the document of before. */
  saveStep(c: CrewStepContext): void {
    if (this.unsavedM !== null && c.m >= this.unsavedM) this.persist(c);
  }

  private persist(c: CrewStepContext): boolean {
    const isStored = c.kvPut(CREW_KV.crew, JSON.stringify(this.kept));
    this.unsavedM = isStored ? null : c.m + SAVE_AGAIN_MS;
    if (!isStored) c.log("crew-doc", { action: "save-failed" });
    return isStored;
  }
}

type StatePayload = Extract<DocPayload, { readonly kind: "state" }>;

interface Founding {
  readonly vessel: { readonly id: string; readonly name: string } | null;
}

const refused = (reason: Extract<DocReceipt, { readonly taken: false }>["reason"]): DocReceipt => ({
  taken: false,
  reason,
});

/** Who was aboard when is asked of messages, which go by that time. The stamps follow any clock that is ahead. */
const dated = (c: CrewStepContext, patch: DocPatch, { wall }: Hlc): DocPatch =>
  patch.t === "member" && patch.status !== undefined && wall !== c.now() ? { ...patch, since: c.now() } : patch;

const farewellTo = (c: CrewStepContext, { from, farewellMs }: CrewArrival): Pick<CrewRecord, "farewell"> =>
  from && farewellMs > 0 ? { farewell: { crew: from.departure(c), until: c.t + farewellMs } } : {};

/** Whether the key stays the same: of a next one all boxes are new. */
const addsBox = (held: CrewEpoch | undefined, made: CrewEpoch): boolean =>
  held !== undefined && Object.entries(held.keys).some(([id, box]) => made.keys[id] === box);

/** The crew told this device its last number when it joined. One too large to be read again is never reached. */
const nextSeq = ({ seq }: CrewRecord): number => (isCount(seq + 1) ? seq + 1 : seq);

/** The newest first. */
const earlierOf = ({ prev, older = [] }: CrewRecord): readonly EarlierKey[] => (prev ? [prev, ...older] : older);

function earlierKeys([prev, ...others]: readonly EarlierKey[]): Pick<CrewRecord, "prev" | "older"> {
  const older = others.slice(0, OLDER_KEYS_KEPT);
  return { ...(prev && { prev }), ...(older.length > 0 && { older }) };
}

const withoutEarlier = ({ prev, older, ...record }: CrewRecord): CrewRecord => record;

/** The open track that this device's own change replaces ends with it, unless it was begun by mistake. */
function withReplacedTrack(before: CrewDoc, after: CrewDoc, at: Hlc, t: number): CrewDoc {
  const open = before.track?.v;
  if (!open || open.end !== undefined || after.track?.v.id === open.id) return after;
  if (shortReplacedTrack(sessionStart(open, before.trackStart, before.trackList), t)) return after;
  const row = endedTrack(cell({ ...open, end: Math.floor(t) }, at), before.trackStart);
  return row ? { ...after, trackList: mergeTrackList(after.trackList, [row]) } : after;
}
