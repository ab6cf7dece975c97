// What the server says of publishing the boat on which this device is, and how long that is believed.
import { isRecord } from "../../../json.ts";
import { isFiniteNumber } from "../../../numbers.ts";

const READ_MS = 120_000;
const FRESH_MS = 3 * READ_MS;
const READ_RETRY_MS = 30_000;
/** One answer never grants more: whoever goes on watching is told again. */
const VIEWED_MAX_MS = 60_000;

/** What the server says of the crew's boat. Each answer is another object. */
export interface BoatWord {
  /** The account that owns her. */
  readonly owner: string | null;
  /** Who asks to join her crew, unread. */
  readonly requests: readonly unknown[];
  /** When she was sold last, wall ms, unread. */
  readonly sold_at?: unknown;
  /** A sale ended the crew's key, and her owner is to make the next one. Unread. */
  readonly key_over?: unknown;
  /** Devices that left by themselves, `device`, and when, `at`, wall ms. Unread. */
  readonly left?: unknown;
  /** The crew's present key, by those who told of it, for a device that has an earlier one. Unread. */
  readonly keys?: unknown;
}

/** The server's state of a boat. Times are wall ms of the server's clock. */
export interface BoatProjection extends BoatWord {
  readonly at: number;
  /** When her track began. */
  readonly start: number | null;
  readonly revision: number;
  /** Somebody watches her live link until then. */
  readonly viewed_until: number | null;
  /** The hashes of the live links that are watched, unread. */
  readonly links?: unknown;
}

/** The state's section `service`. */
export interface BoatServiceView {
  readonly account: string;
  readonly vessel: string;
  readonly start: number | null;
  readonly viewed: boolean;
  readonly revision: number;
  /** This device publishes the boat. */
  readonly publishes: boolean;
}

/** For whom the server's word is taken. */
export interface ServiceScope {
  readonly account: string;
  readonly vessel: string;
  readonly device: string;
  readonly backend: string;
  readonly crew: string;
}

const isTimeOrNull = (value: unknown): boolean => value === null || isFiniteNumber(value);

function isProjection(value: unknown): value is BoatProjection {
  return (
    isRecord(value) &&
    isFiniteNumber(value.at) &&
    Array.isArray(value.requests) &&
    (value.owner === null || typeof value.owner === "string") &&
    isTimeOrNull(value.start) &&
    isFiniteNumber(value.revision) &&
    isTimeOrNull(value.viewed_until)
  );
}

export class ServiceControl {
  /** Somebody records the boat's track now: only then the server's start counts. */
  recording = false;
  /** The server took the boat's place from this device last. */
  publishes = false;
  private of: ServiceScope = { account: "", vessel: "", device: "", backend: "", crew: "" };
  private state: BoatProjection | null = null;
  private joined = false;
  private viewedUntilM = 0;
  private freshUntilM = 0;
  private readDueM = 0;
  private shown: BoatServiceView = {
    ...{ account: "", vessel: "", start: null, viewed: false, revision: 0, publishes: false },
  };

  get account(): string {
    return this.of.account;
  }

  get vessel(): string {
    return this.of.vessel;
  }

  get data(): BoatProjection | null {
    return this.state;
  }

  /** Answers whether it changed; what was known is then forgotten. */
  scope(of: ServiceScope): boolean {
    const { account, vessel, device, backend, crew } = this.of;
    const isSame =
      of.account === account &&
      of.vessel === vessel &&
      of.device === device &&
      of.backend === backend &&
      of.crew === crew;
    if (isSame) return false;
    this.of = of;
    this.clear();
    return true;
  }

  clear(): void {
    this.state = null;
    this.viewedUntilM = 0;
    this.freshUntilM = 0;
    this.readDueM = 0;
  }

  connection(joined: boolean): void {
    if (joined !== this.joined) this.readDueM = 0;
    this.joined = joined;
  }

  rejoin(): void {
    this.readDueM = 0;
  }

  readDue(m: number): boolean {
    return m >= this.readDueM;
  }

  readFailed(m: number): void {
    this.readDueM = m + READ_RETRY_MS;
  }

  event(payload: unknown, m: number): void {
    if (!isRecord(payload) || payload.v !== 1 || payload.family !== "boat") return;
    if (payload.stream === `${this.of.vessel}:${this.of.device}`) this.accept(payload.data, m);
  }

  /** False for what is no state. */
  accept(state: unknown, m: number): boolean {
    if (!isProjection(state)) return false;
    // Also after an older one: a server whose clock was set back would be asked in every step.
    this.readDueM = m + READ_MS;
    if (this.state && state.at < this.state.at) return true;
    this.state = state;
    // A length on the server's clock, counted from now on this device's own.
    const viewedMs = (state.viewed_until ?? 0) - state.at;
    this.viewedUntilM = m + Math.max(0, Math.min(VIEWED_MAX_MS, viewedMs));
    this.freshUntilM = m + FRESH_MS;
    return true;
  }

  /** The same object while it shows the same. */
  view(m: number): BoatServiceView {
    const { account, vessel } = this.of;
    const isFresh = m < this.freshUntilM;
    const start = isFresh && this.recording ? (this.state?.start ?? null) : null;
    const viewed = isFresh && m < this.viewedUntilM;
    const revision = this.state?.revision ?? 0;
    const { shown, publishes } = this;
    const isSame =
      shown.account === account &&
      shown.vessel === vessel &&
      shown.start === start &&
      shown.viewed === viewed &&
      shown.revision === revision &&
      shown.publishes === publishes;
    if (!isSame) this.shown = { account, vessel, start, viewed, revision, publishes };
    return this.shown;
  }
}
