// The neatline: the frame around an engraved chart, divided into latitude and longitude, with its credits at the foot.
import type { Map as MapRenderer } from "maplibre-gl";
import type { GlyphBank } from "../../../src/chart/lettering/glyphBank.ts";
import type { LetteringStyle } from "../../../src/chart/lettering/letteringStyle.ts";
import { drawLettering } from "../../../src/chart/lettering/paintLettering.ts";
import { mercY } from "../../../src/geo.ts";
import { clamp } from "../../../src/numbers.ts";
import type { Theme } from "../../../src/settings/themeRecord.ts";
import { loadBank } from "../../../storage/lettering/glyphBankFile.ts";
import { reworded } from "../../elements/view.ts";
import type { PageLayout } from "../../layout/pageLayout.ts";
import { dropFrameJob, queueFrameJob } from "../../run/frameJobs.ts";
import type { ChartGroup, ChartLook } from "../map/chartHost.ts";
import type { ChartMap } from "../map/chartMap.ts";
import { inkOf, paperOf } from "./engravedSvg.ts";
import { type GradedEdge, type Graduation, graduate } from "./graduation.ts";
import "./neatline.css";

/** How far the frame reaches into the window, in CSS pixels. */
const WIDTH_PX = 20;
/** A window that is narrower or lower has no room to give away. */
const LEAST_WINDOW_PX = 481;
/** From the window's edge inwards. */
const LINES = [
  { at: 2.5, width: 1.6 },
  { at: 14, width: 0.6 },
  { at: 17, width: 0.6 },
  { at: 19.5, width: 0.9 },
] as const;
/**
 * Fills the gap between the two thin lines at 14 and 17.
 */
const BAR = { from: 14, to: 17 } as const;
/**
 * Capitals reach from 5.4 to 11.3, between the outer line at 2.5 and the one at 14; their middle
 * lies at 8.35.
 */
const FIGURES = { from: 5.4, cap: 5.9 } as const;
const MINUTES: LetteringStyle = { face: "roman", cap: FIGURES.cap, track: 0.04 };
const DEGREES: LetteringStyle = { ...MINUTES, bold: true };
const CREDITS: LetteringStyle = { face: "italic", cap: 5.2, track: 0.04 };
/** Longer ones are read by the button that has them all. */
const CREDITS_SHARE = 0.5;
const AIR_PX = 10;
/** A chart that is turned further has no parallel along its edge. */
const TURNED_DEG = 0.05;

const SIDES = ["top", "bottom", "left", "right"] as const;
type Side = (typeof SIDES)[number];

/**
 * `clearStrip` has already set the context's transform, so whoever draws on a strip works in CSS
 * pixels along and across the side, whichever side it is.
 */
interface Strip {
  readonly context: CanvasRenderingContext2D;
  readonly lengthPx: number;
}

/** A drawn text, and its size in CSS pixels. */
interface Word {
  readonly canvas: HTMLCanvasElement;
  readonly w: number;
  readonly h: number;
}

const KEPT_WORDS = 200;

/**
 * Four canvases, one for each side, are redrawn together in one frame job. Moves, new credits, a
 * new look and the loaded glyphs all lead to `soon`, which queues that job while the frame is on.
 * `sync` decides whether it is on. Until the glyph bank has arrived, lines and bars are drawn
 * without any words.
 */
export class Neatline implements ChartGroup {
  readonly name = "neatline";
  private readonly chart: ChartMap;
  private readonly layout: PageLayout;
  private readonly canvases = new Map<Side, HTMLCanvasElement>();
  private bank: GlyphBank | null = null;
  private credits = "";
  private theme: Theme = "day";
  /**
   * What the look of the chart asks for; `isOn` also needs a large enough window, and tells what
   * the canvases and the layout were last set to.
   */
  private isWanted = false;
  private isOn = false;
  /**
   * Kept as one function object, so that `sync` can drop the very job that `soon` has queued.
   */
  private readonly job = () => this.draw();
  /** Each text is drawn once: the frame is drawn anew with every step of a moving chart. */
  private readonly words = new Map<string, Word>();

