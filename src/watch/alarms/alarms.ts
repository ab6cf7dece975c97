// The alarms of the watch: what is armed, what each input means to them, and what they keep for a restart.
import type { CrewSources } from "../../crew/crewInstrumentStore.ts";
import { asText, isRecord, type JsonRecord } from "../../json.ts";
import type { InstrumentSnapshot } from "../../nmea/reading.ts";
import type { BoatPosition } from "../../position/boatPosition.ts";
import type { AnchorSource } from "../anchor/anchorSource.ts";
import type { DragFacts } from "../anchor/anchorWatch.ts";
import type { StepClock } from "../context.ts";
import type { CrewFact, CrewFixFact } from "../crew/crewFacts.ts";
import { DEPTH_JUDGES, DepthFeed, type DepthFeedHub, type TideAt } from "../depth/depthFeed.ts";
import { type DepthSection, depthSection } from "../depth/depthSection.ts";
import type { CoreCommand, CoreInput } from "../input.ts";
import type { CoreLogRow, Persist } from "../request.ts";
import { AlarmEvaluation, type Evaluation } from "./alarmEvaluation.ts";
import {
  type AlarmState,
  anchorOn,
  anchorOnOwnGps,
  newAlarmState,
  sourceHeard,
  type WatchEndWarning,
} from "./alarmState.ts";
import { ALIVE_EVERY_MS, alarmsSnapshot, restoreAlarms, startAnew } from "./alarmsSnapshot.ts";
import { type ArmedSection, hostWords, nextWatch, raiseEnds, sameNamedSource, type WatchFacts } from "./armedWatch.ts";
import { type AlarmSources, alarmSources, feedsAfter, restsOnCrew } from "./crewFeeds.ts";

/** The core's tide. */
export interface AlarmTide extends TideAt {
  /** Takes the page's word on the tide. Answers whether it replaced another. */
  take(input: CoreInput, log: (row: CoreLogRow) => void): boolean;
}

const NO_TIDE_MODEL: AlarmTide = { at: () => ({ state: "unknown", why: "pending" }), take: () => false };

export class Alarms {
  private readonly state: AlarmState;
  /** The depth judges. What they keep for a restart stands in the alarms' record. */
  readonly depth: DepthFeed;
  private readonly tide: AlarmTide;
  private readonly evaluation: AlarmEvaluation;
  /** It waits for the first clock. */
  private saved: JsonRecord | null;
  /** When it was last kept that the core lives. */
  private aliveM = Number.NEGATIVE_INFINITY;
  private isAliveOwed = false;

  /** Without a tide nothing is known of it. */
  constructor(saved: unknown, anchorAlarmOn = true, tide: AlarmTide | null = null) {
    this.saved = isRecord(saved) ? saved : null;
    this.state = newAlarmState(anchorAlarmOn);
    this.tide = tide ?? NO_TIDE_MODEL;
    this.depth = new DepthFeed(this.tide, this.depthHub());
    this.evaluation = new AlarmEvaluation(this.state, this.depth);
  }

  private depthHub(): DepthFeedHub {
    const { state } = this;
    return {
      get watch() {
        return state.watch;
      },
      groundFix: (m) => state.groundLive.onFix(m),
      groundBeat: (m) => {
        state.groundLive.onBeat(m);
        state.stall.beat();
      },
      boatKnown: (m) => state.groundLive.remoteSource(false, m),
      sounderBeat: (m, wallMs) => {
        state.sounderSilence.onFix(m, wallMs);
        state.stall.beat();
      },
      boatGpsHeard: (c, fixWallMs) => {
        if (state.watch.sourceKey === "boat") sourceHeard(state, c, fixWallMs);
      },
      changed: () => {
        state.dirty = true;
      },
    };
  }

  // ---- a step's input

