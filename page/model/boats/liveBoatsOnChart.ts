// The boats of other sailors that the chart shows: those in its view, and one that was chosen among those nearby.
import { type Bbox, bboxCovers, lonInBbox, normalizeBbox } from "../../../src/geo.ts";
import { type PublicBoat, parsePublicBoat } from "../../../src/social/liveBoat.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import type { SocialCache, SocialScope } from "./socialCache.ts";

const TICK_MS = 1000;
const SCOPE_MS = 3000;

export interface ChartBoatsHost {
  view(): Bbox | null;
  /** Around the own boat. Null while nobody knows where she is. */
  near(): Bbox | null;
  signedIn(): boolean;
}

type Scopes = Pick<SocialCache, "select" | "setScopes" | "currentScopes" | "answered" | "subscribe">;

export class LiveBoatsOnChart {
  private readonly social: Scopes;
  private readonly monotonicMs: () => number;
  private readonly listeners = new Listeners<readonly PublicBoat[]>();
  /** There may be a thousand, and several ask after each answer. */
  private readonly parsed = new WeakMap<object, readonly PublicBoat[]>();
  private host: ChartBoatsHost | null = null;
  private ends: (() => void)[] = [];
  private box: Bbox | null = null;
  private nearBox: Bbox | null = null;
  private scopesAtMs: number | null = null;
  private isNearWanted = false;
  /** The chosen boat as she was last read. */
  private pinned: PublicBoat | null = null;
  /** She is still read while the chart looks elsewhere. */
  private isNearKept = false;

  constructor(social: Scopes, monotonicMs = () => performance.now()) {
    this.social = social;
    this.monotonicMs = monotonicMs;
  }

  start(host: ChartBoatsHost): void {
    this.host = host;
    if (this.ends.length === 0) {
      const timer = setInterval(() => this.viewChanged(), TICK_MS);
      this.ends = [this.social.subscribe(() => this.tell()), () => clearInterval(timer)];
    }
    this.viewChanged();
  }

  stop(): void {
    for (const end of this.ends.splice(0)) end();
    this.host = null;
    this.box = null;
    this.nearBox = null;
    this.scopesAtMs = null;
    this.isNearWanted = false;
    this.pinned = null;
    this.isNearKept = false;
    this.tell();
  }

  get list(): readonly PublicBoat[] {
    const shown = this.boats("chart");
    const id = this.pinned?.id;
    if (id === undefined || shown.some((boat) => boat.id === id)) return shown;
    const pinned = [...this.boats("near"), ...this.boats("follow")].find((boat) => boat.id === id);
    if (pinned) return [...shown, pinned];
    // Nobody reads where she was: that she does not come says nothing of her.
    return this.pinned && !this.covers(this.pinned.lon, this.pinned.lat) ? [...shown, this.pinned] : shown;
  }

  get near(): readonly PublicBoat[] {
    return this.nearBox ? this.boats("near") : [];
  }

  /** Those with somebody aboard whom the account follows, wherever they are. */
  get followed(): readonly PublicBoat[] {
    return this.boats("follow");
  }

  find(id: string): PublicBoat | null {
    return this.list.find((boat) => boat.id === id) ?? (this.pinned?.id === id ? this.pinned : null);
  }

  /** One on the chart was chosen: she stays known while the chart looks elsewhere. Null: none is any more. */
  choose(id: string | null): void {
    const chosen = id === null ? null : this.find(id);
    if (chosen === this.pinned) return;
    if (chosen?.id !== this.pinned?.id) this.isNearKept = false;
    this.pinned = chosen;
    this.tell();
  }

  /** A boat of the list of those nearby was chosen: she shows wherever the chart looks. */
  showNear(id: string, shown: readonly PublicBoat[]): PublicBoat | null {
    this.pinned = shown.find((boat) => boat.id === id) ?? null;
    this.isNearKept = true;
    this.tell();
    return this.find(id);
  }

  /** Somebody looks at what is nearby, until `leaveNear`. */
  lookNear(): void {
    this.isNearWanted = true;
    this.scopesAtMs = null;
    this.viewChanged();
  }

  leaveNear(): void {
    this.isNearWanted = false;
    if (this.handsOver()) return;
    this.nearBox = null;
    this.setScopes();
    this.tell();
  }

  subscribe(hear: (boats: readonly PublicBoat[]) => void): Release {
    return this.listeners.add(hear);
  }

  /** Whether a public boat at that place would be known. */
  covers(lon: number, lat: number): boolean {
    const { chart, near } = this.social.currentScopes;
    return this.social.answered && [chart, near].some((box) => box !== null && holds(box, lon, lat));
  }

  nearAnswered(near: Bbox): boolean {
    return this.social.answered && sameBox(this.social.currentScopes.near, scopeBox(near, 0));
  }

  /** Sets what is read, where the view has left it. */
  viewChanged(): void {
    const { host } = this;
    if (!host?.signedIn() || document.visibilityState !== "visible") return;
    const now = this.monotonicMs();
    if (this.scopesAtMs !== null && now - this.scopesAtMs < SCOPE_MS) return;
    const [view, near] = [host.view(), this.isNearWanted ? host.near() : null];
    if (!view) this.box = null;
    else if (!this.box || !bboxCovers(this.box, normalizeBbox(view))) this.box = scopeBox(view);
    if (near) {
      const next = scopeBox(near, 0);
      if (!sameBox(this.nearBox, next)) this.nearBox = next;
    } else if (!this.handsOver()) this.nearBox = null;
    this.setScopes();
    this.scopesAtMs = now;
  }

  private setScopes(): void {
    this.social.setScopes({ chart: this.box, near: this.nearBox });
  }

  /** The chosen boat lies off the chart's view: the box of those nearby is what still has her. */
  private handsOver(): boolean {
    const boat = this.isNearKept ? this.boats("near").find(({ id }) => id === this.pinned?.id) : undefined;
    this.isNearKept = boat !== undefined && !(this.box && holds(this.box, boat.lon, boat.lat));
    return this.isNearKept;
  }

  private boats(scope: SocialScope): readonly PublicBoat[] {
    const rows = this.social.select(scope);
    const known = this.parsed.get(rows);
    if (known) return known;
    const boats = rows.flatMap((row) => parsePublicBoat(row) ?? []);
    this.parsed.set(rows, boats);
    return boats;
  }

  private tell(): void {
    const { list } = this;
    this.pinned = list.find(({ id }) => id === this.pinned?.id) ?? this.pinned;
    this.listeners.tell(list);
  }
}

const holds = (box: Bbox, lon: number, lat: number): boolean => box[1] <= lat && lat <= box[3] && lonInBbox(lon, box);

const sameBox = (a: Bbox | null, b: Bbox): boolean => a?.every((edge, i) => edge === b[i]) ?? false;

/**
 * What is read for a box: grown on each side by that share of its size, and out to round edges, so that a boat under way
 * does not ask for another one with every length.
 */
export function scopeBox(box: Bbox, growth = 0.5): Bbox {
  const [west, south, east, north] = normalizeBbox(box);
  const [width, height] = [east - west, north - south];
  const step = 2 ** Math.ceil(Math.log2(Math.max(width, height, 1e-4) / 4));
  const out = (edge: number, round: (x: number) => number) => round(edge / step) * step;
  return normalizeBbox([
    out(west - growth * width, Math.floor),
    Math.max(-90, out(south - growth * height, Math.floor)),
    out(east + growth * width, Math.ceil),
    Math.min(90, out(north + growth * height, Math.ceil)),
  ]);
}
