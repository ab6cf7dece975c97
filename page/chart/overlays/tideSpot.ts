// The pin of the spot whose tide the user looks at.
import { html, render, svg } from "lit-html";
import { type Map as MapRenderer, Marker } from "maplibre-gl";
import type { LatLon } from "../../../src/geo.ts";
import "./tideSpot.css";

/**
 * The pin's tip is at 14 of a width of 28, the middle, which the marker's anchor at the bottom
 * relies on.
 */
const BODY = "M14 34C9 26 3 21 3 13a11 11 0 0122 0c0 8-6 13-11 21z";
const WAVES = "M8 11c2-1.8 4-1.8 6 0s4 1.8 6 0M8 16c2-1.8 4-1.8 6 0s4 1.8 6 0";

export class TideSpot {
  private readonly map: MapRenderer;
  private marker: Marker | null = null;

  constructor(map: MapRenderer) {
    this.map = map;
  }

  /** Null takes it away. */
  set(at: LatLon | null): void {
    // Forgetting the marker matters as much as removing it: the next spot then makes a new one
    // instead of moving one that is off the map.
    if (!at) {
      this.marker?.remove();
      this.marker = null;
      return;
    }
    // A marker that is already there is only moved, so its element is kept.
    if (this.marker) this.marker.setLngLat([at.lon, at.lat]);
    else this.marker = new Marker({ element: pin(), anchor: "bottom" }).setLngLat([at.lon, at.lat]).addTo(this.map);
  }
}

function pin(): HTMLElement {
  const element = document.createElement("div");
  element.className = "qm-tide-spot";
  element.ariaHidden = "true";
  // The svg tag is needed for a fragment that goes inside an svg element; with html the paths
  // would be made as HTML elements and not drawn.
  const drawing = svg`<path class="qm-tide-spot-body" d=${BODY} /><path class="qm-tide-spot-wave" d=${WAVES} />`;
  render(html`<svg width="28" height="36" viewBox="0 0 28 36">${drawing}</svg>`, element);
  return element;
}
