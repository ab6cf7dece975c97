/*
 * Checks when a press on the tag button leads to the picker. The picker is a mock, and the choices
 * are held back until the test calls know(). In between it looks for the line about reading and,
 * in the second case, releases the follow as a closing viewer does.
 */
import "../../../test/made/pageGlobals.ts";
import { expect, test, vi } from "vitest";
import { pressesIn, said } from "../../../test/made/said.ts";
import type { Follow } from "../../elements/view.ts";
import { TagStrip } from "./tagStrip.ts";

/**
 * Hoisted, because vi.mock is moved above the imports and its factory needs this function.
 */
const picked = vi.hoisted(() => vi.fn());
vi.mock("./tagPicker.ts", () => ({ pickTagTarget: picked }));

test.each([
  ["opens once it is known who can be tagged", false, 1],
  ["does not open over what the user went on to", true, 0],
])("the choice of people %s", async (_, isLeft, times) => {
  picked.mockClear();
  let know = () => {};
  const choices = () =>
    new Promise<{ people: []; boats: [] }>((resolve) => {
      know = () => resolve({ people: [], boats: [] });
    });
  const [follow, template] = (new TagStrip({ choices }).of("photo") as { values: [Follow, () => unknown] }).values;
  const close = follow(() => {});
  pressesIn(template())[0]?.();
  expect(said(template())).toContain("Reading…");
  if (isLeft) close();
  know();
  // Lets the waiting promises run out before the calls are counted.
  await new Promise((done) => setTimeout(done));
  expect(picked).toHaveBeenCalledTimes(times);
});
