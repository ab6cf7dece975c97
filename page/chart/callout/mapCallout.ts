// Several things that lie under one tap, spread into buttons around it. Each shows the thing as the chart draws it, and a
// line leads to its true place.
import "./callout.css";
import { type Map as MapRenderer, Marker } from "maplibre-gl";
import type { LatLon } from "../../../src/geo.ts";
import type { Release } from "../../../storage/listeners.ts";
import { type Box, boxOf, widthOf } from "../../layout/box.ts";
import { BackStep } from "../../run/backStack.ts";
import type { ScreenPoint } from "../map/chartHost.ts";
import { project } from "../map/project.ts";
import type { TapHit } from "../map/tapOrder.ts";
import { arrangeThings, middleOf } from "./arrangeThings.ts";
import type { LabelForm } from "./placeLabels.ts";
import { type IconPart, iconEl } from "./symbolIcon.ts";

/** Something that the callout offers, with its symbol. */
export interface CalloutItem extends TapHit {
  readonly icon: readonly IconPart[];
}

/**
 * open drops whatever comes after the twelfth thing, so the caller's order decides which of them
 * can be reached.
 */
const MOST_ITEMS = 12;
const SPREAD_MS = 180;
const LEAST_MOVE_PX = 1;
/** What a label may look like, at the usual size of the page's words. The first is the plain one. */
const FORMS = [
  { widthPx: 88, lines: 1 },
  { widthPx: 140, lines: 1 },
  { widthPx: 88, lines: 2 },
  { widthPx: 140, lines: 2 },
  // A danger says what it is before its name.
  { widthPx: 190, lines: 2 },
] as const;

interface PlacedItem {
  readonly item: CalloutItem;
  readonly element: HTMLButtonElement;
  readonly sign: HTMLElement;
  readonly label: HTMLElement;
  readonly line: SVGLineElement;
  readonly dot: SVGCircleElement;
  /** Where its sign ends up, from the tap. */
  to: ScreenPoint;
  /** Of its sign, from the element's corner. */
  middle: ScreenPoint;
}

/** How the chart shows a place. */
interface SeenPlace extends ScreenPoint {
  readonly zoom: number;
  readonly bearingDeg: number;
  readonly isInView: boolean;
}

interface Spread {
  readonly marker: Marker;
  readonly root: HTMLElement;
  readonly tap: LatLon;
  readonly placed: readonly PlacedItem[];
  seen: SeenPlace;
  frame: number;
  /**
   * From 0, with the signs on their true places, to 1, with the signs spread. A move places them
   * again with this value and so does not disturb a running animation.
   */
  progress: number;
}

const plus = (a: ScreenPoint, b: ScreenPoint): ScreenPoint => ({ x: a.x + b.x, y: a.y + b.y });
const minus = (a: ScreenPoint, b: ScreenPoint): ScreenPoint => ({ x: a.x - b.x, y: a.y - b.y });
/**
 * Fast at first, then slowing: halfway through the time, 1 - 0.5 ** 3 = 0.875 of the way is done.
 */
const eased = (t: number): number => 1 - (1 - t) ** 3;
/** Where panels change only what the camera centres in, the chart stays as it is. */
const isAlike = (a: SeenPlace, b: SeenPlace): boolean =>
  Math.hypot(a.x - b.x, a.y - b.y) < LEAST_MOVE_PX && a.zoom === b.zoom && a.bearingDeg === b.bearingDeg;

/**
 * Keeps at most one callout on the map. open builds the buttons inside a marker at the tap,
 * arranges them by their measured sizes and animates them outward; close moves the callout from
 * spread to closing, and remove takes it off the map after the way back. Places are kept in pixels
 * from the tap, so the marker carries the whole along while the chart moves.
 */
