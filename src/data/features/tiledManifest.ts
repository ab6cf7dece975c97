// The manifest of a product that is published as tiles: its layers, which tiles exist and where they stand.

export interface TiledManifest<Layer extends string = string, Meta = unknown> {
  /** Tile templates; empty for a layer that the product does not have. */
  readonly layers: Readonly<Record<Layer, string>>;
  /** The tiles that exist at the layer's data zoom, written "x/y". */
  readonly index: Readonly<Record<Layer, ReadonlySet<string>>>;
  readonly zooms: Readonly<Record<Layer, number>>;
  /** The deeper zoom at which a layer is published in smaller pieces as well. */
  readonly cuts: Readonly<Partial<Record<Layer, number>>>;
  /** No layer lies deeper. */
  readonly zoom: number;
  readonly content: { readonly templates: Readonly<Record<Layer, string>> };
  readonly version?: string;
  /** The product's own fields. */
  readonly meta: Meta;
}