  constructor(chart: ChartMap, layout: PageLayout) {
    this.chart = chart;
    this.layout = layout;
    const sheet = document.createElement("div");
    sheet.className = "qm-sheet";
    for (const side of SIDES) {
      const canvas = document.createElement("canvas");
      canvas.className = `qm-neatline ${side}`;
      canvas.hidden = true;
      this.canvases.set(side, canvas);
      sheet.append(canvas);
    }
    layout.decorate(sheet);
    // This may switch the frame on or off; while it stays on, the redraw comes from the map's own
    // resize event below.
    window.addEventListener("resize", () => this.sync());
    for (const event of ["move", "resize"] as const) chart.map.on(event, () => this.soon());
    // What was drawn before may be empty once the graphics processor was lost.
    chart.map.getCanvas().addEventListener("webglcontextrestored", () => this.drawAnew());
    const whenIdle = () => chart.art.soon("neatline", () => this.soon(), 3);
    chart.onCredits((credits) => {
      // "© A" and "B" become "A - B". An empty result means that no credits are drawn.
      this.credits = credits.join(" - ").replaceAll("©", "").trim();
      whenIdle();
    });
    reworded.add(whenIdle);
  }

  recolour({ theme, traditional, cover }: ChartLook): void {
    this.theme = theme;
    // Pictures from the air are no engraver's sheet.
    this.isWanted = traditional && cover === "none";
    this.sync();
    // Needed even where `sync` finds nothing changed: the kept words have the old theme's ink in
    // them, and their key does not tell the theme.
    this.drawAnew();
  }

  private drawAnew(): void {
    this.words.clear();
    this.soon();
  }

  private sync(): void {
    const isOn = this.isWanted && Math.min(innerWidth, innerHeight) >= LEAST_WINDOW_PX;
    // Everything below happens on a change alone, so repeated resize events neither set the
    // layout's frame again nor ask for the glyphs again.
    if (isOn === this.isOn) return;
    this.isOn = isOn;
    for (const canvas of this.canvases.values()) canvas.hidden = !isOn;
    this.layout.setFrame(isOn ? WIDTH_PX : 0);
    if (!isOn) {
      // A job queued just before would otherwise still draw on the hidden canvases.
      dropFrameJob(this.job);
      return;
    }
    this.soon();
    // The glyphs are first asked for when the frame is first shown. If loading fails, the error is
    // logged, the frame stays without words, and the next switching on asks again.
    if (!this.bank) void loadBank().then((bank) => this.engraveWith(bank), console.error);
  }

  private engraveWith(bank: GlyphBank): void {
    this.bank = bank;
    this.soon();
  }

  private soon(): void {
    if (this.isOn) queueFrameJob(this.job);
  }

  /**
   * On a turned chart the lines and credits stay, but bars and figures are left out. Credits come
   * before figures, because the figures at the foot must know how much room is taken.
   */
  private draw(): void {
    const { map } = this.chart;
    const isTurned = Math.abs(map.getBearing()) > TURNED_DEG;
    for (const side of SIDES) {
      const strip = this.clearStrip(side);
      if (!strip) continue;
      this.drawLines(strip, side);
      const graduation = isTurned ? null : graduate(edgeOf(map, side, strip.lengthPx));
      if (graduation) drawBars(strip, side, graduation);
      const taken = side === "bottom" ? this.drawCredits(strip) : 0;
      if (graduation) this.drawFigures(strip, side, graduation, taken);
    }
  }

