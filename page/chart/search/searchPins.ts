// The places that a search found: numbered pins, the names that the chart does not show, and a ring around the one that
// was picked.
import type { LatLon } from "../../../src/geo.ts";
import { MAP_FONT } from "../lettering/mapFonts.ts";
import type { ChartGroup, ChartHost, ChartLook, ScreenPoint } from "../map/chartHost.ts";
import { setPaint } from "../map/chartPalette.ts";
import { pointFeature } from "../map/features.ts";
import { project } from "../map/project.ts";
import type { TapHit, TappableThings } from "../map/tapOrder.ts";
import { drawImage, IMAGE_RATIO } from "../overlays/drawnImage.ts";

export interface SearchPin extends LatLon {
  readonly key: string;
  readonly title: string;
  /** As in the list of results; 0: the pin stands alone. */
  readonly number: number;
  /** The chart does not show its name otherwise. */
  readonly isTagged: boolean;
}

const SOURCE = "search-src";
/**
 * MapLibre draws a circle's stroke outside its radius. The case is 5 wide and the ring over it 3,
 * both from radius 18, so 2 pixels of case show around the ring.
 */
const RING = { layer: "search-ring", case: "search-ring-case", radiusPx: 18 } as const;
export const SEARCH_PINS_LAYER = "search-pin";
const NUMBERS = "search-pin-num";
const TAGS = "search-tag";
/**
 * Names both the image and the layer that shows it.
 */
const BLOCK_IMAGE = "search-ring-block";
/**
 * Twice the radius of the ring, so the block spans the ring's inner circle.
 */
const BLOCK_PX = 36;
const PIN_RADIUS_PX = 11;
/** A finger's reach around the pin's middle. */
const REACH_PX = 20;

const PILL_IMAGE = "search-pill";
/**
 * The corner is half of what the rim leaves of the height, (16 - 1.5) / 2 = 7.25, which makes the
 * ends half circles. PILL_STRETCH gives places inside this picture, so a new size here needs new
 * numbers there.
 */
const PILL = { width: 24, height: 16, cornerPx: 7.25, rimPx: 1.5 } as const;
/** In the image's own pixels: what is drawn out to the length of a name, and where that stands. */
const PILL_STRETCH = {
  stretchX: [[16, 32]] as [number, number][],
  stretchY: [[15, 17]] as [number, number][],
  content: [3, 3, 45, 29] as [number, number, number, number],
};

/**
 * One source holds pins, tags and the ring, and each layer picks its own by this property.
 */
const isRole = (role: string) => ["==", ["get", "role"], role] as ["==", ["get", string], string];

/**
 * Keeps the pins and the picked place, and rebuilds the whole source from them at each change.
 * Taps are answered from the same list, not from what the map has drawn.
 */
export class SearchPins implements ChartGroup, TappableThings {
  readonly name = "search results";
  private readonly select: (key: string) => void;
  private host: ChartHost | null = null;
  private pins: readonly SearchPin[] = [];
  private picked: LatLon | null = null;

  constructor(select: (key: string) => void) {
    this.select = select;
  }

  /**
   * The order of the calls is the order on the map: ring, pins, numbers, block, tags. The colours
   * of ring, pins and text come with recolour.
   */
  addLayers(host: ChartHost): void {
    this.host = host;
    const { map } = host;
    host.addSource(SOURCE);
    // The case goes first, so that the narrower ring lies over it.
    for (const [id, width] of [
      [RING.case, 5],
      [RING.layer, 3],
    ] as const) {
      host.addLayer({
        ...{ id, type: "circle", source: SOURCE, filter: isRole("sel") },
        paint: { "circle-radius": RING.radiusPx, "circle-opacity": 0, "circle-stroke-width": width },
      });
    }
    host.addLayer({
      ...{ id: SEARCH_PINS_LAYER, type: "circle", source: SOURCE, filter: isRole("pin") },
      paint: {
        "circle-radius": PIN_RADIUS_PX,
        "circle-stroke-width": 2,
        "circle-stroke-color": "#ffffff",
        "circle-pitch-alignment": "map",
      },
    });
    host.addLayer({
      ...{ id: NUMBERS, type: "symbol", source: SOURCE, filter: isRole("pin") },
      layout: {
        "text-field": ["get", "n"],
        "text-font": [MAP_FONT],
        "text-size": 12,
        "text-allow-overlap": true,
        "text-ignore-placement": true,
      },
    });
    // Nothing is seen of it: it keeps other names off the pins.
    const block = { width: BLOCK_PX, height: BLOCK_PX, data: new Uint8Array(4 * BLOCK_PX ** 2) };
    // Adding an image under an id that is taken is an error in MapLibre. The zero bytes make each
    // pixel fully transparent.
    if (!map.hasImage(BLOCK_IMAGE)) map.addImage(BLOCK_IMAGE, block);
    // May overlap, so it is not dropped itself; it does not ignore placement, so it takes up room
    // that other symbols have to avoid. The numbers above do ignore it and push nothing away.
    host.addLayer({
      ...{ id: BLOCK_IMAGE, type: "symbol", source: SOURCE, filter: ["any", isRole("pin"), isRole("sel")] },
      layout: { "icon-image": BLOCK_IMAGE, "icon-allow-overlap": true },
    });
    // The picture should be there before the layer that asks for it.
    this.drawPill();
    // The anchors are tried in turn until the tag fits. Offsets count in text sizes: "right" with
    // -2.7 ends the text 2.7 * 12.5 = 33.75 pixels left of the pin. The pill reaches 7 further,
    // which leaves 26.75, clear of the ring's outer edge at 23.
    host.addLayer({
      ...{ id: TAGS, type: "symbol", source: SOURCE, filter: isRole("tag") },
      layout: {
        "text-field": ["get", "name"],
        "text-font": [MAP_FONT],
        "text-size": 12.5,
        "text-max-width": 30,
        "text-variable-anchor-offset": [
          ...["right", [-2.7, 0], "left", [2.7, 0], "bottom", [0, -2.3], "top", [0, 2.3]],
          ...["bottom-right", [-2, -2], "bottom-left", [2, -2], "top-right", [-2, 2], "top-left", [2, 2]],
        ] as never,
        "text-justify": "auto",
        "text-padding": 1,
        "icon-image": PILL_IMAGE,
        "icon-text-fit": "both",
        "icon-text-fit-padding": [3, 7, 3, 7],
      },
    });
    // Pins that were shown before there was a host appear now.
    this.draw();
  }

