// The vessels that the page got from the internet feed, as the watch core takes them: every field is looked at.
import { parseAisStaticRecord } from "../../data/ais/aisStatic.ts";
import {
  AIS_MAX_TARGETS,
  type AisOwnIdentity,
  type AisSnapshot,
  type AisTarget,
  MOTION_FIELDS,
} from "../../data/ais/aisTarget.ts";
import { parsePlace } from "../../geo.ts";
import { isRecord, listOf } from "../../json.ts";
import { mmsiOf } from "../../nmea/aisRecord.ts";
import type { Draft } from "../../nmea/reading.ts";
import { finiteOrNull, isFiniteNumber } from "../../numbers.ts";

/** Null for anything but a record with a list of targets. An entry that is none is passed over. */
export function parseInternetPicture(value: unknown): AisSnapshot | null {
  if (!isRecord(value) || !Array.isArray(value.targets)) return null;
  const own = listOf(value.own);
  // The lists are cut before they are parsed, so damaged entries use up places too, and a huge
  // list costs no more than a full one. An entry parsed to null vanishes in flatMap.
  return {
    now: finiteOrNull(value.now) ?? 0,
    receivedAt: finiteOrNull(value.receivedAt) ?? 0,
    targets: value.targets.slice(0, AIS_MAX_TARGETS).flatMap((target) => parseTarget(target) ?? []),
    own: own.slice(0, AIS_MAX_TARGETS).flatMap((identity) => parseOwn(identity) ?? []),
  };
}

function parseOwn(value: unknown): AisOwnIdentity | null {
  if (!isRecord(value) || !mmsiOf(value.mmsi) || !isFiniteNumber(value.time)) return null;
  // An identity without a stated uncertainty is taken as exact.
  return { mmsi: value.mmsi, time: value.time, uncertaintyMs: finiteOrNull(value.uncertaintyMs) ?? 0 };
}

const TIMES = ["observedAt", "uncertaintyMs", "staticAt"] as const;

function parseTarget(value: unknown): AisTarget | null {
  if (!isRecord(value)) return null;
  const { t, cls, accurate } = value;
  // The zero replaces any time in the entry; the result's time is not used, and `staticAt` is read
  // on its own below.
  const said = parseAisStaticRecord({ ...value, time: 0 });
  const place = parsePlace(value);
  if (!said || !place || !isFiniteNumber(t)) return null;
  const { mmsi, name, callsign, type, dim } = said;
  const isClass = cls === "A" || cls === "B";
  // The source is set here, whatever the entry says of itself, and an unknown class becomes null
  // instead of costing the vessel.
  const target: Draft<AisTarget> = {
    mmsi,
    ...place,
    t,
    source: "crowd",
    cls: isClass ? cls : null,
    name,
    callsign,
    type,
    dim,
  };
  if (typeof accurate === "boolean") target.accurate = accurate;
  // A field that is absent stays absent, one that is present but no finite number becomes null: a
  // speed of {} is told as unknown. The times below are left out instead.
  for (const field of MOTION_FIELDS) if (value[field] !== undefined) target[field] = finiteOrNull(value[field]);
  for (const field of TIMES) {
    const time = value[field];
    if (isFiniteNumber(time)) target[field] = time;
  }
  return target;
}
