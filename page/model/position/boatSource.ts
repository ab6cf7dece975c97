// The one position that the page draws as the boat and measures depths at. The watch core chooses its own for the alarms.

import type { LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import { instrumentPositionAccuracy } from "../../../src/position/boatGpsFix.ts";
import { boatSafetyReference } from "../../../src/position/boatPosition.ts";
import type { CourseFilter } from "../../../src/position/courseFilter.ts";
import { hullLoaM } from "../../../src/settings/boatParams.ts";
import { FRESHNESS_MS, observationAge } from "../../../src/time/freshness.ts";
import type { DragView } from "../../../src/watch/anchor/anchorView.ts";
import { BoatAhead } from "./boatAhead.ts";
import type { Circle, FixCandidate } from "./fixCandidates.ts";
import { PositionSourceChooser } from "./positionSourceChooser.ts";
import { crewFixes, type PositionSources } from "./sourceChoices.ts";
import { SourceMotionFilters } from "./sourceMotionFilters.ts";

/** What the boat's own instruments say of her: see the frame step that works it out. */
export interface BoatGeometry {
  readonly boat: LatLon | null;
  /** From her position to her bow. */
  readonly bowOffsetM: number;
}

export interface BoatPlace extends LatLon {
  readonly bowOffsetM: number;
}

export interface BoatSourceOptions extends PositionSources {
  /** This device's own velocity filter. */
  readonly ownFilter: CourseFilter;
  readonly drag: () => Pick<DragView, "anchor" | "swingRadius" | "radius"> | null;
  readonly hasVessel: () => boolean;
  readonly loa: () => number | null;
  /** How far aft of the bow this device is. */
  readonly ownFromBowM: () => number;
}

export class BoatSource {
  readonly motion = new SourceMotionFilters();
  pick: FixCandidate | null = null;
  /** Where the position comes from, in words. */
  label = t("chart.boatFrom.thisDevice");
  private readonly options: BoatSourceOptions;
  private readonly ahead = new BoatAhead();
  private readonly chooser = new PositionSourceChooser();

  constructor(options: BoatSourceOptions) {
    this.options = options;
  }

  /** To be called before each drawing of the boat. */
  choose(now: number): FixCandidate | null {
    const candidates = this.candidates(now);
    const grounds = this.options.state()?.aboard?.grounds ?? {};
    const pick = this.chooser.choose(now, this.pool(candidates, now), this.circles(), ({ id }) => grounds[id] ?? null);
    this.pick = pick;
    if (pick) this.motion.step(pick.ref, now, this.options.ownFilter);
    this.label = pick?.ref.label ?? t("chart.boatFrom.lastKnown");
    return pick;
  }

  /**
   * Learns how each source moves, also while nothing is drawn: a page that is busy or out of sight would miss fixes, and
   * then not know for some time where the boat is.
   */
  learnMotion(now: number): void {
    for (const { ref } of this.candidates(now)) this.motion.ready(ref, now, this.options.ownFilter);
  }

  reset(): void {
    this.ahead.reset();
    this.chooser.reset();
    this.motion.reset();
    this.pick = null;
    this.label = t("chart.boatFrom.thisDevice");
  }

  /** @param ownNow this device's position carried on to now */
  boatFromForHud(geometry: BoatGeometry, ownNow: LatLon | null, now: number): BoatPlace | null {
    const middleM = hullLoaM({ loa: this.options.loa() }) / 2;
    const { pick } = this;
    if (!pick) {
      const spot = this.options.state()?.aboard?.boat;
      return spot ? { lat: spot.lat, lon: spot.lon, bowOffsetM: middleM } : null;
    }
    const place = (at: LatLon, bowOffsetM: number) => ({ lat: at.lat, lon: at.lon, bowOffsetM });
    if (pick.kind === "self") return place(ownNow ?? pick, this.options.ownFromBowM());
    if (pick.kind === "boat-gps") return place(this.carriedOn(geometry.boat ?? pick, now), geometry.bowOffsetM);
    return place(this.carriedOn(pick, now), middleM);
  }

  private carriedOn(at: LatLon, now: number): LatLon {
    const ref = this.pick?.ref;
    if (!ref || this.motion.reference?.id !== ref.id) return at;
    return this.ahead.at(now, { ...at, time: ref.time }, this.motion.filter.velocity);
  }

  private circles(): Circle[] {
    const drag = this.options.drag();
    if (!drag?.anchor) return [];
    const { anchor, swingRadius, radius } = drag;
    return [{ lat: anchor.lat, lon: anchor.lon, radiusM: swingRadius || radius }];
  }

  /** Those whose motion is known; until any is, a fix of this device that tells none will do. */
  private pool(candidates: readonly FixCandidate[], now: number): readonly FixCandidate[] {
    const ready = candidates.filter(({ ref }) => this.motion.ready(ref, now, this.options.ownFilter));
    if (ready.length > 0) return ready;
    const isAwaited = candidates.some(
      ({ kind, ref, ageMs }) =>
        kind !== "self" && ageMs < FRESHNESS_MS.position && (kind === "boat-gps" || ref.speed !== null),
    );
    return isAwaited ? [] : candidates.filter(({ kind, ref }) => kind === "self" && ref.speed === null);
  }

  private candidates(now: number): FixCandidate[] {
    return [this.ownCandidate(now), this.boatCandidate(now), ...this.crewCandidates(now)].filter(
      (candidate) => candidate !== null,
    );
  }

  private ownCandidate(now: number): FixCandidate | null {
    const own = this.options.own();
    const ageMs = own && observationAge(own, now);
    const { aboard, localInstruments = {} } = this.options.state() ?? {};
    const isAshore = this.options.hasVessel() && (aboard?.ashore ?? false);
    if (!own || own.origin === "boat" || ageMs === undefined || ageMs === null || isAshore) return null;
    const { lat, lon, accuracy } = own;
    const ref = { ...own, id: "self", label: t("chart.boatFrom.thisDevice") };
    const instrumentLink = Object.keys(localInstruments).length > 0;
    return { id: "self", kind: "self", lat, lon, accuracyM: accuracy || null, ageMs, instrumentLink, ref };
  }

  private boatCandidate(now: number): FixCandidate | null {
    const state = this.options.state();
    const instruments = state?.instruments;
    if (!instruments || !this.options.hasVessel()) return null;
    const fix = boatSafetyReference({ instruments, now });
    if (!fix) return null;
    const { lat, lon, time } = fix;
    const accuracyM = instrumentPositionAccuracy(instruments, now, FRESHNESS_MS.position)?.m ?? null;
    const ref = { ...fix, id: fix.id ?? "boat-gps", label: t("core.source.boat") };
    return { id: "boat-gps", kind: "boat-gps", lat, lon, accuracyM, ageMs: now - time, instrumentLink: true, ref };
  }

  private crewCandidates(now: number): FixCandidate[] {
    const state = this.options.state();
    const crew = state?.crew;
    const linked = new Set(crew?.instruments.map(({ from }) => from));
    return crewFixes(this.options, now).flatMap((fix): FixCandidate[] => {
      const { id, name, lat, lon, acc, ageMs, fixAt: time } = fix;
      const isAshore = crew?.members.some((member) => member.id === id && member.aboard?.ashore);
      if (isAshore || !state?.aboard?.eligible.includes(id)) return [];
      const via = { deviceId: id, name: name || t("chart.anotherCrewDevice") };
      const ref = { id, label: "GPS", lat, lon, accuracy: acc, speed: fix.spd, heading: fix.hdg, time, via };
      return [{ id, kind: "crew", name, lat, lon, accuracyM: acc, ageMs, instrumentLink: linked.has(id), ref }];
    });
  }
}
