/*
 * Checks what the anchor's overlay draws, where its label stands, how a marker's drag is told and
 * when the heat is asked for. No map is started: features come straight from the functions that
 * build them, and paint is caught in a Map and evaluated by the style spec's own compiler. Small
 * fake objects take the place of the marker, the overlay and the core. Drags run through plain
 * event targets and the heat's timing through vitest's fake clock. The global window and the clock
 * are shared state, so the tests that replace them also put them back.
 */
import { createExpression } from "@maplibre/maplibre-gl-style-spec";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { b64url } from "../../../src/bytes.ts";
import { distanceM, localDestination } from "../../../src/geo.ts";
import type { DragView } from "../../../src/watch/anchor/anchorView.ts";
import { packHexes } from "../../../src/watch/swing/hexGrid.ts";
import { ALARM_COLOURS, recolourAnchor } from "./anchorLayers.ts";
import { anchorPictureOf, draggedWay, watchFeatures } from "./anchorOverlay.ts";
import { symbolZooms } from "./anchorSymbol.ts";
import { guardMarkerDrag } from "./markerDrag.ts";
import { labelCentre } from "./sourceMark.ts";
import { SwingHeatChoice, type SwingPlace } from "./swingHeatChoice.ts";
import { heatFeatures } from "./swingHeatLayer.ts";

const ANCHOR = { lon: 2, lat: 46 };

describe("the anchor's circle", () => {
  const circle = { anchor: ANCHOR, radiusM: 40, anchorRadiusM: 40 };
  const picture = { ...circle, track: [], isOutside: false, dragging: false, alarmOn: true };
  const kinds = (features: ReturnType<typeof watchFeatures>) => features.map(({ properties }) => properties?.kind);

  // Two circles count as one up to 0.05 m. An offset of 0.04 m therefore gives the alarm alone,
  // 0.06 m gives both, and radii of 40 and 39.9 m differ by 0.1 m and give both as well.
  it.each([
    ["together with the alarm's", 0.04, 40, ["alarm"]],
    ["apart from it", 0.06, 40, ["alarm", "anchor"]],
    ["smaller than it", 0, 39.9, ["alarm", "anchor"]],
  ])("%s", (_, offM, anchorRadiusM, expected) => {
    const centre = localDestination(ANCHOR.lat, ANCHOR.lon, offM, 90);
    expect(kinds(watchFeatures({ ...picture, centre, anchorRadiusM }))).toEqual(expected);
  });

  // The radius is 40 m, so 30 m lies inside and 197 m outside. The silenced cases pin that a
  // Silence changes neither answer: she is outside while she is far off and inside once she is
  // back.
  it.each([
    ["all is well", { distance: 30 }, false],
    ["the siren sounds", { distance: 197, dragging: true }, true],
    ["it was silenced", { distance: 197, silenced: { distance: 190, at: 1 } }, true],
    ["she came back after a Silence", { distance: 30, silenced: { distance: 190, at: 1 } }, false],
  ])("tells whether she lies outside where %s, and has its colour", (_, state, isOutside) => {
    const view = {
      anchor: ANCHOR,
      circle: null,
      radius: 40,
      swingRadius: 40,
      dragging: false,
      silenced: null,
      ...state,
    };
    // The view holds no `alarmOff`, which anchorPictureOf takes as an alarm that is on.
    const shown = anchorPictureOf(view as unknown as DragView, []);
    const [alarm] = shown ? watchFeatures(shown) : [];
    expect(alarm?.properties).toMatchObject({ isOutside, dragging: view.dragging });
    // Each paint value is kept under its layer and property name, so one of them can be looked up
    // below.
    const painted = new Map<string, unknown>();
    const map = {
      getLayer: () => true,
      getPaintProperty: () => null,
      setPaintProperty: (layer: string, name: string, value: unknown) => painted.set(`${layer} ${name}`, value),
    };
    // The empty `vessel` leaves core and casing undefined, which does no harm here because the
    // alarm's core line takes its colours from ALARM_COLOURS.
    recolourAnchor(map as never, { theme: "night", vessel: {} } as never);
    // The expression runs on the very feature that watchFeatures made, so the test fails if one
    // side renames `isOutside` and the other does not.
    const colour = createExpression(painted.get("ops-alarm line-color"));
    if (colour.result === "error") throw new Error(colour.value.join());
    const { outside, calm } = ALARM_COLOURS.night;
    expect(colour.value.evaluate({ zoom: 15 }, alarm as never)).toBe(isOutside ? outside : calm);
  });

  it("has a track from two points on", () => {
    // One point makes no line, so the track is left out until there is a second.
    expect(kinds(watchFeatures({ ...picture, centre: ANCHOR, track: [[2, 46]] }))).toEqual(["alarm"]);
    const track = [[2, 46] as const, [2.001, 46] as const];
    expect(kinds(watchFeatures({ ...picture, centre: ANCHOR, track }))).toEqual(["alarm", "track"]);
  });

  it("has a track that crosses the 180° line and does not go round the world", () => {
    const track = [[179.999, 46] as const, [-179.999, 46] as const, [179.998, 46] as const];
    // Centre and radii agree, so there is no anchor circle and the track comes second.
    const [, line] = watchFeatures({ ...picture, centre: ANCHOR, track });
    const lons = line?.geometry.type === "LineString" ? line.geometry.coordinates.map(([lon]) => lon) : [];
    // The second point is shifted by a whole turn, -179.999 + 360 = 180.001, to stay next to the
    // first. The third lies west of the line again and keeps its value.
    expect(lons).toEqual([179.999, expect.closeTo(180.001, 6), 179.998]);
  });

  // With a radius of 40 m a step is 20 m. At 100 m that makes (100 - 40) / 20 = 3 signs, at 30 m
  // the count is held at 0, and at 5000 m the 248 steps are cut to 8.
  it.each([
    [false, 100, 0],
    [true, 30, 0],
    [true, 100, 3],
    [true, 5000, 8],
  ])("keeps names off the way of a boat that lies outside (%s) %d m away", (isOutside, offM, count) => {
    const boat = localDestination(ANCHOR.lat, ANCHOR.lon, offM, 92);
    const signs = draggedWay({ ...picture, centre: ANCHOR, isOutside, track: [[boat.lon, boat.lat]] });
    expect(signs).toHaveLength(count);
    // The last of three signs lies 40 + 2.5 × 20 = 90 m out. Its bearing is rounded from 92° to
    // 90°, which leaves it about 10.5 m from the boat.
    if (count === 3) expect(distanceM(signs.at(-1) ?? ANCHOR, boat)).toBeLessThan(15);
  });

  it("spans 9 and 28 pixels at the zooms between which the anchor grows", () => {
    const [small, large] = symbolZooms(0, 40);
    // The world is 512 × 2^zoom pixels round, and at latitude 0 that stands for the full equator,
    // so no cosine is needed.
    const radiusPx = (zoom: number) => (40 * 512 * 2 ** zoom) / (2 * Math.PI * 6371e3);
    expect([radiusPx(small), radiusPx(large)].map((px) => Math.round(px * 100) / 100)).toEqual([9, 28]);
  });
});

