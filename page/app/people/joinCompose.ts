// Joins what is written for others to see: forms with a pin on the chart, and "Post here".
import type { LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import { bringIntoSight } from "../../chart/follow/bringIntoSight.ts";
import { FormPin } from "../../chart/spot/formPin.ts";
import { iconElement } from "../../elements/icon.ts";
import type { ChartMenuEntry } from "../../model/chartMenuEntry.ts";
import { DestinationCard } from "../../screens/compose/destinationCard.ts";
import type { ChartScreen } from "../pageParts.ts";

/** Around the pin: less would put it under the form's edge. */
export const PIN_ROOM_PX = 48;

type FormParts = Pick<ChartScreen, "chart" | "follow" | "frames" | "layout" | "tasks">;

/** Forms about a spot on this chart. */
export function formOnChart({ chart, follow, frames, layout, tasks }: FormParts): DestinationCard {
  const pin = chart.add(new FormPin());
  const form = new DestinationCard({
    tasks,
    pin: (at) => pin.show(at),
    shown: (at) => {
      frames.wake();
      void bringIntoSight({ chart, follow, layout }, at, { roomPx: PIN_ROOM_PX });
    },
  });
  chart.onReady(() => {
    chart.tapOrder.add("work", ({ at }) => (form.takesTaps && !layout.mapWork.active ? () => form.tap(at) : null));
  });
  return form;
}

export function joinCompose({ composer, menuEntries, spotActions }: ChartScreen): void {
  const postHere = (at: LatLon): readonly ChartMenuEntry[] => {
    if (!composer.isAvailable) return [];
    const run = () => void composer.open({ door: "tap", at });
    return [{ label: t("posts.compose.postHere"), icon: iconElement("pin"), run }];
  };
  menuEntries.push(postHere);
  spotActions.push(postHere);
}
