// The wheel zooms by half a step at a time, about the pointer.
import type { Map as MapRenderer } from "maplibre-gl";

const STEP = 0.5;
/** One turn of a wheel or a swipe on a pad sends many events. */
const REST_MS = 120;

export function installWheelZoom(map: MapRenderer, element: HTMLElement): void {
  map.scrollZoom.disable();
  let lastMs = Number.NEGATIVE_INFINITY;
  const zoom = (event: WheelEvent) => {
    event.preventDefault();
    if (event.deltaY === 0 || event.timeStamp - lastMs < REST_MS) return;
    lastMs = event.timeStamp;
    const { left, top } = element.getBoundingClientRect();
    const around = map.unproject([event.clientX - left, event.clientY - top]);
    map.easeTo(
      { zoom: map.getZoom() + (event.deltaY < 0 ? STEP : -STEP), around, duration: 0 },
      { originalEvent: event },
    );
  };
  element.addEventListener("wheel", zoom, { passive: false });
}
