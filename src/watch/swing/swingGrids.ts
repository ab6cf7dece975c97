// Where a boat lay about one set of her anchor, as her devices store it and say it to the crew.
import { parsePlace } from "../../geo.ts";
import { t } from "../../i18n/index.ts";
import { isRecord } from "../../json.ts";
import { isFiniteNumber } from "../../numbers.ts";
import { unpackGrid } from "./hexGrid.ts";

/** "own": the device's own GPS; "boat": the boat's GPS at her bow. */
export const SWING_SOURCES = ["own", "boat"] as const;
export type SwingSource = (typeof SWING_SOURCES)[number];

/** Durations in milliseconds, times as wall ms. */
export interface SwingGrid {
  readonly src: SwingSource;
  /** When the anchor was set. */
  readonly set: number;
  /** The grid's origin. */
  readonly lat: number;
  readonly lon: number;
  /** Between the hexagons' centres, metres. */
  readonly m: number;
  /** All the time in the hexagons. */
  readonly cov: number;
  /** The longest time without a gap, and the one that was going on. */
  readonly long: number;
  readonly run: number;
  /** The mean accuracy that the GPS gave, metres. */
  readonly acc: number | null;
  /** The newest position. */
  readonly last: number;
  readonly end: readonly [lat: number, lon: number];
  /** The hexagons, packed, as base64url. */
  readonly h: string;
}

/** What a heat begins with; it becomes coarser rather than larger. */
export const SWING_HEX_M = 1;
export const SWING_GRID_BYTES = 1024;
/** Of how many members the crew's document keeps the grids. */
export const SWING_CELLS_KEPT = 4;

const HEX_MAX_M = 2 ** 20;
const TEXT_MAX = Math.ceil((SWING_GRID_BYTES * 4) / 3);

/** At most one grid of each source, all of one set; one bad grid refuses the list. */
export function parseSwingGrids(value: unknown): SwingGrid[] | undefined {
  if (!Array.isArray(value) || value.length > SWING_SOURCES.length) return undefined;
  const grids: SwingGrid[] = [];
  for (const entry of value) {
    const grid = parseSwingGrid(entry);
    if (!grid || grids.some(({ src, set }) => src === grid.src || set !== grid.set)) return undefined;
    grids.push(grid);
  }
  return grids;
}

function parseSwingGrid(value: unknown): SwingGrid | undefined {
  const origin = parsePlace(value);
  if (!origin || !isRecord(value)) return undefined;
  const { set, m, cov, long, run, acc, last, end, h } = value;
  const src = SWING_SOURCES.find((source) => source === value.src);
  if (!src || !isFiniteNumber(set) || !isFiniteNumber(last)) return undefined;
  if (!isFiniteNumber(m) || m < SWING_HEX_M || m > HEX_MAX_M) return undefined;
  if (!isAmount(cov) || !isAmount(long) || !isAmount(run) || !(acc === null || isAmount(acc))) return undefined;
  if (!Array.isArray(end) || end.length !== 2) return undefined;
  const [lat, lon]: unknown[] = end;
  if (!isFiniteNumber(lat) || !isFiniteNumber(lon)) return undefined;
  if (typeof h !== "string" || h.length > TEXT_MAX || !unpackGrid(h)) return undefined;
  return { src, set, ...origin, m, cov, long, run, acc, last, end: [lat, lon], h };
}

const isAmount = (value: unknown): value is number => isFiniteNumber(value) && value >= 0;

export interface SwingMember {
  readonly id: string;
  readonly name: string;
  readonly swing: readonly SwingGrid[] | null;
}

export interface SwingView {
  readonly set: number;
  readonly sources: readonly ShownSwing[];
}

export interface ShownSwing {
  /** "boat", or "device:" and the member's id. */
  readonly key: string;
  readonly by: string;
  readonly name: string;
  readonly grid: SwingGrid;
}

/** The heat of every device, and of the boat's GPS the grid that covers most time. Null while no anchor is set. */
export function swingSources(set: number | null, members: readonly SwingMember[]): SwingView | null {
  if (set === null) return null;
  let boat: ShownSwing | null = null;
  const own: ShownSwing[] = [];
  for (const { id, name, swing } of members) {
    for (const grid of swing ?? []) {
      if (grid.set !== set) continue;
      if (grid.src === "own") own.push({ key: `device:${id}`, by: id, name, grid });
      else if (boat === null || grid.cov > boat.grid.cov || (grid.cov === boat.grid.cov && id < boat.by)) {
        boat = { key: "boat", by: id, name: t("core.source.boat"), grid };
      }
    }
  }
  return { set, sources: boat ? [boat, ...own] : own };
}
