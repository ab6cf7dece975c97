// Sets an anchor that was dropped some minutes ago: asks when it went down, then when the boat had backed down on it.

import { FIX_GAP_MS, fixAt, type TimedFix } from "../../../../src/anchoring/anchorLanding.ts";
import type { DropDepth } from "../../../../src/anchoring/anchorPlacement.ts";
import type { BowTrack } from "../../../../src/anchoring/bowTrack.ts";
import { watchedChain } from "../../../../src/anchoring/chainReach.ts";
import { RECENT_MS, recentAudioWindow, suggestDropBack } from "../../../../src/anchoring/recentDrop.ts";
import {
  DEPTH_MARGIN_MS,
  type MeasuredTrack,
  type RecentLanding,
  recentLanding,
  soundingAt,
} from "../../../../src/anchoring/recentLanding.ts";
import { circleRadiusM } from "../../../../src/anchoring/rodeReach.ts";
import { speedProfile } from "../../../../src/anchoring/speedProfile.ts";
import { distanceM, type LatLon, localDestination } from "../../../../src/geo.ts";
import { t } from "../../../../src/i18n/index.ts";
import { clamp } from "../../../../src/numbers.ts";
import type { DepthObservation } from "../../../../src/track/observationSeries.ts";
import { fmtLen } from "../../../../src/units.ts";
import { SELF_SOURCE } from "../../../../src/watch/anchor/anchorSource.ts";
import { gpsAntennaPositionSet } from "../../../../src/watch/anchor/hullStations.ts";
import { logAlarmRow } from "../../../../storage/alarmLog/alarmLog.ts";
import type { ChartCircle } from "../../../model/anchor/placingPicture.ts";
import type { AudioTimeline } from "../../../model/dropAudio/audioTimeline.ts";
import { MEASURE_MAX_M, type SourceOption } from "../../../model/position/anchoringFix.ts";
import { type FromBowSettings, FromBowSliders } from "../../anchorConsole/fromBowSliders.ts";
import { radiusWords } from "../../anchorConsole/radiusControl.ts";
import { PositionSourceChip } from "../../anchorConsole/sourcePicker.ts";
import { type DropTimeInfo, DropTimePicker } from "../../anchorPanels/dropTime/dropTimePicker.ts";
import type { FlowContext } from "../anchoringState.ts";
import { ChartBarScreen } from "../chartBarScreen.ts";
import { BOAT } from "../measureSource.ts";
import { spanWords } from "./adjustDropTime.ts";
import { Playback } from "./playback.ts";

/**
 * Whose positions the two moments are judged by: this device's own or the boat's.
 */
type Measure = "self" | "boat";
/**
 * The drop is asked for first; the backing down is then looked for only from that moment on.
 */
type Phase = "drop" | "backdown";

const SOURCES = { self: SELF_SOURCE, boat: BOAT } as const;
/**
 * The chart is framed on the track from this long before the drop.
 */
const BEFORE_DROP_MS = 60_000;
const SETTLE_PASSES = 8;
const MOST_ZOOM = 19;
const MARGIN_PX = 48;
/** A boat that lies no further back has not backed down. */
const LEAST_BACK_M = 1;
/** While the anchor still sinks, the track is read again so often. */
const SINKING_MS = 2000;

export interface RecentAnchorHost {
  /** What this device and the boat's bow did in the last minutes. */
  tracks(from: number, to: number): Promise<{ readonly own: readonly TimedFix[]; readonly boat: BowTrack }>;
  depths(from: number, to: number): Promise<readonly DepthObservation[]>;
  /** The charted depth there, with the tide; a newer question takes the place of an older one. */
  chartDepthAt(at: LatLon, hear: (depthM: number | null) => void): void;
  /**
   * The caller owns the timeline that it gets and has to close it.
   */
  sound(now: number): AudioTimeline;
  recordsSound(): boolean;
  whyNoSound(at: number): string;
  readonly fromBow: FromBowSettings;
  /** Where nothing was recorded. */
  placeOnChart(at: LatLon | null): void;
}

