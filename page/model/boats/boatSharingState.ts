// Who sees the account's boats, as the backend tells. One clock reads it again for all the lines that show it.
import { recordOf } from "../../../src/json.ts";
import { LatestRead, type ReadState } from "../../../src/latestRead.ts";
import type { Share } from "../../../src/social/sharingRules.ts";
import {
  parseSharingStatus,
  type ShareLine,
  type SharingStatus,
  shareLineOf,
} from "../../../src/social/sharingStatus.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import { type CallBackend, callBackend } from "../../backend/backendCall.ts";
import { BackendError } from "../../backend/backendError.ts";

/** The own choice shows at once; how many see her may wait. */
export const SHARING_POLL_MS = 60_000;
/** After "too many". */
export const RATE_LIMIT_MS = 60_000;

export const isRateLimit = (error: unknown): boolean => error instanceof BackendError && error.status === 429;

/** As often one that the backend did not know is asked for again, when something about the boats changed. */
const UNKNOWN_MS = 2000;
/** A line that comes onto the screen takes what was read so lately. */
const FRESH_MS = 5000;

interface KnownBoat {
  /** `at`: wall ms. */
  readonly read: LatestRead<{ readonly status: SharingStatus | null; readonly at: number }>;
  askedMs: number;
}

interface Line {
  readonly vesselOf: () => string | null;
  readonly changed: () => void;
}

export interface SharingRead {
  readonly state: ReadState;
  /** Null also for a boat that the backend does not know. */
  readonly status: SharingStatus | null;
  readonly readAt: number | null;
  /** The last read failed: this is what was known before. */
  readonly isStale: boolean;
  /** She is not this device's to show. */
  readonly hasOtherCrew: boolean;
}

export class BoatSharingState {
  /** Another choice stands: who shows themselves to boats nearby sees others who do. */
  readonly written = new Listeners<void>();
  /** Hears of each boat that the backend does not know as the account's. */
  readonly unknown = new Listeners<string>();
  private readonly call: CallBackend;
  private readonly hasOtherCrew: (vessel: string) => boolean;
  private readonly boats = new Map<string, KnownBoat>();
  private readonly lines = new Set<Line>();
  private account: string | null = null;
  private timer: ReturnType<typeof setInterval> | undefined;
  private notBeforeMs = 0;

  constructor(call: CallBackend = callBackend, hasOtherCrew: (vessel: string) => boolean = () => false) {
    this.call = call;
    this.hasOtherCrew = hasOtherCrew;
  }

  /** What one account may know is not another's. */
  setAccount(account: string | null): void {
    if (account === this.account) return;
    this.account = account;
    this.notBeforeMs = 0;
    for (const { read } of this.boats.values()) read.forget();
    this.boats.clear();
    this.tell();
    this.sync();
  }

  of(vessel: string | null): SharingRead {
    const none = { state: "ready", status: null, readAt: null, isStale: false, hasOtherCrew: false } as const;
    if (vessel === null) return none;
    const { state = "reading", value, failure } = this.boats.get(vessel)?.read ?? {};
    const isStale = state === "ready" && failure !== undefined;
    const status = value?.status ?? null;
    const hasOtherCrew = state === "ready" && status === null && this.hasOtherCrew(vessel);
    return { state, isStale, status, readAt: value?.at ?? null, hasOtherCrew };
  }

  lineOf(vessel: string | null): ShareLine {
    const { state, status, hasOtherCrew } = this.of(vessel);
    return hasOtherCrew ? { k: "otherCrew" } : shareLineOf(state, status);
  }

  /** For the `follows` of a view: as long as it is open, the boat that `vesselOf` names is read again and again. */
  follow(vesselOf: () => string | null): (changed: () => void) => Release {
    return (changed) => {
      const line: Line = { vesselOf, changed };
      this.lines.add(line);
      this.timer ??= setInterval(() => this.readAll(), SHARING_POLL_MS);
      this.sync(FRESH_MS);
      return () => {
        this.lines.delete(line);
        if (this.lines.size > 0) return;
        clearInterval(this.timer);
        this.timer = undefined;
      };
    };
  }

  /** A line may show another boat now: one that was never asked for is read at once, others after `freshMs`. */
  sync(freshMs = Number.POSITIVE_INFINITY): void {
    const now = performance.now();
    for (const vessel of this.shown()) {
      const known = this.boats.get(vessel);
      // The backend hears of a new boat a little later than the page.
      const limitMs = known?.read.value?.status === null ? Math.min(freshMs, UNKNOWN_MS) : freshMs;
      if (!known || now - known.askedMs > limitMs) void this.read(vessel);
    }
  }

  async read(vessel: string): Promise<void> {
    if (this.account === null || performance.now() < this.notBeforeMs) return;
    const known = this.known(vessel);
    known.askedMs = performance.now();
    const isRead = await known.read.read(async () => {
      const { data, problem } = await this.call("boat_sharing", { p_vessel: vessel });
      if (problem) throw problem;
      return { status: statusOf(data), at: Date.now() };
    });
    if (isRead && known.read.value?.status === null) this.unknown.tell(vessel);
    if (!isRead && isRateLimit(known.read.failure)) this.notBeforeMs = performance.now() + RATE_LIMIT_MS;
  }

  /** Fails with the backend's refusal. */
  async write(vessel: string, share: Share): Promise<void> {
    const { account } = this;
    const { data, problem } = await this.call("set_boat_sharing", { p_vessel: vessel, p_share: share });
    if (problem) throw problem;
    const status = statusOf(data);
    if (account !== this.account) return;
    this.known(vessel).read.set({ status, at: Date.now() });
    this.written.tell();
  }

  private known(vessel: string): KnownBoat {
    const known = this.boats.get(vessel) ?? { read: new LatestRead(() => this.tell()), askedMs: 0 };
    this.boats.set(vessel, known);
    return known;
  }

  private shown(): ReadonlySet<string> {
    return new Set([...this.lines].flatMap(({ vesselOf }) => vesselOf() ?? []));
  }

  private readAll(): void {
    if (document.visibilityState !== "visible") return;
    for (const vessel of this.shown()) void this.read(vessel);
  }

  private tell(): void {
    for (const { changed } of [...this.lines]) changed();
  }
}

/** Null: the backend does not know her. Whoever took nonsense for a status would tell the user of a choice that is not theirs. */
function statusOf(data: unknown): SharingStatus | null {
  if ((data ?? null) !== null && typeof recordOf(data).share !== "string") throw new BackendError("no sharing status");
  return parseSharingStatus(data);
}
