// The boats that the signed-in account may see, by why it sees them, and whom it follows: read from the backend here alone.
import { nextWaitMs } from "../../../src/backoff.ts";
import { type Bbox, normalizeBbox } from "../../../src/geo.ts";
import { isRecord, isTextList, type JsonRecord, recordsOf } from "../../../src/json.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import { type CallBackend, callBackend } from "../../backend/backendCall.ts";

const SCOPES = ["shared", "chart", "near", "follow"] as const;
/** "shared": own boats, friends' and flotillas'. "chart" and "near": public ones of two boxes. "follow": of followed people. */
export type SocialScope = (typeof SCOPES)[number];

export interface ScopeBoxes {
  readonly chart: Bbox | null;
  readonly near: Bbox | null;
}

const NO_BOXES: ScopeBoxes = { chart: null, near: null };

const SEEN_MS = 15_000;
/** The boxes have moved on: what came into view is wanted soon. */
const MOVED_MS = 3000;
const HIDDEN_MS = 300_000;
const RETRY = { firstMs: 5000, capMs: 300_000 } as const;

export class SocialCache {
  private readonly call: CallBackend;
  private readonly monotonicMs: () => number;
  private readonly changed = new Listeners<void>();
  private rows: ReadonlyMap<SocialScope, readonly JsonRecord[]> = new Map();
  private people: readonly string[] = [];
  private who: { readonly device: () => string; readonly run: string } | null = null;
  private boxes = NO_BOXES;
  private read: { readonly boxes: ScopeBoxes; readonly atMs: number } | null = null;
  private reading: Promise<void> | null = null;
  /** So often it was said that what is known may have changed. */
  private changes = 0;
  private retryMs: number | undefined;
  private notBeforeMs = 0;

  constructor(call: CallBackend = callBackend, monotonicMs = () => performance.now()) {
    this.call = call;
    this.monotonicMs = monotonicMs;
  }

  /** For whoever is signed in now. `device`: this device's id in its crew, empty while that is not known. */
  start(device: () => string, run: string): void {
    this.stop();
    this.who = { device, run };
  }

  stop(): void {
    this.who = null;
    this.reading = null;
    this.rows = new Map();
    this.people = [];
    this.invalidate();
    this.changed.tell();
  }

  /** Of the last answer; empty before it. */
  select(scope: SocialScope): readonly JsonRecord[] {
    return this.rows.get(scope) ?? [];
  }

  setScopes(boxes: ScopeBoxes): void {
    this.boxes = boxes;
  }

  /** For which boxes the last answer came. */
  get currentScopes(): ScopeBoxes {
    return this.read?.boxes ?? NO_BOXES;
  }

  get answered(): boolean {
    return this.read !== null;
  }

  /** The last question had no answer. What was read before stays. */
  get hasFailed(): boolean {
    return this.retryMs !== undefined;
  }

  /** The accounts of the people whom this one follows. */
  get follows(): readonly string[] {
    return this.people;
  }

  subscribe(hear: () => void): Release {
    return this.changed.add(hear);
  }

  /** What is known may have changed: the next tick reads. */
  invalidate(): void {
    this.changes += 1;
    this.read = null;
    this.retryMs = undefined;
    this.notBeforeMs = 0;
  }

  /** Reads when that is due. */
  async tick(isVisible: boolean): Promise<void> {
    const { who } = this;
    if (!who) return;
    this.reading ??= this.isDue(isVisible) ? this.readNow(who) : null;
    await this.reading;
  }

  private isDue(isVisible: boolean): boolean {
    const now = this.monotonicMs();
    if (now < this.notBeforeMs) return false;
    const { read, boxes } = this;
    if (!read) return true;
    const hasMoved = read.boxes.chart !== boxes.chart || read.boxes.near !== boxes.near;
    return now - read.atMs >= (!isVisible ? HIDDEN_MS : hasMoved ? MOVED_MS : SEEN_MS);
  }

  private async readNow(who: NonNullable<SocialCache["who"]>): Promise<void> {
    const { boxes, changes } = this;
    const args = {
      ...{ p_device: who.device(), p_run: who.run },
      ...{ p_chart: boxes.chart && sentBox(boxes.chart), p_near: boxes.near && sentBox(boxes.near) },
    };
    const { data: answer, problem } = await this.call("social_sync", args);
    if (who !== this.who) return;
    this.reading = null;
    if (problem || !isRecord(answer) || !SCOPES.some((scope) => Array.isArray(answer[scope]))) {
      this.retryMs = nextWaitMs(this.retryMs, RETRY);
      this.notBeforeMs = this.monotonicMs() + this.retryMs;
      return;
    }
    this.retryMs = undefined;
    // One that was asked for before the change shows, and the next tick reads once more.
    this.read = { boxes, atMs: changes === this.changes ? this.monotonicMs() : Number.NEGATIVE_INFINITY };
    this.rows = new Map(SCOPES.map((scope) => [scope, recordsOf(answer[scope])]));
    this.people = isTextList(answer.follows) ? answer.follows : [];
    this.changed.tell();
  }
}

/** The backend's boxes have their west beyond their east where they lie across 180 degrees. */
export function sentBox(box: Bbox): Bbox {
  const [west, south, east, north] = normalizeBbox(box);
  return [west, south, east > 180 ? east - 360 : east, north];
}
