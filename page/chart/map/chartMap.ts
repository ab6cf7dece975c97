// The chart map: it makes the renderer, holds the groups of layers, and answers questions about the view.
import type { GeoJSON } from "geojson";
import type { CustomLayerInterface, LayerSpecification, Map as MapRenderer } from "maplibre-gl";
import type { StandingSign } from "../../../src/chart/markTiles/standingSign.ts";
import type { ChartStyle } from "../../../src/chart/style/chartStyle.ts";
import { type Bbox, metresPerPx, wrap, wrap360 } from "../../../src/geo.ts";
import type { ChartLookName, Theme } from "../../../src/settings/themeRecord.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import { buildId } from "../../backend/buildSettings.ts";
import type { DepthLayer } from "../depth/depthLayer.ts";
import { MoveSettle } from "../follow/moveSettle.ts";
import { IdleTaskQueue } from "../frame/idleTasks.ts";
import { baseStyle } from "../renderer/baseStyle.ts";
import { createChartMap } from "../renderer/createChartMap.ts";
import { DoubleTapGuard } from "../renderer/doubleTapGuard.ts";
import { recoverGpuContext } from "../renderer/gpuRecovery.ts";
import { KeptChart } from "../renderer/keptChart.ts";
import { PressHandler } from "../renderer/pressHandler.ts";
import { keepViewOf, readSavedView, type SavedView } from "../renderer/savedView.ts";
import { TileRetry } from "../renderer/tileRetry.ts";
import { installWheelZoom } from "../renderer/wheelZoom.ts";
import { attributionCredits } from "./chartCredits.ts";
import type { AnchorFocus, ChartGroup, ChartHost, ChartLook, ImageryCover, ScreenPoint } from "./chartHost.ts";
import { applyChartPalette, VESSEL_PALETTE } from "./chartPalette.ts";
import { type ChartWater, chartStyleOf, imageryCoverOf, isEngraved } from "./chartStyle.ts";
import { mountDebugChip, publishDebugObject } from "./debugChip.ts";
import { HeatRaster } from "./heatRaster.ts";
import { addInOrder } from "./layerOrder.ts";
import { type LayerGroup, LayerVisibility } from "./layerVisibility.ts";
import { EMPTY, OverlaySources } from "./overlaySources.ts";
import { TapOrder } from "./tapOrder.ts";
import { TappedPin } from "./tappedPin.ts";
import { showThingCursor } from "./thingCursor.ts";

interface ChartMapOptions {
  /** Draws the depths. Without one the chart shows land alone. */
  readonly depth?: DepthLayer & CustomLayerInterface;
  /** Where to start. A map that is given a place neither reads nor keeps the page's own. */
  readonly view?: SavedView;
  /** "standard" unless told otherwise. */
  readonly look?: ChartLookName;
}

/** The source, and its layer. */
const IMAGERY = "imagery";

const NO_WATER: ChartWater = {
  shiftM: 0,
  shallowM: 5,
  draftM: 1.8,
  contours: { intervalM: 5 },
  lines: { intervalM: 5 },
  charted: { intervalM: 5 },
  tide: { state: "pending", at: null },
  cd: { m: 0, datum: null },
};

export class ChartMap implements ChartHost {
  readonly map: MapRenderer;
  readonly press: PressHandler;
  readonly taps: DoubleTapGuard;
  readonly tapOrder: TapOrder;
  readonly depth: DepthLayer | null;
  /** Tells when the camera rests, and not of each step of one that follows the boat. */
  readonly settled: MoveSettle;
  readonly visibility: LayerVisibility;
  readonly sources: OverlaySources;
  /** The graphics processor was lost and does not come back: nothing can be drawn. Or it did come back. */
  readonly gpuGone = new Listeners<boolean>();
  /** Aerial imagery is wanted and does not come. Or it does. */
  readonly imageryFails = new Listeners<boolean>();
  /** Names that the finds of a search carry: the chart does not write them a second time. */
  readonly taggedNames = new Listeners<readonly string[]>();
  /** Other signs stand on the chart, and names make room for them. */
  readonly restood = new Listeners<void>();
  readonly heat = new HeatRaster();
  readonly kept = new KeptChart();
  readonly tapped: TappedPin;
  readonly art = new IdleTaskQueue(() => this.map.isMoving());
  water: ChartWater = NO_WATER;
  /** Depths and soundings are not drawn before `setChartWater`. */
  isWaterAwaited = false;
  landShade = 0;
  /** The user's depth unit is feet. */
  feet = false;

