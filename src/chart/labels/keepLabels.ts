// Chooses among labels that overlap: the one that ranks first stays. Neighbouring tiles come to the same choice.
import type { GeoJsonFeature } from "../../data/features/feature.ts";
import { wrap } from "../../geo.ts";
import type { LabelCandidate } from "../markTiles/labelCandidate.ts";
import type { SelectionCounts } from "../markTiles/markTileMessage.ts";
import type { MarkTileRequest } from "../markTiles/markTileUrl.ts";
import { TILE_PX, toWorldPixels, worldSize, xDistance } from "../shapes/worldPixels.ts";

const ROUNDS = 8;

/** A part of a tile no smaller than the largest label, or one might miss a neighbour. */
function cellFor(candidates: readonly LabelCandidate[]): number {
  let largest = 1;
  for (const { width, height } of candidates) largest = Math.max(largest, width, height);
  return TILE_PX / 2 ** Math.max(0, Math.floor(Math.log2(TILE_PX / largest)));
}

export type LabelTile = Pick<MarkTileRequest, "z" | "x" | "y">;

export interface KeptLabels {
  readonly features: readonly GeoJsonFeature[];
  readonly counts: SelectionCounts;
}

interface Label {
  readonly candidate: LabelCandidate;
  readonly x: number;
  readonly y: number;
  state: "open" | "kept" | "dropped";
  rivals: readonly Label[];
}

function comparePriority(a: LabelCandidate["priority"], b: LabelCandidate["priority"]): number {
  for (let i = 0; i < Math.min(a.length, b.length); i += 1) {
    const [left, right] = [a[i] as number | string, b[i] as number | string];
    if (left !== right) return left < right ? -1 : 1;
  }
  return a.length - b.length;
}

/** Whether a point lies in the tile. Each point lies in one tile alone. */
export function inTile({ z, x, y }: LabelTile, [lon, lat]: readonly [number, number, ...number[]]): boolean {
  const [px, py] = toWorldPixels(lon, lat, z);
  return wrap(Math.floor(px / TILE_PX), 2 ** z) === wrap(x, 2 ** z) && Math.floor(py / TILE_PX) === y;
}

/** Whether a label is fixed in the tile, wherever it is written: the map draws no other. */
export const liesIn =
  (tile: LabelTile) =>
  ({ feature: { geometry } }: LabelCandidate): boolean =>
    geometry.type === "Point" && inTile(tile, geometry.coordinates);

/** `isOwn` tells which labels are this tile's to give: each label must be one tile's alone. */
export function keepLabels(
  candidates: readonly LabelCandidate[],
  tile: LabelTile,
  isOwn = ({ point }: LabelCandidate): boolean => inTile(tile, point),
): KeptLabels {
  return ownLabels(contest(candidates, tile.z), isOwn);
}

/** Who stands, whatever tile they are in. */
export interface Contest {
  readonly kept: readonly LabelCandidate[];
  readonly dropped: readonly LabelCandidate[];
}

export function ownLabels({ kept, dropped }: Contest, isOwn: (label: LabelCandidate) => boolean): KeptLabels {
  const own = kept.filter(isOwn).sort((a, b) => comparePriority(a.priority, b.priority));
  const eligible = own.length + dropped.filter(isOwn).length;
  return {
    features: own.map(({ feature }) => feature),
    counts: { before: eligible, eligible, selected: own.length },
  };
}

export function contest(candidates: readonly LabelCandidate[], zoom: number): Contest {
  const labels = rivalsOf(candidates, zoom);
  for (let round = 0; round < ROUNDS; round += 1) {
    const first = labels.filter(
      ({ state, candidate, rivals }) =>
        state === "open" &&
        rivals.every(
          (rival) => rival.state !== "open" || comparePriority(candidate.priority, rival.candidate.priority) < 0,
        ),
    );
    if (first.length === 0) break;
    for (const label of first) label.state = "kept";
    for (const { rivals } of first) {
      for (const rival of rivals) if (rival.state === "open") rival.state = "dropped";
    }
  }
  const those = (isKept: boolean) =>
    labels.filter(({ state }) => (state === "kept") === isKept).map(({ candidate }) => candidate);
  return { kept: those(true), dropped: those(false) };
}

/** Each label with those that it overlaps. */
function rivalsOf(candidates: readonly LabelCandidate[], zoom: number): Label[] {
  const size = worldSize(zoom);
  const cell = cellFor(candidates);
  const columns = size / cell;
  const labels = candidates.map((candidate): Label => {
    const [x, y] = toWorldPixels(candidate.point[0], candidate.point[1], zoom);
    return { candidate, x, y, state: "open", rivals: [] };
  });
  const keyOf = (column: number, row: number) => row * columns + wrap(column, columns);
  const cells = new Map<number, Label[]>();
  for (const label of labels) {
    const key = keyOf(Math.floor(label.x / cell), Math.floor(label.y / cell));
    const held = cells.get(key);
    if (held) held.push(label);
    else cells.set(key, [label]);
  }
  // Round a small world one would come by the same cells again.
  const [west, east] = [columns > 2 ? -1 : 0, columns > 1 ? 1 : 0];
  for (const label of labels) {
    const { width, height } = label.candidate;
    const [column, row] = [Math.floor(label.x / cell), Math.floor(label.y / cell)];
    const rivals: Label[] = [];
    for (let down = row - 1; down <= row + 1; down += 1) {
      for (let across = column + west; across <= column + east; across += 1) {
        for (const other of cells.get(keyOf(across, down)) ?? []) {
          const isApart =
            Math.abs(label.y - other.y) >= (height + other.candidate.height) / 2 ||
            xDistance(label.x, other.x, size) >= (width + other.candidate.width) / 2;
          if (!isApart && other !== label) rivals.push(other);
        }
      }
    }
    label.rivals = rivals;
  }
  return labels;
}
