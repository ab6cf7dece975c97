// Keeps everything on the screen: measures the page after each change and picks the arrangement that shows the most.
import { setDialogLayer } from "../elements/dialogs.ts";
import { heedHeldPhone } from "../elements/heldPhone.ts";
import { heedOnlySeen } from "../elements/seenPress.ts";
import "./layout.css";
import type { Insets } from "../model/insets.ts";
import { queueFrameJob } from "../run/frameJobs.ts";
import { boxOf, heightOf, isShown, shownChildren, widthOf } from "./box.ts";
import { type OpenRoom, openChartPadding, openChartPaddingBeside, openRoom } from "./chartRoom.ts";
import { type Drawer, type Popover, placeDrawer, placePopover } from "./drawers.ts";
import { PageFitSurface, WIDE_PX } from "./fitSurface.ts";
import { KeyboardInset } from "./keyboardInset.ts";
import { better, type Cost, type Fit, type FitStep, fitSteps, putBack, stepsOf, walkLayout } from "./layoutFit.ts";
import {
  type ChartView,
  chartShortfall,
  coveringBoxes,
  innerBox,
  type Shortfalls,
  sheetShortfall,
  taskPanelWidth,
} from "./layoutMeasure.ts";
import { buildParts, type LayoutParts, type Region } from "./layoutParts.ts";
import { MapWork } from "./mapWork.ts";
import { criticalArea, ModalHost, showsPhoto } from "./modalHost.ts";
import { MoreTools } from "./moreTools.ts";
import { ReportSpot } from "./reportSpot.ts";
import type { TaskPanelFrame } from "./taskPanelFrame.ts";

export interface LayoutReport {
  readonly fitLevel: number;
  readonly steps: readonly FitStep[];
  readonly sheet: "open" | "closed";
  readonly pos: SheetSide;
  readonly band: "row" | "col";
  readonly modal: boolean;
  readonly task: boolean;
  readonly taskFullscreen: boolean;
  readonly taskHud: "normal" | "beside" | "covered";
  readonly heldYield: number;
  readonly cost: Cost;
  readonly notes: readonly string[];
}

type SheetSide = "bottom" | "side";

export interface OpenTask {
  readonly frame: TaskPanelFrame;
  /** A sheet is a page to read; beside a task the chart stays in use. */
  readonly surface: "sheet" | "task";
  /** It takes all the height it can get, such as a list of search results. */
  readonly tall: boolean;
  /** It takes the chart's place too. */
  readonly fullscreen: boolean;
  /** Fields to fill in, over a button that stays in sight. */
  readonly form?: boolean;
}

/** How much of the window stays chart, as a part of it: at rest, beside a task, and while an alarm sounds. */
const CHART_FLOOR = { rest: 0.45, task: 0.28, alarm: 0.35 } as const;

/** Lower and at least this wide: the readouts may stand beside the chart. */
const COLUMN = { maxHeight: 480, minWidth: 560 } as const;

/** A panel keeps its head and a row, in CSS pixels at the usual size. */
const LEAST_TASK = { scaledPx: 48, fixedPx: 64 } as const;

/** A form keeps its head, two rows and its button, but leaves the chart a part of what is free. */
const LEAST_FORM = { scaledPx: 290, part: 0.75 } as const;

/** In a lower one there is no room for a field over the button that sends it, at the usual size of words. */
const LOW_BODY_PX = 150;

/** In less, a dialog's answers stand under its words on a low screen too. */
const DIALOG_BESIDE_PX = 440;

const NO_FRAME: Insets = { top: 0, right: 0, bottom: 0, left: 0 };

/**
 * On a page that is low or wide a card that is narrower, in CSS pixels at the usual size, is a strip of broken words.
 * The largest words get no more than a phone held sideways has beside its readouts.
 */
const LEAST_CARD = { px: 240, maxScale: 1.5 } as const;

/** Lower than a phone held sideways ever is high. */
const LOW_PX = 480;

