// The vessels of one area as the service of shared receivers tells of them: first all of them, then what changed.
import { distanceM, type LatLon, validLatLon } from "../../geo.ts";
import { isRecord, type JsonRecord } from "../../json.ts";
import { mmsiOf } from "../../nmea/aisRecord.ts";
import type { Draft } from "../../nmea/reading.ts";
import { isFiniteNumber } from "../../numbers.ts";
import { RELAY_POSITION_FIELDS, RELAY_STATIC_FIELDS } from "./aisRelayFields.ts";
import { accurateFirst } from "./aisShown.ts";
import { parseAisStaticRecord } from "./aisStatic.ts";
import { AIS_MAX_TARGETS, type AisSnapshot, type AisStaticRecord, type AisTarget } from "./aisTarget.ts";

/** Of each list in an answer. */
const ROWS_MAX = 2 * AIS_MAX_TARGETS;
/**
 * Nothing in this set can end the quoted part of a tag early.
 */
const CURSOR = /^[\w.:-]{1,128}$/;

/** The answer does not fit what is held. A first list in its place does. */
export class AisRelayError extends Error {}

export interface RelayRequest {
  readonly scope: string;
  /** What is held, so that only changes need to come; null for everything. */
  readonly cursor: string | null;
  /**
   * Only the answer to the latest request is taken.
   */
  readonly sequence: number;
}

export interface RelayAnswer {
  readonly status: number;
  /**
   * Must be the weak tag of the cursor sent for a 304, otherwise that of the body's `r`.
   */
  readonly etag: string | null;
  readonly body: unknown;
  /** Wall-clock milliseconds. */
  readonly receivedAt: number;
  /** Of too many vessels those nearest to it are kept. */
  readonly near?: LatLon | null;
}

export interface RelayNews {
  readonly snapshot: AisSnapshot;
  /** Whom the service looked up for us. */
  readonly checked: readonly number[];
  /**
   * Kept apart from the snapshot. A vessel in `checked` may have no record here.
   */
  readonly identities: readonly AisStaticRecord[];
}

export const weakTag = (cursor: string): string => `W/"${cursor}"`;

/**
 * Holds the raw rows of one area, so that later answers need to bring only changes. `request`
 * hands out the cursor, `accept` builds new maps beside the held ones and swaps them in at the
 * end. An accepted list for another scope replaces the one held.
 */
export class AisRelayState {
  private scope = "";
  private cursor: string | null = null;
  private sequence = 0;
  /**
   * Raw rows rather than targets, because each snapshot is built anew from them and `statics`.
   * Both maps have the same keys after an accepted answer.
   */
  private positions = new Map<number, JsonRecord>();
  private statics = new Map<number, JsonRecord>();
  /**
   * Null until a first answer is accepted, which tells "nothing held" from an area without
   * vessels.
   */
  private snapshot: AisSnapshot | null = null;

  get mmsis(): readonly number[] {
    return [...this.positions.keys()];
  }

  /** `isFresh`: for all of them, whatever is held. */
  request(scope: string, isFresh = false): RelayRequest {
    // Counting up here voids any request still under way, even if its answer arrives later.
    this.sequence += 1;
    const isHeld = !isFresh && scope === this.scope && this.snapshot !== null;
    return { scope, cursor: isHeld ? this.cursor : null, sequence: this.sequence };
  }

