// The vessels on the chart as rows of the search: by name, call sign or number.
import type { AisTarget } from "../../../src/data/ais/aisTarget.ts";
import { aisTypeName } from "../../../src/data/ais/aisTypeName.ts";
import type { LatLon } from "../../../src/geo.ts";
import type { SearchSource } from "../../../src/search/searchItem.ts";
import { firstWordOf, searchWords } from "../../../src/search/searchWords.ts";

interface VesselSearch {
  /** Those heard now, where they are now. */
  readonly vessels: () => readonly (LatLon & { readonly target: AisTarget; readonly title: string })[];
  /** Another one is heard, or one no more. */
  readonly onChange: (hear: () => void) => () => void;
  readonly open: (mmsi: number, back: () => void) => void;
}

const KEY = "ais:";

export function vesselSource({ vessels, onChange, open }: VesselSearch): SearchSource {
  return {
    id: "vessels",
    items: ({ common }) =>
      vessels().map(({ target: { mmsi, callsign, type }, title, lat, lon }) => {
        const titleWords = searchWords(title);
        return {
          ...{ key: `${KEY}${mmsi}`, kind: "ais", source: "social", title, at: { lat, lon } },
          line: ["AIS", aisTypeName(type)].filter((part) => part !== null),
          words: [...titleWords, ...searchWords(callsign ?? ""), String(mmsi)],
          // Friends and their boats come first.
          ...{ importance: 2, cls: null, drawn: true },
          firstWord: firstWordOf(titleWords, common),
        };
      }),
    onChange,
    open: ({ key }, back) => open(Number(key.slice(KEY.length)), back),
  };
}
