// The core's one answer to where the boat is, and which fix the track records.
import { distanceM, parsePlace } from "../geo.ts";
import { asText, recordOf } from "../json.ts";
import type { InstrumentSnapshot } from "../nmea/reading.ts";
import { GUESSED } from "../nmea/receivers.ts";
import { finiteOrNull, isFiniteNumber, isPositiveNumber } from "../numbers.ts";
import { AboardRule } from "../position/aboard/aboardRule.ts";
import {
  type AnchorPlace,
  BOAT_GPS,
  type OwnPlace,
  type PositionSourceFix,
  SELF,
} from "../position/aboard/aboardStep.ts";
import { GroundAnswers, type LandGround } from "../position/aboard/groundAnswers.ts";
import type { GroundWindow } from "../position/aboard/groundAround.ts";
import { type BoatGpsFix, boatGpsFix, GPS_UERE_M } from "../position/boatGpsFix.ts";
import {
  type BoatPosition,
  boatLivePosition,
  type CrewPosition,
  type OwnFix,
  type PositionCrew,
} from "../position/boatPosition.ts";
import { FrozenGps } from "../position/frozenGps.ts";
import { crewFixLive, fixLive } from "../position/quietFix.ts";
import { FRESHNESS_MS, observationFresh } from "../time/freshness.ts";
import type { CoreCommand, CoreInput } from "./input.ts";
import type { Persist } from "./request.ts";

export interface PositionFacts {
  /** The screen has been on long enough for the crew to send every fix. */
  readonly fixesFlowing: boolean;
  readonly window: GroundWindow | null;
  /** This device's own link to the boat's instruments is heard. */
  readonly instruments: boolean;
  readonly anchor: AnchorPlace | null;
  readonly land: LandGround | null;
}

export interface Positions {
  readonly boatPosition: BoatPosition | null;
  readonly trackFix: OwnFix | BoatGpsFix | null;
}

/** The developer's simulated boat position. */
export type SimPosition = "gps" | "display";

export type PositionCommand =
  | {
      readonly type: "position.settings";
      readonly trackSource: "boat" | "self";
      readonly loa: number;
      /** The vessel that positions are kept for; absent while the page does not know. */
      readonly historyVesselId?: string | null;
      readonly sim?: SimPosition | null;
    }
  /** The user says whether this device is aboard. */
  | { readonly type: "aboard.tap"; readonly aboard: boolean };

const parseSim = (value: unknown): SimPosition | null => (value === "gps" || value === "display" ? value : null);

const fresh = (fix: OwnFix | BoatGpsFix | null, now: number) => observationFresh(fix, now, FRESHNESS_MS.position);

export class PositionSource {
  readonly aboard: AboardRule;
  private readonly ground = new GroundAnswers();
  /** This device's GPS: the fix that came last, and the one observed last. */
  private own: OwnFix | null = null;
  private ownNewest: OwnFix | null = null;
  private readonly frozen = new FrozenGps();
  private isOwnTrusted = false;
  /** Stands in for the boat's GPS, as far as the aboard rule goes, while fixes do not flow. */
  private heldBoat: BoatGpsFix | null = null;
  private trackSource: "self" | "boat" = "self";
  private loa = 12;
  private simPosition: SimPosition | null = null;
  /** The vessel that the page keeps its own positions for; undefined until it has said. */
  private vesselScope: string | null | undefined;
  /** Undefined until it has been told. */
  private crew: string | null | undefined;
  private dirty = false;

  constructor(saved?: unknown) {
    const record = recordOf(saved);
    this.aboard = new AboardRule(record.aboard);
    if (record.trackSource === "boat") this.trackSource = "boat";
    if (isFiniteNumber(record.loa)) this.loa = record.loa;
    this.simPosition = parseSim(record.sim);
    if ("historyVesselId" in record) this.vesselScope = asText(record.historyVesselId) || null;
    if (typeof record.crew === "string" || record.crew === null) this.crew = record.crew;
  }

  snapshot(): object {
    const { trackSource, loa, simPosition, vesselScope, crew } = this;
    return {
      trackSource,
      loa,
      ...(simPosition && { sim: simPosition }),
      ...(vesselScope !== undefined && { historyVesselId: vesselScope }),
      aboard: this.aboard.snapshot(),
      ...(crew !== undefined && { crew }),
    };
  }

  step(
    input: CoreInput,
    instruments: InstrumentSnapshot,
    crew: PositionCrew | null,
    /** The crew device whose positions the anchor watch judges. */
    deviceId: string | null,
    facts: PositionFacts,
  ): Positions {
    // A step without a clock knows no age: nothing is fresh in it.
    const now = input.t ?? Number.NaN;
    this.takeFix(input, now);
    if (input.cmd?.type === "position.settings") this.takeSettings(input.cmd);
    const own = this.own && fresh(this.own, now) ? placeOf(this.own) : null;
    const clocked = !Number.isNaN(now);
    if (clocked && input.cmd?.type === "aboard.tap" && typeof input.cmd.aboard === "boolean") {
      this.aboard.tapped(now, input.cmd.aboard, own);
    }

    // What may be another boat's wakes her crew, and says nothing of who is aboard.
    const isGuessed = instruments.position?.talker === GUESSED;
    const heard = isGuessed ? null : boatGpsFix(instruments, now, FRESHNESS_MS.position);
    this.frozen.step(heard, this.ownFixFresh(now) ? this.own : null, this.loa);
    const boatFix = this.frozen.isBoatFrozen ? null : heard;
    if (boatFix) this.heldBoat = boatFix;
    const live = crew && { members: crew.members.filter(({ fix }) => crewFixLive(fix, now, facts.fixesFlowing)) };
    if (clocked) this.judgeAboard(now, own, boatFix, crew, live, facts);

    const candidate = this.trackFromBoat || this.frozen.isOwnFrozen ? null : this.ownNewest;
    this.isOwnTrusted = this.trustsOwn(candidate, now, facts);
    const boatPosition = boatLivePosition({
      instruments: boatFix && !this.isOwnTrusted ? instruments : {},
      crew: live,
      deviceId,
      own: candidate,
      aboard: this.aboard.view,
      now,
    });
    const trackFix = this.trackFromBoat ? boatFix : this.own;
    return { boatPosition, trackFix: fresh(trackFix, now) ? trackFix : null };
  }

