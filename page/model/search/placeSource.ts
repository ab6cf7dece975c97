// The places of sailors as rows of the search.
import { t } from "../../../src/i18n/index.ts";
import { kindLabel, PLACE_KINDS, type PlaceKind } from "../../../src/places/placeKinds.ts";
import type { ShownPlace } from "../../../src/places/shownPlace.ts";
import type { SearchItem, SearchSource } from "../../../src/search/searchItem.ts";
import { firstWordOf, searchWords } from "../../../src/search/searchWords.ts";

interface PlaceSearch {
  /** The same list until a place changes. */
  readonly places: () => readonly ShownPlace[];
  /**
   * Null for an id that is not known; resolve passes that on.
   */
  readonly find: (id: string) => ShownPlace | null;
  readonly load: () => void;
  readonly onChange: (hear: () => void) => () => void;
  /** The kinds that the chart shows. */
  readonly drawnKinds: () => readonly PlaceKind[];
  readonly open: (id: string, back: () => void) => void;
}

/**
 * The rows with what they were made from: if the list or the key differs, they are made again.
 */
interface Listed {
  readonly places: readonly ShownPlace[];
  readonly key: string;
  readonly items: readonly SearchItem[];
}

const KEY = "place:";

export function placeSource({ places, find, load, onChange, drawnKinds, open }: PlaceSearch): SearchSource {
  // Made once, not at every key: there may be thousands.
  let listed: Listed | null = null;
  return {
    id: "places",
    opened: load,
    items: ({ common }) => {
      const [now, kinds] = [places(), drawnKinds()];
      // Whatever changes the rows though the places stay the same: the common words, told by their
      // number, the kinds drawn, and the language, told by one translated label.
      const key = `${common.size} ${kinds.join()} ${t("places.kind.harbour")}`;
      // The list is compared by identity, so a change to a place shows only if places() then gives
      // a new array.
      if (listed?.places !== now || listed.key !== key) {
        listed = { places: now, key, items: now.map((place) => itemOf(place, common, kinds)) };
      }
      return listed.items;
    },
    onChange,
    // Makes one row from its key alone, without the list: "place:12" finds "12". A key of another
    // source gives null, as does a place that is gone.
    resolve: ({ key }, { common }) => {
      const place = key.startsWith(KEY) ? find(key.slice(KEY.length)) : null;
      return place && itemOf(place, common, drawnKinds());
    },
    open: ({ key }, back) => open(key.slice(KEY.length), back),
  };
}

function itemOf(place: ShownPlace, common: ReadonlySet<string>, drawnKinds: readonly PlaceKind[]): SearchItem {
  const { id, name, kind, area, lat, lon } = place;
  const label = t(kindLabel(kind));
  // Kept apart from the words of area and label, which also find the place, because the first word
  // must come from the name alone.
  const words = searchWords(name);
  return {
    key: `${KEY}${id}`,
    kind: "place",
    source: "places",
    title: name,
    line: area ? [label, area] : [label],
    at: { lat, lon },
    words: [...words, ...searchWords(area ?? ""), ...searchWords(label)],
    // Where a boat can lie comes before a shop of the same name.
    importance: PLACE_KINDS.indexOf(kind),
    cls: kind,
    firstWord: firstWordOf(words, common),
    drawn: drawnKinds.includes(kind),
  };
}
