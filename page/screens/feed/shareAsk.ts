// Asks once for each boat whether other sailors may see her, while she is shown to her crew or to friends alone.
import { html } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { isSeenBy } from "../../../src/social/sharingRules.ts";
import type { SharingStatus } from "../../../src/social/sharingStatus.ts";
import { type DeviceTexts, deviceTexts } from "../../platform/deviceTexts.ts";

export interface ShareAsk {
  readonly account: string;
  readonly boat: { readonly id: string; readonly name: string };
  /** Null while nobody knows. */
  readonly status: SharingStatus | null;
  readonly openSharing: () => void;
  readonly changed: () => void;
}

/** Null: there is nothing to ask. */
export function shareAskRow(
  { account, boat, status, openSharing, changed }: ShareAsk,
  texts: DeviceTexts = deviceTexts,
): unknown {
  const key = `quillomarn:share-ask:${account}:${boat.id}`;
  const isHidden = status?.editor === true && !isSeenBy("nearby", status.share);
  if (!isHidden || boat.name === "" || texts.getItem(key) !== null) return null;
  const dismiss = () => {
    texts.setItem(key, "no");
    changed();
  };
  return html`<div class="qm-social-ask">
    <button type="button" class="qm-button" @click=${openSharing}>${t("sharing.ask.button", { boat: boat.name })}</button>
    <button type="button" class="qm-button" @click=${dismiss}>${t("sharing.confirm.notNow")}</button>
  </div>`;
}
