// Which of the compact arrangements a page needs so that nothing lies outside the screen and the chart keeps its room.

/**
 * The arrangements, as classes of the shell, in the order in which they are tried: first those that nobody misses, at
 * last those that cost a reading. "fit-hudwind" is set by the readouts' own width, never by a walk.
 */
export const FIT_STEPS = [
  "fit-labels",
  "fit-info",
  "fit-zoom",
  "fit-tooloverflow",
  "fit-rail",
  "fit-card",
  "fit-console",
  "fit-linesrow",
  "fit-statusunder",
  "fit-footrow",
  "fit-offchart",
  "fit-hud",
  "fit-secondary",
  "fit-cardscroll",
  "fit-consolescroll",
  "fit-statusscroll",
  "fit-agroundside",
  "fit-statusalarm",
  "fit-u",
  "fit-hudwind",
  "fit-cardhide",
] as const;

export type FitStep = (typeof FIT_STEPS)[number];

export interface Cost {
  /** Pixels of content that lie outside their room. */
  readonly over: number;
  /** Those of them that belong to what must be seen: alarms, readouts, and the bar at the bottom. */
  readonly held: number;
  /** Cells that the chart lacks. */
  readonly chart: number;
}

/** Differences of less than this come from rounding. */
const SAME_PX = 0.5;

/** What must be seen comes before all else, then whatever lies outside, then the chart. */
export function better(a: Cost, b: Cost): boolean {
  if (Math.abs(a.held - b.held) > SAME_PX) return a.held < b.held;
  if (Math.abs(a.over - b.over) > SAME_PX) return a.over < b.over;
  return a.chart < b.chart;
}

export type BandSide = "row" | "col";

/** An arrangement of the page, to measure, compare and put back. */
export interface Fit {
  readonly steps: readonly FitStep[];
  readonly cost: Cost;
  readonly band: BandSide;
  /** How many warning lines may scroll away. */
  readonly yielded: number;
}

/** What the walk does to the page, and asks of it. */
export interface FitSurface {
  has(step: FitStep): boolean;
  put(step: FitStep, on: boolean): void;
  cost(): Cost;
  /** The readouts lie across the top, or stand beside the chart. */
  band: BandSide;
  yielded: number;
  /** A finger or the mouse drags something: what is there stays. */
  readonly gesture: boolean;
  /** A task is open and does not take the page's whole width. */
  readonly taskNarrow: boolean;
  readonly hudShown: boolean;
  readonly alarmFocus: boolean;
  /** Warning lines that are shown. */
  warnings(): number;
  /** The field that is being edited can be seen, or none is. */
  editedInView(): boolean;
  /** Whether the row that a step makes holds what it should. */
  rowFits(step: RowStep): boolean;
  /** The readouts need more than their one row. */
  hudAcross(): boolean;
  /** Notes for the report. */
  note(words: string): void;
}

const ROW_STEPS = ["fit-footrow", "fit-linesrow", "fit-statusscroll"] as const;
export type RowStep = (typeof ROW_STEPS)[number];

const isRowStep = (step: FitStep): step is RowStep => ROW_STEPS.some((row) => row === step);

/** Only for an alarm that would not fit otherwise. The latter hides warnings: never for a little more chart. */
const ALARM_STEPS: readonly FitStep[] = ["fit-agroundside", "fit-statusalarm"];

export const stepsOf = (page: FitSurface): FitStep[] => FIT_STEPS.filter((step) => page.has(step));
const isBad = ({ over, chart }: Cost) => over > 0 || chart > 0;
const fitNow = (page: FitSurface, cost: Cost): Fit => ({
  steps: stepsOf(page),
  cost,
  band: page.band,
  yielded: page.yielded,
});

/** An arrangement that was measured before. */
export function putBack(page: FitSurface, fit: Fit): Fit {
  page.band = fit.band;
  page.yielded = fit.yielded;
  for (const step of FIT_STEPS) if (step !== "fit-hudwind") page.put(step, fit.steps.includes(step));
  return fit;
}

export interface FitOptions {
  readonly start?: readonly FitStep[];
  readonly without?: readonly FitStep[];
  /** The card may go although a task is open beside it. */
  readonly cardMayGo?: boolean;
}

/** Takes steps until everything fits or none helps any more, then gives back those that turned out needless. */
export function fitSteps(page: FitSurface, { start = [], without = [], cardMayGo = false }: FitOptions = {}): Fit {
  for (const step of start) page.put(step, true);
  let cost = page.cost();
  let changed = true;
  while (changed) {
    changed = false;
    for (const step of FIT_STEPS) {
      if (!isBad(cost)) break;
      if (step === "fit-cardhide") {
        if (changed) break;
        // The user has just opened it: it does not go for a little more chart.
        if (cost.over === 0 && !page.alarmFocus) continue;
        if (page.taskNarrow && !cardMayGo) continue;
      }
      if (step === "fit-statusalarm" && !(page.alarmFocus && cost.over > 0)) continue;
      if (step === "fit-hudwind" || page.has(step) || without.includes(step)) continue;
      const next = tryStep(page, step, cost);
      if (!next) continue;
      cost = next;
      changed = true;
    }
  }
  return fitNow(page, page.gesture ? cost : giveBack(page, cost));
}

