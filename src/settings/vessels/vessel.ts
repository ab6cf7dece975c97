// A vessel with her settings, and what is known of her on the account's side: how both are kept and read.

import { cleanName } from "../../deviceNames.ts";
import { asText, isRecord, listOf, recordOf } from "../../json.ts";
import { type NmeaSettings, normaliseNmeaSettings } from "../../nmea/connectionSettings.ts";
import { CAPTAIN_SETTING_KEYS } from "../boatParams.ts";
import { type SyncedParams, syncedParams } from "../settingsRecord.ts";

export type VesselSettings = SyncedParams;

/** What an edit changes, as the account keeps it: each key by itself. */
export const EDIT_KEYS = ["name", ...CAPTAIN_SETTING_KEYS] as const;
export type EditKey = (typeof EDIT_KEYS)[number];
export type EditValue = string | number | null;
export type EditValues = { readonly [Key in EditKey]?: EditValue };

export interface ReplacedValue {
  readonly key: EditKey;
  readonly from: EditValue;
  readonly to: EditValue;
}

export interface Vessel {
  readonly id: string;
  /** Empty where nobody named her. */
  readonly name: string;
  readonly settings: VesselSettings;
  readonly nmea: NmeaSettings;
  /** While she is the boat of the crew that this device follows. The captain's name is empty where unknown. */
  readonly crew?: { readonly crewId: string; readonly captain: string };
  /** Values of this device that somebody else changed. Never empty. */
  readonly replaced?: readonly ReplacedValue[];
  readonly archived?: true;
  /** This device may not edit her. */
  readonly readOnly?: true;
}

/** An edit that the account has not taken yet: the value that it started from, and the one wanted. */
export interface PendingEdit {
  readonly from: EditValue;
  readonly to: EditValue;
}

export type PendingEdits = { readonly [Key in EditKey]?: PendingEdit };

/** A boat as the account has it. */
export interface AccountBoat {
  readonly id: string;
  readonly name: string;
  readonly settings: VesselSettings;
  /** When the settings were last changed, ISO; null where there are none yet. */
  readonly at: string | null;
  readonly editable: boolean;
}

/** A vessel that the account knows or is owed. Times are ISO texts. */
export interface VesselSyncRow {
  readonly owner: string | null;
  readonly updatedAt: string;
  /** Changed here and not yet pushed. */
  readonly dirty: boolean;
  readonly deleted: boolean;
  /** When she was removed, while she is still in use here. */
  readonly held?: string;
  /** For an id without a vessel here. */
  readonly archived?: true;
  /** For an id without a vessel here: what she was called last. */
  readonly name?: string;
  /** Her settings are not the account's yet: she was made from the defaults. */
  readonly standIn?: true;
  /** Of the account's settings that this device last merged. */
  readonly at?: string;
  readonly pending?: PendingEdits;
  /** The account's boat as it waits to be merged. */
  readonly version?: AccountBoat;
}

/** Lays changes over a record; undefined takes a field away. */
export function withFields<Row extends object>(
  row: Row,
  changes: { readonly [Field in keyof Row]?: Row[Field] | undefined },
): Row {
  const next = { ...row, ...changes };
  for (const field of Object.keys(changes) as (keyof Row)[]) if (next[field] === undefined) delete next[field];
  return next as Row;
}

// Values by key ------------------------------------------------------------------------------------------------------

type Edited = Pick<Vessel, "name" | "settings">;

export const editedValue = ({ name, settings }: Edited, key: EditKey): EditValue =>
  key === "name" ? name : settings[key];

/** The name and settings with some values changed, each brought into its range. */
export function withValues(edited: Edited, values: EditValues): Edited {
  const { name, ...settings } = values;
  return {
    name: name === undefined ? edited.name : cleanName(name),
    settings: Object.keys(settings).length > 0 ? syncedParams({ ...edited.settings, ...settings }) : edited.settings,
  };
}

export function differences(before: Edited, after: Edited): readonly ReplacedValue[] {
  return EDIT_KEYS.flatMap((key) => {
    const [from, to] = [editedValue(before, key), editedValue(after, key)];
    return from === to ? [] : [{ key, from, to }];
  });
}

export const sameValues = (a: Edited, b: Edited): boolean => differences(a, b).length === 0;

// Reading ------------------------------------------------------------------------------------------------------------

const isEditKey = (value: unknown): value is EditKey => EDIT_KEYS.some((key) => key === value);

const editValue = (value: unknown): EditValue =>
  typeof value === "string" || typeof value === "number" ? value : null;

export function readVessel(value: unknown): Vessel | undefined {
  if (!isRecord(value) || !asText(value.id) || value.nmea === undefined) return undefined;
  const { crew, replaced } = value;
  const crewId = isRecord(crew) ? asText(crew.crewId) : null;
  const changes = listOf(replaced)
    .filter(isRecord)
    .flatMap(({ key, from, to }) => {
      return isEditKey(key) ? [{ key, from: editValue(from), to: editValue(to) }] : [];
    });
  return {
    id: asText(value.id) ?? "",
    name: cleanName(value.name),
    settings: syncedParams(value.settings),
    nmea: normaliseNmeaSettings(value.nmea),
    ...(crewId && isRecord(crew) && { crew: { crewId, captain: asText(crew.captain) ?? "" } }),
    ...(changes.length > 0 && { replaced: changes }),
    ...(value.archived === true && { archived: true }),
    ...(value.readOnly === true && { readOnly: true }),
  };
}

function readAccountBoat(value: unknown): AccountBoat | undefined {
  if (!isRecord(value)) return undefined;
  const id = asText(value.id);
  if (!id) return undefined;
  const { name, settings, at, editable } = value;
  return { id, name: cleanName(name), settings: syncedParams(settings), at: asText(at), editable: editable === true };
}

export function readSyncRow(value: unknown): VesselSyncRow | undefined {
  if (!isRecord(value)) return undefined;
  const updatedAt = asText(value.updatedAt);
  if (updatedAt === null) return undefined;
  const [held, at, version] = [asText(value.held), asText(value.at), readAccountBoat(value.version)];
  const name = cleanName(value.name);
  const pending = pendingOf(value.pending);
  return {
    owner: asText(value.owner),
    updatedAt,
    dirty: value.dirty === true,
    deleted: value.deleted === true,
    ...(held !== null && { held }),
    ...(value.archived === true && { archived: true }),
    ...(name !== "" && { name }),
    ...(value.standIn === true && { standIn: true }),
    ...(at !== null && { at }),
    ...(pending && { pending }),
    ...(version && { version }),
  };
}

function pendingOf(value: unknown): PendingEdits | undefined {
  const given = recordOf(value);
  const edits = EDIT_KEYS.flatMap((key) => {
    const edit = given[key];
    return isRecord(edit) ? [[key, { from: editValue(edit.from), to: editValue(edit.to) }] as const] : [];
  });
  return orNone(Object.fromEntries(edits));
}

/** An empty record of edits is kept as none. */
export const orNone = (pending: PendingEdits): PendingEdits | undefined =>
  Object.keys(pending).length > 0 ? pending : undefined;
