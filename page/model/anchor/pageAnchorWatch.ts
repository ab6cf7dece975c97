// The anchor watch as the page has it: the core's view of it, and every command for it.
import { type LatLon, parsePlace } from "../../../src/geo.ts";
import type { GpsHold } from "../../../src/position/gpsTrust.ts";
import { radiusMeters } from "../../../src/watch/anchor/anchorCircle.ts";
import type { AnchorCommand } from "../../../src/watch/anchor/anchorCommands.ts";
import { type AnchorSource, SELF_SOURCE } from "../../../src/watch/anchor/anchorSource.ts";
import type { DragView } from "../../../src/watch/anchor/anchorView.ts";
import type { ToldEvent } from "../../../src/watch/anchor/dragEvents.ts";
import type { DragPoint } from "../../../src/watch/anchor/dragSnapshot.ts";
import { type AnchorChain, parseAnchorChain, type TiedUp } from "../../../src/watch/anchor/sharedAnchor.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import type { CoreHandle } from "../../core/coreHandle.ts";
import { standingWords } from "../../core/standingWords.ts";

/** An anchor was sent to the core, which does not show it yet; "late" when it should have long since. */
export type Arming = "pending" | "late" | null;

const LATE_MS = 10_000;
const DEFAULT_RADIUS_M = 30;

/** What shows before the core has told anything. */
const NO_WATCH: DragView = {
  anchor: null,
  circle: null,
  swingRadius: DEFAULT_RADIUS_M,
  radius: DEFAULT_RADIUS_M,
  distance: 0,
  judgedFix: null,
  maxDistance: 0,
  dragging: false,
  silenced: null,
  source: SELF_SOURCE,
  chain: null,
  tied: null,
  insideRing: true,
  gapOpen: false,
  judged: 0,
  judgedFixAt: 0,
  ownGpsHold: null,
  sourceGpsHold: null,
  boatLinkProblem: null,
  boot: 0,
};

type WatchCore = Pick<CoreHandle, "command" | "onWatchState" | "standing">;

export class PageAnchorWatch {
  state: DragView = NO_WATCH;
  private readonly core: WatchCore;
  private readonly changes = new Listeners<DragView>();
  private readonly events = new Listeners<ToldEvent>();
  /** The boat's track as the core last sent it whole, and the points since. */
  private whole: readonly DragPoint[] | null = null;
  private tail: readonly DragPoint[] = [];
  /** The last event told, of each run of the core. */
  private readonly seen = new Map<number, number>();
  private sent: { readonly command: AnchorCommand; readonly before: number | null } | null = null;
  private lateTimer: ReturnType<typeof setTimeout> | undefined;
  private armingNow: Arming = null;

  constructor(core: WatchCore) {
    this.core = core;
    core.onWatchState(({ drag }) => drag && this.take(drag));
  }

  /** An anchor is down. */
  get armed(): boolean {
    return this.state.anchor !== null;
  }

  get arming(): Arming {
    return this.armingNow;
  }

  /** An anchor is down and its alarm may sound. */
  get alarmOn(): boolean {
    return this.armed && this.state.alarmOff !== true;
  }

  get ownGpsHold(): GpsHold | null {
    return this.state.ownGpsHold;
  }

  /** Where the boat was since she lies at this anchor, oldest first. */
  get track(): readonly DragPoint[] {
    return this.tail.length > 0 ? [...(this.whole ?? []), ...this.tail] : (this.whole ?? []);
  }

  /** Why no command reaches a watch from here, in words. */
  get whyRefused(): string | null {
    return standingWords(this.core.standing);
  }

  /** Hears each new view, and every change of `arming`. */
  onChange(hear: (state: DragView) => void): Release {
    return this.changes.add(hear);
  }

  /** Hears each event of the watch once. */
  onEvent(hear: (event: ToldEvent) => void): Release {
    return this.events.add(hear);
  }

  // Commands. Those that answer say whether the core will get it; its next view tells what came of it. ----------------

  drop(place: LatLon, radius: number, source: AnchorSource, chain?: AnchorChain, tied?: TiedUp): boolean {
    if (!parsePlace(place) || radiusMeters(radius) === undefined) return false;
    const { lat, lon } = place;
    return this.arm({ type: "anchor.drop", lat, lon, radius, source, ...(chain && { chain }), ...(tied && { tied }) });
  }

