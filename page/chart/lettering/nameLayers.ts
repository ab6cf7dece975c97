// The words on the chart: names of places, engraved or in the map's own letters, and what marks are and show.
import type {
  ExpressionSpecification,
  FilterSpecification,
  Map as MapRenderer,
  SymbolLayerSpecification,
  VectorTileSource,
} from "maplibre-gl";
import { offsetPx } from "../../../src/chart/labels/labelOffset.ts";
import { LETTERING_PREFIX, letteringImageName } from "../../../src/chart/lettering/letteringImage.ts";
import { MARK_ZOOMS, servedNamesSource, servedNamesUrl } from "../../../src/chart/markTiles/markTileUrl.ts";
import { isFiniteNumber } from "../../../src/numbers.ts";
import type { Theme } from "../../../src/settings/themeRecord.ts";
import { reworded } from "../../elements/view.ts";
import { IS_OFFICIAL } from "../features/markLayers.ts";
import type { ChartGroup, ChartHost, ChartLook } from "../map/chartHost.ts";
import { setPaint } from "../map/chartPalette.ts";
import { project } from "../map/project.ts";
import { areaLabelLayers } from "./areaLabels.ts";
import { type DrawPicture, LetteringPictures } from "./letteringPictures.ts";
import { MAP_FONT, MAP_FONT_ITALIC, mapFonts } from "./mapFonts.ts";
import { nameColours, textColours } from "./nameColours.ts";

/** What the names' tiles depend on. */
export interface NamedCharts {
  /** Another one where the tiles must be read anew. */
  readonly edition: string | number;
  /** Official charts whose soundings names keep clear of: all where null. */
  readonly regions: readonly string[] | null;
  readonly shallowM: number;
}

const LAYERS = ["names", "lettering", "mark-labels"] as const;
type NamesLayer = (typeof LAYERS)[number];
export const LETTERING_SOURCE = "place-lettering";
const SOURCES: Readonly<Record<NamesLayer, string>> = {
  names: "place-names",
  lettering: LETTERING_SOURCE,
  "mark-labels": "mark-labels",
};
const SOURCE_LAYER = "names";

/** The last one takes all ranks from its own on. */
const RANKS = [0, 1, 2, 3];
const nameLayer = (rank: number): string => `names-r${rank}`;
const LETTERING = "lettering";
export const MARK_LABELS = "feat-osm-mark-label";
const HAS_LABEL: FilterSpecification = ["has", "_lbl"];

/** Two numbers as one offset: between the corners of a square that holds them all. */
function offsetUpTo(far: number, sign: 1 | -1 = 1): ExpressionSpecification {
  const [across, down] = ["_dx", "_dy"].map((name) => ["coalesce", ["get", name], 0]);
  const along = (by: unknown, at: (step: number) => unknown) => [
    ...["interpolate", ["linear"], by],
    ...[-far, far].flatMap((step) => [step, at(step)]),
  ];
  return along(down, (dy) =>
    along(across, (dx) => ["literal", [sign * dx, sign * dy]]),
  ) as unknown as ExpressionSpecification;
}
/** In sizes of the font. */
const TEXT_OFFSET = offsetUpTo(40);
/** In pixels: a name's fixed point may be the end of it. */
const PICTURE_OFFSET = offsetUpTo(512);

const HAS_PICTURE: ExpressionSpecification = ["has", "img"];
const pictureOf = (theme: Theme): ExpressionSpecification => [
  "case",
  HAS_PICTURE,
  ["concat", letteringImageName(theme, ""), ["get", "img"]],
  "",
];

/** Each turn of the names has all tiles laid out anew. */
const TURN_STEP_DEG = 15;

/** A label turns with the chart, so that it stays at its own mark, but for half a turn where it would stand on its head. */
export function markLabelTurn(bearing: number): NonNullable<SymbolLayerSpecification["layout"]> {
  const isOver = bearing > 90 || bearing <= -90;
  return {
    "text-rotation-alignment": "map",
    "text-rotate": isOver ? 180 : 0,
    "text-offset": isOver ? offsetUpTo(40, -1) : TEXT_OFFSET,
  };
}

/** Tiles come with names that are placed already. What else stands on the map still goes before them. */
const PLACED = { "text-padding": 0, "icon-padding": 0 } as const;

export class NameLayers implements ChartGroup {
  readonly name = "names";

  private readonly draw: DrawPicture;
  private readonly ofAreas = areaLabelLayers();
  private host: ChartHost | null = null;
  private charts: NamedCharts;
  private feet = false;
  private tagged: readonly string[] = [];
  private isOfficialOnly = false;

  constructor(draw: DrawPicture, charts: NamedCharts) {
    this.draw = draw;
    this.charts = charts;
  }

