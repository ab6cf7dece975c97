// The way from "here looks good" to a set anchor: Anchor, Drop, Set, and in the end Raise. The anchor itself, its circle
// and its alarm are the core's.

import { anchorLanding, FIX_GAP_MS } from "../../../src/anchoring/anchorLanding.ts";
import { placeFrom, type SetAnchor, type SetRecord } from "../../../src/anchoring/anchorPlacement.ts";
import { type ReachedAnchor, watchedChain } from "../../../src/anchoring/chainReach.ts";
import type { ArmedFrom } from "../../../src/anchoring/dropPlacement.ts";
import { chainReachM, circleRadiusM } from "../../../src/anchoring/rodeReach.ts";
import { distanceM, type LatLon, parsePlace } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import { isRecord } from "../../../src/json.ts";
import { isSamePlace } from "../../../src/watch/anchor/anchorCircle.ts";
import { type AnchorSource, SELF_SOURCE, sameSource } from "../../../src/watch/anchor/anchorSource.ts";
import type { DragView } from "../../../src/watch/anchor/anchorView.ts";
import { logAlarmRow } from "../../../storage/alarmLog/alarmLog.ts";
import type { AnchoringMode } from "../../model/anchor/anchoringFacts.ts";
import type { ChartCircle } from "../../model/anchor/placingPicture.ts";
import type { AnchoringFix, FixAnswer } from "../../model/position/anchoringFix.ts";
import { AnchorFraming } from "./anchorFraming.ts";
import type {
  AnchoringParts,
  ChainTarget,
  DropPoint,
  FlowContext,
  FoldedStep,
  MeasureStep,
  PlacingScreen,
} from "./anchoringState.ts";
import { AnchorReview } from "./anchorReview.ts";
import { AnchorTask, CONSOLE_TASK } from "./anchorTask.ts";
import { applyChain, chainTarget } from "./chainOutControl.ts";
import { BOAT, fineFix, MeasureSource, placeOf } from "./measureSource.ts";

/** The last raised anchor, which may be set again. */
export interface RaisedAnchor {
  readonly snapshot: unknown;
  sync(): void;
  clear(): void;
}

export class AnchoringFlow implements FlowContext {
  readonly watch: AnchoringParts["watch"];
  readonly console: AnchoringParts["console"];
  readonly overlay: AnchoringParts["overlay"];
  readonly camera: AnchoringParts["camera"];
  readonly layout: AnchoringParts["layout"];
  readonly follow: AnchoringParts["follow"];
  readonly tasks: AnchoringParts["tasks"];
  readonly audio: AnchoringParts["audio"];
  readonly chainOut: AnchoringParts["chainOut"];
  readonly sourceChip: AnchoringParts["sourceChip"];
  readonly measureChip: AnchoringParts["measureChip"];
  readonly host: AnchoringParts["host"];
  private readonly recorder: AnchoringParts["recorder"];

  mode: AnchoringMode = "chart";
  source: AnchorSource = SELF_SOURCE;
  dropMeasure: AnchorSource = SELF_SOURCE;
  dropPoint: DropPoint | null = null;
  chainSet: number | null = null;
  chainAsk: ChainTarget | null = null;
  private placedFrom: ArmedFrom | null = null;

  readonly measure: MeasureSource;
  readonly framing: AnchorFraming;
  private readonly reviewing: AnchorReview;
  private readonly task: AnchorTask;
  private readonly screens: PlacingScreen[] = [];
  private refused: string | null = null;
  private isTied = false;
  /** Where the watch last had the anchor. */
  private shownAt: LatLon | null = null;
  private drawn = "";
  /** What the chart was last asked to show of the watch. */
  private seen = { circle: "", sounds: false };

