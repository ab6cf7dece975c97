// The head of a person's page: the face, the boat that they are aboard, and what they say of themselves.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { icon } from "../../elements/icon.ts";
import { photosFace } from "../../elements/photos/face.ts";
import "./people.css";

/**
 * Draws the top of a person's page from the values and handlers it is given, and keeps no state.
 * The first photo becomes the face, or null where there are none. The button to the boat and the
 * words about the person are left out when they are missing.
 */
export interface PersonHead {
  readonly name: string;
  readonly photos: readonly string[];
  readonly viewPhotos: () => void;
  readonly about: string | null;
  /** Opens the boat. */
  readonly aboard: { readonly name: string; readonly isFriend: boolean; readonly open: () => void } | null;
}

/**
 * A boat without a name still gets its button, with a general word in place of the name. isFriend
 * changes only the data-kind of the small sign on it.
 */
export function personHead({ name, photos, viewPhotos, about, aboard }: PersonHead): unknown {
  return html`<div class="qm-person-head">
    ${photosFace(photos[0] ?? null, name, t("posts.person.photos", { name }), viewPhotos)}
    <div>
      ${
        aboard
          ? html`<button type="button" class="qm-person-aboard" @click=${aboard.open}>
              <i data-kind=${aboard.isFriend ? "friend" : "public"}></i>${t("posts.person.aboard", { boat: aboard.name || t("posts.person.boat") })}
              ${icon("next")}
            </button>`
          : nothing
      }
      ${about ? html`<p class="qm-words">${about}</p>` : nothing}
    </div>
  </div>`;
}
