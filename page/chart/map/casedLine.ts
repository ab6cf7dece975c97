// A line that shows on any ground: its core over a wider casing.
import type {
  ExpressionSpecification,
  FilterSpecification,
  LineLayerSpecification,
  Map as MapRenderer,
} from "maplibre-gl";
import { setPaint } from "./chartPalette.ts";

type Paint = NonNullable<LineLayerSpecification["paint"]>;
type Layout = NonNullable<LineLayerSpecification["layout"]>;

interface CasedLine {
  readonly id: string;
  readonly source: string;
  readonly filter?: FilterSpecification;
  readonly layout?: Layout;
  readonly core: Paint;
  readonly casing: Paint;
}

/** The casing's layer, whose id ends in "-case", and the core's. */
export function casedLine({ id, source, filter, layout, core, casing }: CasedLine): LineLayerSpecification[] {
  const common = { type: "line", source, ...(filter && { filter }), ...(layout && { layout }) } as const;
  return [
    { ...common, id: `${id}-case`, paint: casing },
    { ...common, id, paint: core },
  ];
}

export function recolourCasedLine(
  map: MapRenderer,
  id: string,
  core: string | ExpressionSpecification,
  casing: string,
): void {
  setPaint(map, id, { "line-color": core });
  setPaint(map, `${id}-case`, { "line-color": casing });
}
