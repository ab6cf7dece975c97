// Decides when the chart has a rose and a title, what they say, and where they stand.
import type { Geometry, Position } from "geojson";
import type { Map as MapRenderer } from "maplibre-gl";
import { SENTINEL } from "../../../src/chart/field/fieldCodes.ts";
import type { Islands } from "../../../src/chart/labels/islandName.ts";
import type {
  DecorationAnswer,
  DecorationDepths,
  DecorationRequest,
  ScreenBox,
} from "../../../src/chart/markTiles/decoration.ts";
import { type Bbox, type LatLon, latOfMercY, lonOfMercX, mercX, mercY, wrap } from "../../../src/geo.ts";
import { clamp } from "../../../src/numbers.ts";
import { loadBank } from "../../../storage/lettering/glyphBankFile.ts";
import type { Box } from "../../layout/box.ts";
import type { PageLayout } from "../../layout/pageLayout.ts";
import { LETTERING_SOURCE, MARK_LABELS, namesOnScreen } from "../lettering/nameLayers.ts";
import type { ScreenPoint } from "../map/chartHost.ts";
import type { ChartMap } from "../map/chartMap.ts";
import { project } from "../map/project.ts";
import { type ChartTitle, chartTitle, type LandGrid, titleText } from "./chartTitle.ts";
import type { OrnamentLook } from "./engravedSvg.ts";
import { around, boxOfThing, isInTheWay, isKeptClear, isLine, isOfOtherView } from "./keptClear.ts";
import { coverOf } from "./ornamentCover.ts";
import type { OrnamentLayers } from "./ornamentLayers.ts";
import { rosePicture, titlePicture } from "./ornamentPictures.ts";
import { depthUnitWords, type Variation, variationAt } from "./sheetWords.ts";
import type { OrnamentSize } from "./titleLayout.ts";

/** In CSS pixels, each with the smaller one that is tried where it does not fit. */
const SIZES = {
  large: {
    rose: [140, 110],
    title: [
      { w: 224, h: 86 },
      { w: 196, h: 76 },
    ],
  },
  narrow: {
    rose: [100, 80],
    title: [
      { w: 196, h: 76 },
      { w: 172, h: 68 },
    ],
  },
  small: {
    rose: [52, 42],
    title: [
      { w: 124, h: 48 },
      { w: 108, h: 44 },
    ],
  },
} as const;
/**
 * Compared with the shorter side of the open area, and the limit itself still counts as narrow.
 */
const NARROW_PX = 480;
const SMALL_PX = 400;

/**
 * Side of the cells in which depths are sent along with a request for places.
 */
const DEPTH_STEP_PX = 8;
/** Of land in view, for the title. */
const LAND_COLUMNS = 48;
/**
 * Calls that come within this time share one judgement; they do not put it off.
 */
const SOON_MS = 250;
/** Around the boat and other things that must stay in sight. */
const BOAT_PX = 48;
/**
 * Goes to the box maker as half a side, like the boat's above, so each box is twice as wide.
 */
const VESSEL_PX = 20;
const COURSE_PX = 12;
/**
 * The farthest that two boxes on a line stand apart, until the cap on steps is reached. Boxes of a
 * course, 12 pixels to each side, just touch at this distance.
 */
const LINE_STEP_PX = 24;
/**
 * Bounds the work for one stretch of line. Beyond 400 × 24 = 9600 pixels the boxes move farther
 * apart instead of growing in number.
 */
const MOST_STEPS = 400;

const NO_ISLANDS: Islands = { names: [], land: [] };

/**
 * What the engraving works with. Both askers may answer null: without places the judgement ends
 * and changes nothing, without islands it goes on with none.
 */
interface EngravingParts {
  readonly chart: ChartMap;
  readonly layout: PageLayout;
  readonly layers: OrnamentLayers;
  readonly place: (request: DecorationRequest) => Promise<DecorationAnswer | null>;
  /** Those about a box, for the title. */
  readonly islandsIn: (box: Bbox, zoom: number) => Promise<Islands | null>;
}

/**
 * Keeps rose and title in step with the chart. Every trigger ends in soon(), which after a delay
 * queues judge(); that gathers title, depths and obstacles, asks for places, has the pictures
 * drawn and only then sets the layers. Much can change during its waits, so it checks switch,
 * movement, generation and view again before it acts on a result.
 */