  /** Its first axis runs along the side, the second one from the window's edge inwards; at the bottom outwards. */
  private clearStrip(side: Side): Strip | null {
    const canvas = this.canvases.get(side);
    const context = canvas?.getContext("2d");
    if (!canvas || !context) return null;
    const isUpright = side === "left" || side === "right";
    // Top and bottom run the full width and own the corners, so the sides are shorter by both: 760
    // px in a window 800 px high.
    const lengthPx = isUpright ? innerHeight - 2 * WIDTH_PX : innerWidth;
    const ratio = ratioNow();
    const size = [isUpright ? WIDTH_PX : lengthPx, isUpright ? lengthPx : WIDTH_PX].map((px) => Math.round(px * ratio));
    const [width = 0, height = 0] = size;
    // Assigning a canvas its size empties it and resets its context even where the number is the
    // same, so this is done on a real change alone.
    if (canvas.width !== width) canvas.width = width;
    if (canvas.height !== height) canvas.height = height;
    // The transform of the last drawing is still set. Without this reset the paper, measured in
    // canvas pixels, would be filled in the wrong place.
    context.setTransform(1, 0, 0, 1, 0, 0);
    context.fillStyle = paperOf(this.theme);
    context.fillRect(0, 0, width, height);
    // Whoever reads along the sides has the chart at the foot of the figures.
    if (side === "left") context.setTransform(0, -ratio, ratio, 0, 0, height);
    else if (side === "right") context.setTransform(0, ratio, -ratio, 0, width, 0);
    else context.setTransform(ratio, 0, 0, ratio, 0, 0);
    context.fillStyle = inkOf(this.theme);
    context.strokeStyle = inkOf(this.theme);
    return { context, lengthPx };
  }

  private drawLines({ context, lengthPx }: Strip, side: Side): void {
    // Top and bottom draw each line with both of its corners, bent inwards to the strip's inner
    // edge, where the straight line of the side strip takes it up.
    const hasCorners = side === "top" || side === "bottom";
    for (const { at, width } of LINES) {
      const across = acrossOf(side, at);
      const inner = acrossOf(side, WIDTH_PX);
      context.lineWidth = width;
      context.beginPath();
      if (hasCorners) {
        context.moveTo(at, inner);
        context.lineTo(at, across);
        context.lineTo(lengthPx - at, across);
        context.lineTo(lengthPx - at, inner);
      } else {
        context.moveTo(0, across);
        context.lineTo(lengthPx, across);
      }
      context.stroke();
    }
  }

  /** In the middle of the foot. Answers how much of it they take. */
  private drawCredits(strip: Strip): number {
    const { bank, credits } = this;
    if (!bank || credits === "") return 0;
    const word = this.wordOf(bank, credits, CREDITS);
    // Credits that are too long are left out whole rather than cut, and zero gives their room back
    // to the figures.
    if (word.w > CREDITS_SHARE * strip.lengthPx) return 0;
    drawWord(strip.context, word, strip.lengthPx / 2, acrossOf("bottom", FIGURES.from + FIGURES.cap / 2));
    return word.w;
  }

  private drawFigures({ context, lengthPx }: Strip, side: Side, { figures }: Graduation, takenPx: number): void {
    const { bank } = this;
    if (!bank) return;
    // Along top and bottom the corners belong to the side strips' lines, so no figure may reach
    // into the first or last 20 px.
    const margin = side === "top" || side === "bottom" ? WIDTH_PX : 0;
    const middle = acrossOf(side, FIGURES.from + FIGURES.cap / 2);
    for (const { at, text, isDegree } of figures) {
      const word = this.wordOf(bank, text, isDegree ? DEGREES : MINUTES);
      // A word 40 px wide claims 30 px to either side. On a strip of 1000 px it is dropped at 45,
      // since 15 is less than the margin of 20; beside credits 200 px wide it must stand at least
      // 130 px from the middle.
      const half = word.w / 2 + AIR_PX;
      if (at - half < margin || at + half > lengthPx - margin) continue;
      if (takenPx > 0 && Math.abs(at - lengthPx / 2) < half + takenPx / 2) continue;
      drawWord(context, word, at, middle);
    }
  }

