// The user's vessels on this device, one of them active, kept in step with the crew and with the account.

import { cleanName } from "../../deviceNames.ts";
import { isRecord, parseJson, recordOf } from "../../json.ts";
import { DEFAULT_NMEA, type NmeaSettings } from "../../nmea/connectionSettings.ts";
import { DEFAULT_PARAMS } from "../boatParams.ts";
import type { KeptTexts } from "../keptTexts.ts";
import { syncedParams } from "../settingsRecord.ts";
import {
  type BoatAnswer,
  type BoatEdit,
  boatEditAnswered,
  boatEditsToSend,
  mergeBoats,
  noteEdit,
  renewVessel,
  replaceGenerated,
  replaceGone,
} from "./accountBoats.ts";
import { followCrew, sendCrewEdit } from "./crewVessel.ts";
import {
  type AccountBoat,
  type EditValues,
  readSyncRow,
  readVessel,
  type Vessel,
  type VesselSettings,
  withFields,
  withValues,
} from "./vessel.ts";
import { applyRows, keptRows, owesMore, type VesselRow, type VesselRowUpdate } from "./vesselRows.ts";
import {
  type ChangeSummary,
  type CrewEdit,
  type CrewFacts,
  NO_CHANGE,
  type SameBoatQuestion,
  VesselsState,
} from "./vesselsState.ts";

const LIST_KEY = "quillomarn:vessels";
const SYNC_KEY = "quillomarn:vessels-sync";
const SYNC_VERSION = 1;

export interface VesselStoreOptions {
  readonly texts: KeptTexts;
  /** The vessel that a page has which kept none yet. */
  readonly first: () => { readonly settings: VesselSettings; readonly nmea: NmeaSettings };
  readonly newId: () => string;
  readonly now?: () => number;
  /** Hands the core an edit of the crew's vessel. */
  readonly crewEdit?: (edit: CrewEdit) => void;
}

export interface VesselChanges {
  readonly values?: EditValues;
  readonly nmea?: NmeaSettings;
}

export class VesselStore {
  private readonly state: VesselsState;
  private readonly texts: KeptTexts;
  private readonly listHearers = new Set<(change: ChangeSummary) => void>();
  private readonly accountHearers = new Set<() => void>();
  /** Both records as this store last read or wrote them. */
  private seen = "";

  constructor({ texts, first, newId, now = Date.now, crewEdit = () => {} }: VesselStoreOptions) {
    this.texts = texts;
    const defaultSettings = syncedParams(DEFAULT_PARAMS);
    this.state = new VesselsState({ newId, now, defaultSettings, defaultNmea: DEFAULT_NMEA, crewEdit });
    this.readSync();
    this.seen = this.keptText();
    if (this.readList()) return;
    const id = newId();
    this.state.put({ id, name: "", ...first() });
    this.state.activeId = id;
    this.state.generatedId = id;
    this.keepList();
    this.keepSync();
  }

  // Read ---------------------------------------------------------------------------------------------------------------

  get active(): Vessel | undefined {
    return this.state.active;
  }

  get vessels(): readonly Vessel[] {
    return this.state.vessels;
  }

  get(id: string): Vessel | undefined {
    return this.state.get(id);
  }

  /** The vessel in use was made for want of any: she may give way to another at any time. */
  get isAssumed(): boolean {
    return this.state.isAssumed;
  }

  /** Also of one that has left the account: her tracks stay. */
  nameOf(id: string): string | null {
    return (this.get(id) ?? this.state.rows.get(id))?.name ?? null;
  }

  /** This device may not edit her settings. */
  locked(id: string): boolean {
    return this.state.lockId === id || this.get(id)?.readOnly === true;
  }

  /** Another account's: this device comes aboard her by her crew alone. */
  isOthers(id: string): boolean {
    return this.get(id)?.readOnly === true;
  }

  /** Whether one of the user's vessels is the boat of the crew just joined: the user is to say. */
  get sameBoat(): SameBoatQuestion | null {
    return this.state.ask;
  }

  /** The crew's vessel waits until the active one may change: an anchor may be down. */
  get crewWaits(): "join" | "change" | null {
    return this.state.waits;
  }

  crewHolds(id: string): boolean {
    return this.state.crewHolds(id);
  }

  /** The account has her settings, or had them once. */
  boatKnown(id: string): boolean {
    return this.state.rows.get(id)?.at !== undefined;
  }

  // Change -------------------------------------------------------------------------------------------------------------

  /** An edit of the user's. Answers an empty summary where this device may not make it. */
  update(id: string, { values = {}, nmea }: VesselChanges): ChangeSummary {
    this.takeOthers();
    const before = this.get(id);
    const edits = Object.keys(values).length > 0;
    if (!before || (edits && this.locked(id))) return NO_CHANGE;
    return this.change(() => {
      const after = { ...before, ...withValues(before, values), ...(nmea && { nmea }) };
      this.state.put(after);
      if (noteEdit(this.state, before, after)) {
        sendCrewEdit(this.state, before, after);
        this.tellAccount();
      }
    });
  }

