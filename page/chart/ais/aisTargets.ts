// Other vessels on the chart: their marks and names, the ring about the chosen one, and where those that close will pass.
import type { GlyphBank } from "../../../src/chart/lettering/glyphBank.ts";
import { distanceM, type LatLon } from "../../../src/geo.ts";
import type { Theme } from "../../../src/settings/themeRecord.ts";
import { loadBank } from "../../../storage/lettering/glyphBankFile.ts";
import type { IconPart } from "../callout/symbolIcon.ts";
import { WrittenNames } from "../lettering/writtenNames.ts";
import type { ChartGroup, ChartHost, ChartLook, LinePalette, ScreenPoint } from "../map/chartHost.ts";
import { project } from "../map/project.ts";
import { drawImage, IMAGE_RATIO } from "../overlays/drawnImage.ts";
import { markerImage } from "../overlays/markerImages.ts";
import { mapSize } from "../renderer/rendererInside.ts";
import { type Letters, labelImage, type NamePlace } from "./aisNames.ts";
import type { RgbaPicture } from "./aisShapes.ts";
import { type AisMark, AisTargetsLayer } from "./aisTargetsLayer.ts";
import { type AisApproachItem, ApproachLines } from "./approachLines.ts";
import { engravedName } from "./engravedNames.ts";

export interface ShownVessel extends LatLon {
  readonly mmsi: number;
  /** Where she heads, degrees true; null: nobody knows. */
  readonly dir: number | null;
  /** How dangerous she is; 0: not. */
  readonly red: number;
  readonly name: string | null;
  /** Her last report is old. */
  readonly isStale: boolean;
}

/** The uppermost of the layers. */
export const AIS_TOP_LAYER = "ais-red";

/**
 * The danger ink serves for both the icon and the plain letters of a vessel whose red is above 0.
 * The halo lies under icons and around letters alike, so that they keep one outline.
 */
interface Inks {
  readonly plain: string;
  readonly danger: string;
  readonly own: string;
  readonly name: string;
  readonly halo: string;
}

const INKS: Readonly<Record<Theme, Inks>> = {
  day: { plain: "#14694a", danger: "#c0161c", own: "#14222b", name: "#0c1a20", halo: "#ffffff" },
  night: { plain: "#69a58a", danger: "#e0574c", own: "#e6dcc3", name: "#b9b8ac", halo: "#0a0f16" },
};
const RING: Readonly<Record<Theme, LinePalette>> = {
  day: { core: "#14222b", casing: "#ffffff" },
  night: { core: "#e6dcc3", casing: "#05090e" },
};

const REACH_PX = 14;
const LETTER_PX = 12;
const HALO_PX = 1.4;
/**
 * Caps how finely letters are drawn: on a display with a ratio of 4 their pictures are made at 3,
 * and take less memory.
 */
const RATIO_MAX = 3;
const STALE_OPACITY = 0.5;
/**
 * The span of one group in the rank. Distances are cut to one less, so a far vessel of one group
 * never falls behind a near one of the next: a dangerous vessel 1500 m off gets 100,001,500, a
 * harmless one 200 m off gets 200,000,200.
 */
const RANK = 100_000_000;
const CASING_PX = 1.5;

/** In letters, the best first. */
const NAME_PLACES: readonly NamePlace[] = [
  { anchor: "left", off: [1, 0] },
  { anchor: "right", off: [-1, 0] },
  { anchor: "top", off: [0, 0.95] },
  { anchor: "bottom", off: [0, -0.95] },
  { anchor: "top-left", off: [0.6, 0.95] },
  { anchor: "bottom-left", off: [0.6, -0.95] },
  { anchor: "top-right", off: [-0.6, 0.95] },
  { anchor: "bottom-right", off: [-0.6, -0.95] },
];
/**
 * Turns letters into pixels: [0.6, 0.95] becomes [7.2, 11.4] with letters of 12 px.
 */
const PLACES_PX = NAME_PLACES.map(({ anchor, off: [x, y] }): NamePlace => {
  return { anchor, off: [x * LETTER_PX, y * LETTER_PX] };
});

const pixelRatio = () => Math.min(devicePixelRatio, RATIO_MAX);
/**
 * The tone and the shape are split at the space again in iconOf, so both places must agree on the
 * words.
 */
const iconName = (isRed: boolean, hasDirection: boolean) =>
  `${isRed ? "danger" : "plain"} ${hasDirection ? "arrow" : "dot"}`;
