// The account's tracks as rows of the search.
import { t } from "../../../src/i18n/index.ts";
import type { SearchItem, SearchQuery, SearchSource } from "../../../src/search/searchItem.ts";
import { firstWordOf, searchWords } from "../../../src/search/searchWords.ts";
import type { ListedTrack } from "../../../src/track/tripRecord.ts";

interface TrackSearch {
  readonly tracks: () => readonly ListedTrack[];
  readonly title: (track: ListedTrack) => string;
  /** In words: a track with a name is found by its days too. */
  readonly when: (track: ListedTrack) => string;
  /** What stands under the title. */
  readonly line: (track: ListedTrack) => string;
  readonly onChange: (hear: () => void) => () => void;
  readonly open: (id: string, back: () => void) => void;
}

const KEY = "track:";
const MINUTE_MS = 60_000;

export function trackSource({ tracks, title, when, line, onChange, open }: TrackSearch): SearchSource {
  const itemOf = (track: ListedTrack, { common }: SearchQuery): SearchItem => {
    const words = searchWords(title(track));
    return {
      ...{ key: `${KEY}${track.id}`, kind: "track", source: "yours", title: title(track) },
      line: [t("searchRows.track"), line(track)],
      at: null,
      words: [...words, ...searchWords(when(track)), ...searchWords(t("searchRows.track"))],
      ...{ importance: 0, cls: null, firstWord: firstWordOf(words, common), drawn: false },
    };
  };
  // Years of tracks take longer to word than a key may. One that goes on is told to the minute.
  let listed: { readonly minute: number; readonly items: readonly SearchItem[] } | null = null;
  return {
    id: "tracks",
    opened: () => {
      listed = null;
    },
    items: (query) => {
      const minute = Math.floor(Date.now() / MINUTE_MS);
      if (listed?.minute !== minute) listed = { minute, items: tracks().map((track) => itemOf(track, query)) };
      return listed.items;
    },
    onChange: (hear) =>
      onChange(() => {
        listed = null;
        hear();
      }),
    open: ({ key }, back) => open(key.slice(KEY.length), back),
  };
}
