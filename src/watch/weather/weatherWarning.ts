// Whether a squall line closes on the boat: the warning's words, its episode, and why the judge may be blind.
import { compassDeg, DEG, deltaLon, type LatLon } from "../../geo.ts";
import { t } from "../../i18n/index.ts";
import { isFiniteNumber } from "../../numbers.ts";
import { compassPoint, type DistanceUnit, LABEL, M_PER } from "../../units.ts";
import type { WeatherIndex } from "./feedPointer.ts";
import { WATCH_WEATHER_THRESHOLDS as LIMITS } from "./thresholds.ts";
import type { SquallEdge } from "./weatherTile.ts";

const MINUTE_MS = 60_000;
const KM_PER_DEG_LON = 111.32;
const KM_PER_DEG_LAT = 110.574;
const MEMORY_PREFIX = "edge-v1 ";

/** A squall edge that closes on the boat. Distances are to its nearest point. */
export interface EdgeThreat {
  readonly edge: SquallEdge;
  readonly edgeKm: number;
  /** Ten minutes earlier. */
  readonly edge10Km: number;
  readonly closure10Km: number;
  readonly etaMin: number;
  readonly bearingDeg: number;
  /** To the heavy rain. */
  readonly core45Km: number;
  readonly core50Km: number | null;
  /** Near and soon enough to warn of. */
  readonly warns: boolean;
}

export type WarningEvent =
  | { readonly kind: "WARNING"; readonly text: string; readonly lead: EdgeThreat }
  | { readonly kind: "CLEAR"; readonly text: ""; readonly lead: null };

/** Distance and direction on a flat map about the first place. */
export function flatWay(from: LatLon, to: LatLon): { readonly km: number; readonly bearingDeg: number } {
  const east = deltaLon(from.lon, to.lon) * KM_PER_DEG_LON * Math.cos(from.lat * DEG);
  const north = (to.lat - from.lat) * KM_PER_DEG_LAT;
  return { km: Math.hypot(east, north), bearingDeg: compassDeg(east, north) };
}

function nearest(points: readonly LatLon[], boat: LatLon): ReturnType<typeof flatWay> | null {
  let best: ReturnType<typeof flatWay> | null = null;
  for (const point of points) {
    const way = flatWay(boat, point);
    if (best === null || way.km < best.km) best = way;
  }
  return best;
}

/** Why the edge is no threat, if it is none, is told by the order of the tests: age, strength, place, movement. */
function threatOf(edge: SquallEdge, boat: LatLon, now: number): EdgeThreat | null {
  const ageMs = edge.atMs > 0 ? now - edge.atMs : 0;
  if (ageMs > LIMITS.warningStaleAgeMs || edge.thresholdDbz !== LIMITS.warningEdgeComplexDbz) return null;
  if (edge.maxDbz < LIMITS.warningEdgeMaxDbz || edge.flashes10m < LIMITS.warningEdgeFlashes) return null;
  const here = nearest(edge.edge, boat);
  const earlier = nearest(edge.edge10, boat);
  const core45 = nearest(edge.core45, boat);
  if (here === null || earlier === null || core45 === null) return null;
  if (core45.km < LIMITS.warningEdgeCore45MinKm || core45.km > LIMITS.warningEdgeCore45MaxKm) return null;
  const closure10Km = earlier.km - here.km;
  if (closure10Km <= 0) return null;
  const etaMin = Math.max(0, here.km / (closure10Km / 10) - Math.max(0, ageMs) / MINUTE_MS);
  return {
    edge,
    edgeKm: here.km,
    edge10Km: earlier.km,
    closure10Km,
    etaMin,
    bearingDeg: here.bearingDeg,
    core45Km: core45.km,
    core50Km: nearest(edge.core50, boat)?.km ?? null,
    warns: here.km <= LIMITS.warningEdgeReachKm && etaMin <= LIMITS.warningEdgeEtaMaxMin,
  };
}

const isSooner = (a: EdgeThreat, b: EdgeThreat): boolean =>
  a.etaMin < b.etaMin || (a.etaMin === b.etaMin && a.edgeKm < b.edgeKm);

function squallText({ etaMin, edgeKm, bearingDeg }: EdgeThreat, unit: DistanceUnit): string {
  const n = Math.max(1, Math.round(etaMin));
  if (edgeKm <= 0) return t("crewCore.weather.squallOverhead", { n });
  const distance = `${Math.round((edgeKm * 1000) / M_PER[unit])} ${LABEL[unit]}`;
  const where = [distance, compassPoint(bearingDeg)].filter((part) => part !== "").join(" ");
  return t("crewCore.weather.squall", { n, where });
}

