// The anchor on the chart: a dot far out, and from near an anchor that grows with its circle.
import type { ExpressionSpecification, Map as MapRenderer } from "maplibre-gl";
import { type LatLon, metresPerPx } from "../../../src/geo.ts";
import type { ChartHost, ChartLook } from "../map/chartHost.ts";
import { pointFeature } from "../map/features.ts";
import { EMPTY } from "../map/overlaySources.ts";
import { ANCHOR_SHAPE } from "../overlays/anchorIcon.ts";
import { drawnImage } from "../overlays/drawnImage.ts";
import { ALARM_COLOURS, PIN, paintAlarmWidths } from "./anchorLayers.ts";

const ICON_PX = 26;
/** Of the anchor within its disc. */
const SHAPE_SCALE = 0.66;
/** The symbol's width is the circle's radius on the screen, between these. */
const SMALL_PX = 9;
const LARGE_PX = 28;
const MOVING_PX = 44;
const DOT = "anchor-dot-icon";
const ANCHOR = "anchor-pin-icon";

/** The page's own size, 1 at the usual one. Read where it was written: a computed style would be worked out anew. */
export const uiScale = (): number =>
  Number.parseFloat(document.documentElement.style.getPropertyValue("--qm-size")) || 1;

/** What a finger takes hold of. */
export const pinDiameter = (scale = uiScale()): number => MOVING_PX * scale;

/** The zooms at which a circle's radius spans the smallest and the largest symbol. */
export function symbolZooms(lat: number, radiusM: number): readonly [small: number, large: number] {
  const small = Math.log2((SMALL_PX * metresPerPx(lat, 0)) / (radiusM || 1));
  return [small, small + Math.log2(LARGE_PX / SMALL_PX)];
}

export function addSymbolLayers(host: ChartHost, source: string): void {
  drawSymbols(host.map, host.look);
  const suffix: ExpressionSpecification = ["case", ["==", ["get", "alarm"], true], "-alarm", ""];
  for (const [id, icon] of [
    ["anchor-dot", DOT],
    ["anchor-pin", ANCHOR],
  ] as const) {
    host.addLayer({
      id,
      type: "symbol",
      source,
      layout: {
        "icon-image": ["concat", icon, suffix],
        "icon-allow-overlap": true,
        "icon-ignore-placement": true,
      },
    });
  }
}

/** A disc, and the anchor that comes to lie on it. */
export function drawSymbols(map: MapRenderer, { theme, vessel }: ChartLook): void {
  const { outside } = ALARM_COLOURS[theme];
  const middle = ICON_PX / 2;
  for (const [suffix, ink] of [
    ["", vessel.core],
    ["-alarm", outside],
  ] as const) {
    drawnImage(map, DOT + suffix, ICON_PX, ICON_PX, (canvas) => {
      canvas.beginPath();
      canvas.arc(middle, middle, middle - 1.5, 0, 2 * Math.PI);
      canvas.fillStyle = ink;
      canvas.fill();
      canvas.lineWidth = 2;
      canvas.strokeStyle = vessel.casing;
      canvas.stroke();
    });
    drawnImage(map, ANCHOR + suffix, ICON_PX, ICON_PX, (canvas) => {
      canvas.translate(middle, middle);
      canvas.scale(SHAPE_SCALE, SHAPE_SCALE);
      canvas.translate(-12, -12.2);
      canvas.lineWidth = 2.6;
      canvas.strokeStyle = vessel.casing;
      canvas.stroke(new Path2D(ANCHOR_SHAPE));
    });
  }
}

interface ShownSymbol {
  readonly at: LatLon;
  readonly radiusM: number;
  readonly isOutside: boolean;
  /** The user moves it: it has the size of its handle. */
  readonly isMoving: boolean;
}

export class AnchorSymbol {
  private readonly host: ChartHost;
  private scaled = "";
  private drawn = "";

  constructor(host: ChartHost) {
    this.host = host;
  }

  /** To be called with each change of the anchor, the zoom or the page's size: only what differs is written. */
  updateAnchorPin(symbol: ShownSymbol | null): void {
    const scale = uiScale();
    paintAlarmWidths(this.host.map, scale);
    if (symbol) this.setSize(symbol, scale);
    const drawn = JSON.stringify(symbol && [symbol.at.lon, symbol.at.lat, symbol.isOutside]);
    if (drawn === this.drawn) return;
    const data = symbol ? pointFeature(symbol.at, { alarm: symbol.isOutside }) : EMPTY;
    this.host.put(PIN, data, () => {
      this.drawn = drawn;
    });
  }

  private setSize({ at, radiusM, isMoving }: ShownSymbol, scale: number): void {
    const [small, large] = symbolZooms(at.lat, radiusM);
    const scaled = isMoving ? `moving ${scale}` : `${small.toFixed(3)} ${scale}`;
    const { map } = this.host;
    if (scaled === this.scaled || !map.getLayer("anchor-pin")) return;
    this.scaled = scaled;
    const grows = (from: number, to: number, base: number): ExpressionSpecification => {
      return ["interpolate", ["exponential", base], ["zoom"], small, from, large, to];
    };
    const size = isMoving
      ? pinDiameter(scale) / ICON_PX
      : grows((SMALL_PX * scale) / ICON_PX, (LARGE_PX * scale) / ICON_PX, 2);
    for (const id of ["anchor-dot", "anchor-pin"]) map.setLayoutProperty(id, "icon-size", size);
    map.setPaintProperty("anchor-pin", "icon-opacity", isMoving ? 1 : grows(0, 1, 1));
  }
}
