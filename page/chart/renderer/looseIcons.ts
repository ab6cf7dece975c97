// Icons that always show and take no room from anything: there may be thousands, and placing them would change nothing.
import type { IconBuffers, InnerLayer, InnerStyle } from "./rendererInside.ts";

/** As the renderer writes it for an icon that is seen. */
const SEEN = 0xffffffff;
const CORNERS = 4;

const known = new WeakMap<InnerLayer, boolean>();

export function isLoose(layer: InnerLayer): boolean {
  let answer = known.get(layer);
  if (answer === undefined) {
    const told = (name: string) => layer.getLayoutProperty?.(name);
    answer =
      layer.type === "symbol" &&
      told("icon-allow-overlap") === true &&
      told("icon-ignore-placement") === true &&
      told("text-field") === undefined &&
      // Others are sorted by their height on the screen whenever they are placed.
      told("symbol-sort-key") !== undefined;
    known.set(layer, answer);
  }
  return answer;
}

/** `isPlaced`: the renderer has just placed them, and may have taken one for another's double. */
export function showLooseIcons({ _order, _layers, tileManagers }: InnerStyle, isPlaced: boolean): void {
  for (const id of _order) {
    const layer = _layers[id];
    if (layer?.source === undefined || !isLoose(layer)) continue;
    const tiles = tileManagers[layer.source];
    for (const key of tiles?.getRenderableIds(true) ?? []) {
      const icons = tiles?.getTileByID(key)?.getBucket?.(layer)?.icon;
      if (icons && (isPlaced || icons.opacityVertexArray.length === 0)) show(icons);
    }
  }
}

function show(icons: IconBuffers): void {
  const { opacityVertexArray: seen, opacityVertexBuffer, layoutVertexArray } = icons;
  const count = layoutVertexArray.length / CORNERS;
  if (count === 0) return;
  seen.resize(count);
  seen.uint32.fill(SEEN, 0, count);
  icons.hasVisibleVertices = true;
  opacityVertexBuffer?.updateData(seen);
}

/** The layers in their order, without those of loose icons. */
export const withoutLoose = ({ _order, _layers }: InnerStyle): readonly string[] =>
  _order.filter((id) => {
    const layer = _layers[id];
    return layer === undefined || !isLoose(layer);
  });
