/*
 * Runs the walk on a made page that is only numbers, so that each rule for choosing an arrangement
 * can be checked without a browser. A case says how much lies outside and what the steps save; the
 * walk changes the page through its steps, band and yielded lines, and reads the new cost after
 * each change. The result must match both in the returned fit and on the page itself. A last test
 * checks how two costs are ranked.
 */
import { expect, test } from "vitest";
import { better, FIT_STEPS, type FitStep, type FitSurface, walkLayout } from "./layoutFit.ts";

interface Made {
  /** Pixels that lie outside with no step taken, and how many each step brings in. */
  readonly over: number;
  /**
   * Savings add up over the steps that are on. A step that is not listed gains nothing, so the
   * walk undoes it.
   */
  readonly saves: Partial<Record<FitStep, number>>;
  readonly chart?: number;
  readonly chartSaves?: Partial<Record<FitStep, number>>;
  readonly warnings?: number;
  /**
   * Counts once for each line that scrolls away: of 50 pixels, one line at 30 leaves 20, and the
   * second leaves none.
   */
  readonly savesLine?: number;
  readonly savesColumn?: number;
  /**
   * While one of these steps is on, the edited field counts as out of view.
   */
  readonly refuses?: readonly FitStep[];
  readonly taskNarrow?: boolean;
  readonly alarm?: boolean;
}

function madePage(made: Made): FitSurface & { readonly notes: string[] } {
  const steps = new Set<FitStep>();
  const sum = (saves: Made["saves"] = {}) => [...steps].reduce((all, step) => all + (saves[step] ?? 0), 0);
  const notes: string[] = [];
  return {
    notes,
    band: "row",
    yielded: 0,
    gesture: false,
    taskNarrow: made.taskNarrow ?? false,
    hudShown: true,
    alarmFocus: made.alarm ?? false,
    has: (step) => steps.has(step),
    put: (step, on) => void (on ? steps.add(step) : steps.delete(step)),
    // A method, not an arrow function: `this` must be the page whose band and yielded the walk
    // sets. As held stays 0, only over and chart decide in these cases.
    cost() {
      const yielded = this.yielded * (made.savesLine ?? 0) + (this.band === "col" ? (made.savesColumn ?? 0) : 0);
      const over = Math.max(0, made.over - sum(made.saves) - yielded);
      return { over, held: 0, chart: Math.max(0, (made.chart ?? 0) - sum(made.chartSaves)) };
    },
    warnings: () => made.warnings ?? 0,
    editedInView: () => !made.refuses?.some((step) => steps.has(step)),
    rowFits: () => true,
    hudAcross: () => false,
    note: (words) => void notes.push(words),
  };
}

// After the name and the page come columnWorthTrying, then the steps, band and yielded lines that
// are expected. In the second case the labels leave 40 of 50 pixels and the card brings that to 0,
// so the readouts are never tried; the card alone saves 60, so the labels are given back.
test.each<[string, Made, boolean, readonly FitStep[], "row" | "col", number]>([
  ["a page that fits takes no step", { over: 0, saves: { "fit-labels": 9 } }, true, [], "row", 0],
  [
    "the first steps that are enough, without those that a later one made needless",
    { over: 50, saves: { "fit-labels": 10, "fit-card": 60, "fit-hud": 90 } },
    false,
    ["fit-card"],
    "row",
    0,
  ],
  [
    "a step that gains nothing is not taken",
    { over: 0, chart: 8, saves: {}, chartSaves: { "fit-rail": 8 } },
    false,
    ["fit-rail"],
    "row",
    0,
  ],
  ["the card goes last", { over: 50, saves: { "fit-hud": 50, "fit-cardhide": 90 } }, false, ["fit-hud"], "row", 0],
  [
    "the readouts stand beside the chart before the card goes",
    { over: 50, saves: { "fit-cardhide": 50 }, savesColumn: 50, warnings: 3, savesLine: 30 },
    true,
    ["fit-hud"],
    "col",
    0,
  ],
  [
    "warnings scroll away before the card goes",
    { over: 50, saves: { "fit-cardhide": 50 }, warnings: 3, savesLine: 30 },
    false,
    [],
    "row",
    2,
  ],
  [
    "the card goes where that helps no more",
    { over: 50, saves: { "fit-cardhide": 50 }, warnings: 1, savesLine: 30 },
    false,
    ["fit-cardhide"],
    "row",
    0,
  ],
  [
    "the card stays beside a task while anything else is enough",
    { over: 50, saves: { "fit-cardhide": 50 }, taskNarrow: true },
    false,
    ["fit-cardhide"],
    "row",
    0,
  ],
  [
    "a step that hides what is being typed is undone",
    { over: 50, saves: { "fit-card": 50, "fit-hud": 50 }, refuses: ["fit-card"] },
    false,
    ["fit-hud"],
    "row",
    0,
  ],
  [
    "warnings go for an alarm that does not fit otherwise",
    { over: 50, saves: { "fit-statusalarm": 50 }, alarm: true },
    false,
    ["fit-statusalarm"],
    "row",
    0,
  ],
  ["warnings stay where no alarm needs their room", { over: 50, saves: { "fit-statusalarm": 50 } }, true, [], "row", 0],
  [
    "warnings stay where an alarm only leaves less chart",
    { over: 0, chart: 50, saves: {}, chartSaves: { "fit-statusalarm": 50 }, alarm: true },
    true,
    [],
    "row",
    0,
  ],
  [
    "a low and wide screen may stand the readouts aside",
    { over: 50, saves: { "fit-hud": 10 }, savesColumn: 60 },
    true,
    ["fit-hud"],
    "col",
    0,
  ],
  [
    "as few warning lines scroll away as are enough",
    { over: 50, saves: {}, warnings: 4, savesLine: 30 },
    false,
    [],
    "row",
    2,
  ],
])("%s", (_, made, column, steps, band, yielded) => {
  const page = madePage(made);
  const fit = walkLayout(page, column);
  expect([fit.steps, fit.band, fit.yielded]).toEqual([steps, band, yielded]);
  // The walk may end by putting an older arrangement back, so the page must really have the steps
  // that the fit names.
  expect(FIT_STEPS.filter((step) => page.has(step))).toEqual(steps);
});

test("what must be seen comes before the rest, and the rest before the chart", () => {
  const cost = (held: number, over: number, chart: number) => ({ held, over, chart });
  // From best to worst. The 0.3 and the 5.4 lie within the half pixel that counts as equal, so
  // there the next measure decides.
  const ranked = [cost(0, 0, 0), cost(0, 0.3, 9), cost(0, 10, 0), cost(5, 5, 0), cost(5.4, 5, 1)];
  ranked.forEach((a, i) => {
    for (const b of ranked.slice(i + 1)) expect([better(a, b), better(b, a)]).toEqual([true, false]);
  });
});
