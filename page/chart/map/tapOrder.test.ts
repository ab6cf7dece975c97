/*
 * Checks who gets a tap by sending made-up clicks through `TapOrder` and noting whose action ran.
 * `made` catches the click handler that the constructor registers; `tap` calls it and returns the
 * names noted since the last tap. A larger x is within reach of fewer takers, so one number
 * decides who could answer.
 */
import type { MapMouseEvent } from "maplibre-gl";
import { expect, test, vi } from "vitest";
import type { ScreenPoint } from "./chartHost.ts";
import { TapOrder } from "./tapOrder.ts";

vi.stubGlobal("Element", class {});

/** A chart on which taps are told apart by how far right they are: each taker reaches as far as its number. */
function made() {
  const heard: string[] = [];
  let click = (_: MapMouseEvent) => {};
  let wasLong = false;
  const order = new TapOrder({
    map: {
      on: (_: string, hear: never) => {
        click = hear;
      },
    } as never,
    press: {
      // Answers once and forgets, so a long press uses up a single click.
      consumeLongPressClick: () => {
        const answer = wasLong;
        wasLong = false;
        return answer;
      },
    },
    taps: { after: (_, act) => act() },
  });
  const within = (name: string, reachPx: number) => (tap: { readonly point: ScreenPoint }) =>
    tap.point.x <= reachPx ? () => void heard.push(name) : null;
  const things = (name: string, reachPx: number) => ({
    hitsAt: ({ x }: ScreenPoint) =>
      x <= reachPx ? [{ key: name, label: name, lat: 0, lon: 0, select: () => void heard.push(name) }] : [],
  });
  const tap = (x: number, isLong = false) => {
    wasLong = isLong;
    const lngLat = { wrap: () => ({ lng: 0, lat: 0 }) };
    click({ originalEvent: new Event("click"), lngLat, point: { x, y: 0 }, defaultPrevented: false } as never);
    return heard.splice(0);
  };
  return { order, within, things, tap };
}

test("work on the map takes a tap first, then the anchor, then the thing that lies on top, last the spot", () => {
  const { order, within, things, tap } = made();
  // Whoever comes first does not matter.
  order.add("spot", within("spot", 100));
  // Added in another order than their ranks. At 30 all three are in reach and the vessel wins; at
  // 40 the mark wins over the place.
  order.addThings("destination-pin", things("place", 40));
  order.addThings("ais-marks", things("vessel", 30));
  order.addThings("user-mark-icon", things("mark", 50));
  order.add("anchor", within("anchor", 20));
  let isWorking = false;
  // Asked anew at each tap. While work goes on, its empty action still counts as an answer, so
  // nobody after it is asked.
  const end = order.add("work", () => (isWorking ? () => {} : null));

  const places = [10, 30, 40, 50, 90, 101];
  expect(places.map((x) => tap(x))).toEqual([["anchor"], ["vessel"], ["mark"], ["mark"], ["spot"], []]);
  expect(order.hitsAt({ x: 30, y: 0 }).map(({ key }) => key)).toEqual(["vessel", "mark", "place"]);
  isWorking = true;
  expect(places.flatMap((x) => tap(x))).toEqual([]);
  // `isWorking` is still true, so the anchor can get the next tap only because the taker is gone.
  end();
  expect(tap(10)).toEqual(["anchor"]);
});

test("of several things the user chooses one; a charted mark alone is told of with its spot", () => {
  const { order, within, things, tap } = made();
  order.add("spot", within("spot", 100));
  order.addThings("destination-pin", things("place", 40));
  order.addThings("feat-pt", {
    hitsAt: ({ x }) =>
      x <= 60 ? [{ key: "buoy", label: "Buoy", lat: 0, lon: 0, isOfSpot: true, select: () => {} }] : [],
  });
  const spread = vi.fn();
  order.onSeveral((_, hits) => spread(hits.map(({ hit }) => hit.key)));
  // At 50 the buoy is alone and leaves the tap to the spot. At 30 the place is in reach too, so
  // the choice is offered and nothing is selected yet.
  expect([tap(50), tap(30)]).toEqual([["spot"], []]);
  expect(spread.mock.calls).toEqual([[["place", "buoy"]]]);
});

test("the click that ends a long press means nothing, and the next one does", () => {
  const { order, within, tap } = made();
  order.add("spot", within("spot", 100));
  expect([tap(10, true), tap(10)]).toEqual([[], ["spot"]]);
});
