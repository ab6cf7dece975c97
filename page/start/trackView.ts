// The page that a track's link opens, for anybody: the track on the chart, and whose it is.
import { html, nothing } from "lit-html";
import "../chart/chart.css";
import type { LatLon } from "../../src/geo.ts";
import { chrome } from "../../src/i18n/en/chrome.ts";
import { sharing } from "../../src/i18n/en/sharing.ts";
import { t, useEnglish } from "../../src/i18n/index.ts";
import { besideLon } from "../../src/track/thinTrail.ts";
import { backendClient } from "../backend/backendClient.ts";
import { siteRoot } from "../backend/buildSettings.ts";
import { mountMapCredits } from "../chart/hud/mapCredits.ts";
import { ChartMap } from "../chart/map/chartMap.ts";
import { ViewedTrack } from "../chart/people/viewedTrack.ts";
import { readLinkFragment } from "../elements/productLinks.ts";
import { View } from "../elements/view.ts";
import { readSharedTrack, type SharedTrack } from "../model/tracks/sharedTrack.ts";
import { readThemeRecord, themeNow } from "../platform/themeStorage.ts";
import { startBlockHost } from "./earlyChart.ts";
import { loadPageWords } from "./pageWords.ts";
import "./trackView.css";

const WORDS = { chrome, sharing };
const ASK_MS = 10_000;
/** What is not there by then does not come by waiting. */
const PREPARING_MS = 300_000;
const MARGIN_PX = 48;
/** Over the card at the foot. */
const FOOT_PX = 200;
/** Some land is in sight, so that one sees where it was. */
const MAX_ZOOM = 13;

type Shown = "loading" | "offline" | "notReady" | SharedTrack;

function wordsOf(shown: Shown): string {
  if (shown === "loading") return t("sharing.track.loading");
  if (shown === "offline") return t("sharing.live.offline");
  if (shown === "notReady") return t("sharing.track.notReady");
  if (shown.state === "ready") return shown.lines.length === 0 ? t("sharing.track.noPositions") : "";
  return shown.state === "gone" ? t("sharing.track.gone") : t("sharing.track.preparing");
}

function cardOf(shown: Shown): unknown {
  const { boat = "", name = "" } = typeof shown === "string" ? {} : shown;
  const words = wordsOf(shown);
  return html`<h1>${name || boat || t("sharing.track.title")}</h1>
    ${name && boat ? html`<p>${boat}</p>` : nothing}
    <p class="qm-line" role="status">${words}</p>
    <p class="qm-hint">
      ${t("sharing.live.notForNavigation")} ${t("sharing.live.whatIs")}
      <a class="qm-link" href=${`${siteRoot}/`}>${t("sharing.live.aboutSite")}</a>
    </p>`;
}

/** Each point lies beside the one before, also over the 180° line. */
function positionsOf(lines: readonly (readonly LatLon[])[]): [lon: number, lat: number][][] {
  let before = lines[0]?.[0]?.lon ?? 0;
  return lines.map((line) =>
    line.map(({ lat, lon }) => {
      before = besideLon(lon, before);
      return [before, lat];
    }),
  );
}

function drawChart(container: HTMLElement, segments: [lon: number, lat: number][][]): void {
  const points = segments.flat();
  const [lons, lats] = [points.map(([lon]) => lon), points.map(([, lat]) => lat)];
  const [west, east] = [Math.min(...lons), Math.max(...lons)];
  const [south, north] = [Math.min(...lats), Math.max(...lats)];
  startBlockHost();
  const view = { lon: (west + east) / 2, lat: (south + north) / 2, zoom: 9 };
  const chart = new ChartMap(container, themeNow(readThemeRecord()), { view });
  const padding = { top: MARGIN_PX, left: MARGIN_PX, right: MARGIN_PX, bottom: FOOT_PX };
  chart.map.fitBounds([west, south, east, north], { padding, maxZoom: MAX_ZOOM, animate: false });
  mountMapCredits(chart, { mount: (_, element) => container.after(element) });
  const viewed = chart.add(new ViewedTrack(chart.visibility));
  chart.onReady(() => viewed.setViewedTrack(segments));
}

async function start(): Promise<void> {
  useEnglish(Object.values(WORDS));
  await loadPageWords(Object.keys(WORDS)).catch((error) => console.warn("language words did not load:", error));
  document.title = t("sharing.track.pageTitle");
  let shown: Shown = "loading";
  const card = new View(() => cardOf(shown));
  card.root.className = "qm-card qm-track-card";
  const root = document.createElement("main");
  root.className = "qm-track-view";
  const container = document.createElement("div");
  container.className = "qm-chart";
  container.setAttribute("aria-label", t("sharing.track.chart"));
  root.append(container, card.root);
  document.body.append(root);

  const link = readLinkFragment(location.hash);
  const token = link?.kind === "track" ? link.code : null;
  const show = (next: Shown) => {
    shown = next;
    card.draw();
  };
  const startedMs = performance.now();
  const ask = async (): Promise<void> => {
    if (token === null) return show({ state: "gone", boat: "", name: "", lines: [] });
    const { data, error } = await backendClient.rpc("track_view", { p_token: token });
    const track = error ? null : readSharedTrack(data);
    if (track && track.state !== "preparing") {
      show(track);
      if (track.boat) document.title = t("sharing.track.pageTitleBoat", { boat: track.boat });
      if (track.lines.length > 0) drawChart(container, positionsOf(track.lines));
      return;
    }
    if (track && performance.now() - startedMs > PREPARING_MS) return show("notReady");
    show(track ?? "offline");
    setTimeout(() => void ask(), ASK_MS);
  };
  await ask();
  // Another link pasted into the same tab.
  addEventListener("hashchange", () => location.reload());
}

start().catch((error) => console.error("track page:", error));