export class PageLayout {
  readonly parts: LayoutParts;
  readonly modal: ModalHost;
  readonly keyboard: KeyboardInset;
  readonly mapWork: MapWork;
  private readonly reportSpot: ReportSpot;
  private readonly surface: PageFitSurface;

  private pos: SheetSide = "bottom";
  private task: OpenTask | null = null;
  private tallHeld = false;
  private alarmFocus = false;
  private readonly gestures = new Set<string>();
  private readonly drawers = new Set<Drawer>();
  private readonly popovers = new Set<Popover>();
  private frame: Insets = NO_FRAME;
  private decoration: Element | null = null;

  private fit: Fit = { steps: [], cost: { over: 0, held: 0, chart: 0 }, band: "row", yielded: 0 };
  private readonly fitted = new Set<() => void>();
  private readonly reasons = new Set<string>();
  private frozen = false;
  /** When the user last touched the page or pressed a key, by the page's own clock. */
  private gestureAt = Number.NEGATIVE_INFINITY;
  passMs = 0;

  private readonly sizes: ResizeObserver;
  /** The sizes that the last fit left: an observer that hears of the fit's own changes must not start another. */
  private readonly left = new Map<Element, string>();
  private readonly openSpots = new Map<number, boolean>();
  /** Whoever could not wait for the frame may have fitted the page meanwhile. */
  private readonly fitJob = () => {
    if (this.reasons.size > 0) this.runFit();
  };

  constructor(host: HTMLElement) {
    this.parts = buildParts(host);
    setDialogLayer(this.parts.modalHost);
    const { shell, stage, taskbar, regions } = this.parts;
    this.mapWork = new MapWork(this.parts, () => this.queueFit("map work"));
    this.keyboard = new KeyboardInset(this.parts, () => this.queueFit("keyboard"));
    this.modal = new ModalHost(
      this.parts,
      () => this.gestureAt,
      () => this.queueFit("dialog"),
    );
    this.reportSpot = new ReportSpot(this.parts);
    this.surface = new PageFitSurface(this.parts, this.facts());
    this.sizes = new ResizeObserver((entries) => {
      for (const { target } of entries) {
        if (this.left.get(target) !== sizeOf(target)) this.queueFit(`size of ${nameOf(target)}`);
      }
    });
    for (const element of [shell, stage, taskbar, regions.band, regions.alert]) this.watchSize(element);

    const touched = (event: Event) => {
      if (event.isTrusted) this.gestureAt = performance.now();
    };
    window.addEventListener("pointerdown", touched, true);
    window.addEventListener("keydown", touched, true);
    heedOnlySeen();
    heedHeldPhone();
    for (const event of ["resize", "orientationchange"]) {
      window.addEventListener(event, () => this.queueFit("window"));
    }
    this.mount("rail", new MoreTools(this).root, "more-tools");
  }

  private facts() {
    const layout = this;
    return {
      get gesture() {
        return layout.gestures.size > 0;
      },
      get taskNarrow() {
        return layout.taskOpen && !layout.task?.fullscreen;
      },
      get alarmFocus() {
        return layout.alarmFocus;
      },
      chart: () => this.chartView(),
      shortfalls: () => this.shortfalls(),
      editedInView: () => this.keyboard.fieldInView(),
    };
  }

  // What others put into the page ------------------------------------------------------------------------------------

  /** `marker` names the element to tests and style sheets. */
  mount(region: Region, element: HTMLElement, marker?: string): void {
    if (marker !== undefined) element.dataset.ui = marker;
    const slot = this.parts.regions[region];
    if (region === "report") {
      if (!slot.isConnected) this.parts.shell.append(slot);
      const moved = new MutationObserver(() => this.queueFit("report button"));
      moved.observe(element, { attributes: true, attributeFilter: ["data-placed", "data-drag"] });
    }
    slot.append(element);
    // One card shows, the newest. It gives the place back to the one before.
    if (region === "card") {
      const opened = () => !element.hidden && slot.firstElementChild !== element && slot.prepend(element);
      new MutationObserver(opened).observe(element, { attributeFilter: ["hidden"] });
    }
    this.watchSize(element);
    this.queueFit(`mount ${marker ?? region}`);
  }