  /** The release has official charts, whose depths are told from the chart datum; or nothing is known of it yet. */
  private officialKnown = true;
  /** One of them lies in view. */
  private officialShown = false;
  /** "?freeShelf" tells unsurveyed water near the shore from the open sea. */
  private readonly freeShelf = new URLSearchParams(location.search).has("freeShelf");
  private theme: Theme;
  private lookName: ChartLookName;
  private basemap: ImageryCover = "none";
  private contoursShown = true;
  private heatShown = false;
  private isImageryFailing = false;
  private isReady = false;
  private readonly groups: ChartGroup[] = [];
  private readonly standing = new Map<string, readonly StandingSign[]>();
  /** Another list when anything of it is another. */
  signs: readonly StandingSign[] = [];
  private readonly readyJobs: (() => void)[] = [];
  private readonly credited = new Listeners<readonly string[]>();
  private depthCredit: string | null = null;
  private markCredits: readonly string[] = [];
  private readonly focuses = new Listeners<AnchorFocus | null>();

  constructor(container: HTMLElement, theme: Theme, options: ChartMapOptions = {}) {
    this.theme = theme;
    this.lookName = options.look ?? "standard";
    this.depth = options.depth ?? null;
    this.map = createChartMap(container, baseStyle(theme), options.view ?? readSavedView());
    const { map } = this;
    this.settled = new MoveSettle(map);
    this.visibility = new LayerVisibility(map);
    this.sources = new OverlaySources(map, this.visibility, this);
    this.add(this.heat);
    this.tapped = this.add(new TappedPin(this));
    if (!options.view) {
      keepViewOf(map);
      publishDebugObject(this, buildId);
      mountDebugChip(map, buildId);
    }
    installWheelZoom(map, container);
    this.press = new PressHandler(map);
    this.taps = new DoubleTapGuard(map);
    this.tapOrder = new TapOrder(this);
    showThingCursor(map, (point) => this.tapOrder.hitsAt(point).length > 0);
    new TileRetry(map, {
      isReady: () => this.ready,
      failing: (sourceId, isFailing) => {
        if (sourceId !== IMAGERY) return;
        this.isImageryFailing = isFailing;
        this.tellImagery();
      },
    });
    recoverGpuContext(map, (isGone) => this.gpuGone.tell(isGone));
    // Not "load", which waits for every tile: the own ship is drawn whatever the land does.
    map.once("style.load", () => this.firstLoad(options.depth));
  }

  private firstLoad(depth: CustomLayerInterface | undefined): void {
    if (depth) this.addLayer(depth);
    if (this.kept.install(this.map)) this.addLayer(this.kept);
    this.isReady = true;
    this.addLayersOf(this.groups);
    this.applyChartPalette();
    for (const job of this.readyJobs.splice(0)) guarded("chart ready", job);
  }

  // Groups of layers -------------------------------------------------------------------------------------------------

  /** Adds a group's layers as soon as the map has loaded. */
  add<Group extends ChartGroup>(group: Group): Group {
    this.groups.push(group);
    if (this.isReady) {
      this.addLayersOf([group]);
      guarded(group.name, () => group.recolour?.(this.look));
    }
    return group;
  }

  private addLayersOf(groups: readonly ChartGroup[]): void {
    for (const group of groups) guarded(group.name, () => group.addLayers?.(this));
    this.visibility.index((sourceId) => this.sources.holds(sourceId));
  }

  addSource(sourceId: string): void {
    // Finer than the renderer's own: circles stay round.
    if (!this.map.getSource(sourceId)) this.map.addSource(sourceId, { type: "geojson", data: EMPTY, tolerance: 0.05 });
  }

  addLayer(layer: LayerSpecification | CustomLayerInterface): void {
    if (this.map.getLayer(layer.id)) return;
    addInOrder(this.map, layer);
    this.visibility.added(layer.id);
  }

  stand(group: string, signs: readonly StandingSign[]): void {
    this.standing.set(group, signs);
    this.signs = [...this.standing.values()].flat();
    this.restood.tell();
  }

  // Data and visibility ----------------------------------------------------------------------------------------------

  put(sourceId: string, data: GeoJSON, then?: () => void, append = false): boolean {
    return this.sources.put(sourceId, data, then, append);
  }

  setVis(layerId: string, on: boolean): void {
    this.visibility.setVis(layerId, on);
  }

  setLayerVisible(name: LayerGroup | "contours" | "heat", on: boolean): void {
    if (name === "contours") {
      if (on === this.contoursShown) return;
      this.contoursShown = on;
      this.styleDepths();
    } else if (name === "heat") {
      const before = this.cover;
      this.heatShown = on;
      this.setVis("heat", on);
      if (this.cover !== before) this.applyChartPalette();
    } else {
      this.visibility.setGroup(name, on);
    }
  }

  focus(focus: AnchorFocus | null): void {
    this.visibility.setFocus(focus);
    this.focuses.tell(focus);
  }

  onFocus(hear: (focus: AnchorFocus | null) => void): Release {
    return this.focuses.add(hear);
  }

  labelObstacles(): readonly ScreenPoint[] {
    return this.groups.flatMap((group) => group.obstacles?.() ?? []);
  }

  vesselPoints(): readonly ScreenPoint[] {
    return this.groups.flatMap((group) => group.vesselPoints?.() ?? []);
  }

