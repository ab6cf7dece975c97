// The latest position of each source, and which of them reach the drag judge.
import type { InstrumentSelection } from "../../crew/crewInstrumentStore.ts";
import { distanceM, type LatLon, validLatLon } from "../../geo.ts";
import { HeadingSources } from "../../nmea/heading.ts";
import type { AttitudeReading, InstrumentSnapshot, PositionReading, Receivers } from "../../nmea/reading.ts";
import { GUESSED, standInAddress } from "../../nmea/receivers.ts";
import { earliest, finiteOrNull } from "../../numbers.ts";
import { GPS_UERE_M, instrumentPositionAccuracy } from "../../position/boatGpsFix.ts";
import { BoatGpsTrust, type GpsHold, HeldPosition, OwnGpsTrack } from "../../position/gpsTrust.ts";
import { LeaptGps } from "../../position/leaptGps.ts";
import { FRESHNESS_MS } from "../../time/freshness.ts";
import type { StepClock } from "../context.ts";
import type { CrewFixFact } from "../crew/crewFacts.ts";
import type { CoreInput } from "../input.ts";
import type { CoreLogRow } from "../request.ts";
import type { JudgedPoint } from "./anchorCircle.ts";
import type { CrewHold, OwnHold, RestoredAnchor } from "./anchorSnapshot.ts";
import { SOURCE_QUIET_MS } from "./anchorSource.ts";
import type { AnchorState } from "./anchorState.ts";
import { type DragFix, MAX_FIX_AGE_MS } from "./dragWatch.ts";
import { freshInstrumentAttitude, judgedBoatGps } from "./hullStations.ts";
import { ReceiversApart } from "./receiversApart.ts";
import { tiedAxisDeg } from "./sharedAnchor.ts";
import { broughtTo, type SourceMemory } from "./sourceMemory.ts";
import { aboardM, type OwnSighting, StandIns, type Whose } from "./standIns.ts";

interface SourceFix extends DragFix {
  readonly fixTime: number;
  /** On GPS time, where that is known. */
  readonly observedAt?: number;
  readonly accuracy: number | null;
  readonly source: string;
}

interface BoatFix extends SourceFix {
  readonly attitude: AttitudeReading | null;
  /** The address of the network that it came from in place of the boat's own, `GUESSED` from a crew device; else empty. */
  readonly standIn: string;
}

interface DeviceFix {
  /** Null after a restart, until the device is heard again. */
  fix: SourceFix | null;
  readonly run: HeldPosition;
  held: boolean;
}

/** A position of the boat's bow, for the map of where she lay. */
export interface BowFix extends LatLon {
  readonly t: number;
  readonly acc: number | null;
}

const CREW_GPS_FROZEN_MS = 60_000;
/** Some receivers stand still in a calm: only after so long is that worth a word. */
const BOAT_GPS_STILL_MS = 300_000;
/** Below deck a single fix may lie far off. */
const OWN_OUTSIDE_MS = 10_000;
/** Two GPS that are compared speak within so long of each other. */
const TOGETHER_MS = 5000;
/** A link that stutters does not move the boat. */
const BOAT_GPS_GAP_MS = 60_000;
const NONE_JUDGED = { at: 0, m: Number.NEGATIVE_INFINITY };

export class JudgedPositions {
  /** Positions of the watched source that were not judged because its GPS held them, or leapt. */
  private heldTaken = 0;
  /** A GPS began or ended to hold its position, and a restart must know. */
  dirty = false;
  private rows: CoreLogRow[] = [];
  private readonly state: AnchorState;

  private own: SourceFix | null = null;
  private readonly ownTrack: OwnGpsTrack;
  private ownHold: GpsHold | null;