describe("the label of the judged position", () => {
  // Half the label is 30 by 10 pixels, which is where the 30 and 10 in the expectations come from.
  const label = { width: 60, height: 20 };
  const map = { width: 400, height: 300 };
  const open = { top: 0, right: 0, bottom: 0, left: 0 };

  it("stands beyond the position, seen from the anchor", () => {
    const { x, y } = labelCentre({ x: 100, y: 100 }, { x: 200, y: 100 }, label, map, open);
    expect(x).toBeGreaterThan(200 + 30);
    expect(y).toBe(100);
  });

  it("stays on the map while the position does", () => {
    // The label's centre is held so that its right edge ends 4 pixels inside a map 400 wide.
    expect(labelCentre({ x: 100, y: 100 }, { x: 398, y: 100 }, label, map, open).x).toBe(400 - 4 - 30);
    // At 410 the position has left the map and the label goes with it: a centre beyond 440 puts
    // its left edge beyond the position.
    expect(labelCentre({ x: 100, y: 100 }, { x: 410, y: 100 }, label, map, open).x).toBeGreaterThan(440);
  });

  it.each([
    ["beside the tools", { x: 335, y: 100 }],
    ["at the chart's own edge", { x: 30, y: 100 }],
    ["above a panel", { x: 200, y: 215 }],
  ])("keeps clear of the boat and of what covers the chart: %s", (_, boat) => {
    // The insets leave the chart free up to x = 340 and y = 230.
    const { x, y } = labelCentre({ x: 200, y: 100 }, boat, label, map, { ...open, right: 60, bottom: 70 });
    // The gap is measured along both axes and the larger one counts: to be clear in one direction
    // is enough.
    expect(Math.max(Math.abs(x - boat.x) - 30, Math.abs(y - boat.y) - 10)).toBeGreaterThan(10);
    expect([x - 30 >= 0, x + 30 <= 340, y + 10 <= 230]).toEqual([true, true, true]);
  });
});

it("draws each hexagon of the heat where the boat lay, the longest the strongest", () => {
  const cells = [
    { q: 0, r: 0, ms: 60_000 },
    { q: 2, r: 0, ms: 600_000 },
  ];
  const grid = { ...ANCHOR, m: 2, h: b64url(packHexes(cells)) };
  const features = heatFeatures({ grid: grid as never, scale: "linear" });
  // Weights are shares of the longest stay: 60 000 of 600 000 ms is 0.1.
  expect(features.map(({ properties }) => Math.round(properties?.w * 10) / 10)).toEqual([0.1, 1]);
  const [, far] = features;
  // Cell q = 2 on a grid of 2 m is expected 4 m east of the anchor.
  const east = localDestination(ANCHOR.lat, ANCHOR.lon, 4, 90).lon;
  const ring = far?.geometry.type === "Polygon" ? (far.geometry.coordinates[0] ?? []) : [];
  // Six corners, and the first one again to close the ring as GeoJSON asks.
  expect(ring).toHaveLength(7);
  // The middle between the westmost and eastmost corner is the hexagon's centre. Seven digits of a
  // degree are about 4 mm here.
  expect((Math.min(...ring.map(([lon = 0]) => lon)) + Math.max(...ring.map(([lon = 0]) => lon))) / 2).toBeCloseTo(
    east,
    7,
  );
});

