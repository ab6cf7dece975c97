// Figures that the page says aloud by itself. The depth under the boat is the core's to say: fed with it too, this
// would say everything twice.
import { lang, say, voiceLang } from "../../src/i18n/index.ts";
import { spokenNumber } from "../../src/sound/spokenNumber.ts";
import { FRESHNESS_MS, type Stamp } from "../../src/time/freshness.ts";
import { type DistanceUnit, lengthUnit, rangeFigure, toDisplay, toSide } from "../../src/units.ts";

export interface SpokenFigure {
  /** The unit and the figure: the same key says the same. */
  readonly key: string;
  readonly text: string;
}

/** Nothing for a depth that is none. */
export function spokenDepth(metres: number): SpokenFigure | null {
  if (!Number.isFinite(metres) || metres < 0) return null;
  return spokenFigure(toSide(toDisplay(metres), 0.1).toFixed(1), lengthUnit());
}

/** As `fmtRange` writes it. */
export function spokenRange(metres: number): SpokenFigure | null {
  const { value, decimals, unit } = rangeFigure(metres);
  return spokenFigure(value.toFixed(decimals), unit);
}

/** A figure with a decimal point, in the voice's language. Metres and feet go without saying. */
export function spokenFigure(figure: string, unit: "m" | "ft" | DistanceUnit): SpokenFigure | null {
  const key = `${unit}:${figure}`;
  const voice = voiceLang() ?? lang();
  if (unit === "m" || unit === "ft") return said(key, spokenNumber(figure, voice));
  const short = figure.includes(".") ? figure.replace(/\.?0+$/, "") : figure;
  const number = spokenNumber(short, voice);
  const words = say(`callouts.unit.${unit}`, { n: Number(short) });
  return said(key, number && words.replace(/[\d.,]+/, number));
}

const said = (key: string, text: string): SpokenFigure | null => (text === "" ? null : { key, text });

export type Observation = Partial<Pick<Stamp, "observedAt" | "uncertaintyMs" | "deviceId">>;

export interface CalloutClock {
  /** Monotonic milliseconds. */
  now(): number;
  /** Nothing when it cannot be told. */
  age(observation: Observation): number | undefined;
  setTimer(run: () => void, ms: number): number;
  clearTimer(id: number): void;
}

/** The least time between two callouts. */
const GAP_MS = 3000;
/** A figure that moved by this part of the last one is worth a callout. */
const MIN_CHANGE = 0.075;

interface Callout extends SpokenFigure {
  readonly valueM: number;
  readonly observation: Observation;
  readonly ageMs: number;
  readonly queuedM: number;
}

export class SpokenCalloutThrottle {
  private readonly speak: (text: string, observation: Observation) => void;
  private readonly clock: CalloutClock;
  private last: { readonly key: string; readonly valueM: number } | undefined;
  private lastM = Number.NEGATIVE_INFINITY;
  private timer: number | undefined;

  constructor(speak: (text: string, observation: Observation) => void, clock: CalloutClock) {
    this.speak = speak;
    this.clock = clock;
  }

  /** Callouts begin: what was said before does not count. */
  start(): void {
    this.resetValue();
    this.lastM = Number.NEGATIVE_INFINITY;
  }

  /** Another thing is measured now. */
  resetValue(): void {
    this.cancel();
    this.last = undefined;
  }

  /** Says it now, at its turn, or not at all. */
  speakIfChanged({ key, text }: SpokenFigure, valueM: number, observation: Observation): void {
    this.cancel();
    const { clock } = this;
    const ageMs = clock.age(observation);
    if (key === "" || !isFresh(ageMs) || !this.isNews(key, valueM)) return;
    const queuedM = clock.now();
    const callout = { key, text, valueM, observation, ageMs, queuedM };
    const waitMs = Math.max(0, GAP_MS - (queuedM - this.lastM));
    if (waitMs === 0) this.say(callout);
    else {
      const run = () => {
        this.timer = undefined;
        this.say(callout);
      };
      this.timer = clock.setTimer(run, Math.min(waitMs, FRESHNESS_MS.speech - ageMs + 1));
    }
  }

  private isNews(key: string, valueM: number): boolean {
    const { last } = this;
    return !last || (key !== last.key && Math.abs(valueM - last.valueM) >= MIN_CHANGE * last.valueM);
  }

  private say({ key, text, valueM, observation, ageMs, queuedM }: Callout): void {
    const nowM = this.clock.now();
    const age = Math.max(this.clock.age(observation) ?? 0, ageMs + nowM - queuedM);
    if (!isFresh(age)) return;
    this.last = { key, valueM };
    this.lastM = nowM;
    this.speak(text, observation);
  }

  private cancel(): void {
    if (this.timer !== undefined) this.clock.clearTimer(this.timer);
    this.timer = undefined;
  }
}

const isFresh = (ageMs: number | undefined): ageMs is number =>
  ageMs !== undefined && ageMs >= 0 && ageMs <= FRESHNESS_MS.speech;
