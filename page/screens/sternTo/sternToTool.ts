// Guides a boat back to a quay with her anchor ahead: plans the berth from two taps, and calls the drop aloud.

import { rollerOverGroundM } from "../../../src/anchoring/rodeReach.ts";
import { ApproachVelocity } from "../../../src/anchoring/sternTo/approachVelocity.ts";
import { DepthBlend } from "../../../src/anchoring/sternTo/depthBlend.ts";
import { COUNTDOWN_WORDS, DropCountdown } from "../../../src/anchoring/sternTo/dropCountdown.ts";
import { FixCadence } from "../../../src/anchoring/sternTo/fixCadence.ts";
import {
  type QuayLine,
  type SternToGhost,
  type SternToPlan,
  sternToGhost,
} from "../../../src/anchoring/sternTo/quayFrame.ts";
import { berthOf, bowOf, isBowFirst, offLineM, sternOffLineM } from "../../../src/anchoring/sternTo/sternBerth.ts";
import { LEAST_TOWARD, type SpeechCheck, sternToReadiness } from "../../../src/anchoring/sternTo/sternToReadiness.ts";
import type { LatLon } from "../../../src/geo.ts";
import { hullBeamM } from "../../../src/hullBeam.ts";
import { num, say, t } from "../../../src/i18n/index.ts";
import { isPositiveNumber, round } from "../../../src/numbers.ts";
import { hullLoaM } from "../../../src/settings/boatParams.ts";
import { fmtLen, fmtLen0, fmtSpeed } from "../../../src/units.ts";
import { type AnchorSource, sameSource } from "../../../src/watch/anchor/anchorSource.ts";
import type { DragView } from "../../../src/watch/anchor/anchorView.ts";
import type { FlowContext } from "../anchoring/anchoringState.ts";
import { ChartBarScreen } from "../anchoring/chartBarScreen.ts";
import { BOAT } from "../anchoring/measureSource.ts";
import { type SternToFacts, SternToPanel } from "./sternToPanel.ts";

/**
 * The countdown moves on only when a tick runs, so this is also about how late a word can come.
 */
const TICK_MS = 250;
/** Of 1/20,000 of a degree each way. */
const CELLS_PER_DEG = 20_000;
const DEPTH_HELD_MS = 60_000;
/**
 * Serves twice: a null depth is believed for this long, and a cell whose answer is still awaited
 * is not asked about again sooner.
 */
const RETRY_MS = 3000;
/** A call that begins meanwhile takes the voice away, and gives it back. */
const SPEECH_CHECK_MS = 5000;
const FRAME_MARGIN_PX = 40;
const MOST_ZOOM = 19;
/** Faster than this the words and the chain come too late, metres a second. */
const MOST_TOWARD = 1.5;
const DROP_SHOWN_MS = 5000;
/** So far beyond the point of the drop nothing is called any more, metres. */
const PAST_M = 1;
/**
 * Stands until a depth is known and proposeChain() puts a better length in its place.
 */
const FIRST_CHAIN_M = 30;
const FIRST_STERN_M = 2;
/** Below this a new proposal is not worth a new picture. */
const CHAIN_STEP_M = 2;

export type ImageryChoice = "none" | "land" | "all";

/**
 * What the tool needs of chart, instruments and voice. Imagery, structures, line tool, picture and
 * wakefulness are borrowed: start(), lendLine() and draw() take them, and clear() gives them back.
 */
