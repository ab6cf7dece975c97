// Where the floating report button lies while nobody has dragged it: at the corner of the bar at the bottom.
import { clamp } from "../../src/numbers.ts";
import { boxOf, heightOf, isShown, overlaps, sharedWidth, shownChildren, widthOf } from "./box.ts";
import type { LayoutParts } from "./layoutParts.ts";

const fraction = (at: number, room: number): number => (room > 0 ? clamp(at / room, 0, 1) : 0);

export class ReportSpot {
  private readonly parts: LayoutParts;

  constructor(parts: LayoutParts) {
    this.parts = parts;
  }

  get hasButton(): boolean {
    return shownChildren(this.parts.regions.report).length > 0;
  }

  /** Whether it lies on an open card. */
  get isOnCard(): boolean {
    const { card, report } = this.parts.regions;
    const cards = shownChildren(card);
    return shownChildren(report).some(({ box }) => cards.some((other) => overlaps(box, other.box)));
  }

  /** Each fit begins with it in the page's corner: where the one before had put it must not decide what this one finds. */
  reset(): void {
    const { style } = this.parts.shell;
    style.removeProperty("--bug-home-x");
    style.removeProperty("--bug-home-y");
  }

  /** As fractions of the room that the button can move in. `lift`: how far the keyboard has raised the bar. */
  place(lift: number, gap: number, taskOpen: boolean): void {
    const { regions, shell, taskbar } = this.parts;
    const [button] = shownChildren(regions.report);
    if (!button) return;
    const region = boxOf(regions.report);
    const bar = boxOf(taskbar);
    const height = heightOf(button.box);
    const width = widthOf(button.box);
    const barTop = (isShown(bar) ? bar.top : region.bottom) - lift;
    // The position at the chart's foot stays in sight.
    const corner = { ...button.box, left: bar.left, right: bar.left + width };
    const below = shownChildren(regions.info).filter(({ box }) => sharedWidth(box, corner) > 0);
    let top = Math.min(barTop, ...below.map(({ box }) => box.top)) - gap - height;
    // Where a card stands over the bar there is chart above it.
    const above = shownChildren(regions.band).filter(({ box }) => sharedWidth(box, corner) > 0);
    const bandEnd = Math.max(region.top, ...above.map(({ box }) => box.bottom + gap));
    for (const { box } of shownChildren(regions.card)) {
      const overCard = box.top - gap - height;
      if (overlaps(box, { ...corner, top, bottom: top + height }) && overCard >= bandEnd) top = overCard;
    }
    // A task at the side leaves no room above it.
    const isAbove = barTop - gap - height > region.top;
    const left = isAbove ? bar.left : this.beside(bar.left, region.bottom - height, gap) - gap - width;
    const x = fraction(left - region.left, widthOf(region) - width);
    const y = fraction((isAbove ? top : region.bottom - height) - region.top, heightOf(region) - height);
    shell.style.setProperty("--bug-home-x", x.toFixed(4));
    shell.style.setProperty("--bug-home-y", y.toFixed(4));

    const { placed, drag } = button.element.dataset;
    const chosen = Number.parseFloat(button.element.style.getPropertyValue("--bug-x"));
    const own = region.left + chosen * (widthOf(region) - widthOf(button.box));
    const over = sharedWidth({ ...button.box, left: own, right: own + widthOf(button.box) }, bar) > 0;
    button.element.toggleAttribute("data-home", placed !== undefined && drag === undefined && taskOpen && over);
    // An open page leaves it no chart to lie on.
    const isHome = placed === undefined || button.element.hasAttribute("data-home");
    const spot = boxOf(button.element);
    const words = [bar, ...shownChildren(regions.band).map(({ box }) => box)];
    const isOnWords = isHome && words.some((box) => overlaps(box, spot));
    button.element.toggleAttribute("data-on-words", isOnWords);
  }

  /** The right edge of the room beside a task; the lowest tools may stand between. */
  private beside(taskLeft: number, top: number, gap: number): number {
    const tools = shownChildren(this.parts.regions.rail).filter(({ box }) => box.bottom > top - gap);
    return Math.min(taskLeft, ...tools.map(({ box }) => box.left));
  }
}
