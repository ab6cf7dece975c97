// The words along leading lines and on offshore areas.
import type { ExpressionSpecification, SymbolLayerSpecification } from "maplibre-gl";
import { MARK_ZOOMS } from "../../../src/chart/markTiles/markTileUrl.ts";
import { t } from "../../../src/i18n/index.ts";
import { PREFIXES } from "../features/markLayers.ts";
import { FEATURE_SOURCES } from "../features/markSources.ts";
import { shapeIs } from "../map/features.ts";
import { MAP_FONT } from "./mapFonts.ts";

/**
 * These serve as key of the source, name of the layer in the tiles and key of the id's prefix, so
 * they must match all three.
 */
const SIDES = ["osm", "official"] as const;

/** The map draws the lines and areas from the same tiles. */
export const areaLabelLayers = (): SymbolLayerSpecification[] =>
  SIDES.flatMap((side): SymbolLayerSpecification[] => {
    const from = { type: "symbol", source: FEATURE_SOURCES[side], "source-layer": side } as const;
    // The same source layer holds other kinds of features, so the class has to be tested as well
    // as the shape.
    const isOffshore: ExpressionSpecification = ["==", ["get", "cls"], "offshore_area"];
    // The words are fixed in the language of the moment of the call. That is why the layers come
    // from a function: NameLayers calls it again after a change of language and copies the new
    // text-field by layer id, so ids must stay the same from call to call.
    const kind: ExpressionSpecification = [
      "case",
      ["==", ["get", "cat"], "wind_farm"],
      t("map.enc.windFarm"),
      t("map.enc.offshoreArea"),
    ];
    // Offsets are in sizes of the font: -0.7 at 10.5 px lifts the words about 7 px off their line.
    // An area without a name gets the word for its kind.
    return [
      {
        ...from,
        id: `${PREFIXES[side]}-navline-label`,
        minzoom: MARK_ZOOMS.bearings,
        filter: ["has", "along"],
        layout: {
          "text-field": ["get", "along"],
          "text-font": [MAP_FONT],
          "text-size": 10.5,
          "symbol-placement": "line",
          "symbol-spacing": 320,
          "text-keep-upright": true,
          "text-offset": [0, -0.7],
        },
        paint: { "text-halo-width": 1.4 },
      },
      {
        ...from,
        id: `${PREFIXES[side]}-area-label`,
        minzoom: 11,
        filter: ["all", shapeIs("Polygon"), isOffshore],
        layout: {
          "text-field": ["coalesce", ["get", "name"], kind],
          "text-font": [MAP_FONT],
          "text-size": 11,
          "text-anchor": "top",
          "text-offset": [0, 1.5],
          "text-padding": 2,
        },
        paint: { "text-halo-width": 1.4 },
      },
    ];
  });
