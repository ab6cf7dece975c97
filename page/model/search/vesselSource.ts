// The vessels on the chart as rows of the search: by name, call sign or number.
import type { AisTarget } from "../../../src/data/ais/aisTarget.ts";
import { aisTypeName } from "../../../src/data/ais/aisTypeName.ts";
import type { LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import type { SearchSource } from "../../../src/search/searchItem.ts";
import { firstWordOf, searchWords } from "../../../src/search/searchWords.ts";

interface VesselSearch {
  /** Those heard now, where they are now. */
  readonly vessels: () => readonly (LatLon & { readonly target: AisTarget; readonly title: string })[];
  readonly open: (mmsi: number, back: () => void) => void;
}

const KEY = "ais:";

export function vesselSource({ vessels, open }: VesselSearch): SearchSource {
  return {
    id: "vessels",
    items: ({ common }) =>
      vessels().map(({ target: { mmsi, callsign, type }, title, lat, lon }) => {
        const titleWords = searchWords(title);
        return {
          ...{ key: `${KEY}${mmsi}`, kind: "ais", source: "social", title, at: { lat, lon } },
          line: [aisTypeName(type) ?? t("searchRows.vessel")],
          words: [...titleWords, ...searchWords(callsign ?? ""), String(mmsi)],
          ...{ importance: 0, cls: null, drawn: true },
          firstWord: firstWordOf(titleWords, common),
        };
      }),
    open: ({ key }, back) => open(Number(key.slice(KEY.length)), back),
  };
}
