// What the members of a crew write about themselves, checked field by field.
import { type Contacts, NO_CONTACTS, parseContacts } from "../../../contacts.ts";
import { isRecord, isTextList } from "../../../json.ts";
import { isFiniteNumber } from "../../../numbers.ts";
import { parseCrewAboard } from "../../../position/aboard/crewAboard.ts";
import type { AlarmSources } from "../../alarms/crewFeeds.ts";
import { parseWatchSpans, type WatchSpan } from "../../anchor/watchSpans.ts";
import { parseBattery } from "../../power/battery.ts";
import { parseSwingGrids } from "../../swing/swingGrids.ts";
import type { DocCell } from "./cell.ts";
import type {
  AlarmCell,
  CameraCell,
  FromBow,
  MemberCellValues,
  MemberStatus,
  OfferedCamera,
  SettingValue,
  VesselEdit,
  VesselOwner,
} from "./crewDoc.ts";
import { parseSilenceRecords } from "./silenceRecords.ts";

const ACCOUNT_MAX = 64;
const CAPS = { max: 16, length: 32 } as const;
const CAMERAS = { max: 8, text: 64 } as const;
const FROM_BOW_MAX_M = 1000;
const VESSEL_LIMITS = { id: 64, name: 60, at: 40, values: 32, key: 40, text: 40 } as const;
/**
 * For each of the four lists, not for all of them together.
 */
const ALARM_INPUTS_MAX = 4;
/**
 * Anchored at both ends, so the whole input has to match: `device:` alone fails, as at least one
 * character must follow. It has no g flag, so test keeps no position from one input to the next.
 */
const ALARM_INPUT = /^(network|gps|instruments|boat|device:[\w-]{1,64})$/;

/** A member's cells: the two that each has, and those that it may lack. */
export interface AllCellValues extends MemberCellValues {
  readonly name: string;
  readonly status: MemberStatus;
}

export type MemberCellName = keyof AllCellValues;
/**
 * Even name and status may be lacking here. Whoever builds a member from it must supply those two,
 * as mergeMember does from the member that it started with.
 */
export type WrittenCells = { readonly [Cell in MemberCellName]?: DocCell<AllCellValues[Cell]> };

interface CellRule<T> {
  /** The value as it is kept; undefined for what is none: the cell is left out, and a write of it changes nothing. */
  read(value: unknown): T | undefined;
  /** What a write puts in the place of a value that is none. */
  readonly instead?: T;
}

/**
 * The type asks for a rule for each cell name, so a new cell does not compile until it has one
 * here. The table is built while the module loads and calls asGiven and orNull, declared further
 * down: that works because function declarations are hoisted. Turned into consts, they or the
 * checks passed to them would throw at that point.
 */
export const MEMBER_CELLS: { readonly [Cell in MemberCellName]: CellRule<AllCellValues[Cell]> } = {
  name: { read: textOf },
  status: { read: (value) => (["active", "left", "removed"] as const).find((status) => status === value) },
  label: { read: textOf },
  deviceKind: { read: textOf },
  contacts: { read: readContacts, instead: NO_CONTACTS },
  key: { read: textOf },
  alarm: { read: readAlarm },
  alarmSources: { read: asGiven(isAlarmSources) },
  silenced: { read: (value) => parseSilenceRecords(value) ?? undefined },
  watch: { read: asGiven((value): value is readonly WatchSpan[] => parseWatchSpans(value) !== undefined) },
  swing: { read: parseSwingGrids },
  trackShare: { read: asGiven((value) => typeof value === "boolean") },
  caps: { read: asGiven(isCaps) },
  fromBow: { read: asGiven((value): value is FromBow => parseFromBow(value) !== null) },
  aboard: { read: orNull(parseCrewAboard) },
  camera: { read: orNull((value) => parseCameraShare(value) ?? undefined), instead: null },
  battery: { read: (value) => parseBattery(value) ?? undefined },
  account: { read: asGiven(isAccount) },
  owner: { read: asGiven(isVesselOwner) },
  vessel: { read: asGiven(isVesselEdit) },
};

/**
 * Taken from the table, so mergeMember covers a new cell without a change of its own.
 */
export const MEMBER_CELL_NAMES = Object.keys(MEMBER_CELLS) as readonly MemberCellName[];

/** Kept with whatever else is in it: a newer build may have put it there. */
function asGiven<T>(isValue: (value: unknown) => value is T): (value: unknown) => T | undefined {
  return (value) => (isValue(value) ? value : undefined);
}

function orNull<T>(read: (value: unknown) => T | undefined): (value: unknown) => T | null | undefined {
  // Null is a value that is kept, so it must not reach the inner reader: parseCameraShare would
  // refuse it, and the cell would count as none.
  return (value) => (value === null ? null : read(value));
}

