// Tiles of the landmarks ashore.
import { boxCounter, type CountBoxes } from "../../src/chart/labels/boxCounter.ts";
import { keepLabels } from "../../src/chart/labels/keepLabels.ts";
import { wrapLabel } from "../../src/chart/lettering/labelText.ts";
import { annotateMark } from "../../src/chart/marks/annotateMark.ts";
import type { LabelCandidate } from "../../src/chart/markTiles/labelCandidate.ts";
import { MARK_ZOOMS, type MarkTileRequest } from "../../src/chart/markTiles/markTileUrl.ts";
import { type PixelBox, toWorldPixels } from "../../src/chart/shapes/worldPixels.ts";
import type { ChartFeature } from "../../src/data/features/feature.ts";
import { type FeaturesLayer, MARK_LAYERS } from "../../src/data/features/featuresProduct.ts";
import { eachOnce } from "./featureTile.ts";
import { markBoxes } from "./markBoxes.ts";
import type { MarkReaders } from "./markReaders.ts";
import type { BuiltTile } from "./tileBuilder.ts";
import { tileRangeAt } from "./tileRanges.ts";
import { encodePoints } from "./vectorTiles.ts";

const LABEL_PX = 9;
/** Of a symbol with its name; from the wide zoom on the name has room beside others. */
const ROOM = { width: 36, height: 40 };
const WIDE_ZOOM = 14;
const NAME_AIR_PX = 6;
/** Two landmarks cannot touch beyond this, and neither can those that they push aside. */
const PAD_PX = 384;

export async function landmarkTile(
  { features }: Pick<MarkReaders, "features">,
  request: MarkTileRequest,
  signal: AbortSignal,
  signs: readonly PixelBox[] = [],
): Promise<BuiltTile> {
  const { z } = request;
  if (z < MARK_ZOOMS.landmarks) return { bytes: encodePoints({ land: [] }, request) };
  const read = (layers: readonly FeaturesLayer[]) =>
    features.sweepRange((zoom) => tileRangeAt(request, zoom, PAD_PX), { layers, zoom: z, cls: "view", signal });
  const [ashore, charted] = await Promise.all([read(["land"]), read(request.publicOnly ? ["osm"] : MARK_LAYERS)]);
  const [failure] = ashore.failures;
  if (failure !== undefined) throw new Error(failure);
  const open = eachOnce(charted.tiles.osm).map(annotateMark);
  const labels = new Map(
    z < MARK_ZOOMS.markLabels ? [] : open.map((mark) => [placeKey(mark), mark.properties._lbl] as const),
  );
  const marks = [...open, ...eachOnce(charted.tiles.official).map(annotateMark)];
  const symbols = boxCounter([...markBoxes(marks, z), ...signs], z);
  const wanted = eachOnce(ashore.tiles.land).flatMap((feature) => landmarkCandidate(feature, z, labels, symbols) ?? []);
  const { features: land, counts } = keepLabels(wanted, request);
  // Without the marks a name may look out from under one: better than no landmarks.
  return { bytes: encodePoints({ land }, request), counts, incomplete: charted.failures.length > 0 };
}

const placeKey = ({ geometry }: ChartFeature): string =>
  geometry.type === "Point" ? geometry.coordinates.slice(0, 2).join() : "";

/** `labels`: of the marks, by their places. `symbols`: theirs and those of places, which would hide a part of the name. */
function landmarkCandidate(
  feature: ChartFeature,
  zoom: number,
  labels: ReadonlyMap<string, string | undefined>,
  symbols: CountBoxes,
): LabelCandidate | null {
  const { id, geometry, properties } = feature;
  if (properties.cls !== "landmark" || geometry.type !== "Point") return null;
  const isChurch = properties.cat === "church";
  if (isChurch && zoom < MARK_ZOOMS.churches) return null;
  const given = typeof properties.name === "string" ? properties.name : "";
  // A lighthouse is charted as a light too, and has its name beside that.
  const isNamed = labels.get(placeKey(feature))?.split("\n").includes(given);
  const { w, h } = wrapLabel(given, LABEL_PX);
  const [x, y] = toWorldPixels(geometry.coordinates[0], geometry.coordinates[1], zoom);
  const isHidden = symbols({ x, y: y + h / 2, hw: (w - NAME_AIR_PX) / 2, hh: (h - NAME_AIR_PX) / 2 }, 1) > 0;
  const name = isNamed || isHidden ? "" : given;
  const width = zoom < WIDE_ZOOM ? ROOM.width : Math.max(ROOM.width, wrapLabel(name, LABEL_PX).w + NAME_AIR_PX);
  return {
    feature: { ...feature, properties: { ...properties, name, _labelSize: LABEL_PX } },
    point: geometry.coordinates,
    ...{ width, height: ROOM.height },
    priority: [isChurch ? 0 : 1, String(id)],
  };
}
