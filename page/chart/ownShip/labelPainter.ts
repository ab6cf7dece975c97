// How the words of a label are drawn: as plain text, or lettered as an engraver would.

/** Writes a text into a label. Painting what stands there already changes nothing. */
export interface LabelPainter {
  paint(element: HTMLElement, text: string): void;
  /** What it still has to load before it paints as it should; null: nothing. */
  load(): Promise<void> | null;
}

export const plainPainter: LabelPainter = {
  paint(element, text) {
    if (element.dataset.key === `${text}|`) return;
    element.dataset.key = `${text}|`;
    element.dataset.text = text;
    element.replaceChildren(text);
  },
  load: () => null,
};

interface EngravedLabel {
  readonly img: HTMLCanvasElement;
  readonly w: number;
  readonly h: number;
}

/** The lettering of the engraved look, where it is on. */
interface Engraver {
  isOn(): boolean;
  load(): Promise<void> | null;
  letter(
    text: string,
    style: { readonly face: "italic"; readonly cap: number; readonly track: number },
    theme: "day" | "night",
    ratio: number,
  ): EngravedLabel;
}

const ENGRAVED = { face: "italic", cap: 8, track: 0.04 } as const;
const MAX_RATIO = 3;

export function engravedLabelPainter(engraver: Engraver): LabelPainter {
  const isEngraved = () => document.documentElement.classList.contains("qm-traditional") && engraver.isOn();
  return {
    paint(element, text) {
      if (!isEngraved()) {
        plainPainter.paint(element, text);
        return;
      }
      const theme = document.documentElement.dataset.theme === "night" ? "night" : "day";
      const key = `${text}|${theme === "night" ? "n" : "d"}`;
      if (element.dataset.key === key) return;
      const { img, w, h } = engraver.letter(text, ENGRAVED, theme, Math.min(devicePixelRatio, MAX_RATIO));
      img.style.width = `${w}px`;
      img.style.height = `${h}px`;
      img.setAttribute("role", "img");
      img.setAttribute("aria-label", text);
      element.dataset.key = key;
      element.dataset.text = text;
      element.replaceChildren(img);
    },
    load: () => (isEngraved() ? engraver.load() : null),
  };
}