  add(name: string): string {
    const { newId, defaultSettings, defaultNmea } = this.state.options;
    const id = newId();
    this.change(() => {
      const { generatedId } = this.state;
      // Who has typed something for the one and adds another has two.
      if (generatedId !== null && this.state.isEdited(generatedId)) this.state.generatedId = null;
      this.state.put({ id, name: cleanName(name), settings: defaultSettings, nmea: defaultNmea });
      this.state.markChanged(id);
    });
    return id;
  }

  /** @param mayChangeActive no anchor is down and no alarm runs on the active vessel's settings */
  use(id: string, mayChangeActive: boolean): ChangeSummary {
    const vessel = this.get(id);
    if (!vessel || !(mayChangeActive || this.isAssumed)) return NO_CHANGE;
    return this.change(() => {
      if (this.isAssumed && this.state.activeId !== id) replaceGenerated(this.state, vessel);
      this.state.activeId = id;
    });
  }

  /** Gives her another id, where her own is never given out again. Answers her as she is then. */
  renew(id: string): Vessel | undefined {
    let next = "";
    this.change(() => {
      const vessel = this.get(id);
      if (vessel) next = renewVessel(this.state, vessel);
    });
    return this.get(next);
  }

  /** This device is no longer on her. */
  stopUsing(id: string): ChangeSummary {
    if (this.state.activeId !== id) return NO_CHANGE;
    return this.change(() => {
      this.state.activeId = this.state.otherThan(id) ?? "";
    });
  }

  /** Another account that was signed in here has her: she leaves this device alone. Answers whether it is so. */
  leaveToOthers(id: string, account: string): boolean {
    const { owner = null } = this.state.rows.get(id) ?? {};
    if (owner === null || owner === account) return false;
    // Her row stays: she comes back with her account.
    this.change(() => this.state.remove(id));
    return true;
  }

  /** Answers whether it could be done: nobody puts away a crew's vessel. */
  setArchived(id: string, archived: boolean, name = ""): boolean {
    this.takeOthers();
    const { state } = this;
    const vessel = this.get(id);
    if (archived ? vessel?.crew || state.crewHolds(id) : !vessel) return false;
    this.change(() => {
      const { defaultSettings: settings, defaultNmea: nmea } = state.options;
      if (vessel) state.put(withFields(vessel, { archived: archived || undefined }));
      else state.put({ id, name: cleanName(name), settings, nmea, archived: true });
      state.markChanged(id);
      if (!vessel) state.setRow(id, { standIn: true });
    });
    return true;
  }

  // The crew -----------------------------------------------------------------------------------------------------------

  /** @param crew null without one */
  followCrew(crew: CrewFacts | null, mayChangeActive: boolean): ChangeSummary {
    const { rows } = this.state;
    const summary = this.change(() => followCrew(this.state, crew, mayChangeActive));
    if (rows !== this.state.rows) this.tellAccount();
    return summary;
  }

  /** Whether the vessel that `sameBoat` names is the crew's boat. The next `followCrew` goes on with it. */
  answerSameBoat(yes: boolean): void {
    const { ask } = this.state;
    if (!ask) return;
    this.state.answer = { key: ask.key, yes };
    this.state.ask = null;
  }

  // The account --------------------------------------------------------------------------------------------------------

  setAccount(account: string | null): void {
    if (account === this.state.account) return;
    this.state.account = account;
    this.tellAccount();
  }

  boatEditsToSend(account: string): BoatEdit[] {
    return boatEditsToSend(this.state, account);
  }

  boatEditAnswered(account: string, edit: BoatEdit, answer: BoatAnswer, mayChangeActive: boolean): ChangeSummary {
    return this.change(() => boatEditAnswered(this.state, account, edit, answer, mayChangeActive));
  }

  mergeBoats(account: string, boats: readonly AccountBoat[], mayChangeActive: boolean, adopt = false): ChangeSummary {
    return this.change(() => mergeBoats(this.state, account, boats, mayChangeActive, adopt));
  }

  /** @param ids of boats that went with their accounts */
  replaceGone(ids: readonly string[], mayChangeActive: boolean): ChangeSummary {
    return this.change(() => replaceGone(this.state, ids, mayChangeActive));
  }

  keptRows(): ReadonlyMap<string, VesselRow> {
    return keptRows(this.state);
  }

  /** For the sync engine: reads and changes which vessels there are, at once. */
  async transact<Result>(
    step: (rows: ReadonlyMap<string, VesselRow>, meta: ReadonlyMap<string, string>) => VesselRowUpdate<Result>,
  ): Promise<Result> {
    const update = step(this.keptRows(), this.state.cursors);
    this.change(() => applyRows(this.state, update));
    return update.result;
  }