/**
 * Replaced as a whole at each change, and the times keep the order t0, dropT, backT, t1, where
 * neighbours may be equal. moveTo() and setPhase() rely on that order and keep it.
 */
interface AlreadySetState {
  readonly playback: Playback;
  readonly ownFixes: readonly TimedFix[];
  readonly boat: BowTrack;
  readonly measure: Measure;
  readonly phase: Phase;
  readonly dropT: number;
  readonly backT: number;
  /**
   * Set once the user or the playing sound has moved the drop time. From then on a change of the
   * position source no longer replaces it with a new suggestion.
   */
  readonly dropPicked: boolean;
  /**
   * Until this is set, backT just goes along with dropT.
   */
  readonly backPicked: boolean;
  readonly t0: number;
  readonly t1: number;
  readonly recordedDepths: readonly DepthObservation[];
  /** The last place at which the chart was asked for its depth. */
  readonly chartAt: { readonly fix: LatLon; readonly depthM: number | null } | null;
}

export class AlreadySetAnchor extends ChartBarScreen<DropTimePicker> {
  readonly name = "already-set";
  private readonly host: RecentAnchorHost;
  private readonly fromBow: FromBowSliders;
  private readonly chip = new PositionSourceChip(
    (source) => this.setMeasure(source.kind === "boat" ? "boat" : "self"),
    true,
  );
  /**
   * Null while the screen is closed, and also while it is folded away: the fold step then holds
   * the state.
   */
  private state: AlreadySetState | null = null;
  /** The last asking to open. */
  private opening = 0;
  /**
   * The timer of readOn(). It stays set until the reading is over, so that readings never overlap.
   */
  private sinking: ReturnType<typeof setTimeout> | undefined;

  constructor(flow: FlowContext, host: RecentAnchorHost) {
    const picker = new DropTimePicker({
      onCursor: (at) => this.pick(at, true),
      onPlay: () => this.state?.playback.toggle(this.cursor),
      // One button serves both phases: it goes on from the drop to the backing down, and there it
      // sets the anchor.
      onUse: () => (this.state?.phase === "drop" ? this.setPhase("backdown") : this.setAnchor()),
      onUndo: () => {},
      onBack: () => this.setPhase("drop"),
      onAlt: () => this.placeInstead(),
      // Cancel uses close(), which throws the findings away, whereas leave() folds them so that
      // they can be taken up again.
      onCancel: () => this.close(),
    });
    super(flow, picker);
    this.host = host;
    // The setting is passed on as before, but each change also renders anew, since the distance
    // from the bow shifts where the anchor is found.
    this.fromBow = new FromBowSliders({
      ...host.fromBow,
      set: (kind, metres) => {
        host.fromBow.set(kind, metres);
        this.render();
      },
    });
  }

  get title(): string {
    return t("anchorConsole.alreadyDown");
  }

  // Opening ------------------------------------------------------------------------------------------------------------

  async enter(): Promise<void> {
    const { flow, host } = this;
    // A step folded away earlier still holds an open playback, so it is given up before a new
    // search begins.
    flow.discardFolded();
    this.close();
    if (flow.mode !== "chart" || flow.watch.armed) return;
    // Each asking gets its own number. After the wait an older one sees that the number has
    // changed and stops, so two quick calls can't both open the screen.
    this.opening += 1;
    const { opening } = this;
    const now = Date.now();
    // A failed reading is logged and gives null, which leads to placing the anchor on the chart,
    // just as when too few positions were kept.
    const tracks = await host.tracks(now - RECENT_MS, now).catch((error) => {
      console.warn("recent positions: not read", error);
      return null;
    });
    // While the tracks were read, the mode may have changed, an anchor may have been set or
    // another screen may have put its circle on the chart.
    if (opening !== this.opening || flow.mode !== "chart" || flow.watch.armed || flow.screenCircle) return;
    const timeline = host.sound(now);
    // When show() answers false, no playback has taken over the timeline, so it is closed here.
    if (!tracks || !this.show(tracks.own, tracks.boat, timeline, now)) {
      timeline.close();
      host.placeOnChart(null);
    }
  }