  /**
   * Whether this device tells better than the boat's GPS where she is. One that is carried off a moored boat may leave a
   * good GPS behind, which stands still in a calm: only open water about it shows that she sails. A dinghy crosses that
   * too: while an anchor is set, the device must be out of the circle and still hear the boat's instruments.
   */
  private trustsOwn(own: OwnFix | null, now: number, { anchor, instruments }: PositionFacts): boolean {
    const { ashore, grounds } = this.aboard.view;
    if (!this.frozen.isOutrun || ashore || !own || !fresh(own, now)) return false;
    if (this.isOwnTrusted) return true;
    const ground = grounds[SELF] ?? null;
    if (anchor === null) return ground === null || ground === "water";
    return ground === "water" && instruments && distanceM(own, anchor) > anchor.radiusM + 2 * own.accuracy;
  }

  private takeFix(input: CoreInput, now: number): void {
    const fix = parseOwnFix(input, now);
    if (!fix) return;
    this.own = fix;
    const newest = this.ownNewest;
    // One stamped in the future would hold back every later fix until the clock had passed it.
    if (!newest || fix.time >= newest.time || newest.time > now) this.ownNewest = fix;
  }

  private takeSettings(settings: CoreCommand): void {
    const trackSource = settings.trackSource === "boat" ? "boat" : "self";
    const loa = isPositiveNumber(settings.loa) ? settings.loa : this.loa;
    const sim = parseSim(settings.sim);
    if (trackSource !== this.trackSource || loa !== this.loa || sim !== this.simPosition) this.dirty = true;
    this.trackSource = trackSource;
    this.loa = loa;
    this.simPosition = sim;

    if (settings.historyVesselId === undefined) return;
    const scope = asText(settings.historyVesselId) || null;
    if (scope === this.vesselScope) return;
    if (this.vesselScope !== undefined) this.aboard.reset();
    this.vesselScope = scope;
    this.dirty = true;
  }

  private judgeAboard(
    t: number,
    own: OwnPlace | null,
    boatFix: BoatGpsFix | null,
    crew: PositionCrew | null,
    live: PositionCrew | null,
    facts: PositionFacts,
  ): void {
    const { anchor, instruments, fixesFlowing } = facts;
    const held = this.heldBoat;
    const boat = boatFix ?? (held && !fixesFlowing && fixLive(held.time, held.speed, t, false) ? held : null);
    const others: PositionSourceFix[] = boat ? [{ id: BOAT_GPS, ...placeOf(boat) }] : [];
    for (const member of live?.members ?? []) if (!member.aboard?.ashore) others.push(...crewPlace(member));
    const steppedOff = (crew?.members ?? []).flatMap(({ id, aboard }) =>
      aboard?.ashore ? [{ id, spot: aboard.spot }] : [],
    );
    const readers = this.ground.readers(facts.window, facts.land);
    this.aboard.step({ t, own, loa: this.loa, instruments, anchor, ...readers, others, steppedOff });
    this.ground.endStep();
  }

  /** Another crew is another boat: the verdict and her spot start afresh. */
  crewIs(crewId: string | null): void {
    if (crewId === this.crew) return;
    if (this.crew !== undefined) {
      this.aboard.reset();
      this.vesselScope = null;
    }
    this.crew = crewId;
    this.dirty = true;
  }

  takePersist(): Persist {
    // The rule is asked first and always, so that it notes what is being kept.
    const aboard = this.aboard.takeDirty();
    const { dirty } = this;
    this.dirty = false;
    return dirty ? "durable" : aboard;
  }

  get loaM(): number {
    return this.loa;
  }

  get sim(): SimPosition | null {
    return this.simPosition;
  }

  get ownFix(): OwnFix | null {
    return this.own;
  }

  ownFixFresh(t: number): boolean {
    return fresh(this.own, t);
  }

  get trackFromBoat(): boolean {
    return this.trackSource === "boat";
  }

  get historyVesselId(): string | null {
    return this.vesselScope ?? null;
  }
}

export function parseOwnFix(input: CoreInput, now: number): OwnFix | null {
  const place = input.kind === "fix" && input.source === "gps" ? parsePlace(input) : undefined;
  if (!place) return null;
  return {
    ...place,
    time: finiteOrNull(input.fixTime) ?? now,
    accuracy: finiteOrNull(input.acc) ?? GPS_UERE_M,
    speed: finiteOrNull(input.sog),
    heading: finiteOrNull(input.cog),
  };
}

const placeOf = ({ lat, lon, accuracy: acc, time }: OwnFix | BoatGpsFix): OwnPlace => ({ lat, lon, acc, time });

function crewPlace({ id, fix, aboard }: CrewPosition): PositionSourceFix[] {
  if (!fix) return [];
  return [{ id, lat: fix.lat, lon: fix.lon, acc: fix.acc, time: fix.fixAt, judged: aboard !== undefined }];
}