  private boat: BoatFix | null = null;
  private boatReading: PositionReading | undefined;
  /** The bow at that position, once it could be placed. */
  private bow: BowFix | null = null;
  private readonly headings = new HeadingSources();
  private boatTrust = new BoatGpsTrust();
  /** On the monotonic clock. */
  private readonly boatRun = new HeldPosition();
  private boatSeenM = Number.NEGATIVE_INFINITY;
  private boatHold: GpsHold | null = null;
  readonly standIns = new StandIns();

  /** The boat's other GPS receivers. */
  readonly apart = new ReceiversApart();
  /** Whether the watched source tells where she cannot be. */
  readonly leapt = new LeaptGps();

  private readonly devices = new Map<string, DeviceFix>();

  /** When the last judged position that came from elsewhere was observed: by its stamp, and monotonic. */
  private remote = NONE_JUDGED;
  /** Of the watched source: the last position that was judged in this run, wall ms; 0 for none. */
  judgedFixAt = 0;

  /** While the watched source tells no place, this device's GPS may find that she drags: if it is aboard. */
  isAboard = false;
  private standsIn = false;
  private readonly ownLeapt = new LeaptGps();
  /** When the source last told one, or began to be watched. Monotonic. */
  private toldM = 0;
  /** When this device was last inside the circle, and since when it has been well outside. Monotonic. */
  private ownInsideAtM = Number.NEGATIVE_INFINITY;
  private ownOutsideSinceM: number | null = null;
  /** It has stayed well outside since it counted as aboard: she drags, or it was carried off. */
  isOwnOutside = false;
  /** When its GPS last showed whether she had dragged. Monotonic. */
  private ownSureM = Number.NEGATIVE_INFINITY;
  /** Its place that was last compared with what others tell. */
  private compared: SourceFix | null = null;
  /** The last of them that was good enough for that. */
  private sighting: OwnSighting | null = null;

  private clock: StepClock | null = null;
  /** Until the first step. */
  private saved: SourceMemory | null;

  constructor(
    state: AnchorState,
    { ownHold, crewHolds, sources }: Pick<RestoredAnchor, "ownHold" | "crewHolds" | "sources">,
  ) {
    this.state = state;
    this.saved = sources;
    this.ownTrack = new OwnGpsTrack(ownHold);
    this.ownHold = ownHold && { since: ownHold.since, live: ownHold.live };
    for (const { id, lat, lon, since } of crewHolds) {
      this.devices.set(id, { fix: null, run: new HeldPosition({ lat, lon, since }), held: true });
    }
  }

  begin(c: StepClock): void {
    if (this.clock === null) this.goOn(c, this.saved && broughtTo(c, this.saved));
    this.saved = null;
    this.clock = c;
  }

  private goOn({ t, m }: StepClock, known: SourceMemory | null): void {
    this.toldM = known?.toldM ?? m;
    if (known === null) return;
    const { boatRun, insideM, standsIn = false, standIn = "", otherBoats } = known;
    this.standIns.begin(standIn, new Map(otherBoats));
    this.ownInsideAtM = insideM ?? Number.NEGATIVE_INFINITY;
    this.ownSureM = standsIn ? m : this.ownInsideAtM;
    this.standsIn = standsIn;
    this.leapt.goOn(known.told);
    this.ownLeapt.goOn(known.own);
    if (boatRun === null) return;
    this.boatRun.run = boatRun;
    this.boatSeenM = m;
    this.boatTrust = new BoatGpsTrust(0, { ...boatRun, since: t - (m - boatRun.since) });
  }

  // ---- the sources

  /** This device's GPS is watched for holds whatever the source is. */
  takeOwn(c: StepClock, input: CoreInput): void {
    const { lat, lon, acc, sAcc, sats, cn0 } = input;
    const fixTime = finiteOrNull(input.fixTime) ?? c.t;
    const point = { lat: finiteOrNull(lat) ?? Number.NaN, lon: finiteOrNull(lon) ?? Number.NaN };
    const fix: SourceFix = { ...point, fixTime, accuracy: finiteOrNull(acc), source: "own-gps" };
    if (validLatLon(point.lat, point.lon)) {
      this.own = fix;
      this.noteOwnHold(this.ownTrack.see({ ...point, time: fixTime }, { acc, sAcc, sats, cn0 }), point);
    }
    if (this.source.kind !== "self") this.standIn(c, fix);
    else if (this.ownHold === null) this.judge(c, fix);
    else if (this.armed) this.takeHeld(c);
  }