export interface SternToHost {
  /** The line that stands on the chart already. */
  placedLine(): QuayLine | null;
  imagery(): ImageryChoice;
  setImagery(choice: ImageryChoice): void;
  hideStructures(on: boolean): void;
  /** The plan on the chart. */
  viz(picture: SternPicture | null): void;
  /** Shows the quay's line, whose ends can be dragged. */
  lineTool(line: QuayLine, moved: (line: QuayLine) => void): void;
  endLineTool(): void;
  /** The charted depth, with the tide there. */
  probeDepth(at: LatLon, hear: (depthM: number | null) => void): void;
  /** Under the boat, metres. */
  sounderM(): number | null;
  chartDepthM(): number | null;
  /** Degrees true, of the boat's compass; null while none is heard. */
  headingDeg(): number | null;
  /** Answers whether anything was said. `heard` runs once it is. */
  speak(words: string, heard?: () => void): void;
  speechCheck(): Promise<SpeechCheck>;
  /** Nobody touches the screen while she backs in: a dark page would not call. */
  keepAwake(on: boolean): void;
  help(): void;
}

/**
 * Taps are filled only while there is no line, so the same points never stand in both. draw()
 * compares pictures as JSON, so a new field must survive JSON.stringify to be noticed.
 */
interface SternPicture {
  readonly taps: readonly LatLon[];
  readonly line: readonly LatLon[] | null;
  readonly ghost: SternToGhost | null;
}

/**
 * What one tick knows of the boat's way to the quay. Test `error` first: with an error there are
 * no distances at all. `held` is milder, since the last numbers stay for the panel but no longer
 * time a drop.
 */
type Approach =
  | { readonly error: string; readonly assure: string }
  | {
      readonly error: null;
      readonly bow: LatLon;
      /**
       * Metres from the quay's line to the bow, carried forward by the age of the fix; below zero
       * she is across the line.
       */
      readonly bowM: number;
      readonly sternM: number;
      /** Metres a second; null while nobody can tell. */
      readonly toward: number | null;
      readonly bowFirst: boolean;
      /** Nobody knows her heading: she counts as square to the quay. */
      readonly square: boolean;
      /** The source has stopped. */
      readonly held: string | null;
    };

/**
 * A null depth is an answer too, that the chart has none here; a cell not yet answered has no
 * entry in the map.
 */
interface CellDepth {
  readonly depthM: number | null;
  readonly at: number;
}

/**
 * Two taps make a line, and line, boat's side, stern gap and chain make a plan. From then on
 * tick() runs four times a second: it finds the depth at the planned anchor, judges the boat's
 * approach, works out the seconds to the drop and feeds them to the countdown, whose words are
 * spoken and shown. tie() turns the berth into an anchor watch. Input from the panel goes through
 * change(), so its effect shows without waiting for the timer.
 */
export class SternToTool extends ChartBarScreen<SternToPanel> {
  readonly name = "stern-to";
  private readonly host: SternToHost;
  private taps: readonly LatLon[] = [];
  /**
   * A place of the boat that tells on which side of the line she lies; null until one is known.
   */
  private boatSide: LatLon | null = null;
  private sternM = FIRST_STERN_M;
  private chainM = FIRST_CHAIN_M;
  /**
   * True while the user has set no length; only then may the depth change the chain.
   */
  private chainFromChart = true;
  private cover: ImageryChoice = "none";
  private timer: ReturnType<typeof setInterval> | undefined;
  private vizKey = "";
  private readonly depths = new Map<string, CellDepth>();
  private readonly asked = new Map<string, number>();
  private readonly dropDepth = new DepthBlend();
  private readonly velocity = new ApproachVelocity();
  private readonly cadence = new FixCadence();
  private cadenceOf: AnchorSource | null = null;
  private readonly countdown = new DropCountdown();
  /**
   * Where the bow was when "drop" was called. tie() prefers it to the planned anchor, which the
   * boat may have missed.
   */
  private dropAt: LatLon | null = null;
  /** The last word of the countdown, and when it was said. */
  private called = { words: "", at: 0 };
  private refusal: string | null = null;
  private speech: SpeechCheck = { state: "ready", why: "" };
  private speechAskedAt = 0;

