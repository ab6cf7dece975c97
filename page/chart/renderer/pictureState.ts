// All that the chart's layers are drawn from, but for the camera: while it stays the same, so does their picture.
import { isLoose } from "./looseIcons.ts";
import type { InnerLayer, InnerStyle } from "./rendererInside.ts";

/** What a layer of the page's own offers whose drawing may be kept. */
interface KeptLayer {
  pictureState(): readonly unknown[];
}

const isKept = (layer: object): layer is KeptLayer => "pictureState" in layer;

export type PictureState = readonly unknown[];

export const samePicture = (a: PictureState | null | undefined, b: PictureState | null): boolean =>
  a != null && b !== null && a.length === b.length && a.every((item, i) => item === b[i]);

/** Of the layers beneath a position. Null where one of them does not tell. */
export function pictureBeneath(style: InnerStyle, position: number, zoom: number): PictureState | null {
  const state: unknown[] = [];
  const sources = new Set<string>();
  const layers = style._order.slice(0, position).flatMap((id) => style._layers[id] ?? []);
  const shown = layers.filter((layer) => !layer.isHidden(zoom));
  state.push(labelsOf(style, shown));
  for (const layer of shown) {
    state.push(layer.id, layer.paint, layer.layout);
    if (layer.source !== undefined) sources.add(layer.source);
    if (!layer.implementation) continue;
    if (!isKept(layer.implementation)) return null;
    state.push(...layer.implementation.pictureState());
  }
  for (const id of sources) {
    const tiles = style.tileManagers[id];
    state.push(id, tiles?._source.texture);
    for (const key of tiles?.getRenderableIds(true) ?? []) state.push(key, tiles?.getTileByID(key)?.timeAdded);
  }
  return state;
}

const labels = new WeakMap<object, string>();

/** Which labels of some layers stand. Those of boats are placed anew again and again, and mostly move no others. */
function labelsOf({ placement, tileManagers }: InnerStyle, layers: readonly InnerLayer[]): string {
  if (!placement) return "";
  let text = labels.get(placement);
  if (text === undefined) {
    const standing: string[] = [];
    for (const layer of layers) {
      if (layer.type !== "symbol" || layer.source === undefined || isLoose(layer)) continue;
      const tiles = tileManagers[layer.source];
      for (const key of tiles?.getRenderableIds(true) ?? []) {
        const { symbolInstances: all } = tiles?.getTileByID(key)?.getBucket?.(layer) ?? {};
        for (let i = 0; i < (all?.length ?? 0); i += 1) {
          const id = all?.get(i).crossTileID ?? 0;
          const { text: words, icon } = placement.opacities[id] ?? {};
          standing.push(`${id}${words?.placed ? "t" : ""}${icon?.placed ? "i" : ""}`);
        }
      }
    }
    text = standing.join();
    labels.set(placement, text);
  }
  return text;
}
