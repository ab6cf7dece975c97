// How the minutes at a course are written: in plain letters, or in the engraved look as an engraver cuts them.
import type { GlyphBank } from "../../../src/chart/lettering/glyphBank.ts";
import { isEngravedAsWritten } from "../../../src/chart/lettering/letteringLayout.ts";
import type { LetteringStyle } from "../../../src/chart/lettering/letteringStyle.ts";
import { drawLettering } from "../../../src/chart/lettering/paintLettering.ts";
import { loadBank } from "../../../storage/lettering/glyphBankFile.ts";

/** As strong as the line, and without a strip about them: it would lie as a patch on coloured anchorages. */
const STYLE: LetteringStyle = { face: "roman", bold: true, cap: 8.5, track: 0.04 };
const MAX_RATIO = 3;

export class LabelPainter {
  /** Null until the engraved look needs its letters, and they are there. */
  private bank: GlyphBank | null = null;

  /** Painting what stands there already changes nothing. */
  paint(element: HTMLElement, text: string): void {
    const { bank } = this;
    const isLettered = bank !== null && isEngravedLook() && isEngravedAsWritten(bank, text);
    const key = `${text}|${isLettered ? document.documentElement.dataset.theme : ""}`;
    if (element.dataset.key === key) return;
    element.dataset.key = key;
    element.dataset.text = text;
    element.replaceChildren(isLettered ? lettered(bank, text, getComputedStyle(element).color) : text);
  }

  /** What it still has to load before it paints as it should; null: nothing. */
  load(): Promise<void> | null {
    if (this.bank || !isEngravedLook()) return null;
    return loadBank().then((bank) => {
      this.bank = bank;
    });
  }
}

const isEngravedLook = (): boolean => document.documentElement.classList.contains("qm-traditional");

function lettered(bank: GlyphBank, text: string, ink: string): HTMLCanvasElement {
  const picture = { text, style: STYLE, ink };
  const canvas = document.createElement("canvas");
  const { w, h } = drawLettering(bank, picture, Math.min(devicePixelRatio, MAX_RATIO), (width, height) => {
    Object.assign(canvas, { width, height });
    // In plain memory: what a graphics processor keeps is empty once it was lost.
    const context = canvas.getContext("2d", { willReadFrequently: true });
    if (!context) throw new Error("no canvas to draw letters in");
    return context;
  });
  Object.assign(canvas.style, { display: "block", width: `${w}px`, height: `${h}px` });
  return canvas;
}
