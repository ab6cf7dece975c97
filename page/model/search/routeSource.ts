// The user's plans as rows of the search.
import { distanceM, type LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import type { Plan } from "../../../src/route/planRecord.ts";
import type { SearchItem, SearchQuery, SearchSource } from "../../../src/search/searchItem.ts";
import { firstWordOf, searchWords } from "../../../src/search/searchWords.ts";

interface RouteSearch {
  readonly plans: () => readonly Plan[];
  readonly onChange: (hear: () => void) => () => void;
  readonly open: (id: string, back: () => void) => void;
}

const KEY = "route:";

/**
 * Every row is rebuilt from the current plans at each query, so a renamed or deleted plan needs no
 * clearing of a stored list.
 */
export function routeSource({ plans, onChange, open }: RouteSearch): SearchSource {
  return {
    id: "routes",
    items: (query) => plans().map((plan) => routeItem(plan, query)),
    onChange,
    // The key is the prefix followed by the plan's id, so "route:p" opens plan "p".
    open: ({ key }, back) => open(key.slice(KEY.length), back),
  };
}

function routeItem({ id, name, graph: { stops } }: Plan, { common, here }: SearchQuery): SearchItem {
  // An empty name falls back to a translated title before the words are taken, so such a plan is
  // found by the title that its row shows.
  const title = name || t("plans.unnamedPlan");
  const titleWords = searchWords(title);
  // Stops add words to search by, but stay out of titleWords, so the first word comes from the
  // title alone.
  const stopWords = stops.flatMap((stop) => searchWords(stop.name ?? ""));
  return {
    key: `${KEY}${id}`,
    kind: "route",
    source: "yours",
    title,
    line: [t("searchRows.route"), t("searchRows.stops", { n: stops.length })],
    at: nearest(stops, here),
    words: [...titleWords, ...stopWords, ...searchWords(t("searchRows.route"))],
    importance: 0,
    cls: null,
    firstWord: firstWordOf(titleWords, common),
    drawn: false,
  };
}

/**
 * Without stops the result is null. When two are equally far, the earlier stays, because an equal
 * distance is skipped.
 */
function nearest(stops: readonly LatLon[], here: LatLon): LatLon | null {
  let found: LatLon | null = null;
  let leastM = Number.POSITIVE_INFINITY;
  for (const { lat, lon } of stops) {
    const metres = distanceM(here, { lat, lon });
    if (metres >= leastM) continue;
    leastM = metres;
    found = { lat, lon };
  }
  return found;
}
