// Churches, towers and other landmarks ashore, in the traditional look. One that stands in charted water is not shown.
import type { ExpressionSpecification, FilterSpecification, Map as MapRenderer } from "maplibre-gl";
import { SENTINEL } from "../../../src/chart/field/fieldCodes.ts";
import { MARK_ZOOMS } from "../../../src/chart/markTiles/markTileUrl.ts";
import { ENG_PALETTE, type Rgb } from "../../../src/chart/style/palettes.ts";
import type { Theme } from "../../../src/settings/themeRecord.ts";
import type { DepthLayer } from "../depth/depthLayer.ts";
import { LAND_SOURCE } from "../features/markSources.ts";
import { inkEnding } from "../icons/iconInks.ts";
import { MAP_FONT_ITALIC, mapFonts } from "../lettering/mapFonts.ts";
import type { ChartGroup, ChartHost, ChartLook } from "../map/chartHost.ts";
import { setPaint } from "../map/chartPalette.ts";
import { project } from "../map/project.ts";
import { rgb } from "../renderer/baseStyle.ts";

const SOURCE_LAYER = "land";
/**
 * Layer ids, each with whether it takes the churches or all the rest. The order here is the order
 * in which they are added.
 */
const LAYERS = { "land-mark": false, "land-church": true } as const;
const HALO: Readonly<Record<Theme, Rgb>> = { day: [249, 245, 229], night: [6, 9, 15] };

const isChurch: ExpressionSpecification = ["==", ["get", "cat"], "church"];

export class LandmarkLayers implements ChartGroup {
  readonly name = "landmarks";
  private readonly depth: DepthLayer | null;
  /**
   * Null until the layers are on the map, which makes recolour and judge do nothing before then.
   */
  private host: ChartHost | null = null;
  /** Settled for the water that the chart shows. */
  private readonly judged = new Set<string>();
  /**
   * Ids that the filter hides. Unlike judged it is not cleared when the view changes, so a
   * landmark keeps its last verdict until a new one is reached, and does not flicker in between.
   */
  private readonly wet = new Set<string>();
  private judgedFor = "";

  constructor(depth: DepthLayer | null) {
    this.depth = depth;
  }

  addLayers(host: ChartHost): void {
    // The layers name a font, so they wait for the fonts. Until then recolour returns early, which
    // is why it is called below with the look that the host has by now.
    void mapFonts().then(() => {
      for (const [id, church] of Object.entries(LAYERS)) {
        // Churches give way to symbols already placed, while other landmarks may be drawn over
        // them. Either keeps its icon when the name finds no room.
        host.addLayer({
          id,
          type: "symbol",
          source: LAND_SOURCE,
          "source-layer": SOURCE_LAYER,
          minzoom: church ? MARK_ZOOMS.churches : MARK_ZOOMS.landmarks,
          layout: {
            "icon-size": ["interpolate", ["linear"], ["zoom"], 11, 0.85, 16, 1.25],
            // It stands on its foot.
            "icon-offset": [0, -7],
            "icon-allow-overlap": church === false,
            "text-field": ["coalesce", ["get", "name"], ""],
            "text-font": [MAP_FONT_ITALIC],
            "text-size": ["get", "_labelSize"],
            "text-anchor": "top",
            "text-offset": [0, 0.3],
            "text-max-width": 9,
            "text-optional": true,
          },
          paint: { "text-halo-width": 1.2 },
        });
      }
      // Set after the loop, because recolour and filter address the layers by id and need both to
      // exist.
      this.host = host;
      this.recolour(host.look);
      this.filter();
      host.map.on("idle", () => host.art.soon("landmarks", () => this.judge(), 1));
    });
  }

  recolour({ theme, traditional, cover }: ChartLook): void {
    const { host } = this;
    if (!host) return;
    // A feature without a category gets the image for "other".
    const image = ["concat", "landmark-", ["coalesce", ["get", "cat"], "other"], inkEnding(theme, true)];
    for (const id of Object.keys(LAYERS)) {
      host.setVis(id, traditional && cover === "none");
      // The expression is a new array on each call, so it is compared by its text; comparing the
      // arrays themselves would never find them equal.
      if (JSON.stringify(host.map.getLayoutProperty(id, "icon-image")) !== JSON.stringify(image)) {
        host.map.setLayoutProperty(id, "icon-image", image);
      }
      setPaint(host.map, id, { "text-color": rgb(ENG_PALETTE[theme].ink), "text-halo-color": rgb(HALO[theme]) });
    }
  }

  /**
   * Splits the features between the two layers by category and leaves out the wet ids. Ids are
   * compared as text, since wet holds strings while a tile may hold numbers: "7" in wet hides a
   * feature with id 7. With nothing wet the clause is left out.
   */
  private filter(): void {
    const { host, wet } = this;
    for (const [id, church] of Object.entries(LAYERS)) {
      const filter = [
        "all",
        church ? isChurch : ["!", isChurch],
        ...(wet.size > 0 ? [["!", ["in", ["to-string", ["get", "id"]], ["literal", [...wet]]]]] : []),
      ] as unknown as FilterSpecification;
      if (JSON.stringify(host?.map.getFilter(id)) !== JSON.stringify(filter)) host?.map.setFilter(id, filter);
    }
  }

  /** Once the map has come to rest. A landmark whose depth is still being read is judged again. */
  private judge(): void {
    const { host, depth, judged, wet } = this;
    const shown = depth?.shownCamera();
    // Without a depth layer no landmark is ever judged, so none is hidden.
    if (!host || !depth || !shown || !host.look.traditional || host.look.cover !== "none") return;
    if (host.map.getZoom() < MARK_ZOOMS.landmarks) return;
    // Far out the shore is coarser, and a chapel by the water stands in it.
    const key = `${shown.version}|${shown.cam.zoom}|${shown.style.shiftM}`;
    // Verdicts hold for one version, zoom and shift of the shown depths. Panning alone keeps the
    // key, so then only landmarks not met before are read.
    if (key !== this.judgedFor) judged.clear();
    this.judgedFor = key;
    const before = [...wet].join();
    for (const { id, x, y } of landmarksIn(host.map)) {
      // Also skips repeats within one pass: a feature that lies in several tiles can be returned
      // more than once.
      if (judged.has(id)) continue;
      const sample = depth.depthAt(x, y);
      // No verdict without a finished reading: the id stays out of judged, so the next idle tries
      // it again, and wet keeps what it had.
      if (!sample || sample.pending > 0 || sample.cm < SENTINEL) continue;
      judged.add(id);
      // Above 0 is water, 0 and below is land: 40 hides the landmark, -200 shows it.
      if (sample.cm > 0) wet.add(id);
      else wet.delete(id);
    }
    // The filter is set only if the set of wet ids has changed.
    if ([...wet].join() !== before) this.filter();
  }
}

/**
 * Asks the source and not the rendered layers, because the layers' filter does not apply there.
 * Landmarks that are hidden now are still found and can be brought back.
 */
function landmarksIn(map: MapRenderer): { readonly id: string; readonly x: number; readonly y: number }[] {
  return map.querySourceFeatures(LAND_SOURCE, { sourceLayer: SOURCE_LAYER }).flatMap(({ geometry, properties }) => {
    if (geometry.type !== "Point") return [];
    const [lon = 0, lat = 0] = geometry.coordinates;
    const { x, y } = project(map, lon, lat);
    return [{ id: String(properties.id), x, y }];
  });
}
