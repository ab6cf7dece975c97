// Draws the boat where the page takes her to be, and moves the camera with her.

import { type LatLon, offsetMetres } from "../../../src/geo.ts";
import { hullBeamM } from "../../../src/hullBeam.ts";
import { trueHeading } from "../../../src/nmea/heading.ts";
import type { InstrumentSnapshot } from "../../../src/nmea/reading.ts";
import { hullLoaM } from "../../../src/settings/boatParams.ts";
import { FRESHNESS_MS, observationFresh } from "../../../src/time/freshness.ts";
import { antennaLever, freshInstrumentAttitude } from "../../../src/watch/anchor/hullStations.ts";
import type { FollowMode } from "../../model/followMode.ts";
import type { PageSettings } from "../../model/pageSettings.ts";
import { BoatAhead } from "../../model/position/boatAhead.ts";
import type { BoatGeometry, BoatPlace, BoatSource } from "../../model/position/boatSource.ts";
import type { PagePositions } from "../../model/position/pagePositions.ts";
import { MadeWay } from "../ownShip/madeWay.ts";
import type { OwnMotion, OwnVessel } from "../ownShip/ownVessel.ts";
import type { FramePass, FrameStep } from "./frameTick.ts";
import type { ShownBoat } from "./shownBoat.ts";

/** Nobody sees her move more smoothly. */
const EVERY_MS = 60;

export interface BoatStepParts {
  readonly boat: ShownBoat;
  readonly vessel: OwnVessel;
  readonly source: BoatSource;
  readonly positions: PagePositions;
  readonly settings: PageSettings;
  readonly follow: FollowMode;
  /** Angle of the apparent wind to the bow. */
  readonly awaDeg: () => number | null;
  /** She lies within her anchor's circle. */
  readonly isAnchored: () => boolean;
  /** Where this device is drawn otherwise. */
  readonly isDrawnAlready: (at: LatLon) => boolean;
  /** Null: it is this device that tells where the boat is. */
  readonly placedBy: (spot: LatLon | null, now: number) => void;
}

export class BoatStep implements FrameStep {
  readonly name = "boat";
  private readonly parts: BoatStepParts;
  private readonly ownAhead = new BoatAhead();
  private readonly way = new MadeWay();
  private readonly ownWay = new MadeWay();
  /** The last course that led somewhere: a chart with the course up does not turn with a boat that swings. */
  private courseUp: number | null = null;
  private drawnMs = Number.NEGATIVE_INFINITY;
  private isShown = false;

  constructor(parts: BoatStepParts) {
    this.parts = parts;
  }

  run({ timeMs, input }: FramePass): boolean {
    // What came now may be all that comes for long: a page at rest draws no further frame.
    if (!input && timeMs - this.drawnMs < EVERY_MS) return false;
    this.drawnMs = timeMs;
    const { boat, source, positions, settings, placedBy } = this.parts;
    const now = Date.now();
    const pick = source.choose(now);
    const instruments = positions.state()?.instruments ?? {};
    const headingDeg = boatHeading(instruments, pick, now);
    const own = this.ownNow(now);
    boat.place = source.boatFromForHud(this.geometry(instruments, headingDeg, now), own, now);
    const hasVessel = settings.vessels.active !== undefined;
    const isSelf = pick?.kind === "self";
    placedBy(boat.place && !isSelf ? boat.place : null, now);

    const isAshore = positions.state()?.aboard?.ashore ?? false;
    const me = isAshore || !hasVessel ? own : null;
    const place = hasVessel ? boat.place : null;
    const motion = place && !this.parts.isAnchored() ? motionOf(source.motion.filter, this.way, place, now) : null;
    const ownMotion = me && motionOf(positions.ownFilter, this.ownWay, me, now);
    const isVesselDrawn = this.drawVessel(place, motion, headingDeg);
    const isMeDrawn = this.drawMe(me, ownMotion);
    // In the same step: a boat on the move is drawn in each, and the camera would never come after her.
    const hasFollowed = this.follow(place ?? me, place ? motion : ownMotion, me);
    return isVesselDrawn || isMeDrawn || hasFollowed;
  }

  private drawVessel(place: BoatPlace | null, motion: OwnMotion | null, headingDeg: number | null): boolean {
    const { vessel, settings, source, awaDeg } = this.parts;
    if (!place) {
      if (this.isShown) vessel.clear();
      const wasShown = this.isShown;
      this.isShown = false;
      return wasShown;
    }
    this.isShown = true;
    const loa = hullLoaM(settings.params);
    vessel.setVesselHull({ loa, beam: hullBeamM(loa), fromBow: place.bowOffsetM });
    vessel.fadeVessel(source.pick === null);
    const { cogDeg = null, sogMps = 0 } = motion ?? {};
    return vessel.setVessel({ lon: place.lon, lat: place.lat, headingDeg, awaDeg: awaDeg(), cogDeg, sogMps });
  }

  private drawMe(me: LatLon | null, motion: OwnMotion | null): boolean {
    const { vessel, isDrawnAlready } = this.parts;
    return vessel.setPhoneDot(me && !isDrawnAlready(me) ? me : null, motion);
  }

  private follow(at: LatLon | null, motion: OwnMotion | null, me: LatLon | null): boolean {
    this.courseUp = motion?.cogDeg ?? this.courseUp;
    return this.parts.follow.frame(at, this.courseUp, me, motion === null);
  }

  private ownNow(now: number): LatLon | null {
    const { positions } = this.parts;
    const own = positions.own();
    if (!own || own.origin === "boat" || positions.ownGpsNone(now)) return null;
    return this.ownAhead.at(now, own, positions.ownFilter.velocity);
  }

  /** The middle of the hull, out of her GPS antenna's place on it. */
  private geometry(instruments: InstrumentSnapshot, headingDeg: number | null, now: number): BoatGeometry {
    const { params } = this.parts.settings;
    const { position } = instruments;
    const bowOffsetM = hullLoaM(params) / 2;
    if (!position || !observationFresh(position, now, FRESHNESS_MS.position)) {
      return { boat: null, bowOffsetM };
    }
    if (headingDeg === null) return { boat: position, bowOffsetM };
    const lever = antennaLever(params, headingDeg, freshInstrumentAttitude(instruments, position));
    return { boat: offsetMetres(position, -lever.east, -lever.north), bowOffsetM };
  }
}

/** Null where its course leads nowhere. */
function motionOf(filter: BoatSource["motion"]["filter"], way: MadeWay, at: LatLon, now: number): OwnMotion | null {
  const { cog, sog } = filter.course();
  const isLying = way.isLying(at, sog, now);
  return isLying || cog === null || filter.motion(false, now) === null ? null : { cogDeg: cog, sogMps: sog };
}

/** Degrees true; null without a compass. */
function boatHeading({ heading }: InstrumentSnapshot, at: LatLon | null, now: number): number | null {
  if (!heading || !observationFresh(heading, now, FRESHNESS_MS.heading)) return null;
  return trueHeading(heading, at, new Date(now));
}