  constructor(flow: FlowContext, host: SternToHost) {
    // These arrows use `this` before super() has run, which works because they are called on a
    // press. The panel must not call one while it is being built.
    const panel = new SternToPanel({
      onSternM: (metres) => this.change(() => (this.sternM = metres)),
      onChainM: (metres) =>
        this.change(() => {
          this.chainM = metres;
          this.chainFromChart = false;
        }),
      onRedo: () => this.redo(),
      onTied: () => this.tie(),
      onTest: () => this.testCall(),
      onCancel: () => this.close(),
      onHelp: () => host.help(),
    });
    super(flow, panel);
    this.host = host;
  }

  get title(): string {
    return t("anchorTools.sternTo");
  }

  start(): void {
    const { flow, host } = this;
    // A second run while open would save "all" as the imagery to restore, and lose hold of the
    // first timer.
    if (this.isOpen) return;
    // Opening ends a measurement, and with it the line.
    const placed = host.placedLine();
    flow.discardFolded();
    // Hers is where she is, whatever this device does aboard, and has her heading.
    flow.source = flow.host.boatGps(Date.now()).ok ? BOAT : flow.heardSource();
    // Read before setImagery("all") below, or closing would restore the tool's own choice.
    this.cover = host.imagery();
    this.refusal = null;
    this.boatSide = flow.boatPlace();
    this.taps = placed ? [placed.a, placed.b] : [];
    this.open();
    host.setImagery("all");
    host.hideStructures(true);
    host.keepAwake(true);
    this.timer = setInterval(() => this.tick(), TICK_MS);
    void this.checkSpeech();
    this.lendLine();
    this.tick();
    this.frame();
  }

  // The quay -----------------------------------------------------------------------------------------------------------

  get takesTaps(): boolean {
    return this.isOpen && this.taps.length < 2;
  }

  tap(at: LatLon): void {
    if (!this.takesTaps) return;
    this.taps = [...this.taps, at];
    // Takes her newest place, but keeps the earlier one when she is not heard at this moment.
    this.boatSide = this.flow.boatPlace() ?? this.boatSide;
    this.lendLine();
    this.tick();
    this.frame();
  }

  private lendLine(): void {
    const { line } = this;
    if (!line) return;
    // While an end is dragged the plan follows, but frame() is not called, so the chart does not
    // move under the finger.
    this.host.lineTool(line, (moved) => {
      this.taps = [moved.a, moved.b];
      this.tick();
    });
  }

  private redo(): void {
    this.taps = [];
    this.host.endLineTool();
    // Countdown and drop place belong to the old line. Kept, a finished countdown would go on
    // showing "dropped" for the new quay.
    this.resetCall();
    this.tick();
  }

  private get line(): QuayLine | null {
    const [a, b] = this.taps;
    return a && b ? { a, b } : null;
  }

  private get plan(): SternToPlan | null {
    const { line, boatSide, sternM, chainM } = this;
    const loa = hullLoaM(this.flow.host.params());
    // Built anew at each read, so a changed chain shows at once to whoever reads `plan` again. It
    // is null until both taps are there.
    return line && { line, boatSide, beam: hullBeamM(loa), loa, sternM, chainM };
  }

  private change(change: () => void): void {
    change();
    this.tick();
  }

  // Depth --------------------------------------------------------------------------------------------------------------

  chartDepthAt({ lat, lon }: LatLon): number | null {
    // Answers at once with what is known and asks the chart in the background; the reply stores
    // the depth and ticks again. An outdated depth stays in use until the new one arrives.
    const now = Date.now();
    // Places that round to the same cell share one request. Latitudes 43.50011 and 43.50012 give
    // 870002.2 and 870002.4, both 870002; a cell is about 5.6 m from north to south.
    const cell = `${Math.round(lat * CELLS_PER_DEG)},${Math.round(lon * CELLS_PER_DEG)}`;
    const known = this.depths.get(cell);
    const heldMs = known?.depthM === null ? RETRY_MS : DEPTH_HELD_MS;
    if (known && now - known.at < heldMs) return known.depthM;
    // A cell never asked about counts as asked infinitely long ago, so its first request goes out
    // at once.
    if (now - (this.asked.get(cell) ?? Number.NEGATIVE_INFINITY) >= RETRY_MS) {
      // Noted before the request, because the host may answer at once, and that answer ticks and
      // comes through here again.
      this.asked.set(cell, now);
      this.host.probeDepth({ lat, lon }, (depthM) => {
        if (!this.isOpen) return;
        this.depths.set(cell, { depthM, at: Date.now() });
        this.tick();
      });
    }
    return known?.depthM ?? null;
  }

