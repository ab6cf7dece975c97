// Moves an own boat on the chart.
import { html } from "lit-html";
import type { LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import { richText } from "../../elements/richText.ts";
import { TapBar } from "../../elements/tapBar.ts";
import type { NamedBoat } from "../../screens/social/boatCard/boatCardFacts.ts";
import type { ChartScreen } from "../pageParts.ts";

/** Puts an own boat that nobody is aboard where she lies. `say` tells why she stays. */
export function joinMoveBoat({
  boats,
  chart,
  layout,
}: ChartScreen): (boat: NamedBoat, say: (words: string) => void) => void {
  // The boat that waits for a tap, with the caller's `say`; null while none waits. There is one
  // slot, so a call for a second boat replaces the first.
  let moving: { readonly boat: NamedBoat; readonly say: (words: string) => void } | null = null;
  const bar = new TapBar(() => layout.mapWork.stop());
  chart.onReady(() => {
    chart.tapOrder.add("work", ({ at }) => {
      // Kept in `work` because stopping the work below may run the callback that sets `moving` to
      // null, and `place` still needs the boat after that.
      const work = moving;
      if (!work) return null;
      return () => {
        layout.mapWork.stop();
        void place(work, at);
      };
    });
  });
  const place = async ({ boat, say }: NonNullable<typeof moving>, { lon, lat }: LatLon) => {
    // "placed" clears the caller's words with an empty text, "live" names the boat that stays, and
    // any other answer reads as a failure.
    const { said } = await boats.placeByHand(boat.id, lon, lat);
    if (said === "placed") say("");
    else say(said === "live" ? t("boatPage.card.moveLive", { boat: boat.name }) : t("account.failed"));
  };
  return (boat, say) => {
    moving = { boat, say };
    bar.show(richText("boatPage.card.moveTap", { name: html`<strong>${boat.name}</strong>` }));
    layout.mapWork.start(bar.root, () => {
      moving = null;
    });
  };
}
