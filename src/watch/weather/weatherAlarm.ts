// The sound of the squall warning: what lets it sound, what keeps it quiet, and what ends it.
import type { LatLon } from "../../geo.ts";
import { asText, type JsonRecord, listOf } from "../../json.ts";
import { isFiniteNumber } from "../../numbers.ts";
import type { StepClock } from "../context.ts";
import type { CrewSilenceFact } from "../crew/crewFacts.ts";
import type { CoreCommand, CoreInput } from "../input.ts";
import {
  AUDIBLE_STAGE,
  CrewSilences,
  parseStage,
  type StageList,
  type WeatherSilence,
  warningEvent,
} from "./crewSilences.ts";
import type { WeatherOutput } from "./weatherOutput.ts";
import { Burst, WeatherQuiet } from "./weatherQuiet.ts";
import { threatLine } from "./weatherRows.ts";
import type { WarningEvent } from "./weatherWarning.ts";

/** The hours of the notification's silence buttons. */
const SILENCE_HOURS = new Map<unknown, number>([
  ["silence-1h", 1],
  ["silence-8h", 8],
]);

/** What a restart needs of it. Wall ms, 0 for never, unless the name says otherwise. */
export interface WeatherAlarmSnapshot {
  /** The words of the last warning given, until it ends. */
  readonly warningText: string | null;
  readonly lastSound: number;
  readonly silencedUntil: number;
  /** Monotonic, -1 while nothing sounds. */
  readonly burstSince: number;
  /** The warning that sounded last. */
  readonly soundingCell: string | null;
  readonly soundingStage: StageList;
}

export class WeatherAlarm {
  private text: string | null;
  private cell: string | null;
  private stage: StageList;
  private readonly burst = new Burst();
  private readonly quiet = new WeatherQuiet();
  private readonly silences = new CrewSilences();
  private readonly out: WeatherOutput;

  constructor(saved: JsonRecord, out: WeatherOutput) {
    this.out = out;
    this.text = asText(saved.warningText);
    this.cell = asText(saved.soundingCell);
    this.stage = parseStage(saved.soundingStage) ?? [];
    this.burst.restore(saved.burstSince);
    if (isFiniteNumber(saved.lastSound)) this.quiet.lastSound = saved.lastSound;
    if (isFiniteNumber(saved.silencedUntil)) this.quiet.silencedUntil = saved.silencedUntil;
  }

  snapshot(): WeatherAlarmSnapshot {
    return {
      warningText: this.text,
      lastSound: this.quiet.lastSound,
      silencedUntil: this.quiet.silencedUntil,
      burstSince: this.burst.started ?? -1,
      soundingCell: this.cell,
      soundingStage: this.stage,
    };
  }

  /** The first step after a restart. A device that was started anew has a monotonic clock that knows nothing of before. */
  restarted({ m }: StepClock): void {
    if ((this.burst.started ?? m) <= m) return;
    this.quieten();
    this.out.changed();
  }

  /** The words of the warning, whether it sounds or was held back. */
  get warningText(): string | null {
    return this.text;
  }

  reword(text: string): void {
    this.text &&= text;
  }

  sounding(m: number): boolean {
    return this.burst.sounding(m);
  }

  /** When it stands down, monotonic. */
  get due(): number | null {
    return this.burst.end;
  }

  /** What silences the warning that sounds. */
  silence(m: number): readonly WeatherSilence[] {
    return this.sounding(m) && this.cell !== null ? [warningEvent(this.cell, this.stage)] : [];
  }

  /** One sounding is over by itself. */
  standDown({ m }: StepClock): void {
    if (!this.burst.standDown(m)) return;
    this.text = null;
    this.out.log("stand-down", { alarm: "weather", reason: "burst-ended" });
    this.out.event("stand-down");
    this.out.changed();
  }

  /** The edge leads the judgement, so what silenced it lasts. */
  goesOn(cell: string | null, t: number): void {
    this.silences.warned(cell, t);
  }