/** Every time is wall ms. */
export class WeatherWarning {
  unit: DistanceUnit = "nm";
  /** The edge that is warned of. */
  lead: EdgeThreat | null = null;
  /** The last sounding of the open episode; null without one. No new warning is given in an episode. */
  private lastWarnMs: number | null = null;
  private frameMs = 0;
  private frameSeenMs = 0;
  private lightningBlind = false;

  /** Notes the radar frame to judge by, and since when it has been the newest. */
  takeFrame(now: number, frameMs: number): void {
    if (frameMs === this.frameMs) return;
    this.frameMs = frameMs;
    this.frameSeenMs = now;
  }

  stale(now: number): boolean {
    const { frameMs, frameSeenMs } = this;
    return frameMs <= 0 || now - frameSeenMs > LIMITS.warningStaleMs || now - frameMs > LIMITS.warningStaleAgeMs;
  }

  assess(now: number, edges: readonly SquallEdge[], boat: LatLon): EdgeThreat[] {
    return edges.map((edge) => threatOf(edge, boat, now)).filter((threat) => threat !== null);
  }

  /** Judges the edges of the frame that was taken last. */
  update(now: number, edges: readonly SquallEdge[], boat: LatLon): WarningEvent | null {
    if (this.stale(now)) {
      this.gap();
      return null;
    }
    let lead: EdgeThreat | null = null;
    for (const threat of this.assess(now, edges, boat)) {
      if (threat.warns && (lead === null || isSooner(threat, lead))) lead = threat;
    }
    if (lead !== null) {
      this.lead = lead;
      return this.lastWarnMs === null ? { kind: "WARNING", text: squallText(lead, this.unit), lead } : null;
    }
    if (this.lastWarnMs !== null && now - this.lastWarnMs < LIMITS.warningClearMin * MINUTE_MS) return null;
    const wasOpen = this.lastWarnMs !== null;
    this.gap();
    return wasOpen ? { kind: "CLEAR", text: "", lead: null } : null;
  }

  /** The warning was heard: its episode is open. */
  sounded(now: number): void {
    this.lastWarnMs = now;
  }

  /** Forgets the episode: what comes after a gap in the data is new. */
  gap(): void {
    this.lastWarnMs = null;
    this.lead = null;
  }

  reset(): void {
    this.lead = null;
    this.frameMs = 0;
    this.frameSeenMs = 0;
  }

  audible(now: number): boolean {
    return this.lead !== null && !this.stale(now);
  }

  status(now: number): string | null {
    return this.lead === null || this.stale(now) ? null : squallText(this.lead, this.unit);
  }

  /** Why the sources tell nothing of squalls here; null while they do. */
  blindReason(
    now: number,
    index: WeatherIndex,
    edges: readonly SquallEdge[],
    isCovered: boolean,
    isTileMissing: boolean,
  ): string | null {
    const { edgesMs, edgesStatus, lightningMs, lightningStatus } = index;
    if (!isCovered) return "here";
    if (isTileMissing) return "tile";
    if (edgesStatus !== "ok") return `edges:${edgesStatus}`;
    if (edgesMs > 0 && now - edgesMs > LIMITS.warningStaleAgeMs) return `edge-since:${edgesMs}`;
    if (lightningMs <= 0) return lightningStatus === "ok" ? "lightning-yet" : `lightning:${lightningStatus}`;
    const lightningAgeMs = now - lightningMs;
    this.lightningBlind = this.lightningBlind
      ? lightningAgeMs >= LIMITS.lightningStaleClearMs
      : lightningAgeMs > LIMITS.lightningStaleAgeMs;
    if (this.lightningBlind) return `lightning-since:${lightningMs}`;
    if (edges.length === 0) return null;
    const newestMs = Math.max(...edges.map(({ atMs }) => atMs));
    if (now - newestMs > LIMITS.warningStaleAgeMs) return `edge-since:${newestMs}`;
    const isAnyJudged = edges.some(({ thresholdDbz }) => thresholdDbz === LIMITS.warningEdgeComplexDbz);
    return isAnyJudged ? null : "threshold-mismatch";
  }

  /** The open episode as the restart record keeps it. */
  get episodeMemory(): string {
    return this.lastWarnMs === null ? "" : `${MEMORY_PREFIX}${this.lastWarnMs}`;
  }

  restoreEpisode(memory: string, now: number): void {
    if (!memory.startsWith(MEMORY_PREFIX)) return;
    const at = memory.slice(MEMORY_PREFIX.length);
    const lastWarnMs = at === "" ? Number.NaN : Number(at);
    if (isFiniteNumber(lastWarnMs) && now - lastWarnMs < LIMITS.warningClearMin * MINUTE_MS) {
      this.lastWarnMs = lastWarnMs;
    }
  }
}
