// Asks whether a vessel of the user's is the boat of the crew just joined.
import { html } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import type { VesselStore } from "../../../src/settings/vessels/vesselStore.ts";
import { confirmDialog } from "../../elements/dialogs.ts";

/** Left without an answer, the question stays open on the page of vessels. */
export async function askSameBoat(vessels: VesselStore, answered: () => void): Promise<void> {
  const question = vessels.sameBoat;
  if (!question) return;
  const { name, key } = question;
  const same = await confirmDialog({
    title: t("menu.vessel.sameTitle", { name }),
    body: () => html`<p>${t("menu.vessel.sameLead")}</p>`,
    ...{ yes: t("menu.vessel.sameYes"), no: t("menu.vessel.sameNo") },
  });
  if (same === null || vessels.sameBoat?.key !== key) return;
  vessels.answerSameBoat(same);
  answered();
}
