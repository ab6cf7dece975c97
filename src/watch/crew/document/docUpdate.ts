// One change of the crew's document, as its writer sends it to the others.
import { type Contacts, hasContacts } from "../../../contacts.ts";
import { asText, isRecord, type JsonRecord, recordOf } from "../../../json.ts";
import { parseSharedAnchor, type SharedAnchor } from "../../anchor/sharedAnchor.ts";
import { type BoatTrack, endedTrack, mergeTrackList, parseBoatTrack, type TrackStart } from "./boatTrack.ts";
import { cell, type DocCell, mergeSeenEntry, newerCell } from "./cell.ts";
import { type AnchorEnd, isAnchorName, mergeAnchors } from "./crewAnchors.ts";
import type { CrewDoc, CrewEpoch, CrewMember, MemberCellValues, MemberStatus } from "./crewDoc.ts";
import { memberOf } from "./crewRoles.ts";
import { FLOOR_HLC, type Hlc, isCount, isHlc, parseHlc } from "./hlc.ts";
import { MEMBER_CELL_NAMES, MEMBER_CELLS, type MemberCellName, type WrittenCells } from "./memberCells.ts";
import { mergeMember } from "./mergeDocs.ts";
import { compactCaptainSettings, normalizeDoc } from "./normalizeDoc.ts";
import { readEpoch, readTrackStart } from "./readCrewDoc.ts";

export interface CrewDocUpdate {
  readonly schema: 1;
  readonly op: {
    /** Writer, number and stamp in one text. */
    readonly id: string;
    /** The writer's member id. */
    readonly actor: string;
    /** One more than the writer's last. */
    readonly seq: number;
    readonly hlc: Hlc;
  };
  readonly patch: DocPatch;
}

export type DocPatch =
  | { readonly t: "track"; readonly track: BoatTrack }
  | ({ readonly t: "track-start" } & TrackStart)
  | AnchorPatch
  | { readonly t: "captain"; readonly id: string }
  | MemberPatch
  /** What is no setting is left out when the document takes it. */
  | { readonly t: "captain-settings"; readonly values: JsonRecord }
  | ({ readonly t: "epoch" } & CrewEpoch);

/** Null: the anchor is raised. Older builds write and read `anchor` alone. */
export interface AnchorPatch {
  readonly t: "anchor";
  readonly anchor: SharedAnchor | null;
  readonly name?: string;
  /** The names of the anchors that end with it. */
  readonly ends?: readonly string[];
}

/** A cell that is absent stays as it is; one given as null is written. */
export type MemberPatch = {
  readonly t: "member";
  readonly id: string;
  readonly joinedAt?: Hlc;
  readonly invitedBy?: string;
  readonly name?: string;
  readonly status?: MemberStatus;
  /** Since when that is so, where the stamp does not tell. */
  readonly since?: number;
} & Partial<MemberCellValues>;

export const makeCrewDocUpdate = (actor: string, seq: number, hlc: Hlc, patch: DocPatch): CrewDocUpdate => ({
  schema: 1,
  op: { id: [actor, seq, hlc.wall, hlc.logical].join(":"), actor, seq, hlc },
  patch,
});

/** Whether one that came from another device can be applied at all; its patch is read when it is. */
export function isUpdate(value: unknown): value is CrewDocUpdate {
  if (!isRecord(value) || value.schema !== 1 || !isRecord(value.op) || !isRecord(value.patch)) return false;
  const { actor, seq, hlc } = value.op;
  return typeof actor === "string" && isCount(seq) && isHlc(hlc);
}

/** The first document of a crew: its captain alone. */
export function createCrewDoc(crewId: string, at: Hlc, first: FirstMember): CrewDoc {
  const { id, name, label, kind, contacts } = first;
  const captain: CrewMember = {
    ...{ id, joinedAt: at, name: cell(name, at, id), status: cell("active", at, id) },
    ...(label && { label: cell(label, at, id) }),
    ...(kind && { deviceKind: cell(kind, at, id) }),
    ...(contacts && hasContacts(contacts) && { contacts: cell(contacts, at, id) }),
  };
  const head = { schema: 1, crewId, createdAt: at, captainId: cell(id, at, id) } as const;
  return { ...head, members: { [id]: captain }, settings: {}, seen: {}, trackList: [] };
}

export interface FirstMember {
  readonly id: string;
  readonly name: string;
  readonly label: string;
  readonly kind: string;
  readonly contacts: Contacts | null;
}

