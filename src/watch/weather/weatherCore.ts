// The squall warning: reads the weather about the boat, and warns when a squall line closes on her.
import type { LatLon } from "../../geo.ts";
import { asText, recordOf } from "../../json.ts";
import type { InstrumentSnapshot } from "../../nmea/reading.ts";
import { finiteOrNull } from "../../numbers.ts";
import { type BoatPosition, isBoatGps } from "../../position/boatPosition.ts";
import { WEATHER_ENABLED } from "../../sound/alarmSounds.ts";
import { DISTANCE_UNITS, type DistanceUnit } from "../../units.ts";
import type { StepClock } from "../context.ts";
import type { CrewFact } from "../crew/crewFacts.ts";
import type { CoreCommand, CoreInput } from "../input.ts";
import { weatherHost } from "../power/powerHolds.ts";
import type { AlarmAction } from "../present/alarmKinds.ts";
import type { CoreLogRow, CoreRequest, Persist } from "../request.ts";
import type { WeatherSilence } from "./crewSilences.ts";
import { probabilityVerdict } from "./probabilityShadow.ts";
import { inputOf, SquallFeed } from "./squallFeed.ts";
import { WATCH_WEATHER_THRESHOLDS as LIMITS } from "./thresholds.ts";
import { type OutcomeRecord, WarningOutcome } from "./warningOutcome.ts";
import { WeatherAlarm, type WeatherAlarmSnapshot } from "./weatherAlarm.ts";
import { WeatherBoatPosition } from "./weatherBoatPosition.ts";
import { WeatherFetch, type WeatherNews } from "./weatherFetch.ts";
import { WeatherOutput } from "./weatherOutput.ts";
import { nowcastRow, outcomeLine, squallLine } from "./weatherRows.ts";
import { WeatherWarning } from "./weatherWarning.ts";

/**
 * The core does not lean on these shapes: it reads commands as loose records, checks the values
 * again, and leaves the mode alone when settings come without one.
 */
export type WeatherCommand =
  | {
      readonly type: "weather.settings";
      readonly mode: "on" | "off";
      readonly distance: DistanceUnit;
      /** The user's own choice: it also undoes that the warning was switched off at the alarm. */
      readonly user?: true;
    }
  /** A button of the alarm. */
  | { readonly type: "weather.action"; readonly action: AlarmAction["id"] };

export interface WeatherView {
  /** The user's setting. */
  readonly mode: "on" | "off";
  /**
   * Whether it judges now, which takes more than the mode: the build must have it and the host
   * must be active.
   */
  readonly running: boolean;
  /** The words of the warning that leads now. */
  readonly status: string | null;
  /** Why the judge sees no squalls. */
  readonly blind: string | null;
  /** The words of the warning while it sounds. */
  readonly alarmText: string | null;
  /** What silences the warning that sounds. */
  readonly silence: readonly WeatherSilence[];
}

export interface WeatherSnapshot extends WeatherAlarmSnapshot, Omit<WeatherView, "alarmText" | "silence"> {
  /** When a notification's button switched it off, wall ms; 0 once the user has changed the setting. */
  readonly disabledAt: number;
  readonly distance: DistanceUnit;
  readonly active: boolean;
  readonly anchored: boolean;
  /** It was the host that said both. */
  readonly hostSays?: true;
  /** When the judge began to run, wall ms. */
  readonly sinceMs: number;
  /**
   * Given back to the squall feed after a restart, so that it knows it was on before.
   */
  readonly squallFed: boolean;
  /** The open episode of the warning. */
  readonly warningMemory: string;
  /**
   * The position held for the judge with its time. It is parsed anew on restoring, and a broken
   * one counts as none.
   */
  readonly boat: object | null;
}

/**
 * Undefined for anything that is not a known unit, so each caller picks its own fallback: nautical
 * miles on restoring, the present unit when settings change.
 */
const distanceOf = (value: unknown): DistanceUnit | undefined => DISTANCE_UNITS.find((unit) => unit === value);