  /** Answers whether there is anything to look at. */
  private show(own: readonly TimedFix[], boat: BowTrack, timeline: AudioTimeline, now: number): boolean {
    const { flow, host, bar } = this;
    const all = [...own, ...boat.fixes].sort((a, b) => a.t - b.t);
    // The window comes from the sound and the fixes together where there is one. Otherwise it runs
    // from the first fix to the last, which is why the two tracks are merged in order of time.
    const window = recentAudioWindow(timeline.spans, all, now) ?? { t0: all[0]?.t ?? now, t1: all.at(-1)?.t ?? now };
    const { t0, t1 } = window;
    const ownFixes = fineFixes(own, t0, t1);
    const boatTrack = { ...boat, fixes: fineFixes(boat.fixes, t0, t1) };
    const measure = this.bestMeasure(ownFixes, boatTrack.fixes);
    // Has to return before the playback is made, because the caller closes the timeline after a
    // false.
    if (measure === null) return false;
    flow.source = flow.heardSource();
    const playback = new Playback(timeline, bar, (at) => {
      bar.setCursor(at);
      this.pick(at, false);
    });
    const fixes = measure === "boat" ? boatTrack.fixes : ownFixes;
    // The suggestion may lie outside the window, so it is drawn to the nearer end. The backing
    // down starts at the same moment, as nobody has chosen it yet.
    const dropT = clamp(this.suggested(fixes, measure, boatTrack, now), t0, t1);
    this.state = {
      ...{ playback, ownFixes, boat: boatTrack, measure, phase: "drop", dropT, backT: dropT, t0, t1 },
      ...{ dropPicked: false, backPicked: false, recordedDepths: [], chartAt: null },
    };
    bar.setAudioWhy((at) => host.whyNoSound(at), !host.recordsSound());
    bar.setApplied(null);
    this.showAll();
    // Neither the depths nor the envelopes are waited for: the bar opens at once and is drawn
    // again when they arrive.
    void this.readDepths(playback, t0, t1);
    void timeline.envelopes(() => this.setRange());
    return true;
  }

  /** Opens the bar with all that it and the chart show; also after it was folded away. */
  private showAll(): void {
    const { state, bar, flow } = this;
    if (!state) return;
    bar.show();
    this.open();
    this.showTrack();
    this.setRange();
    this.setPhase(state.phase);
    // The chart must not run after the boat while the user looks at the track; clear() gives the
    // following back.
    if (flow.follow.mode !== "free") flow.follow.setMode("free");
    void this.frame();
  }

  private bestMeasure(own: readonly TimedFix[], boat: readonly TimedFix[]): Measure | null {
    const [hasOwn, hasBoat] = [own.length > 1, boat.length > 1];
    // The boat's track comes first if the place of its antenna is set, or if this device has no
    // track of its own. With both tracks and an unknown antenna place the device's own is taken. A
    // track needs at least two fixes.
    if (hasBoat && (gpsAntennaPositionSet(this.flow.host.params()) || !hasOwn)) return "boat";
    return hasOwn ? "self" : null;
  }

  private suggested(fixes: readonly TimedFix[], measure: Measure, boat: BowTrack, now: number): number {
    // The boat's track brings its distance from the bow with it; for this device it is the one
    // that the flow keeps for the drop.
    const fromBowM = measure === "boat" ? boat.fromBowM : this.flow.fromBowM(SELF_SOURCE, "drop");
    return suggestDropBack(fixes, now, { fromBowM, maxRodeM: this.flow.host.params().maxRode }).dropT;
  }

