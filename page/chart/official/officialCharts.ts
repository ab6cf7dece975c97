// Official charts on the map: which there are, whether one lies in view, and how they look.
import type { Map as MapRenderer, VectorTileSource } from "maplibre-gl";
import {
  type ServedCharts,
  servedChartedSource,
  servedChartedUrl,
  servedChartFigureSource,
  servedChartFigureUrl,
  servedChartSource,
  servedChartUrl,
} from "../../../src/chart/markTiles/markTileUrl.ts";
import type { OfficialArea } from "../../../src/data/bathymetry/officialAreas.ts";
import type { BathyRegistry } from "../../../src/data/bathymetry/registry.ts";
import { type Bbox, bboxIntersects, distanceM, type LatLon } from "../../../src/geo.ts";
import { type LengthUnit, toSide } from "../../../src/units.ts";
import { Listeners } from "../../../storage/listeners.ts";
import { mapFonts } from "../lettering/mapFonts.ts";
import type { ChartGroup, ChartHost, ChartLook } from "../map/chartHost.ts";
import type { ChartWater } from "../map/chartStyle.ts";
import { type OfficialCover, officialCover } from "./officialCover.ts";
import { OFFICIAL_SOURCES, officialLayers } from "./officialLayers.ts";
import { officialStyle } from "./officialPaint.ts";

export interface ChartRegion {
  readonly id: string;
  readonly name: string;
  /** What its depths are told from. */
  readonly datum: string;
  readonly bounds: Bbox;
}

/** The water moves in the figures by so much at a time: each step lays all tiles out anew. */
const LEVEL_STEP_M = 0.1;

export interface OfficialChartsParts {
  readonly water: () => ChartWater;
  /** `water` is not what soundings are to be told with. */
  readonly isWaterAwaited: () => boolean;
  readonly unit: () => LengthUnit;
  readonly landShade: () => number;
}

export class OfficialCharts implements ChartGroup {
  readonly name = "official charts";
  /** One came into view, or the last one left it. */
  readonly viewed = new Listeners<boolean>();

  private readonly parts: OfficialChartsParts;
  private host: ChartHost | null = null;
  private regions: readonly ChartRegion[] = [];
  /** With their outlines; null until a release is known. */
  private areas: readonly OfficialArea[] | null = null;
  private shown = false;
  private isAsCharted = false;
  private edition = 0;
  private shallowM = Number.NaN;
  private readonly written = new Map<string, string>();

  constructor(parts: OfficialChartsParts) {
    this.parts = parts;
  }

  addLayers(host: ChartHost): void {
    host.map.on("moveend", () => this.look());
    void mapFonts().then(() => {
      this.host = host;
      this.shallowM = this.parts.water().shallowM;
      host.map.addSource(OFFICIAL_SOURCES.enc, servedChartSource(this.served));
      host.map.addSource(OFFICIAL_SOURCES.charted, servedChartedSource(this.served));
      host.map.addSource(OFFICIAL_SOURCES.figures, servedChartFigureSource(this.served, this.shallowM));
      for (const layer of officialLayers()) host.addLayer(layer);
      this.apply();
      this.look();
    });
  }

  recolour(_look: ChartLook): void {
    this.apply();
  }

  waterChanged(): void {
    this.apply();
  }

  get isInView(): boolean {
    return this.shown;
  }

  /** Null: not known yet. */
  coverOf(view: Bbox): OfficialCover | null {
    return this.areas && officialCover(this.areas, view);
  }

  /** All there are; first the one whose middle lies nearest to that of a view. */
  nearestTo(view: Bbox): readonly ChartRegion[] {
    const at = middleOf(view);
    const away = ({ bounds }: ChartRegion) => distanceM(at, middleOf(bounds));
    return [...this.regions].sort((a, b) => away(a) - away(b));
  }

