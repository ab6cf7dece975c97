// The spot that the user tapped: a pin, and how the boat would swing there.
import type { LatLon } from "../../../src/geo.ts";
import { ANCHOR_ICON, addAnchorIcon } from "../overlays/anchorIcon.ts";
import { drawnImage } from "../overlays/drawnImage.ts";
import { addProbeLayers, type Probe, ProbeVisual } from "../overlays/probeVisual.ts";
import { recolourCasedLine } from "./casedLine.ts";
import type { ChartGroup, ChartHost, ChartLook } from "./chartHost.ts";
import { setPaint } from "./chartPalette.ts";
import { pointFeature } from "./features.ts";
import { EMPTY } from "./overlaySources.ts";

const SOURCE = "tap-pin-src";
/** The drawing of a pin, for every layer that shows one. */
export const PIN_ICON = "tap-pin";
const PIN = { width: 26, height: 34 } as const;

/** Draws the spot that is looked at, tapped or not. */
export class TappedPin implements ChartGroup {
  readonly name = "tapped spot";
  private readonly host: ChartHost;
  /** Without a pin: the anchoring's own preview draws through it too. */
  readonly probe: ProbeVisual;
  /**
   * The position last put into the source, so that show does not write it again while the spot
   * stays put; null makes the next show write.
   */
  private shown: LatLon | null = null;

  constructor(host: ChartHost) {
    this.host = host;
    this.probe = new ProbeVisual(host);
  }

  /**
   * The source and the pin's image are set up before the layer that refers to both.
   */
  addLayers(host: ChartHost): void {
    addProbeLayers(host);
    host.addSource(SOURCE);
    this.drawPin(host.look);
    host.addLayer({
      id: "tap-pin-icon",
      type: "symbol",
      source: SOURCE,
      layout: {
        "icon-image": PIN_ICON,
        "icon-anchor": "bottom",
        "icon-allow-overlap": true,
        "icon-ignore-placement": true,
      },
    });
  }

  /**
   * The icons get their colours when they are drawn, so they are drawn again; the fill, lines and
   * circle only need new paint properties.
   */
  recolour(look: ChartLook): void {
    const { map } = this.host;
    const { core, casing } = look.vessel;
    this.drawPin(look);
    addAnchorIcon(map, ANCHOR_ICON, core, casing);
    setPaint(map, "probe-ghost-fill", { "fill-color": core });
    for (const id of ["probe-ghost", "probe-rode"]) recolourCasedLine(map, id, core, casing);
    setPaint(map, "probe-line-case", { "line-color": casing });
    setPaint(map, "probe-point", { "circle-stroke-color": casing });
  }

  show(spot: Probe): void {
    const { lon, lat } = spot;
    // With nothing shown, undefined is compared with a number and already differs, so `shown.lat`
    // is not read from null.
    if (this.shown?.lon !== lon || this.shown.lat !== lat) {
      this.host.put(SOURCE, { type: "FeatureCollection", features: [pointFeature({ lon, lat })] });
      this.shown = { lon, lat };
    }
    // Handed on even when the position is unchanged, since only lon and lat were compared above.
    this.probe.set(spot);
  }

  clear(): void {
    this.shown = null;
    this.host.put(SOURCE, EMPTY);
    this.probe.clear();
  }

  private drawPin({ vessel }: ChartLook): void {
    drawnImage(this.host.map, PIN_ICON, PIN.width, PIN.height, (canvas) => {
      // The head is a half circle of radius 9 about (13, 13), where the dot is drawn too; the tip
      // is at (13, 32).
      const shape = new Path2D("M13 32C9 25 4 20 4 13a9 9 0 0118 0c0 7-5 12-9 19z");
      canvas.lineWidth = 3;
      canvas.strokeStyle = vessel.casing;
      // Stroked before the fill, which then covers the inner half of the 3 wide line and leaves
      // 1.5 outside as the casing.
      canvas.stroke(shape);
      canvas.fillStyle = vessel.core;
      canvas.fill(shape);
      canvas.beginPath();
      canvas.arc(13, 13, 3.5, 0, 2 * Math.PI);
      canvas.fillStyle = vessel.casing;
      canvas.fill();
    });
  }
}
