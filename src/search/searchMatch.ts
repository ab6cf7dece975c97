// Which things match the words typed, which of them are the same, and in which order they come.
import { DEG, distanceM, EARTH_RADIUS_M, type LatLon } from "../geo.ts";
import { M_PER_NM } from "../units.ts";
import type { SearchItem, SearchOrigin, SearchQuery } from "./searchItem.ts";
import { searchWords } from "./searchWords.ts";
import { type MatchLevel, type Searchable, WordIndex } from "./wordIndex.ts";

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
/** Farther than anything on the globe, and where things without a position count as being. */
const NOWHERE_M = 2e7;
/** Less than a degree of latitude measures anywhere. */
const M_PER_DEGREE = 110_000;
const SOURCE_RANK: Readonly<Record<SearchOrigin, number>> = { yours: 0, places: 1, social: 2, names: 3 };

/** What is worked out once for a list that is searched at every key. */
interface Searched {
  readonly positions: readonly SearchItem[];
  readonly words: WordIndex;
  /** For each item its place on the globe as three lengths from the middle of the earth: they need no angles later. */
  readonly globe: Float64Array;
  readonly lats: Float64Array;
  /** By source and importance. */
  readonly ranks: Float64Array;
}

/** Those that match, as lists beside each other: thousands match a short word, and few of them are ever looked at. */
interface Matching {
  readonly items: SearchItem[];
  readonly lats: number[];
  /** The place in the results, the least first: everything that counts, the distance last, in one number. */
  readonly orders: number[];
}

const knownLists = new WeakMap<readonly SearchItem[], Searched>();

function searched(items: readonly SearchItem[]): Searched {
  const known = knownLists.get(items);
  if (known) return known;
  const globe = new Float64Array(3 * items.length);
  const lats = new Float64Array(items.length);
  const ranks = new Float64Array(items.length);
  for (const [i, { at, source, importance }] of items.entries()) {
    globe.set(onGlobe(at), 3 * i);
    lats[i] = at?.lat ?? Number.NaN;
    ranks[i] = SOURCE_RANK[source] * MAX_IMPORTANCE + importance;
  }
  const positions = items.filter(({ kind }) => kind === "position");
  const list = { positions, words: new WordIndex(items), globe, lats, ranks };
  knownLists.set(items, list);
  return list;
}

function onGlobe(at: LatLon | null): readonly [x: number, y: number, z: number] {
  if (!at) return [Number.NaN, Number.NaN, Number.NaN];
  const [lat, lon] = [at.lat * DEG, at.lon * DEG];
  const fromAxis = EARTH_RADIUS_M * Math.cos(lat);
  return [fromAxis * Math.cos(lon), fromAxis * Math.sin(lon), EARTH_RADIUS_M * Math.sin(lat)];
}

export function matchSearchItem(
  item: Searchable,
  { words, common }: Pick<SearchQuery, "words" | "common">,
): MatchLevel | null {
  const levels: MatchLevel[] = [];
  new WordIndex([item]).match(words, common, (_, level) => levels.push(level));
  return levels[0] ?? null;
}

/** All items of the lists that match. */
function matchesIn(lists: readonly (readonly SearchItem[])[], { words, common, here }: SearchQuery): Matching {
  const matching: Matching = { items: [], lats: [], orders: [] };
  const [x, y, z] = onGlobe(here);
  for (const items of lists) {
    const { globe, lats, ranks, words: index } = searched(items);
    index.match(words, common, (i, level) => {
      const item = items[i];
      if (!item) return;
      const dx = (globe[3 * i] ?? 0) - x;
      const dy = (globe[3 * i + 1] ?? 0) - y;
      const dz = (globe[3 * i + 2] ?? 0) - z;
      // Straight through the earth: the same order as over it, and hardly less.
      const metres = Math.sqrt(dx * dx + dy * dy + dz * dz);
      const steps = (level === "slip" ? 3 : 0) + distanceStep(metres);
      const rank = (steps * 2 + (level === "starts" ? 0 : 1)) * 4 * MAX_IMPORTANCE + (ranks[i] ?? 0);
      matching.items.push(item);
      matching.lats.push(lats[i] ?? Number.NaN);
      matching.orders.push(rank * NOWHERE_M + (metres < NOWHERE_M ? metres : NOWHERE_M - 1));
    });
  }
  return matching;
}

