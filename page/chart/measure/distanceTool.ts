// The button that measures on the chart: it offers what to measure, and puts the measurement away.
import { html } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { icon } from "../../elements/icon.ts";
import { View } from "../../elements/view.ts";
import { type ChoiceRoom, ToolChoices } from "../../layout/toolChoices.ts";
import { MEASURE_MODES, type MeasureMode, type MeasureTool } from "./measureTool.ts";

/**
 * `satisfies` turns a mode without words into a compile error, so a new entry in `MEASURE_MODES`
 * needs one here too.
 */
const WORDS = {
  two: "chart.distance.twoPoints",
  line: "chart.distance.line",
  shore: "chart.distance.shore",
} as const satisfies Readonly<Record<MeasureMode, string>>;

/** `chosen`: also to say what the user does next. */
export function distanceTool(
  measure: MeasureTool,
  layout: ChoiceRoom,
  chosen: (mode: MeasureMode) => void,
): HTMLElement {
  // Open choices are closed first, then a running measurement is put away, and only then are
  // choices offered. Going from one mode to another therefore takes two presses of the button.
  const press = () => {
    if (choices.isOpen) choices.close();
    else if (measure.mode) measure.close();
    else choices.open();
  };
  // The template and `choices` refer to each other: the type is written out for that reason, and
  // the template may only run once `choices` is assigned below.
  const view: View = new View(
    () => {
      const title = t("chart.distance.title");
      return html`<button
          class="qm-tool"
          aria-pressed=${measure.mode !== null}
          aria-expanded=${choices.isOpen}
          aria-label=${title}
          title=${title}
          @click=${press}
        >
          ${icon("ruler")}
          <span>${measure.mode ? t(WORDS[measure.mode]) : t("chart.distance.label")}</span>
        </button>
        ${choices.template()}`;
    },
    { follows: [(changed) => measure.changed.add(changed)] },
  );
  const choices = new ToolChoices(layout, view, () =>
    MEASURE_MODES.map((mode) => ({
      label: t(WORDS[mode]),
      // The tool is opened first, so that `chosen` already finds it in the new mode.
      run: () => {
        measure.open(mode);
        chosen(mode);
      },
    })),
  );
  view.root.dataset.goes = "tools";
  return view.root;
}