  /** The moments to choose from stay: what is new is where she was when the anchor landed. */
  private readOn(): void {
    // render() calls this each time it finds the anchor still sinking, so a reading that is
    // already under way has to be enough.
    if (this.sinking !== undefined) return;
    this.sinking = setTimeout(async () => {
      const now = Date.now();
      const tracks = await this.host.tracks(now - RECENT_MS, now).catch(() => null);
      // Cleared only after the reading, and before render(), which may then start the next round.
      // So it goes on every SINKING_MS, even after a failed reading, until the anchor has landed
      // or the screen is closed.
      this.sinking = undefined;
      // Taken after the wait: the user may have moved the times meanwhile, and an older copy would
      // undo that.
      const { state } = this;
      if (!state) return;
      if (tracks) {
        const { own, boat } = tracks;
        // The fixes now reach up to the present, past t1, while t1 itself stays as it was.
        const boatTrack = { ...boat, fixes: fineFixes(boat.fixes, state.t0, now) };
        this.state = { ...state, ownFixes: fineFixes(own, state.t0, now), boat: boatTrack };
      }
      this.render();
    }, SINKING_MS);
  }

  private async readDepths(playback: Playback, t0: number, t1: number): Promise<void> {
    // Reads a margin on both sides, so that a sounding just before or after the window can still
    // be used.
    const [from, to] = [t0 - DEPTH_MARGIN_MS, t1 + DEPTH_MARGIN_MS];
    try {
      const recordedDepths = await this.host.depths(from, to);
      // The playback stands for this opening: if the screen was closed or opened anew meanwhile,
      // the depths belong to another search and are dropped.
      if (this.state?.playback !== playback) return;
      this.state = { ...this.state, recordedDepths };
      this.render();
    } catch (error) {
      const message = error instanceof Error ? error.message : String(error);
      const result = "already-set-depth-read-error";
      // A failed reading is only logged. The recorded depths stay empty, and depthAt() then goes
      // by the chart.
      logAlarmRow("track-observations", "web-ui", { result, from, to, message });
    }
  }

  // The two moments ----------------------------------------------------------------------------------------------------

  private get cursor(): number {
    // The moment that the current phase is about, and 0 without a state.
    const { phase, dropT = 0, backT = 0 } = this.state ?? {};
    return phase === "backdown" ? backT : dropT;
  }

  private get fixes(): readonly TimedFix[] {
    const { measure, boat, ownFixes = [] } = this.state ?? {};
    return measure === "boat" ? (boat?.fixes ?? []) : ownFixes;
  }

  private setPhase(phase: Phase): void {
    const { state, bar } = this;
    if (!state) return;
    const { dropT, backT, backPicked, measure, playback } = state;
    const isBack = phase === "backdown";
    // Without a choice of its own, or with one that now lies before the drop, the backing down
    // begins at the drop. Coming back to it with a later choice keeps that choice.
    this.state = { ...state, phase, backT: isBack && (!backPicked || backT < dropT) ? dropT : backT };
    this.ask(isBack);
    this.fromBow.show([isBack ? "set" : "drop"]);
    // The sliders tell how far this device is from the bow, which says nothing about the boat's
    // track.
    bar.setOffset(measure === "self" ? this.fromBow.root : null);
    // Comes after the new phase is stored, because the range begins at the drop once the backing
    // down is asked for.
    this.setRange();
    this.showMeasures();
    bar.setCursor(this.cursor);
    playback.seek(this.cursor);
    this.render();
  }

  private ask(isBack: boolean): void {
    const { bar } = this;
    if (isBack) bar.setCopy(t("anchorSetup.backedDownAsk"), t("anchorConsole.modeSetting"));
    else bar.setCopy(t("anchorSetup.dropStartAsk"), t("anchorSetup.next"), t("anchorTools.cancel"));
    bar.setBack(isBack ? t("anchorTools.back") : null);
    bar.setAlt(isBack ? null : t("anchorSetup.placeOnChartInstead"));
  }

