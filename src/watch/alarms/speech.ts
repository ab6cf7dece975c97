// Says the depth under the boat as it changes, and texts on request, unless an alarm sounds.
import { sounderWaterDepthM } from "../../compute/sounderAlarm.ts";
import { bit } from "../../crew/relayGroups.ts";
import { voiceLang, voiceTag } from "../../i18n/index.ts";
import { asText, isRecord, recordOf } from "../../json.ts";
import type { DepthReading } from "../../nmea/reading.ts";
import { earliest, isFiniteNumber, isPositiveNumber } from "../../numbers.ts";
import { SOUND_PRIORITY } from "../../sound/alarmSounds.ts";
import { spokenNumber } from "../../sound/spokenNumber.ts";
import { FRESHNESS_MS, type Stamp } from "../../time/freshness.ts";
import type { ObservationClock } from "../../time/observationClock.ts";
import { M_PER_FT, toSide } from "../../units.ts";
import type { CoreHost } from "../context.ts";
import type { CoreCommand, CoreInput } from "../input.ts";
import type { CoreRequest } from "../request.ts";
import { storedJson } from "../storedJson.ts";

/** A reading older than this is never spoken. */
const CALLOUT_FRESH_MS = FRESHNESS_MS.speech;
const CALLOUT_GAP_MS = 3000;
const CALLOUT_HEARTBEAT_MS = 15_000;
/** A depth that moved by this part of the last one spoken is worth a callout. */
const CALLOUT_MIN_CHANGE = 0.075;
const CONFIG_KEY = "speech.config";

export interface CalloutConfig {
  /** "depth": callouts are on. */
  readonly source: "depth" | "none";
  readonly lengthUnit: "ft" | "m";
  readonly draftM: number;
  readonly transducerDepthM: number;
  /** The oldest reading spoken. */
  readonly depthFreshMs: number;
  /** The least time between two callouts. */
  readonly gapMs: number;
  /** After this long the depth is said again, changed or not. */
  readonly heartbeatMs: number;
}

export type SpeechCommand =
  | ({ readonly type: "speech.configure" } & Omit<CalloutConfig, "depthFreshMs" | "gapMs" | "heartbeatMs">)
  | {
      readonly type: "speech.speak";
      readonly text: string;
      /** A language tag; the voice's own without one. */
      readonly lang?: string;
    };

export function calloutConfig(value: unknown): CalloutConfig {
  const { source, lengthUnit, draftM, transducerDepthM, ...times } = recordOf(value);
  const ms = (time: unknown, otherwise: number) => (isPositiveNumber(time) && Math.round(time)) || otherwise;
  return {
    source: source === "depth" ? source : "none",
    lengthUnit: lengthUnit === "ft" ? lengthUnit : "m",
    draftM: isFiniteNumber(draftM) ? draftM : 0,
    transducerDepthM: isFiniteNumber(transducerDepthM) ? transducerDepthM : 0,
    depthFreshMs: Math.min(CALLOUT_FRESH_MS, ms(times.depthFreshMs, CALLOUT_FRESH_MS)),
    gapMs: ms(times.gapMs, CALLOUT_GAP_MS),
    heartbeatMs: ms(times.heartbeatMs, CALLOUT_HEARTBEAT_MS),
  };
}

type Observation = Partial<Pick<Stamp, "observedAt" | "uncertaintyMs" | "deviceId">>;

interface CalloutReading {
  readonly text: string;
  /** The unit and the figure. */
  readonly key: string;
  readonly valueM: number;
  readonly observation: Observation;
}

interface Utterance {
  readonly id: string;
  readonly text: string;
  readonly lang: string;
  readonly observation: Observation | null;
  /** A depth callout, not a text on request. */
  readonly callout: boolean;
  started: boolean;
  sent: boolean;
}