  constructor(parts: AnchoringParts) {
    this.watch = parts.watch;
    this.console = parts.console;
    this.overlay = parts.overlay;
    this.camera = parts.camera;
    this.layout = parts.layout;
    this.follow = parts.follow;
    this.tasks = parts.tasks;
    this.audio = parts.audio;
    this.chainOut = parts.chainOut;
    this.sourceChip = parts.sourceChip;
    this.measureChip = parts.measureChip;
    this.host = parts.host;
    this.recorder = parts.recorder;
    this.measure = new MeasureSource(this);
    this.framing = new AnchorFraming(this);
    this.reviewing = new AnchorReview(this, this.framing, () => this.task.close());
    this.task = new AnchorTask(
      this,
      () => this.openedScreen,
      () => this.taskLeft(),
    );
    this.watch.onChange((state) => this.watchChanged(state));
    this.tasks.closing.add(() => this.framing.keepCircleInSight());
    this.layout.onFitted(() => this.framing.pageFitted());
  }

  // The main button ----------------------------------------------------------------------------------------------------

  /** The next step. Raising is asked twice by the console, which calls this at the second press. */
  cycle(): void {
    this.closeScreens();
    this.task.forgetFolded();
    if (this.mode === "chart") this.begin();
    else if (this.mode === "anchoring") this.drop();
    else if (this.mode === "setting") this.set();
    else this.watch.raise();
  }

  private begin(): void {
    this.source = this.heardSource();
    this.measure.reset();
    this.setMode("anchoring");
    this.follow.resume();
    this.openTask();
    this.host.observe("anchor-start");
    this.recorder?.start();
  }

  private drop(): void {
    const now = Date.now();
    const source = this.measure.forTap(now);
    const answer = this.measure.measure(source, now);
    if (!answer.ok) {
      if (source.kind === "boat") this.measure.fallBack(answer.error, now);
      else this.host.say(t("anchorTools.warnLine", { text: answer.error }));
      return;
    }
    const { fix } = answer;
    this.measure.follow(now);
    const fromBowM = fix.fromBowM ?? this.fromBowM(source, "drop");
    this.dropPoint = { ...placeOf(fix), acc: fix.accuracy, t: now, depth: this.host.dropDepth(fix), fromBowM };
    this.chainSet = null;
    this.dropMeasure = source;
    this.recorder?.noteTap(now);
    this.logFix("drop", source, fix);
    this.host.observe("anchor-drop", { t: now, anchor: placeOf(fix) });
    this.audio.confirm();
    this.setMode("setting");
    this.follow.resume();
    this.openTask();
  }

  private set(): void {
    const placed = this.placeAnchor();
    if (!placed) return;
    const { anchor, radius, chain, set, backed, rode } = placed;
    const { dropMeasure: measure } = this;
    const answer = this.measure.measure(measure, Date.now());
    if (answer.ok) this.logFix("set", measure, answer.fix);
    logAlarmRow("anchor-chain", "web-ui", { action: "set", chain: { ...chain }, backed, rode, radiusM: radius });
    const fixes = [...this.measure.track];
    if (!this.watch.drop(anchor, radius, this.heardSource(), watchedChain(chain))) {
      // Nobody gets what is sent from here: another tab watches, or no watch runs.
      this.refused = this.watch.whyRefused ?? t("anchorSetup.watchRefused");
      this.show();
      this.audio.reject();
      return;
    }
    this.armedFrom = { set, fixes, gapMs: FIX_GAP_MS, anchor, measure };
    this.anchorWasSet();
  }

