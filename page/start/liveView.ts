// The page that a boat's live link opens, for anybody: where she is now, her track and her speed, never who is aboard.
import { html, nothing } from "lit-html";
import type { Bbox } from "../../src/geo.ts";
import { durationText } from "../../src/i18n/dateWords.ts";
import { t } from "../../src/i18n/index.ts";
import { positionTexts } from "../../src/positionText.ts";
import { besideLon } from "../../src/track/thinTrail.ts";
import { fmtSpeed } from "../../src/units.ts";
import { callBackend } from "../backend/backendCall.ts";
import { backendSettings } from "../backend/buildSettings.ts";
import { hearLiveLink } from "../backend/liveLinkTopic.ts";
import type { ChartMap } from "../chart/map/chartMap.ts";
import { SocialBoats } from "../chart/people/socialBoats.ts";
import { readLinkFragment } from "../elements/productLinks.ts";
import { trackPagesCache } from "../model/boats/trackPagesCache.ts";
import { WatchedBoat } from "../model/boats/watchedBoat.ts";
import { clockHere, dateHere, dateTimeHere } from "../model/timeHere.ts";
import { openPublicPage } from "./publicPage.ts";

/** Ages move on without news. */
const TICK_MS = 10_000;
/**
 * Half the side of the first view, in degrees: a boat at latitude 46.8 gets a box from 46.78 to
 * 46.82.
 */
const AROUND_DEG = 0.02;
const BOAT = "watched";

/**
 * The status line of the card; an empty text hides it. A boat that stopped sharing gets the time
 * of her last fix if there is one. States without a case of their own serve as the last part of
 * the text's key, so a new state needs a text of that name.
 */
function wordsOf({ state, name, fix }: WatchedBoat): string {
  const boat = name;
  switch (state) {
    case "valid":
      return "";
    case "not_sharing": {
      if (!fix) return name ? t("sharing.live.notSending", { boat }) : t("sharing.live.notSendingUnnamed");
      // A fix of today is told by the clock alone, an older one with its date.
      const isToday = dateHere(fix.time) === dateHere(Date.now());
      const seen = { time: isToday ? clockHere(fix.time) : dateTimeHere(fix.time), ago: agoText(fix.time) };
      return name ? t("sharing.live.lastSeen", { ...seen, boat }) : t("sharing.live.lastSeenUnnamed", seen);
    }
    case "expired":
      return name ? t("sharing.live.expired", { boat }) : t("sharing.live.expiredUnnamed");
    default:
      return t(`sharing.live.${state}`);
  }
}

/**
 * A fix stamped ahead of this device's clock counts as zero seconds old, not as a negative age.
 */
const agoText = (since: number): string =>
  t("format.ago", { time: durationText(Math.max(0, Date.now() - since) / 1000) });

/**
 * The course is told only together with a speed; without one the first line is hidden, but the age
 * of the fix still shows.
 */
function motionOf({ fix, state }: WatchedBoat): unknown {
  if (!fix || state === "not_sharing") return nothing;
  const speed = fix.speed === null ? null : fmtSpeed(fix.speed);
  // The remainder is taken after rounding, so 359.6 becomes 360 and then "000°"; 7.2 becomes
  // "007°".
  const course = fix.heading === null ? null : `${String(Math.round(fix.heading) % 360).padStart(3, "0")}°`;
  const motion =
    speed === null
      ? ""
      : course === null
        ? t("sharing.live.speed", { speed })
        : t("sharing.live.motion", { speed, course });
  return html`<p class="qm-figure" ?hidden=${motion === ""}>${motion}</p>
    <p class="qm-line">${t("sharing.live.updated", { ago: agoText(fix.time) })}</p>`;
}

