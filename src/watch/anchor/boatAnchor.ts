// The boat's anchor on this device: how it changes, here and through the crew, and what then happens to the circle.
import type { LatLon } from "../../geo.ts";
import { t } from "../../i18n/index.ts";
import { sinceMs } from "../../time/sinceMs.ts";
import type { StepClock } from "../context.ts";
import type { AgreedAnchor, HeldAnchor } from "../core/crewContracts.ts";
import type { CrewRaiseFact, CrewSilenceFact } from "../crew/crewFacts.ts";
import type { CoreLogRow } from "../request.ts";
import { RAISES_KEPT, type RaiseRecord, type RestoredAnchor } from "./anchorSnapshot.ts";
import { SELF_SOURCE } from "./anchorSource.ts";
import type { AnchorState, CirclePlacing } from "./anchorState.ts";
import type { RaiseReason } from "./dragEvents.ts";
import type { JudgedPositions } from "./judgedPositions.ts";
import { type AnchorMark, anchorIdentity, type LeftOutMarks, type SharedAnchor } from "./sharedAnchor.ts";
import { closeWatch, noteWatch, type WatchSpan } from "./watchSpans.ts";

/** The crew's anchor, as her document holds it now. */
export type CrewsAnchor = Omit<AgreedAnchor, "accepted">;

/** How an anchor changes. */
interface AnchorChange {
  /** Another one than was held. */
  readonly isNewSet: boolean;
  /** For a circle that is armed by it. */
  readonly alarmOn?: boolean;
  /** Who changed it on another device, and when; absent for a change made here. */
  readonly crew?: Pick<CrewsAnchor, "by" | "changedAt">;
  /** The armed watch goes on, with the other anchor. */
  readonly goesOn?: boolean;
}

/** The anchor that a watch ended with, and how the circle went with it. */
export interface EndedWatch extends Readonly<CirclePlacing> {
  readonly anchor: SharedAnchor | null;
}

/** The crew ended this device's watch. */
export interface WatchEnd {
  readonly why: "raised" | "replaced" | "left-crew";
  /** Who did it; empty for a crew that this device is no longer in. */
  readonly by: string;
  /** The alarm was on. */
  readonly wasOn: boolean;
}

/** A season's nights, for a device whose page is never opened. */
const MARKS_KEPT = 100;

export class BoatAnchor {
  /** A change made here waits to be written to the crew. */
  pending: boolean;
  /** The crew's name for the anchor that is held here; null while she has not had it. */
  name: string | null;
  /** The crew whose boat this is; null in no crew. */
  crewId: string | null;
  /** The watch was ended by a Raise in this run of the core, and no anchor has been set since. */
  raised = false;
  lastEnded: EndedWatch | null = null;
  /** When this device's alarm was armed. */
  spans: readonly WatchSpan[];
  raises: readonly RaiseRecord[];

  /** Not told yet. */
  private ended: WatchEnd | null = null;
  /** When the anchor that is held was last changed here, wall ms. */
  private editedAt = Number.NEGATIVE_INFINITY;
  private readonly state: AnchorState;
  private readonly positions: JudgedPositions;
  /** By the anchor's identity, oldest first. They stay until the page has put them into the track's log. */
  private readonly marked = new Map<string, AnchorMark>();
  /** Until the user has read of them. */
  leftOut: LeftOutMarks | null;
  private leftOutRows: CoreLogRow[] = [];
  /** When this device took the anchor it holds. */
  private taken: StepClock | null = null;
  /** The crew link has said in this run which crew this is. */
  private crewKnown = false;

  constructor(state: AnchorState, positions: JudgedPositions, saved: RestoredAnchor) {
    this.state = state;
    this.positions = positions;
    this.pending = saved.sharedPending;
    this.name = saved.sharedName;
    this.crewId = saved.boat;
    this.spans = saved.watch;
    this.raises = saved.raises;
    this.leftOut = saved.leftOut;
    for (const mark of saved.marks) this.mark(mark);
    if (saved.shared) this.mark({ anchor: saved.shared });
  }

  begin(c: StepClock): void {
    this.taken ??= { t: c.t, m: c.m };
  }

  // ---- changes

  /** Another anchor, dropped on this device. */
  drop(c: StepClock, anchor: SharedAnchor, alarmOn = false): void {
    this.pending = true;
    this.name = null;
    this.change(c, anchor, { isNewSet: true, alarmOn });
  }

  /** A change of the anchor that is held, made on this device. Null: it is raised. */
  edit(c: StepClock, anchor: SharedAnchor | null): void {
    this.pending = true;
    this.editedAt = c.t;
    this.change(c, anchor, { isNewSet: false });
  }

