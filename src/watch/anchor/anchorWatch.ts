// The watch core's anchor watch: which positions are judged, the anchor shared with the crew, and how it is shown.
import type { InstrumentSelection } from "../../crew/crewInstrumentStore.ts";
import { distanceM } from "../../geo.ts";
import { t as words } from "../../i18n/index.ts";
import type { InstrumentSnapshot, Receivers } from "../../nmea/reading.ts";
import { type AnchoredSpot, GUESSED, standInAddress } from "../../nmea/receivers.ts";
import type { BoatLinkProblem } from "../../nmea/signalk/boatSignalK.ts";
import { earliest } from "../../numbers.ts";
import { type AnchorPlace, BOAT_GPS } from "../../position/aboard/aboardStep.ts";
import type { BoatPosition } from "../../position/boatPosition.ts";
import { setUnits } from "../../units.ts";
import type { StepClock } from "../context.ts";
import type { HeldAnchor } from "../core/crewContracts.ts";
import type { CrewFact, CrewRaiseFact } from "../crew/crewFacts.ts";
import type { CoreCommand, CoreInput } from "../input.ts";
import type { CoreLogRow, Persist } from "../request.ts";
import { anchorCommand } from "./anchorCommands.ts";
import { type AnchorSnapshot, readAnchorSnapshot } from "./anchorSnapshot.ts";
import { type AnchorSource, sourceKey } from "./anchorSource.ts";
import type { AnchorState } from "./anchorState.ts";
import { Breadcrumb, type DragView, dragView, eventForPage } from "./anchorView.ts";
import { anchorWatchLine, type SourceDoubt, sourceDoubts, watchDoubts } from "./anchorWatchLine.ts";
import { BoatAnchor, type CrewsAnchor, type WatchEnd } from "./boatAnchor.ts";
import type { DragEventRow, ToldEvent } from "./dragEvents.ts";
import { DragWatch } from "./dragWatch.ts";
import { type BowFix, JudgedPositions, withoutPosition } from "./judgedPositions.ts";
import type { SharedAnchor } from "./sharedAnchor.ts";
import type { WatchSpan } from "./watchSpans.ts";

/** What the alarms make the drag alarm and the watch's notification of. */
export interface DragFacts {
  readonly sounding: boolean;
  readonly title: string;
  readonly body: string;
  /** The siren's level on this device. */
  readonly level: number;
  readonly line: string;
  /** Why the source's positions may be wrong: what is worth a chime. */
  readonly chimeDoubts: readonly SourceDoubt[];
  /** With the reasons that are worth no chime. */
  readonly doubts: readonly string[];
  readonly judged: number;
  readonly judgedFixAt: number;
  readonly boatProblem: BoatLinkProblem | null;
  /** This device stays outside the circle, which may be no drag: it sounds no siren. */
  readonly isOwnOutside: boolean;
}

export class AnchorWatch {
  private readonly state: AnchorState;
  private readonly positions: JudgedPositions;
  private readonly boat: BoatAnchor;
  private readonly breadcrumb = new Breadcrumb();
  private linkProblem: BoatLinkProblem | null = null;
  private pressed: CoreCommand[] = [];
  /** The watched source tells no place, and the boat is known to lie outside her circle. */
  private isElsewhere = false;
  /** Anchor events, each completed with the anchor that was held in the step that told it. */
  private readonly completed = new WeakMap<ToldEvent, ToldEvent>();
  /** The last event row shown of each run of the judge. */
  private readonly shown = new Map<number, number>();

  constructor(saved: unknown) {
    const restored = readAnchorSnapshot(saved);
    const { drag, settings, shared, followsAnchor, radiusCustomized } = restored;
    this.state = { drag: new DragWatch(drag), shared, followsAnchor, radiusCustomized, settings, dirty: false };
    this.positions = new JudgedPositions(this.state, restored);
    this.boat = new BoatAnchor(this.state, this.positions, restored);
    setUnits(settings.units);
  }

  // ---- a step

  /** Answers the commands that the input pressed for the crew. */
  step(c: StepClock, input: CoreInput): readonly CoreCommand[] {
    this.pressed = [];
    this.positions.begin(c);
    this.boat.begin(c);
    this.state.drag.wake(c);
    if (input.kind === "command" && input.cmd) {
      const { state, positions, boat, breadcrumb, pressed } = this;
      const press = (command: CoreCommand) => pressed.push(command);
      const givenM = input.host?.receiptMonotonicMs ?? c.m;
      anchorCommand({ state, positions, boat, breadcrumb, givenM, press }, c, input.cmd);
    } else if (input.kind === "fix" && input.source === "gps") this.positions.takeOwn(c, input);
    return this.pressed;
  }

  instrumentProblem(problem: BoatLinkProblem | null): void {
    this.linkProblem = problem;
  }

