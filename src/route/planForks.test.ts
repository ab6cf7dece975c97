/*
 * Takes a plan of three stops through a fork: an alternate is added beside the first leg, its ways
 * are compared by length, and then it is chosen. Adding it must leave the active way as it was;
 * only the choice changes that.
 */
import { expect, test } from "vitest";
import { madePlan } from "../../test/made/madePlan.ts";
import { activePath } from "./activePath.ts";
import { linearGraph } from "./planEdits.ts";
import { chooseWay, stopChoices, withAlternate } from "./planForks.ts";
import { parsePlan } from "./planRecord.ts";

const stop = (id: string, lon: number) => ({ id, name: id, lat: 0, lon });
const PLAN = madePlan(linearGraph([stop("a", 0), stop("b", 0.1), stop("c", 0.2)]));

test("an alternate stands beside its leg, is no longer than it must be, and is followed once it is chosen", () => {
  const forked = withAlternate(PLAN, "a", "x");
  expect(forked && parsePlan(forked)).toEqual(forked);
  if (!forked) return;
  expect(activePath(forked).points.map(({ id }) => id)).toEqual(["a", "b", "c"]);
  const [straight, round] = stopChoices(forked, "a");
  // A tenth of a degree on the equator is about 11,119 m; the -1 allows 5 m either way.
  expect(straight).toMatchObject({ to: { id: "b" }, selected: true, lengthM: expect.closeTo(11_119, -1) });
  // Only as far as where both meet.
  expect(round).toMatchObject({ to: { id: "x" }, selected: false, lengthM: expect.closeTo(12_446, -1) });
  const chosen = chooseWay(forked, "a", "x");
  expect(activePath(chosen).points.map(({ id }) => id)).toEqual(["a", "x", "b", "c"]);
  // Choosing moves the selection, not the order of the ways.
  expect(stopChoices(chosen, "a").map(({ selected }) => selected)).toEqual([false, true]);
  expect(stopChoices(chosen, "b")).toEqual([]);
  // No leg leaves the last stop, so nothing can stand beside it.
  expect(withAlternate(PLAN, "c", "x")).toBeUndefined();
});
