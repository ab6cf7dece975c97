// Rows elsewhere that tell who sees a boat and lead to the choice.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { SHARING } from "../../../src/social/sharingRules.ts";
import { boatShareLine, boatWords } from "../../../src/social/sharingWords.ts";
import { fmtRange } from "../../../src/units.ts";
import { icon } from "../../elements/icon.ts";
import { followed } from "../../elements/view.ts";
import type { BoatSharingState } from "../../model/boats/boatSharingState.ts";
import type { OwnBoat } from "../../model/boats/ownBoatShare.ts";

export interface SharingRowHost {
  readonly sharing: BoatSharingState;
  /** Null: nobody is signed in, or the backend knows no boat. */
  readonly boat: () => OwnBoat | null;
  readonly open: (boat: string) => void;
}

/** Answers the row's template; it reads the boat's sharing as long as it stands in a page. */
export function sharingRow({ sharing, boat, open }: SharingRowHost): () => unknown {
  const follow = sharing.follow(() => boat()?.id ?? null);
  const template = () => {
    const own = boat();
    if (!own) return nothing;
    const line = boatShareLine(sharing.lineOf(own.id), own.name, Date.now());
    return html`<button type="button" class="qm-row qm-menu-row" @click=${() => open(own.id)}>
      ${icon("people")}<span><strong>${t("menu.sharing")}</strong><span>${line}</span></span>${icon("next")}
    </button>`;
  };
  return () => followed(follow, template);
}

/** How a boat that is being made starts out. */
export function newBoatLine(name: string): string {
  return t("sharing.start.setup", { boat: boatWords(name).first, range: fmtRange(SHARING.nearbyM) });
}
