// Makes what the parts of the page share, and lets them join it.
import "../chart/chart.css";
import { t } from "../../src/i18n/index.ts";
import { SavedAreas } from "../../storage/savedAreas.ts";
import { AnchorOverlay } from "../chart/anchor/anchorOverlay.ts";
import { DepthChartLayer } from "../chart/depth/depthChartLayer.ts";
import { BoatFollow } from "../chart/follow/boatFollow.ts";
import { followTool } from "../chart/follow/followTool.ts";
import { zoomTools } from "../chart/follow/zoomTools.ts";
import { FrameScheduler } from "../chart/frame/frameScheduler.ts";
import { type FrameStep, frameTick } from "../chart/frame/frameTick.ts";
import { ShownBoat } from "../chart/frame/shownBoat.ts";
import { ChartMap } from "../chart/map/chartMap.ts";
import { OwnVessel } from "../chart/ownShip/ownVessel.ts";
import { ViewedTrack } from "../chart/people/viewedTrack.ts";
import { readSavedView } from "../chart/renderer/savedView.ts";
import { reworded } from "../elements/view.ts";
import { MainBar } from "../layout/mainBar.ts";
import { TaskPanel } from "../layout/tasks.ts";
import { Toaster } from "../layout/toast.ts";
import { accountStore } from "../model/account/accountStore.ts";
import { AisPicture } from "../model/ais/aisPicture.ts";
import { Callouts } from "../model/callouts.ts";
import { openCalls } from "../model/calls/pageCalls.ts";
import { CameraWatch } from "../model/cameras/cameraWatch.ts";
import { openChatDb } from "../model/chat/chatDb.ts";
import { PageChatStore } from "../model/chat/pageChatStore.ts";
import { CrewViewSource } from "../model/crew/crewViewSource.ts";
import { DropAudio } from "../model/dropAudio/dropAudio.ts";
import { outbox } from "../model/outbox/outbox.ts";
import { PageSettings } from "../model/pageSettings.ts";
import { photoStore } from "../model/photos/photoStore.ts";
import { PagePositions } from "../model/position/pagePositions.ts";
import { ShownTime } from "../model/shownTime.ts";
import { logWrites } from "../model/social/logWrites.ts";
import { MapPosts } from "../model/social/mapPosts.ts";
import type { SocialOpeners } from "../model/social/socialOpeners.ts";
import { UnsentWrites } from "../model/social/unsentWrites.ts";
import { deviceTexts } from "../platform/deviceTexts.ts";
import { WakeLockKeeper } from "../platform/wakeLockKeeper.ts";
import { runSteps } from "../run/namedSteps.ts";
import { CameraViewer } from "../screens/cameras/cameraViewer.ts";
import { PostComposer } from "../screens/compose/postComposer.ts";
import { MenuPages } from "../screens/settings/menuPages.ts";
import { SetNotes } from "../screens/watchNotes/setNotes.ts";
import { openMarkTiles } from "../start/openMarkTiles.ts";
import { accountBoatsOf } from "./boats/joinBoats.ts";
import { boatSourceOf } from "./chart/joinBoat.ts";
import { crewPanelOf } from "./crew/joinCrew.ts";
import { joinInstruments } from "./device/joinInstruments.ts";
import { plotOpenerOf } from "./device/plotOpener.ts";
import type { ChartScreen, GivenParts, PageParts } from "./pageParts.ts";
import { formOnChart } from "./people/joinCompose.ts";
import { CHART_STEPS, PAGE_STEPS, PLAIN_STEPS } from "./steps.ts";
import { joinComputeWorker } from "./surroundings/joinComputeWorker.ts";
import { tideOnChart } from "./surroundings/joinTide.ts";
import { accountTracksOf } from "./tracks/accountTracks.ts";

/**
 * The page is built in two stages. First come the parts that need no chart, such as settings,
 * tracks and chat, and the page steps run over them. Then the map, the camera's following and the
 * frame scheduler are made on top of these parts, and the chart steps join the rest to them. If
 * the second stage throws, the chart's element is removed, a message says so, and the plain steps
 * run with the parts of the first stage. The joins work together through lists and objects that
 * start empty here and are passed on by reference.
 */
const CHART_ID = "map";
const FOLLOW_KEY = "quillomarn:follow";