  /** The task that is open, or none. Its frame stands in the bar at the bottom or the side. */
  setTask(task: OpenTask | null): void {
    if (this.task && this.task.frame !== task?.frame) this.task.frame.root.remove();
    if (task && task.frame !== this.task?.frame) {
      this.parts.taskbar.prepend(task.frame.root);
      this.watchSize(task.frame.root);
    }
    task?.frame.root.classList.remove("collapsed");
    this.task = task;
    this.queueFit("task");
  }

  /** Keeps the open task as high as it can get, however little it shows at the moment. */
  holdTaskTall(on: boolean): void {
    this.tallHeld = on;
    this.queueFit("task height");
  }

  setAlarmFocus(on: boolean): void {
    if (on === this.alarmFocus) return;
    this.alarmFocus = on;
    this.parts.shell.classList.toggle("alarm-focus", on);
    this.queueFit("alarm");
  }

  /** Something follows the finger: until it ends, nothing else moves. */
  setGesture(name: string, on: boolean): void {
    if (on) this.gestures.add(name);
    else if (this.gestures.delete(name)) this.queueFit(`end of ${name}`);
  }

  openDrawer(drawer: Drawer): () => void {
    return this.openOver(this.drawers, drawer);
  }

  openPopover(popover: Popover): () => void {
    return this.openOver(this.popovers, popover);
  }

  private openOver<Overlay extends Drawer | Popover>(open: Set<Overlay>, overlay: Overlay): () => void {
    open.add(overlay);
    this.queueFit("overlay");
    return () => {
      if (open.delete(overlay)) this.queueFit("overlay closed");
    };
  }

  /** Leaves so many pixels free all around, for the chart's frame. */
  setFrame(width: number): void {
    this.frame = { top: width, right: width, bottom: width, left: width };
    this.parts.shell.style.setProperty("--frame", `${width}px`);
    this.queueFit("frame");
  }

  /** Adds the layer of drawings over the chart, under everything else. */
  decorate(layer: HTMLElement): void {
    this.decoration = layer;
    this.parts.shell.prepend(layer);
  }

  /** While frozen nothing is measured or moved. */
  freeze(on: boolean): void {
    this.frozen = on;
    if (!on) this.queueFit("thaw");
  }

  /** Calls after each fit. Answers how to end it. */
  onFitted(hear: () => void): () => void {
    this.fitted.add(hear);
    return () => this.fitted.delete(hear);
  }

  // What others ask of it --------------------------------------------------------------------------------------------

  /** A task has the whole page. */
  get taskFills(): boolean {
    return this.task?.fullscreen === true;
  }

  get taskOpen(): boolean {
    return this.task?.surface === "task";
  }

  get sheetOpen(): boolean {
    return this.task?.surface === "sheet";
  }

  openRoom(): OpenRoom {
    const over = [...this.drawers, ...this.popovers].map(({ element }) => element);
    return openRoom(this.parts, this.decoration, over, this.gap());
  }

  openChartPadding(extra = 0): Insets {
    return openChartPadding(this.parts, this.frame, extra);
  }

  openChartPaddingBeside(element: Element, margin = 24): Insets {
    return openChartPaddingBeside(this.parts, this.frame, element, margin);
  }

  report(): LayoutReport {
    const { fit, task, pos, modal, surface } = this;
    const hud = this.parts.shell.dataset.taskhud;
    return {
      fitLevel: fit.steps.length,
      steps: stepsOf(surface),
      sheet: this.sheetOpen ? "open" : "closed",
      pos,
      band: surface.band,
      modal: modal.open,
      task: this.taskOpen,
      taskFullscreen: task?.fullscreen ?? false,
      taskHud: hud === "beside" || hud === "covered" ? hud : "normal",
      heldYield: fit.yielded,
      cost: { ...fit.cost },
      notes: [...surface.notes],
    };
  }