/**
 * Control comes in through `step`, and results wait in `out` until the take methods collect them.
 * `wake` must run before the alarm or the warning is touched, as it puts the restored episode in
 * place. Fetching is asynchronous: one step sends a request, and a later step brings the answer as
 * input, which `heed` turns into a judgement.
 */
export class WeatherCore {
  private readonly enabled: boolean;
  private mode: "on" | "off";
  /**
   * Above 0 it refuses a mode of "on" that does not come from the user.
   */
  private disabledAt: number;
  /** What the host says of itself: it watches, and the boat is at anchor. */
  private active: boolean;
  private anchored: boolean;
  /** It speaks of its power at all: browsers and computers do not. */
  private hostSays: boolean;
  /**
   * Follows `armed` by way of `syncRunning`, which does the work of starting and stopping.
   */
  private running: boolean;
  /**
   * The start of the wait during which missing data is not yet called blindness.
   */
  private sinceMs: number;
  private blind: string | null;
  private status: string | null;

  private readonly out = new WeatherOutput();
  private readonly alarm: WeatherAlarm;
  private readonly warning = new WeatherWarning();
  private readonly outcome = new WarningOutcome();
  private readonly feed = new SquallFeed();
  /**
   * Requests go into the shared output, so they leave the core in one queue with its events.
   */
  private readonly fetch = new WeatherFetch((request) => this.out.request(request));
  /**
   * True from the first failure to the next answer that is good, so that a run of failures is told
   * once.
   */
  private fetchFailing = false;
  private readonly boat: WeatherBoatPosition;
  /**
   * The source behind the position, for `sources`. It is not saved, and is null until a live
   * position comes.
   */
  private boatInput: string | null = null;
  /** A louder alarm sounds in this step. */
  private isLouder = false;
  /** The episode of the restart record, until a step says what time it is. */
  private savedMemory: string | null;

  /** `saved` is what `snapshot` gave before a restart. While not enabled the judge never runs. */
  constructor(saved?: unknown, enabled = WEATHER_ENABLED) {
    const record = recordOf(saved);
    this.enabled = enabled;
    this.mode = record.mode === "on" ? "on" : "off";
    this.disabledAt = finiteOrNull(record.disabledAt) ?? 0;
    this.active = record.active === true;
    this.anchored = record.anchored === true;
    // The own anchor watch sets both alike.
    this.hostSays = record.hostSays === true || this.active !== this.anchored;
    // Comes after the mode, the host's word and `enabled`, because `armed` reads them. A record
    // that was running in a build without the judge does not run here.
    this.running = record.running === true && this.armed;
    this.sinceMs = finiteOrNull(record.sinceMs) ?? 0;
    this.blind = this.running ? asText(record.blind) : null;
    this.status = this.running ? asText(record.status) : null;
    this.alarm = new WeatherAlarm(record, this.out);
    this.warning.unit = distanceOf(record.distance) ?? "nm";
    // Must be in place before the first step, which feeds the instruments.
    this.feed.wasOn = record.squallFed === true;
    this.boat = new WeatherBoatPosition(record.boat);
    // Kept as text, since the episode can only be restored against a wall time and the constructor
    // has none. An empty string still lets `wake` do its work once.
    this.savedMemory = asText(record.warningMemory) ?? "";
  }

  /**
   * Runs its body once in the life of the core, at the first call that brings a clock, whether
   * that is a step, a Raise or a Silence.
   */
  private wake(c: StepClock): void {
    if (this.savedMemory === null) return;
    this.warning.restoreEpisode(this.savedMemory, c.t);
    this.savedMemory = null;
    this.alarm.restarted(c);
  }

  /**
   * May be called before the first step: the saved episode is then handed on unchanged instead of
   * an empty one. `hostSays` is written when both flags are true; when they differ, the
   * constructor infers it from that.
   */
  snapshot(): WeatherSnapshot {
    const { mode, disabledAt, active, anchored, running, sinceMs, blind, status } = this;
    return {
      ...{ mode, disabledAt, active, anchored, running, sinceMs, blind, status },
      ...(this.hostSays && active && anchored && { hostSays: true }),
      ...this.alarm.snapshot(),
      distance: this.warning.unit,
      squallFed: this.feed.wasOn,
      warningMemory: this.savedMemory ?? this.warning.episodeMemory,
      boat: this.boat.snapshot(),
    };
  }