/** The cost with the step, or nothing where it does not help: then it is undone. */
function tryStep(page: FitSurface, step: FitStep, before: Cost): Cost | null {
  const added = [step];
  page.put(step, true);
  let fits = page.editedInView() && (!isRowStep(step) || page.rowFits(step));
  if (!fits && step === "fit-statusscroll" && !page.has("fit-hud") && page.hudShown && page.editedInView()) {
    added.push("fit-hud");
    page.put("fit-hud", true);
    fits = page.rowFits(step);
  }
  const cost = fits ? page.cost() : before;
  if (fits && better(cost, before)) return cost;
  for (const undone of added) page.put(undone, false);
  return null;
}

/** Takes back, last first, whatever the page fits without. */
function giveBack(page: FitSurface, fitted: Cost): Cost {
  let again = true;
  while (again) {
    again = false;
    for (const step of FIT_STEPS.toReversed()) {
      if (!page.has(step) || step === "fit-hudwind" || (step === "fit-hud" && page.band === "col")) continue;
      page.put(step, false);
      if (fitsAsWell(page, fitted)) again = true;
      else page.put(step, true);
    }
  }
  return page.cost();
}

function fitsAsWell(page: FitSurface, fitted: Cost): boolean {
  const { over, held, chart } = page.cost();
  return (
    held <= fitted.held + SAME_PX &&
    over <= fitted.over + SAME_PX &&
    chart <= fitted.chart &&
    page.editedInView() &&
    (page.has("fit-hud") || !page.hudAcross()) &&
    ROW_STEPS.every((step) => !page.has(step) || page.rowFits(step))
  );
}

/** Lets warning lines scroll away, one after the other, while that brings into view what must be seen. */
function yieldLines(page: FitSurface, fit: Fit): Fit {
  const bad = ({ cost }: Fit) => cost.over > 0 || (page.alarmFocus && cost.chart > 0);
  if (!bad(fit)) return fit;
  const lines = page.warnings();
  let best = fit;
  for (let count = fit.yielded + 1; count <= lines && bad(best); count++) {
    page.yielded = count;
    const next = fitSteps(page);
    const { over, held, chart } = next.cost;
    page.note(`${page.band} ${count} of ${lines}: over ${over.toFixed(1)}, held ${held.toFixed(1)}, chart ${chart}`);
    if (page.alarmFocus ? better(next.cost, best.cost) : yieldsMore(next.cost, best.cost)) best = next;
  }
  if (best !== fit) page.note(`kept ${best.yielded}`);
  return putBack(page, best);
}

function yieldsMore(next: Cost, best: Cost): boolean {
  if (best.held - next.held > SAME_PX) return true;
  return Math.abs(best.held - next.held) <= SAME_PX && best.over - next.over > SAME_PX;
}

function clear(page: FitSurface, band: BandSide): void {
  for (const step of FIT_STEPS) page.put(step, false);
  page.yielded = 0;
  page.band = band;
}

/** The newer arrangement, which the page has now, or the older one put back. */
function keepBetter(page: FitSurface, newer: Fit, older: Fit): Fit {
  return better(newer.cost, older.cost) ? newer : putBack(page, older);
}

/** From no step to the arrangement that shows the most. `columnWorthTrying`: the screen is low and wide. */
export function walkLayout(page: FitSurface, columnWorthTrying: boolean): Fit {
  clear(page, "row");
  let fit = fitSteps(page, { without: ALARM_STEPS });
  // Before the card goes, the readouts stand beside the chart.
  const hidesCard = fit.steps.includes("fit-cardhide") && !page.alarmFocus;
  if (columnWorthTrying && (isBad(fit.cost) || hidesCard)) {
    clear(page, "col");
    const column = yieldLines(page, fitSteps(page, { start: ["fit-hud"] }));
    const showsCard = hidesCard && !column.steps.includes("fit-cardhide") && !yieldsMore(fit.cost, column.cost);
    fit = showsCard ? column : keepBetter(page, column, fit);
  }
  if (fit.cost.over > 0) {
    clear(page, "row");
    fit = keepBetter(page, fitSteps(page), fit);
  }
  if (page.taskNarrow && fit.cost.over > 0) fit = fitSteps(page, { cardMayGo: true });
  return yieldLines(page, keepCard(page, fit));
}

/** Whoever taps the chart wants to read what is there: warning lines scroll away before its card goes. */
function keepCard(page: FitSurface, fit: Fit): Fit {
  if (page.alarmFocus || page.taskNarrow || !fit.steps.includes("fit-cardhide")) return fit;
  const lines = page.warnings();
  for (let count = fit.yielded + 1; count <= lines; count++) {
    clear(page, fit.band);
    page.yielded = count;
    const next = fitSteps(page, { without: [...ALARM_STEPS, "fit-cardhide"] });
    if (!yieldsMore(fit.cost, next.cost)) return next;
  }
  return putBack(page, fit);
}
