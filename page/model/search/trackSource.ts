// The account's tracks as rows of the search.
import { t } from "../../../src/i18n/index.ts";
import type { SearchItem, SearchQuery, SearchSource } from "../../../src/search/searchItem.ts";
import { firstWordOf, searchWords } from "../../../src/search/searchWords.ts";
import type { ListedTrack } from "../../../src/track/tripRecord.ts";

interface TrackSearch {
  readonly tracks: () => readonly ListedTrack[];
  readonly title: (track: ListedTrack) => string;
  /** What stands under the title. */
  readonly line: (track: ListedTrack) => string;
  readonly onChange: (hear: () => void) => () => void;
  readonly open: (id: string, back: () => void) => void;
}

const KEY = "track:";

export function trackSource({ tracks, title, line, onChange, open }: TrackSearch): SearchSource {
  const itemOf = (track: ListedTrack, { common }: SearchQuery): SearchItem => {
    const words = searchWords(title(track));
    return {
      ...{ key: `${KEY}${track.id}`, kind: "track", source: "yours", title: title(track) },
      line: [t("searchRows.track"), line(track)],
      at: null,
      words: [...words, ...searchWords(t("searchRows.track"))],
      ...{ importance: 0, cls: null, firstWord: firstWordOf(words, common), drawn: false },
    };
  };
  return {
    id: "tracks",
    items: (query) => tracks().map((track) => itemOf(track, query)),
    onChange,
    open: ({ key }, back) => open(key.slice(KEY.length), back),
  };
}
