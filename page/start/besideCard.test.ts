import { expect, it } from "vitest";
import { besideCard, isBesideCard } from "./besideCard.ts";

it.each([
  ["over the card", { x: 195, y: 230 }, { width: 390, height: 844 }, true],
  ["under the card", { x: 195, y: 600 }, { width: 390, height: 844 }, false],
  ["beside the card of a phone held sideways", { x: 550, y: 180 }, { width: 740, height: 360 }, true],
  ["under that one", { x: 200, y: 180 }, { width: 740, height: 360 }, false],
])("knows whether one sees a boat %s", (_, spot, page, isSeen) => {
  expect(isBesideCard(spot, besideCard(310, page), page)).toBe(isSeen);
});