  courseLines(): readonly (readonly [ScreenPoint, ScreenPoint])[] {
    return this.groups.flatMap((group) => group.courseLines?.() ?? []);
  }

  /** Hides the chart's markings. Answers how to bring them back. */
  hideMarkings(): () => void {
    return this.visibility.hideMarkings();
  }

  // Look -------------------------------------------------------------------------------------------------------------

  get ready(): boolean {
    return this.isReady;
  }

  onReady(run: () => void): void {
    if (this.isReady) run();
    else this.readyJobs.push(run);
  }

  private get cover(): ImageryCover {
    return imageryCoverOf(this.basemap, this.heatShown);
  }

  get look(): ChartLook {
    const { theme, cover } = this;
    return { theme, traditional: isEngraved(this.lookName, cover), cover, vessel: VESSEL_PALETTE[theme] };
  }

  setTheme(theme: Theme): void {
    if (theme === this.theme) return;
    this.theme = theme;
    this.applyChartPalette();
  }

  setLook(look: ChartLookName): void {
    if (look === this.lookName) return;
    this.lookName = look;
    this.applyChartPalette();
  }

  setBasemap(choice: ImageryCover): void {
    if (choice === this.basemap) return;
    this.basemap = choice;
    this.applyChartPalette();
  }

  /** `meanwhile`: the water as far as it is known. */
  awaitWater(meanwhile: ChartWater): void {
    this.isWaterAwaited = true;
    this.depth?.awaitStyle();
    this.tellWater(meanwhile);
  }

  setChartWater(water: ChartWater): void {
    this.isWaterAwaited = false;
    this.tellWater(water);
  }

  private tellWater(water: ChartWater): void {
    this.water = water;
    this.styleDepths();
    for (const group of this.groups) guarded(group.name, () => group.waterChanged?.());
  }

  setOfficialKnown(known: boolean): void {
    if (known === this.officialKnown) return;
    this.officialKnown = known;
    this.styleDepths();
  }

  setOfficialShown(shown: boolean): void {
    if (shown === this.officialShown) return;
    this.officialShown = shown;
    this.styleDepths();
  }

  setLandShade(level: number): void {
    if (level === this.landShade) return;
    this.landShade = level;
    this.applyChartPalette();
  }

  get chartStyle(): ChartStyle {
    const { theme, cover } = this.look;
    const { lookName: look, contoursShown, feet, landShade, officialKnown, officialShown, freeShelf, water } = this;
    const official = { officialShown, officialKnown };
    return chartStyleOf({ theme, cover, look, contoursShown, feet, landShade, water, freeShelf, ...official });
  }

  private styleDepths(): void {
    if (!this.isWaterAwaited) this.depth?.setStyle(this.chartStyle);
  }

  applyChartPalette(): void {
    // The style may not have loaded yet: the first load paints.
    if (!this.isReady) return;
    const { look, map } = this;
    this.styleDepths();
    applyChartPalette(map, look, this.landShade);
    // The depth chart draws the land itself; imagery covers it.
    this.visibility.setVis("land", this.depth === null && look.cover === "none");
    this.visibility.setVis(IMAGERY, look.cover !== "none");
    this.tellImagery();
    for (const group of this.groups) guarded(group.name, () => group.recolour?.(look));
    this.credited.tell(this.attributionCredits);
  }

  private tellImagery(): void {
    this.imageryFails.tell(this.isImageryFailing && this.cover !== "none");
  }

  private get attributionCredits(): string[] {
    return attributionCredits(this.map, [...(this.depthCredit ? [this.depthCredit] : []), ...this.markCredits]);
  }

  setDepthCredit(credit: string | null): void {
    this.depthCredit = credit;
    this.credited.tell(this.attributionCredits);
  }

  setMarkCredits(credits: readonly string[]): void {
    this.markCredits = credits;
    this.credited.tell(this.attributionCredits);
  }

  /** Hears whom the chart thanks, whenever that may have changed. */
  onCredits(hear: (credits: readonly string[]) => void): Release {
    return this.credited.add(hear);
  }

  // The view ---------------------------------------------------------------------------------------------------------

  viewBbox(): Bbox {
    const bounds = this.map.getBounds();
    return [bounds.getWest(), bounds.getSouth(), bounds.getEast(), bounds.getNorth()];
  }

  metresPerPx(lat = this.map.getCenter().lat): number {
    return metresPerPx(lat, this.map.getZoom());
  }

  inView(margin: number): (lon: number, lat: number) => boolean {
    const [west, south, east, north] = this.viewBbox();
    const beyondX = (east - west) * margin;
    const beyondY = (north - south) * margin;
    const width = east - west + 2 * beyondX;
    return (lon, lat) => {
      return wrap(lon - west + beyondX, 360) <= width && lat >= south - beyondY && lat <= north + beyondY;
    };
  }

  upScreenDeg(): number {
    return wrap360(this.map.getBearing());
  }
}

function guarded(name: string, step: () => void): void {
  try {
    step();
  } catch (error) {
    console.error(`${name}:`, error);
  }
}