  /** How long the anchor sinks from the bow roller to the ground there; null while depth or chain say nothing. */
  private sinkS(depthM: number | null): number | null {
    // With 6 m of water, the roller 1 m above it and a chain that runs 0.5 m a second, the anchor
    // sinks 7 / 0.5 = 14 s. A rate that is not positive gives null instead of a division by zero.
    const { anchorDropRate, rollerHeight } = this.flow.host.params();
    return depthM === null || !isPositiveNumber(anchorDropRate)
      ? null
      : rollerOverGroundM(depthM, rollerHeight) / anchorDropRate;
  }

  private proposeChain(depthM: number): void {
    const { scope, maxRode, rollerHeight } = this.flow.host.params();
    // Scope 5 over 6 m of water with the roller at 1 m asks for 35 m, unless less is aboard. From
    // 30 m that is taken; a later 34 m is not, so small changes of depth do not keep shifting the
    // planned anchor.
    const chainM = Math.min(maxRode, Math.round(scope * rollerOverGroundM(depthM, rollerHeight)));
    if (this.chainFromChart && Math.abs(chainM - this.chainM) >= CHAIN_STEP_M) this.chainM = chainM;
  }

  // The approach -------------------------------------------------------------------------------------------------------

  private approach(plan: SternToPlan, ghost: SternToGhost, now: number): Approach {
    const { flow, host, velocity, cadence } = this;
    const { source } = flow;
    const isBoat = source.kind === "boat";
    const answer = isBoat ? flow.host.boatGps(now) : flow.fix(source, now);
    if (!answer.ok) {
      const { error } = answer;
      return { error, assure: t("anchorTools.positionSourceCheck", { error }) };
    }
    // Two receivers can differ by metres. Without a reset, the jump from one to the other would
    // count as speed.
    if (!this.cadenceOf || !sameSource(source, this.cadenceOf)) {
      this.cadenceOf = source;
      cadence.reset();
      velocity.reset();
    }
    const { fix } = answer;
    cadence.see(fix.time, now);
    velocity.push(fix);
    // A fix stamped ahead of this device's clock counts as new, not as of negative age.
    const ageMs = Math.max(0, now - fix.time);
    const headingDeg = host.headingDeg();
    const fromBowM = fix.fromBowM ?? flow.fromBowM(source, "drop");
    const bow = bowOf({ lat: fix.lat, lon: fix.lon, fromBowM, headingDeg }, ghost.headingDeg);
    const toward = velocity.towardM(plan.line, ghost.centre, now);
    const { heldAfterMs } = cadence;
    // Moves the bow on from where the fix left it: 60 m off, closing at 0.8 m/s with a fix 750 ms
    // old, gives 59.4 m. The age is capped, so a silent source does not carry her on to the quay.
    const bowM = offLineM(plan, bow) - ((toward ?? 0) * Math.min(ageMs, heldAfterMs)) / 1000;
    const src = isBoat ? t("core.source.boat") : flow.host.remote.name(source);
    return {
      ...{ error: null, bow, bowM, toward, square: headingDeg === null },
      sternM: sternOffLineM(bowM, plan.loa, headingDeg, ghost.headingDeg),
      bowFirst: isBowFirst(headingDeg, ghost.headingDeg),
      held: ageMs > heldAfterMs ? t("anchorTools.sourceStopped", { src }) : null,
    };
  }

