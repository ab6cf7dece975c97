/*
 * Plays the screen and its copy as maps from pixel to text, so that the arithmetic of
 * `moveBetween` and `copyPieces` is tested without a graphics processor. Each pan builds the
 * screen from the copy and the strips, writes the strips back into the copy and compares every
 * pixel with the world.
 */
import { expect, test } from "vitest";
import { SeededRandom } from "../../../test/made/seededRandom.ts";
import { copyPieces, moveBetween } from "./keptMove.ts";

const [WIDTH, HEIGHT] = [23, 17];
const size = { width: WIDTH, height: HEIGHT };
/** What a pixel of the screen shows, counted from its lower left corner. */
const worldAt = (at: { x: number; y: number }, x: number, y: number) => `${at.x + x},${at.y - y}`;

test("a copy that is moved and filled up at its edges shows what the chart shows, however it is panned", () => {
  const random = new SeededRandom(20);
  const copy = new Map<string, string>();
  let at = { x: 5000, y: 5000 };
  let offset = { x: 0, y: 0 };
  for (let y = 0; y < HEIGHT; y += 1) for (let x = 0; x < WIDTH; x += 1) copy.set(`${x},${y}`, worldAt(at, x, y));
  for (let pan = 0; pan < 200; pan += 1) {
    // A step has to stay below 23 across and 17 down, or nothing of the copy is left and the move
    // is null.
    const to = { x: at.x + random.whole(-9, 9), y: at.y + random.whole(-9, 9) };
    const move = moveBetween(offset, at, to, size);
    if (!move) throw new Error("no move");
    const screen = new Map<string, string | undefined>();
    const [left, bottom, wide, high] = move.rest;
    for (let y = bottom; y < bottom + high; y += 1) {
      for (let x = left; x < left + wide; x += 1) {
        screen.set(`${x},${y}`, copy.get(`${(x + move.offset.x) % WIDTH},${(y + move.offset.y) % HEIGHT}`));
      }
    }
    for (const strip of move.strips) {
      const [x0, y0, w, h] = strip;
      for (let y = y0; y < y0 + h; y += 1)
        for (let x = x0; x < x0 + w; x += 1) screen.set(`${x},${y}`, worldAt(to, x, y));
      // The strip must be on the screen before it is copied from there. At an offset of 4 rows,
      // one of the full height 17 goes in as 13 rows from row 4 and 4 from row 0.
      for (const { to: place, from } of copyPieces(strip, move.offset, size)) {
        for (let y = 0; y < from[3]; y += 1) {
          for (let x = 0; x < from[2]; x += 1) {
            copy.set(`${place.x + x},${place.y + y}`, screen.get(`${from[0] + x},${from[1] + y}`) ?? "");
          }
        }
      }
    }
    const wrong = [...Array(WIDTH * HEIGHT).keys()].filter((i) => {
      const [x, y] = [i % WIDTH, Math.floor(i / WIDTH)];
      return screen.get(`${x},${y}`) !== worldAt(to, x, y);
    });
    expect(wrong).toEqual([]);
    // The copy is never filled afresh, so a pixel wrongly kept in one pan can show up in a later
    // one.
    [at, offset] = [to, move.offset];
  }
});

test("a copy serves neither between two pixels nor farther away than it reaches", () => {
  const from = { x: 100, y: 100 };
  const none = { x: 0, y: 0 };
  // Half a pixel is off by more than the tolerance of 0.0001, and a shift by the whole height
  // leaves 0 rows in common.
  expect(moveBetween(none, from, { x: 100.5, y: 100 }, size)).toBeNull();
  expect(moveBetween(none, from, { x: 100, y: 100 + HEIGHT }, size)).toBeNull();
  expect(moveBetween(none, from, from, size)?.strips).toEqual([]);
});