/** Null where the browser can't draw a chart: the rest of the page goes on. */
export function mountChartScreen(given: GivenParts): ChartScreen | null {
  const { watch, status } = given;
  const settings = new PageSettings({
    // The edit's settings travel under the name values; its other fields go into the command as
    // they are.
    crewEdit: ({ settings: values, ...edit }) => watch.core.command({ type: "crew.vessel", ...edit, values }),
  });
  // Browsers send this event only to the other pages of the same origin, so a page doesn't hear
  // its own writes here.
  addEventListener("storage", () => settings.takeOthers());
  const positions = new PagePositions({ core: watch.core, settings, theme: given.theme, track: given.records.track });
  const instruments = joinInstruments(watch, settings);
  const tasks = new TaskPanel(given.layout);
  const mainBar = new MainBar(given.layout);
  const setNotes = new SetNotes(() => given.layout.queueFit("notes at Set"));
  const crew = new CrewViewSource(watch.core);
  const accountBoats = accountBoatsOf(watch.core, crew);
  const calls = openCalls(watch.core, accountBoats.boats);
  const cameraWatch = new CameraWatch(given.watch.core);
  // This same object is passed on in own, so an opener that is set on it later is the one that
  // openPerson finds. Until then openPerson does nothing.
  const openers: SocialOpeners = {};
  const tracks = accountTracksOf(given.records, settings, watch.core);
  // Shared with UnsentWrites below, so that both work on the same posts.
  const posts = new MapPosts({ outbox, photos: photoStore });
  const own = {
    tracks,
    openPlots: plotOpenerOf({ core: watch.core, layout: given.layout, records: given.records, tasks, tracks }),
    ...accountBoats,
    settings,
    positions,
    instruments,
    tasks,
    mainBar,
    setNotes,
    crew,
    crewActions: {},
    posts,
    unsent: new UnsentWrites({ outbox, photos: photoStore, log: logWrites, posts }),
    chat: new PageChatStore({ core: given.watch.core, account: accountStore, open: openChatDb() }),
    toaster: new Toaster(given.layout),
    wakeLock: new WakeLockKeeper(),
    dropAudio: new DropAudio(),
    callouts: new Callouts(watch.core),
    // At the start of every page: the core is told of the areas that an earlier one saved.
    savedAreas: new SavedAreas({
      command: (command) => watch.core.command(command),
      persist: () => navigator.storage.persist(),
    }),
    depthCorrections: [],
    instrumentParts: [],
    openers,
    linkOpeners: {},
    aisPicture: new AisPicture(given.watch.core, settings),
    openPerson: (id: string, name: string) => openers.person?.(id, undefined, name),
    calls,
    cameras: { watch: cameraWatch, viewer: new CameraViewer(cameraWatch) },
  };
  // The crew panel needs the parts made so far, so it is made after them and added in the next
  // line.
  const crewPanel = crewPanelOf({ ...given, ...own });
  const parts = { ...given, ...own, crewPanel, menu: new MenuPages(tasks) };
  // Stands outside the try, as these steps belong to the page with or without a chart. They run
  // before makeChart, which copies the fields of parts into the screen: a field set on parts after
  // that would not reach it.
  runSteps("chart screen", PAGE_STEPS, parts);
  try {
    const screen = makeChart(parts);
    runSteps("chart screen", CHART_STEPS, screen);
    return screen;
  } catch (error) {
    console.error("chart:", error);
    // The layout keeps no room for it.
    document.getElementById(CHART_ID)?.remove();
    // The words are looked up at each call, so that reworded can have the message said again in
    // the language of that moment.
    const tell = () => status.show("chart", t("chart.noMap"), "error");
    tell();
    reworded.add(tell);
    // These steps get parts and not a screen, so they have no map, boat or frames to work with.
    runSteps("page without a chart", PLAIN_STEPS, parts);
    return null;
  }
}

/**
 * The order follows who needs whom: the container before the map, the map before the camera's
 * following, the boat and the frames before the compute worker, and that worker before the tide.
 * Where two need each other, one gets a function that looks up the other later.
 */