/** Follows one utterance at a time: asks the host to say it, and hears how that goes. */
export class Speech {
  private readonly clock: ObservationClock;
  private readonly store: CoreHost;
  private config: CalloutConfig;
  /** The depth called out last, since there has been a reading. */
  private last: CalloutReading | null = null;
  private lastM = Number.NEGATIVE_INFINITY;
  private utterance: Utterance | null = null;
  private count = 0;
  /** Whether the host's speech engine is ready, and whether it was asked to be. */
  private isReady = false;
  private isPreparing = false;
  private wakeM: number | null = null;

  constructor(clock: ObservationClock, store: CoreHost) {
    this.clock = clock;
    this.store = store;
    this.config = calloutConfig(storedJson(store, CONFIG_KEY));
  }

  /** The groups of readings that the callouts take from the crew. */
  get demandGroups(): number {
    return this.config.source === "depth" ? bit("depth") : 0;
  }

  get boat(): { readonly draft: number; readonly transducerDepth: number } {
    return { draft: this.config.draftM, transducerDepth: this.config.transducerDepthM };
  }

  due(): number | null {
    return this.wakeM;
  }

  /** `sound`: what the step's output plays. New requests are added to `requests`. */
  step(
    input: CoreInput,
    depth: DepthReading | null,
    sound: { readonly priority: number } | null,
    requests: CoreRequest[],
  ): void {
    const { m = 0, cmd } = input;
    this.wakeM = null;
    if (input.kind === "command" && cmd) this.command(m, cmd, requests);
    if (input.kind === "tts" && input.event === "ready") {
      this.isReady = input.ready === true;
      this.isPreparing = false;
      if (!this.isReady) this.stop(requests);
    }
    const reading = depth && this.reading(depth, m);
    if (reading) this.callOut(m, reading, requests);
    else this.last = null;
    this.follow(input, m, reading, sound, requests);
    if (this.utterance && !this.utterance.started) this.send(this.utterance, m, requests);

    // A page that asks can answer. One that was asked before may have gone without a word, or not yet have been there.
    const isAsked = cmd?.type === "speech.configure" || cmd?.type === "speech.prepare";
    if (this.isReady || !(isAsked || (this.utterance !== null && !this.isPreparing))) return;
    this.isPreparing = true;
    requests.push({ kind: "speak", op: "prepare" });
  }

  private command(m: number, command: CoreCommand, requests: CoreRequest[]): void {
    const { type, text, observation, lang } = command;
    if (type === "speech.configure") this.configure(calloutConfig(command));
    else if (type === "speech.stop") this.stop(requests);
    else if (type === "speech.speak" && asText(text)?.trim()) {
      const observed = isRecord(observation) ? observedOf(observation) : null;
      this.say(
        m,
        { text: String(text), lang: asText(lang) || voiceTag(), observation: observed, callout: false },
        requests,
      );
    }
  }

  private configure(next: CalloutConfig): void {
    const { config } = this;
    if (JSON.stringify(next) === JSON.stringify(config)) return;
    const isSameFigure =
      next.lengthUnit === config.lengthUnit &&
      next.draftM === config.draftM &&
      next.transducerDepthM === config.transducerDepthM;
    if (next.source !== config.source) this.lastM = Number.NEGATIVE_INFINITY;
    if (next.source !== config.source || !isSameFigure) this.last = null;
    this.config = next;
    this.store.kvPut(CONFIG_KEY, JSON.stringify(next));
  }

  private say(m: number, said: Omit<Utterance, "id" | "started" | "sent">, requests: CoreRequest[]): void {
    this.stop(requests);
    this.count += 1;
    this.utterance = { ...said, id: `speech-${m}-${this.count}`, started: false, sent: false };
  }

  private stop(requests: CoreRequest[]): void {
    if (this.utterance?.sent) requests.push({ kind: "speak", op: "stop", id: this.utterance.id });
    this.utterance = null;
  }

  private ageMs(observation: Observation, m: number): number {
    return this.clock.age(observation, m) ?? Number.POSITIVE_INFINITY;
  }

