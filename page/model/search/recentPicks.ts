// What was picked in the search lately, kept on this device for whoever picked it.
import { parsePlace } from "../../../src/geo.ts";
import { asText, isRecord, isTextList, recordsOf } from "../../../src/json.ts";
import { isFiniteNumber } from "../../../src/numbers.ts";
import type { SearchItem } from "../../../src/search/searchItem.ts";
import type { AccountCopy } from "../../platform/accountCopy.ts";

const MAX_PICKS = 8;

/**
 * Rows are checked against these two lists when read. A kind or source that is missing here can be
 * saved, but its picks are dropped on the next reading.
 */
const KINDS = ["name", "position", "place", "mark", "route", "track", "person", "boat", "ais"] as const;
const ORIGINS = ["yours", "places", "social", "names"] as const;

/**
 * Holds no rows itself: each use reads and checks the stored copy, so a change to that copy shows
 * at once.
 */
export class RecentPicks {
  private readonly copy: AccountCopy;

  constructor(copy: AccountCopy) {
    this.copy = copy;
  }

  /** As they were picked, the newest first. */
  get items(): readonly SearchItem[] {
    return recordsOf(this.copy.load()).flatMap((row) => itemOf(row) ?? []);
  }

  add(item: SearchItem): void {
    // A pick made again moves to the front and is not listed twice. With eight others held, the
    // oldest falls out. Rows that no longer pass the check are gone from the copy after this save.
    const others = this.items.filter(({ key }) => key !== item.key);
    this.copy.save([item, ...others].slice(0, MAX_PICKS));
  }

  clear(): void {
    this.copy.forget();
  }
}

/**
 * The stored copy may hold anything, so each field is checked, and a row that fails is left out
 * without harm to the others.
 */
function itemOf(row: unknown): SearchItem | null {
  if (!isRecord(row)) return null;
  const { key, title, line, words, importance } = row;
  const kind = KINDS.find((one) => one === row.kind);
  const source = ORIGINS.find((one) => one === row.source);
  const at = parsePlace(row.at) ?? null;
  if (!kind || !source || typeof key !== "string" || typeof title !== "string") return null;
  if (!isTextList(line) || !isTextList(words) || !isFiniteNumber(importance)) return null;
  // These have nothing but their place.
  if (!at && (kind === "name" || kind === "position")) return null;
  const [cls, firstWord] = [asText(row.cls), asText(row.firstWord)];
  // drawn is not taken from the copy: what the chart showed at the time of the pick says nothing
  // about now.
  return { key, kind, source, title, line, at, words, importance, cls, firstWord, drawn: false };
}