export class Engraving {
  private readonly parts: EngravingParts;
  private isOn = false;
  /**
   * The last accepted places, sent along with the next request as the current ones.
   */
  private answer: DecorationAnswer | null = null;
  /** Both together on the chart, in pixels. */
  private stands: ({ readonly at: LatLon; readonly zoom: number } & OrnamentSize) | null = null;
  /**
   * Raised by each request and by clear(). A judgement that finds another number after a wait has
   * been overtaken and must stop.
   */
  private generation = 0;
  /**
   * Holds the promise, not its result, so judgements of the same view share one reading even while
   * it runs.
   */
  private islands: { readonly view: string; readonly reading: Promise<Islands> } | null = null;
  private timer: ReturnType<typeof setTimeout> | undefined;
  /**
   * Set before places are asked for, since an empty title asks for no cartouche, and read again
   * when the picture is drawn.
   */
  private title = "";

  constructor(parts: EngravingParts) {
    this.parts = parts;
    const { chart, layout } = parts;
    chart.settled.add(() => this.soon());
    layout.onFitted(() => this.soon());
    // Names come later than depths.
    chart.map.on("sourcedata", ({ sourceId, isSourceLoaded }) => {
      if (sourceId === LETTERING_SOURCE && isSourceLoaded) this.soon();
    });
  }

  /** Whether the user wants rose and title, and after each change of the look. */
  set(isWanted: boolean): void {
    const { look } = this.parts.chart;
    // The wish alone is not enough: the look must be the traditional one and have no cover. That
    // is why this has to run again after a change of look.
    const isOn = isWanted && look.traditional && look.cover === "none";
    if (!isOn && this.isOn) this.clear();
    this.isOn = isOn;
    this.soon();
  }

  private clear(): void {
    const { layers } = this.parts;
    // Stops a judgement that still waits for places or pictures from putting back what is removed
    // here.
    this.generation += 1;
    this.answer = null;
    this.stands = null;
    layers.setPlace("rose", null);
    layers.setPlace("cartouche", null);
    layers.setCover(null);
    layers.setOrigin(null);
  }

  /**
   * They give way at once to a boat, her course or a pin that comes under them, and to another view. They find another
   * place when it rests.
   */
  makeRoom(): void {
    // The box is made anew from the place on the chart, so it follows the map as it moves. Fading
    // leaves the places alone; they change when a later judgement succeeds, which also ends the
    // fading.
    const { chart, layers } = this.parts;
    if (!this.isOn || !this.stands) return;
    const { at, zoom, w, h } = this.stands;
    const box = around(project(chart.map, at.lon, at.lat), w / 2, h / 2);
    const isInTheWayNow = isOfOtherView(zoom, chart.map.getZoom()) || this.live().some((one) => meets(one, box));
    layers.setFaded(isInTheWayNow);
    if (isInTheWayNow) this.soon();
  }

  /** New depths, a move or another layout: they may stand better elsewhere. */
  soon(): void {
    // A timer that already runs is left alone, so a steady stream of triggers cannot postpone the
    // judgement for ever.
    if (!this.isOn || this.timer !== undefined) return;
    this.timer = setTimeout(() => {
      // Freed before the work is queued, so that a change during the judgement can ask for
      // another.
      this.timer = undefined;
      const judge = () => void this.judge().catch((error: unknown) => console.error("rose and title:", error));
      this.parts.chart.art.soon("rose and title", judge, 2);
    }, SOON_MS);
  }