  // ---- what the core asks

  /** Whether it judges, and wants the crew's readings. */
  get armed(): boolean {
    return this.enabled && this.active && this.mode === "on";
  }

  /** What it rests on, as the crew is told. */
  get sources(): readonly string[] {
    if (!this.armed) return [];
    // Wind, pressure and position may share an input, and the set names it once. Wind from the
    // instruments and a position from the phone give network, instruments, gps.
    const inputs = ["network", this.feed.windInput, this.feed.pressureInput, this.boatInput];
    return [...new Set(inputs)].filter((input) => input !== null);
  }

  /**
   * The next time a step is wanted, on the clock of `m`, or null for none. A deadline already past
   * becomes now. The alarm's gets one millisecond more: due at m + 10,000, it gives m + 10,001.
   */
  due({ m }: StepClock): number | null {
    const { due } = this.alarm;
    const deadlines = [
      ...(this.running ? [Math.max(m, this.fetch.due)] : []),
      ...(due === null ? [] : [Math.max(m, due) + 1]),
    ];
    return deadlines.length === 0 ? null : Math.min(...deadlines);
  }

  presentation({ m }: StepClock): {
    readonly sounding: boolean;
    readonly text: string;
    readonly status: string | null;
  } {
    // The text may be there without sound, as it is whatever warning the alarm holds; callers go
    // by `sounding`.
    const { running, alarm, status } = this;
    return { sounding: running && alarm.sounding(m), text: alarm.warningText ?? "", status: running ? status : null };
  }

  view({ m }: StepClock): WeatherView {
    const { mode, running, status, blind, alarm } = this;
    const alarmText = alarm.sounding(m) ? alarm.warningText : null;
    return { mode, running, status, blind, alarmText, silence: alarm.silence(m) };
  }

  takeRequests(): readonly CoreRequest[] {
    return this.out.takeRequests();
  }

  takeLogs(): readonly CoreLogRow[] {
    return this.out.takeLogs();
  }

  /**
   * Taking clears the mark, so a change is reported once. The result is false when nothing has
   * changed.
   */
  takePersist(): Persist {
    return this.out.takeDirty() && "durable";
  }

  /**
   * Adds the warning that sounds to a Silence pressed here, before the command goes on to the
   * crew. It wakes the alarm first, so a warning carried over a restart can be named too.
   */
  augmentSilence(c: StepClock, input: CoreInput): CoreInput {
    this.wake(c);
    return this.alarm.augmentSilence(c, input);
  }

  /**
   * `at` is when the Raise was made: a sound that began later goes on. Null, as for a Raise made
   * here, sets no such bound.
   */
  endByRaise(c: StepClock, at: number | null, reason: "raise" | "crew-raise"): void {
    this.wake(c);
    this.alarm.endByRaise(c, at, reason);
  }

  // ---- a step

  step(
    c: StepClock,
    input: CoreInput,
    louder: boolean,
    facts: readonly CrewFact[],
    instruments: InstrumentSnapshot,
    boat: BoatPosition | null,
    isAnchorSet = this.anchored,
  ): void {
    this.wake(c);
    // What counts where the host says nothing of its power.
    if (!this.hostSays && isAnchorSet !== this.anchored) this.setHost(c, isAnchorSet, isAnchorSet);
    // Set before the input is taken, because an answer in this very step may lead to a warning
    // that `judge` puts to the alarm.
    this.isLouder = louder;
    this.alarm.standDown(c);
    // The place comes before the input, since a fetched answer is matched with the boat as she is
    // now.
    this.takeBoat(c, boat, instruments);
    this.takeInput(c, input);
    // After the input, so that a command that arms the judge or changes the anchoring already
    // counts for these readings.
    this.takeInstruments(c, instruments);
    for (const fact of facts) {
      if (fact.kind === "crew-silence") this.alarm.silencedByCrew(c, fact);
    }
    // Follows the commands and the crew's silences: a judge switched on in this step reads at
    // once, and does so knowing what was silenced.
    this.readWeather(c);
    this.logOutcomes(this.outcome.due(c.t), false);
  }

