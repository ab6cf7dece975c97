// What a vessel's number of her type is called.
import { t } from "../../i18n/index.ts";

const EXACT = new Map([
  [30, "fishing"],
  [31, "towing"],
  [32, "towingLarge"],
  [33, "dredging"],
  [34, "diving"],
  [35, "military"],
  [36, "sailing"],
  [37, "pleasure"],
  [50, "pilot"],
  [51, "sar"],
  [52, "tug"],
  [53, "portTender"],
  [54, "antiPollution"],
  [55, "lawEnforcement"],
  [58, "medical"],
] as const);

/** By the tens. */
const GROUPS = new Map([
  [2, "wig"],
  [4, "highSpeed"],
  [6, "passenger"],
  [7, "cargo"],
  [8, "tanker"],
  [9, "other"],
] as const);

/** Null for a number without a meaning. */
export function aisTypeName(type: number | null): string | null {
  if (type === null) return null;
  const word = lookUp(EXACT, type) ?? lookUp(GROUPS, Math.floor(type / 10));
  return word ? t(`data.ais.type.${word}`) : null;
}

const lookUp = <Word>(words: ReadonlyMap<number, Word>, key: number): Word | undefined => words.get(key);