  addLayers(host: ChartHost): void {
    new LetteringPictures(host.map, this.draw, () => this.shownPictures(host.map));
    void mapFonts().then(() => this.addText(host));
  }

  private addText(host: ChartHost): void {
    const { map } = host;
    for (const layer of LAYERS)
      map.addSource(SOURCES[layer], servedNamesSource(layer, this.charts, this.charts.shallowM));
    for (const rank of RANKS) host.addLayer(nameLayerOf(rank));
    host.addLayer({
      id: LETTERING,
      type: "symbol",
      source: SOURCES.lettering,
      "source-layer": SOURCE_LAYER,
      layout: {
        ...PLACED,
        "icon-image": pictureOf(host.look.theme),
        "icon-offset": PICTURE_OFFSET,
        // Names in letters that nobody engraved.
        "text-field": ["case", HAS_PICTURE, "", ["get", "name"]],
        "text-font": [MAP_FONT],
        "text-size": ["coalesce", ["get", "_size"], 12],
        "text-offset": TEXT_OFFSET,
        "text-max-width": 1000,
        "symbol-sort-key": ["get", "rank"],
      },
      paint: { "text-halo-width": 1.4 },
    });
    host.addLayer({
      id: MARK_LABELS,
      type: "symbol",
      source: SOURCES["mark-labels"],
      "source-layer": SOURCE_LAYER,
      minzoom: MARK_ZOOMS.markLabels,
      filter: HAS_LABEL,
      layout: {
        ...PLACED,
        "text-font": [MAP_FONT],
        "text-size": ["get", "_size"],
        "text-max-width": 1000,
        "text-justify": "center",
        ...markLabelTurn(0),
        "symbol-sort-key": ["case", ["any", ["has", "lch"], ["has", "lcol"]], 0, 1],
      },
      paint: { "text-halo-width": 1.4 },
    });
    for (const layer of this.ofAreas) host.addLayer(layer);
    this.host = host;
    this.turnNames();
    map.on("rotateend", () => this.turnNames());
    this.recolour(host.look);
    this.filterNames();
    if (this.isOfficialOnly) this.filterLabels();
    this.wordLabels();
    const wordAreas = () => {
      for (const { id, layout } of areaLabelLayers()) this.setLayout(id, "text-field", layout?.["text-field"]);
    };
    wordAreas();
    map.on("remove", reworded.add(wordAreas));
  }

  recolour(look: ChartLook): void {
    const { host } = this;
    if (!host) return;
    const colours = textColours(look);
    for (const rank of RANKS) {
      setPaint(host.map, nameLayer(rank), nameColours(look));
      host.setVis(nameLayer(rank), !look.traditional);
    }
    host.setVis(LETTERING, look.traditional);
    setPaint(host.map, LETTERING, nameColours(look));
    for (const layer of [MARK_LABELS, ...this.ofAreas.map(({ id }) => id)]) {
      setPaint(host.map, layer, { ...colours });
      this.setLayout(layer, "text-font", [look.traditional ? MAP_FONT_ITALIC : MAP_FONT]);
    }
    this.setLayout(LETTERING, "icon-image", pictureOf(look.theme));
  }

  setCharts(charts: NamedCharts): void {
    if (JSON.stringify(charts) === JSON.stringify(this.charts)) return;
    this.charts = charts;
    for (const layer of LAYERS) {
      const source = this.host?.map.getSource<VectorTileSource>(SOURCES[layer]);
      source?.setTiles([servedNamesUrl(layer, charts, charts.shallowM)]);
    }
  }

  /** Of the lengths in labels of lights. */
  setFeet(feet: boolean): void {
    if (feet === this.feet) return;
    this.feet = feet;
    this.wordLabels();
  }

  /** Names that stand on the chart as finds of a search are not written twice. */
  setTagged(names: readonly string[]): void {
    this.tagged = names;
    this.filterNames();
  }

  /** A label without its mark would only puzzle. */
  setOfficialOnly(on: boolean): void {
    if (on === this.isOfficialOnly) return;
    this.isOfficialOnly = on;
    this.filterLabels();
  }

  private filterLabels(): void {
    const { host, isOfficialOnly } = this;
    if (!host) return;
    const own = [{ id: MARK_LABELS, filter: HAS_LABEL }, ...this.ofAreas.map(({ id, filter }) => ({ id, filter }))];
    for (const { id, filter } of own) {
      const wanted = isOfficialOnly ? (["all", filter, IS_OFFICIAL] as unknown as FilterSpecification) : filter;
      host.map.setFilter(id, wanted);
    }
  }

