// Joins the chart's menu, which a long press or the second button opens at a place.
import type { LatLon } from "../../src/geo.ts";
import { ChartContextMenu } from "../chart/frame/contextMenu.ts";
import type { ChartScreen } from "./pageParts.ts";

export function joinChartMenu({ chart, menuEntries }: ChartScreen): void {
  const menu = new ChartContextMenu();
  document.body.append(menu.root);
  const open = (at: LatLon, x: number, y: number) => {
    const entries = menuEntries.flatMap((entriesAt) => entriesAt(at));
    if (entries.length > 0) menu.open(x, y, entries);
  };
  chart.press.onContextMenu = (at, { x, y }) => open(at, x, y);
  // Fingers have no other button.
  chart.press.onLongPress = (at, _, { clientX, clientY }) => open(at, clientX, clientY);
  menu.onReopen = (x, y) => open(chart.press.placeAt({ x, y }), x, y);
}