  private takeBoat({ t }: StepClock, boat: BoatPosition | null, { position }: InstrumentSnapshot): void {
    // Asked before the new position is taken, otherwise a place that has just become known could
    // not be told from an old one.
    const wasKnown = this.boat.boat(t) !== null;
    this.boat.take(boat);
    // Without a position the named source stays as it was.
    if (boat === null) return;
    const { kind, id } = boat;
    if (kind === "last-known") this.boatInput = null;
    else if (id === undefined) this.boatInput = "gps";
    else if (isBoatGps(id)) this.boatInput = position ? inputOf(position) : "instruments";
    else this.boatInput = `device:${id}`;
    // A place after none brings the reading forward; otherwise the judge would stay without
    // weather until the next regular one.
    if (!wasKnown && this.boat.boat(t) !== null) this.fetch.hurry();
  }

  /**
   * Disarming the anchor watch counts as the host saying that it neither watches nor lies at
   * anchor.
   */
  private takeInput(c: StepClock, input: CoreInput): void {
    if (input.kind === "command" && input.cmd) this.command(c, input.cmd);
    else if (input.kind === "watch" && input.op === "disarm") this.hostSaid(c, false, false);
    else if (input.kind === "fetched") this.heed(c, this.fetch.take(c, input, this.boat.boat(c.t)));
    else if (input.kind === "power") {
      const { active, anchored } = weatherHost(input);
      this.hostSaid(c, active, anchored);
    }
  }

  private command(c: StepClock, command: CoreCommand): void {
    const { type } = command;
    if (type === "weather.settings") this.settings(c, command);
    else if (type === "weather.host") this.hostSaid(c, command.active === true, command.anchored === true);
    else if (type === "weather.action") this.action(c, command);
    else if (type === "i18n.lang") this.reword(c);
    else if (type === "anchor.silence") this.alarm.silencedHere(c, command);
    else if (type === "anchor.raise") this.alarm.endByRaise(c, null, "raise");
  }

  private takeInstruments(c: StepClock, instruments: InstrumentSnapshot): void {
    const { out, outcome, anchored } = this;
    const judged = this.feed.take(c, instruments, this.armed, anchored);
    if (judged === null || judged.windKt === null) return;
    const { atMs, windKt, event } = judged;
    // Every wind judged goes to the open outcomes for their maximum, while a squall is entered
    // there for a HIT alone. Other events are just logged.
    outcome.wind(atMs, windKt);
    if (event === null) return;
    if (event.kind === "HIT") outcome.squall(atMs);
    const { fromDeg, peakKt } = event;
    out.log("squall-hit", { event: event.kind.toLowerCase(), windKt, fromDeg, peakKt, anchored });
    out.log("nmea-comment", { message: squallLine(event, anchored) });
  }

  // ---- whether the judge runs

  private settings(c: StepClock, { mode, user, distance }: CoreCommand): void {
    if (mode !== undefined) {
      // Cleared before the refusal is worked out, so the user's own "on" passes. With `disabledAt`
      // still set and no `user`, the mode becomes "off" and an event says why.
      if (user === true) this.disabledAt = 0;
      // What the user switched off at the alarm is not switched on by a page that has not heard of it.
      const isRefused = mode === "on" && this.disabledAt > 0;
      this.mode = mode === "on" && !isRefused ? "on" : "off";
      if (isRefused) this.out.event("off", "disabled");
    }
    this.warning.unit = distanceOf(distance) ?? this.warning.unit;
    this.syncRunning(c);
    this.reword(c);
    this.out.changed();
  }

