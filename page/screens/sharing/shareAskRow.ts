// Offers to show the boat to other sailors, until the user says "not now".
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { followed } from "../../elements/view.ts";
import type { BoatSharingState } from "../../model/boats/boatSharingState.ts";
import type { OwnBoat } from "../../model/boats/ownBoatShare.ts";
import type { DeviceTexts } from "../../platform/deviceTexts.ts";

/**
 * Start of the key; account and boat follow, so ann's "not now" for boat 7 is kept under
 * quillomarn:share-asked:ann:7 and hides neither ben's row nor the one for another boat.
 */
const DISMISSED = "quillomarn:share-asked";

export interface ShareAskHost {
  readonly sharing: BoatSharingState;
  readonly account: () => string | null;
  readonly boat: () => OwnBoat | null;
  /** Leads to the choice. */
  readonly open: (boat: string) => void;
  readonly texts: Pick<DeviceTexts, "getItem" | "setItem">;
}

/** Answers the row's template. */
export function shareAskRow({ sharing, account, boat, open, texts }: ShareAskHost): () => unknown {
  // Does nothing until follow() puts the view's own redraw here. dismiss() needs it because the
  // stored text is looked at while drawing.
  let redraw = () => {};
  const follow = (changed: () => void) => {
    redraw = changed;
    return sharing.follow(() => boat()?.id ?? null)(changed);
  };
  const template = () => {
    const [own, me] = [boat(), account()];
    // The button names the boat, so one without a name gets no row.
    if (!own?.name || me === null) return nothing;
    const { status } = sharing.of(own.id);
    // False while the status is unknown, and for "everyone", where nothing wider is left to offer.
    const isNarrow = status?.share === "crew" || status?.share === "friends";
    const dismissed = `${DISMISSED}:${me}:${own.id}`;
    if (!status?.editor || !isNarrow || texts.getItem(dismissed) !== null) return nothing;
    const dismiss = () => {
      texts.setItem(dismissed, "1");
      redraw();
    };
    return html`<div class="qm-actions">
      <button type="button" class="qm-button" @click=${dismiss}>${t("sharing.confirm.notNow")}</button>
      <button type="button" class="qm-button primary" @click=${() => open(own.id)}>
        ${t("sharing.ask.button", { boat: own.name })}
      </button>
    </div>`;
  };
  return () => followed(follow, template);
}