  /** @param snapshot that of a raised anchor, as its event told it */
  restore(snapshot: unknown): boolean {
    return this.arm({ type: "anchor.restore", snapshot });
  }

  /** Sends the late anchor once more. */
  armAgain(): boolean {
    return this.sent !== null && this.arm(this.sent.command);
  }

  /** No longer waits for an anchor that the core does not show. */
  stopArming(): void {
    this.sent = null;
    this.setArming(null);
  }

  resetAt({ lat, lon }: LatLon): boolean {
    return this.armed && parsePlace({ lat, lon }) !== undefined && this.send({ type: "anchor.re-set", lat, lon });
  }

  setChain(chain: AnchorChain, radius: number): boolean {
    const isSound = parseAnchorChain(chain) !== undefined && radiusMeters(radius) !== undefined;
    return this.armed && isSound && this.send({ type: "anchor.chain", chain, radius });
  }

  /** Moves this device's circle; the anchor stays. */
  moveCircle({ lat, lon }: LatLon): boolean {
    return this.armed && this.send({ type: "anchor.move", lat, lon });
  }

  /** Puts this device's circle back on the anchor. */
  resetCircle(): boolean {
    return this.armed && this.send({ type: "anchor.reset-circle" });
  }

  raise(): boolean {
    this.stopArming();
    return this.send({ type: "anchor.raise" });
  }

  setRadius(radius: number): boolean {
    return this.send({ type: "anchor.radius", radius });
  }

  setSource(source: AnchorSource): boolean {
    return this.send({ type: "anchor.source", source });
  }

  setAlarm(on: boolean): boolean {
    return this.send({ type: "anchor.alarm", on });
  }

  silence(): boolean {
    return this.send({ type: "anchor.silence" });
  }

  pause(): void {
    this.send({ type: "anchor.pause" });
  }

  resume(): void {
    this.send({ type: "anchor.resume" });
  }

  private send(command: AnchorCommand): boolean {
    const { state } = this.core.standing;
    // Another tab watches, or none can: what is sent here reaches nobody.
    if (state !== "running" && state !== "starting") return false;
    this.core.command(command);
    return true;
  }

  private arm(command: AnchorCommand): boolean {
    const held = this.sent;
    this.sent = { command, before: this.state.anchor?.time ?? null };
    if (!this.send(command)) {
      this.sent = held;
      return false;
    }
    // The core may have shown it already.
    if (!this.sent) return true;
    clearTimeout(this.lateTimer);
    this.lateTimer = setTimeout(() => this.setArming("late"), LATE_MS);
    this.setArming("pending");
    return true;
  }

  private setArming(arming: Arming): void {
    if (arming !== "pending") clearTimeout(this.lateTimer);
    if (arming === this.armingNow) return;
    this.armingNow = arming;
    this.changes.tell(this.state);
  }

  private take(drag: DragView): void {
    const { events, track, trackTail, ...state } = drag;
    if (state.anchor?.time !== this.state.anchor?.time) this.whole = null;
    this.state = state;
    this.takeTrack(track, trackTail);
    // Another set time is another anchor: the one sent, or one that a crew device set in the same moment.
    if (this.sent && state.anchor && state.anchor.time !== this.sent.before) {
      this.sent = null;
      clearTimeout(this.lateTimer);
      this.armingNow = null;
    }
    this.changes.tell(state);
    if (events?.length) this.tellEvents(events);
  }

  private takeTrack(track: DragView["track"], tail: DragView["trackTail"]): void {
    if (track || this.whole === null) this.tail = [];
    if (track) this.whole = track;
    else if (this.whole && tail) this.tail = tail;
    else if (this.whole === null && this.armed) {
      // Asked for once: what the core sends by itself are the new points alone.
      this.whole = [];
      this.send({ type: "anchor.track" });
    }
  }

  private tellEvents(rows: NonNullable<DragView["events"]>): void {
    for (const { start, seq, event } of rows) {
      if (seq <= (this.seen.get(start) ?? 0)) continue;
      this.seen.set(start, seq);
      this.events.tell(event);
    }
    const seen = rows.map(({ start, seq }) => ({ start, seq }));
    this.send({ type: "anchor.events-seen", seen });
  }
}
