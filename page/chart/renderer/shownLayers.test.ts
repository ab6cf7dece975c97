/*
 * Sends one frame through a fake painter that drawShownLayers has wrapped, and records each mask
 * and layer that gets as far as the painter's own methods. The expected list shows both savings:
 * hidden layers drop out of the order, and the opaque pass skips lines.
 */
import type { Map as MapRenderer } from "maplibre-gl";
import { expect, test } from "vitest";
import { drawShownLayers } from "./shownLayers.ts";

test("a frame goes through the layers that show, in the first pass through those that may be opaque", () => {
  const drawn: string[] = [];
  class Painter {
    transform = { zoom: 14 };
    renderPass = "";
    render({ _order, _layers }: { _order: readonly string[]; _layers: Record<string, { id: string }> }): void {
      // The loop assigns the field itself, since the wrapped steps read renderPass from the
      // painter.
      for (this.renderPass of ["opaque", "translucent"]) {
        for (const id of _order) {
          this._renderTileClippingMasks(_layers[id]);
          this.renderLayer(this, null, _layers[id]);
        }
      }
    }
    renderLayer(_painter: unknown, _tiles: unknown, layer?: { id: string }): void {
      drawn.push(`${this.renderPass} ${layer?.id}`);
    }
    _renderTileClippingMasks(layer?: { id: string }): void {
      drawn.push(`${this.renderPass} mask of ${layer?.id}`);
    }
  }
  const painter = new Painter();
  expect(drawShownLayers({ painter } as unknown as MapRenderer)).toBe(true);
  // At zoom 14 far is hidden (14 < 16), while land and route show.
  const layerOf = (id: string, type: string, from: number) => ({ id, type, isHidden: (zoom: number) => zoom < from });
  const _layers = {
    land: layerOf("land", "fill", 0),
    far: layerOf("far", "line", 16),
    route: layerOf("route", "line", 9),
  };
  const style = { _order: Object.keys(_layers), _layers };
  painter.render(style);
  const land = ["opaque mask of land", "opaque land", "translucent mask of land", "translucent land"];
  expect(drawn).toEqual([...land, "translucent mask of route", "translucent route"]);
  // The shortened order holds only during render; the style gets its full one back.
  expect(style._order).toEqual(["land", "far", "route"]);
});
