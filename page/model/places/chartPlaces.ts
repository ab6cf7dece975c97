// The places as the signed-in user sees them now: the published ones with all that she wrote laid over.
import type { OutboxItem } from "../../../src/account/outboxItem.ts";
import { distanceM, type LatLon } from "../../../src/geo.ts";
import type { PlaceRecord } from "../../../src/places/placeRecord.ts";
import { type ShownPlace, visiblePlaces, type WaitingWrite } from "../../../src/places/shownPlace.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import type { Outbox } from "../outbox/outbox.ts";
import type { PlaceDetails } from "./placeDetails.ts";
import type { PlaceStandings } from "./placeStandings.ts";
import type { PublishedPlaces } from "./publishedPlaces.ts";

/** Two places nearer to each other may be the same one. */
const NEARBY_M = 500;
const WRITES = new Set<string>(["place_add", "place_edit", "place_suggest", "place_remove"]);

interface ChartPlacesParts {
  readonly published: Pick<PublishedPlaces, "current" | "changed" | "readAnew">;
  readonly standings: Pick<PlaceStandings, "current" | "changed" | "refresh">;
  readonly outbox: Pick<Outbox, "items" | "state" | "onChange" | "onDrop">;
  readonly details: Pick<PlaceDetails, "forget">;
  readonly isCharted: (place: PlaceRecord) => boolean;
  readonly account: () => string | null;
}

/** The place that a write is about; null when it is about none, or about more than one. */
export function placeOfWrite(item: OutboxItem): string | null {
  if (item.rpc === "place_add") return item.id;
  if (item.rpc === "place_edit" || item.rpc === "place_remove") return item.args.p_id;
  const isOfPlace = item.rpc === "place_suggest" || item.rpc === "review_put" || item.rpc === "review_delete";
  return isOfPlace ? item.args.p_place : null;
}

export class ChartPlaces {
  private readonly parts: ChartPlacesParts;
  private readonly listeners = new Listeners<void>();
  private held: readonly ShownPlace[] | null = null;
  private byId = new Map<string, ShownPlace>();
  private writes: readonly OutboxItem[] = [];
  /** The backend has them, and has not told them back yet: until then they stay as they were written. */
  private ended: readonly OutboxItem[] = [];
  private isReadingBack = false;

  constructor(parts: ChartPlacesParts) {
    this.parts = parts;
    const { published, standings, outbox } = parts;
    published.changed.add(() => {
      this.change();
      // The connection was lost before the backend could tell them back.
      if (this.ended.length > 0 && !this.isReadingBack) void this.readBack([]);
    });
    standings.changed.add(() => this.change());
    outbox.onChange(() => this.outboxChanged());
    // They left the outbox without reaching the backend.
    outbox.onDrop(async (ids) => {
      for (const id of ids) this.dropped(id);
      this.change();
    });
    this.writes = outbox.items();
  }

  get visible(): readonly ShownPlace[] {
    if (this.held) return this.held;
    const { published, standings, isCharted, account } = this.parts;
    const set = published.current;
    this.held = visiblePlaces({
      published: set?.places ?? null,
      needsChart: set?.index.flags.sailor_places_need_chart ?? false,
      isCharted,
      standing: standings.current,
      writes: [...this.ended.map((item) => ({ item, state: null, isSent: true })), ...this.waiting()],
      account: account(),
    });
    this.byId = new Map(this.held.map((place) => [place.id, place]));
    return this.held;
  }

  find(id: string): ShownPlace | null {
    return this.visible.length > 0 ? (this.byId.get(id) ?? null) : null;
  }

  /** Others beside it, the nearest first. */
  near(place: ShownPlace): readonly ShownPlace[] {
    const awayM = (at: LatLon) => distanceM(place, at);
    return this.visible
      .filter((other) => other.id !== place.id && Math.abs(other.lat - place.lat) < 0.01 && awayM(other) <= NEARBY_M)
      .sort((a, b) => awayM(a) - awayM(b));
  }

  onChange(hear: () => void): Release {
    return this.listeners.add(hear);
  }

  /** What lies under the places has changed, such as the chart's release. */
  change(): void {
    this.held = null;
    this.listeners.tell();
  }

  /** Writes that were given up by the user leave nothing behind. */
  dropped(itemId: string): void {
    this.writes = this.writes.filter(({ id }) => id !== itemId);
    this.ended = this.ended.filter(({ id }) => id !== itemId);
  }

  /** Another account's writes are none of this one's. */
  accountChanged(): void {
    this.ended = [];
    this.writes = this.parts.outbox.items();
    this.change();
  }

  private waiting(): readonly WaitingWrite[] {
    const { outbox } = this.parts;
    return this.writes.map((item) => ({ item, state: outbox.state(item.id) }));
  }

  private outboxChanged(): void {
    const { outbox, details } = this.parts;
    const before = this.writes;
    this.writes = outbox.items();
    const left = new Set(this.writes.map(({ id }) => id));
    const gone = before.filter(({ id }) => !left.has(id));
    for (const item of gone) {
      const place = placeOfWrite(item);
      if (place !== null) details.forget(place);
    }
    const told = gone.filter(({ rpc }) => WRITES.has(rpc));
    if (told.length > 0) void this.readBack(told);
    if ([...before, ...this.writes].some(({ rpc }) => WRITES.has(rpc))) this.change();
    // A review changes no place, but an open card has what was forgotten.
    else if (gone.length > 0) this.listeners.tell();
  }

  private async readBack(told: readonly OutboxItem[]): Promise<void> {
    this.ended = [...this.ended, ...told];
    const asked = this.ended;
    this.isReadingBack = true;
    const { standings, published } = this.parts;
    // A change of a place that others see counts at once: only the published places tell it.
    const isTold = await Promise.all([standings.refresh(), published.readAnew()]);
    this.isReadingBack = false;
    if (isTold.includes(false)) return;
    this.ended = this.ended.filter((item) => !asked.includes(item));
    this.change();
  }
}
