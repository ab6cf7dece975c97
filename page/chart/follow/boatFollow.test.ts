/*
 * Drives BoatFollow with a made map and reads back its mode, its isTaken flag and where the map
 * was put. Tests call the handlers that BoatFollow registered, as the renderer or a finger would,
 * and feed it positions through frame. The map, the list of modes and the kept mode are shared
 * variables, so a second BoatFollow in one test works on the same map as the first.
 */
import type { Map as MapRenderer } from "maplibre-gl";
import { beforeEach, expect, test, vi } from "vitest";
import type { LatLon } from "../../../src/geo.ts";
import type { FollowModeName } from "../../model/followMode.ts";
import { BoatFollow } from "./boatFollow.ts";

const NO_INSETS = { top: 0, right: 0, bottom: 0, left: 0 };
const BOAT: LatLon = { lat: 46.8, lon: -30 };

/** As much of the map as a camera needs. */
class MadeMap {
  center = { lng: 0, lat: 0 };
  zoom = 14;
  bearing = 0;
  padding = { ...NO_INSETS };
  /**
   * One handler is held for each name: a later registration replaces the earlier one. Touch
   * listeners are kept apart, as they are set on the canvas container.
   */
  readonly hears = new Map<string, (event: object) => void>();
  readonly touches = new Map<string, (event: object) => void>();
  readonly touchZoomRotate = { enable: () => {} };
  on = (name: string, hear: (event: object) => void) => this.hears.set(name, hear);
  getCanvasContainer = () => ({
    addEventListener: (name: string, hear: (event: object) => void) => this.touches.set(name, hear),
  });
  getContainer = () => ({ getBoundingClientRect: () => ({ top: 0, left: 0, right: 400, bottom: 800 }) });
  getCanvas = () => ({ clientWidth: 400, clientHeight: 800 });
  getCenter = () => this.center;
  getZoom = () => this.zoom;
  getMaxZoom = () => 20;
  getBearing = () => this.bearing;
  getPadding = () => this.padding;
  isEasing = () => false;
  isZooming = () => false;
  isRotating = () => false;
  isMoving = () => false;
  /**
   * Easing does nothing here, so the centre, zoom, bearing and padding that the tests read come
   * from jumpTo or from the test itself.
   */
  easeTo = () => {};
  unproject = () => this.center;
  /**
   * As with the real map, whatever is left out keeps its value.
   */
  jumpTo = (to: {
    center: [number, number] | MadeMap["center"];
    zoom?: number;
    bearing?: number;
    padding?: typeof NO_INSETS;
  }) => {
    const [lng, lat] = Array.isArray(to.center) ? to.center : [to.center.lng, to.center.lat];
    this.center = { lng, lat };
    this.zoom = to.zoom ?? this.zoom;
    this.bearing = to.bearing ?? this.bearing;
    this.padding = to.padding ?? this.padding;
  };
  touch(name: string, ...at: readonly (readonly [number, number])[]): void {
    // The place in the list is the finger's identifier, so fingers must be given in the same order
    // from one call to the next.
    const touches = at.map(([clientX, clientY], identifier) => ({ identifier, clientX, clientY }));
    this.touches.get(name)?.({ touches });
  }
}

let map: MadeMap;
let modes: FollowModeName[];
let kept: string;
/**
 * Without a radius there is no circle to keep in view.
 */
const followOf = (radiusM?: number) =>
  new BoatFollow({
    onKept: (mode) => {
      kept = mode;
    },
    map: map as unknown as MapRenderer,
    openChart: () => NO_INSETS,
    onMode: (mode) => modes.push(mode),
    keepInView: () => (radiusM === undefined ? null : { ...BOAT, radiusM }),
  });

beforeEach(() => {
  vi.stubGlobal("innerWidth", 400);
  vi.stubGlobal("innerHeight", 800);
  map = new MadeMap();
  modes = [];
});

test("who moves the chart or presses Follow has taken the camera, until a task places it again", () => {
  const follow = followOf();
  const isTakenAfter = (act: () => void) => {
    // Each act starts from a camera that a task has just placed, so one act cannot pass on the
    // strength of the one before.
    follow.placed();
    act();
    return follow.isTaken;
  };
  expect(isTakenAfter(() => follow.cycle(null))).toBe(true);
  expect(isTakenAfter(() => map.hears.get("dragstart")?.({}))).toBe(true);
  // The original event marks a zoom as the user's: with it the camera is taken, without it not.
  expect(isTakenAfter(() => map.hears.get("zoomstart")?.({ originalEvent: {} }))).toBe(true);
  // Movements of the page's own.
  expect(isTakenAfter(() => map.hears.get("zoomstart")?.({}))).toBe(false);
  expect(isTakenAfter(() => follow.resume())).toBe(false);
});