  private tick(): void {
    if (!this.isOpen) return;
    const now = Date.now();
    const { flow, host, dropDepth, taps } = this;
    // checkSpeech() notes the time before it waits, so the ticks that follow do not ask again
    // while the answer is pending.
    if (now - this.speechAskedAt >= SPEECH_CHECK_MS) void this.checkSpeech();
    // Filled only while empty: her movement during the approach does not change the side that the
    // plan is made for.
    this.boatSide ??= flow.boatPlace();
    const plan = this.plan;
    if (!plan) {
      this.draw(null);
      this.showUnplanned();
      return;
    }
    // This first ghost only tells where to look up the depth. The depth may then change the chain
    // and so move the anchor, which is why the ghost used below is made again from a fresh plan.
    const planned = sternToGhost(plan);
    dropDepth.sample(now, host.sounderM(), host.chartDepthM());
    const chartM = this.chartDepthAt(planned.anchor);
    const depth = dropDepth.at(now, chartM);
    if (depth) this.proposeChain(depth.depthM);
    const ghost = sternToGhost(this.plan ?? plan);
    const approach = this.approach(plan, ghost, now);
    const sinkS = this.sinkS(depth?.depthM ?? null);
    // Has to follow approach(), which feeds the newest fix to `velocity` and resets it when the
    // source changes.
    const closing = this.velocity.steadyTowardM(plan.line, ghost.centre, now);
    const problem = approach.error === null ? approach.held : approach.assure;
    const isAcross = approach.error === null && approach.bowM < 0;
    const isBowFirst = approach.error === null && approach.bowFirst;
    const ready = sternToReadiness({
      ...{ planned: true, taps: taps.length, positionProblem: problem, leadS: sinkS, across: isAcross },
      ...{ bowFirst: isBowFirst, speech: this.speech, dropRateSet: flow.host.params().anchorDropRate > 0 },
    });
    // The countdown gets infinity in its place while she is across the line or bow first, so that
    // no word falls due from a distance that means nothing there.
    const toDropS = dropInS(approach, ghost, sinkS, closing);
    // Without speech the words still stand in the panel.
    const word = this.countdown.update(isAcross || isBowFirst ? Number.POSITIVE_INFINITY : toDropS, now);
    if (word) {
      host.speak(say(`anchorTools.countdown.${word}`));
      this.called = { words: t(`anchorTools.countdown.${word}`), at: now };
      // Kept now, since by the time she is tied up the bow is far from where the anchor went down.
      if (word === "drop" && approach.error === null) this.dropAt = approach.bow;
    }
    this.draw(ghost);
    this.bar.show({
      ...this.common(),
      lead: null,
      ready,
      call: this.callWords(approach, ghost, toDropS, isAcross),
      notes: this.notes(approach, depth?.depthM ?? null, chartM),
    });
  }

  private common(): Pick<SternToFacts, "taps" | "refusal" | "sternM" | "chainM" | "maxChainM"> {
    const { taps, refusal, sternM, chainM, flow } = this;
    // At least 1, so that a maximum rode of zero still leaves the panel a usable limit.
    return { taps: taps.length, refusal, sternM, chainM, maxChainM: Math.max(1, flow.host.params().maxRode) };
  }

  private showUnplanned(): void {
    const { taps, speech, bar } = this;
    // Neutral values: before there is a line, only the taps and the speech can be found wanting.
    const rest = { positionProblem: null, leadS: null, dropRateSet: true, across: false, bowFirst: false };
    bar.show({
      ...this.common(),
      lead: t(taps.length === 0 ? "anchorTools.tapTwo" : "anchorTools.tapSecond"),
      ready: sternToReadiness({ ...rest, planned: false, taps: taps.length, speech }),
      ...{ call: null, notes: [] },
    });
  }

