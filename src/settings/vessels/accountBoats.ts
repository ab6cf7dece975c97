// Keeps the vessels' settings in step with the signed-in account's, key by key, so that no device's edit undoes another's.
import { OFFERED_SETTING_KEYS } from "../boatParams.ts";
import { sendCrewEdit } from "./crewVessel.ts";
import {
  type AccountBoat,
  differences,
  EDIT_KEYS,
  type EditKey,
  type EditValue,
  type EditValues,
  editedValue,
  orNone,
  type PendingEdit,
  type PendingEdits,
  type ReplacedValue,
  sameValues,
  type Vessel,
  type VesselSyncRow,
  withFields,
  withValues,
} from "./vessel.ts";
import { isLater, newerBoat, type VesselsState } from "./vesselsState.ts";

export interface BoatEdit {
  readonly id: string;
  /** The account's settings that the edit was made on, ISO. */
  readonly base: string | null;
  readonly values: EditValues;
}

export type BoatAnswer =
  | { readonly status: "refused" }
  | {
      readonly status: "accepted";
      readonly name: string;
      readonly settings: Vessel["settings"];
      readonly at: string;
      /** The account's values had moved on since `base`; `was` are those of the keys sent. */
      readonly moved: boolean;
      readonly was: EditValues;
    };

const editsOf = (pending: PendingEdits | undefined): [EditKey, PendingEdit][] =>
  EDIT_KEYS.flatMap((key) => {
    const edit = pending?.[key];
    return edit ? [[key, edit]] : [];
  });

const isOffered = (key: EditKey): boolean => OFFERED_SETTING_KEYS.some((offered) => offered === key);

const wanted = (pending: PendingEdits | undefined): EditValues =>
  Object.fromEntries(editsOf(pending).map(([key, { to }]) => [key, to]));

/** The newest change of each key. */
function addReplaced(vessel: Vessel, changes: readonly ReplacedValue[]): Vessel {
  if (changes.length === 0) return vessel;
  const kept = (vessel.replaced ?? []).filter(({ key }) => !changes.some((change) => change.key === key));
  return { ...vessel, replaced: [...kept, ...changes] };
}

/** Records an edit made here, to be sent to the account. Answers whether anything changed. */
export function noteEdit(state: VesselsState, before: Vessel, after: Vessel): boolean {
  const changes = differences(before, after);
  if (changes.length === 0) return false;
  const { id } = before;
  const pending: { [Key in EditKey]?: PendingEdit } = { ...state.rows.get(id)?.pending };
  for (const { key, from: old, to } of changes) {
    const held = pending[key];
    // Null is a value too: one that nobody had set.
    const from = held ? held.from : old;
    if (from === to) delete pending[key];
    else pending[key] = { from, to };
  }
  if (state.generatedId === id && after.name !== "") state.generatedId = null;
  // One that was made for want of any is no account's.
  state.setRow(id, { pending: orNone(pending), ...(state.generatedId === id && { owner: null }) });
  const vessel = state.get(id);
  const replaced = vessel?.replaced?.filter(({ key }) => !changes.some((change) => change.key === key));
  if (vessel && replaced) state.put(withFields(vessel, { replaced: replaced.length > 0 ? replaced : undefined }));
  return true;
}

export function boatEditsToSend(state: VesselsState, account: string): BoatEdit[] {
  return state.vessels.flatMap(({ id }) => {
    const row = state.rows.get(id);
    const isOurs = row && (row.owner === null || row.owner === account);
    if (!isOurs || !row.pending || id === state.generatedId || state.lockId === id || state.crewForbids(id)) return [];
    return [{ id, base: row.at ?? null, values: wanted(row.pending) }];
  });
}

/** Answers whether anything changed. */
export function boatEditAnswered(
  state: VesselsState,
  account: string,
  edit: BoatEdit,
  answer: BoatAnswer,
  mayChangeActive: boolean,
): boolean {
  const { id, values } = edit;
  const row = state.rows.get(id);
  const vessel = state.get(id);
  if (!row || !vessel) return false;
  const sent = EDIT_KEYS.flatMap((key) => {
    const value = values[key];
    return value === undefined ? [] : [[key, value] as const];
  });
  const held = row.pending ?? {};
  const pending: { [Key in EditKey]?: PendingEdit } = { ...held };
  for (const [key, value] of sent) if (pending[key]?.to === value) delete pending[key];
  if (answer.status === "refused") {
    state.setRow(id, { pending: orNone(pending), at: undefined });
    if (!(state.crewHolds(id) && state.crew?.mayEdit)) state.put({ ...vessel, readOnly: true });
    return true;
  }
  for (const [key, value] of sent) {
    const now = editedValue(vessel, key);
    if (!pending[key] && now !== value) pending[key] = { from: value, to: now };
  }
  state.setRow(id, { pending: orNone(pending), owner: row.owner ?? account });
  if (answer.moved) {
    const replaced = sent.flatMap(([key, to]): ReplacedValue[] => {
      const was = answer.was[key];
      return was !== undefined && was !== held[key]?.from && was !== to ? [{ key, from: was, to }] : [];
    });
    state.put(addReplaced(vessel, replaced));
  }
  const { name, settings, at } = answer;
  mergeBoat(state, account, { id, name, settings, at, editable: true }, mayChangeActive);
  return true;
}