  /** A release's charts. Only a real change has the map fetch their tiles anew: before the first it shows none. */
  setRelease({ regions }: Pick<BathyRegistry, "regions">): void {
    const isFirst = this.areas === null;
    this.areas = regions.filter(({ enc }) => enc);
    const next = regions.flatMap(({ id, name = id, bounds, enc }) =>
      enc ? [{ id, name, bounds, datum: enc.soundingDatum }] : [],
    );
    if (JSON.stringify(next) === JSON.stringify(this.regions)) return;
    this.regions = next;
    if (!isFirst) this.reload();
    this.apply();
    this.look();
  }

  /** What the charts themselves say may have changed. */
  reload(): void {
    this.edition += 1;
    this.setTiles(OFFICIAL_SOURCES.enc, servedChartUrl(this.served));
    this.setTiles(OFFICIAL_SOURCES.charted, servedChartedUrl(this.served));
    this.setTiles(OFFICIAL_SOURCES.figures, servedChartFigureUrl(this.served, this.shallowM));
  }

  /** Other soundings may lie under names now. */
  namesMoved(): void {
    this.edition += 1;
    this.setTiles(OFFICIAL_SOURCES.figures, servedChartFigureUrl(this.served, this.shallowM));
  }

  /** The official chart alone, in place of the depth chart. */
  setAsCharted(on: boolean): void {
    if (on === this.isAsCharted) return;
    this.isAsCharted = on;
    this.apply();
  }

  /** To be called when the units or the land's shade may have changed: writes only what differs. */
  apply(): void {
    const { host, regions, parts } = this;
    if (!host) return;
    const { cd, shallowM, draftM } = parts.water();
    if (shallowM !== this.shallowM) {
      this.shallowM = shallowM;
      this.setTiles(OFFICIAL_SOURCES.figures, servedChartFigureUrl(this.served, shallowM));
    }
    const { look, map } = host;
    const levelM = toSide(cd.m, LEVEL_STEP_M);
    const levels = new Map(regions.filter(({ datum }) => datum === cd.datum).map(({ id }) => [id, levelM]));
    const style = officialStyle({ look, shallowM, draftM, unit: parts.unit(), levels, landShade: parts.landShade() });
    for (const [layer, { paint = {}, layout = {} }] of Object.entries(style)) {
      for (const [name, value] of Object.entries(paint)) {
        this.write(layer, name, value, () => map.setPaintProperty(layer, name, value));
      }
      for (const [name, value] of Object.entries({ ...layout, visibility: this.visibilityOf(layer, look) })) {
        this.write(layer, name, value, () => map.setLayoutProperty(layer, name, value));
      }
    }
  }

  private visibilityOf(layer: string, { traditional, cover }: ChartLook): "visible" | "none" {
    const isWanted =
      this.regions.length > 0 && !this.parts.isWaterAwaited() && layer.startsWith("charted-") === this.isAsCharted;
    // Over imagery the engraved ink would not be seen.
    const isEngraved = traditional && cover !== "all";
    const suits = !layer.includes("-sounding-") || layer.endsWith("-engraved") === isEngraved;
    return isWanted && suits ? "visible" : "none";
  }

  private write(layer: string, name: string, value: unknown, set: () => void): void {
    const key = `${layer}|${name}`;
    const text = JSON.stringify(value);
    if (this.written.get(key) === text) return;
    this.written.set(key, text);
    set();
  }

  private look(): void {
    const { host, regions } = this;
    const isInView = host !== null && regions.some(({ bounds }) => bboxIntersects(bounds, host.viewBbox()));
    if (isInView === this.shown) return;
    this.shown = isInView;
    this.viewed.tell(isInView);
  }

  private get served(): ServedCharts {
    return { edition: this.edition, regions: null };
  }

  private setTiles(sourceId: string, url: string): void {
    const map: MapRenderer | undefined = this.host?.map;
    map?.getSource<VectorTileSource>(sourceId)?.setTiles([url]);
  }
}

const middleOf = ([west, south, east, north]: Bbox): LatLon => ({ lon: (west + east) / 2, lat: (south + north) / 2 });