  /** Hears every change of the list and of the active vessel. Answers how to end it. */
  onListChange(hear: (change: ChangeSummary) => void): () => void {
    this.listHearers.add(hear);
    return () => this.listHearers.delete(hear);
  }

  /** Hears that the account may have to be told something, or is another one. */
  onAccountChange(hear: () => void): () => void {
    this.accountHearers.add(hear);
    return () => this.accountHearers.delete(hear);
  }

  private tellAccount(): void {
    for (const hear of [...this.accountHearers]) hear();
  }

  // Kept ---------------------------------------------------------------------------------------------------------------

  /** Goes on from what another page of this device has written since. */
  takeOthers(): ChangeSummary {
    return this.change(() => {});
  }

  /** Runs a step, keeps what it changed and tells of it. Vessels and rows are never changed in place. */
  private change(step: () => unknown): ChangeSummary {
    const { state } = this;
    const { active } = state;
    const isRead = this.readOthers();
    const { vessels, activeId, followed, lockId, rows, cursors, generatedId } = state;
    step();
    const listChanged = vessels !== state.vessels || activeId !== state.activeId;
    if (listChanged || followed !== state.followed || lockId !== state.lockId) this.keepList();
    const rowsChanged = rows !== state.rows;
    if (rowsChanged || cursors !== state.cursors || generatedId !== state.generatedId) this.keepSync();
    // She is the account's to know now, or what was typed for her is; or this left more to send, a merge of a pass too.
    if (generatedId !== state.generatedId || owesMore(rows, state.rows)) this.tellAccount();
    if (!listChanged && !isRead) return NO_CHANGE;
    const summary = state.summary(active, true);
    for (const hear of [...this.listHearers]) hear(summary);
    return summary;
  }

  private keptText(): string {
    return `${this.texts.getItem(LIST_KEY)} ${this.texts.getItem(SYNC_KEY)}`;
  }

  /** Else an older page would write back what it read long ago. */
  private readOthers(): boolean {
    const text = this.keptText();
    if (text === this.seen) return false;
    this.seen = text;
    const { state } = this;
    const { vessels, activeId } = state;
    state.vessels = [];
    this.readSync();
    if (this.readList()) return true;
    Object.assign(state, { vessels, activeId });
    return false;
  }

  private keepList(): void {
    const { vessels, activeId: active, followed, lockId } = this.state;
    this.texts.setItem(LIST_KEY, JSON.stringify({ vessels, active, followed, lockId }));
    this.seen = this.keptText();
  }

  private keepSync(): void {
    const { rows, cursors, generatedId: generatedDefaultId } = this.state;
    const record = {
      version: SYNC_VERSION,
      rows: Object.fromEntries(rows),
      meta: Object.fromEntries(cursors),
      generatedDefaultId,
    };
    this.texts.setItem(SYNC_KEY, JSON.stringify(record));
    this.seen = this.keptText();
  }

  /** Answers whether there was a list. */
  private readList(): boolean {
    const { state } = this;
    const stored = parseJson(this.texts.getItem(LIST_KEY));
    if (!isRecord(stored) || !Array.isArray(stored.vessels)) return false;
    const { active, followed, lockId } = stored;
    for (const value of stored.vessels) {
      const vessel = readVessel(value);
      if (vessel && !state.get(vessel.id)) state.put(vessel);
    }
    if (state.vessels.length === 0 && active !== "") return false;
    const isHere = typeof active === "string" && (active === "" || state.get(active) !== undefined);
    state.activeId = isHere ? active : (state.vessels[0]?.id ?? "");
    state.followed = typeof followed === "string" ? followed : null;
    state.lockId = typeof lockId === "string" && state.get(lockId)?.crew ? lockId : null;
    return true;
  }

  private readSync(): void {
    const { state } = this;
    const stored = parseJson(this.texts.getItem(SYNC_KEY));
    if (!isRecord(stored) || stored.version !== SYNC_VERSION) return;
    const { rows, meta, generatedDefaultId: generated } = stored;
    state.rows = new Map(
      Object.entries(recordOf(rows)).flatMap(([id, value]) => {
        const row = id ? readSyncRow(value) : undefined;
        return row ? [[id, row] as const] : [];
      }),
    );
    const cursors = Object.entries(recordOf(meta));
    state.cursors = new Map(
      cursors.flatMap(([name, mark]) => (typeof mark === "string" ? [[name, mark] as const] : [])),
    );
    const owner = typeof generated === "string" ? state.rows.get(generated)?.owner : null;
    state.generatedId = typeof generated === "string" && !owner ? generated : null;
  }
}