  /** `receivers`: those of this device's own link. */
  instruments(
    c: StepClock,
    snapshot: InstrumentSnapshot,
    sources: { readonly position?: { readonly deviceId: string } },
    receivers?: Receivers,
  ): void {
    const relayedBy = sources.position?.deviceId;
    this.positions.takeBoat(c, snapshot, relayedBy, relayedBy === undefined ? receivers : undefined);
  }

  /** What the boat's instruments say, without the place of another boat. */
  ofBoat(c: StepClock, selection: InstrumentSelection, receivers: Receivers | undefined): InstrumentSelection {
    return this.positions.ofBoat(c, selection, receivers);
  }

  /**
   * What this device's own link hears, as the crew is told it: no place of another boat, and a guess as one. None from
   * outside her circle while this device's own GPS has her inside.
   */
  toldToCrew(heard: InstrumentSnapshot): InstrumentSnapshot {
    const { _receivers, position } = heard;
    const whose = this.positions.whose(_receivers ? standInAddress(_receivers) : "", position);
    if (whose === "known") return heard;
    const isTold = whose === "guess" && position && !this.positions.isContradicted(position);
    return { ...withoutPosition(heard), ...(isTold && { position: { ...position, talker: GUESSED } }) };
  }

  crewFacts(c: StepClock, facts: readonly CrewFact[]): void {
    for (const fact of facts) {
      if (fact.kind === "crew-fix") this.positions.takeCrew(c, fact);
      else if (fact.kind === "crew-raise") this.boat.heardRaise(c, fact);
      else if (fact.kind === "crew-silence") this.boat.heardSilence(c, fact);
    }
  }

  /** The next deadline, monotonic. */
  due(c: StepClock): number | null {
    return earliest(this.state.drag.due(), this.positions.due(c)) ?? null;
  }

  // ---- the anchor and its crew

  get sharedAnchor(): SharedAnchor | null {
    return this.state.shared;
  }

  /** A change made here waits to be written to the crew. */
  get anchorChanged(): boolean {
    return this.boat.pending;
  }

  /** The anchor as it is offered to the crew. */
  get heldAnchor(): HeldAnchor {
    return this.boat.held;
  }

  sharedWritten(): void {
    this.boat.written();
  }

  receiveAnchor(c: StepClock, anchor: CrewsAnchor): void {
    this.boat.receive(c, anchor);
  }

  /** Once: how the crew ended the watch here. */
  takeEnd(): WatchEnd | null {
    return this.boat.takeEnd();
  }

  crewIs(c: StepClock, crewId: string | null): void {
    this.boat.crewIs(c, crewId);
  }

  /** Whether a Raise on a crew device ends the anchor that is held here. */
  isMeant(raise: CrewRaiseFact): boolean {
    return this.boat.isMeant(raise);
  }

  /** Whether a live alarm rests on positions that come through the crew. */
  watchFromCrew(boatFromCrew: boolean): boolean {
    return this.positions.comesFromCrew(boatFromCrew);
  }

  /** This device's alarm as the crew sees it; null while it watches nothing. */
  alarmStatus(): { readonly off?: true } | null {
    if (!this.state.shared || !this.state.drag.armed) return null;
    return this.alarmOn ? {} : { off: true };
  }

  /** Notes when this device's alarm is armed, and on what. `selfId`: empty while no crew link runs. */
  noteWatch(t: number, selfId: string): boolean {
    const isArmed = this.state.shared !== null && this.state.drag.armed && this.alarmOn;
    if (!isArmed) return this.boat.noteSpan(t, null);
    const source = sourceKey(this.source) ?? (selfId && `device:${selfId}`);
    return source !== "" && this.boat.noteSpan(t, source);
  }

  get watchSpans(): readonly WatchSpan[] {
    return this.boat.spans;
  }

  get heardRaises(): readonly number[] {
    return this.boat.heardRaises;
  }

  // ---- what others read

  get source(): AnchorSource {
    return this.state.drag.state.source;
  }

  get alarmOn(): boolean {
    return this.state.drag.state.alarmOn;
  }

  /** What the alarm judges; null while no anchor is set, or its alarm is off. */
  get judgedSource(): AnchorSource | null {
    return this.state.shared !== null && this.alarmOn ? this.source : null;
  }

  get insideRing(): boolean {
    return this.state.drag.insideRing && !this.isElsewhere;
  }

  /**
   * A watched source that tells no place tells nothing of a boat that sails off: where else she is known to be counts
   * then. `isAboard`: this device is.
   */
  boatAt(c: StepClock, boat: BoatPosition | null, isAboard: boolean): void {
    this.positions.isAboard = isAboard;
    const { anchor, radius } = this.state.drag.state;
    const isKnown = anchor !== null && this.positions.isLost(c) && boat !== null && boat.kind !== "last-known";
    this.isElsewhere = isKnown && distanceM(boat, anchor) > radius + 2 * boat.accuracy + this.hull;
  }