export class MapCallout {
  private readonly map: MapRenderer;
  /** What buttons must not lie on, in the window. */
  private readonly blocks: () => readonly Box[];
  private readonly hide: () => Release;
  private readonly back = new BackStep(() => this.close());
  private spread: Spread | null = null;
  /**
   * On its way out: isOpen, shown and owns already ignore it, but the markings stay hidden until
   * remove.
   */
  private closing: Spread | null = null;
  private restore: Release | null = null;

  constructor(map: MapRenderer, blocks: () => readonly Box[], hide: () => Release) {
    this.map = map;
    this.blocks = blocks;
    this.hide = hide;
    // A camera that follows the boat leaves it open while the tapped place is in view.
    map.on("move", (event) => {
      const { spread } = this;
      if (!spread) return;
      const seen = this.seen(spread.tap);
      const isFollowing = "follow" in event && event.follow === true;
      // Replacing the last view by this one makes isAlike hold, so while following only a tap that
      // leaves the view closes the callout.
      if (isFollowing) spread.seen = seen;
      if (seen.isInView && isAlike(seen, spread.seen)) this.place(spread, spread.progress);
      else this.close();
    });
  }

  get isOpen(): boolean {
    return this.spread !== null;
  }

  get shown(): readonly Pick<CalloutItem, "key" | "icon">[] {
    return this.spread?.placed.map(({ item: { key, icon } }) => ({ key, icon })) ?? [];
  }

  owns(node: Node): boolean {
    return this.spread?.root.contains(node) ?? false;
  }

  open(tap: LatLon, items: readonly CalloutItem[]): void {
    // At once, without animation. This also removes a callout that is still closing, so its
    // markings are restored before hide is called again.
    this.close(true);
    if (items.length === 0) return;
    const spread = this.build(tap, items.slice(0, MOST_ITEMS));
    this.spread = spread;
    this.restore = this.hide();
    this.back.set(true);
    this.arrange(spread);
    this.animate(spread, "opening", () => {
      spread.root.dataset.state = "open";
    });
    spread.placed[0]?.element.focus({ preventScroll: true });
  }

  /**
   * Without now the signs first travel back. With now it also cuts short a closing that is under
   * way; otherwise a second call does nothing.
   */
  close(now = false): void {
    const { spread } = this;
    if (!spread) {
      if (now) this.remove(this.closing);
      return;
    }
    // Else the opening would go on placing the same signs against the closing.
    cancelAnimationFrame(spread.frame);
    this.spread = null;
    this.closing = spread;
    this.back.set(false);
    if (now) this.remove(spread);
    else this.animate(spread, "closing", () => this.remove(spread));
  }

  /** The markings come back once, when nothing is spread any more. */
  private remove(spread: Spread | null): void {
    // Only the callout that is closing counts, so a second call neither removes it nor restores
    // the markings again.
    if (!spread || spread !== this.closing) return;
    cancelAnimationFrame(spread.frame);
    spread.marker.remove();
    this.closing = null;
    this.restore?.();
    this.restore = null;
  }

