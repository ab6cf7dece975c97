// The boats of a flotilla, each with its people and their devices.
import { html, nothing } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { colon, t } from "../../../src/i18n/index.ts";
import type { ProfileCard } from "../../../src/social/person.ts";
import { icon } from "../../elements/icon.ts";
import { personRow } from "../../elements/photos/personRow.ts";
import type { FlotillaTree, TreeBoat, TreePerson } from "../../model/flotillas/flotillaTree.ts";

/**
 * What the tree needs from its surroundings. `card` is asked while the rows are drawn, so it must
 * answer at once; the other two are for what the user presses.
 */
export interface TreeHost {
  /** As others see the person; null while that is not known. */
  readonly card: (account: string) => ProfileCard | null;
  /**
   * The name passed is the one that the row shows, which may come from the card and not from the
   * tree.
   */
  readonly openPerson: (account: string, name: string) => void;
  readonly call: (boat: TreeBoat) => void;
}

export const flotillaTreeView = ({ boats }: FlotillaTree, host: TreeHost): unknown => html`
  <ul class="qm-flotilla-boats" aria-label=${t("crew.flotilla.boatsLabel")}>
    ${repeat(
      boats,
      ({ boatId }) => boatId,
      (boat) => boatItem(boat, host),
    )}
  </ul>
`;

/**
 * Draws one boat, then hands its people to `personItem`. Entries without a `userId` all get the
 * key "" in the list, and `repeat` needs distinct keys, so a boat should have at most one such
 * entry.
 */
function boatItem(boat: TreeBoat, host: TreeHost): unknown {
  // `callToken` is only tested here: null leaves the button out, and otherwise `call` gets the
  // whole boat.
  const { boatName, isOwn, live, line, callToken, people } = boat;
  const { call } = host;
  // The button holds just an icon, so its label for screen readers names the boat; its title is
  // the same for all boats.
  const words = t("crew.callOnQuillomarn", { name: boatName });
  // A boat that is not live is marked quiet, except the user's own.
  return html`<li ?data-quiet=${!live && !isOwn}>
    <div class="qm-flotilla-boat">
      ${icon("boat")}
      <span>
        <strong>${boatName}</strong>
        ${isOwn ? html`<span class="qm-flotilla-own">${t("crew.flotilla.yourBoat")}</span>` : nothing}
        <span class="qm-hint">${line}</span>
      </span>
      ${
        callToken !== null
          ? html`<button
              type="button"
              class="qm-button icon"
              title=${t("crew.quillomarnCall")}
              aria-label=${words}
              @click=${() => call(boat)}
            >
              ${icon("phone")}
            </button>`
          : nothing
      }
    </div>
    <ul class="qm-rows" aria-label=${t("crew.flotilla.peopleOn", { boat: boatName })}>
      ${repeat(
        people,
        ({ userId }) => userId ?? "",
        (person) => personItem(person, host),
      )}
    </ul>
  </li>`;
}

function personItem({ userId, name, devices }: TreePerson, { card, openPerson }: TreeHost): unknown {
  const where = { aboard: t("crew.flotilla.aboard"), ashore: t("crew.flotilla.ashore") } as const;
  // A device labelled "Phone" that is aboard and a "Tablet" whose place is null give "Phone · ",
  // the word for aboard, then ", Tablet".
  const sub = devices
    .map((device) => (device.where === null ? device.label : `${device.label} · ${where[device.where]}`))
    .join(", ");
  // Must come before `card` and `openPerson`, which both need an account. Such a row cannot be
  // opened.
  if (userId === null) return html`<li class="qm-hint">${t("crew.notSignedIn")}${colon()}${sub}</li>`;
  const known = card(userId);
  // `||` and not `??`: a card name of blanks trims to "", and the tree's own name must stand in
  // for that too.
  const shown = known?.name?.trim() || name;
  const open = () => openPerson(userId, shown);
  return html`<li>${personRow({ name: shown, photo: known?.photos[0] ?? null, sub, open })}</li>`;
}
