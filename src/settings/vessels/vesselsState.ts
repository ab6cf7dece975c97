// What the vessels store holds, and the few steps that everything that changes it is made of.
import type { NmeaSettings } from "../../nmea/connectionSettings.ts";
import {
  type AccountBoat,
  sameValues,
  type Vessel,
  type VesselSettings,
  type VesselSyncRow,
  withFields,
} from "./vessel.ts";

/** What the crew says of its boat. */
export interface CrewFacts {
  readonly crewId: string;
  readonly name: string;
  readonly captain: string;
  readonly isCaptain: boolean;
  /** This device may edit the crew's vessel. */
  readonly mayEdit: boolean;
  /** The vessel belongs to an account. */
  readonly owned: boolean;
  readonly vesselId: string | null;
  /** Absent while the crew has no record of her. */
  readonly vessel?: VesselSettings;
  /** Of her values, ISO. */
  readonly at: string | null;
  /** Changes with each edit of hers. */
  readonly edit: string;
}

export interface CrewEdit {
  readonly id: string;
  readonly name: string;
  readonly settings: VesselSettings;
  readonly at?: string;
}

/** Whether a vessel of the user's is the crew's boat. */
export interface SameBoatQuestion {
  readonly key: string;
  /** The user's vessel. */
  readonly mine: string;
  readonly name: string;
  readonly changes: ReturnType<typeof import("./vessel.ts").differences>;
}

export interface ChangeSummary {
  readonly changed: boolean;
  /** What differs between the active vessel before and after. */
  readonly active: boolean;
  readonly settings: boolean;
  readonly name: boolean;
  readonly nmea: boolean;
}

export const NO_CHANGE: ChangeSummary = { changed: false, active: false, settings: false, name: false, nmea: false };

export interface VesselsOptions {
  readonly newId: () => string;
  /** Wall ms. */
  readonly now: () => number;
  readonly defaultSettings: VesselSettings;
  readonly defaultNmea: NmeaSettings;
  /** The crew's vessel changed here. */
  readonly crewEdit: (edit: CrewEdit) => void;
}

export class VesselsState {
  readonly options: VesselsOptions;
  vessels: readonly Vessel[] = [];
  activeId = "";
  /** Which crew's vessel is followed: the crew's id and hers. */
  followed: string | null = null;
  /** A crew's vessel that this device may not edit. */
  lockId: string | null = null;

  rows: ReadonlyMap<string, VesselSyncRow> = new Map();
  cursors: ReadonlyMap<string, string> = new Map();
  /** The vessel that the store made by itself when there was none, until she has a name or is the account's only one. */
  generatedId: string | null = null;

  // Lost with the page.
  account: string | null = null;
  crew: CrewFacts | null = null;
  /** The crew has been heard, or that there is none. */
  crewKnown = false;
  editSeen: string | null = null;
  ask: SameBoatQuestion | null = null;
  answer: { readonly key: string; readonly yes: boolean } | null = null;
  waits: "join" | "change" | null = null;
  offered: string | null = null;

  constructor(options: VesselsOptions) {
    this.options = options;
  }

  get active(): Vessel | undefined {
    return this.get(this.activeId);
  }

  /** The vessel in use is nobody's yet: no alarm has to go on by her. */
  get isAssumed(): boolean {
    return this.generatedId !== null && this.activeId === this.generatedId;
  }

  get(id: string): Vessel | undefined {
    return this.vessels.find((vessel) => vessel.id === id);
  }

  put(vessel: Vessel): void {
    const isKnown = this.get(vessel.id) !== undefined;
    this.vessels = isKnown
      ? this.vessels.map((old) => (old.id === vessel.id ? vessel : old))
      : [...this.vessels, vessel];
  }

  /** That she is another account's counts on when her crew was left, also while no page was open: she stays to be read. */
  noteOwner(id: string, isOurs: boolean): void {
    const vessel = this.get(id);
    if (vessel && (vessel.readOnly === true) === isOurs) {
      this.put(withFields(vessel, { readOnly: isOurs ? undefined : true }));
    }
  }

  /** The vessel goes on under another id. */
  rename(id: string, next: string): void {
    this.vessels = this.vessels.map((vessel) => (vessel.id === id ? { ...vessel, id: next } : vessel));
    if (this.activeId === id) this.activeId = next;
  }

  /** What she sailed goes on by her name. */
  remove(id: string): void {
    const name = this.get(id)?.name;
    if (name && this.rows.has(id)) this.setRow(id, { name });
    this.vessels = this.vessels.filter((vessel) => vessel.id !== id);
    if (this.activeId === id) this.activeId = this.otherThan(id) ?? this.vessels[0]?.id ?? "";
  }

  /** The vessel that comes into use in her place: another account's only where there is no other. */
  otherThan(id: string): string | undefined {
    const others = this.vessels.filter((vessel) => vessel.id !== id && !vessel.archived);
    return (others.find(({ readOnly }) => !readOnly) ?? others[0])?.id;
  }

  get nowIso(): string {
    return new Date(this.options.now()).toISOString();
  }

  /** Changes what is known of a vessel on the account's side; a new row is owed to the account. */
  setRow(id: string, changes: Parameters<typeof withFields<VesselSyncRow>>[1]): void {
    const row = this.rows.get(id) ?? { owner: this.account, updatedAt: this.nowIso, dirty: true, deleted: false };
    this.rows = new Map(this.rows).set(id, withFields(row, changes));
  }

  /** For the sync engine: there is something to push. */
  markChanged(id: string, deleted = false): void {
    this.setRow(id, { updatedAt: this.nowIso, dirty: true, deleted });
  }

  /** What was edited of a vessel and the account has not taken. */
  isEdited(id: string): boolean {
    return this.rows.get(id)?.pending !== undefined;
  }

  /** The crew holds this vessel. */
  crewHolds(id: string): boolean {
    return this.crew !== null && this.crew.vesselId === id;
  }

  /** This device may not edit the crew's vessel. */
  crewForbids(id: string): boolean {
    return this.crewHolds(id) && !(this.crew?.mayEdit ?? false);
  }

  summary(before: Vessel | undefined, changed: boolean): ChangeSummary {
    const after = this.active;
    const both = before && after;
    return {
      changed,
      active: before?.id !== after?.id,
      settings: both ? !sameValues({ ...before, name: "" }, { ...after, name: "" }) : before !== after,
      name: before?.name !== after?.name,
      nmea: JSON.stringify(before?.nmea) !== JSON.stringify(after?.nmea),
    };
  }
}

/** Later by an ISO time; what has none is the oldest. */
export const isLater = (a: string | null | undefined, b: string | null | undefined): boolean => timeOf(a) > timeOf(b);

export function timeOf(iso: string | null | undefined): number {
  const ms = Date.parse(iso ?? "");
  return Number.isNaN(ms) ? 0 : ms;
}

export const newerBoat = (a: AccountBoat | undefined, b: AccountBoat): AccountBoat =>
  a && isLater(a.at, b.at) ? a : b;
