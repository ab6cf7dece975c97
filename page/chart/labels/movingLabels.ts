// Many elements that stand on the chart: a pan moves them all at once, as one.
import type { Map as MapRenderer } from "maplibre-gl";
import type { LatLon } from "../../../src/geo.ts";
import { project } from "../map/project.ts";
import "./movingLabels.css";

interface Placed {
  at: LatLon;
  /** Pixels from the origin, as they were written last. */
  x: number;
  y: number;
}

export class MovingLabels {
  private readonly map: MapRenderer;
  private readonly root = document.createElement("div");
  private readonly places = new Map<HTMLElement, Placed>();
  /** The place from which all others are measured on the screen. */
  private origin: LatLon | null = null;
  private placedFor = "";

  constructor(map: MapRenderer) {
    this.map = map;
    this.root.className = "qm-moving-labels";
    map.getCanvasContainer().append(this.root);
    map.on("move", () => this.follow());
    // Of a place beyond the antimeridian another copy of the world may be the nearer one now.
    map.on("moveend", () => this.placeAll());
  }

  /** The element's upper left corner comes to stand there. */
  set(element: HTMLElement, at: LatLon): void {
    this.setAll([[element, at]]);
  }

  /** Those that stand there already are left alone. */
  setAll(elements: Iterable<readonly [HTMLElement, LatLon]>): void {
    const moved: (readonly [HTMLElement, Placed])[] = [];
    const added: HTMLElement[] = [];
    for (const [element, at] of elements) {
      const before = this.places.get(element);
      if (before?.at.lon === at.lon && before.at.lat === at.lat) continue;
      const placed = before ?? { at, x: Number.NaN, y: Number.NaN };
      placed.at = at;
      if (!before) {
        added.push(element);
        this.places.set(element, placed);
      }
      moved.push([element, placed]);
    }
    this.root.append(...added);
    if (this.origin) this.place(moved);
    else this.placeAll();
  }

  remove(element: HTMLElement): void {
    this.places.delete(element);
    element.remove();
  }

  private follow(): void {
    const { origin, map, placedFor } = this;
    if (!origin) return;
    if (placedFor !== scaleOf(map)) this.placeAll();
    const { x, y } = project(map, origin.lon, origin.lat);
    this.root.style.transform = translation(x, y);
  }

  private placeAll(): void {
    const { map, places } = this;
    if (places.size === 0) return;
    const { lng: lon, lat } = map.getCenter();
    this.origin = { lon, lat };
    this.placedFor = scaleOf(map);
    this.follow();
    this.place(places);
  }

  /** Most boats move less than a pixel between two answers, and a written style costs more than all the rest. */
  private place(places: Iterable<readonly [HTMLElement, Placed]>): void {
    const { map, origin } = this;
    if (!origin) return;
    const from = project(map, origin.lon, origin.lat);
    for (const [element, placed] of places) {
      const to = project(map, placed.at.lon, placed.at.lat);
      // Whole pixels keep letters sharp.
      const [x, y] = [Math.round(to.x - from.x), Math.round(to.y - from.y)];
      if (x === placed.x && y === placed.y) continue;
      placed.x = x;
      placed.y = y;
      element.style.transform = translation(x, y);
    }
  }
}

const scaleOf = (map: MapRenderer): string => `${map.getZoom()} ${map.getBearing()}`;
/** Whole pixels keep letters sharp. */
const translation = (x: number, y: number): string => `translate(${Math.round(x)}px, ${Math.round(y)}px)`;