  placeAnchor(): ReachedAnchor<SetAnchor> | null {
    const { dropPoint, dropMeasure, mode } = this;
    if (mode !== "setting" || !dropPoint) return null;
    const answer = this.measure.measure(dropMeasure, Date.now());
    const params = this.host.params();
    const { t: tapT, acc, depth } = dropPoint;
    const dropRateMps = params.anchorDropRate;
    const { track } = this.measure;
    const landing = anchorLanding(track, tapT, depth?.depthM ?? null, params.rollerHeight, dropRateMps);
    const a = landing.ok ? landing.landed : { ...dropPoint, accuracy: acc };
    // Without a position she counts as lying where the anchor went down: a watch does not wait for one.
    const b = answer.ok ? answer.fix : a;
    const set: SetRecord = {
      ...{ tapT, dropT: tapT, depth, dropRateMps },
      a: { ...placeOf(a), accuracy: a.accuracy },
      b: { ...placeOf(b), accuracy: b.accuracy },
      fromBowA: dropPoint.fromBowM,
      fromBowB: (answer.ok ? answer.fix.fromBowM : undefined) ?? this.fromBowM(dropMeasure, "set"),
    };
    return placeFrom(set, params, this.chainSet);
  }

  anchorWasSet(): void {
    this.refused = null;
    this.audio.confirm();
    this.setMode("anchored");
    this.enterReview(true);
  }

  /** Ends an anchoring that set nothing. */
  cancel(): void {
    this.closeScreens();
    this.task.forgetFolded();
    if (this.mode === "anchoring" || this.mode === "setting") this.setMode("chart");
  }

  /** Sets the last raised anchor again. */
  restore(undo: RaisedAnchor): void {
    this.discardFolded();
    this.closeScreens();
    const { snapshot } = undo;
    const say = (words: string) => {
      undo.sync();
      this.host.say(words);
    };
    if (!isRecord(snapshot)) say(t("anchorSetup.previousLost"));
    else if (!this.isInReach(snapshot)) say(t("anchorSetup.previousTooFar"));
    else if (!this.watch.restore(snapshot)) this.host.say(this.watch.whyRefused ?? t("anchorSetup.previousLost"));
    else {
      undo.clear();
      this.anchorWasSet();
    }
  }

  /** Whether the boat could lie at that anchor with all her chain out. Where she is not known, the user knows. */
  isInReach({ anchor, sharedAnchor }: { readonly [field: string]: unknown }): boolean {
    const place = parsePlace(sharedAnchor) ?? parsePlace(anchor);
    const boat = this.boatPlace();
    if (!place) return false;
    const params = this.host.params();
    return !boat || distanceM(place, boat) <= circleRadiusM(chainReachM(params.maxRode, 0), params);
  }

  // Modes --------------------------------------------------------------------------------------------------------------

  setMode(mode: AnchoringMode): void {
    const before = this.mode;
    if (before === "anchored" && mode !== "anchored") this.reviewing.end();
    if (mode === "anchored") this.recorder?.end();
    if (mode === "chart") this.recorder?.release();
    this.mode = mode;
    if (mode !== "setting") this.refused = null;
    if (mode === "chart") {
      this.follow.giveBack();
      this.dropPoint = null;
      this.chainSet = null;
      this.task.close();
    }
    if (mode !== "anchored") this.chainAsk = null;
    this.console.show({
      ...{ mode, arming: this.watch.arming },
      ...(mode !== "setting" && { backedM: null, refused: null }),
      // Another answer than that of the Drop step's place is no longer meant.
      ...(mode !== "anchoring" && { preview: null }),
    });
    this.host.modeChanged(mode);
    this.show();
    this.chainOut.refresh();
    this.syncScreens();
  }

  private watchChanged(state: DragView): void {
    const { arming } = this.watch;
    const hasAnchor = state.anchor !== null;
    this.console.show({ arming, watch: state, sources: this.host.remote.options(state.source, false) });
    // A crew device may have set or raised it, or the core may have come back with it.
    if (hasAnchor && this.mode !== "anchored") {
      this.closeScreens();
      this.setMode("anchored");
    } else if (!hasAnchor && this.mode === "anchored" && arming === null) this.setMode("chart");
    this.checkArmedFrom(state.anchor);
    if (!hasAnchor) this.chainAsk = null;
    this.chainOut.refresh();
    for (const screen of this.screens) screen.watchChanged?.(state);
    if ((state.tied !== null) !== this.isTied) {
      this.isTied = state.tied !== null;
      this.task.sync();
    }
    this.keepInSight(state, this.reviewing.watchChanged());
  }

