/*
 * Compiles what currentIcon returns with the style specification's own parser and evaluates it for
 * a point of one kind, so a malformed expression fails here as well as a wrong image name.
 */
import { createExpression } from "@maplibre/maplibre-gl-style-spec";
import { expect, test } from "vitest";
import { currentIcon } from "./currentMarks.ts";

test.each([
  [false, "flood", "current-flood-day"],
  [true, "flood", "current-barbed-day"],
  [true, "ebb", "current-ebb-day"],
])("the engraved look (%s) tells a %s by %s", (traditional, kind, image) => {
  const made = createExpression(currentIcon({ theme: "day", traditional }));
  if (made.result === "error") throw new Error(made.value.map(({ message }) => message).join());
  expect(made.value.evaluate({ zoom: 10 }, { type: "Point", properties: { kind } } as never)).toBe(image);
});