/** @param adopt vessels that the account knows nothing of are offered to it */
export function mergeBoats(
  state: VesselsState,
  account: string,
  boats: readonly AccountBoat[],
  mayChangeActive: boolean,
  adopt = false,
): void {
  const byId = new Map(boats.map((boat) => [boat.id, boat]));
  for (const [id, row] of state.rows) if (row.owner === account) settleRow(state, id, row, byId.get(id));
  settleGenerated(state, account, mayChangeActive, adopt);
  for (const boat of boats) {
    mergeBoat(state, account, newerBoat(state.rows.get(boat.id)?.version, boat), mayChangeActive);
  }
  if (adopt) adoptVessels(state, account, byId);
}

function settleRow(state: VesselsState, id: string, row: VesselSyncRow, boat: AccountBoat | undefined): void {
  const vessel = state.get(id);
  if (row.held !== undefined) {
    if (id === state.activeId || vessel?.crew || state.crewHolds(id)) return;
    state.remove(id);
    state.setRow(id, { deleted: true, dirty: false, updatedAt: row.held, held: undefined });
    return;
  }
  const isMissing = !vessel || (row.standIn && !vessel.crew);
  if (!boat || row.deleted || !isMissing) return;
  const isArchived = vessel ? vessel.archived : row.archived;
  state.put({
    id,
    ...withValues(boat, wanted(row.pending)),
    nmea: vessel?.nmea ?? state.options.defaultNmea,
    ...(isArchived && { archived: true }),
    ...(!boat.editable && { readOnly: true }),
  });
  state.setRow(id, { archived: undefined, standIn: undefined, ...(boat.at !== null && { at: boat.at }) });
}

/**
 * The account has a vessel: the one that was made here for want of any goes. Nobody knows her size: an alarm that goes
 * by it does not wait, where there is one vessel alone that it can be about.
 */
function settleGenerated(state: VesselsState, account: string, mayChangeActive: boolean, adopt: boolean): void {
  const generated = state.get(state.generatedId ?? "");
  if (!generated || state.followed !== null) return;
  const isEdited = state.isEdited(generated.id);
  const [heir, ...others] = state.vessels.filter(
    ({ id, archived, readOnly }) =>
      id !== generated.id && !archived && !readOnly && !state.crewForbids(id) && state.rows.get(id)?.owner === account,
  );
  if (!heir) {
    if (adopt && isEdited) state.generatedId = null;
    return;
  }
  // What was typed is never another boat's by chance: of several the user chooses.
  const isSure = others.length === 0 ? mayChangeActive || state.crewKnown : mayChangeActive && !isEdited;
  if (isSure) replaceGenerated(state, heir);
}

/**
 * Another vessel takes the place of the one that was made for want of any, with the instruments connected so far and what
 * was typed: how the alarms are set, and of her hull what nobody had told of her.
 */
export function replaceGenerated(state: VesselsState, heir: Vessel): void {
  const generated = state.get(state.generatedId ?? "");
  state.generatedId = null;
  if (!generated) return;
  const { id, nmea } = generated;
  const wasActive = state.activeId === id;
  const { defaultSettings } = state.options;
  const isUntold = (key: EditKey) =>
    key !== "name" && (isOffered(key) || heir.settings[key] === null || heir.settings[key] === defaultSettings[key]);
  const typed = editsOf(state.rows.get(id)?.pending).filter(([key]) => isUntold(key));
  const isLocked = heir.readOnly || state.lockId === heir.id || state.crewForbids(heir.id);
  const values = isLocked ? {} : Object.fromEntries(typed.map(([key, { to }]) => [key, to]));
  const next = { ...heir, ...withValues(heir, values), ...(wasActive && nmea.enabled && { nmea }) };
  state.put(next);
  state.remove(id);
  state.rows = new Map([...state.rows].filter(([known]) => known !== id));
  if (wasActive) state.activeId = heir.id;
  if (noteEdit(state, heir, next)) sendCrewEdit(state, heir, next);
}

/** Under another id she is the account's: one vessel alone has her name and her settings. */
function twinOf(state: VesselsState, vessel: Vessel): Vessel | undefined {
  const [twin, ...others] = state.vessels.filter(
    (other) =>
      other.id !== vessel.id &&
      !other.archived &&
      !other.readOnly &&
      state.rows.get(other.id)?.owner === state.account &&
      sameValues(other, vessel),
  );
  return vessel.name !== "" && others.length === 0 ? twin : undefined;
}

