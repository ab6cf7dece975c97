// A charted name as a row of the search.

import { type MessageKey, t } from "../i18n/index.ts";
import { round } from "../numbers.ts";
import type { NamesRow } from "./namesIndex.ts";
import type { SearchItem } from "./searchItem.ts";
import { firstWordOf, searchWords } from "./searchWords.ts";

type KindKey = Extract<MessageKey, `searchRows.kind.${string}`>;

/** What the chart calls its kinds of names, without blanks and marks between the words. */
const KINDS: ReadonlyMap<string, KindKey> = new Map([
  ["island", "searchRows.kind.island"],
  ["islandgroup", "searchRows.kind.islandGroup"],
  ["cape", "searchRows.kind.cape"],
  ["peninsula", "searchRows.kind.peninsula"],
  ["beach", "searchRows.kind.beach"],
  ["bay", "searchRows.kind.bay"],
  ["gulf", "searchRows.kind.gulf"],
  ["strait", "searchRows.kind.strait"],
  ["channel", "searchRows.kind.channel"],
  ["sound", "searchRows.kind.sound"],
  ["lagoon", "searchRows.kind.lagoon"],
  ["reef", "searchRows.kind.reef"],
  ["shoal", "searchRows.kind.shoal"],
  ["anchorage", "searchRows.kind.anchorage"],
  ["harbour", "searchRows.kind.harbour"],
  ["sea", "searchRows.kind.sea"],
  ["ocean", "searchRows.kind.ocean"],
  ["fjord", "searchRows.kind.fjord"],
  ["marina", "searchRows.kind.marina"],
  ["city", "searchRows.kind.city"],
  ["town", "searchRows.kind.town"],
  ["village", "searchRows.kind.village"],
]);

export const kindWord = (cls: string): string =>
  t(KINDS.get(cls.toLowerCase().replace(/[^a-z]/g, "")) ?? "searchRows.kind.place");

/** `byKind`: it is found by the word of its kind too, so that "bay" lists the bays. */
export function nameItem(
  { name, cls, rank, lon, lat }: Omit<NamesRow, "cc">,
  common: ReadonlySet<string>,
  byKind = false,
): SearchItem {
  const kind = kindWord(cls);
  const words = searchWords(name);
  return {
    // The same name has the same key from either source.
    key: `name:${cls}:${round(lat, 4)},${round(lon, 4)}:${name}`,
    kind: "name",
    source: "names",
    title: name,
    line: [kind],
    at: { lat, lon },
    words: byKind ? [...words, ...searchWords(kind)] : words,
    importance: rank,
    cls,
    firstWord: firstWordOf(words, common),
    drawn: false,
  };
}