  /**
   * An alarm that is on ends only with the last anchor that stands, or when somebody who knew its anchor dropped another one.
   * Else it goes on with the crew's, and sounds where the boat lies elsewhere.
   */
  receive(c: StepClock, { anchor, name, goesOn, by, changedAt }: CrewsAnchor): void {
    const { shared, drag } = this.state;
    const isNewSet = anchor !== null && (this.name === null ? anchor.setAt !== shared?.setAt : name !== this.name);
    if (name !== this.name) {
      this.name = name;
      this.state.dirty = true;
    }
    const isSame = anchor === shared || JSON.stringify(anchor) === JSON.stringify(shared);
    if (isSame && !isNewSet) return;
    this.change(c, anchor, { isNewSet, crew: { by, changedAt }, goesOn: goesOn && drag.state.alarmOn });
  }

  /** Takes over a watch that the page had judged; the circle is there already. */
  adopt(c: StepClock, anchor: SharedAnchor): void {
    this.change(c, anchor, { isNewSet: true });
  }

  private change(c: StepClock, next: SharedAnchor | null, how: AnchorChange): void {
    const { isNewSet, alarmOn = false, crew, goesOn = false } = how;
    const { state } = this;
    const before = state.shared;
    if (crew && before && isNewSet && state.drag.armed && !goesOn) this.endByCrew(c, before, crew);
    if (next) this.raised = false;
    if (isNewSet) this.taken = { t: c.t, m: c.m };
    const at = crew?.changedAt ?? c.t;
    this.noteChange(before, next, at);
    state.shared = next;
    state.dirty = true;
    if (next) {
      this.placeCircle(c, next, alarmOn, crew !== undefined && !isNewSet);
      return;
    }
    // A Raise by a clock that runs behind, or out of reach, may count from before this watch began.
    const isBefore = at < (this.spans.at(-1)?.from ?? at);
    this.spans = closeWatch(this.spans, isBefore ? c.t : Math.min(c.t, at)) ?? this.spans;
    if (crew) this.endByCrew(c, before, crew, true);
    else this.end(c, before, "watch-stopped");
  }

  private endByCrew(
    c: StepClock,
    anchor: SharedAnchor | null,
    { by, changedAt }: Pick<CrewsAnchor, "by" | "changedAt">,
    isRaised = false,
  ): void {
    const name = by || t("core.anotherCrewDevice");
    const wasOn = this.state.drag.state.alarmOn;
    // Who changed the anchor after it was raised had not heard of that.
    if (wasOn || (isRaised && this.editedAt > changedAt)) {
      this.ended = { why: isRaised ? "raised" : "replaced", by: name, wasOn };
    }
    this.end(c, anchor, "crew-raise", name);
  }

  /** Once: how the crew ended the watch. */
  takeEnd(): WatchEnd | null {
    const { ended } = this;
    this.ended = null;
    return ended;
  }

  private noteChange(before: SharedAnchor | null, next: SharedAnchor | null, at: number): void {
    if (next) {
      if (!before || anchorIdentity(next) !== anchorIdentity(before)) this.mark({ anchor: next });
    } else if (before) {
      this.mark({ anchor: before, raisedAt: at });
      this.raises = [...this.raises, { at, boat: this.crewId }].slice(-RAISES_KEPT);
    }
  }

  /** Arms this device's circle at the anchor, or lets it follow. One that was placed elsewhere stays where it is. */
  private placeCircle(c: StepClock, anchor: SharedAnchor, alarmOn: boolean, movedByCrew: boolean): void {
    const { state } = this;
    const { drag } = state;
    if (!drag.armed) {
      state.followsAnchor = true;
      state.radiusCustomized = false;
      drag.drop(c, anchor, anchor.radiusM, drag.state.source, alarmOn);
      this.positions.anchorDropped();
      this.positions.judgeLatest(c, true);
      return;
    }
    if (!state.followsAnchor) return;
    this.centreCircle(c, anchor, movedByCrew);
    if (!state.radiusCustomized && drag.state.radius !== anchor.radiusM) drag.setRadius(c, anchor.radiusM);
  }

  /** Moves the circle's centre, unless it is there. */
  centreCircle(c: StepClock, { lat, lon }: LatLon, byCrew = false): void {
    const { drag } = this.state;
    const centre = drag.state.anchor;
    if (centre?.lat === lat && centre.lon === lon) return;
    if (drag.moveTo(c, { lat, lon }, byCrew)) this.positions.judgeLatest(c, false);
  }

  /** Ends this device's watch with the anchor that it watched. */
  private end(c: StepClock, anchor: SharedAnchor | null, reason: RaiseReason, by?: string): void {
    const { state } = this;
    const { followsAnchor, radiusCustomized } = state;
    this.lastEnded = { anchor, followsAnchor, radiusCustomized };
    if (state.drag.armed) {
      state.drag.raise(c, reason, by);
      this.raised = true;
    }
    state.followsAnchor = true;
    state.radiusCustomized = false;
  }

  // ---- the crew

  /** As it is offered to her. */
  get held(): HeldAnchor {
    const { shared: anchor, drag } = this.state;
    return { anchor, name: this.name, isChanged: this.pending, alarmOn: drag.state.alarmOn };
  }

