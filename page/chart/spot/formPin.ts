// The pin of an open form, or of what a card tells of.
import type { LatLon } from "../../../src/geo.ts";
import type { ChartGroup, ChartHost } from "../map/chartHost.ts";
import { pointFeature } from "../map/features.ts";
import { PIN_ICON } from "../map/tappedPin.ts";

export class FormPin implements ChartGroup {
  readonly name: string;
  private readonly source: string;
  private readonly layer: string;
  private host: ChartHost | null = null;
  private at: LatLon | null = null;

  /**
   * The word goes into the source and layer ids, so two pins on one chart need different words.
   */
  constructor(of = "form") {
    this.name = `pin of a ${of}`;
    this.source = `${of}-pin-src`;
    this.layer = `tap-pin-${of}`;
  }

  addLayers(host: ChartHost): void {
    this.host = host;
    host.addSource(this.source);
    host.addLayer({
      id: this.layer,
      type: "symbol",
      source: this.source,
      layout: {
        "icon-image": PIN_ICON,
        "icon-anchor": "bottom",
        "icon-allow-overlap": true,
        "icon-ignore-placement": true,
      },
    });
    // A spot given to show before the chart was there is kept in at, and is drawn here. The host
    // and its source must be set up first.
    this.show(this.at);
  }

  show(at: LatLon | null): void {
    this.at = at;
    // Null empties the source and leaves the layer in place, ready for the next spot.
    this.host?.put(this.source, { type: "FeatureCollection", features: at ? [pointFeature(at)] : [] });
  }
}