test("the button goes from north up to course up, and to this device only while it has a place of its own", () => {
  const follow = followOf();
  const press = () => follow.cycle(BOAT);
  follow.frame(BOAT, 90, null);
  press();
  press();
  expect(map.bearing).toBe(90);
  // She stands lower by a fifth of the height.
  expect(map.padding.top).toBe(320);
  press();
  follow.frame(BOAT, 90, { lat: 46.81, lon: -30 });
  // From north, with the device 0.01 degrees away, three presses give cog, me and me-boat. The
  // last centres halfway between the two, at 46.805.
  for (let i = 0; i < 3; i += 1) press();
  expect(modes).toEqual(["north", "cog", "north", "cog", "me", "me-boat"]);
  expect(map.center.lat).toBeCloseTo(46.805, 3);
  follow.frame(BOAT, 90, null);
  // Once the device has no place of its own, its modes cannot hold and the boat's course up
  // returns.
  expect(follow.mode).toBe("cog");
});

test("two fingers that zoom leave the camera with the boat; two that go the same way take it", () => {
  const follow = followOf();
  follow.cycle(BOAT);
  map.touch("touchstart", [100, 100], [200, 200]);
  map.hears.get("dragstart")?.({ originalEvent: { touches: [{}, {}] } });
  // The fingers part from 141 to 255 px while their middle stays at (150, 150): a zoom. The next
  // move brings them back to 141 px apart with the middle 20 px to the right: a drag.
  map.touch("touchmove", [60, 60], [240, 240]);
  expect(follow.mode).toBe("north");
  map.touch("touchmove", [120, 100], [220, 200]);
  expect(follow.mode).toBe("free");
});

test("fingers that zoom or turn for long are not interrupted by the boat's next position", () => {
  const follow = followOf();
  follow.cycle(BOAT);
  const gone = { ...BOAT, lon: -30.01 };
  for (const gesture of ["isZooming", "isRotating"] as const) {
    map[gesture] = () => true;
    expect(follow.frame(gone, null, null)).toBe(false);
    map[gesture] = () => false;
  }
  // The position refused during the gestures is taken up once they end.
  expect(follow.frame(gone, null, null)).toBe(true);
});

test("the anchor's circle comes into view once, and the user's own zoom stays", () => {
  const follow = followOf(400);
  map.zoom = 17;
  follow.cycle(BOAT);
  // At zoom 17 and this latitude a pixel is about 0.41 m, so a circle 800 m across needs some 1960
  // px where the map has 400. Zoom 16 would still need about 980.
  expect(map.zoom).toBeLessThan(16);
  map.zoom = 17;
  follow.frame({ ...BOAT, lon: -30.001 }, null, null);
  expect(map.zoom).toBe(17);
});

// After the radius and the act come the mode on opening and the mode once the camera is given
// back. The same free mode ends differently by its cause: set by a task it gives way to north, at
// once or after the circle, but after the user's own drag it stays.
test.each<[string, number | undefined, (follow: BoatFollow) => void, FollowModeName, FollowModeName]>([
  ["it followed her, course up", undefined, (follow) => follow.setMode("cog"), "cog", "cog"],
  ["a plan was open", undefined, (follow) => follow.setMode("free"), "north", "north"],
  ["the user had moved it", undefined, () => map.hears.get("dragstart")?.({}), "free", "free"],
  ["it was framed round her anchor, which she leaves now", 60, (follow) => follow.setMode("free"), "free", "north"],
])("a page that opens again has the chart as it was: %s", (_, radiusM, act, opened, later) => {
  const before = followOf(radiusM);
  before.resume();
  act(before);
  before.frame(BOAT, null, null);
  // The second page takes over the same map and knows of the first only through the kept string.
  const follow = followOf(radiusM);
  follow.begin(kept);
  expect(follow.mode).toBe(opened);
  follow.giveBack();
  expect(follow.mode).toBe(later);
});