  private callWords(
    approach: Approach,
    ghost: SternToGhost,
    toDropS: number | null,
    isAcross: boolean,
  ): SternToFacts["call"] {
    const { countdown } = this;
    const calm = (value: string, detail = "") => ({ value, detail, isNow: false });
    // Comes before the position is judged: once the anchor is down, "pay out, then tie" must stay
    // even if the GPS falls silent or she crosses the line.
    if (countdown.state === "dropped") {
      const isFresh = Date.now() - this.called.at < DROP_SHOWN_MS;
      const value = t(isFresh ? "anchorTools.dropValue" : "anchorTools.dropped");
      return { value, detail: t("anchorTools.payOutThenTie"), isNow: isFresh };
    }
    if (approach.error !== null) return null;
    if (isAcross) return calm(t("anchorTools.acrossLine"), t("anchorTools.noCallThisSide"));
    if (approach.bowFirst) return calm(t("anchorTools.bowFirst"), t("anchorTools.calledOnlyBacking"));
    if (countdown.state === "counting") return { ...calm(this.called.words), isNow: true };
    // With the bow 60 m off and the anchor planned at 52 m, 8 m are left. Down to -1 m it reads as
    // zero; beyond that she is told to go ahead.
    const leftM = approach.bowM - ghost.anchorFromLineM;
    if (leftM < -PAST_M) return calm(t("anchorTools.pastDrop"), t("anchorTools.goAhead"));
    const dist = fmtLen0(Math.max(0, leftM));
    const isKnown = toDropS !== null && Number.isFinite(toDropS) && toDropS > 0;
    const detail = isKnown ? t("anchorTools.aboutSeconds", { sec: Math.round(toDropS) }) : "";
    return calm(t("anchorTools.dropIn", { dist }), detail);
  }

  private notes(approach: Approach, depthM: number | null, chartM: number | null): readonly string[] {
    const { flow, chainM } = this;
    const { scope, rollerHeight } = flow.host.params();
    const notes: string[] = [];
    if (chartM === null) notes.push(t("anchorTools.noChartDepth"));
    // 30 m of chain over 6 m of water with the roller at 1 m gives 30 / 7, rounded to 4.3, which
    // is short of a scope of 5. With no depth the wanted scope stands in, and no note appears.
    const given = depthM === null ? scope : round(chainM / rollerOverGroundM(depthM, rollerHeight), 1);
    if (given < scope) {
      notes.push(t("anchorTools.chainShort", { chain: fmtLen0(chainM), scope: num(given), min: num(scope) }));
    }
    if (approach.error === null && (approach.toward ?? 0) > MOST_TOWARD)
      notes.push(t("anchorTools.backUnder", { speed: fmtSpeed(MOST_TOWARD) }));
    if (flow.source.kind === "self") {
      const fromBowM = flow.fromBowM(flow.source, "drop");
      const dist = fmtLen(fromBowM, 0);
      notes.push(fromBowM < 1 ? t("anchorTools.deviceAtBow") : t("anchorTools.deviceAtStern", { dist }));
      notes.push(t("anchorTools.usingOwnGps"));
    }
    return notes;
  }

  private draw(ghost: SternToGhost | null): void {
    const { taps, line, host } = this;
    const picture = { taps: line ? [] : taps, line: line ? [line.a, line.b] : null, ghost };
    // Ticks come four times a second, but the chart is drawn anew only when the picture differs
    // from the last.
    const key = JSON.stringify(picture);
    if (key === this.vizKey) return;
    this.vizKey = key;
    host.viz(picture);
  }

  private frame(): void {
    const { flow, taps, plan } = this;
    const boat = flow.boatPlace();
    const ghost = plan && sternToGhost(plan);
    const points = [...taps, ...(boat ? [boat] : []), ...(ghost ? [ghost.anchor, ghost.stern] : [])];
    if (points.length < 2) return;
    flow.follow.setMode("free");
    void flow.layout.settle(8).then(() => {
      // The layout settles later, and the tool may have been closed by then; the chart is no
      // longer its to move.
      if (!this.isOpen) return;
      flow.camera.fit(points, flow.layout.openChartPadding(FRAME_MARGIN_PX), { maxZoom: MOST_ZOOM, ms: 350 });
      flow.follow.placed();
    });
  }

