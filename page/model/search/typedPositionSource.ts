// A typed position as a row of the search.
import type { LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import { positionTexts } from "../../../src/positionText.ts";
import type { SearchItem, SearchSource } from "../../../src/search/searchItem.ts";
import { parsePosition } from "../../../src/search/typedPosition.ts";

/**
 * The key is made of the coordinates, so the same position has the same key however it was typed.
 */
const positionItem = (at: LatLon): SearchItem => ({
  key: `position:${at.lat},${at.lon}`,
  kind: "position",
  source: "yours",
  // A line breaks between latitude and longitude alone.
  title: positionTexts(at)
    .map((text) => text.replaceAll(" ", "\u00a0"))
    .join(" "),
  line: [t("searchRows.position")],
  at,
  words: [],
  importance: 0,
  cls: null,
  firstWord: null,
  drawn: false,
});

export const typedPositionSource: SearchSource = {
  id: "position",
  // Text that only resembles a position gives no row, just like text that is none.
  items({ text }) {
    const at = parsePosition(text);
    return at === null || at === "looks-like" ? [] : [positionItem(at)];
  },
  // A picked position is built again from its coordinates, which words it in the present language.
  // Other kinds give null, so the next source is tried.
  resolve: ({ kind, at }) => (kind === "position" ? at && positionItem(at) : null),
};