  /** Fits until nothing changes any more, and answers the report. */
  async settle(passes = 20): Promise<LayoutReport> {
    let before = "";
    for (let pass = 0; pass < passes; pass++) {
      this.runFit();
      await nextFrame();
      await nextFrame();
      const report = this.report();
      const { width, height } = window.visualViewport ?? { width: 0, height: 0 };
      const now = JSON.stringify([innerWidth, innerHeight, width, height, this.parts.shell.className, report]);
      if (this.reasons.size === 0 && now === before) return report;
      before = now;
    }
    throw new Error(`layout did not settle in ${passes} passes`);
  }

  // The fit ----------------------------------------------------------------------------------------------------------

  queueFit(reason: string): void {
    this.reasons.add(reason);
    queueFrameJob(this.fitJob);
  }

  runFit(): void {
    if (this.frozen) return;
    const started = performance.now();
    this.reasons.clear();
    this.openSpots.clear();
    this.surface.forgetCosts();
    const keepScroll = scrollOffsets(this.parts.shell);
    const isStill = this.gestures.size === 0;

    this.keyboard.drop();
    if (isStill) {
      this.surface.notes = [];
      this.syncSides();
      this.modal.sync();
      // What follows is measured on the page as it is without them, or each fit would depend on the one before.
      this.surface.clear();
    } else this.surface.fitHud();
    const hasRoom = this.writeRoom();
    this.placePopovers();
    this.fit = isStill ? this.walk() : fitSteps(this.surface);
    if (!hasRoom) {
      // The lines that left the bar at the bottom too little may be put away by now.
      this.writeTaskRoom();
      this.fit = fitSteps(this.surface);
    }
    this.parts.shell.dataset.fit = String(this.fit.steps.length);
    // The last arrangement that was measured need not be the one that is kept.
    for (const drawer of this.drawers) this.placeDrawer(drawer);
    this.placePopovers();

    const area = criticalArea(this.parts);
    this.parts.shell.toggleAttribute("data-photo", showsPhoto(this.parts));
    const { style } = this.parts.shell;
    style.setProperty("--modal-top", `${area.top}px`);
    style.setProperty("--modal-left", `${area.left}px`);
    const isNarrow = widthOf(boxOf(this.parts.shell)) - area.left < DIALOG_BESIDE_PX * uiScale();
    this.parts.modalHost.toggleAttribute("data-narrow", isNarrow);
    const lift = this.keyboard.sync(area.top);
    if (isStill) this.placeReport(lift);
    this.modal.markReport();

    this.task?.frame.fitHead();
    this.task?.frame.markLow(LOW_BODY_PX * uiScale());
    keepScroll();
    for (const element of this.left.keys()) {
      if (element.isConnected) this.left.set(element, sizeOf(element));
      else this.unwatchSize(element);
    }
    this.passMs = performance.now() - started;
    for (const hear of this.fitted) hear();
  }

  private walk(): Fit {
    const { shell } = this.parts;
    const inner = innerBox(shell);
    const columnWorthTrying = heightOf(inner) < COLUMN.maxHeight && widthOf(inner) >= COLUMN.minWidth;
    shell.removeAttribute("data-report");
    this.reportSpot.reset();
    const plain = walkLayout(this.surface, columnWorthTrying);
    if (!this.reportSpot.hasButton) return plain;
    this.placeReport(0);
    const isOnCard = this.reportSpot.isOnCard;
    if (plain.cost.over === 0 && !isOnCard) return plain;
    shell.dataset.report = "aside";
    const aside = walkLayout(this.surface, columnWorthTrying);
    if (better(aside.cost, plain.cost) || (isOnCard && !better(plain.cost, aside.cost))) return aside;
    shell.removeAttribute("data-report");
    return putBack(this.surface, plain);
  }

