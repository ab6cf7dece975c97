// Drags of a marker that never end halfway: one that is called off ends where it began.
import type { Marker } from "maplibre-gl";
import type { LatLon } from "../../../src/geo.ts";

interface MarkerDrag {
  start(): void;
  drag(at: LatLon): void;
  /** Comes once after each start. */
  end(at: LatLon): void;
}

const placeOf = (marker: Marker): LatLon => {
  const { lng: lon, lat } = marker.getLngLat().wrap();
  return { lon, lat };
};

/** A second finger, Escape or a page that loses the screen call a drag off. */
export function guardMarkerDrag(marker: Marker, { start, drag, end }: MarkerDrag): void {
  const element = marker.getElement();
  let origin: LatLon | null = null;
  let isDragging = false;
  let isOff = false;

  const back = () => {
    if (origin) marker.setLngLat([origin.lon, origin.lat]);
  };
  const callOff = () => {
    if (!isDragging) return;
    isDragging = false;
    isOff = true;
    back();
    if (origin) end(origin);
  };
  const pressed = (event: PointerEvent) => {
    if (!event.isPrimary) return;
    origin = placeOf(marker);
    isOff = false;
  };
  // Before the marker hears of it: from then on it moves.
  element.addEventListener("pointerdown", pressed, true);
  element.addEventListener("click", (event) => event.stopPropagation());
  const stops = new AbortController();
  const { signal } = stops;
  window.addEventListener("blur", callOff, { signal });
  window.addEventListener("touchstart", ({ touches }) => touches.length > 1 && callOff(), { signal, passive: true });
  window.addEventListener("keydown", ({ key }) => key === "Escape" && callOff(), { signal, capture: true });

  marker.on("dragstart", () => {
    if (isOff) {
      back();
      return;
    }
    origin ??= placeOf(marker);
    isDragging = true;
    start();
  });
  marker.on("drag", () => {
    if (isDragging) drag(placeOf(marker));
    else back();
  });
  marker.on("dragend", () => {
    isOff = false;
    if (!isDragging) {
      back();
      return;
    }
    isDragging = false;
    end(placeOf(marker));
  });
}
