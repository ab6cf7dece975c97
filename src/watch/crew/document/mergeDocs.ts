// Joins two copies of a crew's document: both come to the same, whichever is first.
import type { SharedAnchor } from "../../anchor/sharedAnchor.ts";
import { mergeTrackList } from "./boatTrack.ts";
import { cell, type DocCell, mergeSeenEntry, newerCell, newerOptionalCell, sinceOf } from "./cell.ts";
import { mergeAnchors } from "./crewAnchors.ts";
import { CREW_DOC_LIMITS, type CrewDoc, type CrewMember } from "./crewDoc.ts";
import { compareHlc, FLOOR_HLC, type Hlc, isHlc, minHlc } from "./hlc.ts";
import { MEMBER_CELL_NAMES, type MemberCellName, type WrittenCells } from "./memberCells.ts";
import { normalizeDoc } from "./normalizeDoc.ts";

/** `a` itself when `b` tells nothing new. */
export function mergeMember(a: CrewMember, b: CrewMember): CrewMember {
  const cells: Partial<Record<MemberCellName, DocCell<unknown>>> = {};
  for (const name of MEMBER_CELL_NAMES) {
    const newer = newerOptionalCell<unknown>(a[name], b[name]);
    if (newer) cells[name] = newer;
  }
  const joinedAt = minHlc(a.joinedAt, b.joinedAt);
  const invitedBy =
    a.invitedBy && b.invitedBy && b.invitedBy < a.invitedBy ? b.invitedBy : (a.invitedBy ?? b.invitedBy);
  const earlier = earlierStatuses(a, b);
  const isSame = joinedAt === a.joinedAt && invitedBy === a.invitedBy && earlier === a.earlier;
  if (isSame && MEMBER_CELL_NAMES.every((name) => cells[name] === a[name])) return a;
  const { name = a.name, status = a.status, ...others } = cells as WrittenCells;
  return { id: a.id, joinedAt, ...(invitedBy && { invitedBy }), name, status, ...others, ...(earlier && { earlier }) };
}

/** All but the present one, as far as there is room. Who said the same once more, with a later stamp, said it once. */
function earlierStatuses(a: CrewMember, b: CrewMember): CrewMember["earlier"] {
  const statuses = new Map<string, CrewMember["status"]>();
  for (const status of [a, b].flatMap(({ status, earlier = [] }) => [status, ...earlier])) {
    const same = `${status.v} ${sinceOf(status)}`;
    statuses.set(same, newerCell(statuses.get(same) ?? status, status));
  }
  const earlier = [...statuses.values()]
    .sort((one, other) => (newerCell(one, other) === one ? -1 : 1))
    .slice(1, 1 + CREW_DOC_LIMITS.maxEarlierStatuses);
  const known = a.earlier ?? [];
  return earlier.length === known.length && earlier.every((status, i) => status === known[i]) ? a.earlier : earlier;
}

/** Of one crew. `a` itself when `b` tells nothing new. */
export function mergeCrewDocs(a: CrewDoc, b: CrewDoc): CrewDoc {
  const captain = newerOptionalCell(a.settings.captain, b.settings.captain);
  const epoch = newerOptionalCell(a.epoch, b.epoch);
  const track = newerOptionalCell(a.track, b.track);
  const trackStart = newerOptionalCell(a.trackStart, b.trackStart);
  const merged: CrewDoc = {
    ...a,
    createdAt: minHlc(a.createdAt, b.createdAt),
    captainId: newerCell(a.captainId, b.captainId),
    members: mergeEach(a.members, b.members, mergeMember),
    settings: captain === a.settings.captain ? a.settings : { ...(captain && { captain }) },
    seen: mergeEach(a.seen, b.seen, mergeSeenEntry),
    trackList: mergeTrackList(a.trackList, b.trackList),
    ...mergeAnchors(a, b),
    ...(epoch && { epoch }),
    ...(track && { track }),
    ...(trackStart && { trackStart }),
  };
  const result = normalizeDoc(merged, a.trackStart, b.trackStart);
  const isSame = (Object.keys(result) as (keyof CrewDoc)[]).every((field) => result[field] === a[field]);
  return isSame ? a : result;
}

function mergeEach<T>(
  a: Readonly<Record<string, T>>,
  b: Readonly<Record<string, T>>,
  merge: (ours: T, theirs: T) => T,
): Readonly<Record<string, T>> {
  const changed: [id: string, entry: T][] = [];
  for (const [id, theirs] of Object.entries(b)) {
    const ours = Object.hasOwn(a, id) ? a[id] : undefined;
    const merged = ours === undefined ? theirs : merge(ours, theirs);
    if (merged !== ours) changed.push([id, merged]);
  }
  return changed.length === 0 ? a : { ...a, ...Object.fromEntries(changed) };
}

/** The latest stamp anywhere in the document. */
export function latestDocHlc(doc: CrewDoc): Hlc {
  let latest = FLOOR_HLC;
  const open: unknown[] = [doc];
  for (let value = open.pop(); value !== undefined; value = open.pop()) {
    if (isHlc(value)) {
      if (compareHlc(value, latest) > 0) latest = value;
    } else if (typeof value === "object" && value !== null) {
      for (const inner of Object.values(value)) if (typeof inner === "object" && inner !== null) open.push(inner);
    }
  }
  return latest;
}

/**
 * The crew takes over the anchor of this device's own watch, as long as nobody has set or raised one through the crew.
 * Stamped at the time when it was set, so that whatever the crew writes after that wins. The very same document when
 * nothing changes.
 */
export function seedCrewAnchor(doc: CrewDoc, anchor: SharedAnchor, selfId: string): CrewDoc {
  if (doc.anchor && !doc.anchor.v?.migrated) return doc;
  const at: Hlc = { wall: Math.max(0, Math.floor(anchor.setAt)), logical: 0, actor: selfId };
  const seed: DocCell<SharedAnchor> = cell({ ...anchor, migrated: true }, at);
  if (doc.anchor && newerCell<SharedAnchor | null>(doc.anchor, seed) === doc.anchor) return doc;
  const anchors = { [`${anchor.setAt}:${selfId}`]: seed };
  return normalizeDoc({ ...doc, ...mergeAnchors(doc, { anchors, anchor: seed }) });
}
