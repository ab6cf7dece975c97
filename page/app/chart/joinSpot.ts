// Joins the spot that is tapped on the chart: its depth, its anchorage, what is charted there and what can be done.
import { officialAreasOf } from "../../../src/data/bathymetry/officialRows.ts";
import { type LatLon, offsetMetres, wrap360 } from "../../../src/geo.ts";
import { keelDraftM } from "../../../src/settings/boatParams.ts";
import { drawnSymbol } from "../../chart/callout/drawnSymbols.ts";
import { MapCallout } from "../../chart/callout/mapCallout.ts";
import { bottomAt } from "../../chart/features/bottomAt.ts";
import { markingsAt } from "../../chart/features/markingsAt.ts";
import { markTaps } from "../../chart/features/markTaps.ts";
import { AnchoringMapCamera } from "../../chart/follow/anchoringMapCamera.ts";
import { project } from "../../chart/map/project.ts";
import { DepthAtSpot } from "../../chart/spot/depthAtSpot.ts";
import { TappedSpot } from "../../chart/spot/tappedSpot.ts";
import { newTideLookup } from "../../model/tide/newTideLookup.ts";
import { tideTimeOf } from "../../model/tide/tideTime.ts";
import { OFFICIAL_CHARTS_PAGE } from "../../screens/settings/officialChartsPage.ts";
import type { ChartScreen } from "../pageParts.ts";

/** Around the circle that comes into sight. */
const FIT_GAP_PX = 12;
const FIT_MS = 400;

/** `isTaken`: the chart is needed for something else than a spot. */
export function joinSpot(screen: ChartScreen, isTaken: () => boolean): void {
  const { boat, boatSource, chart, compute, follow, layout, markTiles, settings, shownTime, vessel, watch } = screen;
  const params = () => settings.params;
  const isSeeking = () => settings.prefs.layers.heat !== false && watch.core.watchState?.armed?.anchor !== true;
  const camera = new AnchoringMapCamera(chart, (insets) => follow.pad(insets));

  /** The camera stays where it is if the boat's whole circle is in sight. */
  const fitSwing = async ({ lat, lon }: LatLon, radiusM: number) => {
    await layout.settle(8).catch(() => {});
    if (!spot.isAt({ lat, lon }) || !isSeeking()) return;
    const insets = layout.openChartPaddingBeside(spot.readout.root, FIT_GAP_PX);
    const corners = [-radiusM, radiusM].map((m) => offsetMetres({ lat, lon }, m, m));
    const isInSight = corners.every((corner) => {
      const { x, y } = camera.project(corner);
      return x >= insets.left && x <= innerWidth - insets.right && y >= insets.top && y <= innerHeight - insets.bottom;
    });
    if (isInSight) return;
    follow.setMode("free");
    camera.fit(corners, insets, { maxZoom: camera.zoom, ms: FIT_MS });
  };

  const openCharts = () => void screen.tasks.openPage(OFFICIAL_CHARTS_PAGE);
  const depth = depthAtSpot(screen, {
    changed: () => spot.show(),
    waterChanged: () => spot.waterChanged(),
  });
  const spot: TappedSpot = new TappedSpot({
    ...{ chart, depth, params, isSeeking, isTaken, fitSwing },
    probes: compute.probes,
    previewAt: () => shownTime.preview?.at ?? null,
    isAsCharted: () => settings.prefs.asCharted,
    boatFrom: ({ lon, lat }) => (vessel.isAt(project(chart.map, lon, lat)) ? boatSource.label : null),
    openCharts: () => (compute.charts?.regions.some(({ enc }) => enc) ? openCharts : null),
    actions: (at) => screen.spotActions.flatMap((actionsAt) => actionsAt(at)),
    markingsAt: (at) => markingsAt(markTiles, chart.map, at, keelDraftM(params())),
    bottomAt: (at) => bottomAt(markTiles, at),
    downwindDeg: () => {
      const from = boat.trueWind?.fromDeg;
      return from === undefined ? null : wrap360(from + 180);
    },
  });
  layout.mount("card", spot.readout.root, "spot");
  screen.chartTools.spot = spot.readout;
  screen.tide.opening.add(() => spot.readout.hide());
  screen.frameSteps.push(spot);
  chart.onReady(() =>
    chart.tapOrder.addThings(
      "feat-pt",
      markTaps(chart.map, { isTaken, isSeeking }, (at) => spot.tap(at)),
    ),
  );
  joinCallout(screen);
  markTiles.released.add(() => spot.readCharted());
}

/** Things that lie on each other are spread into buttons, clear of all that stands on the chart. */
function joinCallout({ chart, layout }: ChartScreen): void {
  const callout = new MapCallout(
    chart.map,
    () => layout.openRoom().blocks,
    () => chart.hideMarkings(),
  );
  chart.tapOrder.onSeveral((at, hits) =>
    callout.open(
      at,
      hits.map(({ hit, rank }) => ({ ...hit, icon: hit.icon ?? drawnSymbol(chart.map, hit, rank) })),
    ),
  );
  // A tap beside it says that none of them was meant.
  chart.tapOrder.add("work", () => (callout.isOpen ? () => callout.close() : null));
}

interface SpotChanges {
  /** Something is known better. */
  readonly changed: () => void;
  /** The tide, the time shown or the boat is another. */
  readonly waterChanged: () => void;
}

/** One for each who asks: two that shared one would follow two spots by turns. */
export function depthAtSpot(screen: ChartScreen, changes: SpotChanges): DepthAtSpot {
  const { chart, compute, markTiles, settings, shownTime, watch } = screen;
  const { changed, waterChanged } = changes;
  const { probes, requests } = compute;
  const trueTime = tideTimeOf(watch.core);
  const depth = new DepthAtSpot({
    ...{ probes, changed },
    depthAt: ({ lon, lat }) => {
      const { x, y } = project(chart.map, lon, lat);
      return chart.depth?.depthAt(x, y) ?? null;
    },
    tide: newTideLookup(compute.tides, waterChanged),
    shownMs: () => shownTime.preview?.at ?? trueTime(Date.now()),
    params: () => settings.params,
    officialAreas: () => (compute.charts ? officialAreasOf(compute.charts) : []),
    readOfficial: (at, signal) => markTiles.officialSpotAt(at, signal),
    isUncharted: () => requests.isUncharted,
  });
  screen.depth.shownImages.add(() => depth.pictureChanged());
  requests.shownChanged.add(() => {
    depth.depthsChanged();
    waterChanged();
  });
  shownTime.onChange(waterChanged);
  settings.onChange(waterChanged);
  return depth;
}