  /** The watched source tells no place that can be judged: it is silent, stands still, or has her where she cannot be. */
  isLost({ m }: StepClock): boolean {
    return m - this.toldM >= SOURCE_QUIET_MS;
  }

  /**
   * The device's own GPS begins to stand in once it stays well outside, if it was inside when the source last told a
   * place: else this device may be ashore. Where she had left the circle by then, that is no matter.
   */
  private standIn(c: StepClock, fix: SourceFix): void {
    const { drag, settings } = this.state;
    const { anchor, radius, alarmOn } = drag.state;
    // A system may hand over the last place that it knew, again and again.
    if (c.t - fix.fixTime > MAX_FIX_AGE_MS) return;
    if (!anchor || !validLatLon(fix.lat, fix.lon) || !this.ownLeapt.believes(fix, c.m, anchor)) return;
    const distance = distanceM(anchor, fix);
    // A place that is repeated counts here: a boat may lie still. Outside it tells of no drag.
    if (distance <= radius) {
      this.dirty ||= !this.wasInside;
      this.ownInsideAtM = c.m;
    }
    if (this.ownHold !== null) return;
    const accuracyM = fix.accuracy ?? GPS_UERE_M;
    const isWellOutside = distance > radius + 2 * accuracyM + settings.hullM;
    this.ownOutsideSinceM = isWellOutside ? (this.ownOutsideSinceM ?? c.m) : null;
    const staysOutside = this.ownOutsideSinceM !== null && c.m - this.ownOutsideSinceM >= OWN_OUTSIDE_MS;
    const hasLeft = this.standsIn || (staysOutside && (this.wasInside || !drag.insideRing));
    this.isOwnOutside = staysOutside && !hasLeft && (this.isAboard || this.isOwnOutside);
    // A place coarser than the circle tells nothing of it.
    const isInside = distance <= radius && accuracyM <= radius;
    if (hasLeft || isInside) this.ownSureM = c.m;
    // A silenced drag was another boat's if it is held further out than two GPS of this one differ.
    const { silenced } = drag.state;
    const isOthers = silenced ? silenced.distance - distance > aboardM(settings.hullM, accuracyM) : this.isGuess;
    const tells = hasLeft || (isOthers && isInside);
    if (!this.isLost(c) || !alarmOn || !this.isAboard || !tells) return;
    // It was given while she lay inside, for all that this device knew: that says nothing of her own drag.
    if (silenced && isOthers && !this.standsIn && distance > radius && this.wasInside) drag.forgetSilence();
    this.standsIn = distance > radius;
    drag.update(c, fix);
  }

  /** This device was inside the circle when the source last told a place, or later. */
  private get wasInside(): boolean {
    return this.ownInsideAtM >= this.toldM - SOURCE_QUIET_MS;
  }

  private noteOwnHold(hold: GpsHold | null, at: LatLon): void {
    const before = this.ownHold;
    this.ownHold = hold;
    if (before?.since === hold?.since && before?.live === hold?.live) return;
    const kindOf = ({ live }: GpsHold) => (live ? "own-gps-held" : "own-gps-frozen");
    if (before) this.log(kindOf(before), { action: "end", since: before.since }, at);
    if (hold) this.log(kindOf(hold), { action: "start", since: hold.since }, at);
    this.dirty = true;
  }

  /** The address that speaks in place of the boat's own GPS; empty while none does. */
  private standInOf(talker: string | undefined, receivers: Receivers | undefined): string {
    return receivers ? standInAddress(receivers) : talker === GUESSED ? GUESSED : "";
  }