const OWN_ICON = "own arrow";

/**
 * Keeps the last vessels, approaches, theme and selection, so that a change of one of them can
 * redraw without the caller handing over the others again. Marks and passes go to the layer, which
 * asks back for icon pictures and obstacles while it draws.
 */
export class AisTargets implements ChartGroup {
  readonly name = "other vessels";
  readonly layer: AisTargetsLayer;
  private readonly own: () => LatLon | null;
  private readonly approach = new ApproachLines();
  private host: ChartHost | null = null;
  private written: WrittenNames | null = null;
  private theme: Theme = "day";
  private isEngraved = false;
  /** Null until the engraved look needs its letters, and they are there. */
  private bank: GlyphBank | null = null;
  private vessels: readonly ShownVessel[] = [];
  private items: readonly AisApproachItem[] = [];
  private selected: number | null = null;

  /** `own`: where the own vessel is drawn. */
  constructor(own: () => LatLon | null) {
    this.own = own;
    // These functions read the fields when the layer calls them, not now. That is why the host and
    // the written names may still be null here, and why a later theme reaches the icons.
    this.layer = new AisTargetsLayer({
      icon: (name) => this.iconOf(name),
      obstacles: () => this.host?.labelObstacles() ?? [],
      written: () => this.written?.points() ?? [],
    });
  }

  addLayers(host: ChartHost): void {
    this.host = host;
    this.written = new WrittenNames(host.map, () => host.look.traditional);
    for (const layer of this.layer.layers) host.addLayer(layer);
  }

  /**
   * The fields come first, because iconOf and the letters read them. The palette comes next: it
   * makes the layer drop its pictures, which is needed since an icon is called "danger arrow" by
   * day and by night.
   */
  recolour({ theme, traditional }: ChartLook): void {
    this.theme = theme;
    this.isEngraved = traditional;
    // After a failed load the bank is still null, so the next recolouring with the traditional
    // look tries again. Nobody waits for the promise; readBank catches a failed load itself.
    if (traditional && !this.bank) void this.readBank();
    this.layer.setPalette(RING[theme]);
    this.draw();
    this.drawApproach();
  }

  /** Until then, and without it, names stand in plain letters. */
  private async readBank(): Promise<void> {
    try {
      this.bank = await loadBank();
    } catch (error) {
      console.warn("names of vessels: no engraved letters", error);
      return;
    }
    this.draw();
  }

  setVessels(vessels: readonly ShownVessel[]): void {
    this.vessels = vessels;
    this.draw();
  }

  setSelected(mmsi: number | null): void {
    if (mmsi === this.selected) return;
    this.selected = mmsi;
    this.layer.setSelected(mmsi);
    // The rank depends on the selection, so the marks are made anew: the vessel chosen before
    // falls back to its group and the new one moves to the front.
    this.draw();
  }

  setAisApproach(items: readonly AisApproachItem[]): void {
    this.items = items;
    this.drawApproach();
  }

  vesselPoints(): readonly ScreenPoint[] {
    const { host, layer } = this;
    return host ? layer.shown().map(({ lon, lat }) => project(host.map, lon, lat)) : [];
  }

  /** The vessels under a finger, the nearest first. */
  aisTargetsAt(point: ScreenPoint): readonly AisMark[] {
    return this.layer.marksAt(point, REACH_PX);
  }

  /** For a picture of its own beside the chart. */
  symbolOf({ icon, opacity, rot }: AisMark): IconPart | null {
    const { host, theme } = this;
    if (!host) return null;
    // The theme is part of the name, so the pictures of day and night can lie in the map side by
    // side. An image already there is not added twice.
    const image = `ais ${icon} ${theme}`;
    const { ratio: pixelRatio, ...picture } = this.iconOf(icon);
    if (!host.map.hasImage(image)) host.map.addImage(image, picture, { pixelRatio });
    // The course is true and the chart may be turned, so the bearing is taken off: 90 degrees on a
    // chart turned by 30 gives 60.
    return { kind: "icon", image, size: 1, rotate: (rot ?? 0) - host.map.getBearing(), opacity };
  }

