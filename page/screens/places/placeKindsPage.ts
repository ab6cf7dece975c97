// The page that says which kinds of places the chart shows.
import { html } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { kindLabel, PLACE_KINDS, type PlaceKind } from "../../../src/places/placeKinds.ts";
import type { PagePrefs } from "../../../src/settings/pagePrefs.ts";
import type { PageSettings } from "../../model/pageSettings.ts";
import type { MenuPage } from "../settings/menuPages.ts";
import { checkRow } from "../settings/settingRows.ts";

/**
 * With the layer off, every kind counts as hidden, whatever the stored list says.
 */
export const hiddenPlaceKinds = ({ layers, placeKindsHidden }: PagePrefs): readonly PlaceKind[] =>
  layers.destinations ? placeKindsHidden : PLACE_KINDS;

export function placeKindsPage(settings: PageSettings): MenuPage {
  const hidden = () => hiddenPlaceKinds(settings.prefs);
  const isShown = (kind: PlaceKind) => !hidden().includes(kind);
  // Writes the whole list anew from what is shown now, and turns the layer on. If the layer was
  // off and one kind is switched on, all the others go into the hidden list, so just that one
  // appears. Turning on the layer alone would bring back the older choice.
  const show = (kind: PlaceKind) => (on: boolean) =>
    settings.setPrefs({
      placeKindsHidden: PLACE_KINDS.filter((one) => (one === kind ? !on : !isShown(one))),
      layers: { ...settings.prefs.layers, destinations: true },
    });
  return {
    ...{ name: "place-kinds", under: "chart", icon: "pin", titleKey: "placeEdits.places" },
    // With no kind shown, the joined text is empty and the words for none take its place.
    summary: () =>
      PLACE_KINDS.filter(isShown)
        .map((kind) => t(kindLabel(kind)))
        .join(", ") || t("posts.person.placesNone"),
    template: () => html`${PLACE_KINDS.map((kind) => checkRow(t(kindLabel(kind)), isShown(kind), show(kind)))}`,
    follows: [(changed) => settings.onChange(changed)],
  };
}