/** A vessel whose id is never given out again goes on under another one, which this answers. */
export function renewVessel(state: VesselsState, vessel: Vessel): string {
  const { id, nmea } = vessel;
  const twin = twinOf(state, vessel);
  const next = twin?.id ?? state.options.newId();
  if (twin) {
    const wasActive = state.activeId === id;
    if (wasActive) state.put({ ...twin, nmea });
    state.remove(id);
    if (wasActive) state.activeId = next;
  } else {
    state.put(withFields(vessel, { readOnly: undefined }));
    state.rename(id, next);
    state.markChanged(next);
  }
  if (state.rows.has(id)) state.markChanged(id, true);
  return next;
}

/** What devices of accounts that are gone left here is not listed beside the account's own. */
export function replaceGone(state: VesselsState, ids: readonly string[], mayChangeActive: boolean): void {
  for (const id of ids) {
    const vessel = state.get(id);
    const isInUse = vessel?.crew || state.crewHolds(id) || (id === state.activeId && !mayChangeActive);
    if (vessel && !isInUse && twinOf(state, vessel)) renewVessel(state, vessel);
  }
}

/** One boat of the account's. Answers whether her vessel changed. */
function mergeBoat(state: VesselsState, account: string, boat: AccountBoat, mayChangeActive: boolean): boolean {
  const { id, at, editable } = boat;
  const row = state.rows.get(id);
  if (row?.deleted || (row && row.owner !== null && row.owner !== account)) return false;
  // She may have changed hands with the settings that she had.
  if (!state.crewHolds(id)) state.noteOwner(id, editable);
  const vessel = state.get(id);
  if (!vessel || at === null) return false;
  if (state.crewForbids(id)) {
    // The crew's vessel is the crew's: her captain alone brings the account's newer values to it.
    const { crew, options } = state;
    if (crew?.isCaptain && isLater(at, crew.at)) options.crewEdit({ id, name: boat.name, settings: boat.settings, at });
    return false;
  }
  if (row?.at !== undefined && !isLater(at, row.at)) {
    if (row.version) state.setRow(id, { version: undefined });
    return false;
  }
  const { kept, rebased } = keptEdits(state, vessel, row, boat);
  const values = withValues(boat, wanted(kept));
  const changes = differences(vessel, values);
  const mustWait = id === state.activeId && changes.length > 0 && (!mayChangeActive || !state.crewKnown);
  if (mustWait) {
    state.setRow(id, { version: boat });
    return false;
  }
  const theirs = row && !state.crewHolds(id) ? changes : [];
  const next = addReplaced({ ...vessel, ...values }, [...theirs, ...rebased]);
  state.put(next);
  if (state.generatedId === id) state.generatedId = null;
  state.setRow(id, { at, owner: row?.owner ?? account, pending: orNone(kept), version: undefined, standIn: undefined });
  if (changes.length > 0 && state.crewHolds(id) && state.crew?.mayEdit) state.options.crewEdit({ id, ...values, at });
  return changes.length > 0;
}

/** The edits that the account has not got, on top of its present values. */
function keptEdits(
  state: VesselsState,
  vessel: Vessel,
  row: VesselSyncRow | undefined,
  boat: AccountBoat,
): { readonly kept: PendingEdits; readonly rebased: readonly ReplacedValue[] } {
  if (!boat.editable) return { kept: {}, rebased: [] };
  const isFirst = row?.at === undefined;
  const isOwnWork = !row || row.owner === null || row.dirty || state.generatedId === boat.id;
  const here: [EditKey, PendingEdit][] = differences(boat, vessel).map(({ key, from, to }) => [key, { from, to }]);
  const edits = isFirst && isOwnWork && !row?.standIn ? here : editsOf(row?.pending);
  const kept: { [Key in EditKey]?: PendingEdit } = {};
  const rebased: ReplacedValue[] = [];
  for (const [key, { from, to }] of edits) {
    const theirs: EditValue = editedValue(boat, key);
    if (theirs === to) continue;
    if (theirs !== from) rebased.push({ key, from: theirs, to });
    kept[key] = { from: theirs, to };
  }
  return { kept, rebased };
}

function adoptVessels(state: VesselsState, account: string, boats: ReadonlyMap<string, AccountBoat>): void {
  for (const vessel of state.vessels) {
    const { id, readOnly } = vessel;
    const row = state.rows.get(id);
    const isKnown = (boats.get(id)?.at ?? null) !== null;
    const isOthers = row !== undefined && (row.deleted || (row.owner !== null && row.owner !== account));
    const mayEdit = !readOnly && state.lockId !== id && !state.crewForbids(id);
    if (isKnown || isOthers || !mayEdit || id === state.generatedId) continue;
    if (editsOf(row?.pending).length >= EDIT_KEYS.length) continue;
    const pending = Object.fromEntries(EDIT_KEYS.map((key) => [key, { from: null, to: editedValue(vessel, key) }]));
    state.setRow(id, { pending });
  }
}