  /**
   * Finds new places and shows them. Each early return leaves what is on the chart as it was.
   */
  private async judge(): Promise<void> {
    const { chart, layout, layers, place } = this.parts;
    const { map, depth } = chart;
    // Depths still pending would give a wrong picture of land and free water, so nothing is judged
    // until they are in.
    if (!this.isOn || !chart.ready || map.isMoving() || !depth || depth.shownPending() > 0) return;
    const [islands, bank] = await Promise.all([this.islandsInView(), loadBank()]);
    // The waits above give the user time to switch off or move the map.
    if (!this.isOn || map.isMoving()) return;
    const field = depth.fieldNow();
    if (!field) return;
    // Layout boxes are measured from the window, map pixels from the container's corner.
    // Subtracting that corner brings both into one system.
    const container = map.getContainer().getBoundingClientRect();
    const inMap = ({ left, top, right, bottom }: Box): ScreenBox => ({
      ...{ x0: left - container.left, y0: top - container.top },
      ...{ x1: right - container.left, y1: bottom - container.top },
    });
    const room = layout.openRoom();
    const area = inMap(room.area);
    // Samples the middle of each cell: from x0 = 10 in steps of 8 it reads at 14, 22, 30 and so
    // on.
    const grid = (columns: number, rows: number, stepX: number, stepY: number, from: ScreenBox) =>
      field.grid(
        Array.from({ length: columns }, (_, i) => from.x0 + (i + 0.5) * stepX),
        Array.from({ length: rows }, (_, i) => from.y0 + (i + 0.5) * stepY),
      );
    this.title = titleText(this.chooseTitle(map, grid, islands), bank);
    const sizes = SIZES[sizeOf(area)];
    // Only whole cells count, but at least one: 805 pixels give 100 columns and leave 5 pixels
    // unsampled.
    const columns = Math.max(1, Math.floor((area.x1 - area.x0) / DEPTH_STEP_PX));
    const rows = Math.max(1, Math.floor((area.y1 - area.y0) / DEPTH_STEP_PX));
    const depths: DecorationDepths = {
      ...{ columns, rows, stepPx: DEPTH_STEP_PX },
      codes: grid(columns, rows, DEPTH_STEP_PX, DEPTH_STEP_PX, area),
    };
    // Number and view are noted right before the request, with no wait between, so that they
    // describe the camera the request was made for.
    this.generation += 1;
    const { generation } = this;
    const view = viewKey(map);
    const answer = await place({
      room: { area, blocks: room.blocks.map(inMap), info: room.info && inMap(room.info), band: sizes.rose[0] },
      roseSizes: [square(sizes.rose[0]), square(sizes.rose[1])],
      cartSizes: sizes.title,
      current: this.answer,
      parts: { rose: true, cart: this.title !== "" },
      ...{ depths, shallowM: chart.water.shallowM, avoid: this.live(), drawn: this.drawn(map) },
    });
    // Only for the same camera, and never an older one.
    if (!answer || !this.isOn || generation !== this.generation || map.isMoving() || view !== viewKey(map)) return;
    // Kept before the pictures are drawn, so a judgement that starts meanwhile already sends these
    // places as the current ones.
    this.answer = answer;
    await this.draw(answer);
    // A newer request or clear() took over during drawing, and the layers are its to set.
    if (generation !== this.generation) return;
    // Moved while the pictures were drawn: their places are others now.
    if (view !== viewKey(map)) {
      // The boxes are in pixels of the old view and would land elsewhere on the chart, so the
      // whole judgement is made again.
      this.soon();
      return;
    }
    layers.setFaded(false);
    const centre = (box: ScreenBox): LatLon => {
      // Places are handed over as positions on the chart, not pixels, so that they stay put when
      // the map moves.
      const { lng: lon, lat } = map.unproject([(box.x0 + box.x1) / 2, (box.y0 + box.y1) / 2]);
      return { lat, lon };
    };
    const { box } = answer.at ?? {};
    // Without a common box nothing is remembered, and makeRoom() then has nothing to test.
    this.stands = box ? { at: centre(box), zoom: map.getZoom(), w: box.x1 - box.x0, h: box.y1 - box.y0 } : null;
    const roseAt = answer.rose && centre(answer.rose.box);
    layers.setPlace("rose", roseAt);
    layers.setPlace("cartouche", answer.cart && centre(answer.cart.box));
    layers.setCover(coverOf(answer, (x, y) => map.unproject([x, y]).toArray()));
    // Half the width of the box: a rose of 140 pixels has a radius of 70. The zero is never used,
    // as without a rose the origin is null.
    const radiusPx = answer.rose ? (answer.rose.box.x1 - answer.rose.box.x0) / 2 : 0;
    layers.setOrigin(roseAt && { at: roseAt, radiusPx });
  }

  /** Read once for each view. */
  private islandsInView(): Promise<Islands> {
    const { chart, islandsIn } = this.parts;
    const view = viewKey(chart.map);
    // A null answer empties the memory, so the next judgement of this view asks again, while the
    // present one goes on without islands.
    if (this.islands?.view !== view) {
      const reading = islandsIn(chart.viewBbox(), chart.map.getZoom()).then((found) => {
        // A worker that was replaced tells them the next time.
        if (!found) this.islands = null;
        return found ?? NO_ISLANDS;
      });
      this.islands = { view, reading };
    }
    return this.islands.reading;
  }