  private placeReport(lift: number): void {
    this.reportSpot.place(lift, this.gap(), this.taskOpen);
  }

  /** Where sheets and tasks stand, and what of the rest shows beside them. */
  private syncSides(): void {
    const { task, pos: before } = this;
    const { shell, regions } = this.parts;
    // Over the bar of a phone held sideways a task would show little more than its title.
    const isSide = innerWidth >= WIDE_PX || innerHeight < LOW_PX;
    this.pos = isSide && innerWidth > innerHeight ? "side" : "bottom";
    if (before !== this.pos) this.parts.taskbar.style.removeProperty("max-height");
    const isFull = task?.fullscreen ?? false;
    const set = (name: string, value: string | undefined) => {
      if (value === undefined) delete shell.dataset[name];
      else shell.dataset[name] = value;
    };
    set("sheet", this.sheetOpen ? "open" : "closed");
    set("sheetpos", this.pos);
    set("task", this.taskOpen ? "open" : "closed");
    set("taskh", task?.tall || this.tallHeld ? "full" : "fit");
    set("taskfull", String(isFull));
    set("mapwork", String(this.mapWork.active));
    const hud = !task
      ? undefined
      : isFull && this.pos === "bottom"
        ? "covered"
        : this.pos === "side"
          ? "beside"
          : undefined;
    set("taskhud", hud);
    regions.band.querySelector(".qm-hud")?.toggleAttribute("data-covered", hud === "covered");
    shell.classList.toggle("band-empty", shownChildren(regions.band).length === 0);
    const inner = widthOf(innerBox(shell));
    const isWide =
      (task && !isFull && this.pos === "side" ? inner - taskPanelWidth(inner, uiScale()) : inner) >= WIDE_PX;
    shell.classList.toggle("status-wide", isWide);
    shell.classList.toggle("status-rail-side", !isWide);
  }

  /** Answers as `writeTaskRoom` does. */
  private writeRoom(): boolean {
    const { shell, foot, mapbar, regions } = this.parts;
    const { style } = shell;
    style.removeProperty("--task-room");
    const inner = innerBox(shell);
    style.setProperty("--task-panel-w", `${taskPanelWidth(widthOf(inner), uiScale())}px`);
    style.setProperty("--mapbar-h", `${mapbar.offsetHeight}px`);
    style.setProperty("--foot-min", `${foot.offsetHeight}px`);
    style.setProperty("--rail-w", `${regions.rail.offsetWidth}px`);
    return this.writeTaskRoom();
  }

  /**
   * The height that the bar at the bottom may take, so that the tools and an open card keep theirs. Answers false where it
   * is too little for the bar and a task's head.
   */
  private writeTaskRoom(): boolean {
    const { shell, foot, regions } = this.parts;
    // A page to read has whatever the readouts leave, also once they have given way.
    if (!this.task || this.pos === "side" || this.sheetOpen) return true;
    const inner = innerBox(shell);
    // Not what it takes now: its words may grow.
    const free = heightOf(inner) - regions.band.offsetHeight - regions.alert.offsetHeight;
    const hidesChart = this.task.tall || this.tallHeld || this.task.fullscreen;
    const least = foot.offsetHeight + LEAST_TASK.scaledPx * uiScale() + LEAST_TASK.fixedPx;
    const form = Math.min(foot.offsetHeight + LEAST_FORM.scaledPx * uiScale(), free * LEAST_FORM.part);
    const room = Math.max(least, this.task.form ? form : 0, free - (hidesChart ? 0 : heightOf(inner) * 0.4));
    shell.style.setProperty("--task-room", `${Math.min(room, free)}px`);
    return free >= least;
  }

