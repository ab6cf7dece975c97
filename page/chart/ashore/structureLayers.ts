// Piers, moles, quays and pontoons, as large as they are: in the traditional look hatched like masonry.
import type { ExpressionSpecification, LayerSpecification } from "maplibre-gl";
import { MARK_ZOOMS } from "../../../src/chart/markTiles/markTileUrl.ts";
import { ENG_PALETTE, landDay, STANDARD } from "../../../src/chart/style/palettes.ts";
import { PREFIXES } from "../features/markLayers.ts";
import { FEATURE_SOURCES } from "../features/markSources.ts";
import type { ChartGroup, ChartHost, ChartLook } from "../map/chartHost.ts";
import { setPaint } from "../map/chartPalette.ts";
import { shapeIs } from "../map/features.ts";
import { drawPixels } from "../overlays/drawnImage.ts";
import { rgb } from "../renderer/baseStyle.ts";

/**
 * Each name serves as the key of its id prefix and of its source, and as the name of the source
 * layer.
 */
const SIDES = ["osm", "official"] as const;
const HATCH = "structure-hatch";
/**
 * Side of the hatch tile in CSS pixels. It is drawn at twice that, 12 by 12, and registered with a
 * pixelRatio of 2.
 */
const HATCH_PX = 6;
const CLEAR = "rgba(0, 0, 0, 0)";

/** Wider from near, as what they are. */
const widths = (near: number): unknown => [
  "interpolate",
  ["exponential", 1.6],
  ["zoom"],
  12,
  near * 0.35,
  17,
  near * 2.2,
];

/**
 * Listed from the lowest to the uppermost: the casing has to come before the line that covers its
 * middle, and the hatch after both. Colours are missing here, as recolour sets them by the same
 * ids.
 */
function layersOf(side: (typeof SIDES)[number]): LayerSpecification[] {
  const id = `${PREFIXES[side]}-struct`;
  const from = (kind: "Point" | "LineString" | "Polygon") => ({
    source: FEATURE_SOURCES[side],
    "source-layer": side,
    minzoom: MARK_ZOOMS.structures,
    filter: ["all", ["==", ["get", "cls"], "structure"], shapeIs(kind)] as ["all", ...ExpressionSpecification[]],
  });
  const round = { "line-join": "round" } as const;
  return [
    { id: `${id}-fill`, type: "fill", ...from("Polygon") },
    { id: `${id}-edge`, type: "line", ...from("Polygon"), layout: round },
    { id: `${id}-casing`, type: "line", ...from("LineString"), layout: { ...round, "line-cap": "square" } },
    { id: `${id}-line`, type: "line", ...from("LineString"), layout: { ...round, "line-cap": "square" } },
    { id: `${id}-hatch`, type: "line", ...from("LineString"), layout: round },
    { id: `${id}-pt`, type: "circle", ...from("Point"), paint: { "circle-radius": 2.5 } },
  ];
}

/**
 * What a look comes down to for all the layers of both sides.
 */
interface StructureInk {
  readonly edge: string;
  readonly fill: string;
  readonly hatched: boolean;
}

function inkOf({ theme, traditional, cover }: ChartLook, landShade: number): StructureInk {
  // A cover is tested first, so it decides the colours in the traditional look as well.
  if (cover !== "none") return { edge: theme === "day" ? "#ffffff" : "#a9bac6", fill: "#6f6a60", hatched: false };
  if (!traditional) {
    const { coast, land } = STANDARD[theme];
    // Only the first three components of the coast colour are passed on.
    return { edge: rgb(coast.slice(0, 3)), fill: rgb(land), hatched: false };
  }
  // The land shade counts by day only; night has one fixed land colour and no hatching.
  const fill = theme === "day" ? landDay(landShade) : ENG_PALETTE.night.land;
  return { edge: rgb(ENG_PALETTE[theme].ink), fill: rgb(fill), hatched: theme === "day" };
}

export class StructureLayers implements ChartGroup {
  readonly name = "structures";
  /**
   * A function, so that each recolour reads the shade of that moment.
   */
  private readonly landShade: () => number;
  private host: ChartHost | null = null;
  /**
   * The shade in which the hatch image was last drawn; it must change together with the image.
   */
  private hatchedShade = 0;

  constructor(landShade: () => number) {
    this.landShade = landShade;
  }

  addLayers(host: ChartHost): void {
    this.host = host;
    // The image is registered before any layer can name it as its pattern.
    host.map.addImage(HATCH, hatch(2, this.hatchedShade), { pixelRatio: 2 });
    for (const layer of SIDES.flatMap(layersOf)) host.addLayer(layer);
  }

  recolour(look: ChartLook): void {
    const map = this.host?.map;
    if (!map) return;
    const shade = this.landShade();
    const { edge, fill, hatched } = inkOf(look, shade);
    // While nothing is hatched the image may fall behind the shade. It is compared again on the
    // next hatched look, before the pattern is used. The new image must have the size of the old
    // one, hence the same ratio.
    if (hatched && shade !== this.hatchedShade) {
      this.hatchedShade = shade;
      map.updateImage(HATCH, hatch(2, shade));
    }
    // Undefined stands for no pattern, which leaves the plain fill colour to be seen.
    const pattern = hatched ? HATCH : undefined;
    for (const side of SIDES) {
      const id = `${PREFIXES[side]}-struct`;
      setPaint(map, `${id}-fill`, { "fill-color": fill, "fill-pattern": pattern });
      setPaint(map, `${id}-edge`, { "line-color": edge, "line-width": 0.8 });
      // The casing is wider than the line on top of it, and what sticks out is the edge. At zoom
      // 12 that is (1.96 - 1.4) / 2 = 0.28 px a side, at zoom 17 (12.32 - 8.8) / 2 = 1.76 px.
      setPaint(map, `${id}-casing`, { "line-color": edge, "line-width": widths(5.6) });
      setPaint(map, `${id}-line`, { "line-color": fill, "line-width": widths(4) });
      // Clear when there is no pattern, so that the line below shows through instead of being
      // painted over.
      setPaint(map, `${id}-hatch`, { "line-color": CLEAR, "line-pattern": pattern, "line-width": widths(4) });
      setPaint(map, `${id}-pt`, { "circle-color": fill, "circle-stroke-color": edge, "circle-stroke-width": 0.8 });
    }
  }
}

/** One slanted stroke that meets its neighbours on every side, on the colour of masonry. */
function hatch(ratio: number, shade: number): ImageData {
  const side = HATCH_PX * ratio;
  return drawPixels(side, side, (canvas) => {
    canvas.fillStyle = rgb(landDay(shade));
    canvas.fillRect(0, 0, side, side);
    canvas.strokeStyle = rgb(ENG_PALETTE.day.ink);
    canvas.lineWidth = 0.5 * ratio;
    canvas.beginPath();
    // The middle stroke runs from corner to corner. The other two, a whole tile to the left and
    // right, only touch the remaining corners, where they add the bits of stroke that belong to
    // the neighbouring tiles. All start and end 1 px outside, so that no line end shows at the
    // seam.
    for (const shift of [-side, 0, side]) {
      canvas.moveTo(shift - 1, side + 1);
      canvas.lineTo(shift + side + 1, -1);
    }
    canvas.stroke();
  });
}