  /** Names along straits and labels of marks turn with the chart, and none stands on its head. */
  private turnNames(): void {
    const bearing = Math.round((this.host?.map.getBearing() ?? 0) / TURN_STEP_DEG) * TURN_STEP_DEG;
    for (const [name, value] of Object.entries(markLabelTurn(bearing))) this.setLayout(MARK_LABELS, name, value);
    const turned: ExpressionSpecification = ["-", ["get", "rot"], bearing];
    const upright: ExpressionSpecification = ["-", ["%", ["+", turned, 90 + 720], 180], 90];
    this.setLayout(LETTERING, "icon-rotate", ["case", ["has", "rot"], upright, 0]);
  }

  private wordLabels(): void {
    this.setLayout(MARK_LABELS, "text-field", ["get", this.feet ? "_lblf" : "_lbl"]);
  }

  private filterNames(): void {
    const { host, tagged } = this;
    if (!host) return;
    const untagged: FilterSpecification[] =
      tagged.length > 0 ? [["!", ["in", ["get", "name"], ["literal", [...tagged]]]]] : [];
    const write = (layer: string, filter: FilterSpecification) => {
      if (JSON.stringify(host.map.getFilter(layer)) !== JSON.stringify(filter)) host.map.setFilter(layer, filter);
    };
    for (const rank of RANKS) write(nameLayer(rank), ["all", ofRank(rank), ...untagged] as FilterSpecification);
    write(LETTERING, ["all", ...untagged] as FilterSpecification);
  }

  private setLayout(layer: string, name: string, value: unknown): void {
    const map = this.host?.map;
    if (!map?.getLayer(layer)) return;
    if (JSON.stringify(map.getLayoutProperty(layer, name)) !== JSON.stringify(value)) {
      map.setLayoutProperty(layer, name, value);
    }
  }

  private shownPictures(map: MapRenderer): (name: string) => boolean {
    const theme = this.host?.look.theme;
    if (!theme || !map.getSource(SOURCES.lettering)) return () => false;
    const features = map.querySourceFeatures(SOURCES.lettering, { sourceLayer: SOURCE_LAYER });
    const letterings = new Set(features.map(({ properties }) => `${LETTERING_PREFIX}${theme}~${properties.img}`));
    // Any figure may stand on the chart: no sounding vanishes to make room for another.
    return (name) => letterings.has(name) || name.startsWith(`snd-${theme}-`);
  }
}

function ofRank(rank: number): ExpressionSpecification {
  const isLast = rank === RANKS.at(-1);
  return [isLast ? ">=" : "==", ["coalesce", ["get", "rank"], 9], rank];
}

const nameLayerOf = (rank: number): SymbolLayerSpecification => ({
  id: nameLayer(rank),
  type: "symbol",
  source: SOURCES.names,
  "source-layer": SOURCE_LAYER,
  filter: ofRank(rank),
  layout: {
    ...PLACED,
    "text-field": ["get", "name"],
    "text-font": [MAP_FONT],
    "text-size": ["get", "_size"],
    "text-offset": TEXT_OFFSET,
    "text-max-width": 1000,
    "symbol-sort-key": ["get", "rank"],
  },
  paint: { "text-halo-width": 1.4 },
});

/** Whether its tiles hold names of places. */
export const isNamesSource = (sourceId: string): boolean =>
  sourceId === SOURCES.names || sourceId === SOURCES.lettering;

/** The placed names of all tiles that the chart holds now, those beside the view as well. */
export function namesInTiles(map: MapRenderer, traditional: boolean) {
  const source = traditional ? SOURCES.lettering : SOURCES.names;
  if (!map.getSource(source)) return [];
  return map.querySourceFeatures(source, { sourceLayer: SOURCE_LAYER }).flatMap(({ geometry, properties }) => {
    if (geometry.type !== "Point") return [];
    const [lon = 0, lat = 0] = geometry.coordinates;
    return [{ lon, lat, ...offsetPx(properties), properties }];
  });
}

/** A name as it stands on the screen. */
export interface NameOnScreen {
  readonly name: string;
  readonly cls: string;
  readonly rank: number;
  readonly x: number;
  readonly y: number;
}

/** The names in sight, for the chart's title. */
export function namesOnScreen(map: MapRenderer, traditional: boolean): NameOnScreen[] {
  const { clientWidth, clientHeight } = map.getCanvas();
  const found = new Map<string, NameOnScreen>();
  for (const { lon, lat, dx, dy, properties } of namesInTiles(map, traditional)) {
    const { name, cls, rank } = properties;
    if (typeof name !== "string" || name === "" || found.has(name)) continue;
    const at = project(map, lon, lat);
    const [x, y] = [at.x + dx, at.y + dy];
    if (x < 0 || y < 0 || x > clientWidth || y > clientHeight) continue;
    found.set(name, { name, cls: String(cls), rank: isFiniteNumber(rank) ? rank : 9, x, y });
  }
  return [...found.values()];
}