  /** What the boat's instruments say, without the place of another boat. `receivers`: those of this device's own link. */
  ofBoat(c: StepClock, selection: InstrumentSelection, receivers: Receivers | undefined): InstrumentSelection {
    this.forgetReused(receivers);
    this.compareStandIns(c, selection, receivers);
    const { snapshot, sources } = selection;
    const address = this.standInOf(snapshot.position?.talker, sources.position ? undefined : receivers);
    if (this.whose(address, snapshot.position) !== "another boat's") return selection;
    return { snapshot: withoutPosition(snapshot), sources: withoutPosition(sources) };
  }

  /** An address that speaks from her circle after a silence may have been given to her own gateway. */
  private forgetReused(receivers: Receivers | undefined): void {
    const { anchor, radius } = this.state.drag.state;
    for (const { address, place, heardMs, beforeMs } of receivers?.known.values() ?? []) {
      const isBack = Number.isFinite(beforeMs) && heardMs - beforeMs >= SOURCE_QUIET_MS;
      if (!isBack || !anchor || !place || distanceM(anchor, place) > radius) continue;
      if (this.standIns.forget(address)) this.dirty = true;
    }
  }

  /** Each place of this device's own GPS that is good enough is compared with what others tell at that moment. */
  private compareStandIns(
    { t, m }: StepClock,
    { snapshot: { position } }: InstrumentSelection,
    receivers: Receivers | undefined,
  ): void {
    const { own, standIns, state } = this;
    const { anchor, radius: radiusM } = state.drag.state;
    if (own === null || own === this.compared) return;
    this.compared = own;
    const accuracyM = own.accuracy ?? GPS_UERE_M;
    // One that repeats its place may stand still.
    const isNew = this.ownTrack.run?.since === own.fixTime && t - own.fixTime <= MAX_FIX_AGE_MS;
    if (anchor === null || !this.isAboard || !isNew || accuracyM > radiusM) return;
    const sighting = { ...own, m, accuracyM, hullM: state.settings.hullM, anchor, radiusM };
    this.sighting = sighting;
    const compare = (address: string, place: LatLon | null, time: number) => {
      if (address === "" || !place || t - time > TOGETHER_MS) return;
      if (standIns.compare(address, place, sighting)) this.dirty = true;
    };
    for (const { address, place, heardMs } of receivers?.known.values() ?? []) compare(address, place, heardMs);
    if (position?.talker === GUESSED) compare(GUESSED, position, position.time);
  }

  /** The same reading is offered in every step, and counts once. */
  takeBoat(
    c: StepClock,
    instruments: InstrumentSnapshot,
    relayedBy: string | undefined,
    receivers: Receivers | undefined,
  ): void {
    this.apart.take(c, receivers, this.state.drag.state.radius);
    const { heading, position, motion } = instruments;
    this.headings.note(heading);
    if (position && this.boatReading && isSameReading(position, this.boatReading)) return;
    this.boatReading = position;
    this.bow = null;
    this.noteBoatHold(c, position);
    if (!position || !this.boatTrust.accept(position, motion?.sogMps)) {
      this.boat = null;
      return;
    }
    const { lat, lon, time, observedAt, talker } = position;
    this.boat = {
      ...{ lat, lon, fixTime: time },
      ...(observedAt !== undefined && { observedAt }),
      accuracy: instrumentPositionAccuracy(instruments, c.t, FRESHNESS_MS.position)?.m ?? null,
      source: relayedBy === undefined ? "boat-gps" : `crew-${relayedBy}`,
      attitude: freshInstrumentAttitude(instruments, position),
      standIn: this.standInOf(talker, receivers),
    };
    if (this.source.kind === "boat") this.judgeRemote(c, this.boat);
  }

