// Which things match the words typed, which of them are the same, and in which order they come.
import { distanceM, type LatLon } from "../geo.ts";
import { M_PER_NM } from "../units.ts";
import type { SearchItem, SearchOrigin, SearchQuery } from "./searchItem.ts";
import { nearMiss, searchWords } from "./searchWords.ts";

/** Best first: the title starts with the words, it or something else about the item has them, or nearly so. */
export type MatchLevel = "starts" | "word" | "slip";

const MAX_ROWS = 40;
/** Some of them repeat others. */
const SORTED_FIRST = 4 * MAX_ROWS;
const LEAST_LETTERS = 2;
/** A charted name so near to an own mark or a place of the same name is that place. */
const SAME_AS_PLACE_M = 1000;
/** The chart may hold a name twice, at the ends of a bay. */
const SAME_NAME_M = 2000;
/** What lies in reach of a day comes before what lies in reach of a voyage. */
const DAY_M = 50 * M_PER_NM;
const VOYAGE_M = 500 * M_PER_NM;
const MAX_IMPORTANCE = 1e6;
/** Less than a degree of latitude measures anywhere. */
const M_PER_DEGREE = 110_000;
const SOURCE_RANK: Readonly<Record<SearchOrigin, number>> = { yours: 0, places: 1, social: 2, names: 3 };

type Matched = Pick<SearchItem, "title" | "words">;

interface TitleWords {
  readonly words: readonly string[];
  readonly joined: string;
}

function titleOf({ title }: Matched): TitleWords {
  const words = searchWords(title);
  return { words, joined: words.join(" ") };
}

/** What is worked out once for a list that is searched at every key. */
interface Searched {
  readonly positions: readonly SearchItem[];
  /** For each item a bit for every letter with which one of its words begins, and for the letters that follow. */
  readonly initials: Int32Array;
  readonly seconds: Int32Array;
  /** Of those that matched before: a short word matches thousands. */
  readonly titles: (TitleWords | undefined)[];
}

const knownLists = new WeakMap<readonly SearchItem[], Searched>();

const letterBit = (word: string, at: number): number => 1 << (word.charCodeAt(at) & 31);

function searched(items: readonly SearchItem[]): Searched {
  const known = knownLists.get(items);
  if (known) return known;
  const lettersAt =
    (at: number) =>
    ({ kind, words }: SearchItem) =>
      kind === "position" ? 0 : words.reduce((bits, word) => bits | letterBit(word, at), 0);
  const list = {
    positions: items.filter(({ kind }) => kind === "position"),
    initials: Int32Array.from(items, lettersAt(0)),
    seconds: Int32Array.from(items, lettersAt(1)),
    titles: items.map(() => undefined),
  };
  knownLists.set(items, list);
  return list;
}

export function matchSearchItem(
  item: Matched,
  query: Pick<SearchQuery, "words" | "common">,
  title = titleOf(item),
): MatchLevel | null {
  const typed = query.words;
  if (typed.length === 0) return null;
  const { words } = item;
  let isSlip = false;
  for (const one of typed) {
    if (words.some((word) => word.startsWith(one))) continue;
    if (!words.some((word) => nearMiss(one, word))) return null;
    isSlip = true;
  }
  if (isSlip) return "slip";
  return titleStarts(title, typed.join(" "), query.common) ? "starts" : "word";
}

/** "bay" and "west" both start "Bay of West": common words may be left out. */
function titleStarts({ words, joined }: TitleWords, typed: string, common: ReadonlySet<string>): boolean {
  let at = 0;
  for (const word of words) {
    if (joined.startsWith(typed, at)) return true;
    if (!common.has(word)) return false;
    at += word.length + 1;
  }
  return false;
}

/** An item that matches, with all that its place in the list depends on worked out once. */
interface Found {
  readonly item: SearchItem;
  /** In plain words. */
  readonly title: string;
  /** Infinite without a position. */
  readonly metres: number;
  /** Everything but the distance, as one number: thousands are sorted at each key. */
  readonly order: number;
}

const found = (item: SearchItem, { joined: title }: TitleWords, here: LatLon, level: MatchLevel): Found => {
  const metres = item.at ? distanceM(here, item.at) : Number.POSITIVE_INFINITY;
  const slip = level === "slip" ? 1 : 0;
  const ranks = (slip * 3 + distanceStep(item, metres)) * 2 + (level === "starts" ? 0 : 1);
  return { item, title, metres, order: (ranks * 4 + SOURCE_RANK[item.source]) * MAX_IMPORTANCE + item.importance };
};

/** What has no place, such as a track, is wherever the user is. */
function distanceStep({ at }: SearchItem, metres: number): number {
  if (!at || metres <= DAY_M) return 0;
  return metres <= VOYAGE_M ? 1 : 2;
}