  protected override reword(): void {
    this.ask(this.state?.phase === "backdown");
    this.render();
  }

  private setMeasure(measure: Measure): void {
    const { state, flow, bar } = this;
    // The source can be changed only while the drop is asked for: the backing down is measured on
    // the same track as the drop.
    if (state?.phase !== "drop" || measure === state.measure) return;
    const fixes = measure === "boat" ? state.boat.fixes : state.ownFixes;
    if (fixes.length < 2) return;
    this.state = { ...state, measure };
    this.showTrack();
    this.showMeasures();
    bar.setOffset(measure === "self" ? this.fromBow.root : null);
    // A drop time that was picked stays and is only judged anew on the other track. One that was
    // merely suggested is replaced by the suggestion for that track, and still does not count as
    // picked.
    if (state.dropPicked) this.render();
    else this.moveTo(this.suggested(fixes, measure, state.boat, Date.now()), false);
    flow.syncScreens();
  }

  /** `byUser`: not by the sound that plays. */
  private pick(at: number, byUser: boolean): void {
    const { state } = this;
    if (!state) return;
    // When the sound itself reports its progress there is nothing to seek.
    if (byUser) state.playback.seek(at);
    this.moveTo(at, true);
  }

  private moveTo(wanted: number, isPick: boolean): void {
    const { state, bar, flow } = this;
    if (!state) return;
    const { phase, t0, t1, dropT, backT, backPicked, dropPicked } = state;
    if (phase === "drop") {
      const next = clamp(wanted, t0, t1);
      // A chosen backing down stays only if it is later than the new drop. With backT at 300, a
      // drop at 200 keeps it, and a drop at 400 takes it along to 400.
      const back = backPicked && backT > next ? backT : next;
      this.state = { ...state, dropT: next, backT: back, dropPicked: dropPicked || isPick };
    } else {
      const next = clamp(wanted, dropT, t1);
      // A time that changes nothing is not a choice: one before the drop is drawn up to dropT, and
      // if backT is already there, backPicked stays false.
      if (next !== backT) this.state = { ...state, backT: next, backPicked: true };
    }
    bar.setCursor(this.cursor);
    this.render();
    const fix = fixAt(this.fixes, this.cursor);
    // Taken from the new state, so the chart shows where the boat was at the chosen moment, along
    // with the circle if there is one.
    if (fix) flow.keepInOpenChart(fix, this.circle()?.centre);
  }

  // What it found ------------------------------------------------------------------------------------------------------

  private depthAt(drop: TimedFix): DropDepth | null {
    // Takes a recorded sounding first and asks the chart only where there is none. The chart
    // answers later, so the first call for a place gives null and the answer brings a new
    // render().
    const { state } = this;
    if (!state) return null;
    const sounded = soundingAt(state.recordedDepths, drop.t);
    if (sounded) return sounded;
    const { lat, lon } = drop;
    const isAsked = state.chartAt?.fix.lat === lat && state.chartAt.fix.lon === lon;
    // The place was asked about already. Null here means that the answer is still to come or that
    // the chart has no depth there; neither leads to a second question.
    if (isAsked) return state.chartAt.depthM === null ? null : { depthM: state.chartAt.depthM, from: "chart" };
    const fix = { lat, lon };
    // Stored before the question goes out, so that a render() in between doesn't ask again. As
    // this happens inside find(), a state taken before that call may be out of date after it.
    this.state = { ...state, chartAt: { fix, depthM: null } };
    this.host.chartDepthAt(fix, (depthM) => {
      // Compares the object itself, not its coordinates, so only the answer to the latest question
      // is taken.
      if (this.state?.chartAt?.fix !== fix) return;
      this.state = { ...this.state, chartAt: { fix, depthM } };
      this.render();
    });
    return null;
  }

