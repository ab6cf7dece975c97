import { expect, test } from "vitest";
import type { ChartHost } from "../map/chartHost.ts";
import { OrnamentLayers } from "./ornamentLayers.ts";

test("no lines are left that meet in nothing while the rose gives way", () => {
  // Keeps the last value by layer and property, so both states can be read after the calls.
  const paint = new Map<string, unknown>();
  const map = {
    getLayer: () => ({}),
    getPaintProperty: () => undefined,
    setPaintProperty: (id: string, name: string, value: unknown) => paint.set(`${id} ${name}`, value),
  };
  const layers = new OrnamentLayers();
  layers.addLayers({ map, addSource: () => {}, addLayer: () => {}, put: () => {} } as unknown as ChartHost);
  const shown = () => ["ornament-rose icon-opacity", "rhumb-lines line-opacity"].map((name) => paint.get(name));
  layers.setFaded(true);
  expect(shown()).toEqual([0, 0]);
  layers.setFaded(false);
  expect(shown()).toEqual([1, 1]);
});

test("the day's rose, drawn late, does not take the place of the night's", async () => {
  const shown: unknown[] = [];
  const map = { hasImage: () => false, addImage: (_id: string, data: unknown) => shown.push(data) };
  const layers = new OrnamentLayers();
  layers.addLayers({ map, addSource: () => {}, addLayer: () => {}, put: () => {} } as unknown as ChartHost);
  const [day, night] = ["day", "night"].map((name) => ({ data: name as unknown as ImageData, pixelRatio: 1 }));
  // Replaced as soon as the first `draw` calls its maker, which happens before `draw` returns;
  // calling it later lets the day's picture finish.
  let finishDay = () => {};
  const late = layers.draw("rose", "day", async () => {
    await new Promise<void>((resolve) => {
      finishDay = resolve;
    });
    return day as NonNullable<typeof day>;
  });
  await layers.draw("rose", "night", async () => night as NonNullable<typeof night>);
  // By now "night" is the newest drawing of the rose, so the day's picture resolves without being
  // put on the map, and its promise still settles.
  finishDay();
  await late;
  expect(shown).toEqual(["night"]);
});