  step(c: StepClock, input: CoreInput): void {
    const { state } = this;
    if (this.saved) this.restore(c, this.saved);
    this.depth.lapse(c);
    this.hear(c, input);
    state.lag.take(c, input.host, state.logs);
  }

  private hear(c: StepClock, input: CoreInput): void {
    const { state } = this;
    if (input.kind === "command" && input.cmd) this.command(c, input.cmd);
    else if (input.kind === "fix") this.ownFix(c, input);
    else if (input.kind === "gps") this.gpsSwitched(c, input);
    else if (input.kind === "watch") this.hostWatch(c, input);
    else if (input.kind === "weather") this.weatherWord(c, input);
    else if (input.kind === "host") state.storage.take(input, state.logs);
    else if (input.kind === "tide" && this.tide.take(input, (row) => state.logs.push(row))) this.depth.tideResolved(c);
  }

  private restore(c: StepClock, saved: JsonRecord): void {
    this.saved = null;
    this.depth.restore(c, saved, restoreAlarms(this.state, saved, c));
  }

  private hostWatch({ m }: StepClock, { op, ...said }: CoreInput): void {
    const { state } = this;
    // The application itself, and not only its core, however soon after its end.
    if (op === "started") {
      startAnew(state, m);
      state.dirty = true;
    }
    const watch = op === "info" ? hostWords(state.watch, said) : state.watch;
    if (watch === state.watch) return;
    state.watch = watch;
    state.dirty = true;
  }

  private weatherWord({ t }: StepClock, { sounding, text, status }: CoreInput): void {
    const { state } = this;
    const { weather } = state;
    const isSounding = sounding === true;
    const isChanged = isSounding !== weather.sounding;
    if (isChanged) state.dirty = true;
    state.weather = {
      sounding: isSounding,
      text: asText(text) ?? weather.text,
      status: asText(status) || null,
      since: isSounding && isChanged ? t : weather.since,
      ended: isSounding && !isChanged && weather.ended,
    };
  }

  /** This device's GPS was switched on or off. */
  private gpsSwitched({ m }: StepClock, { state: gps }: CoreInput): void {
    const { state } = this;
    const watches = [anchorOnOwnGps(state) && state.anchorLive, state.watch.grounding && state.groundLive];
    for (const watch of watches) {
      if (!watch) continue;
      if (gps === "on") watch.onGpsEnabled(m);
      else watch.onGpsDisabled();
    }
  }

  private ownFix({ m }: StepClock, { source }: CoreInput): void {
    if (source === "gps" && anchorOnOwnGps(this.state)) this.state.anchorLive.onFix(m);
  }

  private command(c: StepClock, command: CoreCommand): void {
    this.state.storage.heard(command);
    if (command.type === "anchor.silence") this.silence(c);
    else if (command.type === "anchor.settings") this.depth.depthSettings(c, command);
    else if (command.type === "depth.silence") this.muteDepth(c);
    else if (command.type === "anchor.audible") this.audible(c, command.on);
  }

  // ---- what is armed

  armed(c: StepClock, facts: WatchFacts): ArmedSection {
    const { state, depth } = this;
    const { watch: held } = state;
    const inEpisode = { grounding: depth.grounding.inEpisode(), sounder: depth.sounder.inEpisode() };
    const next = nextWatch(held, facts, depth.groundAlarmMode, inEpisode);
    const isNewSource = next.anchor && (!held.anchor || !sameNamedSource(held, next));
    const isNews = isNewSource || next.grounding !== held.grounding || next.sounder !== held.sounder;
    const isSame = next.tracking === held.tracking && next.anchor === held.anchor && next.source === held.source;
    if (!isNews && isSame) return next;

    state.watch = { ...held, ...next };
    state.dirty = true;
    if (isNews) {
      state.stall.reset();
      state.loggedStall = "NONE";
      state.loggedAnchorStall = "NONE";
    }
    if (next.anchor && !held.anchor) {
      state.anchorLive.arm(c.m);
      state.doubtsTold.clear();
    }
    if (isNewSource) this.takeSource(c);
    else if (!next.anchor) state.source.off();
    if (next.grounding !== held.grounding) this.armGrounding(c, next.grounding);
    if (next.sounder !== held.sounder) this.armSounder(c, next.sounder);
    return next;
  }

