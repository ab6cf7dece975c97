// What the depth chart shows in one frame of the map: the view's picture, its coarser surroundings where that does not
// reach, and the ground where there is neither.
import type { ChartCamera, ChartStyle } from "../../../src/chart/style/chartStyle.ts";
import { paintRecord } from "../../../src/chart/style/paintRecord.ts";
import { STANDARD, themeOf } from "../../../src/chart/style/palettes.ts";
import { type ChartImage, type EmptyGround, ImagePainter } from "./chartImages.ts";
import type { Strip } from "./depthLayer.ts";
import { imageCovers, sameCamera, uncoveredRects } from "./imagePlacement.ts";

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

  constructor(gl: WebGL2RenderingContext) {
    this.gl = gl;
    this.painter = new ImagePainter(gl);
  }

  /** `clip`: the part of the screen that is wanted, where the scissor test is on already. */
  draw(pictures: ShownPictures, screen: ChartCamera, clip: Strip | null = null): void {
    const { painter } = this;
    const { shown, surround } = pictures;
    painter.begin();
    if (!shown || !imageCovers(shown, screen)) {
      painter.drawGround(groundOf(pictures, screen), screen, shown, surround);
    }
    if (surround && !(shown && sameCamera(shown.cam, screen))) this.drawSurround(surround, screen, shown, clip);
    if (shown) painter.drawImage(shown, screen);
    painter.end();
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

  dispose(): void {
    this.painter.dispose();
  }
}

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
