// Who gets a tap on the chart: as `LAYER_ORDER` says what lies above what, one list says who is asked first.
import type { MapMouseEvent, Map as MapRenderer } from "maplibre-gl";
import type { LatLon } from "../../../src/geo.ts";
import type { Release } from "../../../storage/listeners.ts";
import type { IconPart } from "../callout/symbolIcon.ts";
import type { DoubleTapGuard } from "../renderer/doubleTapGuard.ts";
import { isOnMarker, type PressHandler } from "../renderer/pressHandler.ts";
import type { ScreenPoint } from "./chartHost.ts";
import { rankOf } from "./layerOrder.ts";

/** The first to whom a tap means something gets it. Of several things that is the one that lies on top. */
export const TAP_ORDER = ["work", "anchor", "thing", "spot"] as const;

type TapRank = (typeof TAP_ORDER)[number];

export interface ChartTap {
  readonly at: LatLon;
  readonly point: ScreenPoint;
}

/**
 * Answers what the tap does; null: it means nothing here, and the next one is asked. Work on the map answers for every
 * tap while it goes on, if only with nothing to do.
 */
export type TapTaker = (tap: ChartTap) => (() => void) | null;

/** Something on the chart that a tap can mean. */
export interface TapHit extends LatLon {
  readonly key: string;
  /** What the user calls it. */
  readonly label: string;
  /** How it is drawn, for things that the map has no feature of. */
  readonly icon?: readonly IconPart[];
  /** Its whole label is to be read. */
  readonly isDanger?: boolean;
  /** Alone under a tap, the card of the spot tells of it. */
  readonly isOfSpot?: true;
  select(): void;
}

/** Things of one kind, such as places. */
export interface TappableThings {
  hitsAt(point: ScreenPoint): readonly TapHit[];
}

/** With the rank of the layers that draw such things. */
export interface RankedHit {
  readonly hit: TapHit;
  readonly rank: number;
}

interface TapSource {
  readonly map: Pick<MapRenderer, "on">;
  readonly press: Pick<PressHandler, "consumeLongPressClick">;
  readonly taps: Pick<DoubleTapGuard, "after">;
}

type SpreadHits = (at: LatLon, hits: readonly RankedHit[]) => void;

export class TapOrder {
  private readonly source: TapSource;
  private spread: SpreadHits | null = null;
  private readonly takers: Readonly<Record<TapRank, Set<TapTaker>>>;
  /** By the rank of the layer that shows them, the uppermost first. */
  private things: readonly { readonly rank: number; readonly things: TappableThings }[] = [];

  constructor(source: TapSource) {
    this.source = source;
    const thing: TapTaker = ({ at, point }) => {
      const hits = this.rankedAt(point);
      const [first] = hits;
      const { spread } = this;
      if (!first || (hits.length === 1 && first.hit.isOfSpot)) return null;
      return hits.length > 1 && spread ? () => spread(at, hits) : () => first.hit.select();
    };
    this.takers = { work: new Set(), anchor: new Set(), thing: new Set([thing]), spot: new Set() };
    source.map.on("click", (event) => this.clicked(event));
  }

  add(rank: Exclude<TapRank, "thing">, taker: TapTaker): Release {
    const takers = this.takers[rank];
    takers.add(taker);
    return () => takers.delete(taker);
  }

  /** Lets the user choose between several things; without it the uppermost gets the tap. */
  onSeveral(spread: SpreadHits): void {
    this.spread = spread;
  }

  /** `layerId`: the uppermost layer that shows them. */
  addThings(layerId: string, things: TappableThings): Release {
    const added = { rank: rankOf(layerId), things };
    this.things = [...this.things, added].sort((a, b) => b.rank - a.rank);
    return () => {
      this.things = this.things.filter((one) => one !== added);
    };
  }

  /** All things at a point, the uppermost first. */
  hitsAt(point: ScreenPoint): readonly TapHit[] {
    return this.rankedAt(point).map(({ hit }) => hit);
  }

  private rankedAt(point: ScreenPoint): readonly RankedHit[] {
    return this.things.flatMap(({ rank, things }) => things.hitsAt(point).map((hit) => ({ hit, rank })));
  }

  private clicked({ originalEvent, lngLat, point, defaultPrevented }: MapMouseEvent): void {
    const { press, taps } = this.source;
    // Asked first: the press is forgotten by it.
    if (press.consumeLongPressClick() || defaultPrevented || isOnMarker(originalEvent)) return;
    const { lng: lon, lat } = lngLat.wrap();
    const action = this.actionOf({ at: { lon, lat }, point });
    if (action) taps.after(originalEvent, action);
  }

  private actionOf(tap: ChartTap): (() => void) | null {
    for (const rank of TAP_ORDER) {
      for (const taker of this.takers[rank]) {
        const action = taker(tap);
        if (action) return action;
      }
    }
    return null;
  }
}
