// Which position each step of the anchoring measures with, and what it says now.

import type { TimedFix } from "../../../src/anchoring/anchorLanding.ts";
import type { LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import { clamp } from "../../../src/numbers.ts";
import { hullLoaM } from "../../../src/settings/boatParams.ts";
import { fmtLen0 } from "../../../src/units.ts";
import { type AnchorSource, SELF_SOURCE, sameSource } from "../../../src/watch/anchor/anchorSource.ts";
import { gpsAntennaFromBowM, gpsAntennaPositionSet } from "../../../src/watch/anchor/hullStations.ts";
import { logAlarmRow } from "../../../storage/alarmLog/alarmLog.ts";
import {
  type AnchoringFix,
  type FixAnswer,
  MEASURE_MAX_M,
  type SourceOption,
} from "../../model/position/anchoringFix.ts";
import type { FlowContext, MeasureStep } from "./anchoringState.ts";

export const BOAT: AnchorSource = { kind: "boat" };
/** An older fix of this device does not tell where she is now. */
const OWN_FIX_MS = 20_000;
/** An hour of a fix a second: nobody backs down for longer. */
const TRACK_MAX = 3600;

/** Refuses a position that may be too far off to place an anchor by. */
export function fineFix(answer: FixAnswer): FixAnswer {
  const accuracy = answer.ok ? answer.fix.accuracy : null;
  if (accuracy === null || accuracy <= MEASURE_MAX_M) return answer;
  return { ok: false, error: t("anchorSetup.tooCoarse", { accuracy: fmtLen0(accuracy) }) };
}

export class MeasureSource {
  private readonly flow: FlowContext;
  private choice: AnchorSource | null = null;
  /** What the chip shows for the Drop step. */
  private shown: AnchorSource = SELF_SOURCE;
  /** Why the boat's GPS could not measure the last Drop; `at` wall ms. */
  private fallback: { readonly note: string; readonly at: number } | null = null;
  /** Where the measuring device has been since the anchoring began, oldest first. */
  track: TimedFix[] = [];
  private tracked: AnchorSource = SELF_SOURCE;

  constructor(flow: FlowContext) {
    this.flow = flow;
  }

  reset(): void {
    this.choice = null;
    this.shown = SELF_SOURCE;
    this.fallback = null;
    this.track = [];
  }

  // What a source says -------------------------------------------------------------------------------------------------

  fix(source: AnchorSource, now: number): FixAnswer {
    const { remote } = this.flow.host;
    if (source.kind === "self") return this.ownFix(now);
    const fix = remote.position(source, now);
    const isNow = fix !== null && fix.time <= now && now - fix.time <= remote.freshMs(source);
    if (isNow) return { ok: true, fix };
    return { ok: false, error: t("anchorSetup.noPositionFrom", { source: remote.name(source) }) };
  }

  private ownFix(now: number): FixAnswer {
    const { host, watch } = this.flow;
    const fix = host.lastFix();
    if (!fix) return { ok: false, error: t("anchorSetup.ownNoFix") };
    const ageMs = now - fix.time;
    if (ageMs > OWN_FIX_MS) {
      return { ok: false, error: t("anchorSetup.ownFixOld", { sec: Math.round(ageMs / 1000) }) };
    }
    if (watch.ownGpsHold) return { ok: false, error: t("anchorSetup.ownGpsHeldWait") };
    return { ok: true, fix };
  }

  /** Of the Drop and Set steps: the boat's GPS measures her bow. */
  measure(source: AnchorSource, now: number): FixAnswer {
    return fineFix(source.kind === "boat" ? this.flow.host.boatGps(now) : this.fix(source, now));
  }

  fromBowM(source: AnchorSource, step: "drop" | "set"): number {
    const { host } = this.flow;
    const params = host.params();
    const loa = hullLoaM(params);
    if (source.kind === "boat") return gpsAntennaFromBowM(params);
    const given = source.kind === "self" ? host.fromBow()[step] : host.remote.fromBowM(source, step);
    return clamp(given ?? loa / 2, 0, loa);
  }

  log(step: MeasureStep, source: AnchorSource, { lat, lon, accuracy, accuracyFrom, hdop }: AnchoringFix): void {
    const from = source.kind === "self" ? "this device" : (accuracyFrom ?? "reported");
    const isEstimate = accuracyFrom === "hdop-estimate" && hdop !== undefined;
    const uereM = isEstimate && accuracy !== null ? accuracy / hdop : undefined;
    logAlarmRow("anchor-measure", "web-ui", {
      ...{ step, source, lat, lon, accuracyM: accuracy },
      ...(isEstimate ? { accuracyFrom: "estimate: HDOP x UERE", hdop, uereM } : { accuracyFrom: from }),
    });
  }

  /** To be called whenever positions may have changed while an anchoring is under way. */
  follow(now: number): void {
    const { flow } = this;
    const source = flow.mode === "setting" ? flow.dropMeasure : this.forTap(now);
    if (!sameSource(source, this.tracked)) this.track = [];
    this.tracked = source;
    const answer = this.measure(source, now);
    if (!answer.ok) return;
    const { time, lat, lon, accuracy } = answer.fix;
    const last = this.track.at(-1);
    if (last && time <= last.t) return;
    this.track.push({ t: time, lat, lon, accuracy });
    if (this.track.length > TRACK_MAX) this.track.shift();
  }

  // Which source measures the drop -------------------------------------------------------------------------------------

  forTap(now: number): AnchorSource {
    if (this.choice) return this.choice;
    const { host } = this.flow;
    if (this.fallback) return SELF_SOURCE;
    const isBoatReady = host.boatGps(now).ok;
    // Many a desktop has no GPS: then the boat's will do, wherever her antenna stands. One that fell silent is told of.
    if (!this.measure(SELF_SOURCE, now).ok) return isBoatReady || this.shown.kind === "boat" ? BOAT : SELF_SOURCE;
    return isBoatReady && gpsAntennaPositionSet(host.params()) ? BOAT : SELF_SOURCE;
  }

  choose(source: AnchorSource): void {
    this.choice = source;
    this.fallback = null;
    this.sync();
  }

  /** The boat's GPS failed at a Drop: the next press measures with this device. */
  fallBack(note: string, now: number): void {
    this.fallback = { note, at: now };
    if (this.choice) this.choice = SELF_SOURCE;
    this.sync();
  }

  /** The boat's GPS is heard again. */
  boatHeard(time: number): void {
    if (!this.fallback || time <= this.fallback.at) return;
    this.fallback = null;
    this.sync();
  }

  // Chips --------------------------------------------------------------------------------------------------------------

  /** Puts both chips where the present step wants them, with what they offer now. */
  sync(now = Date.now()): void {
    const { flow } = this;
    const { watch, console, mode } = flow;
    const isMeasuring = (mode === "anchoring" || mode === "setting") && !watch.armed && watch.arming === null;
    if (mode === "setting") this.showDropMeasure();
    else if (mode === "anchoring") this.offerMeasures(now);
    const isStepOwn = isMeasuring && (mode === "setting" ? flow.dropMeasure : this.shown).kind === "self";
    console.show({ isMeasuring, isStepOwn });
  }

  private showDropMeasure(): void {
    const { measureChip, dropMeasure, host } = this.flow;
    measureChip.setReadOnly(host.remote.name(dropMeasure), dropMeasure.kind !== "self");
  }

  private offerMeasures(now: number): void {
    const { host, measureChip } = this.flow;
    this.shown = this.forTap(now);
    const boat = host.boatGps(now);
    const isBoatOffered = host.remote.position(BOAT, now) !== null || this.shown.kind === "boat";
    const rows = host.remote.options(this.shown, true).filter(({ source }) => source.kind !== "boat" || isBoatOffered);
    const options = rows.map((row): SourceOption => {
      return row.source.kind === "boat" && !boat.ok ? { ...row, off: row.off ?? boat.error } : row;
    });
    measureChip.set(options, this.shown, this.noteOf(boat, isBoatOffered));
  }

  private noteOf(boat: FixAnswer, isBoatOffered: boolean): string | null {
    if (this.fallback) return this.fallback.note;
    if (boat.ok) return gpsAntennaPositionSet(this.flow.host.params()) ? null : t("settings.gpsAntennaNotSet");
    return isBoatOffered ? boat.error : null;
  }
}

export const placeOf = ({ lat, lon }: LatLon): LatLon => ({ lat, lon });