  /**
   * Reckons the landing and the placement anew from the given state at each call; the result is
   * not kept anywhere.
   */
  private find(state: AlreadySetState): RecentLanding {
    const { flow } = this;
    const { measure, boat, ownFixes } = state;
    const fromBowM = (step: "drop" | "set") => flow.fromBowM(SELF_SOURCE, step);
    // The boat's track has one distance from the bow for both moments and knows its own gaps. This
    // device may have been carried about, so it has one for the drop and one for the setting, and
    // its track reports no gaps.
    const track: MeasuredTrack =
      measure === "boat"
        ? { ...boat, fromBowM: { drop: boat.fromBowM, set: boat.fromBowM } }
        : { fixes: ownFixes, gap: () => null, fromBowM: { drop: fromBowM("drop"), set: fromBowM("set") } };
    return recentLanding(track, state, flow.host.params(), (drop) => this.depthAt(drop));
  }

  private render(): void {
    const { state, flow, bar, fixes, cursor } = this;
    if (!state) return;
    const at = fixAt(fixes, cursor);
    const found = this.find(state);
    // The landing still lies ahead, so the tracks are read again a little later.
    if (!found.ok && found.missing === "sinking") this.readOn();
    const isBack = state.phase === "backdown";
    // A place for the anchor is shown only in the second phase; while the drop is asked for, the
    // circle's radius is the one for no chain at all.
    const placed = isBack && found.ok ? found.placed : null;
    flow.overlay.setAnchorMoveViz({
      ...{ candidate: placed?.anchor ?? null, radiusM: placed?.radius ?? circleRadiusM(0, flow.host.params()) },
      ...{ origin: null, boat: at, at, beyondRode: false },
    });
    this.showMarks();
    bar.setInfo(isBack ? this.backInfo(found) : dropInfo(at, cursor));
  }

  private backInfo(found: RecentLanding): DropTimeInfo {
    const { state, fixes } = this;
    const [drop, back] = [fixAt(fixes, state?.dropT ?? 0), fixAt(fixes, state?.backT ?? 0)];
    const backM = drop && back ? distanceM(drop, back) : 0;
    // Below LEAST_BACK_M the words are left out: 0.6 m back shows nothing, 12 m is told. It is
    // only a text and does not decide whether the anchor can be set.
    const rel = backM >= LEAST_BACK_M ? t("anchorSetup.backFromDrop", { dist: fmtLen(backM) }) : "";
    if (!found.ok) return { rel, outcome: missingWords(found), tone: "bad", canUse: false };
    const { radius, chain } = found.placed;
    const outcome = t("anchorSetup.setPutsAnchor", { radius: radiusWords(radius) });
    // A chain of length 0 is not mentioned.
    const drawn = chain.m > 0 ? { chain: t("anchorConsole.chainDrawn", { len: fmtLen(chain.m, 0) }) } : {};
    return { ...drawn, rel, outcome, tone: "ok", canUse: true };
  }

  private showMarks(): void {
    const { state, bar } = this;
    if (!state) return;
    const { phase, dropT, backT } = state;
    const drop = { t: dropT, tone: "amber", label: t("anchorSetup.dropMark") } as const;
    const back = { t: backT, tone: "accent", label: t("anchorConsole.fromBowSet") } as const;
    // The second mark comes only when it lies later than the first, so the two never cover each
    // other.
    bar.setMarks(phase === "backdown" && backT > dropT ? [drop, back] : [drop]);
  }

  private showTrack(): void {
    const { fixes, bar, flow } = this;
    bar.setSpeedProfile(speedProfile(fixes));
    flow.overlay.setMoveTrack(fixes.map(({ lat, lon }) => [lon, lat] as const));
  }