  /**
   * Makes the elements and puts them on the map, with the signs' final places still unset. The
   * measuring at the end needs them in the document: before that, every offset reads 0.
   */
  private build(tap: LatLon, items: readonly CalloutItem[]): Spread {
    const root = document.createElement("div");
    root.className = "qm-spider";
    root.setAttribute("role", "group");
    const lines = svg("svg");
    lines.setAttribute("class", "qm-spider-lines");
    lines.setAttribute("aria-hidden", "true");
    root.append(lines);
    const placed = items.map((item): PlacedItem => {
      const element = document.createElement("button");
      element.type = "button";
      element.className = "qm-spider-item";
      element.classList.toggle("is-danger", item.isDanger === true);
      element.dataset.key = item.key;
      element.setAttribute("aria-label", item.label);
      const sign = iconEl(this.map, item.icon);
      sign.classList.add("qm-spider-icon");
      const label = document.createElement("span");
      label.className = "qm-spider-label";
      // Names come from anybody: never markup.
      label.textContent = item.label;
      element.append(sign, label);
      element.addEventListener("click", (event) => {
        event.stopPropagation();
        // Gone before select runs, so whatever the choice does finds the markings restored and may
        // open another callout.
        this.close(true);
        item.select();
      });
      const [line, dot] = [svg("line"), svg("circle")];
      dot.setAttribute("r", "3");
      lines.append(line, dot);
      root.append(element);
      const zero = { x: 0, y: 0 };
      return { item, element, sign, label, line, dot, to: zero, middle: zero };
    });
    // The root's top left corner lies on the tap, so the pixels that place writes count from
    // there.
    const marker = new Marker({ element: root, anchor: "top-left", subpixelPositioning: true });
    marker.setLngLat([tap.lon, tap.lat]).addTo(this.map);
    // As the page lays it out, whatever it is scaled to.
    for (const one of placed) {
      const { offsetLeft, offsetTop, offsetWidth, offsetHeight } = one.sign;
      one.middle = { x: offsetLeft + offsetWidth / 2, y: offsetTop + offsetHeight / 2 };
    }
    return { marker, root, tap, placed, seen: this.seen(tap), frame: 0, progress: 0 };
  }

  private arrange({ tap, placed }: Spread): void {
    const things = placed.map(({ item, sign, label }) => ({
      at: this.trueAt(tap, item),
      sign: { width: sign.offsetWidth, height: sign.offsetHeight },
      forms: FORMS.map((form) => measuredForm(label, form)),
      isDanger: item.isDanger === true,
    }));
    const chart = boxOf(this.map.getContainer());
    // The tap in the window. Blocks and area are given in the window too, and fromTap makes them
    // count from the tap: with the chart at 100 and the tap 250 into it, at.x is 350, and a block
    // whose left is 400 begins at 50.
    const at = plus(project(this.map, tap.lon, tap.lat), { x: chart.left, y: chart.top });
    const fromTap = ({ left, top, right, bottom }: Box): Box => ({
      ...{ left: left - at.x, right: right - at.x },
      ...{ top: top - at.y, bottom: bottom - at.y },
    });
    const area = {
      left: Math.max(0, chart.left),
      top: Math.max(0, chart.top),
      right: Math.min(innerWidth, chart.right),
      bottom: Math.min(innerHeight, chart.bottom),
    };
    const places = arrangeThings(things, fromTap(area), this.blocks().map(fromTap));
    for (const [i, { sign, label }] of places.entries()) {
      const one = placed[i] as PlacedItem;
      one.to = middleOf(sign);
      // Measuring left the label in the last form. Without a chosen form it takes the plain one.
      setForm(one.label, FORMS[label.form ?? 0] ?? FORMS[0]);
      // The button's corner once it is spread, from which the label is placed: with to.x 60 and
      // middle.x 14 it is 46, and a label box at 30 gets a left of -16px.
      const corner = minus(one.to, one.middle);
      one.label.style.left = `${label.box.left - corner.x}px`;
      one.label.style.top = `${label.box.top - corner.y}px`;
      one.label.style.width = `${widthOf(label.box)}px`;
      one.label.style.textAlign =
        label.box.left >= sign.right ? "left" : label.box.right <= sign.left ? "right" : "center";
    }
  }

  private seen({ lon, lat }: LatLon): SeenPlace {
    const { map } = this;
    const { x, y } = project(map, lon, lat);
    const { clientWidth, clientHeight } = map.getCanvas();
    const isInView = x >= 0 && y >= 0 && x <= clientWidth && y <= clientHeight;
    return { x, y, zoom: map.getZoom(), bearingDeg: map.getBearing(), isInView };
  }

  /** From the tap to the thing itself. */
  private trueAt(tap: LatLon, { lon, lat }: LatLon): ScreenPoint {
    return minus(project(this.map, lon, lat), project(this.map, tap.lon, tap.lat));
  }

