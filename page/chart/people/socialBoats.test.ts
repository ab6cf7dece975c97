/*
 * Feeds captionsWithRoom boats at plain pixel positions. "Solveig" takes 52.5 pixels, so the box
 * of "left of her" spans x 112 to 164.5 and meets the own boat's 124 to 156.
 */
import { expect, test } from "vitest";
import { captionsWithRoom } from "./socialBoats.ts";

test("friends' names lie neither on each other nor on the own boat, and live boats go first", () => {
  const boat = (id: string, lon: number, lat: number, live = true) => ({ id, lon, lat, live, caption: "Solveig" });
  const boats = [
    ...[boat("left of her", 100, 100), boat("alone", 100, 300), boat("gone", 400, 300, false)],
    ...[boat("beside the gone one", 410, 305), boat("right of her", 160, 100)],
  ];
  const free = captionsWithRoom(boats, ({ lon, lat }) => ({ x: lon, y: lat }), { lon: 140, lat: 100 });
  expect([...free]).toEqual(["alone", "beside the gone one", "right of her"]);
});