  /** Throws an `AisRelayError` for an answer that does not fit, and keeps what is held. */
  accept(request: RelayRequest, { status, etag, body, receivedAt, near = null }: RelayAnswer): RelayNews {
    const { scope, cursor, sequence } = request;
    // A repeated answer to changes stops here: it was asked with r1, and r2 is held by now.
    check(sequence === this.sequence && (cursor === null || cursor === this.cursor));
    if (status === 304) {
      const { snapshot } = this;
      if (cursor === null || !snapshot || scope !== this.scope || etag !== weakTag(cursor)) throw misfit();
      // The same object with its old `receivedAt`, so the vessels go on ageing from when the list
      // arrived.
      return { snapshot, checked: [], identities: [] };
    }
    if (!isRecord(body)) throw misfit();
    const { v, r, n, b = null } = body;
    if (v !== 1 || typeof r !== "string" || !CURSOR.test(r) || !isFiniteNumber(n)) throw misfit();
    // A whole list is welcome even when changes were asked for. Changes must build on exactly the
    // cursor that was sent.
    check(etag === weakTag(r) && (b === null || (b === cursor && this.snapshot !== null)));
    // Only the order may be missing; any other list that is absent makes the answer a misfit.
    const [p, s, d, i, a, o] = [body.p, body.s, body.d, body.i, body.a, body.o ?? []].map(rowsOf) as Rows;

    // Copies, because a later check may still throw. A whole list starts empty, so vessels it does
    // not tell disappear.
    const positions = new Map(b === null ? [] : this.positions);
    const statics = new Map(b === null ? [] : this.statics);
    const deleted = distinctMmsis(d);
    for (const mmsi of deleted) {
      positions.delete(mmsi);
      statics.delete(mmsi);
    }
    const moved = new Set<number>();
    for (const row of p) {
      const [mmsi, position] = positionOf(row);
      check(!moved.has(mmsi) && !deleted.has(mmsi));
      moved.add(mmsi);
      // The row replaces the former one whole: a field not in its mask is no longer held. A known
      // vessel keeps its place in the map, a new one goes to the end.
      positions.set(mmsi, position);
    }
    const told = new Set<number>();
    for (const row of s) {
      const [mmsi, said] = staticOf(row);
      // Looked up after the positions are in, so a new vessel can be named in the same answer, and
      // a vessel that did not move can be renamed.
      check(!told.has(mmsi) && positions.has(mmsi));
      told.add(mmsi);
      statics.set(mmsi, said);
    }
    // A new vessel needs a static row even if that row says nothing but null.
    check(positions.size <= AIS_MAX_TARGETS && [...positions.keys()].every((mmsi) => statics.has(mmsi)));
    const checked = distinctMmsis(a);
    const identities = i.map((row) => identityOf(row, checked));
    const ordered = inOrder(positions, o);

    const targets = [...ordered].map(([mmsi, position]) => ({ mmsi, ...position, ...statics.get(mmsi) }));
    const snapshot = parseAisRelayResponse({ now: n, targets }, receivedAt, near);
    // Nothing below throws, so the fields change together or not at all.
    this.positions = ordered;
    this.statics = statics;
    this.scope = scope;
    this.cursor = r;
    this.snapshot = snapshot;
    return { snapshot, checked: [...checked], identities };
  }
}

type Rows = [unknown[], unknown[], unknown[], unknown[], unknown[], unknown[]];

const misfit = () => new AisRelayError("Invalid AIS delta or missing baseline.");

/**
 * Does not narrow types. Where later lines rely on a narrowed type, the `if` with its throw is
 * written out.
 */
function check(holds: boolean): void {
  if (!holds) throw misfit();
}

function rowsOf(value: unknown): unknown[] {
  if (!Array.isArray(value) || value.length > ROWS_MAX) throw misfit();
  return value;
}

function distinctMmsis(values: readonly unknown[]): Set<number> {
  // Values that are no MMSI and duplicates both make the set smaller than the list, so one
  // comparison finds either: [1, 1] gives 1 against 2.
  const mmsis = new Set(values.filter(mmsiOf));
  check(mmsis.size === values.length);
  return mmsis;
}

function positionOf(row: unknown): [mmsi: number, position: JsonRecord] {
  if (!Array.isArray(row)) throw misfit();
  const [mmsi, lat, lon, t, cls, mask, ...extras]: unknown[] = row;
  if (!mmsiOf(mmsi) || !validLatLon(lat, lon) || !isFiniteNumber(t)) throw misfit();
  check(cls === null || cls === "A" || cls === "B");
  // With seven fields, 128 >> 7 leaves 1, a bit that stands for no field.
  if (!Number.isInteger(mask) || Number(mask) < 0 || Number(mask) >> RELAY_POSITION_FIELDS.length !== 0) throw misfit();
  // The values follow without gaps, in the order of the set bits: mask 65 gives `sog` from the
  // first extra and `source` from the second.
  const fields = RELAY_POSITION_FIELDS.filter((_, bit) => (Number(mask) >> bit) & 1);
  check(fields.length === extras.length && fields.every((field, at) => fits(field, extras[at])));
  return [mmsi, { lat, lon, t, cls, ...Object.fromEntries(fields.map((field, at) => [field, extras[at]])) }];
}

function fits(field: (typeof RELAY_POSITION_FIELDS)[number], value: unknown): boolean {
  if (field === "acc") return typeof value === "boolean";
  if (field === "source") return value === "crowd";
  // Null is a value here, "not available", and differs from a field that the mask leaves out.
  return value === null || isFiniteNumber(value);
}

