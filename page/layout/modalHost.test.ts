/*
 * Checks where dialogs may begin, with plain boxes in place of a rendered page: window sizes and
 * alarm positions vary, the readouts' box stays fixed.
 */
import { expect, test } from "vitest";
import type { Box } from "./box.ts";
import { dialogArea } from "./modalHost.ts";

const box = (left: number, top: number, right: number, bottom: number): Box => ({ left, top, right, bottom });
const HUD = box(8, 8, 216, 150);

// In the sideways case the strip under both boxes counts as 640 by 122, its width capped at 640.
// The space right of 216 counts as 524 by 360, so it wins.
test.each<[string, Box, readonly Box[], { readonly top: number; readonly left: number }]>([
  ["a wide window", box(0, 0, 1440, 900), [], { top: 0, left: 216 }],
  ["a wide window with an alarm", box(0, 0, 1440, 900), [box(8, 160, 400, 240)], { top: 240, left: 0 }],
  ["a phone with an alarm", box(0, 0, 390, 844), [box(8, 160, 382, 240)], { top: 240, left: 0 }],
  [
    ...(["a phone held sideways with an alarm under its readouts", box(0, 0, 740, 360)] as const),
    ...([[box(8, 160, 216, 238)], { top: 0, left: 216 }] as const),
  ],
  ["one with an alarm across it", box(0, 0, 740, 360), [box(8, 0, 732, 60)], { top: 60, left: 216 }],
])("dialogs cover no alarm and no readouts, and have the most of %s", (_, room, alerts, area) => {
  expect(dialogArea(room, alerts, [HUD])).toEqual(area);
});
