// The user's marks as rows of the search.
import { t } from "../../../src/i18n/index.ts";
import type { Mark } from "../../../src/route/mark.ts";
import type { SearchSource } from "../../../src/search/searchItem.ts";
import { firstWordOf, searchWords } from "../../../src/search/searchWords.ts";

interface MarkSearch {
  readonly marks: () => readonly Mark[];
  readonly onChange: (hear: () => void) => () => void;
  readonly open: (id: string, back: () => void) => void;
}

/**
 * Keeps these keys apart from rows such as "place:…"; open cuts it off again, so that "mark:7"
 * opens "7".
 */
const KEY = "mark:";

/**
 * Holds no rows of its own: the marks are read at each call of items, so a renamed or deleted mark
 * needs no clearing here.
 */
export function markSource({ marks, onChange, open }: MarkSearch): SearchSource {
  return {
    id: "marks",
    items: ({ common }) =>
      marks().map(({ id, name, icon, lat, lon }) => {
        const title = name || t("marks.unnamed");
        const titleWords = searchWords(title);
        return {
          ...{ key: `${KEY}${id}`, kind: "mark", source: "yours", title },
          line: [t("searchRows.yourMark")],
          at: { lat, lon },
          words: [...titleWords, ...searchWords(t(`marks.icon.${icon}`))],
          ...{ importance: 0, cls: icon, drawn: true },
          firstWord: firstWordOf(titleWords, common),
        };
      }),
    onChange,
    open: ({ key }, back) => open(key.slice(KEY.length), back),
  };
}