/** What has no place, such as a track, is wherever the user is. */
const distanceStep = (metres: number): number => (metres > VOYAGE_M ? 2 : metres > DAY_M ? 1 : 0);

/** The places in `matching` of the best ones, in their order: only these are sorted. */
function bestOf({ orders }: Matching, count: number): readonly number[] {
  const last = orders.length > count ? (Float64Array.from(orders).sort()[count] ?? 0) : Number.POSITIVE_INFINITY;
  const best: number[] = [];
  for (const [i, order] of orders.entries()) if (order <= last) best.push(i);
  return best.sort((a, b) => (orders[a] ?? 0) - (orders[b] ?? 0));
}

/** The first rows, without the charted names that repeat an own mark, a place or a nearer name. */
function dropNearDuplicates(best: readonly number[], matching: Matching): readonly SearchItem[] {
  const { items } = matching;
  const judged = new Map<number, boolean>();
  const repeats = (i: number): boolean => {
    const known = judged.get(i);
    if (known !== undefined) return known;
    const isRepeated = around(i, matching).some(
      (other) => isSamePlace(items[i], items[other]) || (isNearerName(i, other, matching) && !repeats(other)),
    );
    judged.set(i, isRepeated);
    return isRepeated;
  };
  const rows: SearchItem[] = [];
  for (const i of best) {
    const item = items[i];
    if (rows.length >= MAX_ROWS) break;
    if (item && (item.source !== "names" || !repeats(i))) rows.push(item);
  }
  return rows;
}

/** What else may be the same. */
function around(i: number, { items, lats }: Matching): readonly number[] {
  const at = items[i]?.at;
  const near: number[] = [];
  if (!at) return near;
  for (const [other, lat] of lats.entries()) {
    if (Math.abs(lat - at.lat) * M_PER_DEGREE > SAME_NAME_M || other === i) continue;
    const otherAt = items[other]?.at;
    if (otherAt && distanceM(at, otherAt) <= SAME_NAME_M) near.push(other);
  }
  return near;
}

function isSamePlace(name: SearchItem | undefined, other: SearchItem | undefined): boolean {
  if (!name?.at || !other?.at || name.firstWord === null || name.firstWord !== other.firstWord) return false;
  const isPlace = other.source === "places" || (other.source === "yours" && other.kind === "mark");
  return isPlace && distanceM(name.at, other.at) <= SAME_AS_PLACE_M;
}

/** Of two at one spot the first counts as nearer. */
function isNearerName(i: number, other: number, { items, orders }: Matching): boolean {
  const [name, same] = [items[i], items[other]];
  if (!name || same?.source !== "names" || same.cls !== name.cls) return false;
  const nearerM = ((orders[i] ?? 0) % NOWHERE_M) - ((orders[other] ?? 0) % NOWHERE_M);
  return (nearerM > 0 || (nearerM === 0 && other < i)) && plainTitle(same) === plainTitle(name);
}

const plainTitle = ({ title }: SearchItem): string => searchWords(title).join(" ");

/** The rows to show, the best first. A source that has thousands gives the same list at every key. */
export function rankSearchItems(lists: readonly (readonly SearchItem[])[], query: SearchQuery): readonly SearchItem[] {
  const positions = lists.flatMap((items) => searched(items).positions);
  if (query.text.trim().length < LEAST_LETTERS || query.words.length === 0) return positions;
  const matching = matchesIn(lists, query);
  for (let count = SORTED_FIRST; ; count *= 8) {
    const best = bestOf(matching, count);
    const rows = dropNearDuplicates(best, matching);
    if (rows.length >= MAX_ROWS || best.length === matching.items.length) return [...positions, ...rows];
  }
}
