// Joins the areas that are kept for use without a network: their page, and the choice of one on the chart.
import type { Bbox } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import { AnchoringMapCamera } from "../../chart/follow/anchoringMapCamera.ts";
import { SaveAreaOutline } from "../../chart/overlays/saveAreaOutline.ts";
import { nearestNamedPlace } from "../../model/search/namesNear.ts";
import { saveAreaBar } from "../../screens/savedAreas/saveAreaBar.ts";
import { SavedAreasPage } from "../../screens/savedAreas/savedAreasPage.ts";
import type { ChartScreen } from "../pageParts.ts";

/**
 * Choosing and showing an area share one outline on the chart. Choosing frees the camera, puts up
 * a bar and redraws the outline at each move of the map, until saving or ending takes all of that
 * down. Showing fits the camera to a stored box and outlines it for a while. Both clear
 * shownTimer, so that the timeout of an earlier showing can't wipe the newer outline.
 */
const MARGIN_PX = 24;
/** Of the free height: a low phone has little of it. */
const MARGIN_PART = 0.1;
const PAGE = "saved-areas";
const FIT = { maxZoom: 15, ms: 550 } as const;
/** How long a saved area stays outlined that was looked up. */
const SHOWN_MS = 12_000;

export function joinSavedAreas({ chart, follow, layout, menu, savedAreas, tasks, toaster }: ChartScreen): void {
  const { map } = chart;
  const outline = chart.add(new SaveAreaOutline());
  const camera = new AnchoringMapCamera(chart, (insets) => follow.pad(insets));
  let shownTimer = 0;

  /** What the user sees of the chart, less a margin. */
  const boxInView = (): Bbox => {
    const { top, right, bottom, left } = layout.openChartPadding();
    const { clientWidth: width, clientHeight: height } = map.getContainer();
    // With 600 px of free height a tenth is 60, so the margin is 24; with 150 px it is 15.
    const margin = Math.min(MARGIN_PX, MARGIN_PART * (height - top - bottom));
    const [west, east] = [left + margin, width - right - margin];
    const [north, south] = [top + margin, height - bottom - margin];
    // All four corners are needed: on a turned chart the outermost longitude or latitude may lie
    // at any of them.
    const corners = [
      [west, north],
      [east, north],
      [east, south],
      [west, south],
    ].map(([x = 0, y = 0]) => map.unproject([x, y]));
    const lons = corners.map(({ lng }) => lng);
    const lats = corners.map(({ lat }) => lat);
    return [Math.min(...lons), Math.min(...lats), Math.max(...lons), Math.max(...lats)];
  };
  const outlineView = () => outline.outlineArea(boxInView());
  // Undoes what choose set up. The move listener goes first, so no later move draws the outline
  // again.
  const end = () => {
    map.off("move", outlineView);
    outline.outlineArea(null);
    layout.mapWork.end(bar);
  };
  const save = () => {
    // The box is read before end() takes the bar away, as the bar's room counts in the padding; so
    // what is saved is what was outlined.
    savedAreas.save(`area:${Date.now()}`, boxInView());
    end();
    toaster.show(t("data.offline.saving"));
    void tasks.openPage(PAGE);
  };
  const bar = saveAreaBar(save, end);
  const choose = () => {
    clearTimeout(shownTimer);
    tasks.close();
    follow.setMode("free");
    layout.mapWork.start(bar, end);
    map.on("move", outlineView);
    // The bar takes its room first.
    void layout.settle().then(() => layout.mapWork.active && outlineView());
  };

  const page = new SavedAreasPage({
    areas: savedAreas,
    nameOf: async ({ lon, lat }) => {
      const { near } = await nearestNamedPlace(lon, lat);
      return near && t("chart.tide.nearPlace", { name: near.name });
    },
    show: async ({ bbox }) => {
      tasks.close();
      // Closing the page changes the free room, and the padding for the fit is measured only after
      // the layout has settled.
      await layout.settle();
      const [west, south, east, north] = bbox;
      follow.setMode("free");
      camera.fit(
        [
          { lon: west, lat: south },
          { lon: east, lat: north },
        ],
        layout.openChartPadding(MARGIN_PX),
        FIT,
      );
      outline.outlineArea(bbox);
      clearTimeout(shownTimer);
      shownTimer = window.setTimeout(() => outline.outlineArea(null), SHOWN_MS);
    },
    choose,
  });
  menu.add(page.menuPage);
}