  recolour({ vessel }: ChartLook): void {
    const { host } = this;
    if (!host) return;
    const { accent, ink } = accentNow();
    // The accent is part of the picture's pixels, so no paint property can change it.
    this.drawPill();
    setPaint(host.map, RING.case, { "circle-stroke-color": vessel.casing });
    setPaint(host.map, RING.layer, { "circle-stroke-color": vessel.core });
    setPaint(host.map, SEARCH_PINS_LAYER, { "circle-color": accent });
    for (const layer of [NUMBERS, TAGS]) setPaint(host.map, layer, { "text-color": ink });
  }

  /** `picked`: what the card tells of. */
  show(pins: readonly SearchPin[], picked: LatLon | null = null): void {
    this.pins = pins;
    this.picked = picked;
    this.draw();
  }

  /**
   * The picked place goes too, as show falls back to null for it.
   */
  clear(): void {
    this.show([]);
  }

  hitsAt({ x, y }: ScreenPoint): readonly TapHit[] {
    const { host } = this;
    if (!host) return [];
    // Distances are taken on the screen, from the pin's own place. Where pins crowd, each one
    // within reach is a hit, in the order of the list; the ring alone is not.
    return this.pins.flatMap(({ key, title: label, lat, lon }) => {
      const at = project(host.map, lon, lat);
      const isHit = Math.hypot(at.x - x, at.y - y) <= REACH_PX;
      return isHit ? [{ key, label, lat, lon, select: () => this.select(key) }] : [];
    });
  }

  private draw(): void {
    const { pins, picked } = this;
    const features = pins.flatMap((pin) => {
      const { key, title: name, number, isTagged } = pin;
      // An empty text draws nothing, so a pin with number 0 stays blank.
      const dot = pointFeature(pin, { role: "pin", key, n: number === 0 ? "" : String(number) });
      // The name is a second feature at the same place, so dot and tag go to separate layers.
      return isTagged ? [dot, pointFeature(pin, { role: "tag", key, name })] : [dot];
    });
    // The ring has a place of its own and needs no pin beneath it.
    if (picked) features.push(pointFeature(picked, { role: "sel" }));
    this.host?.put(SOURCE, { type: "FeatureCollection", features });
  }

  private drawPill(): void {
    const { map } = this.host ?? {};
    if (!map) return;
    const { width, height, cornerPx, rimPx } = PILL;
    const image = drawImage(width, height, (canvas) => {
      canvas.beginPath();
      // A stroke lies half on either side of its path. Set in by half the rim, 0.75, it stays
      // wholly inside the picture.
      canvas.roundRect(rimPx / 2, rimPx / 2, width - rimPx, height - rimPx, cornerPx);
      canvas.fillStyle = accentNow().accent;
      canvas.fill();
      canvas.lineWidth = rimPx;
      canvas.strokeStyle = "#ffffff";
      canvas.stroke();
    });
    // updateImage takes a picture of the same size, which PILL ensures, and keeps the ratio and
    // the stretch given when it was added.
    if (map.hasImage(PILL_IMAGE)) map.updateImage(PILL_IMAGE, image);
    else map.addImage(PILL_IMAGE, image, { pixelRatio: IMAGE_RATIO, ...PILL_STRETCH });
  }
}

/** The page's own, by day and by night. */
function accentNow(): { readonly accent: string; readonly ink: string } {
  // Read afresh at each call, so a change of theme on the page is seen. A custom property that is
  // not set reads as an empty string, and then the fallback colour holds; trim removes the blanks
  // that may surround a value.
  const style = getComputedStyle(document.documentElement);
  const colour = (name: string, otherwise: string) => style.getPropertyValue(name).trim() || otherwise;
  return { accent: colour("--qm-fill", "#0b8578"), ink: colour("--qm-on-fill", "#ffffff") };
}