/** Throws what is wrong with the patch: no document takes what it could not read again. */
export function applyCrewDocUpdate(doc: CrewDoc, { op, patch }: CrewDocUpdate): CrewDoc {
  const { actor, seq, hlc: at } = op;
  if (!Object.hasOwn(PATCHES, patch.t)) throw new Error("unknown crew doc patch");
  const write: Write = (v) => cell(v, at, actor);
  const changes = PATCHES[patch.t](doc, recordOf(patch), write);
  const seen = mergeSeenEntry(Object.hasOwn(doc.seen, actor) ? doc.seen[actor] : undefined, { seq, at });
  const start = patch.t === "track-start" ? write({ id: patch.id, start: patch.start }) : undefined;
  return normalizeDoc({ ...doc, ...changes, seen: { ...doc.seen, [actor]: seen } }, doc.trackStart, start);
}

type Write = <T>(v: T) => DocCell<T>;

/** What each kind of patch writes. The patch may be another device's, so each reads its fields anew. */
const PATCHES: {
  readonly [T in DocPatch["t"]]: (doc: CrewDoc, patch: JsonRecord, write: Write) => Partial<CrewDoc>;
} = {
  track: (doc, patch, write) => {
    const track = write(valid(parseBoatTrack(patch.track), "boat track"));
    // Also one that a later track has replaced by now was sailed.
    const ended = endedTrack(track, doc.trackStart);
    const trackList = ended ? mergeTrackList(doc.trackList, [ended]) : doc.trackList;
    return { track: latest(doc.track, track), trackList };
  },
  "track-start": (doc, patch, write) => ({
    trackStart: latest(doc.trackStart, write(valid(readTrackStart(patch), "track start"))),
  }),
  anchor: (doc, { anchor: given, name, ends }, write) => {
    const anchor = given === null ? null : valid(parseSharedAnchor(given), "shared anchor");
    const told = write(anchor);
    if (!Array.isArray(ends)) return mergeAnchors(doc, { anchor: told });
    const how: AnchorEnd = anchor === null ? "raised" : { replacedBy: valid(isAnchorName(name) ? name : null, "name") };
    const ended = ends.filter(isAnchorName).map((end) => [end, write(how)] as const);
    const set = anchor === null ? [] : [[`${name}`, write(anchor)] as const];
    return mergeAnchors(doc, { anchors: Object.fromEntries([...ended, ...set]), anchor: told });
  },
  captain: (doc, patch, write) => ({ captainId: newerCell(doc.captainId, write(valid(asText(patch.id), "captain"))) }),
  member: (doc, patch, write) => {
    const id = valid(asText(patch.id), "member");
    return { members: { ...doc.members, [id]: memberPatchToEntry(memberOf(doc, id), patch, write) } };
  },
  "captain-settings": (doc, { values }, write) => {
    const settings = compactCaptainSettings(valid(isRecord(values) ? values : null, "captain settings"));
    return { settings: { captain: latest(doc.settings.captain, write(settings)) } };
  },
  epoch: (doc, patch, write) => ({ epoch: latest(doc.epoch, write(valid(readEpoch(patch), "epoch"))) }),
};

const latest = <T>(held: DocCell<T> | undefined, written: DocCell<T>): DocCell<T> =>
  held ? newerCell(held, written) : written;

function valid<T>(value: T | null | undefined, what: string): T {
  if (value === null || value === undefined) throw new Error(`invalid ${what}`);
  return value;
}

/** The member as the patch makes it; `existing`: as it was before. */
export function memberPatchToEntry(existing: CrewMember | undefined, patch: JsonRecord, write: Write): CrewMember {
  const id = valid(asText(patch.id), "member");
  const joinedAt =
    patch.joinedAt === undefined ? (existing?.joinedAt ?? FLOOR_HLC) : valid(parseHlc(patch.joinedAt), "join stamp");
  const invitedBy = asText(patch.invitedBy);
  const { name, status, ...cells } = writtenCells(patch, write);
  const since = isCount(patch.since) && { since: patch.since };
  const entry: CrewMember = {
    ...{ id, joinedAt },
    ...(invitedBy && { invitedBy }),
    name: name ?? existing?.name ?? cell("", joinedAt),
    status: status ? { ...status, ...since } : (existing?.status ?? cell("active", joinedAt)),
    ...cells,
  };
  return existing ? mergeMember(existing, entry) : entry;
}

/** A value that no reader would take is left out, or has a plain one in its place. */
function writtenCells(patch: JsonRecord, write: Write): WrittenCells {
  const cells: Partial<Record<MemberCellName, DocCell<unknown>>> = {};
  for (const name of MEMBER_CELL_NAMES) {
    if (patch[name] === undefined) continue;
    const { read, instead } = MEMBER_CELLS[name];
    const kept = read(patch[name]);
    // Null is a value.
    const value = kept === undefined ? instead : kept;
    if (value !== undefined) cells[name] = write(value);
  }
  return cells as WrittenCells;
}
