// Keeps every document within fixed bounds, on all devices alike.
import { stableStringify } from "../../../canonicalText.ts";
import type { JsonRecord } from "../../../json.ts";
import { isFiniteNumber } from "../../../numbers.ts";
import { SWING_CELLS_KEPT } from "../../swing/swingGrids.ts";
import { begunAt, endedTrack, mergeTrackList, type TrackRow, type TrackStart, unlessSame } from "./boatTrack.ts";
import type { DocCell, SeenEntry } from "./cell.ts";
import { type CaptainSettings, CREW_DOC_LIMITS, type CrewDoc, type CrewMember, type SettingValue } from "./crewDoc.ts";
import { activeMembers } from "./crewRoles.ts";
import { compareHlc } from "./hlc.ts";

type Members = CrewDoc["members"];

const SETTING_NAME = /^[\w.:-]{1,80}$/;
const SETTING_TEXT_MAX = 240;

/** `starts`: those that the document had before, of tracks that may be replaced by now. What is in bounds stays the same object. */
export function normalizeDoc(doc: CrewDoc, ...starts: readonly (DocCell<TrackStart> | undefined)[]): CrewDoc {
  const members = compactSwing(compactMembers(doc.members), doc.anchor?.v?.setAt ?? null);
  return { ...doc, members, seen: compactSeen(doc.seen, members), trackList: compactTracks(doc, starts) };
}

function compactTracks(
  { track, trackStart, trackList }: CrewDoc,
  starts: readonly (DocCell<TrackStart> | undefined)[],
): readonly TrackRow[] {
  const rows: TrackRow[] = [];
  for (const start of starts) {
    // The cell has moved on to another track: the list keeps the start of the current one.
    const isLost = track && start?.v.id === track.v.id && trackStart?.v.id !== track.v.id;
    if (isLost) rows.push(begunAt({ ...track.v, at: track.at }, start));
  }
  const ended = track && endedTrack(track, trackStart);
  if (ended) rows.push(ended);
  const list = mergeTrackList(trackList, rows);
  const started = list.map((row) => latestStart(row, [trackStart, ...starts]));
  return unlessSame(list, started);
}

function latestStart(row: TrackRow, starts: readonly (DocCell<TrackStart> | undefined)[]): TrackRow {
  for (const start of starts) {
    if (start?.v.id !== row.id) continue;
    if (!row.startAt || compareHlc(start.at, row.startAt) > 0) row = begunAt(row, start);
  }
  return row;
}

/** Who joined first stays, and who left last. Those that are gone keep no contact details. */
export function compactMembers(members: Members): Members {
  const active = activeMembers({ members });
  const gone = Object.values(members).filter(({ status }) => status.v !== "active");
  const { maxActiveMembers, maxRetainedInactiveMembers } = CREW_DOC_LIMITS;
  const isWithin = active.length <= maxActiveMembers && gone.length <= maxRetainedInactiveMembers;
  if (isWithin && !gone.some(({ contacts }) => contacts)) return members;
  gone.sort(
    (a, b) => compareHlc(b.status.at, a.status.at) || compareHlc(b.joinedAt, a.joinedAt) || (a.id < b.id ? -1 : 1),
  );
  return byId([
    ...active.slice(0, maxActiveMembers),
    ...gone.slice(0, maxRetainedInactiveMembers).map(({ contacts, ...member }) => member),
  ]);
}

/** Only swings about the anchor as it is set now, of the few members that watched her longest. */
export function compactSwing(members: Members, setAt: number | null): Members {
  const swinging = Object.values(members).filter(({ swing }) => swing);
  if (swinging.length === 0) return members;
  const kept = swinging
    .map(({ id, swing }) => ({ id, grids: swing?.v ?? [] }))
    .filter(({ grids }) => setAt !== null && grids.length > 0 && grids.every(({ set }) => set === setAt))
    .map(({ id, grids }) => ({ id, coverMs: grids.reduce((sum, { cov }) => sum + cov, 0) }))
    .sort((a, b) => b.coverMs - a.coverMs || (a.id < b.id ? -1 : 1))
    .slice(0, SWING_CELLS_KEPT);
  if (kept.length === swinging.length) return members;
  const withoutSwing = ({ swing, ...member }: CrewMember): CrewMember => member;
  return byId(
    Object.values(members).map((member) =>
      member.swing && !kept.some(({ id }) => id === member.id) ? withoutSwing(member) : member,
    ),
  );
}

const byId = (members: readonly CrewMember[]): Members =>
  Object.fromEntries(members.map((member) => [member.id, member]));

/** Of the members that are kept, the latest ones. */
export function compactSeen(seen: CrewDoc["seen"], members: Members): CrewDoc["seen"] {
  const entries: (readonly [id: string, entry: SeenEntry])[] = Object.entries(seen);
  const kept = entries.filter(([id]) => Object.hasOwn(members, id));
  const { maxSeenEntries } = CREW_DOC_LIMITS;
  if (kept.length === entries.length && kept.length <= maxSeenEntries) return seen;
  kept.sort(([a, { at }], [b, other]) => compareHlc(other.at, at) || (a < b ? -1 : 1));
  return Object.fromEntries(kept.slice(0, maxSeenEntries));
}

/** What is a setting, by name, as far as there is room. */
export function compactCaptainSettings(values: JsonRecord): CaptainSettings {
  const kept: [name: string, value: SettingValue][] = [];
  // The braces, less the comma that the first entry lacks.
  let length = 1;
  for (const name of Object.keys(values).sort()) {
    const value = settingOf(values[name]);
    if (value === undefined || !SETTING_NAME.test(name)) continue;
    length += stableStringify({ [name]: value }).length - 1;
    if (length > CREW_DOC_LIMITS.maxCaptainSettingsBytes) break;
    kept.push([name, value]);
  }
  return Object.fromEntries(kept);
}

function settingOf(value: unknown): SettingValue | undefined {
  if (typeof value === "string") return value.slice(0, SETTING_TEXT_MAX);
  return value === null || typeof value === "boolean" || isFiniteNumber(value) ? value : undefined;
}
