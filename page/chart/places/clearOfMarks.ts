// A place's disc stands beside a charted danger, light or buoy, as names do: under it the sign could not be seen.
import type { ExpressionSpecification, Map as MapRenderer, MapSourceDataEvent } from "maplibre-gl";
import { markCollisionBox } from "../../../src/chart/marks/markCollisionBox.ts";
import { DOT_SOURCE, FEATURE_SOURCES } from "../features/markSources.ts";
import { type NameBox, TakenRoom } from "../labels/takenRoom.ts";
import type { ScreenPoint } from "../map/chartHost.ts";
import type { ChartMap } from "../map/chartMap.ts";
import { project } from "../map/project.ts";
import { arrivedTiles } from "../renderer/arrivedTiles.ts";

/** Tiles of marks come in one after the other. */
const EACH_MS = 50;
/** A sign this far from the middle of a disc may still reach beneath it. */
const REACH_PX = 40;
const DOT = { hw: 5, hh: 5, dy: 0 } as const;
const AID_POINTS: ExpressionSpecification = [
  "all",
  ["==", ["geometry-type"], "Point"],
  ["in", ["get", "cls"], ["literal", ["buoy", "beacon", "light", "fog_signal"]]],
  ["!", ["has", "_cp"]],
];
/** By source and layer, as the chart draws them. */
const MARKS = [
  { source: DOT_SOURCE, sourceLayer: "hazards", isDot: false },
  { source: DOT_SOURCE, sourceLayer: "hazard-dots", isDot: true },
  ...(["official", "osm"] as const).map((side) => ({
    ...{ source: FEATURE_SOURCES[side], sourceLayer: side, filter: AID_POINTS, isDot: false },
  })),
] as const;
const SOURCES: ReadonlySet<string> = new Set(MARKS.map(({ source }) => source));

export const IN_PLACE: ScreenPoint = { x: 0, y: 0 };

/** The room that the signs of dangers and aids take on the screen. */
export function markRoom(map: MapRenderer): readonly NameBox[] {
  const zoom = map.getZoom();
  const boxes = new Map<string, NameBox>();
  for (const { source, isDot, ...which } of MARKS) {
    if (!map.getSource(source)) continue;
    for (const { geometry, properties } of map.querySourceFeatures(source, which)) {
      if (geometry.type !== "Point") continue;
      const [lon = 0, lat = 0] = geometry.coordinates;
      const { x, y } = project(map, lon, lat);
      const { hw, hh, dy } = isDot ? DOT : markCollisionBox(properties, zoom);
      boxes.set(`${lon},${lat},${isDot}`, { left: x - hw, top: y + dy - hh, right: x + hw, bottom: y + dy + hh });
    }
  }
  return [...boxes.values()];
}

/** For the present view: asks whether the signs about a spot are there, or will not come. */
export function knownMarks(map: MapRenderer): (lon: number, lat: number) => boolean {
  const sources = [...SOURCES].map((source) => arrivedTiles(map, source, REACH_PX));
  return (lon, lat) => sources.every((hasArrived) => hasArrived(lon, lat));
}

/** How far a disc moves, in whole pixels: as little as clears the signs beneath it, and none beside them if it can. */
export function besideMarks(marks: readonly NameBox[]): (at: ScreenPoint, halfPx: number) => ScreenPoint {
  const taken = new TakenRoom();
  for (const mark of marks) taken.add(mark);
  return ({ x, y }, halfPx) => {
    const boxAt = (by: ScreenPoint): NameBox => ({
      ...{ left: x + by.x - halfPx, right: x + by.x + halfPx },
      ...{ top: y + by.y - halfPx, bottom: y + by.y + halfPx },
    });
    const own = boxAt(IN_PLACE);
    if (!taken.meets(own)) return IN_PLACE;
    const under = marks.filter(
      ({ left, right, top, bottom }) => left < own.right && right > own.left && top < own.bottom && bottom > own.top,
    );
    const steps: ScreenPoint[] = [
      { x: Math.ceil(Math.max(...under.map(({ right }) => right)) - own.left), y: 0 },
      { x: Math.floor(Math.min(...under.map(({ left }) => left)) - own.right), y: 0 },
      { x: 0, y: Math.ceil(Math.max(...under.map(({ bottom }) => bottom)) - own.top) },
      { x: 0, y: Math.floor(Math.min(...under.map(({ top }) => top)) - own.bottom) },
    ];
    steps.sort((a, b) => Math.hypot(a.x, a.y) - Math.hypot(b.x, b.y));
    return steps.find((by) => !taken.meets(boxAt(by))) ?? (steps[0] as ScreenPoint);
  };
}

/** Tells when the view or its marks are others, while the chart moves too. */
export function onOtherMarks({ map, settled }: ChartMap, tell: () => void): void {
  let isDue = false;
  const soon = () => {
    if (isDue) return;
    isDue = true;
    setTimeout(() => {
      isDue = false;
      tell();
    }, EACH_MS);
  };
  map.on("sourcedata", ({ sourceId, tile }: MapSourceDataEvent) => {
    if (tile && SOURCES.has(sourceId)) soon();
  });
  settled.add(soon);
}
