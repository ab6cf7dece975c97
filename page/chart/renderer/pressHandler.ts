// Long presses on the chart, and the context menu of mouse and keyboard.
import type { Map as MapRenderer } from "maplibre-gl";
import type { LatLon } from "../../../src/geo.ts";
import { Listeners } from "../../../storage/listeners.ts";
import type { ScreenPoint } from "../map/chartHost.ts";

const HOLD_MS = 600;
const MOVED_PX = 10;
const MARKER = ".maplibregl-marker";

export interface ChartPress {
  readonly at: LatLon;
  /** In the window. */
  readonly client: ScreenPoint;
}

/** Buttons and handles that stand on the chart take their presses themselves. */
export const isOnMarker = ({ target }: Event): boolean => target instanceof Element && target.closest(MARKER) !== null;

export class PressHandler {
  /** Work on the map is asked first what a held finger means; the first that answers true has it. */
  readonly holds = new Set<(press: ChartPress) => boolean>();
  /** A finger was held there. */
  readonly longPresses = new Listeners<ChartPress>();
  /** The menu was asked for there, by the mouse's other button or by a key. */
  readonly menus = new Listeners<ChartPress>();
  private readonly map: MapRenderer;
  private longPressed = false;
  private lastPointerType = "";
  private down = 0;
  private start: ScreenPoint = { x: 0, y: 0 };
  private timer: ReturnType<typeof setTimeout> | null = null;

  constructor(map: MapRenderer) {
    this.map = map;
    const element = map.getCanvasContainer();
    element.addEventListener("pointerdown", (event) => this.pressed(event));
    element.addEventListener("contextmenu", (event) => this.menu(event));
    const moved = ({ clientX, clientY }: PointerEvent) => {
      if (this.timer !== null && Math.hypot(clientX - this.start.x, clientY - this.start.y) > MOVED_PX) this.cancel();
    };
    const released = () => {
      this.down = Math.max(0, this.down - 1);
      this.cancel();
    };
    window.addEventListener("pointermove", moved);
    window.addEventListener("pointerup", released);
    window.addEventListener("pointercancel", released);
    map.on("move", () => this.cancel());
    map.on("remove", () => {
      this.cancel();
      window.removeEventListener("pointermove", moved);
      window.removeEventListener("pointerup", released);
      window.removeEventListener("pointercancel", released);
    });
  }

  /** Whether the last press was a long one: then the click that ends it means nothing. Asked once for each. */
  consumeLongPressClick(): boolean {
    const { longPressed } = this;
    this.longPressed = false;
    return longPressed;
  }

  private pressed(event: PointerEvent): void {
    this.down += 1;
    this.cancel();
    const isMouse = event.pointerType === "mouse";
    if (!isMouse && (this.down > 1 || !event.isPrimary)) return;
    this.longPressed = false;
    this.lastPointerType = event.pointerType;
    if (!isMouse && !isOnMarker(event)) this.hold({ x: event.clientX, y: event.clientY });
  }

  private hold(client: ScreenPoint): void {
    this.start = client;
    this.timer = setTimeout(() => {
      this.timer = null;
      this.longPressed = true;
      const press = { at: this.placeAt(client), client };
      if (![...this.holds].some((take) => take(press))) this.longPresses.tell(press);
    }, HOLD_MS);
  }

  private menu(event: MouseEvent): void {
    event.preventDefault();
    // A long touch raises one too.
    if ((this.lastPointerType !== "" && this.lastPointerType !== "mouse") || isOnMarker(event)) return;
    const isOfKeyboard = event.clientX === 0 && event.clientY === 0;
    const client = isOfKeyboard ? this.middle() : { x: event.clientX, y: event.clientY };
    this.menus.tell({ at: this.placeAt(client), client });
  }

  private cancel(): void {
    if (this.timer !== null) clearTimeout(this.timer);
    this.timer = null;
  }

  private middle(): ScreenPoint {
    const { left, top, width, height } = this.map.getContainer().getBoundingClientRect();
    return { x: left + width / 2, y: top + height / 2 };
  }

  /** That point of the window, in the map's container. */
  inMap({ x, y }: ScreenPoint): ScreenPoint {
    const { left, top } = this.map.getContainer().getBoundingClientRect();
    return { x: x - left, y: y - top };
  }

  /** What lies under a point of the window. */
  placeAt(client: ScreenPoint): LatLon {
    return this.placeOf(this.inMap(client));
  }

  private placeOf({ x, y }: ScreenPoint): LatLon {
    const { lng, lat } = this.map.unproject([x, y]).wrap();
    return { lon: lng, lat };
  }
}
