// What the depth chart shows in one frame of the map: the view's picture, its coarser surroundings where that does not
// reach, and the ground where there is neither.
import type { ChartCamera, ChartStyle } from "../../../src/chart/style/chartStyle.ts";
import { paintRecord } from "../../../src/chart/style/paintRecord.ts";
import { STANDARD, themeOf } from "../../../src/chart/style/palettes.ts";
import { type ChartImage, type EmptyGround, ImagePainter } from "./chartImages.ts";
import type { Strip } from "./depthLayer.ts";
import { imageCovers, sameCamera, uncoveredRects } from "./imagePlacement.ts";
import { OpacityProbe } from "./opacityProbe.ts";

export interface ShownPictures {
  readonly shown: ChartImage | null;
  readonly surround: ChartImage | null;
  readonly style: ChartStyle;
  /** The view's last request failed: the ground is hatched. */
  readonly notDrawn: boolean;
}

/** All that it draws with is lost with the context. */
export class ChartDrawing {
  readonly painter: ImagePainter;
  private readonly gl: WebGL2RenderingContext;
  private readonly probe: OpacityProbe;

  constructor(gl: WebGL2RenderingContext) {
    this.gl = gl;
    this.painter = new ImagePainter(gl);
    this.probe = new OpacityProbe(gl);
  }

  /** `clip`: the part of the screen that is wanted, where the scissor test is on already. */
  draw(pictures: ShownPictures, screen: ChartCamera, clip: Strip | null = null): void {
    const { painter, probe } = this;
    const { shown, surround } = pictures;
    painter.begin();
    if (!shown || !imageCovers(shown, screen)) {
      painter.drawGround(groundOf(pictures, screen), screen, shown, surround);
    }
    if (surround && !(shown && sameCamera(shown.cam, screen))) this.drawSurround(surround, screen, shown, clip);
    if (shown) painter.drawImage(shown, screen);
    painter.end();
    if (shown) probe.probe(shown);
  }

  private drawSurround(surround: ChartImage, screen: ChartCamera, shown: ChartImage | null, clip: Strip | null): void {
    const { gl, painter } = this;
    const rects = shown ? uncoveredRects(shown, screen) : null;
    if (!rects) {
      painter.drawImage(surround, screen, shown);
      return;
    }
    gl.enable(gl.SCISSOR_TEST);
    for (const rect of rects) {
      const [x, y, width, height] = clip ? commonPart(rect, clip) : rect;
      if (width <= 0 || height <= 0) continue;
      gl.scissor(x, y, width, height);
      painter.drawImage(surround, screen);
    }
    if (clip) gl.scissor(...clip);
    else gl.disable(gl.SCISSOR_TEST);
  }

  /** Where something beneath the chart may be seen. */
  uncoveredStrips({ shown, surround, style, notDrawn }: ShownPictures, screen: ChartCamera): readonly Strip[] {
    // The ground is opaque but for hatching over imagery.
    const isGroundOpaque = !notDrawn || style.cover !== "all";
    const isRestCovered = !surround && isGroundOpaque;
    const all = wholeBuffer(this.gl);
    if (!shown) return isRestCovered ? [] : all;
    if (!this.probe.isOpaque(shown)) return all;
    return isRestCovered ? [] : (uncoveredRects(shown, screen) ?? all);
  }

  dispose(): void {
    this.painter.dispose();
    this.probe.dispose();
  }
}

export const wholeBuffer = (gl: WebGL2RenderingContext): readonly Strip[] => [
  [0, 0, gl.drawingBufferWidth, gl.drawingBufferHeight],
];

function groundOf({ style, notDrawn }: ShownPictures, screen: ChartCamera): EmptyGround {
  if (!notDrawn) return { colour: STANDARD[themeOf(style.night)].loading };
  const { hatchBase: base, hatchStripe: stripe, hatchP: pitch, hatchS: width } = paintRecord(screen, style);
  return { base, stripe, pitch, width };
}

function commonPart([ax, ay, aw, ah]: Strip, [bx, by, bw, bh]: Strip): Strip {
  const x = Math.max(ax, bx);
  const y = Math.max(ay, by);
  return [x, y, Math.min(ax + aw, bx + bw) - x, Math.min(ay + ah, by + bh) - y];
}
