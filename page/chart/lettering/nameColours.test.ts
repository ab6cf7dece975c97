/*
 * Compiles the colour of names with the style specification's own evaluator, for a look with
 * imagery on land only, and checks that a town is coloured as over imagery and a bay as over the
 * plain chart.
 */
import { createExpression } from "@maplibre/maplibre-gl-style-spec";
import { expect, test } from "vitest";
import { VESSEL_PALETTE } from "../map/chartPalette.ts";
import { nameColours, textColours } from "./nameColours.ts";

const look = { theme: "day", traditional: false, cover: "land", vessel: VESSEL_PALETTE.day } as const;

test.each([
  ["town", textColours({ ...look, cover: "all" })],
  ["bay", textColours(look)],
])("with imagery ashore, the name of a %s is read on its own ground", (cls, colours) => {
  const made = createExpression(nameColours(look)["text-color"]);
  if (made.result === "error") throw new Error(made.value.map(({ message }) => message).join());
  const colour = made.value.evaluate({ zoom: 10 }, { type: "Point", properties: { cls } } as never);
  expect(colour).toBe(colours["text-color"]);
});
