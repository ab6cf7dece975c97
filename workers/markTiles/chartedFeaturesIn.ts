// What is charted in a box, each thing once although official charts and open data both have it.
import { annotateMark } from "../../src/chart/marks/annotateMark.ts";
import type { ChartedFeatures } from "../../src/chart/marks/chartedFeatures.ts";
import { dropDuplicateAreas } from "../../src/chart/marks/duplicateAreas.ts";
import { nearDuplicateMarks, TWIN_REACH_M } from "../../src/chart/marks/duplicateMarks.ts";
import { MARK_ZOOMS } from "../../src/chart/markTiles/markTileUrl.ts";
import { SEABED_CLASS } from "../../src/data/charts/seabedNature.ts";
import { featureBbox } from "../../src/data/features/chartedHazards.ts";
import type { ChartFeature } from "../../src/data/features/feature.ts";
import { MARK_LAYERS } from "../../src/data/features/featuresProduct.ts";
import { type Bbox, bboxIntersects, lonInBbox, padBbox } from "../../src/geo.ts";
import { eachOnce } from "./featureTile.ts";
import type { MarkReaders } from "./markReaders.ts";

/**
 * The spread below is shallow, so early answers share these same empty lists and this map; a
 * caller that wrote to one would change later answers too.
 */
const NOTHING = { official: [], osm: [], seabed: [], failures: [], failureReasons: {}, srcNames: new Map() } as const;

export async function chartedFeaturesIn(
  { features }: Pick<MarkReaders, "features">,
  box: Bbox,
  zoom: number,
): Promise<ChartedFeatures> {
  // So far out nothing is drawn that could be asked about.
  if (zoom < MARK_ZOOMS.marks) return { ...NOTHING, covered: true };
  // A twin may lie just outside.
  const read = await features.sweep(padBbox(box, TWIN_REACH_M), {
    layers: MARK_LAYERS,
    zoom: Math.floor(zoom),
    cls: "own",
  });
  const { manifest, tiles, failures, failureReasons } = read;
  const within = (feature: ChartFeature) => meets(feature, box);
  // Not cut to the box: an open-data mark inside it can have its official twin in the padding, and
  // must still be dropped then.
  const charted = eachOnce(tiles.official);
  const official = charted.filter(within);
  const osm = eachOnce(tiles.osm).filter(within);
  const twins = nearDuplicateMarks(osm, charted);
  // Seabed entries go round the twin test, the area test and annotateMark, and are gathered from
  // both sources in a list of their own.
  const single = osm.filter((mark) => !twins.has(mark) && !isSeabed(mark));
  // `covered` is false when there was no manifest or a failure was noted, as an empty list then
  // need not mean that nothing is charted there.
  return {
    official: official.filter((mark) => !isSeabed(mark)).map(annotateMark),
    osm: dropDuplicateAreas(single, charted).map(annotateMark),
    seabed: [...official, ...osm].filter(isSeabed),
    covered: manifest !== null && failures.length === 0,
    failures,
    failureReasons,
    srcNames: manifest?.meta.srcNames ?? new Map(),
  };
}

const isSeabed = ({ properties }: ChartFeature): boolean => properties.cls === SEABED_CLASS;

/**
 * Points are tested themselves, and one on the north or south edge counts. Other shapes are tested
 * by their bounding box, so a slanting line may count though it passes just outside a corner.
 */
function meets(feature: ChartFeature, box: Bbox): boolean {
  const { geometry } = feature;
  if (geometry.type !== "Point") return bboxIntersects(featureBbox(feature), box);
  const [lon, lat] = geometry.coordinates;
  return lat >= box[1] && lat <= box[3] && lonInBbox(lon, box);
}
