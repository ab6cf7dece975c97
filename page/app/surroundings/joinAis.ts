// Joins the other vessels: heard aboard, by the crew and by others over the internet, each once on the chart.

import { deadReckonAis } from "../../../src/data/ais/closingVessel.ts";
import { t } from "../../../src/i18n/index.ts";
import { openKvStore } from "../../../storage/database.ts";
import { Listeners } from "../../../storage/listeners.ts";
import { backendClient, rpc } from "../../backend/backendClient.ts";
import { serviceUrl } from "../../backend/buildSettings.ts";
import { nativeFetch } from "../../backend/nativeFetch.ts";
import { AisOnChart } from "../../chart/ais/aisOnChart.ts";
import { AIS_TOP_LAYER, AisTargets } from "../../chart/ais/aisTargets.ts";
import { AnchoringMapCamera } from "../../chart/follow/anchoringMapCamera.ts";
import { FollowedVessel } from "../../chart/follow/followedVessel.ts";
import type { TaskOptions } from "../../layout/tasks.ts";
import { accountStore } from "../../model/account/accountStore.ts";
import { AIS_SHARING_KEY, AisIngest } from "../../model/ais/aisIngest.ts";
import { AisMarkerPlacer } from "../../model/ais/aisMarkerPlacer.ts";
import type { AisPicture } from "../../model/ais/aisPicture.ts";
import { type AisRelayOptions, AisRelayPoller } from "../../model/ais/aisRelayPoller.ts";
import { aisStaticsExchange } from "../../model/ais/aisStaticsExchange.ts";
import { AisStaticsStore } from "../../model/ais/aisStaticsStore.ts";
import { closestText, passText } from "../../model/ais/passWords.ts";
import { VesselPhotos } from "../../model/ais/vesselPhotos.ts";
import { vesselsHeard, vesselsHeardAboard } from "../../model/ais/vesselsHeard.ts";
import { heardGps } from "../../model/anchor/heardGps.ts";
import { vesselSource } from "../../model/search/vesselSource.ts";
import { deviceTexts } from "../../platform/deviceTexts.ts";
import { aisSharingToggle } from "../../screens/ais/aisSharingToggle.ts";
import { AisTargetCard, type VesselCardFacts, vesselTitle } from "../../screens/ais/aisTargetCard.ts";
import { vesselPhotoRow } from "../../screens/ais/vesselPhotoRow.ts";
import { NoticeLines } from "../../screens/watchNotes/noticeLines.ts";
import type { ChartScreen, PageParts } from "../pageParts.ts";

/**
 * Brings vessels from the watch's own state and from an internet relay into one picture, and keeps
 * the chart, the card, the search and the follower in step with it. A refresh runs every second
 * and on certain events: it redraws the vessels first, and the rest then reads the list that this
 * drawing left behind. The relay also feeds the core with the vessels around the boat, which works
 * without a chart too. In the other direction, what is heard aboard is sent out for others. The
 * account is read anew at each use, since it can change while the page is open.
 */
const EVERY_MS = 1000;
const SEND_MS = 10_000;
const FIT = { maxZoom: 16, ms: 350 } as const;
const FIT_MARGIN_PX = 50;
const HAZARD_ZOOM = 15;
const STATICS_KEY = "statics";

const token = (): string | null => backendClient.session?.access_token ?? null;
const account = (): string | null => accountStore.snapshot.user?.id ?? null;

