// A document in parts: each is a document of its own, small enough for every way between two devices.
import { utf8Length } from "../../../bytes.ts";
import { cell } from "./cell.ts";
import { standingAnchors } from "./crewAnchors.ts";
import type { CrewDoc, CrewMember } from "./crewDoc.ts";
import type { DocPayload } from "./crewRecord.ts";
import { crewCaptainId, memberOf } from "./crewRoles.ts";
import { FLOOR_HLC } from "./hlc.ts";

type StatePayload = Extract<DocPayload, { readonly kind: "state" }>;

/** What a part holds beside the head, which is in each. */
type Piece = Partial<Omit<CrewDoc, "schema" | "crewId" | "createdAt" | "captainId" | "anchor">>;

/** Names are the crew's alone, and any that is known is later. */
const UNNAMED = cell("", FLOOR_HLC);

/** Of a part's JSON text, octets. Packed, sealed and carried on by another member, it still fits a line of the local network. */
export const PART_MAX = 10_000;

/** One that fits goes whole. `digest`: of the whole, which tells who has all parts whether an answer is owed. */
export function docParts(doc: CrewDoc, digest: string): readonly StatePayload[] {
  if (textSize(doc) <= PART_MAX) return [{ kind: "state", doc }];
  const head = headOf(doc);
  const parts: CrewDoc[] = [];
  let room = 0;
  for (const piece of piecesOf(doc, PART_MAX - textSize(head))) {
    const size = textSize(piece);
    const last = parts.at(-1);
    if (last && size <= room) {
      parts[parts.length - 1] = withPiece(last, piece);
      room -= size;
    } else {
      parts.push(withPiece(head, piece));
      room = PART_MAX - textSize(head) - size;
    }
  }
  return parts.map((part, i) => ({
    ...{ kind: "state", doc: part, d: digest },
    ...(i < parts.length - 1 && { more: true }),
  }));
}

const textSize = (value: object): number => utf8Length(JSON.stringify(value));

/** The anchor is in every part: without it the members' swings about it would count as old. */
function headOf(doc: CrewDoc): CrewDoc {
  const { schema, crewId, createdAt, captainId, anchor } = doc;
  const anchors = doc.anchors && Object.fromEntries(standingAnchors(doc).map(({ name, ...entry }) => [name, entry]));
  const head = { schema, crewId, createdAt, captainId, ...(anchors && { anchors }), ...(anchor && { anchor }) };
  return { ...head, members: {}, settings: {}, seen: {}, trackList: [] };
}

/** What must not come apart. */
function piecesOf(doc: CrewDoc, room: number): Piece[] {
  const { settings, track, trackStart, trackList } = doc;
  const members = Object.values(doc.members);
  return [
    keyPiece(doc),
    ...(doc.anchors ? [{ anchors: doc.anchors }] : []),
    { settings },
    { ...(track && { track }), ...(trackStart && { trackStart }) },
    ...trackList.map((row) => ({ trackList: [row] })),
    ...members.flatMap((member) => memberPieces(doc, member, room)),
  ];
}

/**
 * Who gets the key must know who may not have it, and whoever is removed whether others are still aboard. So this piece is
 * never divided: the boxes and stamps of the largest crew pack to half of what a part may have.
 */
function keyPiece({ epoch, members }: CrewDoc): Piece {
  const gone = Object.values(members).filter(({ status }) => status.v !== "active");
  return { ...(epoch && { epoch }), members: byId(gone.map(briefly)) };
}

/** A member that says more of itself than fits goes cell by cell. */
function memberPieces({ seen }: CrewDoc, member: CrewMember, room: number): Piece[] {
  const entry = Object.hasOwn(seen, member.id) ? seen[member.id] : undefined;
  const whole: Piece = { members: byId([member]), ...(entry && { seen: { [member.id]: entry } }) };
  if (textSize(whole) <= room) return [whole];
  const { id, joinedAt, invitedBy, name, status, ...cells } = member;
  const brief = briefly(member);
  return [
    { ...whole, members: byId([brief]) },
    ...Object.entries(cells).map(([cell, value]) => ({ members: byId([{ ...brief, [cell]: value }]) })),
  ];
}

function withPiece(part: CrewDoc, { members = {}, seen, trackList = [], ...cells }: Piece): CrewDoc {
  const joined = Object.values(members).map((member) => ({ ...memberOf(part, member.id), ...member }));
  return {
    ...part,
    ...cells,
    members: { ...part.members, ...byId(joined) },
    seen: { ...part.seen, ...seen },
    trackList: [...part.trackList, ...trackList],
  };
}

const byId = (members: readonly CrewMember[]): CrewDoc["members"] =>
  Object.fromEntries(members.map((member) => [member.id, member]));

function briefly({ id, joinedAt, invitedBy, name, status }: CrewMember): CrewMember {
  return { id, joinedAt, ...(invitedBy && { invitedBy }), name, status };
}

/**
 * For a joiner, when the whole document is too long to be handed over. It holds what the joiner would else write anew:
 * the anchor and the track. `rich`: with the captain's settings.
 */
export function smallDoc(doc: CrewDoc, inviter: string, joiner: string, rich: boolean): CrewDoc {
  const { track, trackStart, settings } = doc;
  const ids = [...new Set([crewCaptainId(doc), inviter, joiner])];
  const members = ids.flatMap((id) => memberOf(doc, id) ?? []);
  return {
    ...headOf(doc),
    members: byId(members.map((member) => whoIs(member))),
    seen: Object.fromEntries(Object.entries(doc.seen).filter(([id]) => ids.includes(id))),
    settings: rich ? settings : {},
    ...(track && { track }),
    ...(trackStart && { trackStart }),
  };
}

/** By which others reach it. */
const whoIs = ({ key, account, ...member }: CrewMember): CrewMember => ({
  ...briefly(member),
  ...(key && { key }),
  ...(account && { account }),
});

/** Whether somebody is of the crew, and nothing else of her. Absent: nor that. */
export const statusEntry = (doc: CrewDoc, id: string, status?: CrewMember["status"]): CrewDoc => ({
  ...bareHead(doc),
  members: byId(status ? [{ id, joinedAt: status.at, name: UNNAMED, status }] : []),
});

/** For who stays, by a member that leaves: who is gone. */
export function goneEntry(doc: CrewDoc): CrewDoc {
  const gone = Object.values(doc.members).filter(({ status }) => status.v !== "active");
  return { ...bareHead(doc), members: byId(gone.map((member) => ({ ...briefly(member), name: UNNAMED }))) };
}

/**
 * For a member that slept, by the server: what leads it to the present key, and whom it must have in mind if it makes the next
 * one.
 */
export const crewEntry = (doc: CrewDoc): CrewDoc => ({
  ...bareHead(doc),
  ...(doc.epoch && { epoch: doc.epoch }),
  members: byId(Object.values(doc.members).map((member) => ({ ...whoIs(member), name: UNNAMED }))),
});

/** The same under an earlier key, which somebody removed may have, too: no accounts. */
export function keyEntry(doc: CrewDoc): CrewDoc {
  const entry = crewEntry(doc);
  return { ...entry, members: byId(Object.values(entry.members).map(({ account, ...member }) => member)) };
}

function bareHead(doc: CrewDoc): CrewDoc {
  const { anchors, anchor, ...head } = headOf(doc);
  return head;
}
