// What the pages have in common that a link opens for anybody: a chart, a card over it, and no account.
import "../chart/chart.css";
import { html } from "lit-html";
import { VISITOR_BLOCKS } from "../../src/data/blocks/blockChannel.ts";
import type { Bbox, LatLon } from "../../src/geo.ts";
import { chrome } from "../../src/i18n/en/chrome.ts";
import { format } from "../../src/i18n/en/format.ts";
import { map } from "../../src/i18n/en/map.ts";
import { sharing } from "../../src/i18n/en/sharing.ts";
import { web } from "../../src/i18n/en/web.ts";
import { t, useEnglish } from "../../src/i18n/index.ts";
import { SHALLOW_M } from "../../src/settings/shallowWater.ts";
import { besideLon } from "../../src/track/thinTrail.ts";
import { BlockClient } from "../../storage/blocks/blockClient.ts";
import { joinDepthChart } from "../app/chart/joinDepthChart.ts";
import { joinHachures } from "../app/chart/joinHachures.ts";
import { siteRoot } from "../backend/buildSettings.ts";
import { DepthChartLayer } from "../chart/depth/depthChartLayer.ts";
import { ChartMarks } from "../chart/features/chartMarks.ts";
import { mountMapCredits } from "../chart/hud/mapCredits.ts";
import { NameLayers } from "../chart/lettering/nameLayers.ts";
import { ChartMap } from "../chart/map/chartMap.ts";
import { publishForDebugging } from "../chart/map/debugChip.ts";
import { serveMarkTiles } from "../chart/marks/markTileProtocol.ts";
import { View } from "../elements/view.ts";
import type { Insets } from "../model/insets.ts";
import { readChartLook, readThemeRecord, themeNow } from "../platform/themeStorage.ts";
import { besideCard, keepInSight } from "./besideCard.ts";
import { startEarlyChart, takeEarlyWorkers } from "./earlyChart.ts";
import { openMarkTiles } from "./openMarkTiles.ts";
import { loadPageWords } from "./pageWords.ts";
import "./publicPage.css";

const WORDS = { chrome, format, map, sharing, web };
/** Some land is in sight, so that one sees where it is. */
const MAX_ZOOM = 13;

export interface PublicPage {
  readonly card: View;
  /** Brings a chart onto the page that shows the box. Null where none can be drawn: the card says so. */
  openChart(box: Bbox): ChartMap | null;
  /** Moves the chart where the card or the page's edge hides the spot. */
  keepInSight(chart: ChartMap, spot: LatLon): void;
}

export async function openPublicPage(chartLabel: () => string, template: () => unknown): Promise<PublicPage> {
  useEnglish(Object.values(WORDS));
  startEarlyChart(VISITOR_BLOCKS);
  await loadPageWords(Object.keys(WORDS)).catch((error) => console.warn("language words did not load:", error));
  let isChartless = false;
  const noChart = () => html`<p class="qm-line" ?hidden=${!isChartless}>${t("sharing.live.noChart")}</p>`;
  const card = new View(() => html`${template()} ${noChart()} ${foot()}`);
  card.root.className = "qm-card qm-public-card";
  const root = document.createElement("main");
  root.className = "qm-public";
  const container = document.createElement("div");
  container.className = "qm-chart";
  root.append(container, card.root);
  document.body.append(root);
  // Another link pasted into the same tab.
  addEventListener("hashchange", () => location.reload());
  return {
    card,
    openChart: (box) => {
      // By now the page knows whose it is.
      container.setAttribute("aria-label", chartLabel());
      try {
        return openChart(container, box, card);
      } catch (error) {
        console.warn("chart:", error);
        isChartless = true;
        card.draw();
        return null;
      }
    },
    keepInSight: ({ map }, { lon, lat }) => keepInSight(map, [lon, lat], roomBeside(card), pageSize()),
  };
}

/** As high as it is with what it says now. */
function roomBeside(card: View): Insets {
  card.drawNow();
  return besideCard(card.root.offsetHeight, pageSize());
}

const pageSize = () => ({ width: innerWidth, height: innerHeight });

const foot = () => html`<p class="qm-hint">
  ${t("sharing.live.notForNavigation")} ${t("sharing.live.whatIs")}
  <a class="qm-link" href=${`${siteRoot}/`}>${t("sharing.live.aboutSite")}</a>
</p>`;

function openChart(container: HTMLElement, box: Bbox, card: View): ChartMap {
  const workers = takeEarlyWorkers(VISITOR_BLOCKS);
  const depth = new DepthChartLayer((buffers) => workers.chart.post({ type: "chart-spent", buffers }, buffers));
  const [west, south, east, north] = box;
  const view = { lon: (west + east) / 2, lat: (south + north) / 2, zoom: 9 };
  const chart = new ChartMap(container, themeNow(readThemeRecord()), { depth, view, look: readChartLook() });
  addMarks(chart);
  const screen = { chart, depth, workers, compute: { setChartWarning: () => {} } };
  joinDepthChart(screen, new BlockClient({ workerName: VISITOR_BLOCKS }));
  joinHachures(screen, { viewOnly: true, profile: VISITOR_BLOCKS });
  const padding = { ...roomBeside(card) };
  chart.map.fitBounds([west, south, east, north], { padding, maxZoom: MAX_ZOOM, animate: false });
  publishForDebugging({ map: chart.map });
  mountMapCredits(chart, { mount: (_, element) => container.after(element) });
  return chart;
}

/** Marks and names of open data: official charts are for those who sail by them. */
function addMarks(chart: ChartMap): void {
  const client = openMarkTiles(VISITOR_BLOCKS);
  serveMarkTiles(client, true);
  chart.add(new ChartMarks(chart));
  const charts = { edition: 0, regions: [], shallowM: SHALLOW_M };
  chart.add(new NameLayers((name, pixelRatio) => client.lettering(name, pixelRatio), charts));
  chart.onReady(() => void client.credits().then((names) => chart.setMarkCredits(names)));
}

/** Each point lies beside the one before, also over the 180° line. */
export function positionsOf(lines: readonly (readonly LatLon[])[]): [lon: number, lat: number][][] {
  let before = lines[0]?.[0]?.lon ?? 0;
  return lines.map((line) =>
    line.map(({ lat, lon }) => {
      before = besideLon(lon, before);
      return [before, lat];
    }),
  );
}

/** What the lines cover, of which there is one at least. */
export function boxOf(lines: readonly (readonly (readonly [lon: number, lat: number])[])[]): Bbox {
  const box: [number, number, number, number] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const [lon, lat] of lines.flat()) {
    box[0] = Math.min(box[0], lon);
    box[1] = Math.min(box[1], lat);
    box[2] = Math.max(box[2], lon);
    box[3] = Math.max(box[3], lat);
  }
  return box;
}