  /**
   * Runs by the clock, so slow frames do not lengthen it. The first step is taken at once; with
   * reduced motion it is also the last, and ended runs before this returns.
   */
  private animate(spread: Spread, state: "opening" | "closing", ended: () => void): void {
    spread.root.dataset.state = state;
    const isOpening = state === "opening";
    const startedAt = performance.now();
    const isStill = matchMedia("(prefers-reduced-motion: reduce)").matches;
    const step = () => {
      const t = isStill ? 1 : Math.min(1, (performance.now() - startedAt) / SPREAD_MS);
      this.place(spread, isOpening ? eased(t) : 1 - eased(t));
      if (t < 1) spread.frame = requestAnimationFrame(step);
      else ended();
    };
    step();
  }

  /**
   * Puts signs, leaders and dots at the share t of the way. From 10 to 90, t = 0.5 gives 50, at
   * three quarters of full size and opacity 0.7.
   */
  private place(spread: Spread, t: number): void {
    spread.progress = t;
    for (const { item, element, line, dot, to, middle } of spread.placed) {
      const from = this.trueAt(spread.tap, item);
      const point = { x: from.x + (to.x - from.x) * t, y: from.y + (to.y - from.y) * t };
      const at = minus(point, middle);
      // Scaling about the sign's middle keeps that middle on point, where the leader ends, at each
      // size.
      element.style.transformOrigin = `${middle.x}px ${middle.y}px`;
      element.style.transform = `translate(${at.x}px, ${at.y}px) scale(${0.5 + 0.5 * t})`;
      element.style.opacity = String(Math.min(1, 0.2 + t));
      for (const [name, value] of Object.entries({ x1: from.x, y1: from.y, x2: point.x, y2: point.y })) {
        line.setAttribute(name, String(value));
      }
      dot.setAttribute("cx", String(from.x));
      dot.setAttribute("cy", String(from.y));
    }
  }
}

const svg = <Name extends "svg" | "line" | "circle">(name: Name): SVGElementTagNameMap[Name] =>
  document.createElementNS("http://www.w3.org/2000/svg", name);

function setForm(label: HTMLElement, { widthPx, lines }: (typeof FORMS)[number]): void {
  label.style.width = "";
  label.style.maxWidth = `calc(${widthPx}px * var(--qm-size))`;
  label.classList.toggle("is-two", lines === 2);
}

/**
 * Puts the label into the form and reads its size, so the label stays in that form afterwards. One
 * pixel of extra height still counts as whole, since heights are rounded.
 */
function measuredForm(label: HTMLElement, form: (typeof FORMS)[number]): LabelForm {
  setForm(label, form);
  const isWide = label.scrollWidth > label.clientWidth;
  const isWhole = !isWide && (form.lines === 1 || label.scrollHeight <= label.clientHeight + 1);
  // A word that is too long for two lines ends without dots: rather one line, with them.
  const room = isWide && form.lines > 1 ? 0 : label.clientWidth * form.lines;
  // Widths are told in whole pixels: half a one less, and the last letters give way to dots.
  const size = { width: label.offsetWidth + 1, height: label.offsetHeight };
  if (!isWhole || form.lines === 1) return { ...size, isWhole, room };
  // Two lines are seldom as wide as they may be.
  const words = document.createRange();
  // The range yields a rectangle for each line of text, without the label's padding, which is
  // added again below.
  words.selectNodeContents(label);
  // Rectangles are read as drawn, with any scaling; this brings them back to layout pixels: a
  // label 100 wide but drawn 50 wide gives 2.
  const scale = label.offsetWidth / (label.getBoundingClientRect().width || 1);
  const widest = Math.max(...[...words.getClientRects()].map((line) => line.width * scale));
  const { paddingLeft, paddingRight } = getComputedStyle(label);
  const insets = Number.parseFloat(paddingLeft) + Number.parseFloat(paddingRight);
  // With a widest line of 61.2 and insets of 8, 69.7 becomes 70.
  return { width: Math.ceil(widest + 0.5 + insets), height: size.height, isWhole, room };
}
