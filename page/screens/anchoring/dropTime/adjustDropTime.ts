// Looks for the moment at which a set anchor went down, and moves the anchor to where it landed then.

import type { Landing } from "../../../../src/anchoring/anchorLanding.ts";
import { watchedChain } from "../../../../src/anchoring/chainReach.ts";
import { type ArmedFrom, type DropPlacement, placeFromSet } from "../../../../src/anchoring/dropPlacement.ts";
import { speedProfile } from "../../../../src/anchoring/speedProfile.ts";
import { distanceM, type LatLon } from "../../../../src/geo.ts";
import { fixed, t } from "../../../../src/i18n/index.ts";
import { fmtLen } from "../../../../src/units.ts";
import type { DragView } from "../../../../src/watch/anchor/anchorView.ts";
import type { AnchorChain } from "../../../../src/watch/anchor/sharedAnchor.ts";
import type { ChartCircle } from "../../../model/anchor/placingPicture.ts";
import type { AnchoringRecording } from "../../../model/dropAudio/anchoringRecording.ts";
import type { AudioTimeline } from "../../../model/dropAudio/audioTimeline.ts";
import { radiusWords } from "../../anchorConsole/radiusControl.ts";
import { type DropTimeInfo, DropTimePicker } from "../../anchorPanels/dropTime/dropTimePicker.ts";
import type { DropPoint, FlowContext } from "../anchoringState.ts";
import { ChartBarScreen } from "../chartBarScreen.ts";
import { Playback } from "./playback.ts";

/** Anchors that lie no further apart are one. */
const SAME_M = 0.05;
const MINUTE_MS = 60_000;

/** Where the anchor was sent last: the watch shows it a little later. */
interface PlacedAnchor {
  readonly from: ArmedFrom;
  /**
   * Where this is null, send() moves the anchor and leaves out setChain().
   */
  readonly chain: AnchorChain | null;
  readonly radiusM: number;
  readonly dropPoint: DropPoint | null;
}

/**
 * Replaced as a whole at each change. After two uses, A to B to C, placed is C and undo holds A
 * and B.
 */
interface DropTimeState {
  readonly playback: Playback;
  readonly cursor: number;
  readonly placed: PlacedAnchor;
  /** What each use took the place of, the last one last. */
  readonly undo: readonly PlacedAnchor[];
}

export interface DropSound {
  readonly recording: Pick<AnchoringRecording, "session" | "placedFrom" | "timeline" | "end">;
  /** This device records at some time. */
  readonly isOn: () => boolean;
  /**
   * Tells for a moment without sound why there is none; it is asked with the timeline that is
   * open.
   */
  readonly whyNone: (at: number, kept: AudioTimeline | null) => string;
}

export class AdjustDropTime extends ChartBarScreen<DropTimePicker> {
  readonly name = "drop-time";
  private readonly sound: DropSound;
  private state: DropTimeState | null = null;
  /** What the watch tells meanwhile comes of it. */
  private isSending = false;
  /** The chain that the watch showed last, and its circle. */
  private shownChain = "";

  /**
   * The picker has to exist before super() can take it. Its callbacks are arrow functions that
   * read this only when they run, so they may name it here, but none may run before super() has
   * returned.
   */
  constructor(flow: FlowContext, sound: DropSound) {
    const picker = new DropTimePicker({
      onCursor: (at) => this.pick(at, true),
      onPlay: () => this.state?.playback.toggle(this.state.cursor),
      onUse: () => this.use(),
      onUndo: () => this.undo(),
      onBack: () => this.leave(),
      onAlt: () => {},
      onCancel: () => this.leave(),
    });
    super(flow, picker);
    this.sound = sound;
  }

  get title(): string {
    return t("anchorSetup.titleDropTiming");
  }

  /** What the set anchor was placed from; null where nobody knows any more. */
  private get from(): ArmedFrom | null {
    const { flow, sound } = this;
    const { state, arming } = flow.watch;
    return arming === null && state.tied === null ? sound.recording.placedFrom(state.anchor) : null;
  }

  get isAvailable(): boolean {
    return this.from !== null;
  }