  /** Its positions are judged all the same, until this device's own GPS sees her drag. */
  private noteBoatHold({ t, m }: StepClock, position: PositionReading | undefined): void {
    if (position && m - this.boatSeenM > BOAT_GPS_GAP_MS) this.boatRun.reset();
    if (position) this.boatSeenM = m;
    const heldMs = position ? this.boatRun.see({ ...position, time: m }) : 0;
    if (heldMs < BOAT_GPS_STILL_MS) this.boatHold = null;
    else this.boatHold ??= { since: t - heldMs, live: false };
  }

  /** A crew device's own GPS. The boat's GPS that a mate relays comes with the instruments. */
  takeCrew(c: StepClock, { from, source, lat, lon, ageMs, acc, observedAt }: CrewFixFact): void {
    if (source !== "device") return;
    const fix: SourceFix = {
      ...{ lat, lon, fixTime: c.t - ageMs },
      ...(observedAt !== null && { observedAt }),
      ...{ accuracy: acc, source: `crew-${from}` },
    };
    const device = this.devices.get(from) ?? { fix, run: new HeldPosition(), held: false };
    this.devices.set(from, device);
    this.noteCrewHold(from, device, fix);
    if (!this.armed || this.source.kind !== "device" || this.source.id !== from) return;
    if (device.held) {
      this.toldM = Math.min(this.toldM, this.leapt.otherM ?? this.toldM);
      this.takeHeld(c);
    } else this.judgeRemote(c, fix);
  }

  private takeHeld(c: StepClock): void {
    this.heldTaken += 1;
    this.state.drag.heard(c);
  }

  /** Held positions are noted without an anchor too: a ring set later is not judged against one. */
  private noteCrewHold(from: string, device: DeviceFix, fix: SourceFix): void {
    const before = heldSince(device);
    device.fix = fix;
    device.held = device.run.see({ ...fix, time: observedMs(fix) }) >= CREW_GPS_FROZEN_MS;
    const since = heldSince(device);
    if (since === before) return;
    if (before !== null) this.log("crew-gps-held", { action: "end", from, since: before }, fix);
    if (since !== null) this.log("crew-gps-held", { action: "start", from, since }, fix);
    this.dirty = true;
  }

  // ---- what is judged

  /** A position from elsewhere is judged once, and never after a later one. */
  private judgeRemote(c: StepClock, fix: SourceFix): void {
    const seen = observed(c, fix);
    // Stamps fall back when a clock is set or GPS time becomes known, and must not hold up what the boat does now.
    if (seen.at <= this.remote.at && seen.m <= this.remote.m) return;
    this.remote = seen;
    this.judge(c, fix);
  }

  /**
   * Judges what is known already, so that a new ring shows at once where the boat lies. `anew`: what the last anchor
   * or source judged does not count.
   */
  judgeLatest(c: StepClock, anew: boolean): void {
    if (anew) {
      this.remote = NONE_JUDGED;
      this.leapt.reset();
      this.toldM = c.m;
      this.standsIn = false;
      this.ownInsideAtM = Number.NEGATIVE_INFINITY;
    }
    const fix = this.latest();
    if (fix === null) return;
    if (this.source.kind !== "self") this.remote = observed(c, fix);
    this.judge(c, fix);
  }

  anchorDropped(): void {
    this.ownOutsideSinceM = null;
    this.isOwnOutside = false;
    const { standIn = "" } = this.boat ?? {};
    // Whom the crew guesses at it may guess at again.
    this.standIns.begin(standIn === GUESSED ? "" : standIn);
  }

  private latest(): SourceFix | null {
    const { source } = this;
    if (source.kind === "self") return this.ownHold ? null : this.own;
    if (source.kind === "boat") return this.boat;
    const device = this.devices.get(source.id);
    return device && !device.held ? device.fix : null;
  }