  // Speech -------------------------------------------------------------------------------------------------------------

  private async checkSpeech(): Promise<void> {
    this.speechAskedAt = Date.now();
    const speech = await this.host.speechCheck();
    if (this.isOpen) this.change(() => (this.speech = speech));
  }

  private testCall(): void {
    const words = COUNTDOWN_WORDS.map((word) => say(`anchorTools.countdown.${word}`)).join(", ");
    // Speech is checked at once and again when the words have been heard, as speaking may change
    // what the check finds.
    this.host.speak(words, () => void this.checkSpeech());
    void this.checkSpeech();
  }

  // The berth ----------------------------------------------------------------------------------------------------------

  private tie(): void {
    const { plan, flow } = this;
    if (!plan) return;
    const { watch, host, source, audio } = flow;
    const now = Date.now();
    // Judged afresh at the press, not taken from the last tick. A refusal sounds, shows its reason
    // and leaves the tool open for another try.
    const judged = source.kind === "boat" ? host.boatGps(now) : flow.fix(source, now);
    const refuse = (why: string) => {
      audio.reject();
      this.change(() => (this.refusal = why));
    };
    if (!judged.ok) {
      refuse(judged.error);
      return;
    }
    const boat = host.boatGps(now);
    // The boat's own GPS goes in where it answers, beside the fix of the source that the watch
    // will run on. Without it, both are the same fix.
    const { centre, radiusM, ghost } = berthOf(
      plan,
      boat.ok ? boat.fix : judged.fix,
      judged.fix,
      host.params().swingBuffer,
    );
    // Gathered before the watch is set: watchChanged() closes the tool once there is an anchor,
    // and closing forgets `dropAt`.
    const tied = { hull: ghost.hull, bow: ghost.bow, anchor: this.dropAt ?? ghost.anchor };
    if (!watch.drop(centre, radiusM, source, undefined, tied)) {
      refuse(watch.whyRefused ?? t("anchorTools.berthNotOnChart"));
      return;
    }
    this.close();
    flow.anchorWasSet();
  }

  /**
   * An anchor set by any other way ends the guidance too.
   */
  watchChanged({ anchor }: DragView): void {
    if (this.isOpen && anchor) this.close();
  }

  private resetCall(): void {
    this.countdown.reset();
    this.dropAt = null;
  }

  /**
   * Gives back what start() borrowed and forgets the approach. Stern gap and chain length outlive
   * it, but the chain is open to proposals again at the next opening.
   */
  protected clear(): void {
    const { host, flow } = this;
    clearInterval(this.timer);
    host.viz(null);
    this.vizKey = "";
    host.endLineTool();
    host.setImagery(this.cover);
    host.hideStructures(false);
    host.keepAwake(false);
    this.taps = [];
    this.chainFromChart = true;
    this.resetCall();
    this.velocity.reset();
    this.cadence.reset();
    this.cadenceOf = null;
    this.depths.clear();
    this.asked.clear();
    this.dropDepth.reset();
    flow.follow.giveBack();
  }
}

/** Seconds until the anchor must leave the bow; infinite while she does not close on the quay. */
function dropInS(
  approach: Approach,
  { anchorFromLineM }: SternToGhost,
  sinkS: number | null,
  closing: number | null,
): number | null {
  // Null says that the time cannot be known, infinity that she is not closing fast enough to have
  // one.
  if (approach.error !== null || approach.held !== null || sinkS === null || closing === null) return null;
  // Bow 60 m off, anchor planned at 52 m, closing at 0.8 m/s and 7 s to sink: 8 / 0.8 - 7 = 3 s to
  // the drop.
  return closing < LEAST_TOWARD ? Number.POSITIVE_INFINITY : (approach.bowM - anchorFromLineM) / closing - sinkS;
}