  private wordOf(bank: GlyphBank, text: string, style: LetteringStyle): Word {
    const ratio = ratioNow();
    // The style is not in the key, as the texts already differ: a whole degree has no minutes
    // behind it. The ratio is, so a window moved to a sharper screen gets new words.
    const key = `${text}@${ratio}`;
    const known = this.words.get(key);
    if (known) return known;
    const { context, w, h } = drawLettering(bank, { text, style, ink: inkOf(this.theme) }, ratio, contextOf);
    const word = { canvas: context.canvas, w, h };
    // Emptied all at once when full; the words still in use are drawn again as they are next asked
    // for.
    if (this.words.size >= KEPT_WORDS) this.words.clear();
    this.words.set(key, word);
    return word;
  }
}

/**
 * Below 1, as on a page zoomed out, words and lines are still drawn at full size; above 3 more
 * pixels would cost memory for little gain.
 */
const ratioNow = (): number => clamp(devicePixelRatio || 1, 1, 3);

/**
 * Handed to `drawLettering` as its source of canvases. It throws rather than answering null, so
 * `wordOf` can count on a context.
 */
function contextOf(width: number, height: number): CanvasRenderingContext2D {
  const canvas = document.createElement("canvas");
  canvas.width = width;
  canvas.height = height;
  const context = canvas.getContext("2d");
  if (!context) throw new Error("no canvas");
  return context;
}

/** Its middle is that of its capitals. */
const drawWord = (context: CanvasRenderingContext2D, { canvas, w, h }: Word, x: number, y: number): void =>
  context.drawImage(canvas, x - w / 2, y - h / 2, w, h);

/**
 * The bottom strip counts from its inner edge outwards, so distances are turned round there: 14
 * becomes 6 and 17 becomes 3.
 */
const acrossOf = (side: Side, fromEdge: number): number => (side === "bottom" ? WIDTH_PX - fromEdge : fromEdge);

function drawBars({ context, lengthPx }: Strip, side: Side, { bars }: Graduation): void {
  const margin = side === "top" || side === "bottom" ? BAR.to : 0;
  // The smaller of the two, since at the bottom their order is reversed and the rectangle needs
  // its upper edge.
  const top = Math.min(acrossOf(side, BAR.from), acrossOf(side, BAR.to));
  for (const [from, to] of bars) {
    const [start, end] = [Math.max(from, margin), Math.min(to, lengthPx - margin)];
    // A bar that lies wholly in a corner ends before it starts once it is cut, and is skipped.
    if (end > start) context.fillRect(start, top, end - start, BAR.to - BAR.from);
  }
}

function edgeOf(map: MapRenderer, side: Side, lengthPx: number): GradedEdge {
  if (side === "top" || side === "bottom") {
    // Read at the top for both strips: on a chart that is not turned, a meridian has the same
    // place at the foot.
    const [west, east] = [60 * map.unproject([0, 0]).lng, 60 * map.unproject([lengthPx, 0]).lng];
    return {
      ...{ fromMin: west, toMin: east, lengthPx },
      placeOf: (minutes) => ((minutes - west) / (east - west)) * lengthPx,
    };
  }
  const latAt = (y: number) => map.unproject([0, y]).lat;
  const [north, south] = [latAt(WIDTH_PX), latAt(WIDTH_PX + lengthPx)];
  const [top, bottom] = [mercY(north), mercY(south)];
  // Minutes of latitude grow longer towards the poles in Mercator, so places are shared out by
  // `mercY` and not by the minutes themselves.
  const down = (minutes: number) => ((mercY(minutes / 60) - top) / (bottom - top)) * lengthPx;
  // The left side is read upwards.
  return side === "right"
    ? { fromMin: 60 * north, toMin: 60 * south, lengthPx, placeOf: down }
    : { fromMin: 60 * south, toMin: 60 * north, lengthPx, placeOf: (minutes) => lengthPx - down(minutes) };
}