  private judge(c: StepClock, fix: SourceFix): void {
    const { anchor } = this.state.drag.state;
    const isBelieved = !anchor || !validLatLon(fix.lat, fix.lon) || this.leapt.believes(fix, c.m, anchor);
    const isStill = this.sourceHold(c.t) !== null;
    const otherM = this.leapt.otherM ?? c.m;
    // One that is back while this device's own GPS sees her drag counts once it tells a second place: it may stand still.
    const mayBeStill = isStill || c.m - otherM >= SOURCE_QUIET_MS;
    const isOverruled = this.isGuess ? this.ownTells(c) : mayBeStill && this.standsIn;
    if (!isBelieved || isOverruled) {
      this.takeHeld(c);
      return;
    }
    const { fixTime, accuracy, source } = fix;
    const isBoat = this.source.kind === "boat" && this.state.shared?.hullPoint === "boat-gps-bow";
    const { lat, lon, withinM } = isBoat ? this.bowOf(fix) : fix;
    const within = withinM === undefined ? null : { withinM };
    const { drag } = this.state;
    if (!drag.update(c, { lat, lon, ...within, fixTime, accuracy, source })) return;
    this.judgedFixAt = drag.judgedFixAt;
    if (!this.isGuess) this.toldM = isStill ? otherM : c.m;
    this.standsIn = false;
  }

  /**
   * The boat's GPS fell silent, and a new address of the network speaks in its place: hers, perhaps, or another boat's.
   * The source is still lost then. A guess is judged, except while this device's own GPS, heard aboard, has her in her
   * circle or finds that she drags.
   */
  get isGuess(): boolean {
    return this.source.kind === "boat" && this.boat !== null && this.whose(this.boat.standIn, this.boat) === "guess";
  }

  whose(address: string, place: LatLon | undefined): Whose {
    return this.armed ? this.standIns.whose(address, place, this.state.drag.state.radius, this.isSeen) : "known";
  }

  /** This device's own GPS has her inside her circle now. */
  private get isSeen(): boolean {
    const { sighting, clock } = this;
    if (!this.isAboard || !sighting || !clock || clock.m - sighting.m >= SOURCE_QUIET_MS) return false;
    return distanceM(sighting.anchor, sighting) <= sighting.radiusM;
  }

  /** It has, and that place lies outside. */
  isContradicted(place: LatLon): boolean {
    const { sighting } = this;
    return this.isSeen && sighting !== null && distanceM(sighting.anchor, place) > sighting.radiusM;
  }

  private ownTells({ m }: StepClock): boolean {
    return this.isAboard && m - this.ownSureM < SOURCE_QUIET_MS;
  }

  private bowOf(fix: SourceFix & { readonly attitude?: AttitudeReading | null }): JudgedPoint {
    const { hullM, antenna } = this.state.settings;
    return judgedBoatGps(fix, this.headingAt(fix), { loa: hullM, ...antenna }, fix.attitude ?? null);
  }

  private headingAt(fix: SourceFix): number | null {
    const { fixTime: time, observedAt } = fix;
    const heading = this.headings.heading(fix, { time, ...(observedAt !== undefined && { observedAt }) });
    const tied = this.state.shared?.tied;
    return heading ?? (tied ? tiedAxisDeg(tied) : null);
  }

  /** The bow by this device's own instruments; null without a heading to place it by. */
  get boatBow(): BowFix | null {
    if (this.boat?.source !== "boat-gps") return null;
    if (this.bow) return this.bow;
    const { lat, lon, withinM } = this.bowOf(this.boat);
    if (withinM === undefined) this.bow = { t: this.boat.fixTime, lat, lon, acc: this.boat.accuracy };
    return this.bow;
  }

  /** Goes on while the watch judges, or its source's GPS is heard and holds its position. */
  get judged(): number {
    return this.state.drag.judged + this.heldTaken;
  }

  /** Whether the positions that a live alarm judges come through the crew. */
  comesFromCrew(boatFromCrew: boolean): boolean {
    if (!this.armed || !this.state.drag.state.alarmOn) return false;
    const { kind } = this.source;
    if (kind !== "boat") return kind === "device";
    return this.boat ? this.boat.source.startsWith("crew-") : boatFromCrew;
  }

  // ---- held and quiet sources