  /** What is decoded later may reach further than was thought. */
  private setRange(): void {
    const { state, bar } = this;
    if (!state) return;
    const { spans } = state.playback.timeline;
    // The range only ever grows. With t0 at 1000 and a first span from 800 it becomes 800; a span
    // from 1200 leaves it at 1000.
    const t0 = Math.min(state.t0, spans[0]?.t0 ?? state.t0);
    const t1 = Math.max(state.t1, spans.at(-1)?.t1 ?? state.t1);
    this.state = { ...state, t0, t1 };
    // Nobody has backed down before the drop.
    bar.setAudio(spans, state.phase === "backdown" ? state.dropT : t0, t1);
  }

  private showMeasures(): void {
    const { state, bar, chip, flow } = this;
    if (!state) return;
    const { remote } = flow.host;
    const { measure, phase, boat, ownFixes } = state;
    const hasBoat = boat.fixes.length > 1;
    // In the second phase the chip only names the source, in line with setMeasure(), which takes
    // no change then.
    if (phase === "backdown") chip.setReadOnly(remote.name(SOURCES[measure]), measure !== "self");
    else {
      const own: SourceOption = {
        ...{ source: SELF_SOURCE, label: remote.name(SELF_SOURCE) },
        ...(ownFixes.length < 2 && { off: t("chart.noOwnPositions") }),
      };
      const isPlaceKnown = gpsAntennaPositionSet(flow.host.params());
      const note = hasBoat && !isPlaceKnown ? t("settings.gpsAntennaNotSet") : null;
      // The boat is offered only with a usable track. This device is always listed, but switched
      // off with a reason when it has fewer than two fixes.
      chip.set([...(hasBoat ? [{ source: BOAT, label: remote.name(BOAT) }] : []), own], SOURCES[measure], note);
    }
    bar.setSource(chip.root);
  }

  // The chart ----------------------------------------------------------------------------------------------------------

  circle(): ChartCircle | null {
    // While the drop is asked for there is no circle, since the anchor's place isn't reckoned for
    // the user yet.
    if (this.state?.phase !== "backdown") return null;
    const found = this.find(this.state);
    return found.ok ? { centre: found.placed.anchor, radius: found.placed.radius } : null;
  }

  private async frame(): Promise<void> {
    const { flow, state } = this;
    // The bar has just changed the room left for the chart, so the layout has to come to rest
    // before the chart is fitted into it. If settling fails, the fitting goes on all the same.
    await flow.layout.settle(SETTLE_PASSES).catch(() => undefined);
    // After the wait the screen may be closed, or open with another search, whose view must not be
    // touched.
    if (!this.isOpen || !this.state || this.state.playback !== state?.playback) return;
    const from = this.state.dropT - BEFORE_DROP_MS;
    const circle = this.circle();
    const boat = flow.boatPlace();
    const points: LatLon[] = [
      ...this.fixes.filter(({ t: at }) => at >= from),
      ...(boat ? [boat] : []),
      ...(circle
        ? [0, 90, 180, 270].map((to) => localDestination(circle.centre.lat, circle.centre.lon, circle.radius, to))
        : []),
    ];
    flow.camera.fit(points, flow.layout.openChartPadding(MARGIN_PX), { maxZoom: MOST_ZOOM, ms: 0 });
    flow.follow.placed();
  }

  // Ends ---------------------------------------------------------------------------------------------------------------

  private setAnchor(): void {
    const { state, flow, fixes } = this;
    const found = state && this.find(state);
    // The button may be pressed when the last reckoning no longer holds, so the landing is found
    // anew and nothing is sent without one.
    if (!state || !found?.ok) return;
    const { set, placed, landed } = found;
    const { anchor, radius, chain } = placed;
    // Nothing of the flow changes before the watch has taken the anchor: after a refusal the
    // screen stays open with both times as chosen.
    if (!flow.watch.drop(anchor, radius, flow.source, watchedChain(chain))) {
      flow.host.say(flow.watch.whyRefused ?? t("anchorSetup.watchRefused"));
      flow.audio.reject();
      return;
    }
    const measure = SOURCES[state.measure];
    flow.dropMeasure = measure;
    // Keeps what the placement was reckoned from, along with the source it was measured by. The
    // fixes were read at the top of this method, before close() empties the state.
    flow.armedFrom = { set, fixes, gapMs: FIX_GAP_MS, anchor, measure };
    const { lat, lon, accuracy: acc } = landed;
    flow.dropPoint = { lat, lon, acc, t: set.dropT, depth: set.depth, fromBowM: set.fromBowA };
    logAlarmRow("anchor-chain", "web-ui", {
      action: "already-set",
      chain: { ...chain },
      backed: placed.backed,
      radiusM: radius,
    });
    // Closes first, so that the flow goes on from a finished screen. With the state gone and the
    // playback closed, there is nothing left to fold away.
    this.close();
    flow.anchorWasSet();
  }

