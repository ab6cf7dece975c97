// Makes a tile of the charted marks, lines and areas of one layer: each thing once, whatever source tells of it.
import { annotateMark } from "../../src/chart/marks/annotateMark.ts";
import { dropDuplicateAreas } from "../../src/chart/marks/duplicateAreas.ts";
import { nearDuplicateMarks } from "../../src/chart/marks/duplicateMarks.ts";
import type { MarkFeature } from "../../src/chart/marks/markFeature.ts";
import type { MarkTileRequest } from "../../src/chart/markTiles/markTileUrl.ts";
import { areaLimitRuns } from "../../src/chart/shapes/areaLimits.ts";
import { limitFormOf } from "../../src/chart/shapes/limitForms.ts";
import { SEABED_CLASS } from "../../src/data/charts/seabedNature.ts";
import type { ChartFeature, GeoJsonFeature } from "../../src/data/features/feature.ts";
import { bearingStretches } from "./bearingStretches.ts";
import { limitSigns } from "./limitSigns.ts";
import type { MarkReaders } from "./markReaders.ts";
import type { BuiltTile } from "./tileBuilder.ts";
import { IndexMemo } from "./tileIndexMemo.ts";
import { tileRangeAt } from "./tileRanges.ts";
import { encodeSlice, withTwins } from "./vectorTiles.ts";

/** Channels are drawn by the chart itself, whose depths know them better; the bottom is told of a spot alone. */
const UNDRAWN: ReadonlySet<string> = new Set(["dredged", SEABED_CLASS]);

const indexes = new IndexMemo();

/** So far in, two drawings of one mark stand apart. */
const TWINS_ZOOM = 13;
/** Farther off nobody takes one for the other. */
const TWINS_PX = 32;

/** Each feature once, whatever tiles it reaches into. */
export function eachOnce(tiles: readonly (readonly ChartFeature[])[] = []): ChartFeature[] {
  const byId = new Map<string | number, ChartFeature>();
  for (const feature of tiles.flat()) if (!byId.has(feature.id)) byId.set(feature.id, feature);
  return [...byId.values()];
}

export async function featureTile(
  { features }: Pick<MarkReaders, "features">,
  request: MarkTileRequest,
  signal: AbortSignal,
): Promise<BuiltTile> {
  const { layer, z, publicOnly } = request;
  const isOpen = layer === "osm";
  const read = await features.sweepRange((zoom) => tileRangeAt(request, zoom), {
    layers: isOpen ? (publicOnly ? ["osm"] : ["osm", "official"]) : ["official"],
    zoom: z,
    cls: "own",
    signal,
  });
  const { tiles, keys, failures } = read;
  const make = (): GeoJsonFeature[] => {
    const official = shownAt(z, eachOnce(tiles.official));
    const marks = isOpen
      ? openMarks(shownAt(z, dropDuplicateAreas(eachOnce(tiles.osm), official)), official)
      : official;
    const drawn = isOpen ? marks : withoutOwnTwins(marks);
    const about = isOpen ? [...drawn, ...official] : drawn;
    const lines = drawn.flatMap((mark) => [mark, ...edgeLines(mark)]);
    return [...lines, ...limitSigns(drawn, about, z), ...bearingStretches(drawn, about, z)];
  };
  const incomplete = failures.length > 0;
  const key = [layer, z, publicOnly, ...keys.official, ...keys.osm].join("|");
  const index = indexes.indexFor(key, make, !incomplete);
  const slice = index.tileAt(request);
  const hasTwins = slice !== null && isOpen && !publicOnly && z >= TWINS_ZOOM;
  const twins = hasTwins ? await twinsBeyond(features, request, read, signal) : null;
  return { bytes: encodeSlice(layer, twins ? withTwins(slice, twins) : slice), incomplete };
}

/** Open marks whose official twin lies across the edge of the source tiles that were read. */
async function twinsBeyond(
  features: MarkReaders["features"],
  request: MarkTileRequest,
  { tiles, keys }: Awaited<ReturnType<MarkReaders["features"]["sweepRange"]>>,
  signal: AbortSignal,
): Promise<ReadonlySet<unknown> | null> {
  const around = await features.sweepRange((zoom) => tileRangeAt(request, zoom, TWINS_PX), {
    layers: ["official"],
    zoom: request.z,
    cls: "own",
    signal,
  });
  const beyond = around.tiles.official.filter((_, i) => !keys.official.includes(around.keys.official[i] ?? ""));
  if (beyond.length === 0) return null;
  return new Set([...nearDuplicateMarks(eachOnce(tiles.osm), eachOnce(beyond))].map(({ id }) => id));
}

const shownAt = (zoom: number, features: readonly ChartFeature[]): MarkFeature[] =>
  features
    .filter(({ properties }) => !UNDRAWN.has(properties.cls))
    .map(annotateMark)
    .filter(({ properties }) => (properties._sz ?? 0) <= zoom);

/** Official sources that are no electronic chart repeat some of its marks. */
function withoutOwnTwins(marks: readonly MarkFeature[]): readonly MarkFeature[] {
  const others = marks.filter(({ properties }) => properties._ne);
  if (others.length === 0) return marks;
  const twins = nearDuplicateMarks(
    others,
    marks.filter(({ properties }) => !properties._ne),
  );
  return marks.filter((mark) => !twins.has(mark));
}

/** Those that an official chart draws as well are marked. */
function openMarks(marks: readonly MarkFeature[], official: readonly MarkFeature[]): readonly MarkFeature[] {
  const twins = nearDuplicateMarks(marks, official);
  return marks.map((mark) => (twins.has(mark) ? { ...mark, properties: { ...mark.properties, _cp: 1 } } : mark));
}

/** The outline of an area as lines of their own: a tile cuts the area, and its cuts are no limit. */
export function edgeLines({ id, geometry, properties }: ChartFeature): GeoJsonFeature[] {
  if (limitFormOf(properties) === null && properties.cuts === undefined) return [];
  return areaLimitRuns(geometry, properties.cuts).map(({ line, key }) => ({
    type: "Feature",
    id: `${id}#${key}`,
    geometry: { type: "LineString", coordinates: line },
    properties: { ...properties, edge: 1 },
  }));
}
