// The page as the walk through its arrangements sees it.
import { boxOf, HAIR_PX, isShown, shownChildren, widthOf } from "./box.ts";
import { type BandSide, type Cost, FIT_STEPS, type FitStep, type FitSurface, type RowStep } from "./layoutFit.ts";
import { type ChartView, chartShortfall, coveringBoxes, overflow, type Shortfalls } from "./layoutMeasure.ts";
import type { LayoutParts } from "./layoutParts.ts";

/** A stage that is narrower has its status lines beside the tools, over the chart. */
export const WIDE_PX = 700;

/** A status line that is narrower than this is hard to read. */
const READABLE_PX = 200;

const WARNING = '.qm-status-box > .qm-sline[data-whole][data-sev="warn"]:not([data-off], [data-refused])';
const LINES = ".qm-status-box > .qm-sline";

export interface PageFacts {
  readonly gesture: boolean;
  readonly taskNarrow: boolean;
  readonly alarmFocus: boolean;
  chart(): ChartView;
  /** Places the open drawers, and measures what cannot scroll. */
  shortfalls(): Shortfalls;
  editedInView(): boolean;
}

export class PageFitSurface implements FitSurface {
  private readonly parts: LayoutParts;
  private readonly facts: PageFacts;
  private side: BandSide = "row";
  private scrolledLines = 0;
  /** What the arrangements of this fit cost: the walks come by many of them again. */
  private readonly costs = new Map<string, Cost>();
  notes: string[] = [];

  constructor(parts: LayoutParts, facts: PageFacts) {
    this.parts = parts;
    this.facts = facts;
  }

  get gesture(): boolean {
    return this.facts.gesture;
  }

  get taskNarrow(): boolean {
    return this.facts.taskNarrow;
  }

  get alarmFocus(): boolean {
    return this.facts.alarmFocus;
  }

  has(step: FitStep): boolean {
    return this.parts.shell.classList.contains(step);
  }

  put(step: FitStep, on: boolean): void {
    this.parts.shell.classList.toggle(step, on);
    if (step === "fit-hud") this.fitHud();
  }

  /** As no fit has touched it: readouts that still stand beside the chart would count as height that is taken. */
  clear(): void {
    this.parts.shell.classList.remove(...FIT_STEPS);
    this.yielded = 0;
    this.band = "row";
  }

  get band(): BandSide {
    return this.side;
  }

  set band(side: BandSide) {
    this.side = side;
    this.parts.shell.dataset.band = side;
    this.fitHud();
  }

  get yielded(): number {
    return this.scrolledLines;
  }

  /** The last lines that are no errors may scroll away; the box is as high as the others need. */
  set yielded(count: number) {
    this.scrolledLines = count;
    const lines = [...this.parts.regions.band.querySelectorAll<HTMLElement>(LINES)];
    const yielding = lines.filter((line) => line.dataset.whole !== undefined && line.dataset.sev !== "error");
    const scrolls = new Set(count > 0 ? yielding.slice(-count) : []);
    let height = 0;
    for (const line of lines) {
      line.toggleAttribute("data-scrolls", scrolls.has(line));
      if (!scrolls.has(line)) height += line.offsetHeight;
    }
    const { style } = this.parts.shell;
    if (count > 0) style.setProperty("--status-row-max", `${height}px`);
    else style.removeProperty("--status-row-max");
  }

  /** The page may have changed since the last fit. */
  forgetCosts(): void {
    this.costs.clear();
  }

  cost(): Cost {
    const { className, dataset, style } = this.parts.shell;
    const arrangement = [className, dataset.report, this.side, this.yielded, style.cssText].join("|");
    const known = this.costs.get(arrangement);
    if (known) return known;
    const cost = this.measured();
    this.costs.set(arrangement, cost);
    return cost;
  }

  private measured(): Cost {
    const short = this.facts.shortfalls();
    const { over, held } = overflow(this.parts, this.side, short);
    return { over, held, chart: chartShortfall(this.facts.chart(), coveringBoxes(this.parts)) };
  }

  warnings(): number {
    return this.parts.regions.band.querySelectorAll(WARNING).length;
  }

  editedInView(): boolean {
    return this.facts.editedInView();
  }

  private get hud(): HTMLElement | null {
    return this.parts.regions.band.querySelector<HTMLElement>(".qm-hud");
  }

  get hudShown(): boolean {
    const { hud } = this;
    return hud !== null && isShown(boxOf(hud));
  }

  hudAcross(): boolean {
    const { hud } = this;
    return hud !== null && this.side === "row" && hud.scrollWidth > hud.clientWidth + 1;
  }

  /** Readouts wider than the page take a second row. */
  fitHud(): void {
    const { classList } = this.parts.shell;
    classList.remove("fit-hudwind");
    classList.toggle("fit-hudwind", this.hudAcross());
  }

  rowFits(step: RowStep): boolean {
    const { foot, regions } = this.parts;
    if (step === "fit-footrow") return foot.scrollWidth <= foot.clientWidth + 1;
    const lines = [...regions.band.querySelectorAll(LINES)].filter((line) => isShown(boxOf(line)));
    if (step === "fit-linesrow") return lines.every((line) => widthOf(boxOf(line)) >= READABLE_PX - HAIR_PX);
    const hudWidth = shownChildren(regions.band).find(({ element }) => element === this.hud);
    const beside = widthOf(boxOf(regions.band)) - (hudWidth ? widthOf(hudWidth.box) : 0);
    const isBeside = this.side === "row" && this.parts.shell.classList.contains("status-wide");
    return lines.length === 0 || !isBeside || beside >= READABLE_PX;
  }

  note(words: string): void {
    this.notes.push(words);
  }
}