  private draw(): void {
    // Read once for all vessels. Without an own position the rank is that of the group alone, and
    // its vessels are equal.
    const own = this.own();
    this.layer.setMarks(
      this.vessels.map(({ mmsi, lon, lat, dir, red, name, isStale }) => ({
        ...{ mmsi, lon, lat, red, rot: dir },
        icon: iconName(red > 0, dir !== null),
        opacity: isStale ? STALE_OPACITY : 1,
        name: name === null ? null : this.nameLetters(name, red > 0),
        rank: this.groupOf(mmsi, red) * RANK + (own ? Math.min(RANK - 1, distanceM(own, { lon, lat })) : 0),
      })),
      PLACES_PX,
    );
  }

  private groupOf(mmsi: number, red: number): number {
    // Asked before the danger: the chosen vessel comes first even when others are dangerous.
    if (mmsi === this.selected) return 0;
    return red > 0 ? 1 : 2;
  }

  private drawApproach(): void {
    // Before the layers are added there is nothing to project with. The items are kept, and the
    // next recolouring or change of them draws them.
    const map = this.host?.map;
    if (!map) return;
    const inks = INKS[this.theme];
    const passes = this.approach.passes(this.items, map.getBearing(), {
      pointOf: ({ lon, lat }) => project(map, lon, lat),
      screen: mapSize(map),
      colour: (isRed) => (isRed ? inks.danger : inks.plain),
      vesselIcon: (isRed) => iconName(isRed, true),
      ownIcon: OWN_ICON,
      letters: (text, isRed) => this.aisLetters(text, isRed),
      letterPx: LETTER_PX,
    });
    // Null means that nothing looks different, and the layer keeps what it has. An empty list is
    // something else: it clears the passes.
    if (passes) this.layer.setPasses(passes);
  }

  private nameLetters(name: string, isRed: boolean): Letters {
    const { bank, isEngraved, theme } = this;
    // Falls through to plain letters when the look is not engraved, the bank is not there or
    // engravedName gives nothing. An engraved name is given the theme but not the danger.
    const engraved = isEngraved && bank && engravedName(bank, name, theme, pixelRatio());
    return engraved || this.aisLetters(name, isRed);
  }

  /** How close a vessel comes is read on any ground: an engraver's letters would be lost among the others. */
  private aisLetters(text: string, isRed: boolean): Letters {
    const inks = INKS[this.theme];
    const ink = { fill: isRed ? inks.danger : inks.name, halo: inks.halo, haloPx: HALO_PX };
    const ratio = pixelRatio();
    // The layer keeps pictures by this key, so it must hold whatever can change the drawing. The
    // letter size and the halo width are constants and need no place in it. The drawing itself
    // waits until the layer calls for it.
    return {
      key: `text|${ink.fill}|${ink.halo}|${ratio}|${text}`,
      draw: () => labelImage(text, LETTER_PX, ink, ratio),
    };
  }

  /** On a casing of its own: it is seen on any ground. */
  private iconOf(name: string): RgbaPicture {
    // "own arrow" gives the own ink and an arrow. An unknown tone falls back to plain, an unknown
    // shape to the dot.
    const [tone = "", shape] = name.split(" ");
    const inks = INKS[this.theme];
    const colour = tone === "danger" ? inks.danger : tone === "own" ? inks.own : inks.plain;
    const kind = shape === "arrow" ? "arrow" : "dot";
    const [ground, mark] = [markerImage(kind, inks.halo), markerImage(kind, colour)];
    // Room for the casing on both sides: a mark 20 units wide needs a picture of 23.
    const side = mark.width / IMAGE_RATIO + 2 * CASING_PX;
    const { width, height, data } = drawImage(side, side, (canvas) => {
      const put = (image: ImageData, x: number, y: number) => {
        const picture = new OffscreenCanvas(image.width, image.height);
        // putImageData would overwrite what lies beneath, transparent pixels included, and takes
        // no scale. From a canvas of its own the picture can be blended and scaled.
        picture.getContext("2d")?.putImageData(image, 0, 0);
        canvas.drawImage(picture, x, y, image.width / IMAGE_RATIO, image.height / IMAGE_RATIO);
      };
      // Stamps the mark in the halo colour 16 times, 22.5 degrees apart, on a circle of 1.5 about
      // the middle. The offsets run from 0 to 3 and together make an even rim.
      for (let i = 0; i < 16; i++) {
        const angle = (i * Math.PI) / 8;
        put(ground, CASING_PX * (1 + Math.cos(angle)), CASING_PX * (1 + Math.sin(angle)));
      }
      // Last and in the middle of the stamps, so that the coloured mark lies over its casing.
      put(mark, CASING_PX, CASING_PX);
    });
    return { width, height, data, ratio: IMAGE_RATIO };
  }
}