  /**
   * Opening waits for the sound, so what was checked before the wait is checked again after it.
   * Whoever ends up with the timeline must close it: this method if the screen can't open any
   * more, otherwise the playback that showDropTime() makes.
   */
  async enter(): Promise<void> {
    const { flow, sound } = this;
    if (this.isOpen || !this.isAvailable) return;
    flow.openScreen(this);
    sound.recording.end();
    const timeline = await sound.recording.timeline();
    // Read again after the wait, since the anchor may have been raised or placed anew in the
    // meantime.
    const { from } = this;
    // The user went on meanwhile, or the anchor was raised.
    if (this.isOpen || !from || flow.screenCircle || flow.layout.mapWork.active) timeline.close();
    else this.showDropTime(timeline, from);
  }

  private showDropTime(timeline: AudioTimeline, from: ArmedFrom): void {
    const { flow, bar, sound } = this;
    const { chain, swingRadius } = flow.watch.state;
    // watchChanged() closes the screen when armedFrom is missing, so it is set before the screen
    // opens.
    flow.armedFrom = from;
    flow.enterReview(false);
    const { dropT } = from.set;
    const placed = { from, chain, radiusM: swingRadius, dropPoint: flow.dropPoint };
    // The baseline for watchChanged(): without it the first report would look like a changed
    // chain.
    this.shownChain = JSON.stringify([chain, swingRadius]);
    const playback = new Playback(timeline, bar, (at) => {
      bar.setCursor(at);
      this.pick(at, false);
    });
    // From here on the playback belongs to the state, and clear() closes it. setRange(),
    // showMarks() and render() do nothing while the state is null, so it is stored before they are
    // called.
    this.state = { playback, cursor: dropT, placed, undo: [] };
    this.ask();
    bar.setSpeedProfile(speedProfile(from.fixes));
    bar.setAudioWhy((at) => sound.whyNone(at, timeline), !sound.isOn());
    bar.setApplied(null);
    this.setRange();
    bar.show();
    flow.overlay.setMoveTrack(from.fixes.map(({ lat, lon }) => [lon, lat] as const));
    this.open();
    this.showMarks();
    bar.pick(dropT);
    flow.showScreenCircle();
    // The range is set again as the sound is decoded, because its spans may change by then. If the
    // screen was closed meanwhile, setRange() finds no state and returns.
    void timeline.envelopes(() => this.setRange());
  }

  private ask(): void {
    this.bar.setCopy(t("anchorSetup.dropStartAsk"), t("anchorTools.useThisTime"));
  }

  protected override reword(): void {
    this.ask();
    this.showMarks();
    this.render();
  }

  /** Of the sound, and of the boat's way where there is none. */
  private setRange(): void {
    const { state, bar, sound } = this;
    if (!state) return;
    const { spans } = state.playback.timeline;
    const { fixes } = state.placed.from;
    const { startedAt, stoppedAt } = sound.recording.session ?? {};
    // Each end falls back on its own: the sound's spans, then the recording session, then the
    // boat's fixes. With no sound and no session, fixes from 1000 to 61000 give just that range;
    // with nothing at all both ends are 0.
    const t0 = spans[0]?.t0 ?? startedAt ?? fixes[0]?.t ?? 0;
    const t1 = spans.at(-1)?.t1 ?? stoppedAt ?? fixes.at(-1)?.t ?? t0;
    bar.setAudio(spans, t0, t1);
  }

  private showMarks(): void {
    const { state, bar } = this;
    if (!state) return;
    const { tapT, dropT } = state.placed.from.set;
    // The second mark is left out where the drop time equals the tap, as the two would lie on top
    // of each other.
    bar.setMarks([
      { t: tapT, tone: "accent", label: t("anchorSetup.dropTapMark") },
      ...(dropT === tapT ? [] : [{ t: dropT, tone: "amber", label: t("anchorSetup.dropMark") } as const]),
    ]);
  }

