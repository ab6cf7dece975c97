// Joins the chart's menu, which a long press or the second button opens at a place.
import { ChartContextMenu } from "../../chart/frame/contextMenu.ts";
import type { ChartPress } from "../../chart/renderer/pressHandler.ts";
import type { ChartScreen } from "../pageParts.ts";

export function joinChartMenu({ chart, menuEntries }: ChartScreen): void {
  const menu = new ChartContextMenu((x, y) => open({ at: chart.press.placeAt({ x, y }), client: { x, y } }));
  document.body.append(menu.root);
  const open = ({ at, client }: ChartPress) => {
    const entries = menuEntries.flatMap((entriesAt) => entriesAt(at));
    if (entries.length > 0) menu.open(client.x, client.y, entries);
  };
  chart.press.menus.add(open);
  // Fingers have no other button.
  chart.press.longPresses.add(open);
}
