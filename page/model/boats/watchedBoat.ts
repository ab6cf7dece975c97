// A boat as whoever has her live link sees her: asked for again and again, and heard from herself between.
import { type Bbox, type LatLon, parsePlace } from "../../../src/geo.ts";
import { asText, isRecord, type JsonRecord, recordOf } from "../../../src/json.ts";
import { finiteOrNull } from "../../../src/numbers.ts";
import { type TrackPoint, timeOf } from "../../../src/social/liveBoat.ts";
import { SharedTrackReader, type TrackPages } from "../../../src/social/sharedTrackReader.ts";
import type { CallBackend } from "../../backend/backendCall.ts";
import { BackendError } from "../../backend/backendError.ts";
import { isRateLimit, RATE_LIMIT_MS } from "./boatSharingState.ts";

const ASK_MS = 15_000;
/** Positions heard since the last answer: an hour of them. */
const HEARD_MAX = 1200;

const ANSWERS = ["valid", "not_sharing", "invalid", "expired", "revoked"] as const;
/** "not_sharing": she does not send where she is now. */
export type WatchedState = (typeof ANSWERS)[number] | "loading" | "offline" | "rateLimited";

export interface WatchedFix extends LatLon {
  /** Wall ms. */
  readonly time: number;
  /** Degrees true. */
  readonly heading: number | null;
  /** Metres per second. */
  readonly speed: number | null;
}

export interface WatchedBoatParts {
  readonly token: string;
  readonly call: CallBackend;
  readonly hear: (token: string, hear: (message: unknown) => void) => () => void;
  readonly pages: TrackPages;
  readonly view: () => Bbox | null;
  readonly changed: () => void;
}

function fixOf(value: unknown, timeName: "time" | "fixed_at"): WatchedFix | null {
  const place = parsePlace(value);
  const fields = recordOf(value);
  const time = timeOf(fields[timeName]);
  if (!place || time === null) return null;
  return { ...place, time, heading: finiteOrNull(fields.heading), speed: finiteOrNull(fields.speed) };
}

export class WatchedBoat {
  state: WatchedState = "loading";
  name = "";
  about = "";
  /** An address on the backend's own host. */
  cover: string | null = null;
  fix: WatchedFix | null = null;
  private readonly parts: WatchedBoatParts;
  private readonly reader: SharedTrackReader;
  private heard: readonly TrackPoint[] = [];
  private isAsking = false;
  /** The backend told what is known of her, which may be no name. */
  private isKnown = false;
  private notBeforeMs = 0;

  constructor(parts: WatchedBoatParts) {
    this.parts = parts;
    this.reader = new SharedTrackReader(parts.pages);
  }

  get points(): readonly TrackPoint[] {
    return this.isShown ? this.reader.points(this.heard) : [];
  }

  /** There is a boat to look at. */
  get isShown(): boolean {
    return !(["invalid", "expired", "revoked"] as readonly WatchedState[]).includes(this.state);
  }

  start(): void {
    const end = this.parts.hear(this.parts.token, (message) => this.hear(message));
    const timer = setInterval(() => void ask(), ASK_MS);
    const ask = async () => {
      await this.ask();
      // Such a link never works again.
      if (this.isShown) return;
      clearInterval(timer);
      end();
    };
    void this.reader.restore().then(ask);
  }

  async ask(why: "poll" | "view" = "poll"): Promise<void> {
    if (this.isAsking || document.visibilityState !== "visible" || performance.now() < this.notBeforeMs) return;
    this.isAsking = true;
    const { call, changed, token, view } = this.parts;
    try {
      await this.reader.read({
        ...{ why, view, changed, isWanted: () => this.isShown },
        ask: async (p_request) => {
          const { data, problem } = await call("live_view", { p_token: token, p_request });
          if (problem) throw problem;
          return this.take(recordOf(data));
        },
      });
    } catch (error) {
      const isLimited = isRateLimit(error);
      if (isLimited) this.notBeforeMs = performance.now() + RATE_LIMIT_MS;
      // A link that was cut short, or pasted without its end.
      const isNoToken = error instanceof BackendError && error.hint === "fields";
      if (this.isShown) this.state = isLimited ? "rateLimited" : isNoToken ? "invalid" : "offline";
    }
    this.isAsking = false;
    changed();
  }

  /** Answers with the piece of her track. */
  private take(answer: JsonRecord): JsonRecord {
    const state = ANSWERS.find((one) => one === answer.state);
    if (!state) throw new Error("live_view answered no state");
    this.state = state;
    this.isKnown = true;
    const boat = recordOf(answer.boat);
    this.name = asText(boat.name)?.trim() ?? "";
    this.about = asText(boat.about)?.trim() ?? "";
    this.cover = asText(boat.cover);
    const fix = fixOf(answer.fix, "fixed_at");
    if (fix && fix.time >= (this.fix?.time ?? 0)) this.fix = fix;
    if (!this.isShown) {
      this.fix = null;
      this.heard = [];
      // Nor does this browser keep what it may no longer show.
      void this.reader.clear();
    }
    return recordOf(answer.track);
  }

  private hear(message: unknown): void {
    const fix = isRecord(message) && message.v === 1 ? fixOf(message.fix, "time") : null;
    if (!fix || !this.isShown || !this.isKnown || fix.time <= (this.fix?.time ?? 0)) return;
    this.fix = fix;
    this.state = "valid";
    this.heard = [...this.heard, [fix.lon, fix.lat, fix.time] as const].slice(-HEARD_MAX);
    this.parts.changed();
  }
}