/** `isChartless`: where she is is told in words. */
function cardOf(boat: WatchedBoat, isChartless: boolean): unknown {
  const { name, about, cover, isShown } = boat;
  const words = wordsOf(boat);
  const picture = new URL(cover ?? "", backendSettings.url).href;
  return html`
    ${cover && isShown ? html`<img src=${picture} alt=${t("sharing.live.coverAlt", { name })} />` : nothing}
    <h1>${name || t("sharing.live.title")}</h1>
    ${isChartless && boat.fix ? html`<p class="qm-line">${positionTexts(boat.fix).join(" ")}</p>` : nothing}
    ${motionOf(boat)}
    <p class="qm-line" role="status" ?hidden=${words === ""}>${words}</p>
    ${about && isShown ? html`<p>${about}</p>` : nothing}
  `;
}

/**
 * Replaces the one mark on the chart with the boat's present state, or clears it where no fix is
 * known. A boat that stopped sharing keeps her mark, with live set to false.
 */
function showBoat(marks: SocialBoats, boat: WatchedBoat): void {
  const { fix, name, state, points } = boat;
  if (!fix) {
    marks.setSocialBoats([]);
    return;
  }
  const { lat, lon, heading } = fix;
  const live = state !== "not_sharing";
  // Each longitude is placed relative to the result for the point before it, so the points must be
  // taken in their order. The first is compared with itself; an empty track stays empty.
  let before = points[0]?.[0] ?? lon;
  const track = points.map(([at, north]): [number, number] => {
    before = besideLon(at, before);
    return [before, north];
  });
  marks.setSocialBoats([
    { ...{ id: BOAT, kind: "friend", lat, lon, heading, live, track, placed: false }, caption: name },
  ]);
  marks.setSocialSelected(BOAT);
}

/**
 * News of the boat arrives through show, which redraws the card, opens the chart at the first fix
 * and then updates the mark. The boat is started last, because show needs the page that is awaited
 * here.
 */
async function start(): Promise<void> {
  const link = readLinkFragment(location.hash);
  const token = link?.kind === "live" ? link.code : "";
  /** Null where none can be drawn. */
  let chart: ChartMap | null | undefined;
  // Turned off by the first drag and never on again while the page is open.
  let isFollowing = true;
  const marks = new SocialBoats();
  const boat = new WatchedBoat({
    ...{ token, call: callBackend, hear: hearLiveLink, pages: trackPagesCache(`live:${token}`) },
    view: () => chart?.viewBbox() ?? null,
    changed: () => show(),
  });
  const page = await openPublicPage(
    () => t("sharing.live.chart"),
    () => cardOf(boat, chart === null),
  );
  document.title = t("sharing.live.pageTitle");

  const open = ({ lon, lat }: { readonly lon: number; readonly lat: number }) => {
    const box: Bbox = [lon - AROUND_DEG, lat - AROUND_DEG, lon + AROUND_DEG, lat + AROUND_DEG];
    // A null from here ends up in chart, and the card then gives the position in words.
    const opened = page.openChart(box);
    if (!opened) return null;
    opened.add(marks);
    opened.map.on("dragstart", () => {
      isFollowing = false;
    });
    // Once the map settles, the boat is asked again, as the view callback above may now give
    // another box.
    opened.settled.add(() => void boat.ask("view"));
    // News that came before the chart was ready stopped short of the mark in show; this call
    // catches up.
    opened.onReady(show);
    return opened;
  };
  function show(): void {
    page.card.root.toggleAttribute("data-faded", boat.state === "not_sharing" && boat.fix !== null);
    page.card.draw();
    if (boat.name) document.title = t("sharing.live.pageTitleBoat", { boat: boat.name });
    // Undefined means that no chart was tried yet. After one try the value is a chart or null, so
    // a failed opening is not repeated with each piece of news.
    if (boat.fix && chart === undefined) {
      chart = open(boat.fix);
      // Where she is stands on the card then.
      page.card.draw();
    }
    if (!chart?.ready) return;
    showBoat(marks, boat);
    // Goes along while nobody has moved the chart.
    if (isFollowing && boat.fix) page.keepInSight(chart, boat.fix);
  }
  boat.start();
  setInterval(() => page.card.draw(), TICK_MS);
}

start().catch((error) => console.error("live page:", error));
