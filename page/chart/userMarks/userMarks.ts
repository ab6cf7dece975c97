// The user's own marks on the chart, with their names.
import type { Mark } from "../../../src/route/mark.ts";
import { MAP_FONT } from "../lettering/mapFonts.ts";
import type { ChartGroup, ChartHost, ChartLook, ScreenPoint } from "../map/chartHost.ts";
import { setPaint } from "../map/chartPalette.ts";
import { pointFeature } from "../map/features.ts";
import { project } from "../map/project.ts";
import type { TapHit, TappableThings } from "../map/tapOrder.ts";
import { markImage, markImageId, markLabelColours } from "./markImages.ts";

const SOURCE = "user-mark-src";
export const USER_MARKS_LAYER = "user-mark-icon";
const SELECTION = {
  day: { fill: "rgba(0, 0, 0, 0.12)", stroke: "rgba(0, 0, 0, 0.6)" },
  night: { fill: "rgba(57, 208, 255, 0.18)", stroke: "rgba(189, 236, 255, 0.95)" },
} as const;
/**
 * Upper limit for the density of the drawn images: on a screen with a ratio of 4 they are still
 * drawn at 3, 90 by 90 pixels for 30 CSS pixels.
 */
const MOST_RATIO = 3;
/** A finger's reach around a mark's middle. */
const REACH_PX = 22;

export class UserMarks implements ChartGroup, TappableThings {
  readonly name = "user marks";
  private readonly select: (id: string) => void;
  private readonly labelOf: (mark: Mark) => string;
  private host: ChartHost | null = null;
  private marks: readonly Mark[] = [];
  private selected: string | null = null;
  private planInUse: string | null = null;

  constructor(select: (id: string) => void, labelOf: (mark: Mark) => string) {
    this.select = select;
    this.labelOf = labelOf;
  }

  /**
   * Colours and icon-image are left out here because they depend on the theme; recolour sets them
   * once the layers exist.
   */
  addLayers(host: ChartHost): void {
    this.host = host;
    host.addSource(SOURCE);
    host.addLayer({
      id: "user-mark-name",
      type: "symbol",
      source: SOURCE,
      minzoom: 9,
      layout: {
        "text-field": ["get", "name"],
        "text-font": [MAP_FONT],
        "text-size": ["interpolate", ["linear"], ["zoom"], 4, 10, 14, 12, 18, 13],
        "text-anchor": "top",
        // Clear of the ring.
        "text-offset": ["case", ["get", "selected"], ["literal", [0, 2]], ["literal", [0, 1.4]]],
        "text-max-width": 12,
      },
      paint: { "text-halo-width": 1.8 },
    });
    // The filter reads the flag that draw writes into each feature, so a changed selection needs
    // new source data but no change to the layer.
    host.addLayer({
      id: "user-mark-ring",
      type: "circle",
      source: SOURCE,
      filter: ["get", "selected"],
      paint: {
        "circle-radius": ["interpolate", ["linear"], ["zoom"], 4, 19, 14, 23, 18, 27],
        "circle-stroke-width": 2,
      },
    });
    // The sort key lifts the selected mark above others that it overlaps.
    host.addLayer({
      id: USER_MARKS_LAYER,
      type: "symbol",
      source: SOURCE,
      layout: {
        "icon-size": ["interpolate", ["linear"], ["zoom"], 4, 0.74, 14, 0.92, 18, 1.08],
        "icon-allow-overlap": true,
        "icon-padding": 0,
        "symbol-sort-key": ["case", ["get", "selected"], 1, 0],
      },
    });
    const { map } = host;
    // Images are drawn on demand, when the map meets an id it has no picture for. An id that
    // markImage does not know gives undefined and is left alone.
    map.on("styleimagemissing", ({ id }) => {
      if (map.hasImage(id)) return;
      const pixelRatio = Math.min(MOST_RATIO, Math.max(1, devicePixelRatio));
      const image = markImage(id, pixelRatio);
      if (image) map.addImage(id, image, { pixelRatio });
    });
    // Marks handed to show before the host was there were stored but not put, so they are put now.
    this.draw();
  }

  recolour({ theme }: ChartLook): void {
    const map = this.host?.map;
    if (!map?.getLayer(USER_MARKS_LAYER)) return;
    // The id in the source data ends in a bar and the theme completes it here. A new theme thus
    // asks for other images without new source data.
    map.setLayoutProperty(USER_MARKS_LAYER, "icon-image", ["concat", ["get", "icon"], theme]);
    const { ink, halo } = markLabelColours(theme);
    setPaint(map, "user-mark-name", { "text-color": ink, "text-halo-color": halo });
    const { fill, stroke } = SELECTION[theme];
    setPaint(map, "user-mark-ring", { "circle-color": fill, "circle-stroke-color": stroke });
  }

  /** `planInUse`: its marks are shown as part of it. */
  show(marks: readonly Mark[], selected: string | null, planInUse: string | null): void {
    // The marks are compared by identity: a list changed in place would not be drawn again, so a
    // change has to come as a new array.
    if (marks === this.marks && selected === this.selected && planInUse === this.planInUse) return;
    this.marks = marks;
    this.selected = selected;
    this.planInUse = planInUse;
    this.draw();
  }

  clear(): void {
    this.show([], null, null);
  }

  /** The nearest first. */
  hitsAt({ x, y }: ScreenPoint): readonly TapHit[] {
    const { host } = this;
    if (!host) return [];
    const isInView = host.inView(0.1);
    // Distance is measured on the screen to the projected middle, so the reach is the same 22
    // pixels whatever the zoom.
    const found = this.marks.flatMap((mark) => {
      if (!isInView(mark.lon, mark.lat)) return [];
      const at = project(host.map, mark.lon, mark.lat);
      const awayPx = Math.hypot(at.x - x, at.y - y);
      return awayPx <= REACH_PX ? [{ mark, awayPx }] : [];
    });
    return found
      .sort((a, b) => a.awayPx - b.awayPx)
      .map(({ mark }) => ({
        ...{ key: mark.id, label: this.labelOf(mark), lat: mark.lat, lon: mark.lon },
        select: () => this.select(mark.id),
      }));
  }

  private draw(): void {
    // A mark without a plan has planId null, and planInUse may be null too; without the null check
    // the two would match and such marks would look planned.
    const features = this.marks.map((mark) =>
      pointFeature(mark, {
        ...{ id: mark.id, name: mark.name, selected: mark.id === this.selected },
        icon: markImageId(mark.icon, mark.planId !== null && mark.planId === this.planInUse),
      }),
    );
    this.host?.put(SOURCE, { type: "FeatureCollection", features });
  }
}