export function joinAis(screen: ChartScreen): void {
  const { aisPicture, boat, chart, follow, layout, searchSources, settings, tasks, watch } = screen;
  const { core } = watch;
  const statics = staticsOfVessels();
  // The relay is made before refresh exists, so it gets an arrow function that looks the name up
  // when data arrives. Until the chart is ready there is no view to ask for, only the place of the
  // boat.
  const relay = relayOf(aisPicture, {
    identities: statics,
    boat: () => boat.place,
    view: () => (chart.ready ? chart.viewBbox() : null),
    heard: () => refresh(),
  });

  const targets = chart.add(new AisTargets(() => boat.place));
  const shown = new AisOnChart({
    ...{ chart, targets, placer: new AisMarkerPlacer(), passText: closestText },
    picture: (now) => {
      if (!aisPicture.isOn) return null;
      // The state of the watch and both snapshots of the relay, around the boat and in view, go
      // into one list, so a vessel heard several ways need not be drawn more than once.
      return vesselsHeard(core.watchState, [relay.boatSnapshot, relay.viewSnapshot], now, statics.get);
    },
    collision: () => core.watchState?.collision,
  });
  // Null when the vessel is no longer among those shown. A vessel that the core has not judged has
  // neither danger nor closest pass; one judged but not red has the closest pass alone; a red one
  // has both, with the reason.
  const factsOf = (mmsi: number): VesselCardFacts | null => {
    const vessel = shown.find(mmsi);
    if (!vessel) return null;
    const judged = core.watchState?.collision?.cards.find((card) => card.mmsi === mmsi);
    const closing = shown.closingOf(vessel, Date.now());
    return {
      ...vessel,
      danger: judged?.red ? { pass: passText(judged), why: judged.why } : null,
      closest: judged ? closestText(closing) : null,
    };
  };
  // The picture and the drawing each hold the chosen vessel, so both are set here together. Null
  // clears them.
  const select = (mmsi: number | null) => {
    aisPicture.setFocus(mmsi);
    shown.select(mmsi);
  };
  const photos = new VesselPhotos({ rpc, account });
  const card = new AisTargetCard(
    tasks,
    () => {
      select(null);
      followed.stop();
    },
    (target, isDanger) => vesselPhotoRow(photos, target, { account: account(), isDanger }),
  );
  const listChanged = new Listeners<void>();
  let listed = "";
  const tellOthers = () => {
    // Numbers and names alone make up this text: two vessels 1 and 2 named Ann and Bea give "1
    // Ann,2 Bea". Moving vessels leave it unchanged, so listeners are not called every second,
    // only when a vessel comes, goes, changes its name or its place in the list.
    const now = shown.list.map(({ target: { mmsi, name } }) => `${mmsi} ${name}`).join();
    if (now === listed) return;
    listed = now;
    listChanged.tell();
  };
  /** Drawn with the vessels: photos of one come at the next of their refreshes. */
  const refresh = () => {
    // A hidden page draws nothing. The change of visibility calls this again, so the chart is up
    // to date as soon as it is seen.
    if (!chart.ready || document.visibilityState !== "visible") return;
    shown.refreshAisTargets(Date.now());
    tellOthers();
    if (card.mmsi !== null) card.refresh(factsOf(card.mmsi));
    // Left out while the map moves, so that following does not start a new camera move in the
    // middle of one.
    if (!chart.map.isMoving()) followed.refresh();
    void photos.load(() => [
      ...(card.mmsi === null ? [] : [card.mmsi]),
      ...shown.list.map(({ target }) => target.mmsi),
    ]);
    // Asks only for vessels that have no name yet.
    void statics.read(() => shown.list.flatMap(({ target }) => (target.name === null ? [target.mmsi] : [])));
  };
  const open = (mmsi: number, options?: TaskOptions) => {
    const facts = factsOf(mmsi);
    if (!facts) return;
    // Following of an earlier vessel ends before the card changes, and the new one is selected
    // after the card has opened, because the card's closing callback clears the selection.
    followed.stop();
    card.open(facts, options);
    photos.lookAt(mmsi);
    select(mmsi);
    refresh();
  };
  const camera = new AnchoringMapCamera(chart, (insets) => follow.pad(insets));
  /** With the own boat, to see how the two lie. */
  const followed = new FollowedVessel({
    follow,
    // One place or two: the vessel, carried forward from its last report by the age of that
    // report, and the own boat if its place is known. Null says that the vessel is gone.
    places: (mmsi) => {
      const vessel = shown.find(mmsi);
      return vessel ? [deadReckonAis(vessel.target, vessel.ageS), ...(boat.place ? [boat.place] : [])] : null;
    },
    isInSight: (at) => {
      // In sight means inside the part of the window that the panels leave open. With a window
      // 1000 px wide and 300 px covered on the right, an x of 700 still counts and 701 does not.
      const { x, y } = camera.project(at);
      const { top, right, bottom, left } = layout.openChartPadding();
      return x >= left && y >= top && x <= innerWidth - right && y <= innerHeight - bottom;
    },
    showAll: (places) => camera.fit(places, layout.openChartPadding(FIT_MARGIN_PX), FIT),
  });
  // Only moves that come from the user's hand carry an original event. Moves made by the camera
  // have none, so following does not stop itself.
  chart.map.on("movestart", ({ originalEvent }) => {
    if (originalEvent) followed.stop();
  });
  const openAndShow = async (mmsi: number, options?: TaskOptions) => {
    open(mmsi, options);
    await layout.settle();
    // During the wait another card may have been opened or this one closed. It also covers a
    // vessel that open() did not find.
    if (card.mmsi === mmsi) followed.start(mmsi);
  };

  const showLayer = () => {
    // The relay is switched first, so that the refresh at the end already works with the new
    // setting.
    followPicture(relay, aisPicture);
    if (chart.ready) chart.setLayerVisible("ais", aisPicture.isOn);
    refresh();
  };
  chart.onReady(() => {
    chart.tapOrder.addThings(AIS_TOP_LAYER, {
      hitsAt: (point) =>
        targets.aisTargetsAt(point).flatMap((mark) => {
          const { mmsi, lat, lon } = mark;
          // A mark can still be drawn for a vessel that has left the list. Such a tap finds
          // nothing, as there would be no facts for a card.
          const vessel = shown.find(mmsi);
          if (!vessel) return [];
          const symbol = targets.symbolOf(mark);
          const drawn = symbol && { icon: [symbol] };
          return [
            { lat, lon, ...drawn, key: `ais ${mmsi}`, label: vesselTitle(vessel.target), select: () => open(mmsi) },
          ];
        }),
    });
    showLayer();
  });
  settings.onChange(showLayer);
  chart.settled.add(() => {
    // The relay is told only when the chart has come to rest, not for each step of a move.
    relay.viewChanged();
    refresh();
  });
  document.addEventListener("visibilitychange", refresh);
  setInterval(refresh, EVERY_MS);

  searchSources.push(
    vesselSource({
      vessels: () =>
        shown.list.map(({ target, ageS }) => {
          const { lat, lon } = deadReckonAis(target, ageS);
          return { target, lat, lon, title: vesselTitle(target) };
        }),
      onChange: (hear) => listChanged.add(hear),
      open: (mmsi, back) => void openAndShow(mmsi, { back, backFrom: () => t("chrome.search.title") }),
    }),
  );
  const notices = new NoticeLines({
    core,
    // Zooms in but never out: from 12 it goes to 15, while a chart at 17 stays there.
    showHazard: ({ lat, lon }) => follow.goTo(lon, lat, Math.max(HAZARD_ZOOM, chart.map.getZoom())),
    showVessel: (mmsi) => void openAndShow(mmsi),
    changed: () => layout.queueFit("notices of the watch"),
  });
  layout.mount("alert", notices.root, "watch-notices");
  joinSharing(screen, statics);
}

