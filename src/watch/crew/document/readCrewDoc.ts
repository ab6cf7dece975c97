// Reads a crew's document that was stored, or came from another device.
import { isRecord, type JsonRecord, listOf, recordOf } from "../../../json.ts";
import { parseSharedAnchor } from "../../anchor/sharedAnchor.ts";
import { isTrackStart, parseBoatTrack, parseTrackSession, type TrackStart } from "./boatTrack.ts";
import { type DocCell, parseCell, type SeenEntry } from "./cell.ts";
import { isAnchorName, parseAnchorEntry } from "./crewAnchors.ts";
import { CREW_DOC_LIMITS, type CrewDoc, type CrewEpoch, type CrewMember } from "./crewDoc.ts";
import { isCount, parseHlc } from "./hlc.ts";
import { MEMBER_CELL_NAMES, MEMBER_CELLS, type MemberCellName, type WrittenCells } from "./memberCells.ts";
import { compactCaptainSettings, normalizeDoc } from "./normalizeDoc.ts";

/** Null when its head is malformed. Whatever else is malformed is left out by itself. */
export function parseCrewDoc(value: unknown): CrewDoc | null {
  // Another schema number is refused outright; nothing of such a document is tried.
  if (!isRecord(value) || value.schema !== 1) return null;
  const { crewId } = value;
  const createdAt = parseHlc(value.createdAt);
  // Undefined is how a reader tells `parseCell` that the value is not acceptable; null would count
  // as a value.
  const captainId = parseCell(value.captainId, (id) => (typeof id === "string" ? id : undefined));
  if (typeof crewId !== "string" || crewId === "" || !createdAt || !captainId) return null;
  // The settings are held to their bounds on reading too, so names and texts from elsewhere obey
  // the same limits as those written here.
  const captain = parseCell(recordOf(value.settings).captain, (v) =>
    isRecord(v) ? compactCaptainSettings(v) : undefined,
  );
  // Null is a value here: the anchor is up, and the cell with its stamp has to stay so that it can
  // be compared with other writes.
  const anchor = parseCell(value.anchor, (v) => (v === null ? null : parseSharedAnchor(v)));
  const epoch = parseCell(value.epoch, readEpoch);
  const track = parseCell(value.track, (v) => parseBoatTrack(v) ?? undefined);
  const trackStart = parseCell(value.trackStart, readTrackStart);
  // The parts are read first and bounded together afterwards, since the bounds depend on each
  // other: a seen entry stays only if its member was kept, and a swing only if it matches the
  // anchor.
  return normalizeDoc({
    ...{ schema: 1, crewId, createdAt, captainId },
    members: readEach(value.members, parseMember),
    settings: captain ? { captain } : {},
    seen: readEach(value.seen, (_, entry) => readSeen(entry)),
    trackList: listOf(value.trackList).flatMap((row) => parseTrackSession(row) ?? []),
    ...(value.anchors !== undefined && {
      anchors: readEach(value.anchors, (name, entry) =>
        isAnchorName(name) ? parseCell(entry, parseAnchorEntry) : null,
      ),
    }),
    ...(anchor && { anchor }),
    ...(epoch && { epoch }),
    ...(track && { track }),
    ...(trackStart && { trackStart }),
  });
}

/** One malformed cell is left out, and the member stays; without a name or a status it is none. */
export function parseMember(id: string, value: unknown): CrewMember | null {
  // The key in the record and the id inside must agree, or one member could stand under the name
  // of another.
  if (!isRecord(value) || value.id !== id) return null;
  const joinedAt = parseHlc(value.joinedAt);
  const { name, status, ...cells } = readMemberCells(value);
  if (!joinedAt || !name || !status) return null;
  const { invitedBy } = value;
  const isInvited = typeof invitedBy === "string" && invitedBy !== "";
  // Cut before reading, so a long list costs no more than the limit. A malformed cell among the
  // first ones is not made up for by a later one.
  const earlier = listOf(value.earlier)
    .slice(0, CREW_DOC_LIMITS.maxEarlierStatuses)
    .flatMap((cell) => parseCell(cell, MEMBER_CELLS.status.read) ?? []);
  // Absent parts get no key at all, not even an undefined or empty one, so that what is read
  // equals what was written. An empty `invitedBy` counts as absent.
  return { id, joinedAt, ...(isInvited && { invitedBy }), name, status, ...cells, ...(earlier[0] && { earlier }) };
}

function readMemberCells(value: JsonRecord): WrittenCells {
  const cells: Partial<Record<MemberCellName, DocCell<unknown>>> = {};
  // Going by the known names, not by the fields of the input, leaves unknown fields behind.
  for (const name of MEMBER_CELL_NAMES) {
    const cell = parseCell<unknown>(value[name], MEMBER_CELLS[name].read);
    if (cell) cells[name] = cell;
  }
  // The cast promises a name and a status that may be lacking; `parseMember` checks for both.
  return cells as WrittenCells;
}

/** Only the entries that can be read. */
function readEach<T>(value: unknown, read: (id: string, entry: unknown) => T | null): Readonly<Record<string, T>> {
  // `Object.fromEntries` defines own properties, so even an id such as "__proto__" becomes an
  // ordinary entry.
  return Object.fromEntries(
    Object.entries(recordOf(value)).flatMap(([id, entry]) => {
      const kept = read(id, entry);
      return kept === null ? [] : [[id, kept]];
    }),
  );
}

function readSeen(value: unknown): SeenEntry | null {
  if (!isRecord(value) || !isCount(value.seq)) return null;
  const at = parseHlc(value.at);
  // A malformed stamp gives null here, and `readEach` then drops the entry.
  return at && { seq: value.seq, at };
}

export function readEpoch(value: unknown): CrewEpoch | undefined {
  if (!isRecord(value) || !isCount(value.n) || !isRecord(value.keys)) return undefined;
  // Built anew from the two known fields, so that nothing else in the input travels on with the
  // epoch.
  return { n: value.n, keys: value.keys };
}

export const readTrackStart = (value: unknown): TrackStart | undefined =>
  isTrackStart(value) ? { id: value.id, start: value.start } : undefined;
