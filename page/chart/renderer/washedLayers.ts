// Layers that colour the chart as a thin wash does: ink under them stays dark by day, and light at night.
import type { Map as MapRenderer } from "maplibre-gl";
import type { Theme } from "../../../src/settings/themeRecord.ts";
import { wrapPainter } from "./wrapPainter.ts";

const GL = { one: 1, oneMinusColour: 0x0301, oneMinusAlpha: 0x0303, ground: 0x0306 } as const;
/** What each colour of the layer, and of the ground, is multiplied with before they are added. */
const BLENDED: Readonly<Record<Theme, readonly [number, number]>> = {
  day: [GL.ground, GL.oneMinusAlpha],
  night: [GL.one, GL.oneMinusColour],
};

const washes = new WeakMap<MapRenderer, Map<string, Theme>>();

export function paintAsWash(map: MapRenderer, layerId: string, theme: Theme): void {
  const themes = washes.get(map) ?? new Map<string, Theme>();
  washes.set(map, themes.set(layerId, theme));
}

export const blendWashes = (map: MapRenderer): boolean =>
  wrapPainter(map, "washes", {
    colorModeForRenderPass: (modeOf) =>
      function () {
        const mode = modeOf.call(this);
        const { style, currentLayer, renderPass } = this;
        const theme = style && washes.get(style.map)?.get(style._order[currentLayer] ?? "");
        return theme && renderPass === "translucent" ? { ...mode, blendFunction: BLENDED[theme] } : mode;
      },
  });