  private chooseTitle(
    map: MapRenderer,
    grid: (columns: number, rows: number, stepX: number, stepY: number, from: ScreenBox) => Int32Array,
    islands: Islands,
  ): ChartTitle | null {
    const { clientWidth, clientHeight } = map.getCanvas();
    // Rows follow the shape of the canvas to keep cells about square: 1200 by 800 pixels give 32
    // rows of cells 25 by 25. In a very wide view the least of 8 rows makes them flatter.
    const rows = Math.max(8, Math.round((LAND_COLUMNS * clientHeight) / clientWidth));
    const cellPx = [clientWidth / LAND_COLUMNS, clientHeight / rows] as const;
    const codes = grid(LAND_COLUMNS, rows, ...cellPx, { x0: 0, y0: 0, x1: clientWidth, y1: clientHeight });
    const land: LandGrid = {
      ...{ columns: LAND_COLUMNS, rows, cellPx },
      // A cell without a code is read as 1, which counts as no land.
      isLand: (column, row) => isLandCode(codes[row * LAND_COLUMNS + column] ?? 1),
      toWorld: (x, y) => {
        const { lng, lat } = map.unproject([x, y]);
        // Brings the position across into a single world, for the map may have been moved past its
        // edge.
        return [wrap(mercX(lng), 1), mercY(lat)];
      },
      toScreen: ([x, y]) => {
        const at = project(map, lonOfMercX(x), latOfMercY(y));
        return [at.x, at.y];
      },
    };
    return chartTitle(namesOnScreen(map, true), land, islands);
  }

  /** New pictures only where they would differ. */
  private async draw({ rose, cart }: DecorationAnswer): Promise<void> {
    const { chart, layers } = this.parts;
    const bank = await loadBank();
    // A missing or zero ratio counts as 1, and the upper limit keeps the pictures from growing
    // beyond three pixels to one.
    const ratio = clamp(devicePixelRatio || 1, 1, 3);
    const { lng, lat } = chart.map.getCenter();
    const variation: Variation = variationAt(lat, lng, new Date());
    // The rose decides for both pictures: at 52 or 42 pixels thin lines get thicker, at 80 they do
    // not. Without a rose the title has the usual lines.
    const isSmall = rose !== null && rose.box.x1 - rose.box.x0 < 80;
    const look: OrnamentLook = { theme: chart.look.theme, isSmall };
    if (rose) {
      const size = Math.round(rose.box.x1 - rose.box.x0);
      const words = { variationDeg: variation.deg, arc: variation.arc };
      // Must name all that can alter the picture, or an outdated one could stay. The same goes for
      // the title's key below.
      const key = JSON.stringify([size, ratio, look, words]);
      await layers.draw("rose", key, async () => ({
        data: await rosePicture(bank, look, size, ratio, words),
        pixelRatio: ratio,
      }));
    }
    if (cart) {
      const size: OrnamentSize = { w: Math.round(cart.box.x1 - cart.box.x0), h: Math.round(cart.box.y1 - cart.box.y0) };
      const words = { title: this.title, unit: depthUnitWords(), variation: variation.line };
      const key = JSON.stringify([size, ratio, look, words]);
      await layers.draw("cartouche", key, async () => ({
        data: await titlePicture(bank, look, size, ratio, words),
        pixelRatio: ratio,
      }));
    }
  }

  /** What nothing may cover: boats, this device, where they are heading, and pins. */
  private live(): ScreenBox[] {
    // Boxes in pixels of the container, like the places they are compared with. Pins are page
    // elements measured from the window, so the corner is subtracted; those without a size are not
    // displayed and block nothing.
    const { chart } = this.parts;
    const container = chart.map.getContainer();
    const { left, top } = container.getBoundingClientRect();
    const pins = [...container.querySelectorAll(".maplibregl-marker")].map((pin) => pin.getBoundingClientRect());
    return [
      ...chart.labelObstacles().map((at) => around(at, BOAT_PX)),
      ...chart.vesselPoints().map((at) => around(at, VESSEL_PX)),
      ...chart.courseLines().flatMap(([from, to]) => alongWay(from, to, COURSE_PX)),
      ...pins
        .filter(({ width, height }) => width > 0 && height > 0)
        .map((pin) => ({ x0: pin.left - left, y0: pin.top - top, x1: pin.right - left, y1: pin.bottom - top })),
    ];
  }