  private takeSource({ t, m }: StepClock): void {
    const { anchorLive, source, watch } = this.state;
    const isRemote = watch.source !== null;
    anchorLive.remoteSource(isRemote, m);
    if (isRemote) source.arm(m, t);
    else source.off();
  }

  private armGrounding({ m }: StepClock, on: boolean): void {
    if (on) {
      this.state.groundLive.arm(m);
      this.depth.forgetFixKey();
    } else this.depth.grounding.clear();
  }

  private armSounder({ t, m }: StepClock, on: boolean): void {
    const { sounderSilence } = this.state;
    if (on) sounderSilence.arm(m, t);
    else {
      sounderSilence.off();
      this.depth.sounder.clear();
    }
  }

  /**
   * The anchor alarm's switch. One that is switched on again starts as a new source does, with nothing overdue, and tells
   * of a stop as if none had been told or silenced before.
   */
  anchorAlarm(c: StepClock, on: boolean): void {
    const { state } = this;
    if (on === state.anchorAlarmOn) return;
    state.anchorAlarmOn = on;
    state.dirty = true;
    if (!state.watch.anchor) return;
    if (on) {
      this.takeSource(c);
      state.stall.reset();
      state.doubtsTold.clear();
    } else state.source.off();
  }

  /** An anchor watch that people here relied on has ended; null: one goes on again. */
  watchEnded(warning: Omit<WatchEndWarning, "owed"> | null): void {
    this.state.watchEnd = warning && { ...warning, owed: true };
  }

  /** What a dead core would leave unwatched: a watch that is set, and one whose alarm is on. */
  get deadmanState(): { readonly watching: boolean; readonly armed: boolean } {
    const { anchor, grounding, sounder } = this.state.watch;
    const depth = grounding || sounder;
    return { watching: anchor || depth, armed: anchorOn(this.state) || depth };
  }

  // ---- Raise and Silence

  raisedHere(): void {
    this.endAll(null, "raise");
  }

  crewFacts(c: StepClock, facts: readonly CrewFact[]): void {
    for (const fact of facts) {
      if (fact.kind === "crew-raise") this.endAll(fact.at, "crew-raise");
      else if (fact.kind === "crew-fix") this.crewFix(c, fact);
    }
  }

  /** Ends what began no later than the Raise; the judges run on. `at`: its wall time, null for one pressed here and now. */
  private endAll(at: number | null, reason: "raise" | "crew-raise"): void {
    const { state, depth } = this;
    const ended: string[] = [];
    for (const judge of DEPTH_JUDGES) {
      const episode = depth[judge];
      if (!episode.sounding() || !raiseEnds(at, episode.since())) continue;
      episode.clear();
      ended.push(judge);
    }
    const { weather } = state;
    if (weather.sounding && !weather.ended && raiseEnds(at, weather.since)) {
      state.weather = { ...weather, ended: true };
      ended.push("weather");
    }
    if (state.stall.startedAt() !== null && raiseEnds(at, state.stallSinceWall)) {
      state.stall.silence(Number.NEGATIVE_INFINITY);
    }
    if (state.lag.since !== null && raiseEnds(at, state.lag.since)) state.lag.hold();
    // The crew's Raise may be what ended the watch here: whoever slept has not read it yet.
    if (reason === "raise") state.watchEnd = null;
    state.standing.clear("watchEnd");
    state.dirty = true;
    state.logs.push({ kind: "alarm-ended", reason, at, ended: ended.join(",") });
  }