  private pick(cursor: number, byUser: boolean): void {
    if (!this.state) return;
    this.state = { ...this.state, cursor };
    // Only a choice by the user moves the sound. The playback reports its own progress through
    // here too, and seeking then would make it jump to where it already is.
    if (byUser) this.state.playback.seek(cursor);
    this.flow.touchReview();
    this.render();
  }

  /**
   * Always reckoned from the placement in use and the cursor, and never stored, so render(),
   * circle() and use() agree for the same state.
   */
  private placeAt({ cursor, placed }: DropTimeState): DropPlacement {
    return placeFromSet(placed.from, cursor, this.flow.host.params(), placed.chain);
  }

  // What it shows ------------------------------------------------------------------------------------------------------

  private render(): void {
    const { state, flow, bar } = this;
    if (!state) return;
    const { placed, undo } = state;
    const { landing, result } = this.placeAt(state);
    const at = landing.drop;
    flow.overlay.setAnchorMoveViz({
      ...{ candidate: result?.anchor ?? null, radiusM: result?.radius ?? placed.radiusM },
      ...{ origin: undo.at(-1)?.from.anchor ?? placed.from.anchor, boat: at, at, beyondRode: false },
    });
    const outcome = this.outcome(landing, result, placed);
    bar.setInfo({ ...outcome, rel: timeFromTap(state.cursor, placed.from.set.tapT), landing: landingWords(landing) });
    // Compares with the placement just before this one, not with the first: after A to B to C it
    // tells the distance from B to C.
    const before = undo.at(-1);
    bar.setApplied(before ? movedWords(before.from.anchor, placed.from.anchor) : null);
  }

  private outcome(
    landing: Landing,
    result: DropPlacement["result"],
    { from, radiusM }: PlacedAnchor,
  ): Pick<DropTimeInfo, "outcome" | "tone" | "canUse"> {
    // The checks go from the earliest gap to the latest: no position at the drop, then none at the
    // landing, then no real change. An anchor 0.03 m away with an equal radius is the one in use;
    // with another radius the same 0.03 m can be used.
    if (!landing.drop) return { outcome: t("anchorSetup.noFixHere"), tone: "bad", canUse: false };
    if (!result) return { outcome: t("anchorSetup.noFixAtLanding"), tone: "bad", canUse: false };
    const movedM = distanceM(result.anchor, from.anchor);
    if (movedM <= SAME_M && result.radius === radiusM) {
      return { outcome: t("anchorSetup.anchorInUse"), tone: "info", canUse: false };
    }
    const lengths = { moved: fmtLen(movedM), radius: radiusWords(result.radius) };
    return { outcome: t("anchorSetup.anchorMoves", lengths), tone: "ok", canUse: true };
  }

  circle(): ChartCircle | null {
    const { state } = this;
    if (!state) return null;
    const { result } = this.placeAt(state);
    const { from, radiusM } = state.placed;
    return { centre: result?.anchor ?? from.anchor, radius: result?.radius ?? radiusM };
  }

  // What it does -------------------------------------------------------------------------------------------------------

  private use(): void {
    const { state } = this;
    if (!state) return;
    const { cursor, placed, undo } = state;
    const { landing, result } = this.placeAt(state);
    // Checked here again, since the placement is reckoned anew and nothing may be sent without a
    // landing and a result.
    if (!landing.ok || !result) return;
    const { lat, lon, accuracy: acc } = landing.landed;
    this.send(
      {
        from: { ...placed.from, set: result.set, anchor: result.anchor },
        chain: watchedChain(result.chain),
        radiusM: result.radius,
        dropPoint: placed.dropPoint && { ...placed.dropPoint, lat, lon, acc, t: cursor },
      },
      [...undo, placed],
    );
  }

  private undo(): void {
    // The placement that is taken back is not kept, so there is no redo. With A and B on the list,
    // B is sent and A stays on it.
    const before = this.state?.undo.at(-1);
    if (before) this.send(before, this.state?.undo.slice(0, -1) ?? []);
  }

