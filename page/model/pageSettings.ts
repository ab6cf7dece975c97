// The settings in use on this page: the device's own, and those of the vessel that it is on.

import { bothAlarmModes } from "../../src/compute/depthAlarmSettings.ts";
import type { NmeaSettings } from "../../src/nmea/connectionSettings.ts";
import {
  type BoatParams,
  DEFAULT_PARAMS,
  OFFERED_SETTING_KEYS,
  VESSEL_SETTING_KEYS,
} from "../../src/settings/boatParams.ts";
import { keepPrefs, loadPrefs, type PagePrefs, PREFS_KEY } from "../../src/settings/pagePrefs.ts";
import { normaliseParams, syncedParams } from "../../src/settings/settingsRecord.ts";
import type { Vessel } from "../../src/settings/vessels/vessel.ts";
import { VesselStore } from "../../src/settings/vessels/vesselStore.ts";
import type { CrewEdit } from "../../src/settings/vessels/vesselsState.ts";
import { setUnits } from "../../src/units.ts";
import { Listeners, type Release } from "../../storage/listeners.ts";
import { type DeviceTexts, deviceTexts } from "../platform/deviceTexts.ts";
import { timeId } from "../run/timeId.ts";

export interface PageSettingsOptions {
  readonly crewEdit?: (edit: CrewEdit) => void;
  readonly texts?: Pick<DeviceTexts, "getItem" | "setItem">;
}

export type ParamChanges = Partial<BoatParams>;

export class PageSettings {
  readonly vessels: VesselStore;
  prefs: PagePrefs;
  private readonly texts: Pick<DeviceTexts, "getItem" | "setItem">;
  private readonly changes = new Listeners<PageSettings>();
  private inUse: BoatParams | null = null;
  /** The active vessel as it was when its alarms were last taken over. */
  private followed: Vessel | undefined;
  /** The preferences as this page last read or wrote them. */
  private seen: string | null;

  constructor({ crewEdit, texts = deviceTexts }: PageSettingsOptions = {}) {
    this.texts = texts;
    const { prefs, vessel1, deviceWind } = loadPrefs(texts);
    this.prefs = prefs;
    this.seen = texts.getItem(PREFS_KEY);
    const first = () => ({ settings: syncedParams({ ...prefs.params, ...vessel1.settings }), nmea: vessel1.nmea });
    this.vessels = new VesselStore({ texts, first, newId: timeId, ...(crewEdit && { crewEdit }) });
    if (deviceWind !== null) this.takeDeviceWind(deviceWind);
    setUnits(prefs.units);
    this.followed = this.vessels.active;
    this.vessels.onListChange(() => this.vesselChanged());
  }

  /** An older record names the wind's source for the device; it is the vessel's now. */
  private takeDeviceWind(fromGps: boolean): void {
    const { active } = this.vessels;
    if (fromGps && active && !active.crew && active.settings.trueWindFrom !== "gps") {
      this.vessels.update(active.id, { values: { trueWindFrom: "gps" } });
    }
    // Written anew, so that the older fields are gone.
    this.keepPrefs();
  }

  /** What the boat's geometry, the alarms and the anchoring go by. */
  get params(): BoatParams {
    this.inUse ??= this.joined();
    return this.inUse;
  }

  get nmea(): NmeaSettings | null {
    return this.vessels.active?.nmea ?? null;
  }

  /** Hears every change of a setting. */
  onChange(hear: (settings: PageSettings) => void): Release {
    return this.changes.add(hear);
  }

  /** Goes on from what another page of this device has written since: it may watch by these settings. */
  takeOthers(): void {
    const isNew = this.readPrefs();
    this.vessels.takeOthers();
    if (isNew) this.changed();
  }

  private readPrefs(): boolean {
    const text = this.texts.getItem(PREFS_KEY);
    if (text === this.seen || text === null) return false;
    this.seen = text;
    this.prefs = loadPrefs(this.texts).prefs;
    setUnits(this.prefs.units);
    this.inUse = null;
    return true;
  }

  private keepPrefs(): void {
    keepPrefs(this.texts, this.prefs);
    // Where there was no room the older text stands, and is not taken for another page's.
    this.seen = this.texts.getItem(PREFS_KEY);
  }

  setPrefs(changes: Partial<PagePrefs>): void {
    this.readPrefs();
    this.prefs = { ...this.prefs, ...changes };
    this.keepPrefs();
    if (changes.units) setUnits(changes.units);
    this.changed();
  }

  /**
   * Each value goes where it is kept. What this device may not edit of a crew's vessel stays as it is.
   * `isHereOnly`: the vessel in use keeps hers.
   */
  setParams(changes: ParamChanges, { isHereOnly = false } = {}): void {
    this.takeOthers();
    const params = normaliseParams({ ...this.params, ...changes });
    const own = Object.keys(this.prefs.params).filter((key) => key in changes);
    if (own.length > 0)
      this.setPrefs({ params: { ...this.prefs.params, ...picked(params, own as (keyof BoatParams)[]) } });
    const { active } = this.vessels;
    const shared = [...VESSEL_SETTING_KEYS, ...OFFERED_SETTING_KEYS].filter((key) => key in changes);
    if (active && shared.length > 0 && !isHereOnly) this.vessels.update(active.id, { values: picked(params, shared) });
  }

  setNmea(nmea: NmeaSettings): void {
    const { active } = this.vessels;
    if (active) this.vessels.update(active.id, { nmea });
  }

  private joined(): BoatParams {
    const { active } = this.vessels;
    return { ...DEFAULT_PARAMS, ...this.prefs.params, ...(active && picked(active.settings, VESSEL_SETTING_KEYS)) };
  }

  /** The alarms of an own vessel go with her; a captain's are offered. An alarm that is on ends by the user's hand alone. */
  private vesselChanged(): void {
    // Another page may have switched it off.
    this.readPrefs();
    const { followed } = this;
    const { active } = this.vessels;
    this.followed = active;
    const isSame = followed?.id === active?.id;
    const keys = OFFERED_SETTING_KEYS.filter((key) => !isSame || followed?.settings[key] !== active?.settings[key]);
    if (active && !active.crew && keys.length > 0) {
      const { params } = this.prefs;
      const taken = { ...params, ...picked(active.settings, keys) };
      const groundAlarmMode = bothAlarmModes(params.groundAlarmMode, taken.groundAlarmMode);
      this.setPrefs({ params: { ...taken, groundAlarmMode } });
    } else this.changed();
  }

  private changed(): void {
    this.inUse = null;
    this.changes.tell(this);
  }
}

function picked<Row extends object, Key extends keyof Row>(row: Row, keys: readonly Key[]): Pick<Row, Key> {
  return Object.fromEntries(keys.map((key) => [key, row[key]])) as Pick<Row, Key>;
}