function textOf(value: unknown): string | undefined {
  return typeof value === "string" ? value : undefined;
}

/**
 * Refuses only what is no record. Inside one, parseContacts repairs instead: `{ methods: 5 }`
 * becomes `{ methods: [], emergency: null }`.
 */
function readContacts(value: unknown): Contacts | undefined {
  return isRecord(value) ? parseContacts(value) : undefined;
}

/**
 * Builds the value anew, unlike asGiven, so unknown fields are lost: `{ off: false, extra: 1 }`
 * becomes `{}`, the same as a record without `off`. A 1 in `off` is refused, not taken for true.
 */
function readAlarm(value: unknown): AlarmCell | undefined {
  if (value === null) return null;
  if (!isRecord(value) || (value.off !== undefined && typeof value.off !== "boolean")) return undefined;
  return value.off === true ? { off: true } : {};
}

/**
 * All four lists must be there, though each may be empty. A single bad input in one of them
 * refuses the whole cell.
 */
function isAlarmSources(value: unknown): value is AlarmSources {
  if (!isRecord(value)) return false;
  const lists = [value.anchor, value.grounding, value.sounder, value.weather];
  return lists.every(
    (list) => isTextList(list) && list.length <= ALARM_INPUTS_MAX && list.every((input) => ALARM_INPUT.test(input)),
  );
}

function isCaps(value: unknown): value is readonly string[] {
  return isTextList(value) && value.length <= CAPS.max && value.every((cap) => cap.length <= CAPS.length);
}

/**
 * Having no account is written in one way only, as null. Undefined fails too, so an owner must
 * carry the field even when there is none.
 */
function isAccount(value: unknown): value is string | null {
  return value === null || (isText(value, ACCOUNT_MAX) && value !== "");
}

function isVesselOwner(value: unknown): value is VesselOwner {
  return isRecord(value) && isVesselId(value.vessel) && isAccount(value.account);
}

/** One malformed camera refuses them all. */
export function parseCameraShare(value: unknown): CameraCell | null {
  if (!isRecord(value) || !Array.isArray(value.cameras) || typeof value.paused !== "boolean") return null;
  if (value.cameras.length > CAMERAS.max) return null;
  const cameras: OfferedCamera[] = [];
  for (const entry of value.cameras) {
    if (!isRecord(entry)) return null;
    const { id, label } = entry;
    if (!isText(id, CAMERAS.text) || id === "" || !isText(label, CAMERAS.text)) return null;
    // Anything but the two known words gives undefined, and spreading that adds no field. The
    // camera itself stays on offer.
    const facing = (["back", "front"] as const).find((side) => side === entry.facing);
    cameras.push({ id, label, ...(facing && { facing }) });
  }
  return { cameras, paused: value.paused };
}

/**
 * Both fields must be present, null included. The fromBow rule uses this only as a check and keeps
 * the value as it came; the trimmed pair is for those who call it directly.
 */
export function parseFromBow(value: unknown): FromBow | null {
  if (!isRecord(value)) return null;
  const { drop, set } = value;
  return isDistance(drop) && isDistance(set) ? { drop, set } : null;
}

/**
 * Both ends count: 0 and 1000 pass, 1001 does not.
 */
const isDistance = (value: unknown): value is number | null =>
  value === null || (isFiniteNumber(value) && value >= 0 && value <= FROM_BOW_MAX_M);

export const isVesselId = (value: unknown): value is string => isText(value, VESSEL_LIMITS.id) && value !== "";

export function isVesselEdit(value: unknown): value is VesselEdit {
  if (!isRecord(value) || !isRecord(value.values)) return false;
  const { id, name, at } = value;
  if (!isVesselId(id) || !isText(name, VESSEL_LIMITS.name)) return false;
  // May be absent, but a null is not absent and refuses the edit.
  if (at !== undefined && !isText(at, VESSEL_LIMITS.at)) return false;
  const values = Object.entries(value.values);
  if (values.length > VESSEL_LIMITS.values) return false;
  // The names of the keys are not checked, only their length, so a setting that this build does
  // not know gets through. An empty record passes.
  return values.every(([key, setting]) => key.length <= VESSEL_LIMITS.key && isVesselSetting(setting));
}

/**
 * Counts UTF-16 units, so an emoji takes at least two. Empty text passes: ids and accounts rule it
 * out themselves.
 */
function isText(value: unknown, max: number): value is string {
  return typeof value === "string" && value.length <= max;
}

/**
 * Flat values only: a list or a record as a setting refuses the whole edit.
 */
const isVesselSetting = (value: unknown): value is SettingValue =>
  value === null || typeof value === "boolean" || isFiniteNumber(value) || isText(value, VESSEL_LIMITS.text);
