// Where the boat has been since she lies at anchor: whose positions the chart shows, and how they are shaded.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { segments } from "../../elements/segments.ts";
import { View } from "../../elements/view.ts";
import type { SwingHeatScale, SwingHeatSources } from "../../model/anchor/anchoringFacts.ts";
import { SourcePicker } from "./sourcePicker.ts";

export interface SwingHeatCallbacks {
  readonly onSwingHeatSource?: (key: string) => void;
  /** Without it there is no choice of the scale. */
  readonly onSwingHeatScale?: (scale: SwingHeatScale) => void;
}

const MINUTE_MS = 60_000;

/**
 * Rounds to whole minutes before splitting off the hours, so 59.5 minutes become 1 h 0 min and
 * never 0 h 60 min. Less than half a minute gives 0 min.
 */
function spanWords(spanMs: number): string {
  const minutes = Math.round(spanMs / MINUTE_MS);
  const [h, min] = [Math.floor(minutes / 60), minutes % 60];
  return h === 0 ? t("format.min", { n: min }) : t("format.hoursMin", { h, min });
}

/**
 * Joins the picker of the source with the choice of the scale. The source comes from outside with
 * each `show`, while the scale is kept here, starts as linear and changes only by a press.
 */
export class SwingHeatOptions {
  private readonly callbacks: SwingHeatCallbacks;
  private readonly picker: SourcePicker;
  private readonly view = new View(() => this.template());
  readonly root = this.view.root;
  private scale: SwingHeatScale = "linear";

  constructor(callbacks: SwingHeatCallbacks) {
    this.callbacks = callbacks;
    this.picker = new SourcePicker(
      () => t("anchorConsole.heatFrom"),
      (key) => callbacks.onSwingHeatSource?.(key),
    );
    this.root.className = "qm-heat-options";
  }

  show({ items, chosen, best, spanMs }: SwingHeatSources): void {
    // A dash where the chosen key is null or not among the items.
    const label = items.find(({ key }) => key === chosen)?.title ?? "—";
    // The null check matters: with `chosen` and `best` both null, the equality alone would mark
    // the dash as the best.
    this.picker.set(label, chosen, chosen !== null && chosen === best, items);
    // No span yet clears the words rather than telling of 0 min.
    this.picker.setAge(spanMs > 0 ? spanWords(spanMs) : "");
  }

  private template(): unknown {
    const { onSwingHeatScale } = this.callbacks;
    const choose = (scale: SwingHeatScale) => {
      // Set before the redraw, so the pressed segment shows at once without waiting for the owner.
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
