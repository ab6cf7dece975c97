// Areas of open data that an official chart has too.
import { featureBbox } from "../../data/features/chartedHazards.ts";
import type { ChartFeature } from "../../data/features/feature.ts";
import { areaHolds, isArea } from "../../data/geojson.ts";
import { type Bbox, bboxCovers, bboxIntersects } from "../../geo.ts";

/** The official area may reach so much beyond the other, by its size. */
const MARGIN = 0.25;
/** Samples to a side. */
const GRID = 16;
/**
 * Serves two tests in `coversSame`: how much of an official area must lie within the open one, and
 * how much of their joint ground both must share.
 */
const COVER = 0.6;

/**
 * Dropping goes by this key, not by object: if one piece of an area is a duplicate, all entries
 * with its source and id go.
 */
const keyOf = ({ id, properties }: ChartFeature): string => `${properties.src}:${id}`;

export function dropDuplicateAreas(
  open: readonly ChartFeature[],
  official: readonly ChartFeature[],
): readonly ChartFeature[] {
  const byClass = new Map<string, ChartFeature[]>();
  for (const area of official) {
    if (!isArea(area.geometry)) continue;
    const list = byClass.get(area.properties.cls);
    if (list) list.push(area);
    else byClass.set(area.properties.cls, [area]);
  }
  if (byClass.size === 0) return open;
  const isDuplicate = (area: ChartFeature): boolean => {
    const same = isArea(area.geometry) ? byClass.get(area.properties.cls) : undefined;
    if (!same) return false;
    const { name } = area.properties;
    // Without a name only the ground can tell. With one, an equal name and touching bounding boxes
    // are enough, and the shapes are not compared.
    if (typeof name !== "string" || name === "") return areaCoveredBy(area, same);
    return same.some((one) => one.properties.name === name && bboxIntersects(featureBbox(one), featureBbox(area)));
  };
  const dropped = new Set(open.filter(isDuplicate).map(keyOf));
  return dropped.size === 0 ? open : open.filter((feature) => !dropped.has(keyOf(feature)));
}

interface Judged {
  readonly candidates: readonly ChartFeature[];
  readonly covered: boolean;
}
/**
 * The last verdict for each area. It holds only while the candidates are the same objects in the
 * same order.
 */
const judged = new WeakMap<ChartFeature, Judged>();

/** Whether official areas of its class cover about the same ground. */
export function areaCoveredBy(area: ChartFeature, official: readonly ChartFeature[]): boolean {
  const [west, south, east, north] = featureBbox(area);
  const [beyondX, beyondY] = [(east - west) * MARGIN, (north - south) * MARGIN];
  const box: Bbox = [west - beyondX, south - beyondY, east + beyondX, north + beyondY];
  // An official area must fit whole into the widened box: around an area 0.04° wide it may reach
  // 0.01° beyond either side. A much larger one is therefore no candidate.
  const candidates = official.filter((one) => bboxCovers(box, featureBbox(one)));
  if (candidates.length === 0) return false;
  const before = judged.get(area);
  if (before?.candidates.length === candidates.length && candidates.every((one, i) => one === before.candidates[i])) {
    return before.covered;
  }
  const covered = coversSame(area, candidates, box);
  judged.set(area, { candidates, covered });
  return covered;
}

function coversSame(
  area: ChartFeature,
  candidates: readonly ChartFeature[],
  [west, south, east, north]: Bbox,
): boolean {
  // 256 points in the middles of a 16 by 16 grid over the widened box, so that ground beyond the
  // open area is sampled too.
  const points = Array.from(
    { length: GRID * GRID },
    (_, i) =>
      [
        west + (((i % GRID) + 0.5) / GRID) * (east - west),
        south + ((Math.floor(i / GRID) + 0.5) / GRID) * (north - south),
      ] as const,
  );
  const samplesOf = ({ geometry }: ChartFeature) => points.map(([lon, lat]) => areaHolds(geometry, lon, lat));
  const own = samplesOf(area);
  const within = candidates.map(samplesOf).filter((samples) => {
    const all = samples.filter(Boolean).length;
    const shared = samples.filter((isIn, i) => isIn && own[i]).length;
    // Official areas that lie mostly outside are ignored, as are those so small that they hold no
    // sample, which would divide by zero.
    return all > 0 && shared / all >= COVER;
  });
  // Shared ground over joint ground. With 100 own samples and 80 covered, 70 of them shared, that
  // is 70 / 110 = 0.64: a duplicate. With 60 shared it is 60 / 120 = 0.5: none. A sample in
  // several official areas counts once.
  let [shared, either] = [0, 0];
  for (const [i, isOwn] of own.entries()) {
    const isCovered = within.some((samples) => samples[i]);
    if (isOwn && isCovered) shared += 1;
    if (isOwn || isCovered) either += 1;
  }
  return either > 0 && shared / either >= COVER;
}