  /**
   * A circle that was changed stays in sight while the panel is open, and a dragging boat for whoever is woken, who
   * silences the alarm first.
   */
  private keepInSight({ anchor, circle, radius, dragging, silenced }: DragView, isFramed: boolean): void {
    const before = this.seen;
    const now = { circle: JSON.stringify([anchor, circle, radius]), sounds: dragging && silenced === null };
    this.seen = now;
    const begins = now.sounds && !before.sounds;
    const isOut = dragging || silenced !== null;
    if (anchor) this.framing.noteSight();
    // Wherever the chart was moved to before the alarm.
    if (begins) this.follow.placed();
    if (isFramed || this.openedScreen) return;
    const isChanged = now.circle !== before.circle && this.task.isShown;
    if (isChanged || begins) this.framing.showWatched();
    // Who looks elsewhere on the chart meanwhile is not called back each second.
    else if (isOut && !this.follow.isTaken && this.framing.isWatchedHidden) this.framing.showWatched();
  }

  get armedFrom(): ArmedFrom | null {
    return this.placedFrom;
  }

  set armedFrom(from: ArmedFrom | null) {
    this.placedFrom = from;
    if (from) this.recorder?.noteSet(from);
  }

  /** An anchor that somebody moved, or raised, can no longer be placed anew from what it was set with. */
  private checkArmedFrom(anchor: LatLon | null): void {
    const { armedFrom, shownAt } = this;
    const isAt = (place: LatLon | null) => anchor !== null && place !== null && isSamePlace(anchor, place);
    this.shownAt = anchor;
    // A correction that was sent from here does not show at once: until then the anchor stays where it was.
    if (armedFrom && this.watch.arming === null && !isAt(armedFrom.anchor) && !isAt(shownAt)) this.armedFrom = null;
  }

  // Screens and the task panel -----------------------------------------------------------------------------------------

  addScreen(screen: PlacingScreen): void {
    this.screens.push(screen);
  }

  private get openedScreen(): PlacingScreen | undefined {
    return this.screens.find(({ isOpen }) => isOpen);
  }

  /** The anchor or its circle is being placed by hand. */
  get isPlacing(): boolean {
    return this.openedScreen !== undefined;
  }

  get screenCircle(): ChartCircle | null {
    return this.openedScreen?.circle?.() ?? null;
  }

  showScreenCircle(): void {
    this.framing.showScreenCircle();
  }

  openScreen(screen: PlacingScreen): void {
    this.host.endHostTask();
    this.closeScreens(screen);
  }

  private closeScreens(but?: PlacingScreen): void {
    for (const screen of this.screens) if (screen !== but && screen.isOpen) screen.close();
  }

  syncScreens(): void {
    const open = this.openedScreen;
    this.sourceChip.set(this.host.remote.options(this.source, false), this.source);
    for (const screen of this.screens) screen.setSource?.(screen === open ? this.sourceChip.root : null);
    this.measure.sync();
    this.task.sync();
  }

  /** The user chose by which GPS the anchor that is being placed shall be judged. */
  chooseSource(source: AnchorSource): void {
    this.source = source;
    this.openedScreen?.refresh?.();
    this.syncScreens();
  }

  openTask(): void {
    this.task.open();
  }

  /** The Anchor button: the console of a set anchor, or the step that is under way. */
  toggleTask(): void {
    if (this.task.isShown) this.tasks.close();
    else if (this.mode === "anchored" && !this.review) this.task.open(CONSOLE_TASK);
    else this.openTask();
  }

  foldStep(step: FoldedStep): void {
    this.task.keep(step);
  }

  /** Goes on with what was put aside. */
  continueFolded(): void {
    this.task.continue();
  }

  discardFolded(): void {
    if (this.task.isFolded) this.cancel();
  }

