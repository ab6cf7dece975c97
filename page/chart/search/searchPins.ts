// The places that a search found, as numbered pins on the chart.
import type { LatLon } from "../../../src/geo.ts";
import type { ChartGroup, ChartHost, ChartLook, ScreenPoint } from "../map/chartHost.ts";
import { setPaint } from "../map/chartPalette.ts";
import { pointFeature } from "../map/features.ts";
import type { TapHit, TappableThings } from "../map/tapOrder.ts";
import { drawnImage } from "../overlays/drawnImage.ts";
import { project } from "../ownShip/glOverlayLayer.ts";

export interface SearchPin extends LatLon {
  readonly key: string;
  readonly title: string;
  /** As in the list of results; 0: the pin stands alone. */
  readonly number: number;
  /** The chart does not show its name otherwise. */
  readonly isTagged: boolean;
}

const SOURCE = "search-src";
const ICON = "search-pin";
export const SEARCH_PINS_LAYER = "search-pin";
const PIN = { width: 30, height: 38 } as const;
/** A finger's reach around the pin's head. */
const REACH_PX = 20;
const NUMBER_PX = 13;

export class SearchPins implements ChartGroup, TappableThings {
  readonly name = "search results";
  private readonly select: (key: string) => void;
  private host: ChartHost | null = null;
  private pins: readonly SearchPin[] = [];

  constructor(select: (key: string) => void) {
    this.select = select;
  }

  addLayers(host: ChartHost): void {
    this.host = host;
    host.addSource(SOURCE);
    this.drawPin(host.look);
    host.addLayer({
      id: "search-name",
      type: "symbol",
      source: SOURCE,
      filter: ["get", "isTagged"],
      layout: {
        "text-field": ["get", "title"],
        "text-size": 13,
        "text-anchor": "top",
        "text-offset": [0, 0.3],
        "symbol-sort-key": ["get", "number"],
      },
      paint: { "text-halo-width": 2 },
    });
    host.addLayer({
      id: SEARCH_PINS_LAYER,
      type: "symbol",
      source: SOURCE,
      layout: {
        "icon-image": ICON,
        "icon-anchor": "bottom",
        "icon-allow-overlap": true,
        "icon-ignore-placement": true,
        "text-field": ["case", [">", ["get", "number"], 0], ["to-string", ["get", "number"]], "•"],
        "text-size": NUMBER_PX,
        "text-offset": [0, (PIN.width / 2 - PIN.height) / NUMBER_PX],
        "text-allow-overlap": true,
        "text-ignore-placement": true,
        // The first result lies on top.
        "symbol-sort-key": ["-", 0, ["get", "number"]],
      },
    });
    this.draw();
  }

  recolour(look: ChartLook): void {
    const { host } = this;
    if (!host) return;
    const { core, casing } = look.vessel;
    this.drawPin(look);
    setPaint(host.map, "search-name", { "text-color": core, "text-halo-color": casing });
    setPaint(host.map, SEARCH_PINS_LAYER, { "text-color": casing });
  }

  show(pins: readonly SearchPin[]): void {
    this.pins = pins;
    this.draw();
  }

  clear(): void {
    this.show([]);
  }

  hitsAt({ x, y }: ScreenPoint): readonly TapHit[] {
    const { host } = this;
    if (!host) return [];
    return this.pins.flatMap(({ key, title: label, lat, lon }) => {
      const foot = project(host.map, lon, lat);
      const head = { x: foot.x, y: foot.y - PIN.height + PIN.width / 2 };
      const isHit = Math.hypot(head.x - x, head.y - y) <= REACH_PX;
      return isHit ? [{ key, label, lat, lon, select: () => this.select(key) }] : [];
    });
  }

  private draw(): void {
    const features = this.pins.map(({ title, number, isTagged, ...at }) =>
      pointFeature(at, { title, number, isTagged }),
    );
    this.host?.put(SOURCE, { type: "FeatureCollection", features });
  }

  private drawPin({ vessel }: ChartLook): void {
    if (!this.host) return;
    drawnImage(this.host.map, ICON, PIN.width, PIN.height, (canvas) => {
      const shape = new Path2D("M15 36C11 29 3 24 3 15a12 12 0 0124 0c0 9-8 14-12 21z");
      canvas.lineWidth = 3;
      canvas.strokeStyle = vessel.casing;
      canvas.stroke(shape);
      canvas.fillStyle = vessel.core;
      canvas.fill(shape);
    });
  }
}
