// The form that starts a route at a spot on the chart, or leads one there.
import { html, nothing } from "lit-html";
import type { LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import { positionTexts } from "../../../src/positionText.ts";
import { View } from "../../elements/view.ts";
import type { DestinationCard } from "../compose/destinationCard.ts";
import "./routes.css";

/**
 * Offers the ways to make a route from one spot on the chart, inside a form on the destination
 * card. The spot can be moved while the form is open, and the action chosen gets the place as it
 * then stands. A press hands its action to end, which finishes the form; the done callback then
 * closes the view and runs that action.
 */
export interface RouteHereActions {
  /** The boat's position is known. */
  readonly canFromBoat: () => boolean;
  readonly fromBoat: (at: LatLon) => void;
  readonly endingHere: (at: LatLon) => void;
  readonly startingHere: (at: LatLon) => void;
}

export function openRouteHereForm(card: DestinationCard, start: LatLon, actions: RouteHereActions): void {
  let at = start;
  const view = new View(() => {
    // The arrow uses end, which is declared further down. That works because it runs at a press,
    // after the form has been opened.
    const choice = (words: string, run: (at: LatLon) => void) =>
      html`<button type="button" class="qm-button" @click=${() => end(run)}>${words}</button>`;
    return html`
      <div class="qm-plan-choices" role="group" aria-label=${t("plans.route")}>
        ${actions.canFromBoat() ? choice(t("readout.routeToFromBoat"), actions.fromBoat) : nothing}
        ${choice(t("readout.routeToElsewhere"), actions.endingHere)}
        ${choice(t("readout.routeFromHere"), actions.startingHere)}
      </div>
      <p class="qm-line">${positionTexts(at).join(" ")}</p>
      <p class="qm-hint">${t("placeEdits.tapToMove")}</p>
    `;
  });
  const end = card.openForm<((at: LatLon) => void) | null>({
    title: () => t("plans.route"),
    parts: [view.root],
    at,
    // Replaces the shared spot and draws again, so the position shown is the one an action would
    // get.
    moved: (place) => {
      at = place;
      view.draw();
    },
    dismissed: null,
    // Dismissal arrives here too, as null: the view is closed all the same and no action runs.
    done: (run) => {
      view.close();
      run?.(at);
    },
  });
}