  private taskLeft(): void {
    if (this.review) this.reviewing.end();
    else this.task.fold();
    this.framing.frameFolded();
  }

  // The review ---------------------------------------------------------------------------------------------------------

  get review(): boolean {
    return this.reviewing.isOn;
  }

  enterReview(frame: boolean): void {
    this.reviewing.enter(frame);
  }

  touchReview(): void {
    this.reviewing.touch();
  }

  keepInOpenChart(point: LatLon, other: LatLon | null = null): void {
    this.framing.keepInOpenChart(point, other);
  }

  // Positions ----------------------------------------------------------------------------------------------------------

  fix(source = this.source, now = Date.now()): FixAnswer {
    return this.measure.fix(source, now);
  }

  logFix(step: MeasureStep, source: AnchorSource, fix: AnchoringFix): void {
    this.measure.log(step, source, fix);
  }

  fromBowM(source: AnchorSource, step: "drop" | "set"): number {
    return this.measure.fromBowM(source, step);
  }

  heardSource(): AnchorSource {
    const { source } = this.watch.state;
    const sources = [source, BOAT, SELF_SOURCE];
    const isFine = (other: AnchorSource) => fineFix(this.fix(other)).ok;
    return sources.find(isFine) ?? sources.find((other) => this.fix(other).ok) ?? source;
  }

  /** A crew's anchor came with no choice of a GPS, and this device may have none. */
  switchAlarm(on: boolean): void {
    const source = this.heardSource();
    if (on && !sameSource(source, this.watch.state.source)) this.watch.setSource(source);
    this.watch.setAlarm(on);
  }

  boatPlace(): LatLon | null {
    const answer = this.fix(this.watch.armed ? this.watch.state.source : this.source);
    return answer.ok ? placeOf(answer.fix) : this.host.lastFix();
  }

  /** The boat's settings changed, or this device's place on board. */
  paramsChanged(): void {
    this.placeFromOffsets();
    this.positionsChanged();
    this.chainOut.refresh();
    this.measure.sync();
  }

  /** A fresh anchor that this device measured lies elsewhere once its distances from the bow are corrected. */
  private placeFromOffsets(): void {
    const { armedFrom, review } = this;
    if (!review || armedFrom?.measure.kind !== "self") return;
    const { set } = armedFrom;
    const [fromBowA, fromBowB] = [this.fromBowM(SELF_SOURCE, "drop"), this.fromBowM(SELF_SOURCE, "set")];
    if (fromBowA === set.fromBowA && fromBowB === set.fromBowB) return;
    this.armedFrom = { ...armedFrom, set: { ...set, fromBowA, fromBowB } };
    const { chain } = this.watch.state;
    const target = chain && chainTarget(this, chain);
    if (target) applyChain(this, target);
  }

  /** To be called with each new position of a source. Answers whether the chart shows something else. */
  positionsChanged(now = Date.now()): boolean {
    this.openedScreen?.refresh?.();
    if (this.mode !== "anchoring" && this.mode !== "setting") return false;
    this.measure.follow(now);
    if (this.mode === "anchoring") this.measure.sync(now);
    return this.show();
  }

  /** Draws where the boat would swing while she backs down. Before the drop the chart does, in its verdict's colour. */
  private show(): boolean {
    if (this.openedScreen) return false;
    const isSetting = this.mode === "setting";
    const boat = isSetting ? this.boatPlace() : null;
    const circle = isSetting ? this.framing.backingDownCircle() : null;
    if (isSetting) {
      this.console.show({ backedM: this.placeAnchor()?.backed ?? null, refused: this.refused });
      this.chainOut.refresh();
    }
    const drawn = circle ? JSON.stringify([circle, boat]) : "";
    if (drawn === this.drawn) return false;
    this.drawn = drawn;
    this.overlay.setAnchorMoveViz(
      circle && { candidate: circle.centre, radiusM: circle.radius, origin: null, boat, beyondRode: false },
    );
    return true;
  }
}
