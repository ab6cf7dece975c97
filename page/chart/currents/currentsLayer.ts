// The tidal currents of the view at the time shown: their arrows on the chart, and the card of a station.
import type { FeatureCollection } from "geojson";
import { distanceM, type LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import { round } from "../../../src/numbers.ts";
import { CurrentEventCache } from "../../../src/tide/currents/currentEventCache.ts";
import type { CurrentStation } from "../../../src/tide/currents/currentStations.ts";
import { fmtRange, M_PER_NM } from "../../../src/units.ts";
import {
  type CurrentWindow,
  currentSpeedText,
  currentWindow,
  kindOfCurrent,
} from "../../model/currents/currentWindow.ts";
import type { StationList } from "../../model/currents/readCurrentStations.ts";
import { cardWindow } from "../../model/tide/timelineData.ts";
import type { ChartHost, ScreenPoint } from "../map/chartHost.ts";
import { pointFeature } from "../map/features.ts";
import { project } from "../map/project.ts";
import type { CurrentMarks } from "../overlays/currentMarks.ts";
import { CURRENTS_MIN_ZOOM, stationsInView } from "./stationsInView.ts";

export interface CurrentsCard {
  readonly stationId: string | null;
  show(station: CurrentStation, shownAt: number, now: number, window: CurrentWindow): void;
}

export interface CurrentsLayerParts {
  readonly chart: Pick<ChartHost, "map" | "viewBbox">;
  readonly marks: Pick<CurrentMarks, "setCurrents">;
  readonly card: CurrentsCard;
  /** Given what was read before. */
  readonly read: (known: StationList | null) => Promise<StationList>;
  /** The time shown, ms since 1970. */
  readonly shownAt: () => number;
  readonly now: () => number;
}

const RETRY_MS = 60_000;
/** A finger's reach around the middle of an arrow. */
const REACH_PX = 24;
/** So far a station's current is that of a place. */
const REACH_M = 3 * M_PER_NM;
/** A station farther off says nothing about these waters. */
const FAR_M = 50 * M_PER_NM;

export class CurrentsLayer {
  private readonly parts: CurrentsLayerParts;
  private readonly events = new CurrentEventCache();
  private list: StationList | null = null;
  private shown: readonly CurrentStation[] = [];
  private isReading = false;
  /** Another release may have other stations. */
  private isOutdated = true;
  private failedAt = Number.NEGATIVE_INFINITY;
  private isDrawn = false;
  private window: (CurrentWindow & { readonly id: string }) | null = null;

  constructor(parts: CurrentsLayerParts) {
    this.parts = parts;
  }

  /** The view or the time shown is another, or time has gone on. */
  refresh(): void {
    const { chart, marks, shownAt } = this.parts;
    const zoom = chart.map.getZoom();
    if (zoom < CURRENTS_MIN_ZOOM) this.clear();
    else if (this.isOutdated) void this.read();
    if (zoom >= CURRENTS_MIN_ZOOM && this.list) {
      this.shown = stationsInView(this.list.stations, chart.viewBbox(), zoom);
      marks.setCurrents(this.featuresAt(shownAt()));
      this.isDrawn = true;
    }
    this.refreshCard();
  }

  clear(): void {
    this.shown = [];
    if (this.isDrawn) this.parts.marks.setCurrents({ type: "FeatureCollection", features: [] });
    this.isDrawn = false;
  }

  released(): void {
    this.isOutdated = true;
    this.refresh();
  }

  /** Those that a finger may mean, the nearest first. */
  stationsAt({ x, y }: ScreenPoint): readonly CurrentStation[] {
    const found = this.shown.flatMap((station) => {
      const at = project(this.parts.chart.map, station.lon, station.lat);
      const awayPx = Math.hypot(at.x - x, at.y - y);
      return awayPx <= REACH_PX ? [{ station, awayPx }] : [];
    });
    return found.sort((a, b) => a.awayPx - b.awayPx).map(({ station }) => station);
  }

  /** The open card goes on with the time, whether its station is in view or not. */
  refreshCard(): void {
    const { stationId } = this.parts.card;
    const station = stationId === null ? undefined : this.list?.stations.find(({ id }) => id === stationId);
    if (station) this.showCard(station);
  }

  /** The station whose current is that of a place. */
  stationNear(place: LatLon): CurrentStation | null {
    const nearest = this.nearest(place);
    return nearest && nearest.awayM <= REACH_M ? nearest.station : null;
  }

  /** Why no current can be told at a place; null where one can, or where there are no stations at all. */
  noStationNote(place: LatLon): string | null {
    const nearest = this.nearest(place);
    if (!nearest || nearest.awayM <= REACH_M || nearest.awayM > FAR_M) return null;
    const { station, awayM } = nearest;
    return t("compute.current.noStation", { reach: fmtRange(REACH_M), name: station.name, dist: fmtRange(awayM) });
  }

  private nearest(place: LatLon): { readonly station: CurrentStation; readonly awayM: number } | null {
    let nearest: { station: CurrentStation; awayM: number } | null = null;
    for (const station of this.list?.stations ?? []) {
      const awayM = distanceM(place, station);
      if (!nearest || awayM < nearest.awayM) nearest = { station, awayM };
    }
    return nearest;
  }

  showCard(station: CurrentStation): void {
    const { card, now, shownAt } = this.parts;
    const { from, to } = cardWindow(now());
    if (this.window?.id !== station.id || this.window.from !== from) {
      this.window = { id: station.id, ...currentWindow(this.events, station, { from, to }) };
    }
    card.show(station, shownAt(), now(), this.window);
  }

  private featuresAt(at: number): FeatureCollection {
    const features = this.shown.map((station) => {
      const kn = this.events.speed(station, at);
      const kind = kindOfCurrent(kn);
      const rot = kind === "flood" ? station.floodDir : kind === "ebb" ? station.ebbDir : 0;
      // As finely as it is told: the chart is drawn anew only for another figure.
      return pointFeature(station, {
        id: station.id,
        kind,
        rot,
        kn: round(Math.abs(kn), 1),
        label: currentSpeedText(kn),
      });
    });
    return { type: "FeatureCollection", features };
  }

  private async read(): Promise<void> {
    const { now, read } = this.parts;
    if (this.isReading || now() - this.failedAt < RETRY_MS) return;
    this.isReading = true;
    try {
      this.isOutdated = false;
      this.list = await read(this.list);
    } catch (error) {
      this.isOutdated = true;
      this.failedAt = now();
      console.warn("currents: stations unavailable", error);
    }
    this.isReading = false;
    this.refresh();
  }
}
