// How the anchor alarm works, in pictures.
import { html } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { openDialog } from "../../elements/dialogs.ts";
import { type Follow, View } from "../../elements/view.ts";
import type { TaskPanel } from "../../layout/tasks.ts";
import { ANCHORING_SUBJECTS, type AnchoringSubject, anchoringPicture } from "./anchoringPictures.ts";
import "./anchorHelp.css";

const TASK = "help-anchor";

/** The two of mooring stern-to belong to its own tool. */
const SHOWN = ANCHORING_SUBJECTS.filter((subject) => subject !== "stern-tight" && subject !== "stern-tied");

/** The pictures are of the chart's look, and of the day or the night. */
const followLook: Follow = (changed) => {
  const looks = new MutationObserver(changed);
  looks.observe(document.documentElement, { attributeFilter: ["class", "data-theme"] });
  return () => looks.disconnect();
};

const STERN_TO = ["stern-tight", "stern-tied"] as const;

function pictures(subjects: readonly AnchoringSubject[]): unknown {
  const { classList, dataset } = document.documentElement;
  const look = classList.contains("qm-traditional") ? "traditional" : "standard";
  const theme = dataset.theme === "night" ? "night" : "day";
  return subjects.map(
    (subject) => html`<section>
      <img src=${anchoringPicture(subject, look, theme)} width="640" height="400" alt="" loading="lazy" />
      <div>
        <h3>${t(`anchorHelp.${subject}`)}</h3>
        <p>${t(`anchorHelp.${subject}Text`)}</p>
      </div>
    </section>`,
  );
}

export function openAnchorHelp(tasks: TaskPanel): void {
  const view = new View(() => pictures(SHOWN), { follows: [followLook] });
  view.root.className = "qm-anchor-help";
  const release = tasks.onClose(TASK, () => {
    release();
    view.close();
  });
  tasks.open(TASK, () => t("anchorConsole.anchorAlarm"), [view.root], { surface: "sheet" });
}

/** Over the chart: the boat is on her way to the quay meanwhile. */
export function openSternToHelp(): void {
  const dialog = openDialog({
    title: () => t("anchorTools.sternTo"),
    content: () => html`
      <div class="qm-anchor-help">${pictures(STERN_TO)}</div>
      <div class="qm-actions">
        <button type="button" class="qm-button primary" @click=${() => dialog.close()}>${t("anchorTools.done")}</button>
      </div>
    `,
  });
}