  /** The watched crew device, while its GPS holds its position and it is still heard. */
  heldDevice(t: number | null): { readonly since: number; readonly fixTime: number } | null {
    const device = this.source.kind === "device" ? this.devices.get(this.source.id) : undefined;
    const since = device ? heldSince(device) : null;
    if (!device?.fix || since === null || t === null) return null;
    const { fixTime } = device.fix;
    return t - fixTime < SOURCE_QUIET_MS ? { since, fixTime } : null;
  }

  /** Since when the watched source's GPS holds its position. */
  sourceHold(t: number | null): GpsHold | null {
    if (this.source.kind === "self") return this.ownHold;
    if (this.source.kind === "boat") return this.boatHold;
    const device = this.heldDevice(t);
    return device && { since: device.since, live: true };
  }

  get ownGpsHold(): GpsHold | null {
    return this.ownHold;
  }

  /** When the judged position turns quiet, or a held device no longer counts as heard. */
  due({ t, m }: StepClock): number | null {
    const quietM = (fixTime: number | undefined) => {
      const leftMs = fixTime === undefined ? 0 : fixTime + SOURCE_QUIET_MS - t;
      return leftMs > 0 ? m + leftMs : null;
    };
    const judged = this.state.drag.state.judgedFix;
    return earliest(quietM(judged?.time), quietM(this.heldDevice(t)?.fixTime)) ?? null;
  }

  // ---- what is logged and kept

  private log(kind: string, fields: { readonly [field: string]: unknown }, { lat, lon }: LatLon): void {
    this.rows.push({ kind, ...fields, lat, lon, armed: this.armed });
  }

  takeRows(): readonly CoreLogRow[] {
    const { rows } = this;
    this.rows = [];
    return rows;
  }

  /** Null before the first step. */
  get memory(): SourceMemory | null {
    if (this.clock === null) return this.saved;
    const { clock, toldM, ownInsideAtM } = this;
    return {
      ...{ savedAt: clock.t, savedM: clock.m, toldM },
      insideM: finiteOrNull(ownInsideAtM),
      ...(this.standsIn && { standsIn: true }),
      ...(this.standIns.known !== "" && { standIn: this.standIns.known }),
      ...(this.standIns.otherBoats.size > 0 && { otherBoats: [...this.standIns.otherBoats] }),
      ...{ told: this.leapt.known, own: this.ownLeapt.known, boatRun: this.boatRun.run },
    };
  }

  keptOwnHold(): OwnHold | null {
    const { run } = this.ownTrack;
    return run && this.ownHold && { ...run, live: this.ownHold.live };
  }

  keptCrewHolds(): CrewHold[] {
    return [...this.devices].flatMap(([id, device]) =>
      device.held && device.run.run ? [{ id, ...device.run.run }] : [],
    );
  }

  private get source() {
    return this.state.drag.state.source;
  }

  private get armed(): boolean {
    return this.state.drag.armed;
  }
}

/** Motion belongs to the position. */
export function withoutPosition<T extends { readonly position?: unknown; readonly motion?: unknown }>(
  readings: T,
): Omit<T, "position" | "motion"> {
  const { position, motion, ...others } = readings;
  return others;
}

/** A reading may be given another wall time in each step; what was observed stays. */
function isSameReading(a: PositionReading, b: PositionReading): boolean {
  const isSameTime = a.observedAt === b.observedAt && (a.observedAt !== undefined || a.time === b.time);
  return isSameTime && a.lat === b.lat && a.lon === b.lon && a.deviceId === b.deviceId;
}

const observedMs = ({ observedAt, fixTime }: SourceFix): number => observedAt ?? fixTime;

const observed = ({ t, m }: StepClock, fix: SourceFix) => ({
  at: observedMs(fix),
  m: m - Math.max(0, t - fix.fixTime),
});

const heldSince = ({ held, run }: DeviceFix): number | null => (held ? (run.run?.since ?? null) : null);