  private placeInstead(): void {
    // Read before close(), which drops the state and the fixes with it. Without a fix at that
    // moment the host gets null.
    const drop = fixAt(this.fixes, this.state?.dropT ?? 0);
    this.close();
    this.host.placeOnChart(drop);
  }

  /** Something else takes the chart, or the user goes back: what was found so far waits. */
  override leave(): void {
    const { state, flow } = this;
    // Taken out before close(), so that clear() finds no state and leaves the playback open. It is
    // only put to rest, because the fold step may need it again.
    this.state = null;
    state?.playback.rest();
    this.close();
    if (!state) return;
    flow.foldStep({
      title: () => this.title,
      resume: () => {
        // Puts back the same state, so phase, both times and what was picked are as the user left
        // them.
        this.state = state;
        this.showAll();
      },
      // Once folded, nobody else holds the playback, so giving up the step has to close it.
      discard: () => state.playback.close(),
    });
  }

  protected override interrupted(): void {
    this.leave();
  }

  /** By which GPS it will be judged is chosen once it is set. */
  override setSource(): void {}

  protected clear(): void {
    const { overlay, follow } = this.flow;
    this.state?.playback.close();
    this.state = null;
    // Makes an enter() that still waits for its tracks give up, so it can't open the screen again
    // after it was closed.
    this.opening += 1;
    this.bar.hide();
    overlay.setAnchorMoveViz(null);
    overlay.setMoveTrack(null);
    follow.giveBack();
  }
}

/**
 * Both ends of the window are included. A fix without an accuracy counts as exact and stays; one
 * less accurate than MEASURE_MAX_M is left out.
 */
const fineFixes = (fixes: readonly TimedFix[], t0: number, t1: number): readonly TimedFix[] =>
  fixes.filter(({ t: at, accuracy }) => at >= t0 && at <= t1 && (accuracy ?? 0) <= MEASURE_MAX_M);

function missingWords(found: Exclude<RecentLanding, { readonly ok: true }>): string {
  if (found.missing === "drop") return t("anchorSetup.noFixAtDrop");
  if (found.missing === "back") return t("anchorSetup.noFixHere");
  // Whatever is neither the drop, the backing down nor a gap between them is told as a missing
  // landing, and that includes an anchor that still sinks.
  if (found.missing !== "between") return t("anchorSetup.noFixAtLanding");
  const { ms, heading } = found.gap;
  return t(heading ? "anchorSetup.noBoatFixFor" : "anchorSetup.noHeadingFor", { span: spanWords(ms) });
}

function dropInfo(at: TimedFix | null, cursor: number): DropTimeInfo {
  if (!at) return { rel: "", outcome: t("anchorSetup.noFixHere"), tone: "bad", canUse: false };
  // A moment slightly ahead of the clock counts as 0 seconds ago. From 60 s on it is told in
  // rounded minutes: 89 s gives 1 minute, 90 s gives 2.
  const ago = Math.max(0, Math.round((Date.now() - cursor) / 1000));
  const rel =
    ago < 60 ? t("anchorSetup.agoSeconds", { sec: ago }) : t("anchorSetup.agoMinutes", { min: Math.round(ago / 60) });
  return { rel, outcome: "", tone: "info", canUse: true };
}