function staticOf(row: unknown): [mmsi: number, said: JsonRecord] {
  if (!Array.isArray(row) || row.length !== 1 + RELAY_STATIC_FIELDS.length) throw misfit();
  const [mmsi, ...values]: unknown[] = row;
  if (!mmsiOf(mmsi)) throw misfit();
  const said = RELAY_STATIC_FIELDS.map((field, at) => [field, values[at]] as const);
  // The values are not judged here: `targetOf` later turns unusable ones into null, and without
  // `st` the target gets no `staticAt`.
  return [mmsi, Object.fromEntries(said.filter(([, value]) => value !== null))];
}

function identityOf(row: unknown, checked: ReadonlySet<number>): AisStaticRecord {
  if (!Array.isArray(row) || row.length !== 6) throw misfit();
  const [mmsi, name, callsign, type, dim, time]: unknown[] = row;
  const record = parseAisStaticRecord({ mmsi, name, callsign, type, dim, time });
  // Unlike a static row, a record that cannot be read spoils the whole answer, as does one for a
  // vessel not in `checked`.
  if (!record || !checked.has(record.mmsi)) throw misfit();
  return record;
}

/** Without an order they stay as they are. */
function inOrder(positions: Map<number, JsonRecord>, order: readonly unknown[]): Map<number, JsonRecord> {
  if (order.length === 0) return positions;
  const mmsis = distinctMmsis(order);
  // Distinct, equally many and each one found below: together this makes the order a permutation
  // of what is held.
  check(mmsis.size === positions.size);
  return new Map(
    [...mmsis].map((mmsi) => {
      const position = positions.get(mmsi);
      if (!position) throw misfit();
      return [mmsi, position];
    }),
  );
}

/** A picture out of a list of raw vessels. One that is none is passed over; of too many the newest or nearest stay. */
export function parseAisRelayResponse(body: unknown, receivedAt: number, near: LatLon | null = null): AisSnapshot {
  if (!isRecord(body) || !isFiniteNumber(body.now) || !Array.isArray(body.targets)) {
    throw new Error("Malformed AIS response.");
  }
  const { now } = body;
  const targets = body.targets.flatMap((raw) => targetOf(raw, now) ?? []);
  targets.sort((a, b) => b.t - a.t || accurateFirst(a, b));
  if (near && targets.length > AIS_MAX_TARGETS) {
    // Measured once per target, as the sort compares each of them several times.
    const away = new Map(targets.map((target) => [target, distanceM(near, target)]));
    // Equally distant targets stay newest first, because the sort is stable.
    targets.sort((a, b) => (away.get(a) ?? 0) - (away.get(b) ?? 0));
  }
  return { now, receivedAt, targets: targets.slice(0, AIS_MAX_TARGETS), own: [] };
}

const MOTION = ["sog", "cog", "hdg", "rot"] as const;

function targetOf(raw: unknown, now: number): AisTarget | null {
  if (!isRecord(raw)) return null;
  const { lat, lon, t, cls, nav, acc, st } = raw;
  // The parser demands a time, and the 0 only satisfies it; the real one is taken from `st` below.
  const said = parseAisStaticRecord({ ...raw, time: 0 });
  if (!said || !isFiniteNumber(lat) || !isFiniteNumber(lon) || !validLatLon(lat, lon) || !isFiniteNumber(t))
    return null;
  const { mmsi, name, callsign, type, dim } = said;
  // An unknown class becomes null and does not cost the vessel its place.
  const isClass = cls === "A" || cls === "B";
  const target: Draft<AisTarget> = {
    ...{ mmsi, lat, lon, t, source: "crowd", cls: isClass ? cls : null },
    ...{ name, callsign, type, dim },
  };
  for (const field of MOTION) {
    const value = raw[field];
    // Null is passed on as "not available"; anything else that is no number leaves the field
    // absent, so a merge may fill it from another report.
    if (value === null || isFiniteNumber(value)) target[field] = value;
  }
  // Kept apart from the other motion fields for its new name and its range: 14 is taken, 15 leaves
  // the status absent.
  if (nav === null || (isFiniteNumber(nav) && Number.isInteger(nav) && nav >= 0 && nav <= 14)) target.status = nav;
  if (typeof acc === "boolean") target.accurate = acc;
  // Said later than now, it would count more than what the boat's own receiver hears.
  if (isFiniteNumber(st)) target.staticAt = Math.min(st, now) * 1000;
  return target;
}