/**
 * The first rows, without the charted names that repeat an own mark, a place or a nearer name. Only names that come so
 * far are looked at: thousands match a short word.
 */
function dropNearDuplicates(best: readonly Found[], all: readonly Found[], limit: number): readonly SearchItem[] {
  const anchors = new Map<string, LatLon[]>();
  for (const { item } of all) {
    const { at, firstWord, source, kind } = item;
    const isAnchor = source === "places" || (source === "yours" && kind === "mark");
    if (at && firstWord !== null && isAnchor) noteUnder(anchors, firstWord, at);
  }
  const repeated = new Map<string, ReadonlySet<Found>>();
  const rows: SearchItem[] = [];
  for (const one of best) {
    if (rows.length >= limit) break;
    if (one.item.source === "names") {
      const key = `${one.title}\t${one.item.cls}`;
      const dropped = repeated.get(key) ?? repeatedNames(all.filter(isNamedAs(one)), anchors);
      repeated.set(key, dropped);
      if (dropped.has(one)) continue;
    }
    rows.push(one.item);
  }
  return rows;
}

const isNamedAs =
  ({ title, item: { cls } }: Found) =>
  (other: Found): boolean =>
    other.title === title && other.item.cls === cls && other.item.source === "names";

/** Of charted names that are all the same. */
function repeatedNames(names: readonly Found[], anchors: ReadonlyMap<string, readonly LatLon[]>): ReadonlySet<Found> {
  const kept: LatLon[] = [];
  const dropped = new Set<Found>();
  for (const one of [...names].sort(byMetres)) {
    const { at, firstWord } = one.item;
    if (!at) continue;
    const places = firstWord === null ? undefined : anchors.get(firstWord);
    if (isNear(at, places, SAME_AS_PLACE_M) || isNear(at, kept, SAME_NAME_M)) dropped.add(one);
    else kept.push(at);
  }
  return dropped;
}

function noteUnder<Item>(groups: Map<string, Item[]>, key: string, item: Item): void {
  const group = groups.get(key);
  if (group) group.push(item);
  else groups.set(key, [item]);
}

/** Most are told apart by their latitude, without an angle worked out. */
const isNear = (at: LatLon, places: readonly LatLon[] | undefined, metres: number): boolean =>
  places?.some((place) => Math.abs(place.lat - at.lat) * M_PER_DEGREE <= metres && distanceM(place, at) <= metres) ??
  false;

/** Two without a position are equally far. */
const byMetres = (a: Found, b: Found): number => (a.metres === b.metres ? 0 : a.metres - b.metres);

/** The items of which some word may be meant by each typed one. The first two letters may be swapped. */
function candidates({ initials, seconds }: Searched, typed: readonly string[]): readonly number[] {
  const ones = typed.map((word) => letterBit(word, 0));
  const twos = typed.map((word) => letterBit(word, 1));
  const at: number[] = [];
  for (let i = 0; i < initials.length; i += 1) {
    const initial = initials[i] ?? 0;
    const second = seconds[i] ?? 0;
    let isPossible = true;
    for (let w = 0; isPossible && w < ones.length; w += 1) {
      const one = ones[w] ?? 0;
      isPossible = (initial & one) !== 0 || ((initial & (twos[w] ?? 0)) !== 0 && (second & one) !== 0);
    }
    if (isPossible) at.push(i);
  }
  return at;
}

/** The best ones in their order: of thousands that match a short word only these are sorted. */
function bestOf(matching: readonly Found[], count: number): readonly Found[] {
  const last = matching.length > count ? Float64Array.from(matching, ({ order }) => order).sort()[count] : undefined;
  const best = matching.filter(({ order }) => last === undefined || order <= last);
  return best.sort((a, b) => a.order - b.order || byMetres(a, b));
}

/** All items of a list that match. */
function matchesIn(items: readonly SearchItem[], query: SearchQuery): readonly Found[] {
  const list = searched(items);
  return candidates(list, query.words).flatMap((i) => {
    const item = items[i];
    if (!item) return [];
    const title = list.titles[i] ?? titleOf(item);
    list.titles[i] = title;
    const level = matchSearchItem(item, query, title);
    return level ? found(item, title, query.here, level) : [];
  });
}

/** The rows to show, the best first. A source that has thousands gives the same list at every key. */
export function rankSearchItems(lists: readonly (readonly SearchItem[])[], query: SearchQuery): readonly SearchItem[] {
  const positions = lists.flatMap((items) => searched(items).positions);
  if (query.text.trim().length < LEAST_LETTERS || query.words.length === 0) return positions;
  const matching = lists.flatMap((items) => matchesIn(items, query));
  for (let count = SORTED_FIRST; ; count *= 8) {
    const best = bestOf(matching, count);
    const rows = dropNearDuplicates(best, matching, MAX_ROWS);
    if (rows.length >= MAX_ROWS || best.length === matching.length) return [...positions, ...rows];
  }
}
