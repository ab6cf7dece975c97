// Reads the vessels that the receivers of others hear: those around the boat, and those in view.
import { backoffMs } from "../../../src/backoff.ts";
import {
  AisRelayError,
  AisRelayState,
  type RelayNews,
  type RelayRequest,
  weakTag,
} from "../../../src/data/ais/aisRelayState.ts";
import { AIS_MAX_TARGETS, type AisSnapshot } from "../../../src/data/ais/aisTarget.ts";
import { type Bbox, bboxCovers, type LatLon, normalizeBbox, padBbox, wrapLon } from "../../../src/geo.ts";
import { parseJson } from "../../../src/json.ts";
import { M_PER_NM } from "../../../src/units.ts";

const BOAT_AREA_M = 10 * M_PER_NM;
const EVERY_MS = 15_000;
/** Between two reads while the chart moves. */
const GAP_MS = 3000;
const BACKOFF_MAX_MS = 300_000;
const DEADLINE_MS = 15_000;
/** An area is read with so much around it that a small move needs no other. */
const ROOM = 0.25;
/** A part so much smaller than what was read may hold vessels that had no room in the answer. */
const CLOSER = 3;

export interface AisRelayOptions {
  /** Of the service, without a slash at the end. */
  readonly url: string;
  readonly token: () => string | null;
  readonly boat: () => LatLon | null;
  readonly view: () => Bbox | null;
  readonly fetch: (url: string, options: RequestInit) => Promise<Response>;
  /** The page is looked at, and has a network. */
  readonly isAwake: () => boolean;
  readonly identities?: {
    needed(mmsis: Iterable<number>): readonly number[];
    accept(checked: readonly number[], identities: RelayNews["identities"]): void;
  };
  readonly onData: () => void;
  readonly now?: () => number;
}

class AisRelayRead {
  snap: AisSnapshot | null = null;
  dueAt = 0;
  failures = 0;
  state = new AisRelayState();
  private scope: Bbox | null = null;

  covers(area: Bbox): boolean {
    const { scope, snap } = this;
    if (!scope || !snap || !bboxCovers(scope, area)) return false;
    return snap.targets.length < AIS_MAX_TARGETS || scope[2] - scope[0] <= CLOSER * (area[2] - area[0]);
  }

  /** The same as before while that covers the area: then only what changed has to come. */
  scopeFor(area: Bbox): Bbox {
    if (this.scope && this.covers(area)) return this.scope;
    const [west, south, east, north] = area;
    const [x, y] = [(east - west) * ROOM, (north - south) * ROOM];
    return normalizeBbox([west - x, Math.max(-90, south - y), east + x, Math.min(90, north + y)]);
  }

  took(scope: Bbox, snap: AisSnapshot): void {
    this.scope = scope;
    this.snap = snap;
  }

  reset(): void {
    this.snap = null;
    this.scope = null;
    this.failures = 0;
    this.dueAt = 0;
    this.state = new AisRelayState();
  }
}

/** West, south, east and north, the east in [-180, 180] too. */
const scopeText = ([west, south, east, north]: Bbox): string =>
  [west, south, east > 180 ? wrapLon(east) : east, north].map((edge) => edge.toFixed(4)).join(",");

export class AisRelayPoller {
  private readonly options: AisRelayOptions;
  private readonly boatRead = new AisRelayRead();
  private readonly viewRead = new AisRelayRead();
  private isOn = false;
  private inFlight = false;
  private fetchedAt = Number.NEGATIVE_INFINITY;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(options: AisRelayOptions) {
    this.options = options;
  }

  get boatSnapshot(): AisSnapshot | null {
    return this.boatRead.snap;
  }

  get viewSnapshot(): AisSnapshot | null {
    return this.viewRead.snap;
  }

  setEnabled(on: boolean): void {
    if (on === this.isOn) return;
    this.isOn = on;
    clearTimeout(this.timer);
    if (on) this.askNow();
    else for (const read of [this.boatRead, this.viewRead]) read.reset();
  }

  /** The page is looked at again, or has a network again. */
  askNow(): void {
    for (const read of [this.boatRead, this.viewRead]) read.dueAt = 0;
    this.plan(this.now);
  }

