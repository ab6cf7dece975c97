/*
 * Checks which features give an alert and how the lines of a spot are cut short, with cards made
 * by the real featureCard from bare properties and no sources.
 */
import { expect, it } from "vitest";
import { featureCard, featureLines } from "./featureCard.ts";

const card = (properties: Readonly<Record<string, unknown>>) => featureCard(properties, new Map());

it.each([
  [{ cls: "cable_area", noAnchor: true, restrn: "Anchoring prohibited" }, "Cable area · no anchoring"],
  [{ cls: "mpa", name: "Gannet Reserve", restrn: "Speed restricted" }, /Gannet Reserve · Speed restricted$/],
  [{ cls: "pipeline" }, "Pipeline"],
  [{ cls: "buoy", name: "Port" }, null],
])("%j warns of anchoring there", (properties, alert) => {
  const found = card(properties).alert;
  if (alert instanceof RegExp) expect(found).toMatch(alert);
  else expect(found).toBe(alert);
});

// Five marks are cut to the first three, while the area, passed last and twice, still comes
// through as one alert.
it("an area where nobody may anchor is told of at once, however many marks stand before it", () => {
  const marks = ["A", "B", "C", "D", "E"].map((name) => card({ cls: "mooring", name }));
  const area = card({ cls: "restricted", noAnchor: true });
  const { alerts, lines } = featureLines([...marks, area, area]);
  expect(alerts).toEqual([area.alert]);
  expect(lines).toEqual(["A", "B", "C"].map((name) => `Mooring · ${name}`));
});
