// What the tile's probability grid would have warned of. It is only logged, to compare it with the live judge.
import type { LatLon } from "../../geo.ts";
import { WATCH_WEATHER_THRESHOLDS as LIMITS } from "./thresholds.ts";
import type { NowcastCell, ProbabilityGrid, WeatherTile } from "./weatherTile.ts";
import { flatWay } from "./weatherWarning.ts";

/** Distances of two cells that differ by less count as equal, as do the numbers that a grid refers to. */
const EQUAL = 1e-6;
const CERTAIN = 255;

export interface NamedCell {
  readonly cell: NowcastCell;
  /** To its edge; negative inside it. */
  readonly edgeKm: number;
}

export interface ProbabilityVerdict {
  /** Why there is no probability; null when there is one. */
  readonly reason: string | null;
  readonly probability: number | null;
  readonly wouldSound: boolean;
  readonly cell: NamedCell | null;
  /** The boat's cell of the grid; null where there is none. */
  readonly x: number | null;
  readonly y: number | null;
}

export interface ProbabilityFacts {
  /** Wall ms, 0 without a radar frame. */
  readonly radarMs: number;
  readonly frameSeenMs: number;
  readonly nowcastRan: boolean;
  readonly covered: boolean;
  readonly tile: WeatherTile | null;
  readonly tileMissing: boolean;
}

const NO_VERDICT = { wouldSound: false, cell: null, x: null, y: null };
const blind = (reason: string): ProbabilityVerdict => ({ ...NO_VERDICT, reason, probability: null });

export function probabilityVerdict(now: number, facts: ProbabilityFacts, boat: LatLon): ProbabilityVerdict {
  const { radarMs, frameSeenMs, tile } = facts;
  const isStale = now - frameSeenMs > LIMITS.warningStaleMs || now - radarMs > LIMITS.warningStaleAgeMs;
  if (radarMs <= 0 || frameSeenMs <= 0 || isStale) return blind("stale-grid");
  if (!facts.covered) return blind("no-radar-here");
  if (!facts.nowcastRan) return blind("no-nowcast");
  if (facts.tileMissing) return blind("no-tile");
  if (!tile?.alarm) return { ...NO_VERDICT, reason: null, probability: 0 };
  if (!refersToOurs(tile.alarm)) return blind("threshold-mismatch");
  const corner = tileCorner(tile.tile);
  if (corner === null) return blind("bad-tile");
  const { nx, ny, resolutionDeg, values } = tile.alarm;
  const x = Math.floor((boat.lon - corner.lon) / resolutionDeg);
  const y = Math.floor((boat.lat - corner.lat) / resolutionDeg);
  if (!(x >= 0 && x < nx && y >= 0 && y < ny)) return blind("out-of-grid");
  const probability = (values[y * nx + x] ?? 0) / CERTAIN;
  const wouldSound = probability >= LIMITS.warningProbabilityMin;
  return { reason: null, probability, wouldSound, cell: probabilityCell(tile.nowcastCells, boat), x, y };
}

const refersToOurs = ({ dbz, rangeKm, horizonMin }: ProbabilityGrid): boolean =>
  Math.abs(dbz - LIMITS.warningProbabilityCoreDbz) <= EQUAL &&
  Math.abs(rangeKm - LIMITS.warningProbabilityReachKm) <= EQUAL &&
  Math.abs(horizonMin - LIMITS.warningProbabilityWindowMin) <= EQUAL;

/** The south-west corner of a tile, from its key. */
function tileCorner(key: string): LatLon | null {
  const parts = key.split("_").map((part) => (part === "" ? Number.NaN : Number(part)));
  const [column, row] = parts;
  if (parts.length !== 2 || !parts.every(Number.isFinite) || column === undefined || row === undefined) return null;
  return { lon: column * LIMITS.tileDeg, lat: row * LIMITS.tileDeg };
}

/** The nearest storm cell that would reach the boat's surroundings soon; of equally near ones the earliest. */
export function probabilityCell(cells: readonly NowcastCell[], boat: LatLon): NamedCell | null {
  let best: NamedCell | null = null;
  for (const cell of cells) {
    if (cell.leadMin > LIMITS.warningProbabilityWindowMin) continue;
    if (cell.dbz === null || cell.dbz < LIMITS.warningProbabilityCoreDbz) continue;
    const edgeKm = flatWay(boat, cell).km - cell.rKm;
    if (edgeKm > LIMITS.warningProbabilityReachKm) continue;
    const nearerKm = best === null ? Number.POSITIVE_INFINITY : best.edgeKm - edgeKm;
    const isEqual = Math.abs(nearerKm) <= EQUAL;
    if (isEqual ? cell.leadMin < (best?.cell.leadMin ?? 0) : nearerKm > 0) best = { cell, edgeKm };
  }
  return best;
}
