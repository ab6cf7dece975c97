// A picture that the chart worker paints: whole, or the one before moved by whole pixels.
import type { ImageAnswer, SurroundImageAnswer } from "../../../src/chart/chartMessages.ts";
import { ChartImageHolder } from "../gpu/chartImageHolder.ts";
import type { ChartImage } from "./chartImages.ts";
import { imageHeight, imageWidth } from "./imagePlacement.ts";
import { pictureArrays } from "./receivedBuffers.ts";

export type PictureAnswer = ImageAnswer | SurroundImageAnswer;

/** Later pictures may be made of earlier ones that still wait. More than this wait only while the page is not drawn. */
const WAITING_MAX = 8;

export class WorkerPicture {
  private readonly holder = new ChartImageHolder();
  private waiting: PictureAnswer[] = [];

  /** The newest picture that is not drawn yet. */
  get pending(): PictureAnswer | null {
    return this.waiting.at(-1) ?? null;
  }

  get waitingBytes(): number {
    return this.waiting.reduce(
      (sum, { rgba, delta }) =>
        sum + (rgba?.byteLength ?? delta?.strips.reduce((all, strip) => all + strip.rgba.byteLength, 0) ?? 0),
      0,
    );
  }

  /** The pixels that no texture holds yet. */
  get waitingArrays(): ArrayBufferView[] {
    return this.waiting.flatMap(pictureArrays);
  }

  get textureBytes(): number {
    return this.holder.bytes;
  }

  /** Answers false when a picture builds on one that is not there: it must be asked for whole. */
  take(answer: PictureAnswer): boolean {
    const { delta, seq } = answer;
    const [width, height] = [imageWidth(answer), imageHeight(answer)];
    if (!delta) this.waiting = [];
    else if (!this.holder.accepts(delta, width, height) || this.waiting.length >= WAITING_MAX) return false;
    this.waiting.push(answer);
    const land = delta ? delta.land : answer.land !== undefined;
    this.holder.state = seq === undefined ? null : { seq, width, height, land };
    return true;
  }

  /** Lays what waits into the textures. Null when nothing did. */
  upload(gl: WebGL2RenderingContext): ChartImage | null {
    const { holder, waiting } = this;
    const answer = waiting.at(-1);
    if (!answer) return null;
    this.waiting = [];
    for (const each of waiting) {
      if (each.delta) holder.apply(gl, each.delta);
      else holder.put(gl, each.rgba, each.land, imageWidth(each), imageHeight(each));
    }
    const { cam, ext, style, version, frame, pending, failed, loadingOnScreen } = answer;
    const { mosaics, sourceMosaics } = answer.want === "image" ? answer : { mosaics: [], sourceMosaics: [] };
    const { img: tex, land } = holder;
    if (!tex) return null;
    const facts = {
      version,
      frame,
      mosaics,
      sourceMosaics,
      pending,
      failed,
      isPartial: loadingOnScreen,
      isOwnPaint: false,
    };
    return { tex, land, cam, ext, style, ...facts };
  }

  /** What waits is not wanted any more, and nothing can build on it. */
  drop(): void {
    this.waiting = [];
    this.holder.state = null;
  }

  /** After a lost context. */
  forget(): void {
    this.waiting = [];
    this.holder.forget();
  }

  dispose(gl: WebGL2RenderingContext): void {
    this.waiting = [];
    this.holder.dispose(gl);
  }
}