  /** The change made here reached the crew, or there is nobody to reach. */
  written(): void {
    if (!this.pending) return;
    this.pending = false;
    this.state.dirty = true;
  }

  /**
   * Which crew this device is in now. From no crew an anchor goes along into the new one; the anchor of a crew that
   * was left in this run is the crew's, and so this device's watch on it ends. A crew that is merely missing after a
   * restart, as when its record was lost, ends nothing: the anchor and the watch are this device's own from then on.
   */
  crewIs(c: StepClock, crewId: string | null): void {
    const before = this.crewId;
    const isLeft = this.crewKnown;
    this.crewKnown = true;
    if (crewId === before) return;
    this.crewId = crewId;
    this.name = null;
    const { state } = this;
    state.dirty = true;
    if (before === null) return;
    // A Raise that the old crew never heard is not the next one's.
    this.pending = false;
    const anchor = state.shared;
    if (isLeft) {
      state.shared = null;
      if (anchor && state.drag.state.alarmOn) this.ended = { why: "left-crew", by: "", wasOn: true };
      if (anchor) this.end(c, anchor, "left-crew");
    }
    if (state.drag.state.source.kind !== "device") return;
    state.drag.setSource(c, SELF_SOURCE);
    this.positions.judgeLatest(c, true);
  }

  /** A Raise on a crew device silences the siren here at once; the anchor itself follows with the crew's document. */
  heardRaise(c: StepClock, raise: CrewRaiseFact): void {
    const { shared, drag } = this.state;
    const isBefore = raise.ends === undefined && this.isBeforeSet(c, raise.at);
    if (shared && !isBefore && this.isMeant(raise) && drag.state.dragging) drag.acknowledge(c);
  }

  /** Not where other anchors are raised than the one held here, or where a full store keeps that one from the crew. */
  isMeant({ ends }: CrewRaiseFact): boolean {
    return ends === undefined || this.state.shared === null || (this.name !== null && ends.includes(this.name));
  }

  heardSilence(c: StepClock, { silence, at, late = false }: CrewSilenceFact): void {
    if (silence.drag === null || (!late && this.isBeforeSet(c, at))) return;
    const { drag, settings } = this.state;
    drag.acknowledge(c, { distance: silence.drag.d, hull: settings.hullM, at, late });
  }

  /** By how long ago each was: this device's clock may have been set back since it took the anchor. */
  private isBeforeSet(c: StepClock, at: number): boolean {
    const { shared } = this.state;
    return shared !== null && shared.setAt > at && c.t - at > sinceMs(this.taken ?? c, c);
  }

  /** Wall times of the Raises heard in this crew. */
  get heardRaises(): readonly number[] {
    return this.raises.filter(({ boat }) => boat === this.crewId).map(({ at }) => at);
  }

  // ---- marks and spans

  get marks(): readonly AnchorMark[] {
    return [...this.marked.values()];
  }

  /** The newest mark comes last; the first time of a Raise stands. */
  private mark({ anchor, raisedAt }: AnchorMark): void {
    const key = anchorIdentity(anchor);
    const before = this.marked.get(key);
    const raised = before?.raisedAt ?? raisedAt;
    const mark: AnchorMark = { anchor, ...(raised !== undefined && { raisedAt: raised }) };
    if (before && JSON.stringify(before) === JSON.stringify(mark) && [...this.marked.keys()].at(-1) === key) return;
    this.marked.delete(key);
    this.marked.set(key, mark);
    for (const [oldest, { anchor: left, ...rest }] of this.marked) {
      if (this.marked.size <= MARKS_KEPT) break;
      this.marked.delete(oldest);
      const { lat, lon, radiusM, setAt } = left;
      const { count = 0, from = setAt } = this.leftOut ?? {};
      this.leftOut = { count: count + 1, from, to: setAt };
      this.leftOutRows.push({ kind: "anchor-mark-left-out", lat, lon, radiusM, setAt, ...rest });
    }
    this.state.dirty = true;
  }

  /** Once: each anchor that was left out, for the log. */
  takeLeftOutRows(): readonly CoreLogRow[] {
    const { leftOutRows } = this;
    this.leftOutRows = [];
    return leftOutRows;
  }

  leftOutSeen(): void {
    if (this.leftOut === null) return;
    this.leftOut = null;
    this.state.dirty = true;
  }

  /** The page has put these marks into its log. */
  dropMarks(isSeen: (mark: AnchorMark) => boolean): void {
    for (const [key, mark] of this.marked) {
      if (!isSeen(mark)) continue;
      this.marked.delete(key);
      this.state.dirty = true;
    }
  }

  /** Notes which source the armed alarm judges; null while none is armed. Answers whether that changed. */
  noteSpan(t: number, source: string | null): boolean {
    const spans = noteWatch(this.spans, t, source);
    if (!spans) return false;
    this.spans = spans;
    this.state.dirty = true;
    return true;
  }
}
