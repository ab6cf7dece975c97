// What a vessel is to the collision watch, and the words that say why she gets the room she does.

import type { AisTarget } from "../../../data/ais/aisTarget.ts";
import { t } from "../../../i18n/index.ts";

/** How a vessel can keep clear: a small one easily, a commercial one with room, a restricted one not at all. */
export type VesselKind = "small" | "commercial" | "restricted";

/** Rows by a number that a vessel may have or lack. */
const byCode = <Row extends string>(rows: readonly (readonly [number, Row])[]): ReadonlyMap<unknown, Row> =>
  new Map(rows);

const RESTRICTED_STATUS = byCode([
  [2, "dataCore.why.notUnderCommand"],
  [3, "dataCore.why.restrictedManoeuvre"],
  [4, "dataCore.why.constrainedDraught"],
  [7, "dataCore.why.fishing"],
  [11, "dataCore.why.towing"],
  [12, "dataCore.why.pushingAlongside"],
]);

const VESSEL_EXACT = byCode([
  [30, "fishing"],
  [31, "towing"],
  [32, "towing"],
  [33, "dredger"],
  [35, "naval"],
  [36, "yacht"],
  [37, "pleasure"],
  [50, "pilot"],
  [51, "rescue"],
  [52, "tug"],
  [55, "patrol"],
]);

const VESSEL_DECADE = byCode([
  [2, "wig"],
  [4, "ferry"],
  [6, "passenger"],
  [7, "cargo"],
  [8, "tanker"],
]);

const COMMERCIAL_EXACT: ReadonlySet<number> = new Set([31, 32, 33, 35, 52]);

/** The tens digit of an AIS ship type tells the class of vessel. */
export const decadeOf = (type: number): number => Math.floor(type / 10);

export const isTowing = (type: number | null): boolean => type === 31 || type === 32;

export function commercialType(type: number | null | undefined): boolean {
  return !!type && (VESSEL_DECADE.has(decadeOf(type)) || COMMERCIAL_EXACT.has(type));
}

/** The key of the vessel's words: "dataCore.vessel." has them with an article, "dataCore.vesselName." without. */
export function vesselKey(type: number | null | undefined) {
  if (!type || type <= 0) return "vessel";
  return VESSEL_EXACT.get(type) ?? VESSEL_DECADE.get(decadeOf(type)) ?? "vessel";
}

export function vesselNoun(type: number | null | undefined): string {
  return t(`dataCore.vessel.${vesselKey(type)}`);
}

type Kinded = Pick<AisTarget, "status" | "type" | "cls">;

/** The kind alone: where nothing is shown, nothing is worded. */
export function kindOf({ status, type, cls }: Kinded): VesselKind {
  if (RESTRICTED_STATUS.has(status) || isTowing(type)) return "restricted";
  return cls === "A" && commercialType(type) ? "commercial" : "small";
}

export function vesselKind(target: Kinded): { readonly kind: VesselKind; readonly why: string } {
  const kind = kindOf(target);
  if (kind === "small") return { kind, why: t("dataCore.why.small") };
  if (kind === "restricted") {
    return { kind, why: t(RESTRICTED_STATUS.get(target.status) ?? "dataCore.why.towing") };
  }
  const why = t("dataCore.why.needsRoom", { vessel: vesselNoun(target.type) });
  return { kind, why: why.charAt(0).toUpperCase() + why.slice(1) };
}
