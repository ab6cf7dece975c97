// Dots for hazards and aids whose symbols do not show yet: zoomed out, one still sees that something lies there.

import { inTile } from "../../src/chart/labels/keepLabels.ts";
import { annotateMark, representativePoint } from "../../src/chart/marks/annotateMark.ts";
import { withVirtualAid } from "../../src/chart/marks/buoyBeaconId.ts";
import { nearDuplicateMarks } from "../../src/chart/marks/duplicateMarks.ts";
import { hazardIconId } from "../../src/chart/marks/markIconId.ts";
import { hazardSymbolZoom, symbolZoom } from "../../src/chart/marks/symbolZoom.ts";
import type { MarkTileRequest } from "../../src/chart/markTiles/markTileUrl.ts";
import { TILE_PX, toWorldPixels } from "../../src/chart/shapes/worldPixels.ts";
import { HAZARD_CLASSES } from "../../src/data/features/chartedHazards.ts";
import type { ChartFeature, GeoJsonFeature, Properties } from "../../src/data/features/feature.ts";
import type { FeaturesLayer } from "../../src/data/features/featuresProduct.ts";
import type { Position } from "../../src/data/geojson.ts";
import { isFiniteNumber, round } from "../../src/numbers.ts";
import { slowed } from "../run/slowed.ts";
import { gridCluster, separationZoom } from "./dotClusters.ts";
import type { MarkReaders } from "./markReaders.ts";
import type { BuiltTile } from "./tileBuilder.ts";
import { tileRangeAt } from "./tileRanges.ts";
import { encodePoints } from "./vectorTiles.ts";

const AID_CLASSES: ReadonlySet<string> = new Set(["buoy", "beacon", "light", "fog_signal"]);
/** Of a mark of which only a dot is published so far out. */
const DOT_SYMBOL_ZOOM = 11;
/** Marks so near to a tile have a say in which dots stand in it. */
const ABOUT_PX = 64;
/** No smaller than the reach of a dot. */
const PATCH_PX = 16;

export interface DotRecord {
  readonly id: string | number;
  readonly at: Position;
  readonly feature: ChartFeature;
  /** An aid to navigation; else a hazard. */
  readonly aid: boolean;
  /** It may stand for itself, with all that is known of it. */
  readonly lone: boolean;
  readonly icon: string;
  readonly symbolZoomFor: (keelM: number) => number;
}

const records = new WeakMap<readonly ChartFeature[], readonly DotRecord[]>();

/** Of one source tile. `whole`: it holds the features themselves; else what stands for them further out. */
export function dotRecords(features: readonly ChartFeature[], whole: boolean): readonly DotRecord[] {
  let made = records.get(features);
  if (!made) {
    made = features.flatMap((feature) => recordOf(feature, whole) ?? []);
    records.set(features, made);
  }
  return made;
}

function recordOf(feature: ChartFeature, whole: boolean): DotRecord | null {
  const { id, properties, geometry } = feature;
  const { cls, cat, depth, sc, vais } = properties;
  const aid = whole ? AID_CLASSES.has(cls) : properties.aid === 1;
  if (whole && !aid && !HAZARD_CLASSES.has(cls)) return null;
  const at = representativePoint(geometry);
  const [, lat] = at;
  const lone = whole || properties.one === 1;
  const ownZoom = symbolZoom(feature, lat);
  const symbolZoomFor = (keelM: number): number => {
    if (!whole) return DOT_SYMBOL_ZOOM;
    return HAZARD_CLASSES.has(cls) ? hazardSymbolZoom({ lat, depth, sc }, keelM) : ownZoom;
  };
  const hazardIcon = hazardIconId(
    HAZARD_CLASSES.has(cls) ? cls : "obstruction",
    typeof cat === "string" ? cat : undefined,
    isFiniteNumber(depth) ? depth : undefined,
  );
  const icon = aid
    ? ((lone ? annotateMark(feature).properties._icon : undefined) ?? "mark-generic")
    : vais
      ? withVirtualAid(hazardIcon)
      : hazardIcon;
  return { id, at, feature, aid, lone, icon, symbolZoomFor };
}

export function dotLayers(zoom: number, zooms: Readonly<Record<FeaturesLayer, number>>, publicOnly: boolean) {
  const layers: readonly FeaturesLayer[] =
    zoom >= zooms.official
      ? ["official", "osm"]
      : zoom >= zooms["dots-official"]
        ? ["dots-official", "dots-osm"]
        : ["dotsfar-official", "dotsfar-osm"];
  return publicOnly ? layers.filter((layer) => !layer.endsWith("official")) : layers;
}