  /** Whether a warning sounds, against silences, quiet hours and a louder alarm. */
  decide({ t, m }: StepClock, { kind, text, lead }: WarningEvent, boat: LatLon, isLouder: boolean): boolean {
    const { out } = this;
    const cell = lead?.edge.id ?? null;
    const stage: StageList = lead ? AUDIBLE_STAGE : [];
    const silencedBy = cell === null ? null : this.silences.covers(cell, stage, t);
    const quiet = cell === null || silencedBy !== null ? null : this.quiet.held(t);
    const isDue = cell !== null && silencedBy === null && quiet === null;
    const masked = isDue && isLouder;
    const sounds = isDue && !masked;
    out.log("alarm-decision", {
      alarm: "weather",
      decision: kind.toLowerCase(),
      audible: kind === "WARNING",
      sounds,
      reason: text,
      ...boat,
      cell,
      stage: stage.join(","),
      silencedBy,
      quiet,
      quietUntil: quiet && this.quiet.quietUntil,
      masked,
    });
    if (kind === "CLEAR") {
      out.event("clear", "clear: ");
      this.text = null;
      return false;
    }
    const verdict = sounds ? "audible" : silencedBy !== null ? "held" : (quiet ?? "masked");
    out.event(sounds ? "warning" : "held", `warning ${verdict}: ${text}${threatLine(lead, boat)}`);
    this.text = text;
    if (!sounds) return false;
    this.quiet.sounded(t);
    this.burst.raise(m);
    this.cell = cell;
    this.stage = stage;
    out.changed();
    return true;
  }

  // ---- what ends it

  /** Without a word: whoever asks tells why. */
  quieten(): void {
    this.burst.clear();
    this.text = null;
  }

  private end(reason: string, fields: object = {}): void {
    this.quieten();
    this.out.log("alarm-ended", { alarm: "weather", reason, ...fields });
    this.out.changed();
  }

  /** A silence button of the notification. Answers whether it is one. */
  silenceFor({ t }: StepClock, action: unknown, from: string): boolean {
    const hours = SILENCE_HOURS.get(action);
    if (hours === undefined) return false;
    const until = this.quiet.silence(t, hours);
    this.quieten();
    this.out.log("weather-action", { action, from, until });
    this.out.event("quiet", `${until}`);
    this.out.changed();
    return true;
  }

  /** Adds the silence of the warning that sounds to an "anchor.silence" command: so the crew hears which one it was. */
  augmentSilence({ m }: StepClock, input: CoreInput): CoreInput {
    const { kind, cmd } = input;
    const own = this.silence(m);
    if (kind !== "command" || cmd?.type !== "anchor.silence" || own.length === 0) return input;
    const given = listOf(cmd.weather);
    return { ...input, cmd: { ...cmd, weather: [...given, ...own] } };
  }

  silencedHere(c: StepClock, { weather }: CoreCommand): void {
    this.silences.take(weather ?? this.silence(c.m), "here", c.t);
    if (this.isSilenced(c, this.silences)) this.end("silence");
  }

  /** A press that is heard of late ends the alarm it was meant for, and silences no later warning. */
  silencedByCrew(c: StepClock, { silence, from: by, at, late }: CrewSilenceFact): void {
    const pressedAt = late ? at : null;
    const silences = pressedAt === null ? this.silences : new CrewSilences();
    silences.take(silence.weather, by, c.t);
    if (!this.beganBy(c, pressedAt) || !this.isSilenced(c, silences)) return;
    this.end("crew-silence");
    this.out.event("crew-silenced", by);
  }

  /** Ends what began no later than the Raise. `at`: its wall time, null for one pressed here and now. */
  endByRaise(c: StepClock, at: number | null, reason: "raise" | "crew-raise"): void {
    if (this.beganBy(c, at)) this.end(reason, { at });
  }

  private isSilenced({ t, m }: StepClock, silences: CrewSilences): boolean {
    return this.silence(m).some(({ cell, stage }) => silences.covers(cell, stage, t) !== null);
  }

  /** Whether it sounds, and did so at that wall time. */
  private beganBy({ t, m }: StepClock, at: number | null): boolean {
    const { started } = this.burst;
    return started !== null && this.sounding(m) && (at === null || t - (m - started) <= at);
  }
}
