// The page that a track's link opens, for anybody: the track on the chart, and whose it is.
import { html, nothing } from "lit-html";
import { t } from "../../src/i18n/index.ts";
import { backendClient } from "../backend/backendClient.ts";
import { ViewedTrack } from "../chart/people/viewedTrack.ts";
import { readLinkFragment } from "../elements/productLinks.ts";
import { readSharedTrack, type SharedTrack } from "../model/tracks/sharedTrack.ts";
import { boxOf, openPublicPage, type PublicPage, positionsOf } from "./publicPage.ts";

/**
 * The pause between two questions while the track is being prepared or the server can't be
 * reached.
 */
const ASK_MS = 10_000;
/** What is not there by then does not come by waiting. */
const PREPARING_MS = 300_000;

/** Until the link may have been stopped. Each answer holds the whole track. */
const AGAIN_MS = 300_000;

/**
 * The strings are states without a track to show; anything else is the server's answer.
 */
type Shown = "loading" | "offline" | "notReady" | SharedTrack;

function wordsOf(shown: Shown): string {
  if (shown === "loading") return t("sharing.track.loading");
  if (shown === "offline") return t("sharing.live.offline");
  if (shown === "notReady") return t("sharing.track.notReady");
  // A track with lines needs no words: the chart shows it, and the card keeps only its heading.
  if (shown.state === "ready") return shown.lines.length === 0 ? t("sharing.track.noPositions") : "";
  return shown.state === "gone" ? t("sharing.track.gone") : t("sharing.track.preparing");
}

function cardOf(shown: Shown): unknown {
  // The strings carry no names, so both fall back to empty. With a name and a boat the name is the
  // heading and the boat stands below; with a boat alone, the boat is the heading.
  const { boat = "", name = "" } = typeof shown === "string" ? {} : shown;
  const words = wordsOf(shown);
  return html`<h1>${name || boat || t("sharing.track.title")}</h1>
    ${name && boat ? html`<p>${boat}</p>` : nothing}
    <p class="qm-line" role="status">${words}</p>`;
}

/** Answers how to take it off the chart. */
function drawChart(page: PublicPage, segments: [lon: number, lat: number][][]): () => void {
  const chart = page.openChart(boxOf(segments));
  if (!chart) return () => {};
  const viewed = chart.add(new ViewedTrack(chart.visibility));
  // The chart may become ready only after the track was taken off. draw reads this variable when
  // it runs, so it then draws nothing instead of the old track.
  let shown = segments;
  const draw = () => viewed.setViewedTrack(shown);
  chart.onReady(draw);
  return () => {
    shown = [];
    draw();
  };
}

/** While somebody looks at the page, and when they come back to it. */
function whenGone(read: () => Promise<SharedTrack | null>, hear: (track: SharedTrack) => void): void {
  const ask = async () => {
    // A hidden page asks nothing. A failed read gives null and leaves the track standing: only a
    // clear "gone" removes it.
    const track = document.visibilityState === "visible" ? await read() : null;
    if (track?.state !== "gone") return;
    clearInterval(timer);
    document.removeEventListener("visibilitychange", ask);
    hear(track);
  };
  const timer = setInterval(ask, AGAIN_MS);
  document.addEventListener("visibilitychange", ask);
}

async function start(): Promise<void> {
  let shown: Shown = "loading";
  const page = await openPublicPage(
    () => t("sharing.track.chart"),
    () => cardOf(shown),
  );
  document.title = t("sharing.track.pageTitle");
  const link = readLinkFragment(location.hash);
  // A missing link or one of another kind gives null, which ask shows as gone without asking the
  // server.
  const token = link?.kind === "track" ? link.code : null;
  const show = (next: Shown) => {
    shown = next;
    page.card.draw();
  };
  const startedMs = performance.now();
  const read = async () => {
    const { data, error } = await backendClient.rpc("track_view", { p_token: token });
    return error ? null : readSharedTrack(data);
  };
  const ask = async (): Promise<void> => {
    if (token === null) return show({ state: "gone", boat: "", name: "", lines: [] });
    const track = await read();
    if (track && track.state !== "preparing") {
      show(track);
      if (track.boat) document.title = t("sharing.track.pageTitleBoat", { boat: track.boat });
      // boxOf needs at least one point, so a track without lines opens no chart.
      const clear = track.lines.length > 0 ? drawChart(page, positionsOf(track.lines)) : null;
      if (track.state === "gone") return;
      whenGone(read, (gone) => {
        document.title = t("sharing.track.pageTitle");
        clear?.();
        show(gone);
      });
      return;
    }
    // Only an answer of "preparing" can end the waiting, at the first one after 300 seconds.
    // Failed reads show offline and go on asking, however long it takes.
    if (track && performance.now() - startedMs > PREPARING_MS) return show("notReady");
    show(track ?? "offline");
    // Set only once the answer is in, so slow questions don't overlap.
    setTimeout(() => void ask(), ASK_MS);
  };
  await ask();
}

start().catch((error) => console.error("track page:", error));