  /** Wakes the core when the observation grows older than that. */
  private wakeWhenOlder(observation: Observation, limitMs: number, m: number): void {
    this.wakeBy(m + Math.max(1, Math.floor(limitMs - this.ageMs(observation, m)) + 1));
  }

  private wakeBy(m: number): void {
    this.wakeM = earliest(this.wakeM, m) ?? null;
  }

  /** The depth as it may be called out now. */
  private reading(depth: DepthReading, m: number): CalloutReading | null {
    const { source, lengthUnit, depthFreshMs } = this.config;
    if (source !== "depth" || depth.noBottom || this.ageMs(observedOf(depth), m) > depthFreshMs) return null;
    const fromSurfaceM = sounderWaterDepthM(depth, this.boat);
    const valueM = Number.isFinite(fromSurfaceM) ? fromSurfaceM : (depth.depthBelowTransducerM ?? Number.NaN);
    const figure = toSide(lengthUnit === "ft" ? valueM / M_PER_FT : valueM, 0.1).toFixed(1);
    const text = spokenNumber(figure, voiceLang() ?? undefined);
    return text === "" ? null : { text, key: `${lengthUnit}:${figure}`, valueM, observation: observedOf(depth) };
  }

  private callOut(m: number, reading: CalloutReading, requests: CoreRequest[]): void {
    const { depthFreshMs, gapMs } = this.config;
    this.wakeWhenOlder(reading.observation, depthFreshMs, m);
    if (!this.isCalloutDue(m, reading)) return;
    const freeAt = this.lastM + gapMs;
    if (m < freeAt) {
      this.wakeBy(freeAt);
      return;
    }
    this.last = reading;
    this.lastM = m;
    const { text, observation } = reading;
    this.say(m, { text, lang: voiceTag(), observation, callout: true }, requests);
  }

  private isCalloutDue(m: number, { key, valueM }: CalloutReading): boolean {
    const { last } = this;
    if (last === null || m - this.lastM >= this.config.heartbeatMs) return true;
    return key !== last.key && Math.abs(valueM - last.valueM) >= CALLOUT_MIN_CHANGE * last.valueM;
  }

  /** Stops what an alarm drowns or what is no longer true, and hears the host on the rest. */
  private follow(
    { kind, event, id }: CoreInput,
    m: number,
    reading: CalloutReading | null,
    sound: { readonly priority: number } | null,
    requests: CoreRequest[],
  ): void {
    const { utterance } = this;
    if (!utterance) return;
    const isDrowned = sound !== null && sound.priority > SOUND_PRIORITY.speech;
    if (isDrowned || (!utterance.started && !this.isTrue(utterance, m, reading))) this.stop(requests);
    else if (kind === "tts" && id === utterance.id) {
      if (event === "started") utterance.started = true;
      else this.utterance = null;
    }
  }

  private isTrue({ observation, callout, text }: Utterance, m: number, reading: CalloutReading | null): boolean {
    if (observation && this.ageMs(observation, m) > CALLOUT_FRESH_MS) return false;
    // A newer reading of the same figure bears it out: a fast sounder has one before any voice begins.
    return !callout || reading?.text === text;
  }

  private send(utterance: Utterance, m: number, requests: CoreRequest[]): void {
    const { id, text, lang, observation } = utterance;
    if (observation) this.wakeWhenOlder(observation, CALLOUT_FRESH_MS, m);
    if (utterance.sent || !this.isReady) return;
    utterance.sent = true;
    requests.push({ kind: "speak", op: "speak", id, text, lang });
  }
}

/** With the device: the ages of its own readings need no allowance for its clock. */
function observedOf({ observedAt, uncertaintyMs, deviceId }: { readonly [K in keyof Stamp]?: unknown }): Observation {
  return {
    ...(isFiniteNumber(observedAt) && { observedAt }),
    ...(isFiniteNumber(uncertaintyMs) && { uncertaintyMs }),
    ...(typeof deviceId === "string" && { deviceId }),
  };
}
