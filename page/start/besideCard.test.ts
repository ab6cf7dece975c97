/*
 * Counts the camera moves of a stub map, to check that it moves for a hidden spot and stays put
 * for a visible one or while a move is under way.
 */
import { expect, it } from "vitest";
import { besideCard, keepInSight } from "./besideCard.ts";

const UPRIGHT = { width: 390, height: 844 };
const SIDEWAYS = { width: 740, height: 360 };

// With a 310 px card the upright page is free down to y = 844 - 358 = 486, so 230 stays and 600
// moves; sideways, x must reach 370.
it.each([
  ["over the card", { x: 195, y: 230 }, UPRIGHT, false, 0],
  ["under the card", { x: 195, y: 600 }, UPRIGHT, false, 1],
  ["under the card while the map moves", { x: 195, y: 600 }, UPRIGHT, true, 0],
  ["beside the card of a phone held sideways", { x: 550, y: 180 }, SIDEWAYS, false, 0],
  ["under that one", { x: 200, y: 180 }, SIDEWAYS, false, 1],
])("brings a boat into sight: %s", (_, at, page, isMoving, moves) => {
  const moved: unknown[] = [];
  const map = { isMoving: () => isMoving, project: () => at, easeTo: (camera: unknown) => moved.push(camera) };
  keepInSight(map, [-30, 46.8], besideCard(310, page), page);
  expect(moved).toHaveLength(moves);
});