function makeChart(parts: PageParts): ChartScreen {
  const { layout, watch, theme, workers } = parts;
  const container = document.createElement("div");
  // The layout looks there for what covers the chart.
  container.id = CHART_ID;
  container.className = "qm-chart";
  container.dataset.ui = "chart";
  // The container goes into the document before the map is made, as an element outside it has no
  // size to measure. Being first in the body, it comes before the page's other elements.
  document.body.prepend(container);
  // Asked before the map is made, so that a view the new map might save isn't taken for one of an
  // earlier visit.
  const isFirstStart = readSavedView() === null;
  // The buffers are named twice: in the message, and in the list of what is transferred. They go
  // back to the chart worker without a copy, and this page can't read them afterwards.
  const depth = new DepthChartLayer((buffers) => workers.chart.post({ type: "chart-spent", buffers }, buffers));
  const chart = new ChartMap(container, theme.theme, { depth, look: parts.settings.prefs.chartLook });

  for (const tool of zoomTools(chart.map)) layout.mount("rail", tool, "zoom");
  // The button and the following need each other. The button comes first because onMode draws on
  // it; its own function looks up follow only at a press, when that has long been made.
  const tool = followTool(() => follow.cycle(watch.core.watchState?.instruments?.position ?? null));
  layout.mount("rail", tool.root, "follow");
  const follow = new BoatFollow({
    map: chart.map,
    openChart: () => layout.openChartPadding(),
    onMode: (mode) => tool.show(mode),
    onKept: (mode) => deviceTexts.setItem(FOLLOW_KEY, mode),
    // An anchor without a radius, or with a radius of 0, gives no circle to keep in view.
    keepInView: () => {
      const { anchor, radius } = watch.core.watchState?.drag ?? {};
      return anchor && radius ? { lat: anchor.lat, lon: anchor.lon, radiusM: radius } : null;
    },
  });
  // The kept mode is taken up only if there is a saved view to go with it.
  if (isFirstStart) follow.resume();
  else follow.begin(deviceTexts.getItem(FOLLOW_KEY));

  // The scheduler's function and the screen hold this same array, so a step that a join pushes
  // later is there from the next frame on.
  const frameSteps: FrameStep[] = [];
  const nextChanges: ChartScreen["nextChanges"] = [];
  const frames = new FrameScheduler({
    frame: (timeMs, input) => frameTick(frameSteps, { timeMs, input }),
    // The next changes are told in wall time, while frames run on a clock of their own, so the
    // wait is carried over from one to the other. With nowMs 5000, wallMs 1000000 and a change at
    // 1000400 the frame is due at 5400. While the list is empty, Math.min() gives Infinity, and no
    // time is due.
    due: (nowMs) => {
      const wallMs = Date.now();
      return nowMs + Math.min(...nextChanges.map((next) => next(wallMs))) - wallMs;
    },
    polled: () => false,
  });
  const boatSource = boatSourceOf(parts);
  const boat = new ShownBoat(boatSource);
  // Made before the anchor overlay, which asks it whether a point lies on the boat.
  const vessel = chart.add(new OwnVessel());
  const anchor = chart.add(
    new AnchorOverlay(
      (point) => vessel.isAt(point),
      () => layout.openChartPadding(),
    ),
  );
  const shownTime = new ShownTime();
  const compute = joinComputeWorker({
    ...{ chart, boat, shownTime, settings: parts.settings, status: parts.status },
    core: watch.core,
    worker: workers.compute,
    // Asked anew at each call, as the mode changes while the worker runs.
    isFollowing: () => follow.mode !== "free",
    openInstruments: () => void parts.tasks.openPage("instruments"),
    heard: () => frames.wake(false),
  });
  const tide = tideOnChart({ ...parts, boat, chart, shownTime, compute, core: watch.core });
  const viewedTrack = chart.add(new ViewedTrack(chart.visibility));
  const drawn = { chart, depth, boatSource, boat, vessel, viewedTrack, anchor, compute, shownTime, tide };
  const markTiles = openMarkTiles();
  const moving = { follow, frames, frameSteps, nextChanges };
  const form = formOnChart({ ...parts, chart, follow, frames });
  const composer = new PostComposer(form);
  // The chart steps run only after this has returned, so the lists start empty. Whoever reads one
  // should do so at the time of use, as the spot and the search do with their actions: a copy
  // taken during a join would miss what later steps add.
  return {
    ...parts,
    ...drawn,
    ...moving,
    markTiles,
    form,
    composer,
    searchSources: [],
    chartTools: {},
    menuEntries: [],
    spotActions: [],
    thingActions: [],
    occupied: [],
  };
}