  /** To be called when the view or the boat has moved. */
  viewChanged(): void {
    if (!this.isOn || this.inFlight) return;
    const areas = [
      [this.boatRead, this.boatArea],
      [this.viewRead, this.viewArea],
    ] as const;
    const due = areas.flatMap(([read, area]) => {
      if (!area) return [];
      return [read.covers(area) ? read.dueAt : Math.max(this.fetchedAt + GAP_MS, read.failures > 0 ? read.dueAt : 0)];
    });
    if (due.length > 0) this.plan(Math.min(...due));
  }

  private get now(): number {
    return (this.options.now ?? Date.now)();
  }

  private get boatArea(): Bbox | null {
    const boat = this.options.boat();
    return boat && padBbox([boat.lon, boat.lat, boat.lon, boat.lat], BOAT_AREA_M);
  }

  /** Null while what was read around the boat covers the view. */
  private get viewArea(): Bbox | null {
    const view = this.options.view();
    if (!view || (this.boatArea && this.boatRead.covers(view))) return null;
    return normalizeBbox([view[0], Math.max(-90, view[1]), view[2], Math.min(90, view[3])]);
  }

  private plan(atMs: number): void {
    clearTimeout(this.timer);
    if (this.isOn) this.timer = setTimeout(() => void this.tick(), Math.max(0, atMs - this.now));
  }

  private async tick(): Promise<void> {
    const { options, boatRead, viewRead } = this;
    if (!this.isOn || this.inFlight) return;
    if (options.token() === null || !options.isAwake()) {
      this.plan(this.now + EVERY_MS);
      return;
    }
    this.inFlight = true;
    try {
      const { boatArea } = this;
      if (boatArea && this.isDue(boatRead, boatArea)) {
        await this.read(boatRead, boatArea);
        if (this.isOn) options.onData();
      }
      const { viewArea } = this;
      if (!viewArea) viewRead.reset();
      else if (this.isDue(viewRead, viewArea)) await this.read(viewRead, viewArea);
    } finally {
      this.inFlight = false;
    }
    if (!this.isOn) {
      // Switched off while it was read.
      for (const read of [boatRead, viewRead]) read.reset();
      return;
    }
    const due = [this.boatArea && boatRead.dueAt, this.viewArea && viewRead.dueAt].filter((at) => at !== null);
    this.plan(due.length > 0 ? Math.max(Math.min(...due), this.now + GAP_MS) : this.now + EVERY_MS);
    options.onData();
  }

  private isDue(read: AisRelayRead, area: Bbox): boolean {
    return this.now >= read.dueAt || (read.failures === 0 && !read.covers(area));
  }

  private async read(read: AisRelayRead, area: Bbox): Promise<void> {
    const scope = read.scopeFor(area);
    try {
      read.took(scope, await this.fetchArea(read.state, scope));
      read.failures = 0;
      read.dueAt = this.now + EVERY_MS;
    } catch (error) {
      read.failures += 1;
      read.dueAt = this.now + backoffMs(read.failures, EVERY_MS, BACKOFF_MAX_MS);
      console.warn("vessels of others: not read", error);
    }
    this.fetchedAt = this.now;
  }

  /** An answer that does not fit what is held is asked for once more, whole. */
  private async fetchArea(state: AisRelayState, scope: Bbox): Promise<AisSnapshot> {
    const text = scopeText(scope);
    try {
      return await this.fetchOnce(state, state.request(text));
    } catch (error) {
      if (!(error instanceof AisRelayError)) throw error;
      return await this.fetchOnce(state, state.request(text, true));
    }
  }

  private async fetchOnce(state: AisRelayState, request: RelayRequest): Promise<AisSnapshot> {
    const { url, token, identities, boat, fetch } = this.options;
    const wanted = identities?.needed(state.mmsis) ?? [];
    const statics = wanted.length > 0 ? `&statics=${wanted.join(",")}` : "";
    const answer = await fetch(`${url}/?bbox=${request.scope}${statics}`, {
      headers: {
        authorization: `Bearer ${token() ?? ""}`,
        ...(request.cursor !== null && { "if-none-match": weakTag(request.cursor) }),
      },
      cache: "no-store",
      signal: AbortSignal.timeout(DEADLINE_MS),
    });
    const { ok, status } = answer;
    if (!ok && status !== 304) throw new Error(`AIS relay ${status}`);
    const body = status === 304 ? null : parseJson(await answer.text());
    if (body === undefined) throw new AisRelayError("Malformed AIS JSON.");
    const etag = answer.headers.get("etag");
    const news = state.accept(request, { status, etag, body, receivedAt: this.now, near: boat() });
    identities?.accept(news.checked, news.identities);
    return news.snapshot;
  }
}
