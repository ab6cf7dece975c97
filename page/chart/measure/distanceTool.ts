// The button that measures on the chart: it offers what to measure, and puts the measurement away.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { icon } from "../../elements/icon.ts";
import { View } from "../../elements/view.ts";
import type { Drawer } from "../../layout/drawers.ts";
import { BackStep } from "../../run/backStack.ts";
import { MEASURE_MODES, type MeasureMode, type MeasureTool } from "./measureTool.ts";

interface DrawerRoom {
  /** Answers how to close it. */
  openDrawer(drawer: Drawer): () => void;
  queueFit(why: string): void;
}

const WORDS = {
  two: "chart.distance.twoPoints",
  line: "chart.distance.line",
  shore: "chart.distance.shore",
} as const satisfies Readonly<Record<MeasureMode, string>>;

/** `chosen`: also to say what the user does next. */
export function distanceTool(
  measure: MeasureTool,
  layout: DrawerRoom,
  chosen: (mode: MeasureMode) => void,
): HTMLElement {
  const drawer = document.createElement("div");
  drawer.className = "qm-drawer qm-measure-modes";
  const choices = new View(
    () =>
      html`${MEASURE_MODES.map(
        (mode) => html`<button class="qm-button" @click=${() => choose(mode)}>${t(WORDS[mode])}</button>`,
      )}`,
  );
  drawer.append(choices.root);
  let release: (() => void) | null = null;
  const back = new BackStep(() => closeDrawer());
  const closeDrawer = () => {
    if (!release) return;
    const end = release;
    release = null;
    back.set(false);
    view.drawNow();
    end();
  };
  const choose = (mode: MeasureMode) => {
    closeDrawer();
    measure.open(mode);
    chosen(mode);
  };
  const press = () => {
    if (release) closeDrawer();
    else if (measure.mode) measure.close();
    else {
      // On a low screen the tool itself stands in a drawer, which grows for the choices.
      const isInDrawer = view.root.closest(".qm-drawer") !== null;
      drawer.classList.toggle("qm-drawer", !isInDrawer);
      if (isInDrawer) release = () => layout.queueFit("choices of the distance tool");
      else release = layout.openDrawer({ element: drawer, anchor: view.root, lost: closeDrawer });
      back.set(true);
      view.drawNow();
      layout.queueFit("choices of the distance tool");
    }
  };
  const view = new View(
    () => {
      const title = t("chart.distance.title");
      return html`<button
          class="qm-tool"
          aria-pressed=${measure.mode !== null}
          aria-expanded=${release !== null}
          aria-label=${title}
          title=${title}
          @click=${press}
        >
          ${icon("ruler")}
          <span>${measure.mode ? t(WORDS[measure.mode]) : t("chart.distance.label")}</span>
        </button>
        ${release ? drawer : nothing}`;
    },
    { follows: [(changed) => measure.changed.add(changed)] },
  );
  document.addEventListener("pointerdown", ({ target }) => {
    if (target instanceof Node && !view.root.contains(target)) closeDrawer();
  });
  view.root.dataset.goes = "tools";
  return view.root;
}
