// The pin of an open form.
import type { LatLon } from "../../../src/geo.ts";
import type { ChartGroup, ChartHost } from "../map/chartHost.ts";
import { pointFeature } from "../map/features.ts";
import { PIN_ICON } from "../map/tappedPin.ts";

const SOURCE = "form-pin-src";

export class FormPin implements ChartGroup {
  readonly name = "pin of a form";
  private host: ChartHost | null = null;
  private at: LatLon | null = null;

  addLayers(host: ChartHost): void {
    this.host = host;
    host.addSource(SOURCE);
    host.addLayer({
      id: "tap-pin-form",
      type: "symbol",
      source: SOURCE,
      layout: {
        "icon-image": PIN_ICON,
        "icon-anchor": "bottom",
        "icon-allow-overlap": true,
        "icon-ignore-placement": true,
      },
    });
    this.show(this.at);
  }

  show(at: LatLon | null): void {
    this.at = at;
    this.host?.put(SOURCE, { type: "FeatureCollection", features: at ? [pointFeature(at)] : [] });
  }
}
