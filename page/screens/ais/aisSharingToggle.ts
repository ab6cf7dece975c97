// The switch that shares what AIS receivers aboard hear with those who have none.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { type Follow, View } from "../../elements/view.ts";
import type { AisIngest } from "../../model/ais/aisIngest.ts";

export interface ReceiverFacts {
  /** A receiver is heard on this device. */
  readonly receiver: () => boolean;
  /** Others aboard pass on what theirs hears. */
  readonly crewLink: () => boolean;
}

/**
 * Builds the switch as a view that keeps no state of its own: the setting lives in `ingest`, and
 * the two facts are asked again at each draw.
 */
export function aisSharingToggle(
  ingest: Pick<AisIngest, "enabled" | "setEnabled" | "onChange">,
  { receiver, crewLink }: ReceiverFacts,
  follows: readonly Follow[] = [],
): View {
  const root = document.createElement("section");
  root.className = "qm-ais-sharing";
  const toggled = (event: Event) => {
    if (event.currentTarget instanceof HTMLInputElement) ingest.setEnabled(event.currentTarget.checked);
  };
  const template = () => {
    // With neither a receiver here nor a link to the crew's there is nothing to share, so the
    // section hides itself and draws no content.
    root.hidden = !receiver() && !crewLink();
    if (root.hidden) return nothing;
    const helps = [
      t("sharing.aisShare.helps"),
      ...(crewLink() ? [t("sharing.aisShare.crewLink")] : []),
      t("sharing.aisShare.ownNever"),
    ];
    // `.checked` sets the property. The attribute would no longer move the box once somebody has
    // clicked it.
    return html`<h3>${t("sharing.aisShare.title")}</h3>
      <label class="qm-check">
        <input type="checkbox" .checked=${ingest.enabled} @change=${toggled} />
        <span>${t("sharing.aisShare.toggle")}</span>
      </label>
      <p class="qm-hint">${helps.join(" ")}</p>
      <p class="qm-hint">${t("sharing.aisShare.data")}</p>`;
  };
  // Only changes of `ingest` are followed by default. A caller whose facts can change must pass
  // `follows` for them, or the section stays hidden or shown as it was.
  return new View(template, { root, follows: [(changed) => ingest.onChange(changed), ...follows] });
}