/** Where no chart can be drawn, the core warns of ships that only others hear, too. */
export function joinPlainAis({ aisPicture, positions, settings }: PageParts): void {
  const relay = relayOf(aisPicture, {
    // Without a chart the place comes from the positions heard by the device, and is null when
    // there is none to be had now.
    boat: () => heardGps(positions, Date.now())?.at ?? null,
    view: () => null,
    heard: () => {},
  });
  const follow = () => followPicture(relay, aisPicture);
  settings.onChange(follow);
  follow();
}

interface RelayUse extends Pick<AisRelayOptions, "boat" | "view" | "identities"> {
  readonly heard: () => void;
}

/** What the receivers of others hear. The core judges those around the boat. */
function relayOf(aisPicture: AisPicture, { heard, ...options }: RelayUse): AisRelayPoller {
  const relay = new AisRelayPoller({
    ...options,
    ...{ url: serviceUrl("ais"), token, fetch: nativeFetch },
    // No asking while the page is hidden or the device offline. The two listeners below ask at
    // once when either has ended, instead of waiting for the next turn.
    isAwake: () => document.visibilityState === "visible" && navigator.onLine,
    onData: () => {
      // The core gets the snapshot around the boat and not the one of the view, so panning the
      // chart does not change what is judged.
      aisPicture.setInternet(relay.boatSnapshot);
      heard();
    },
  });
  const wake = () => document.visibilityState === "visible" && relay.askNow();
  addEventListener("online", wake);
  document.addEventListener("visibilitychange", wake);
  // The store tells of every change to the account's data. The last known user is kept so that
  // only a change of user, signing in or out included, asks the relay again.
  let reader = account();
  accountStore.subscribe(() => {
    if (account() !== reader) relay.askNow();
    reader = account();
  });
  return relay;
}

