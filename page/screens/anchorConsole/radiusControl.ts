// The radius of the alarm's circle: asked of the watch when the slider is let go, and shown as the watch answers it.
import { t } from "../../../src/i18n/index.ts";
import { clamp, isFiniteNumber } from "../../../src/numbers.ts";
import { fmtLen } from "../../../src/units.ts";
import { MAX_ANCHOR_RADIUS_M, radiusMeters } from "../../../src/watch/anchor/anchorCircle.ts";
import { sliderRow } from "../../elements/sliderRow.ts";
import { sliderSpec } from "../../elements/sliderSpec.ts";
import { View } from "../../elements/view.ts";

/** A smaller circle would sound with every swing. */
export const MIN_CIRCLE_M = 5;
const SCALE = sliderSpec({
  min: MIN_CIRCLE_M,
  max: MAX_ANCHOR_RADIUS_M,
  step: 1,
  scale: "log",
  snap: (radius) => radius,
});

/** How long the watch may take to answer. */
const ASK_MS = 3000;

/** A button moves a small circle by a metre and a large one by five. */
const FINE_BELOW_M = 30;
const COARSE_M = 5;

/** Whole metres, but for the half ones of a small circle. */
export const radiusWords = (radius: number): string => fmtLen(radius, Number.isInteger(radius) ? 0 : 1);

export class RadiusControl {
  private readonly onRadius: (radius: number) => void;
  private readonly view = new View(() => this.slider());
  readonly root = this.view.root;
  /** The watch's, while an anchor is down. */
  private current: number | null = null;
  private shown = MIN_CIRCLE_M;
  private position = SCALE.position(MIN_CIRCLE_M);
  private isDragging = false;
  private asked: number | null = null;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private mark: { readonly radius: number; readonly title: string } | null = null;

  constructor(onRadius: (radius: number) => void) {
    this.onRadius = onRadius;
    this.root.dataset.least = "";
    window.addEventListener("pointerup", () => this.isDragging && this.commit());
  }

  /** The watch's radius, or none without an anchor. */
  setCurrent(radius: number | null): void {
    this.current = radius;
    if (radius === null) this.endAsk();
  }

  /** Shows the watch's radius, unless the user moves the slider or waits for another one. */
  apply(radius: number): void {
    if (this.isDragging) return;
    if (this.asked !== null && radius !== this.asked) return;
    this.endAsk();
    const isFocused = this.root.querySelector("input:focus-visible") !== null;
    this.show(radius, isFocused ? this.position : SCALE.position(radius));
  }

  /** A radius worth knowing; a line on the slider while it lies on it. */
  setMark(radius: number | null, title: (words: string) => string): void {
    const isOnScale = isFiniteNumber(radius) && radius >= MIN_CIRCLE_M && radius <= MAX_ANCHOR_RADIUS_M;
    this.mark = isOnScale ? { radius, title: title(radiusWords(radius)) } : null;
    this.view.draw();
  }

  private slider(): unknown {
    const { mark } = this;
    return sliderRow({
      label: t("anchorConsole.circleCaption"),
      words: radiusWords(this.shown),
      spec: SCALE,
      position: this.position,
      less: t("anchorConsole.circleSmaller"),
      more: t("anchorConsole.circleLarger"),
      mark: mark && { position: SCALE.position(mark.radius), title: mark.title },
      pressed: () => {
        this.isDragging = true;
      },
      moved: (position) => this.show(radiusMeters(SCALE.value(position)) ?? this.shown, position),
      released: () => this.commit(),
      cancelled: () => this.putBack(),
      stepped: (direction, large) => this.step(direction, large),
    });
  }

  private show(radius: number, position: number): void {
    this.shown = radius;
    this.position = position;
    this.view.draw();
  }

  private commit(): void {
    this.isDragging = false;
    this.ask(SCALE.value(this.position));
  }

  private putBack(): void {
    this.isDragging = false;
    const radius = this.asked ?? this.current ?? this.shown;
    this.show(radius, SCALE.position(radius));
  }

  private step(direction: -1 | 1, large: boolean): void {
    const from = this.asked ?? this.current;
    if (from === null) return;
    const isFine = !large && (direction > 0 ? from < FINE_BELOW_M : from <= FINE_BELOW_M);
    const step = isFine ? 1 : COARSE_M;
    const steps = from / step;
    const next = step * (direction > 0 ? Math.floor(steps) + 1 : Math.ceil(steps) - 1);
    const radius = clamp(next, MIN_CIRCLE_M, MAX_ANCHOR_RADIUS_M);
    this.show(radius, SCALE.position(radius));
    this.ask(radius);
  }

  private ask(radius: number): void {
    const rounded = radiusMeters(radius);
    if (rounded === undefined || rounded === this.asked) return;
    const { current } = this;
    const isCurrent = this.asked === null && (rounded === current || this.isAtCurrent(radius));
    if (current === null || isCurrent) {
      this.giveUp();
      return;
    }
    clearTimeout(this.timer);
    this.asked = rounded;
    this.timer = setTimeout(() => this.giveUp(), ASK_MS);
    this.onRadius(radius);
  }

  /** The slider can't tell the two apart. */
  private isAtCurrent(radius: number): boolean {
    return this.current !== null && SCALE.position(radius) === SCALE.position(this.current);
  }

  private giveUp(): void {
    this.endAsk();
    if (this.current !== null) this.show(this.current, SCALE.position(this.current));
  }

  private endAsk(): void {
    clearTimeout(this.timer);
    this.asked = null;
  }
}