export async function hazardDotsTile(
  { features }: Pick<MarkReaders, "features">,
  request: MarkTileRequest,
  signal: AbortSignal,
): Promise<BuiltTile> {
  const { z, keelM, publicOnly } = request;
  const manifest = await features.manifest();
  if (!manifest) throw new Error("chart markings unreadable");
  const layers = dotLayers(z, manifest.zooms, publicOnly);
  const { tiles, failures } = await features.sweepRange((zoom) => tileRangeAt(request, zoom, ABOUT_PX), {
    layers,
    zoom: z,
    cls: "own",
    signal,
  });
  const bytes = slowed(() => {
    const byId = new Map<string | number, DotRecord>();
    for (const layer of layers) {
      const whole = layer === "official" || layer === "osm";
      const near = tiles[layer].flatMap((tile) => dotRecords(tile, whole).filter(({ at }) => isNear(at, request)));
      for (const record of byTurns(near, z)) if (!byId.has(record.id)) byId.set(record.id, record);
    }
    const all = withoutTwins([...byId.values()]);
    const hidden = all.filter((record) => record.symbolZoomFor(keelM) > z);
    // Their symbols come in the same tile as their dots: at no zoom, and at no moment of a pan, are both missing.
    const hazards = all
      .filter((record) => !record.aid && record.symbolZoomFor(keelM) <= z && inTile(request, record.at))
      .map(symbolOf);
    const dots = [false, true].flatMap((aid) =>
      dotsOf(
        hidden.filter((record) => record.aid === aid),
        request,
      ),
    );
    return encodePoints({ "hazard-dots": dots, hazards }, request);
  });
  return { bytes, incomplete: failures.length > 0 };
}

/** In the copy of the world about the tile. */
function placeAbout([lon, lat]: Position, { z, x }: MarkTileRequest): readonly [lon: number, lat: number] {
  const middle = ((x + 0.5) / 2 ** z) * 360 - 180;
  return [lon + 360 * Math.round((middle - lon) / 360), lat];
}

function isNear(at: Position, request: MarkTileRequest): boolean {
  const { z, x, y } = request;
  const [column, row] = toWorldPixels(...placeAbout(at, request), z);
  const half = TILE_PX / 2 + ABOUT_PX;
  return Math.abs(column - (x + 0.5) * TILE_PX) < half && Math.abs(row - (y + 0.5) * TILE_PX) < half;
}

/**
 * Who comes first has the dot, and neighbouring tiles must find the same one. So patches that lie too far apart to share
 * a dot choose first, then those between them: no choice depends on what lies farther away than a few patches.
 */
function byTurns(all: readonly DotRecord[], zoom: number): readonly DotRecord[] {
  const turns: DotRecord[][] = [[], [], [], []];
  for (const record of all) {
    const [x, y] = toWorldPixels(record.at[0], record.at[1], zoom).map((px) => Math.floor(px / PATCH_PX) & 1);
    turns[2 * (y as number) + (x as number)]?.push(record);
  }
  return turns.flat();
}

/** What a danger is worded from, so that a finger on its symbol reads what its card says. */
const WORDED = ["cls", "cat", "depth", "name"] as const;

const symbolOf = ({ id, at, feature: { properties }, icon }: DotRecord): GeoJsonFeature => ({
  type: "Feature",
  id,
  geometry: { type: "Point", coordinates: at },
  properties: {
    ...Object.fromEntries(WORDED.map((name) => [name, properties[name]])),
    icon,
    ...(properties._ne === 1 && { _ne: 1 }),
  },
});

/** What an official chart has too gets no second dot or symbol from open data. */
function withoutTwins(all: readonly DotRecord[]): readonly DotRecord[] {
  const isOpen = ({ feature }: DotRecord) => feature.properties._ne === 1;
  const pointOf = ({ feature, at }: DotRecord): ChartFeature => ({
    ...feature,
    geometry: { type: "Point", coordinates: at },
  });
  const open = new Map(all.filter(isOpen).map((record) => [pointOf(record), record]));
  const twins = nearDuplicateMarks([...open.keys()], all.filter((record) => !isOpen(record)).map(pointOf));
  const dropped = new Set([...twins].map((point) => open.get(point)));
  return dropped.size === 0 ? all : all.filter((record) => !dropped.has(record));
}

/** Those that stand in the tile, whatever they stand for. */
function dotsOf(all: readonly DotRecord[], request: MarkTileRequest): GeoJsonFeature[] {
  const clusters = new Map<number, DotRecord[]>();
  for (const [i, head] of gridCluster(
    all.map(({ at }) => placeAbout(at, request)),
    request.z,
  ).entries()) {
    const members = clusters.get(head);
    if (members) members.push(all[i] as DotRecord);
    else clusters.set(head, [all[i] as DotRecord]);
  }
  return [...clusters.values()]
    .filter(([first]) => first && inTile(request, first.at))
    .map((members) => dotOf(members, request));
}

function dotOf(members: readonly DotRecord[], { z, keelM }: MarkTileRequest): GeoJsonFeature {
  const [first] = members as readonly [DotRecord, ...DotRecord[]];
  const zooms = members.map((member) => member.symbolZoomFor(keelM));
  const apart = separationZoom(
    members.map(({ at }) => at),
    z,
  );
  const isAlone = members.length === 1 && first.lone;
  const properties: Properties = {
    ...(isAlone && { ...annotateMark(first.feature).properties, one: 1, icon: first.icon }),
    sz: Math.max(...zooms),
    mz: Math.min(...zooms),
    ...(first.aid && { aid: 1 }),
    ...(apart && { sep: round(apart.zoom, 2), ...(apart.coincident && { same: 1 }) }),
  };
  if (members.every(({ feature }) => feature.properties._ne)) properties._ne = 1;
  else delete properties._ne;
  return { type: "Feature", id: first.id, geometry: { type: "Point", coordinates: first.at }, properties };
}