  private chartView(): ChartView {
    const chart = document.getElementById("map");
    const covered = !chart || this.task?.fullscreen || (this.sheetOpen && this.pos === "bottom");
    const floor = this.alarmFocus ? CHART_FLOOR.alarm : this.task ? CHART_FLOOR.task : CHART_FLOOR.rest;
    return {
      floor: covered ? 0 : floor,
      width: innerWidth,
      height: innerHeight,
      isChart: chart && ((x, y) => this.isOpenAt(chart, x, y)),
    };
  }

  /**
   * Whether nothing foreign lies over the chart there. The shell's own pieces are measured as boxes, and what lies outside
   * the shell stays where it is through a fit: one try for each spot is enough.
   */
  private isOpenAt(chart: Element, x: number, y: number): boolean {
    const spot = Math.round(y) * 65_536 + Math.round(x);
    let open = this.openSpots.get(spot);
    if (open === undefined) {
      const top = document.elementFromPoint(x, y);
      open = chart.contains(top) || this.parts.shell.contains(top);
      this.openSpots.set(spot, open);
    }
    return open;
  }

  private shortfalls(): Shortfalls {
    const { foot } = this.parts;
    let drawers = 0;
    for (const drawer of this.drawers) drawers += this.placeDrawer(drawer);
    return {
      foot: Math.max(0, foot.scrollWidth - foot.clientWidth - 1),
      drawers,
      sheet: this.task ? sheetShortfall(this.task.frame.firstRow()) : 0,
      card: this.cardShortfall(),
    };
  }

  private cardShortfall(): number {
    if (this.pos !== "side") return 0;
    const [card] = shownChildren(this.parts.regions.card);
    return card ? Math.max(0, LEAST_CARD.px * Math.min(uiScale(), LEAST_CARD.maxScale) - widthOf(card.box)) : 0;
  }

  private placeDrawer(drawer: Drawer): number {
    const { regions, stage } = this.parts;
    const boxes = (region: HTMLElement) => shownChildren(region).map(({ box }) => box);
    const stageBox = boxOf(stage);
    return placeDrawer(drawer, {
      stage: stageBox,
      rail: boxOf(regions.rail),
      bandHead: Math.max(stageBox.top, ...boxes(regions.band).map(({ bottom }) => bottom)),
      items: boxes(regions.card),
      info: boxes(regions.info),
      gap: this.gap(),
      chartShort: (box) => chartShortfall(this.chartView(), [...coveringBoxes(this.parts), box]),
    });
  }

  private placePopovers(): void {
    const stage = boxOf(this.parts.stage);
    if (isShown(stage)) for (const popover of this.popovers) placePopover(popover, stage, this.gap());
  }

  private gap(): number {
    return 8 * uiScale();
  }

  private watchSize(element: Element): void {
    if (this.left.has(element)) return;
    this.left.set(element, "");
    this.sizes.observe(element);
  }

  private unwatchSize(element: Element): void {
    this.left.delete(element);
    this.sizes.unobserve(element);
  }
}

const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve));

/** The size of the page's words against the usual one. */
const uiScale = (): number => Number.parseFloat(getComputedStyle(document.documentElement).fontSize) / 16;

const sizeOf = (element: Element): string =>
  element instanceof HTMLElement ? `${element.offsetWidth}x${element.offsetHeight}` : "";

const nameOf = (element: Element): string =>
  (element instanceof HTMLElement ? element.dataset.ui : undefined) ?? element.className;

/** Notes what is scrolled where, and answers how to put it back: trying arrangements loses it. */
function scrollOffsets(shell: HTMLElement): () => void {
  const scrolled = [...shell.querySelectorAll("*")]
    .filter(({ scrollTop, scrollLeft }) => scrollTop !== 0 || scrollLeft !== 0)
    .map((element) => ({ element, top: element.scrollTop, left: element.scrollLeft }));
  return () => {
    for (const { element, top, left } of scrolled) {
      if (element.scrollTop !== top) element.scrollTop = top;
      if (element.scrollLeft !== left) element.scrollLeft = left;
    }
  };
}
