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

interface Answer {
  readonly status: SharingStatus | null;
  /** Wall ms. */
  readonly at: number;
  /** Monotonic, as are the times below. */
  readonly atMs: number;
}

interface KnownBoat {
  readonly read: LatestRead<Answer>;
  askedMs: number;
  /** What was answered before says nothing of today. It shows again, with its age, where no newer one can be had. */
  countsFromMs: number;
}

/** How the backend may know the boat that this device is aboard: not yet, with another crew, or as one of the account's. */
export type BoatStanding = "new" | "otherCrew" | "known";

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
  private readonly standingOf: (vessel: string) => BoatStanding;
  private readonly boats = new Map<string, KnownBoat>();
  private readonly lines = new Set<Line>();
  /** The boats that the lines named last. */
  private onScreen: ReadonlySet<string> = new Set();
  private account: string | null = null;
  private timer: ReturnType<typeof setInterval> | undefined;
  private notBeforeMs = 0;

  constructor(call: CallBackend = callBackend, standingOf: (vessel: string) => BoatStanding = () => "new") {
    this.call = call;
    this.standingOf = standingOf;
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
    const known = this.boats.get(vessel);
    const { state = "reading", value, failure } = known?.read ?? {};
    const isStale = state === "ready" && failure !== undefined;
    const reading = { ...none, state: "reading" } as const;
    if (known && value && value.atMs < known.countsFromMs && !isStale) return reading;
    const status = value?.status ?? null;
    const standing = state === "ready" && status === null ? this.standingOf(vessel) : null;
    // She was sold, or this device taken off her: it hears so with the next claim of its seat, or list of boats.
    if (standing === "known") return reading;
    return { state, isStale, status, readAt: value?.at ?? null, hasOtherCrew: standing === "otherCrew" };
  }

  lineOf(vessel: string | null): ShareLine {
    const { state, status, hasOtherCrew, isStale, readAt } = this.of(vessel);
    return hasOtherCrew ? { k: "otherCrew" } : shareLineOf(state, status, isStale ? readAt : null);
  }

  /** For the `follows` of a view: as long as it is open, the boat that `vesselOf` names is read again and again. */
  follow(vesselOf: () => string | null): (changed: () => void) => Release {
    return (changed) => {
      const line: Line = { vesselOf, changed };
      this.lines.add(line);
      this.timer ??= setInterval(() => this.readAll(), SHARING_POLL_MS);
      this.sync();
      return () => {
        this.lines.delete(line);
        this.onScreen = this.shown();
        if (this.lines.size > 0) return;
        clearInterval(this.timer);
        this.timer = undefined;
      };
    };
  }

  /** A line may show another boat now, or the page came into sight. A boat that comes onto the screen is read at once. */
  sync(): void {
    const now = performance.now();
    const before = this.onScreen;
    this.onScreen = this.shown();
    for (const vessel of this.onScreen) {
      const known = this.boats.get(vessel);
      if (known && !before.has(vessel)) known.countsFromMs = Math.max(known.countsFromMs, now - FRESH_MS);
      // The backend hears of a new boat a little later than the page.
      const limitMs = known?.read.value?.status === null ? UNKNOWN_MS : Number.POSITIVE_INFINITY;
      if (!known || known.askedMs < known.countsFromMs || now - known.askedMs > limitMs) void this.read(vessel);
    }
  }

  /** Somebody else may have chosen, or a boat was sold: what is shown is read anew, all else forgotten. */
  renew(sold: string | null = null): void {
    for (const [vessel, { read }] of this.boats) {
      if (this.onScreen.has(vessel) && vessel !== sold) void this.read(vessel);
      else {
        read.forget();
        this.boats.delete(vessel);
      }
    }
    this.sync();
  }

  async read(vessel: string): Promise<void> {
    if (this.account === null || performance.now() < this.notBeforeMs) return;
    const known = this.known(vessel);
    known.askedMs = performance.now();
    const isRead = await known.read.read(async () => {
      const { data, problem } = await this.call("boat_sharing", { p_vessel: vessel });
      if (problem) throw problem;
      return answerOf(statusOf(data));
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
    this.known(vessel).read.set(answerOf(status));
    this.written.tell();
  }

  private known(vessel: string): KnownBoat {
    const known = this.boats.get(vessel) ?? { read: new LatestRead(() => this.tell()), askedMs: 0, countsFromMs: 0 };
    this.boats.set(vessel, known);
    return known;
  }

  private shown(): ReadonlySet<string> {
    if (document.visibilityState !== "visible") return new Set();
    return new Set([...this.lines].flatMap(({ vesselOf }) => vesselOf() ?? []));
  }

  private readAll(): void {
    for (const vessel of this.shown()) void this.read(vessel);
  }

  private tell(): void {
    for (const { changed } of [...this.lines]) changed();
  }
}

const answerOf = (status: SharingStatus | null): Answer => ({ status, at: Date.now(), atMs: performance.now() });

/** Null: the backend does not know her. Whoever took nonsense for a status would tell the user of a choice that is not theirs. */
function statusOf(data: unknown): SharingStatus | null {
  if ((data ?? null) !== null && typeof recordOf(data).share !== "string") throw new BackendError("no sharing status");
  return parseSharingStatus(data);
}
