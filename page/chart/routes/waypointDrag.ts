// Drags of a waypoint. A second finger calls one off, and the waypoint goes back.
import type { MapMouseEvent, Map as MapRenderer, MapTouchEvent } from "maplibre-gl";
import type { LatLon } from "../../../src/geo.ts";
import type { ScreenPoint } from "../map/chartHost.ts";
import { project } from "../map/project.ts";
import type { PressHandler } from "../renderer/pressHandler.ts";

const MOVED_PX = 4;
/** How far beside a waypoint a press still means it. */
const REACH_PX = { mouse: 6, finger: 16 } as const;

type DraggedStop = LatLon & { readonly stopId: string };

export interface WaypointDragOptions {
  readonly chart: { readonly map: MapRenderer; readonly press: Pick<PressHandler, "placeAt"> };
  /** The waypoint that may be dragged there. */
  readonly stopAt: (point: ScreenPoint, reachPx: number) => DraggedStop | undefined;
  readonly dragged: (stopId: string, at: LatLon, isFinal: boolean) => void;
}

/** Answers how a finger that is down already takes hold of a waypoint. */
export function dragWaypoints({
  chart: { map, press },
  stopAt,
  dragged,
}: WaypointDragOptions): (stop: DraggedStop, client: ScreenPoint) => void {
  const element = map.getCanvasContainer();
  const begin = (event: PointerEvent) => {
    if (!event.isPrimary || event.button !== 0) return;
    const { left, top } = map.getContainer().getBoundingClientRect();
    const point = { x: event.clientX - left, y: event.clientY - top };
    const stop = stopAt(point, event.pointerType === "mouse" ? REACH_PX.mouse : REACH_PX.finger);
    if (!stop) return;
    // No long press opens the chart's menu over it.
    event.stopPropagation();
    // The map hears of the press next, and does not pan by it.
    const keepStill = (press: MapMouseEvent | MapTouchEvent) => press.preventDefault();
    map.on("mousedown", keepStill);
    map.on("touchstart", keepStill);
    drag(stop, { x: event.clientX, y: event.clientY }, () => {
      map.off("mousedown", keepStill);
      map.off("touchstart", keepStill);
    });
  };
  const drag = (stop: DraggedStop, start: ScreenPoint, ended: () => void) => {
    const drawn = project(map, stop.lon, stop.lat);
    const { left, top } = map.getContainer().getBoundingClientRect();
    const beside = { x: drawn.x + left - start.x, y: drawn.y + top - start.y };
    let at: LatLon | null = null;
    const stops = new AbortController();
    const end = () => {
      stops.abort();
      ended();
      if (at) dragged(stop.stopId, at, true);
    };
    const move = ({ clientX, clientY }: PointerEvent) => {
      if (!at && Math.hypot(clientX - start.x, clientY - start.y) < MOVED_PX) return;
      at = press.placeAt({ x: clientX + beside.x, y: clientY + beside.y });
      dragged(stop.stopId, at, false);
    };
    const callOff = () => {
      if (at) at = { lat: stop.lat, lon: stop.lon };
      end();
    };
    const { signal } = stops;
    window.addEventListener("pointermove", (next) => next.isPrimary && move(next), { signal });
    window.addEventListener("pointerup", (next) => next.isPrimary && end(), { signal });
    window.addEventListener("pointercancel", callOff, { signal });
    window.addEventListener("pointerdown", (next) => !next.isPrimary && callOff(), { signal, capture: true });
    window.addEventListener("blur", callOff, { signal });
  };
  // Before the map and the long press hear of it.
  element.addEventListener("pointerdown", begin, true);
  return (stop, client) => {
    map.dragPan.disable();
    drag(stop, client, () => map.dragPan.enable());
  };
}
