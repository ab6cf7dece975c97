// The paper under an engraved chart: felt in the flat tones, and seen nowhere.
import type { Map as MapRenderer } from "maplibre-gl";
import { ENG_PALETTE } from "../../../src/chart/style/palettes.ts";
import type { Theme } from "../../../src/settings/themeRecord.ts";
import type { ChartGroup, ChartHost, ChartLook } from "../map/chartHost.ts";

const LAYER = "paper";
const imageOf = (theme: Theme): string => `qm-paper-${theme}`;

/** A sheet repeats after so many pixels. Nothing on it is large or dark enough to be known again. */
const SIDE = 512;
const PIXEL_RATIO = 2;
/** Of the ink, at its darkest: fibres, and the tooth between them. */
const ALPHA: Readonly<Record<Theme, { readonly fibre: number; readonly tooth: number }>> = {
  day: { fibre: 0.032, tooth: 0.03 },
  night: { fibre: 0.02, tooth: 0.018 },
};
const FIBRES = 2600;

export class PaperLayer implements ChartGroup {
  readonly name = "paper";
  private map: MapRenderer | null = null;

  addLayers(host: ChartHost): void {
    this.map = host.map;
    host.addLayer({ id: LAYER, type: "background", layout: { visibility: "none" } });
  }

  recolour({ theme, traditional, cover }: ChartLook): void {
    const { map } = this;
    if (!map?.getLayer(LAYER)) return;
    // Pictures from the air are on no paper.
    const isOn = traditional && cover === "none";
    if (isOn) {
      const id = imageOf(theme);
      if (!map.hasImage(id)) {
        const data = paperSheet(theme);
        map.addImage(id, { width: SIDE, height: SIDE, data }, { pixelRatio: PIXEL_RATIO });
      }
      if (map.getPaintProperty(LAYER, "background-pattern") !== id)
        map.setPaintProperty(LAYER, "background-pattern", id);
    }
    const visibility = isOn ? "visible" : "none";
    if (map.getLayoutProperty(LAYER, "visibility") !== visibility)
      map.setLayoutProperty(LAYER, "visibility", visibility);
  }
}

/** Without a seam: whatever leaves it on one side comes in on the other. */
function paperSheet(theme: Theme): Uint8Array {
  let state = 7;
  const next = (): number => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return state / 2 ** 32;
  };
  const { fibre, tooth } = ALPHA[theme];
  const tone = new Float32Array(SIDE * SIDE);
  for (let i = 0; i < tone.length; i += 1) tone[i] = tooth * next() * next();
  for (let i = 0; i < FIBRES; i += 1) {
    let [x, y, turn] = [next() * SIDE, next() * SIDE, next() * 2 * Math.PI];
    const length = 8 + 22 * next();
    const ink = fibre * next();
    const bend = 0.12 * (next() - 0.5);
    for (let step = 0; step < length; step += 1) {
      x += Math.cos(turn);
      y += Math.sin(turn);
      turn += bend;
      const at = (Math.floor(y) & (SIDE - 1)) * SIDE + (Math.floor(x) & (SIDE - 1));
      tone[at] = Math.min(0.12, (tone[at] as number) + ink * Math.sin((Math.PI * step) / length));
    }
  }
  const [red, green, blue] = ENG_PALETTE[theme].ink;
  const pixels = new Uint8Array(4 * SIDE * SIDE);
  for (const [i, alpha] of tone.entries()) pixels.set([red, green, blue, Math.round(255 * alpha)], 4 * i);
  return pixels;
}