  /**
   * Boxes about what the map itself has drawn and rose and title should avoid. Lines become
   * strings of boxes; of the other layers only points count, and only where their properties put
   * them in the way.
   */
  private drawn(map: MapRenderer): ScreenBox[] {
    const { shallowM } = this.parts.chart.water;
    const layers = map.getLayersOrder().filter((id) => isKeptClear(id) || isLine(id));
    return map.queryRenderedFeatures({ layers }).flatMap(({ geometry, properties, layer }) => {
      if (isLine(layer.id)) return alongLine(map, geometry);
      if (geometry.type !== "Point" || !isInTheWay(layer.id, properties, shallowM)) return [];
      const [lon = 0, lat = 0] = geometry.coordinates;
      // Only the mark labels are given the map's bearing; the other boxes get a turn of zero.
      return [boxOfThing(project(map, lon, lat), properties, layer.id === MARK_LABELS ? map.getBearing() : 0)];
    });
  }
}

/**
 * A polygon counts by its rings, holes included, so its inside stays free for ornaments. Points
 * and collections yield no lines.
 */
function linesOf(geometry: Geometry): Position[][] {
  switch (geometry.type) {
    case "LineString":
      return [geometry.coordinates];
    case "MultiLineString":
    case "Polygon":
      return geometry.coordinates;
    case "MultiPolygon":
      return geometry.coordinates.flat();
    default:
      return [];
  }
}

/** A string of boxes, as far as the line runs through the view. */
function alongLine(map: MapRenderer, geometry: Geometry): ScreenBox[] {
  const { clientWidth, clientHeight } = map.getCanvas();
  const view = { x0: 0, y0: 0, x1: clientWidth, y1: clientHeight };
  return linesOf(geometry).flatMap((line) => {
    const points = line.map(([lon = 0, lat = 0]) => project(map, lon, lat));
    // The first point has none before it and is paired with itself, which gives one box. Boxes
    // outside the view are dropped last, as a line may cross the view with both ends beyond it.
    return points
      .flatMap((to, i) => alongWay(points[i - 1] ?? to, to, LINE_STEP_PX / 4))
      .filter((box) => meets(box, view));
  });
}

/**
 * Spaces boxes evenly from end to end: 100 pixels take 5 steps of 20 and so 6 boxes. Where both
 * ends coincide there are no steps but still one box, and the divisor of at least 1 avoids 0 / 0.
 */
function alongWay(from: ScreenPoint, to: ScreenPoint, halfPx: number): ScreenBox[] {
  const steps = Math.min(MOST_STEPS, Math.ceil(Math.hypot(to.x - from.x, to.y - from.y) / LINE_STEP_PX));
  return Array.from({ length: steps + 1 }, (_, step) => {
    const part = step / Math.max(1, steps);
    return around({ x: from.x + (to.x - from.x) * part, y: from.y + (to.y - from.y) * part }, halfPx);
  });
}

/**
 * Zero counts as land; SENTINEL and whatever lies below it do not.
 */
const isLandCode = (code: number): boolean => code <= 0 && code > SENTINEL;

const square = (side: number): OrnamentSize => ({ w: side, h: side });
/**
 * Boxes that merely share an edge do not meet: one from 0 to 10 leaves room for one from 10 to 20.
 */
const meets = (a: ScreenBox, b: ScreenBox): boolean => a.x0 < b.x1 && b.x0 < a.x1 && a.y0 < b.y1 && b.y0 < a.y1;

/**
 * The shorter side decides, so an area of 1000 by 450 is narrow and one of 1000 by 400 small.
 */
function sizeOf({ x0, y0, x1, y1 }: ScreenBox): keyof typeof SIZES {
  const least = Math.min(x1 - x0, y1 - y0);
  return least <= SMALL_PX ? "small" : least <= NARROW_PX ? "narrow" : "large";
}

/** Turned, a phone shows another part of the chart about the same centre. */
function viewKey(map: MapRenderer): string {
  // Compared as text, so the slightest change of camera or canvas makes another view.
  const { lng, lat } = map.getCenter();
  const { clientWidth, clientHeight } = map.getCanvas();
  return [lng, lat, map.getZoom(), map.getBearing(), clientWidth, clientHeight].join();
}
