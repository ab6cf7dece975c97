// The record that all devices of a crew share: her members, her anchor, her track and her key, each a cell of its own.
import type { Contacts } from "../../../contacts.ts";
import type { CrewAboard } from "../../../position/aboard/crewAboard.ts";
import type { AlarmSources } from "../../alarms/crewFeeds.ts";
import type { WatchSpan } from "../../anchor/watchSpans.ts";
import type { BatteryFact } from "../../power/battery.ts";
import type { SwingGrid } from "../../swing/swingGrids.ts";
import type { BoatTrack, TrackRow, TrackStart } from "./boatTrack.ts";
import type { DocCell, SeenEntry } from "./cell.ts";
import type { CrewAnchors } from "./crewAnchors.ts";
import type { Hlc } from "./hlc.ts";
import type { SilenceRecord } from "./silenceRecords.ts";

/** Never changed in place: a new object is a change, and the same object means that nothing changed. */
export interface CrewDoc extends CrewAnchors {
  readonly schema: 1;
  readonly crewId: string;
  readonly createdAt: Hlc;
  /** Who was named captain. `crewCaptainId` tells who it is when that member has gone. */
  readonly captainId: DocCell<string>;
  /** By member id, also those that left or were removed. */
  readonly members: Readonly<Record<string, CrewMember>>;
  readonly settings: { readonly captain?: DocCell<CaptainSettings> };
  /** The last change taken from each writer, by member id. */
  readonly seen: Readonly<Record<string, SeenEntry>>;
  /** The latest first. */
  readonly trackList: readonly TrackRow[];
  readonly epoch?: DocCell<CrewEpoch>;
  /** The boat's current track, or her last. */
  readonly track?: DocCell<BoatTrack>;
  readonly trackStart?: DocCell<TrackStart>;
}

export const CREW_DOC_LIMITS = {
  maxEarlierStatuses: 12,
  maxActiveMembers: 32,
  maxRetainedInactiveMembers: 32,
  maxSeenEntries: 96,
  /** Of their canonical text, in UTF-16 units. */
  maxCaptainSettingsBytes: 8192,
} as const;

/** A change of the crew's key. */
export interface CrewEpoch {
  readonly n: number;
  /** By member id the new key, sealed to that member's device key. Whoever opens a box checks it. */
  readonly keys: Readonly<Record<string, unknown>>;
}

/** What one device says of itself. Only it writes here, but for its invitation and its removal. */
export interface CrewMember extends MemberCells {
  readonly id: string;
  readonly joinedAt: Hlc;
  /** The member id of the inviter. */
  readonly invitedBy?: string;
  readonly name: DocCell<string>;
  readonly status: DocCell<MemberStatus>;
  /** What the status was before, the latest first: they tell when it was aboard (`crewPeople.ts`). */
  readonly earlier?: readonly DocCell<MemberStatus>[];
}

/** "left": it went by itself; "removed": another member removed it. */
export type MemberStatus = "active" | "left" | "removed";

/** The cells that a member may lack. */
export type MemberCells = { readonly [Cell in keyof MemberCellValues]?: DocCell<MemberCellValues[Cell]> };

export interface MemberCellValues {
  /** The device's own name. */
  readonly label: string;
  readonly deviceKind: string;
  readonly contacts: Contacts;
  /** The device's public key, base64url. */
  readonly key: string;
  readonly alarm: AlarmCell;
  readonly alarmSources: AlarmSources;
  readonly silenced: readonly SilenceRecord[];
  readonly watch: readonly WatchSpan[];
  readonly swing: readonly SwingGrid[];
  /** Absent counts as true. */
  readonly trackShare: boolean;
  /** What the device can do. */
  readonly caps: readonly string[];
  readonly fromBow: FromBow;
  readonly aboard: CrewAboard | null;
  readonly camera: CameraCell | null;
  readonly battery: BatteryFact;
  /** The account that the device is signed in to. */
  readonly account: string | null;
  readonly owner: VesselOwner;
  readonly vessel: VesselEdit;
}

/** Null: the device does not watch the crew's anchor. `off`: it has the anchor, with its alarm off. */
export type AlarmCell = { readonly off?: true } | null;

/** How far aft of the bow a device is when the anchor drops and when it is set, metres. */
export interface FromBow {
  readonly drop: number | null;
  readonly set: number | null;
}

export interface CameraCell {
  readonly cameras: readonly OfferedCamera[];
  /** It waits for the app to be opened there. */
  readonly paused: boolean;
}

export interface OfferedCamera {
  readonly id: string;
  readonly label: string;
  readonly facing?: "back" | "front";
}

/** What the server told a device about a vessel. Null: she belongs to no account. */
export interface VesselOwner {
  readonly vessel: string;
  readonly account: string | null;
}

export interface VesselEdit {
  readonly id: string;
  readonly name: string;
  readonly values: Readonly<Record<string, SettingValue>>;
  /** As the page gave it with the edit. */
  readonly at?: string;
}

export type SettingValue = string | number | boolean | null;

/** `vesselId` and `vesselName` tell the crew's vessel; every other entry is a setting of hers. */
export type CaptainSettings = Readonly<Record<string, SettingValue>>;
