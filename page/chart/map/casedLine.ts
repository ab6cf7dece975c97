// A line that shows on any ground: its core over a wider casing.
import type { FilterSpecification, LineLayerSpecification } from "maplibre-gl";

type Paint = NonNullable<LineLayerSpecification["paint"]>;
type Layout = NonNullable<LineLayerSpecification["layout"]>;

export interface CasedLine {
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