function followPicture(relay: AisRelayPoller, aisPicture: AisPicture): void {
  relay.setEnabled(aisPicture.isOn);
  // Switching off also clears what the core was given; otherwise it would go on judging vessels
  // that no longer get any news.
  if (!aisPicture.isOn) aisPicture.setInternet(null);
}

function staticsOfVessels(): AisStaticsStore {
  const store = openKvStore("quillomarn-vessels", globalThis.indexedDB);
  return new AisStaticsStore({
    account: () => account() !== null,
    load: () => store.get(STATICS_KEY),
    save: (kept) => store.put(STATICS_KEY, kept),
    ...aisStaticsExchange({ url: `${serviceUrl("ais")}/statics`, token, fetch: nativeFetch }),
  });
}

/** What receivers aboard hear goes to those who have none. */
function joinSharing({ crew, instrumentParts, watch: { core } }: ChartScreen, statics: AisStaticsStore): void {
  const ingest = new AisIngest({
    texts: deviceTexts,
    account,
    // Offline, there is no way to send at all. Otherwise the crew's view of the internet decides.
    way: () => (navigator.onLine ? crew.view.internet.internetPath : "none"),
    send: async (body) => {
      const headers = {
        authorization: `Bearer ${token() ?? ""}`,
        "content-type": "application/gzip",
        "content-encoding": "gzip",
      };
      // A request that hangs is aborted after 10 s, so a weak connection cannot hold one open
      // without end.
      const options = { method: "POST", headers, body, signal: AbortSignal.timeout(SEND_MS) };
      return (await nativeFetch(serviceUrl("ingest"), options)).ok;
    },
  });
  let before = account();
  accountStore.subscribe(() => {
    if (account() !== before) ingest.accountChanged();
    before = account();
  });
  // The browser sends this event to the other pages of the same origin, not to the one that wrote,
  // so it keeps several open tabs alike. Only "0" switches sharing off; a removed key comes as
  // null and switches it on.
  addEventListener("storage", ({ key, newValue }) => {
    if (key === AIS_SHARING_KEY) ingest.setEnabled(newValue !== "0");
  });
  setInterval(() => {
    const state = core.watchState;
    // Goes on if there is a receiver aboard or at least one vessel from the crew. With neither,
    // nothing is gathered and no tick runs.
    if (!state?.localAis && !state?.crew?.ais.length) return;
    const aboard = vesselsHeardAboard(state, Date.now());
    ingest.heard(aboard);
    // The names and other particulars heard aboard also fill the store that the chart reads, so
    // these vessels need not be looked up over the internet.
    if (aboard) statics.heard(aboard.targets);
    void ingest.tick();
  }, EVERY_MS);
  const toggle = aisSharingToggle(
    ingest,
    {
      // The two sources are told apart here, a receiver aboard and vessels that come over the
      // crew, and the toggle is told of each new state of the watch so that it can look at them
      // again.
      receiver: () => Boolean(core.watchState?.localAis),
      crewLink: () => crew.view.ais.some(({ targets }) => targets.length > 0),
    },
    [(changed) => core.onWatchState(changed)],
  );
  instrumentParts.push(toggle.root);
}