  /** What is kept of the set changes only once the watch took the anchor. */
  private send(placed: PlacedAnchor, undo: readonly PlacedAnchor[]): void {
    const { flow, state } = this;
    const { watch, audio, host } = flow;
    const { from, chain, radiusM, dropPoint } = placed;
    if (!state) return;
    // What the watch reports while these calls run reaches watchChanged(), which then only notes
    // the chain. Otherwise it would take this screen's own change for one that somebody else made.
    this.isSending = true;
    const isTaken = watch.resetAt(from.anchor);
    // The chain carries the radius with it, and goes out only after the watch took the anchor.
    if (isTaken && chain) watch.setChain(chain, radiusM);
    this.isSending = false;
    if (!isTaken) {
      host.say(watch.whyRefused ?? t("anchorSetup.watchRefused"));
      audio.reject();
      return;
    }
    // The flow and the state change together, and only after success. After a refusal the old
    // placement, the cursor and the undo list are all as they were.
    flow.armedFrom = from;
    flow.dropPoint = dropPoint;
    this.state = { ...state, placed, undo };
    audio.confirm();
    this.showMarks();
    this.render();
  }

  // The flow -----------------------------------------------------------------------------------------------------------

  watchChanged({ anchor, chain, swingRadius: radiusM }: DragView): void {
    const { state, flow } = this;
    const { armedFrom: from } = flow;
    // Compared by content, because a report may bring a new object with the same values in it.
    const shown = JSON.stringify([chain, radiusM]);
    const isSame = shown === this.shownChain;
    // Noted before the return below, so that a change sent from here is already known when the
    // next report comes.
    this.shownChain = shown;
    if (!state || this.isSending) return;
    // Raised, or moved by somebody else: nothing of this holds any more.
    if (!anchor || !from) this.close();
    else if (!isSame) {
      // Somebody said how much chain is out: the next drop time must not take that back.
      this.state = { ...state, placed: { ...state.placed, from, chain, radiusM } };
      this.render();
    }
  }

  refresh(): void {
    // The review ended by itself.
    if (this.state && !this.flow.review) this.close();
  }

  /** The watch's own position source stays. */
  override setSource(): void {}

  protected clear(): void {
    const { overlay } = this.flow;
    // The playback is reached through the state, so it is closed before the state is dropped.
    this.state?.playback.close();
    this.state = null;
    this.bar.hide();
    overlay.setAnchorMoveViz(null);
    overlay.setMoveTrack(null);
  }
}

const movedWords = (before: LatLon, now: LatLon): string =>
  t("anchorSetup.anchorMoved", { moved: fmtLen(distanceM(before, now)) });

/** A length of time, to a tenth of a second below a minute. */
export function spanWords(ms: number): string {
  if (ms < MINUTE_MS) return t("anchorSetup.spanSeconds", { sec: fixed(ms / 1000, 1) });
  // Rounded to whole seconds before it is split, so the seconds never show 60: 119600 ms becomes
  // 120 s, that is 2 min 00, and 125400 ms becomes 2 min 05.
  const seconds = Math.round(ms / 1000);
  const sec = String(seconds % 60).padStart(2, "0");
  return t("anchorSetup.spanMinutes", { min: Math.floor(seconds / 60), sec });
}

function timeFromTap(at: number, tapT: number): string {
  // Rounded to a tenth of a second first, so 40 ms counts as the tap itself, and -1260 ms becomes
  // 1.3 s before it.
  const apartMs = Math.round((at - tapT) / 100) * 100;
  if (apartMs === 0) return t("anchorSetup.atDropTap");
  const span = spanWords(Math.abs(apartMs));
  return apartMs < 0 ? t("anchorSetup.beforeDropTap", { span }) : t("anchorSetup.afterDropTap", { span });
}

function landingWords({ depthM, rateMps, delayMs, pastLastFix }: Landing): string {
  // Without a depth there is nothing to reckon the sinking from, so that is told first; the
  // missing pay-out rate comes next, and only with both is the delay shown.
  if (depthM === null) return t("anchorSetup.depthUnknown");
  if (rateMps === null) return t("anchorSetup.payOutUnknown");
  const sec = fixed(delayMs / 1000, 1);
  return t(pastLastFix ? "anchorSetup.landsAfterDropTrackEnds" : "anchorSetup.landsAfterDrop", { sec });
}