  private silence(c: StepClock): void {
    const { state } = this;
    this.muteDepth(c);
    if (state.weather.sounding) state.weather = { ...state.weather, ended: true };
    // Also one that rose while this press waited for its step, as while a phone slept.
    state.lag.hold();
    const answered = state.standing.answer(c.m);
    if (answered === "stall") state.stall.silence(c.m);
    else if (answered === "watchEnd") state.watchEnd = null;
  }

  private audible({ m }: StepClock, on: unknown): void {
    if (typeof on !== "boolean") return;
    for (const judge of DEPTH_JUDGES) this.depth[judge].setAudible(m, on);
  }

  private muteDepth(c: StepClock): void {
    this.depth.grounding.mute(c);
    this.depth.sounder.mute(c);
    this.state.dirty = true;
  }

  // ---- the crew's feeds

  /** A crew device's own position: the anchor's source may be heard in it. */
  private crewFix(c: StepClock, { source, from, ageMs }: CrewFixFact): void {
    const { state } = this;
    if (source !== "device" || state.watch.sourceKey !== `device:${from}`) return;
    sourceHeard(state, c, c.t - Math.max(0, Math.round(ageMs)));
  }

  /** Whether that crew's boat GPS feeds the alarms. */
  crewBoatSource(crewId: string): boolean {
    const { feeds } = this.state;
    return feeds.crewId === crewId && feeds.boat !== null;
  }

  /** Whether a live depth alarm rests on that crew's feeds. */
  watchFromCrew(crewId: string): boolean {
    return restsOnCrew(this.state.feeds, crewId, this.state.watch);
  }

  /** `anchorSource`: null while no anchor is set, or its alarm is off. */
  sources(anchorSource: AnchorSource | null, snapshot: InstrumentSnapshot, sources: CrewSources): AlarmSources {
    const { fixSource } = this.depth;
    return alarmSources({ snapshot, sources, watch: this.state.watch, anchorSource, fixSource });
  }

  // ---- the depth judges

  /** `judged`: the boat's position as the depth alarms judge it. `noBoat`: ashore with none known. */
  instruments(
    c: StepClock,
    snapshot: InstrumentSnapshot,
    sources: CrewSources,
    judged: BoatPosition | null,
    crewId: string | null,
    noBoat: boolean,
  ): void {
    const { state } = this;
    const feeds = feedsAfter(state.feeds, crewId, snapshot, sources, judged);
    if (feeds !== state.feeds) {
      state.feeds = feeds;
      state.dirty = true;
    }
    this.depth.instruments(c, snapshot, judged, noBoat);
  }

  depthView(c: StepClock): DepthSection {
    return depthSection(this.depth.view(c), this.state.feeds);
  }

  // ---- what sounds

  /** Whether an alarm sounds that outranks a weather warning. */
  louderThanWeather(drag: DragFacts): boolean {
    const { grounding, sounder } = this.depth;
    return grounding.sounding() || sounder.sounding() || (drag.sounding && anchorOn(this.state));
  }

  /** The line of the notification while this device records the track. */
  recording(line: string | null): void {
    this.state.recordLine = line;
  }

  evaluate(c: StepClock, drag: DragFacts): Evaluation {
    const { stall, source } = this.state;
    // Or a restart would tell it anew: while no position comes nothing else is kept.
    const isTold = stall.startedAt() !== null || source.isTold;
    if (isTold && this.deadmanState.armed && c.m - this.aliveM >= ALIVE_EVERY_MS) {
      this.aliveM = c.m;
      this.isAliveOwed = true;
    }
    return this.evaluation.evaluate(c, drag);
  }

  // ---- what is kept

  takePersist(): Persist {
    const { dirty } = this.state;
    const isAliveOwed = this.isAliveOwed;
    this.state.dirty = this.isAliveOwed = false;
    return dirty ? "durable" : isAliveOwed && "lazy";
  }

  snapshot(c: StepClock): object {
    return this.saved ?? alarmsSnapshot(this.state, this.depth.snapshot(), c);
  }
}
