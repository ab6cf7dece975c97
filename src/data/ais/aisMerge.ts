// Joins what this device, the crew and the internet feed heard into one picture, vessel by vessel.
import type { Draft } from "../../nmea/reading.ts";
import { accurateFirst, aisAgeS, aisShown, isOwnCurrent } from "./aisShown.ts";
import { aisStaticOf, mergeAisStatic } from "./aisStatic.ts";
import {
  AIS_GONE_S,
  AIS_SOURCE_TIE_S,
  type AisClock,
  type AisSnapshot,
  type AisStaticRecord,
  type AisTarget,
  MOTION_FIELDS,
} from "./aisTarget.ts";

type KnownIdentity = (mmsi: number) => AisStaticRecord | undefined;

/** One vessel in one picture. */
interface Entry {
  readonly target: AisTarget;
  readonly isLive: boolean;
}

/**
 * The local pictures come in order: this device's first, then the crew's. `clock` replaces the clock of every picture.
 * `known` may tell the name of a vessel that has not told it.
 */
export function mergeAisSnapshots(
  internet: AisSnapshot | null | undefined,
  local: AisSnapshot | null | undefined | readonly (AisSnapshot | null | undefined)[],
  nowMs: number,
  clock?: AisClock,
  known?: KnownIdentity,
): AisSnapshot | null {
  const pictures = [internet, local].flat().filter((picture) => !!picture);
  if (pictures.length === 0) return null;
  const mergedClock = clock ?? { gpsTime: nowMs, at: nowMs, uncertaintyMs: 0 };
  const time = { clock: mergedClock, now: nowMs / 1000, receivedAt: nowMs };
  const own = pictures.flatMap((picture) => picture.own).filter((identity) => isOwnCurrent(time, identity, nowMs));
  const targets: AisTarget[] = [];
  for (const [mmsi, entries] of entriesByVessel(pictures, nowMs, clock)) {
    const target = mergeVessel(entries, known?.(mmsi));
    if (target) targets.push(target);
  }
  const shown = aisShown({ ...time, own, targets }, nowMs).map(({ target }) => target);
  return shown.length > 0 || own.length > 0 ? { ...time, own, targets: shown } : null;
}

function entriesByVessel(pictures: readonly AisSnapshot[], nowMs: number, clock?: AisClock): Map<number, Entry[]> {
  const vessels = new Map<number, Entry[]>();
  for (const picture of pictures) {
    const time = clock ? { ...picture, clock } : picture;
    for (const target of picture.targets) {
      const entry = { target, isLive: aisAgeS(time, target, nowMs) < AIS_GONE_S };
      const entries = vessels.get(target.mmsi);
      if (entries) entries.push(entry);
      else vessels.set(target.mmsi, [entry]);
    }
  }
  return vessels;
}

function mergeVessel(entries: readonly Entry[], known: AisStaticRecord | undefined): AisTarget | undefined {
  const live = entries.filter(({ isLive }) => isLive).map(({ target }) => target);
  live.sort((a, b) => b.t - a.t || accurateFirst(a, b));
  const chosen = chooseReport(live);
  if (!chosen) return undefined;
  const { name, callsign, type, dim, time } = mergeIdentity(entries, chosen, known);
  const { staticAt: _, ...report } = chosen;
  const merged: Draft<AisTarget> = { ...report, name, callsign, type, dim };
  if (Number.isFinite(time)) merged.staticAt = time;
  for (const other of live) if (Math.abs(other.t - chosen.t) <= AIS_SOURCE_TIE_S) fillMotion(merged, other);
  return merged;
}

/** A receiver on the boat is believed rather than the internet when both heard the vessel at about the same time. */
function chooseReport([newest, ...others]: readonly AisTarget[]): AisTarget | undefined {
  if (!newest || newest.source === "local") return newest;
  return others.find(({ source, t }) => source === "local" && newest.t - t <= AIS_SOURCE_TIE_S) ?? newest;
}

function mergeIdentity(
  entries: readonly Entry[],
  chosen: AisTarget,
  known: AisStaticRecord | undefined,
): AisStaticRecord {
  // At equal times the later one in this order counts.
  const fromInternet = entries.filter(({ target }) => target.source !== "local");
  const fromBoats = entries.filter(({ target }) => target.source === "local");
  let merged: AisStaticRecord | undefined = known && { ...known, type: null, dim: null };
  for (const { target } of [...fromInternet, ...fromBoats]) merged = mergeAisStatic(merged, aisStaticOf(target));
  return mergeAisStatic(merged, aisStaticOf(chosen));
}

function fillMotion(merged: Draft<AisTarget>, other: AisTarget): void {
  merged.cls ??= other.cls;
  for (const field of MOTION_FIELDS) {
    const value = other[field];
    if (merged[field] === undefined && value !== undefined) merged[field] = value;
  }
}