describe("a marker's drag", () => {
  const windowEvents = new EventTarget();
  // The drag can be called off by a blur of the window, so an event target is put in its place.
  beforeEach(() => void vi.stubGlobal("window", windowEvents));
  afterEach(() => void vi.unstubAllGlobals());

  function dragged() {
    const element = new EventTarget();
    const hearers = new Map<string, () => void>();
    // The marker's position, shared by the fake marker, `move` and `place`.
    let at = { lng: 1, lat: 1 };
    const marker = {
      getElement: () => element,
      getLngLat: () => ({ ...at, wrap: () => at }),
      setLngLat: ([lng = 0, lat = 0]: number[]) => {
        at = { lng, lat };
      },
      on: (name: string, hear: () => void) => hearers.set(name, hear),
    };
    const told: string[] = [];
    // A start comes without a place and is told as the bare word, since the trim removes the
    // space.
    const tell = (name: string) => (place?: { lon: number }) => void told.push(`${name} ${place?.lon ?? ""}`.trim());
    guardMarkerDrag(marker as never, { start: tell("start"), drag: tell("drag"), end: tell("end") });
    const press = () => element.dispatchEvent(Object.assign(new Event("pointerdown"), { isPrimary: true }));
    const move = (name: string, lng: number) => {
      // The position changes before the event is heard, as with a real marker.
      at = { lng, lat: 1 };
      hearers.get(name)?.();
    };
    return { told, press, move, place: () => at.lng };
  }

  it("tells where the marker goes", () => {
    const { told, press, move } = dragged();
    press();
    move("dragstart", 1);
    move("drag", 2);
    move("dragend", 3);
    expect(told).toEqual(["start", "drag 2", "end 3"]);
  });

  it("ends where it began when it is called off, once", () => {
    const { told, press, move, place } = dragged();
    press();
    move("dragstart", 1);
    move("drag", 2);
    windowEvents.dispatchEvent(new Event("blur"));
    move("drag", 3);
    // This leaves the marker at 4, so the place of 1 expected below shows that it is put back even
    // after the drag was called off.
    move("dragend", 4);
    expect(told).toEqual(["start", "drag 2", "end 1"]);
    expect(place()).toBe(1);
  });
});

it("asks the core for the heat as long as it is shown", () => {
  vi.useFakeTimers();
  const asked: unknown[] = [];
  const { callbacks } = new SwingHeatChoice({
    anchor: { setSwingHeat: () => undefined, setSwingHeatMark: () => false },
    command: ({ on }) => asked.push(on),
    placeOf: () => null,
    offer: () => undefined,
  });
  callbacks.onSwingHeat(true);
  vi.advanceTimersByTime(59_000);
  callbacks.onSwingHeat(false);
  vi.advanceTimersByTime(60_000);
  // One request at the switch, one repeat within the 59 seconds, and one to stop. The further
  // minute adds nothing, so the repeating ends with the switch.
  expect(asked).toEqual([true, true, false]);
  vi.useRealTimers();
});

it("moves the mark in the heat with the boat, and tells when she is heard no more", () => {
  vi.useFakeTimers({ now: 1_000_000 });
  const marks: unknown[] = [];
  let place: SwingPlace | null = { lat: 46, lon: 2, time: 1_000_000, device: null };
  const heat = new SwingHeatChoice({
    anchor: { setSwingHeat: () => undefined, setSwingHeatMark: (mark) => marks.push([mark?.at.lat, mark?.silent]) > 0 },
    command: () => undefined,
    placeOf: () => place,
    offer: () => undefined,
  });
  // `end` is written latitude first: its 45 is what the last mark shows.
  const grid = { acc: null, cov: 1, end: [45, 2], last: 900_000 } as never;
  heat.take({ set: 1, sources: [{ key: "boat", by: "", name: "", grid }] });
  expect(heat.run({ timeMs: 0, input: true })).toBe(false);
  heat.callbacks.onSwingHeat(true);
  // The clock jumps to the moment that the heat itself names. The boat's place is unchanged, but
  // its mark now counts as silent.
  vi.setSystemTime(heat.quietAt);
  heat.run({ timeMs: 0, input: true });
  // Without a place for the boat, the mark falls back to the grid's end and stays silent.
  place = null;
  heat.run({ timeMs: 0, input: true });
  expect(marks).toEqual([
    [46, false],
    [46, true],
    [45, true],
  ]);
  heat.callbacks.onSwingHeat(false);
  vi.useRealTimers();
});
