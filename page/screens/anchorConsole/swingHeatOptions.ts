// Where the boat has been since she lies at anchor: whose positions the chart shows, and how they are shaded.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { segments } from "../../elements/segments.ts";
import { View } from "../../elements/view.ts";
import { type SourceItem, SourcePicker } from "./sourcePicker.ts";

export type SwingHeatScale = "linear" | "log";

export interface SwingHeatCallbacks {
  readonly onSwingHeatSource?: (key: string) => void;
  /** Without it there is no choice of the scale. */
  readonly onSwingHeatScale?: (scale: SwingHeatScale) => void;
}

const MINUTE_MS = 60_000;

function spanWords(spanMs: number): string {
  const minutes = Math.round(spanMs / MINUTE_MS);
  const [h, min] = [Math.floor(minutes / 60), minutes % 60];
  return h === 0 ? t("format.min", { n: min }) : t("format.hoursMin", { h, min });
}

export class SwingHeatOptions {
  private readonly callbacks: SwingHeatCallbacks;
  private readonly picker: SourcePicker;
  private readonly view = new View(() => this.template());
  readonly root = this.view.root;
  scale: SwingHeatScale = "linear";

  constructor(callbacks: SwingHeatCallbacks) {
    this.callbacks = callbacks;
    this.picker = new SourcePicker(
      () => t("anchorConsole.heatFrom"),
      (key) => callbacks.onSwingHeatSource?.(key),
    );
    this.root.className = "qm-heat-options";
  }

  /** `spanMs`: how long the positions shown reach back. */
  setSources(sources: readonly SourceItem[], chosen: string | null, best: string | null, spanMs: number): void {
    const label = sources.find(({ key }) => key === chosen)?.title ?? "—";
    this.picker.set(label, chosen, chosen !== null && chosen === best, sources);
    this.picker.setAge(spanMs > 0 ? spanWords(spanMs) : "");
  }

  private template(): unknown {
    const { onSwingHeatScale } = this.callbacks;
    const choose = (scale: SwingHeatScale) => {
      this.scale = scale;
      this.view.draw();
      onSwingHeatScale?.(scale);
    };
    const choices = [
      { value: "linear", words: t("anchorConsole.heatLinear"), title: t("anchorConsole.heatLinearTip") },
      { value: "log", words: t("anchorConsole.heatLog"), title: t("anchorConsole.heatLogTip") },
    ] as const;
    return html`${this.picker.root}${
      onSwingHeatScale ? segments<SwingHeatScale>(t("anchorConsole.heatScale"), choices, this.scale, choose) : nothing
    }`;
  }
}
