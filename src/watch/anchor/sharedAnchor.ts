// The boat's one anchor, as every device of her crew holds it.
import { bearing, type LatLon, parsePlace, unwrapLon, wrapLon } from "../../geo.ts";
import { isRecord } from "../../json.ts";
import { isFiniteNumber, isPositiveNumber } from "../../numbers.ts";
import { radiusMeters } from "./anchorCircle.ts";

/**
 * Anchors are compared by their JSON text. So whoever makes one writes the fields in this order, and leaves out those
 * without a value.
 */
export interface SharedAnchor extends LatLon {
  readonly radiusM: number;
  /** Wall ms. Tells this set of the anchor from the next; a moved circle or a changed chain keeps it. */
  readonly setAt: number;
  readonly chain?: AnchorChain;
  readonly tied?: TiedUp;
  readonly hullPoint?: HullPoint;
  /** Taken over from a watch that the page judged, not set through the crew. */
  readonly migrated?: true;
}

/** The point of the hull at which the boat's GPS is judged. Without one, it is judged where its antenna stands. */
const HULL_POINTS = ["boat-gps-bow"] as const;
export type HullPoint = (typeof HULL_POINTS)[number];

/** The chain let out. */
export interface AnchorChain {
  /** Metres. */
  readonly m: number;
  /** The user said how much. */
  readonly given: boolean;
  /** At the drop; null when nobody measured it. */
  readonly depthM: number | null;
  /** The bow roller's height above the water. */
  readonly rollerM: number;
}

/** A stern-to berth. */
export interface TiedUp {
  /** The boat's outline; the first two points are the corners of her stern. */
  readonly hull: readonly LatLon[];
  readonly bow: LatLon;
  /** Where the anchor was dropped. */
  readonly anchor: LatLon;
}

/** An anchor in the track's log. */
export interface AnchorMark {
  readonly anchor: SharedAnchor;
  /** Wall ms; absent while it stands. */
  readonly raisedAt?: number;
}

/** Anchors for which there was no more room: no track's log will have them. */
export interface LeftOutMarks {
  readonly count: number;
  /** When the first and the last of them were set, wall ms. */
  readonly from: number;
  readonly to: number;
}

const MAX_CHAIN_M = 2000;

/** A malformed chain, berth or hull point is dropped without refusing the anchor. */
export function parseSharedAnchor(value: unknown): SharedAnchor | undefined {
  if (!isRecord(value)) return undefined;
  const place = parsePlace(value);
  const radiusM = radiusMeters(value.radiusM);
  const { setAt } = value;
  if (!place || radiusM === undefined || !isFiniteNumber(setAt)) return undefined;
  const hullPoint = HULL_POINTS.find((point) => point === value.hullPoint);
  return {
    ...anchorOf(place, radiusM, setAt, parseAnchorChain(value.chain), parseTiedUp(value.tied)),
    ...(hullPoint && { hullPoint }),
    ...(value.migrated ? { migrated: true } : null),
  };
}

/** The fields up to the berth, in their order. */
function anchorOf(
  { lat, lon }: LatLon,
  radiusM: number,
  setAt: number,
  chain: AnchorChain | undefined,
  tied: TiedUp | undefined,
): SharedAnchor {
  return { lat, lon, radiusM, setAt, ...(chain && { chain }), ...(tied && { tied }) };
}

export function parseAnchorChain(value: unknown): AnchorChain | undefined {
  if (!isRecord(value)) return undefined;
  const { m, given, depthM, rollerM } = value;
  if (!isPositiveNumber(m) || m > MAX_CHAIN_M || typeof given !== "boolean") return undefined;
  if (!isFiniteNumber(rollerM) || rollerM < 0) return undefined;
  if (depthM !== null && !(isFiniteNumber(depthM) && depthM >= 0)) return undefined;
  return { m, given, depthM, rollerM };
}

export function parseTiedUp(value: unknown): TiedUp | undefined {
  if (!isRecord(value) || !Array.isArray(value.hull)) return undefined;
  if (value.hull.length < 3 || value.hull.length > 12) return undefined;
  const hull = value.hull.map(parsePlace);
  const bow = parsePlace(value.bow);
  const anchor = parsePlace(value.anchor);
  return hull.every((point) => point !== undefined) && bow && anchor ? { hull, bow, anchor } : undefined;
}

/** One text for each set of the anchor at one place, to a centimetre. */
export function anchorIdentity({ setAt, lat, lon }: SharedAnchor): string {
  return [setAt, lat * 1e7, lon * 1e7].map((value) => String(Math.round(value))).join(":");
}

export function anchorMarkKey({ anchor, raisedAt }: AnchorMark): string {
  return `${anchorIdentity(anchor)}:${raisedAt ?? ""}`;
}

/** The anchor of a watch that the page judged, set when that watch was armed. */
export function migratedAnchor(
  anchor: LatLon & { readonly time: number },
  radiusM: number,
  chain?: AnchorChain,
  tied?: TiedUp,
): SharedAnchor {
  return { ...anchorOf(anchor, radiusM, anchor.time, chain, tied), migrated: true };
}

/** The heading of a boat that lies at the berth, from the middle of her stern to her bow. */
export function tiedAxisDeg({ hull, bow }: TiedUp): number {
  const [a = bow, b = a] = hull;
  const lon = wrapLon((a.lon + unwrapLon(b.lon, a.lon - 180)) / 2);
  return bearing((a.lat + b.lat) / 2, lon, bow.lat, bow.lon);
}
