/*
 * Wraps a small Painter class through planFrames and draws the same six layers in two frames,
 * logging masks and layers in their order. No keeper is registered, so nothing is limited to
 * strips and only the sharing of masks is tested.
 */
import type { Map as MapRenderer } from "maplibre-gl";
import { expect, test } from "vitest";
import { planFrames } from "./partialFrames.ts";

test("a frame makes the masks of tiles anew only for other tiles, or after they were wiped", () => {
  interface Layer {
    readonly source: string;
    readonly tiles: readonly string[];
  }
  const drawn: string[] = [];
  class Painter {
    currentStencilSource: string | undefined;
    render({ _order, _layers }: { _order: readonly string[]; _layers: Record<string, Layer> }): void {
      this.currentStencilSource = undefined;
      for (const id of _order) {
        const layer = _layers[id] as Layer;
        // Forgetting the source stands for wiped masks: the wrapper must not reuse them, though
        // the tiles match.
        if (id === "wipes") this.currentStencilSource = undefined;
        // New objects for each layer, so tiles can match only by key.
        const tiles = layer.tiles.map((key) => ({ key }));
        this._renderTileClippingMasks(layer, tiles);
        this.renderLayer(this, null, layer);
      }
    }
    renderLayer(_painter: unknown, _tiles: unknown, { source }: Layer): void {
      drawn.push(source);
    }
    _renderTileClippingMasks({ source }: Layer, tiles: readonly { key: string }[]): void {
      if (this.currentStencilSource === source || tiles.length === 0) return;
      this.currentStencilSource = source;
      drawn.push(`masks ${tiles.map(({ key }) => key).join()}`);
    }
  }
  const painter = new Painter();
  expect(planFrames({ painter } as unknown as MapRenderer)).toBe(true);
  const layer = (source: string, tiles: string) => ({
    ...{ source, tiles: tiles.split(""), isTileClipped: () => true },
  });
  const _layers = {
    areas: layer("official", "ab"),
    survey: layer("survey", "ab"),
    lines: layer("official", "ab"),
    coarse: layer("coarse", "c"),
    limits: layer("official", "ab"),
    wipes: layer("survey", "ab"),
  };
  const style = { map: {}, _order: Object.keys(_layers), _layers };
  for (let frame = 0; frame < 2; frame += 1) {
    painter.render(style);
    // "survey" and "lines" reuse the masks of a,b; "coarse" replaces them with c, so "limits"
    // needs a,b again, and "wipes" once more. Emptying the log lets the second frame prove that no
    // masks carry over from the first.
    expect(drawn.splice(0).join(" | ")).toBe(
      "masks a,b | official | survey | official | masks c | coarse | masks a,b | official | masks a,b | survey",
    );
  }
});