  /**
   * From the first word of the host on, `step` no longer takes the state from whether an anchor is
   * set.
   */
  private hostSaid(c: StepClock, active: boolean, anchored: boolean): void {
    this.hostSays = true;
    this.setHost(c, active, anchored);
  }

  private setHost(c: StepClock, active: boolean, anchored: boolean): void {
    // The same state said again must not mark the record for saving.
    if (active === this.active && anchored === this.anchored) return;
    this.active = active;
    this.anchored = anchored;
    this.syncRunning(c);
    this.out.changed();
  }

  /** A button of the notification. */
  private action(c: StepClock, command: CoreCommand): void {
    const { action } = command;
    const from = asText(command.from) ?? "";
    // The alarm has the first say: a button it handles as a silence ends here, and what remains
    // counts if it is "disable".
    if (this.alarm.silenceFor(c, action, from) || action !== "disable") return;
    this.mode = "off";
    this.disabledAt = c.t;
    this.syncRunning(c);
    this.out.log("weather-action", { action, from });
    this.out.event("off", from || null);
    this.out.changed();
  }

  private syncRunning({ t, m }: StepClock): void {
    const { armed } = this;
    // Settings repeated while running must not throw away the fetched weather or the episode of
    // the warning.
    if (armed === this.running) return;
    this.running = armed;
    this.setStatus(null);
    this.setBlind(null);
    // Done on starting and on stopping alike, so a new run does not judge by the weather of an
    // earlier one.
    this.fetch.forget();
    if (armed) {
      // A squall line that was warned of before counts as new after this. The alarm keeps when it
      // last sounded, so the hour of quiet still holds.
      this.warning.reset();
      this.fetch.start(m);
      this.sinceMs = t;
    } else {
      this.warning.gap();
      this.alarm.quieten();
      // Warnings whose two hours are not over would otherwise get no outcome; they are closed now
      // and marked as ended with the watch.
      this.logOutcomes(this.outcome.drain(), true);
    }
  }

  // ---- the weather is read and judged

  private readWeather(c: StepClock): void {
    if (!this.running || c.m < this.fetch.due) return;
    // Sets the next deadline before anything is asked, so an answer that is lost, or a boat
    // without a place, delays nothing beyond the next reading.
    this.fetch.begin(c);
    const boat = this.boat.boat(c.t);
    if (boat !== null) {
      this.heed(c, this.fetch.read(c, boat));
      return;
    }
    // Without a place no distance can be told: the warning is interrupted and its words go, and
    // the blindness is named once the wait is over.
    this.warning.gap();
    this.setStatus(null);
    this.setBlind(this.blindSince(c, "position"));
  }

  /** The reason, once the judge has run for a while: at first nothing can be known. */
  private blindSince({ t }: StepClock, reason: string): string | null {
    // Strictly more than the limit, counted from the start of the run; at the limit itself the
    // reason is still withheld.
    return t - this.sinceMs > LIMITS.warningStaleMs ? reason : null;
  }

  private heed(c: StepClock, news: WeatherNews | null): void {
    // An answer can arrive after the judge was switched off, and then changes nothing.
    if (news === null || !this.running) return;
    // No feed covers the place. That is certain at once, so this reason does not go through the
    // wait of `blindSince`.
    if (news.kind === "nowhere") {
      this.setStatus(null);
      this.setBlind("here");
      return;
    }
    const isFailed = news.kind === "failed";
    if (isFailed && !this.fetchFailing) {
      this.out.event("fetch-failed", news.why);
      this.out.log("nmea-comment", { message: `weather feed fetch failed: ${news.why}` });
    }
    if (!isFailed && this.fetchFailing) this.out.event("fetch-ok");
    // Updated after both comparisons, which need the state of the time before.
    this.fetchFailing = isFailed;
    // What is held is judged again after a failure, so that its age tells.
    const boat = isFailed ? this.boat.boat(c.t) : news.boat;
    if (boat !== null) this.judge(c, boat);
  }

