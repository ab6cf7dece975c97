/*
 * Checks that steps and moves on a slider all count, even when several come before the next
 * drawing.
 */
import { expect, test, vi } from "vitest";
import type { SliderRow } from "../../elements/sliderRow.ts";
import { SettingSliders } from "./settingRows.ts";

/**
 * Hoisted along with the mock that writes to it; a plain constant would not be there yet when the
 * factory runs.
 */
const drawn = vi.hoisted(() => ({ row: null as SliderRow | null }));
vi.mock("../../elements/sliderRow.ts", () => ({
  sliderRow: (row: SliderRow) => {
    drawn.row = row;
  },
}));

test("a finger that is quicker than the drawing loses nothing", () => {
  let value = 2;
  const sliders = new SettingSliders(() => {});
  const range = { min: 1, max: 6, step: 0.1 };
  const draw = () => {
    const set = (next: number) => {
      value = next;
    };
    sliders.row({ ...{ key: "draft", label: "", range, value, set }, words: String });
    return drawn.row;
  };
  const row = draw();
  // All three steps go to the one row drawn at 2. Each starts from the last stepped value, so they
  // give 2.1, 2.2 and 2.3; from the drawn value they would all end at 2.1.
  for (let i = 0; i < 3; i++) row?.stepped(1, false);
  expect(value).toBe(2.3);
  row?.moved(4.5);
  row?.released();
  expect(value).toBe(4.5);
  // A new drawing forgets the stepped 2.3, so this step starts from the set 4.5.
  draw()?.stepped(-1, false);
  expect(value).toBe(4.4);
});