  /** The vessel's length overall in metres. */
  get hull(): number {
    return this.state.settings.hullM;
  }

  get boatBow(): BowFix | null {
    return this.positions.boatBow;
  }

  get circle(): AnchorPlace | null {
    const { shared, drag } = this.state;
    if (shared === null) return null;
    const { lat, lon } = drag.state.anchor ?? shared;
    const { source } = this;
    const judges = source.kind === "device" ? source.id : source.kind === "boat" ? BOAT_GPS : "self";
    return { lat, lon, radiusM: drag.state.radius, judges };
  }

  /** Where the boat was last judged, but for a guess from outside her circle; null while no anchor is set. */
  get spot(): AnchoredSpot | null {
    const { anchor, judgedFix, radius } = this.state.drag.state;
    if (anchor === null) return null;
    const mayBeOther = this.positions.isGuess && judgedFix !== null && distanceM(judgedFix, anchor) > radius;
    const { lat, lon } = mayBeOther ? anchor : (judgedFix ?? anchor);
    return { lat, lon, radiusM: radius, ...(judgedFix === null && { isCentre: true }) };
  }

  /** `sourceName` names the position source as the page does. */
  dragFacts(t: number | null, sourceName: string): DragFacts {
    const { drag, settings } = this.state;
    return {
      sounding: drag.state.dragging,
      title: words("core.dragTitle"),
      body: words("core.dragBody"),
      level: settings.volume,
      line: anchorWatchLine(this.state, this.positions, t, sourceName),
      chimeDoubts: sourceDoubts(this.state, this.positions, t, sourceName),
      doubts: watchDoubts(this.state, this.positions, t, sourceName),
      judged: this.positions.judged,
      judgedFixAt: this.positions.judgedFixAt,
      boatProblem: this.linkProblem,
      isOwnOutside: this.positions.isOwnOutside,
    };
  }

  // ---- what is shown, logged and kept

  /** The view for an output: each event row only once in a run of the core. */
  outputView(c: StepClock | null): DragView {
    const fresh = this.eventRows().filter(({ start, seq }) => seq > (this.shown.get(start) ?? 0));
    for (const { start, seq } of fresh) this.shown.set(start, seq);
    return this.view(c, fresh);
  }

  view(c: StepClock | null, events = this.eventRows()): DragView {
    const { state, positions, boat, linkProblem } = this;
    const { drag } = state;
    const track = c ? this.breadcrumb.take(drag, c.m) : { track: drag.state.track };
    return dragView({ state, positions, boat, linkProblem }, c?.t ?? null, track, events);
  }

  private eventRows(): readonly DragEventRow[] {
    return this.state.drag.recentEvents.map((row) => ({ ...row, event: this.complete(row.event) }));
  }

  private complete(event: ToldEvent): ToldEvent {
    const known = this.completed.get(event);
    if (known) return known;
    const { state, boat } = this;
    const ended = event.action === "raise" ? boat.lastEnded : null;
    const completed = eventForPage(event, ended ? ended.anchor : state.shared, ended ?? state);
    this.completed.set(event, completed);
    return completed;
  }

  logRows(): readonly CoreLogRow[] {
    const told = this.state.drag.takeEvents().map((event): CoreLogRow => {
      if (event.type !== "brief-excursion") return { kind: "anchor-watch", ...this.complete(event) };
      const { type, ...excursion } = event;
      return { kind: type, ...excursion };
    });
    return [...this.positions.takeRows(), ...told, ...this.boat.takeLeftOutRows()];
  }

  takePersist(): Persist {
    const { state, positions } = this;
    const changed = [state.drag.takeDirty(), state.dirty, positions.dirty];
    state.dirty = false;
    positions.dirty = false;
    return changed.includes(true) && "durable";
  }

  snapshot(): AnchorSnapshot {
    const { drag, settings, shared, followsAnchor, radiusCustomized } = this.state;
    const { marks, pending, name, crewId, spans, raises, leftOut } = this.boat;
    const crewHolds = this.positions.keptCrewHolds();
    return {
      drag: { ...drag.snapshot(), events: this.eventRows() },
      ...settings,
      ...{ marks, shared, followsAnchor, radiusCustomized, sharedPending: pending, boat: crewId },
      ownHold: this.positions.keptOwnHold(),
      ...(name !== null && { sharedName: name }),
      ...(crewHolds.length > 0 && { crewHolds }),
      ...(drag.armed && this.positions.memory && { sources: this.positions.memory }),
      ...(spans.length > 0 && { watch: spans }),
      ...(raises.length > 0 && { raises }),
      ...(leftOut && { leftOut }),
    };
  }
}