  /**
   * Brings the warning up to date with what is held, puts a new event to the alarm, and then tells
   * status and blindness. It also runs after a failed fetch, on older data.
   */
  private judge(c: StepClock, boat: LatLon): void {
    const { t } = c;
    const { warning, alarm } = this;
    const { index, covered, wanted, tile } = this.fetch.held;
    const edges = tile?.content.edges ?? [];
    const { radarMs = 0, frameMs: newestMs = 0 } = index ?? {};
    // The time of the radar picture counts where there is one; otherwise the index's own frame
    // time, and 0 when no index is held.
    const frameMs = radarMs > 0 ? radarMs : newestMs;
    warning.takeFrame(t, frameMs);
    const isStale = warning.stale(t);
    // A tile that is wanted and not there differs from no tile being wanted, where there are
    // simply no edges.
    const isTileMissing = wanted !== null && tile === null;
    // Null also when the data is stale or there is no index, so the warning is still updated then,
    // and the blindness is named separately below.
    const reason = index && !isStale ? warning.blindReason(t, index, edges, covered, isTileMissing) : null;
    if (reason === null) {
      const event = warning.update(t, edges, boat);
      alarm.goesOn(warning.lead?.edge.id ?? null, t);
      // Entered before the alarm decides, so the outcome of a warning that is held back is
      // followed as well.
      if (event?.kind === "WARNING") this.outcome.warned(t, event.text);
      // The warning learns that it sounded only if the alarm let it. One masked by a louder alarm
      // can thus sound at a later reading.
      if (event && alarm.decide(c, event, boat, this.isLouder)) warning.sounded(t);
    } else warning.gap();
    this.logShadow(t, boat);
    this.setStatus(warning.status(t));
    // Nothing has come in yet, which is normal at the start and so goes through the wait. A stale
    // frame is named by its time at once, as `since:` and the wall ms.
    if (frameMs <= 0) this.setBlind(this.blindSince(c, "yet"));
    else this.setBlind(isStale ? `since:${frameMs}` : reason);
  }

  /** What stands reads in the language and the unit chosen meanwhile, not only once the weather is read again. */
  private reword({ t }: StepClock): void {
    const status = this.warning.status(t);
    // Nothing stands, so there is nothing to put into new words.
    if (status === null) return;
    this.alarm.reword(status);
    this.setStatus(status);
  }

  private setStatus(status: string | null): void {
    // An event goes out on a change alone; judging again with the same words stays silent.
    if (status === this.status) return;
    this.status = status;
    this.out.event("status", status);
  }

  private setBlind(blind: string | null): void {
    if (blind === this.blind) return;
    this.blind = blind;
    this.out.event("blind", blind);
  }

  /**
   * Logs what a second judgement by probability would have done, beside what the live warning
   * does. It runs after the decision, so `liveWouldSound` includes the present frame, and it
   * sounds nothing itself.
   */
  private logShadow(t: number, boat: LatLon): void {
    const { index, frameSeenMs, covered, wanted, tile } = this.fetch.held;
    const radarMs = index?.radarMs ?? 0;
    const nowcastRan = index?.nowcastRan ?? false;
    const tileMissing = wanted !== null && tile === null;
    const facts = { radarMs, frameSeenMs, nowcastRan, covered, tile: tile?.content ?? null, tileMissing };
    const { reason, probability, wouldSound, cell, x, y } = probabilityVerdict(t, facts, boat);
    this.out.log("squall-shadow", {
      probability,
      cell: cell && nowcastRow(cell),
      wouldSound,
      liveWouldSound: this.warning.audible(t),
      blind: reason !== null,
      reason,
      frameMs: radarMs,
      ...{ x, y },
      ...boat,
    });
  }

  /**
   * `watchEnded` marks outcomes closed early, when the judge stops. Each line goes out twice, as a
   * log row and as an event.
   */
  private logOutcomes(records: readonly OutcomeRecord[], watchEnded: boolean): void {
    for (const record of records) {
      const line = outcomeLine(record, watchEnded);
      this.out.log("nmea-comment", { message: line });
      this.out.event("outcome", line);
    }
  }
}
