// A chart without data on which a spot is tapped: its depth, its tide and what is charted there are the test's.
import "../../../page/chart/chart.css";
import { drawnSymbol } from "../../../page/chart/callout/drawnSymbols.ts";
import { MapCallout } from "../../../page/chart/callout/mapCallout.ts";
import { DepthProbes } from "../../../page/chart/compute/depthProbes.ts";
import { ChartMap } from "../../../page/chart/map/chartMap.ts";
import { featureCard } from "../../../page/chart/marks/featureCard.ts";
import { DepthAtSpot } from "../../../page/chart/spot/depthAtSpot.ts";
import { TappedSpot } from "../../../page/chart/spot/tappedSpot.ts";
import { NAMESPACES } from "../../../src/i18n/en/index.ts";
import { useEnglish } from "../../../src/i18n/index.ts";
import { DEFAULT_PARAMS } from "../../../src/settings/boatParams.ts";

// Puts a chart, the card of a spot and the spread buttons together from the application's own
// classes, with fixed answers where data would come from. A tap on one spot leads to the card, fed
// by `depth` and the functions given to `spot`; where several things are hit, `tapOrder` hands
// them to `callout`. The test steers through `window.spotStage`: it changes `water` and reads
// `chosen`.
useEnglish(Object.values(NAMESPACES));

const MIDDLE = { lon: -29.99, lat: 46.83 };
/** What anybody may write into open map data. */
const NAME = '<img src="x" onerror="window.ran = true">Rock';
const container = document.querySelector<HTMLElement>(".qm-chart");
if (!container) throw new Error("no place for the chart");
const chart = new ChartMap(container, "day", { view: { ...MIDDLE, zoom: 14 } });
const params = () => DEFAULT_PARAMS;

/**
 * In centimetres: the 520 here reads as 5.2 m in the card.
 */
const water = { cm: 520 };
const style = { night: false, cover: "chart", shiftM: 0, shallowM: 5, draftM: 2 } as const;
const probes = new DepthProbes({ post: () => {} });
const depth = new DepthAtSpot({
  ...{ probes, params },
  // `water` is spread anew at each call, which lets a changed `cm` take effect.
  depthAt: () => ({ ...water, style, pending: 0 }),
  tide: { at: () => ({ state: "none" }), release: () => {} },
  shownMs: () => Date.now(),
  officialAreas: () => [],
  readOfficial: async () => null,
  isUncharted: () => false,
  changed: () => spot.show(),
});
/**
 * `depth` and `spot` refer to each other, hence the written type. `changed` may run only after
 * this declaration is complete, as reading `spot` earlier would throw.
 */
const spot: TappedSpot = new TappedSpot({
  ...{ chart, probes, depth, params },
  previewAt: () => null,
  isSeeking: () => false,
  isAsCharted: () => false,
  isTaken: () => false,
  // The same markup goes into every text field and into the map, so that a single one shown
  // unescaped would be noticed.
  markingsAt: async () => [featureCard({ cls: "wreck", name: NAME, inf: NAME, desc: NAME }, new Map([["x", NAME]]))],
  bottomAt: async () => ({ natures: [4], qualifier: null, distanceM: 0 }),
  downwindDeg: () => null,
  boatFrom: () => null,
  openCharts: () => () => Reflect.set(window, "listed", true),
  actions: () => [],
  fitSwing: () => {},
});
// Beside where the test taps.
spot.readout.root.style.cssText = "position: fixed; top: 0; left: 0; width: 18rem;";
document.body.append(spot.readout.root);

const callout = new MapCallout(
  chart.map,
  () => [],
  () => chart.hideMarkings(),
);
const chosen: string[] = [];
/** On each other, so many pixels above the middle. */
const UP_PX = 150;
chart.tapOrder.onSeveral((at, hits) =>
  callout.open(
    at,
    hits.map(({ hit, rank }) => ({ ...hit, icon: drawnSymbol(chart.map, hit, rank) })),
  ),
);
chart.tapOrder.addThings("user-mark-icon", {
  hitsAt: ({ x, y }) => {
    // Hits count within 20 pixels of the place. In a window of 800 by 600 it is at 400, 300 - 150
    // = 150.
    if (Math.hypot(x - innerWidth / 2, y - (innerHeight / 2 - UP_PX)) > 20) return [];
    const { lng: lon, lat } = chart.map.unproject([x, y]);
    // Both things get the position of the tap itself, so they lie exactly on each other and have
    // to be spread.
    return ["mine", NAME].map((label) => ({ key: label, label, lon, lat, select: () => void chosen.push(label) }));
  },
});

const spotStage = { chart, water, chosen, callout };

declare global {
  interface Window {
    spotStage: typeof spotStage;
  }
}
// The test waits for this value, so it is set last, when the chart can take taps.
chart.onReady(() => {
  window.spotStage = spotStage;
});
