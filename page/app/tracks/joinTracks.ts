// Joins the tracks on the chart: the present one, and the saved ones with their pages.
import { t } from "../../../src/i18n/index.ts";
import type { ListedTrack } from "../../../src/track/tripRecord.ts";
import { backendClient } from "../../backend/backendClient.ts";
import { AnchoringMapCamera } from "../../chart/follow/anchoringMapCamera.ts";
import { TRACK_ANCHORS } from "../../chart/people/viewedTrack.ts";
import { reworded } from "../../elements/view.ts";
import type { TaskOptions } from "../../layout/tasks.ts";
import { trackSource } from "../../model/search/trackSource.ts";
import { dateTimeHere } from "../../model/timeHere.ts";
import { LiveTrack } from "../../model/tracks/liveTrack.ts";
import { type Anchoring, PastAnchorings } from "../../model/tracks/pastAnchorings.ts";
import { TrackPage } from "../../screens/tracks/trackPage.ts";
import { tracksPage } from "../../screens/tracks/tracksPage.ts";
import { trackLine, trackTitle, trackWhen } from "../../screens/tracks/trackWords.ts";
import type { ChartScreen } from "../pageParts.ts";
import { pageTrails } from "./pageTrails.ts";

const TASK = "track";
const FIT = { maxZoom: 16, ms: 550 } as const;
const FIT_MARGIN_PX = 40;
const UNDO_MS = 8000;
/** While the boat's own receiver speaks, no device's position carries her line on. */
const BOAT_SILENT_MS = 30_000;

/**
 * Opening a track starts two readings side by side, its line and its anchorings. Each compares its
 * track with `shown` after waiting, so a slow answer for a track that was left is dropped instead
 * of drawn over the next one.
 */
export function joinTracks(screen: ChartScreen): void {
  const { chart, follow, layout, menu, settings, status, tasks, toaster, tracks, records } = screen;
  const { saved, links, reads } = tracks;
  const { viewedTrack: viewed } = screen;
  joinLiveTrack(screen);

  const anchorings = new PastAnchorings({
    ...{ store: records.store, runner: records.work, client: backendClient },
    // A changed anchoring takes the same way to the uploader as a stored batch of observations,
    // here with a single event in it.
    changed: (event) => tracks.uploader.observationsStored({ frames: [], depths: [], events: [event] }),
  });
  viewed.anchorTaps = {
    label: ({ setAt }) => t("tracks.anchored", { when: dateTimeHere(setAt) }),
    select: (id) => askAnchoring(id),
  };
  chart.onReady(() => chart.tapOrder.addThings(TRACK_ANCHORS, viewed));
  const camera = new AnchoringMapCamera(chart, (insets) => follow.pad(insets));
  const boatName = (vesselId: string | undefined) =>
    vesselId === undefined ? null : settings.vessels.nameOf(vesselId);

  // The id of the track whose page is open, or null. Closing the task sets it to null, which also
  // makes readings still under way come to nothing.
  let shown: string | null = null;
  // The anchorings as last drawn. A tap finds its anchoring here by id, and deleting or restoring
  // works out the next list from it.
  let lain: readonly Anchoring[] = [];
  const showAnchorings = (next: readonly Anchoring[]) => {
    lain = next;
    viewed.setTrackAnchors(next);
  };
  const readAnchorings = async (track: ListedTrack) => {
    const found = await anchorings.along(track).catch((error) => {
      console.warn("track: anchorings not read", error);
      return [];
    });
    if (shown === track.id) showAnchorings(found);
  };
  // `next` is a function because the list must be worked out after the write, from what is drawn
  // by then. A failed write leaves the drawing as it was, is told in a toast and answers false.
  const change = async (work: Promise<void>, next: () => readonly Anchoring[]) => {
    try {
      await work;
      if (shown !== null) showAnchorings(next());
      return true;
    } catch (error) {
      console.warn("track: anchoring not changed", error);
      toaster.show(t("tracks.anchorFailed"), { tone: "warn" });
      return false;
    }
  };
  /** Tells when it was, with the way to delete it. */
  const askAnchoring = (id: string) => {
    const one = lain.find((anchoring) => anchoring.id === id);
    if (!one) return;
    const restore = () => void change(anchorings.restore(one), () => [...lain, one]);
    const remove = async () => {
      const isGone = await change(anchorings.remove(one), () => lain.filter((other) => other !== one));
      if (!isGone) return;
      toaster.show(t("tracks.anchorDeleted"), { action: { words: t("tracks.undo"), run: restore }, ms: UNDO_MS });
    };
    // An anchoring marked as remote is told of without a way to delete it.
    const action = one.isRemote ? null : { words: t("tracks.anchorDelete"), run: () => void remove() };
    toaster.show(t("tracks.anchored", { when: dateTimeHere(one.setAt) }), { ...(action && { action }), ms: UNDO_MS });
  };
  // The page goes from "reading" to one of three ends: null means the reading failed, a line
  // without positions is "empty", and anything else is "shown".
  const draw = async (track: ListedTrack) => {
    shown = track.id;
    page.showLine("reading");
    const line = await reads.line(track).catch((error) => {
      console.warn("track: not read", error);
      return null;
    });
    // The padding below depends on the layout, so it has to settle first. The check after it
    // covers both waits, as another track may have been opened during either.
    await layout.settle();
    if (shown !== track.id) return;
    const points = line?.flat() ?? [];
    page.showLine(line === null ? "failed" : points.length === 0 ? "empty" : "shown");
    const segments = (line ?? []).map((stretch) => stretch.map(({ lon, lat }) => [lon, lat]));
    viewed.setViewedTrack(segments, [], track.end === null);
    // Without positions there is nothing to fit, so the camera and the following stay as they are.
    if (points.length === 0) return;
    follow.setMode("free");
    follow.placed();
    camera.fit(points, layout.openChartPadding(FIT_MARGIN_PX), FIT);
  };
  const listed: TaskOptions = {
    back: () => void tasks.openPage("tracks"),
    backFrom: () => t("tracks.title"),
  };
  const open = (id: string, from = listed) => {
    const track = saved.track(id);
    if (!track) return;
    tasks.open(TASK, () => trackTitle(track), [page.root], from);
    page.open(id);
    // `draw` sets `shown` before its first wait, so the anchorings read alongside find it set when
    // they come back.
    void draw(track);
    void readAnchorings(track);
  };
  const deleted = (track: ListedTrack) => {
    tasks.openPage("tracks");
    const undo = () => void saved.setDeleted(track.id, false);
    const action = { words: t("tracks.undo"), run: undo };
    toaster.show(t("tracks.deleted", { name: trackTitle(track) }), { action, ms: UNDO_MS });
  };
  // `draw` and `open` above already name this page. That works because neither runs until a track
  // is opened, after this line has been reached.
  const page = new TrackPage({
    plot: (track) => {
      const title = trackTitle(track);
      screen.openPlots({ kind: "track", track, title }, { back: () => open(track.id), backFrom: title });
    },
    ...{ tracks: saved, links, reads, runner: records.work, boatName, deleted },
    retry: () => {
      const track = shown === null ? undefined : saved.track(shown);
      if (track) void draw(track);
    },
  });
  // Undoes what opening did: pending readings lose their track, the drawn way is cleared, and
  // following gets the chart back.
  tasks.onClose(TASK, () => {
    shown = null;
    page.close();
    viewed.clear();
    follow.giveBack();
  });
  // The words need both an open track and a failing store; in any other case null is passed
  // instead.
  const tellUnstored = () =>
    status.show("track not stored", saved.open && saved.storeFails ? t("tracks.notStored") : null);
  reworded.add(tellUnstored);
  saved.onChange(() => {
    tellUnstored();
    if (tasks.current !== TASK || shown === null) return;
    const track = saved.track(shown);
    // It was renamed, or deleted on another device.
    if (track) tasks.panel.show(() => trackTitle(track));
    else tasks.close();
  });
  menu.add(tracksPage({ tracks: saved, open: (id) => open(id), boatName, loaded: () => saved.isLoaded }));
  screen.searchSources.push(
    trackSource({
      tracks: () => saved.tracks,
      title: trackTitle,
      when: (track) => trackWhen(track),
      line: (track) => trackLine(track, { metres: undefined, boat: boatName(track.vessel) }),
      onChange: (hear) => saved.onChange(hear),
      open: (id, back) => open(id, { back, backFrom: () => t("chrome.search.title") }),
    }),
  );
}

/** The way of the open track: the crew's as the core tells of it, or this device's own. */
function joinLiveTrack({ vessel, positions, records, tracks, crew, status, watch: { core } }: ChartScreen): void {
  const { saved, settled, vesselId } = tracks;
  const nameOf = (id: string) => crew.view.members.find((member) => member.id === id)?.name;
  const live = new LiveTrack({
    ...{ trail: pageTrails, settled, vesselId },
    draw: (track, tail) => vessel.setVesselTrack(track, tail),
    ended: (by, at) => {
      const name = by === null ? null : nameOf(by);
      // The member's name is looked up once, when the track ends, while the sentence is built anew
      // whenever the words are asked for. A member who is not found is told of as somebody else.
      const words = () => {
        const who = name ? t("tracks.endedBy", { name }) : t("tracks.endedByOther");
        return at === undefined ? who : `${who} · ${dateTimeHere(at)}`;
      };
      status.show("track ended", by === null ? null : words);
    },
  });
  records.follow.showIn(live);
  // Runs at each change of the saved tracks, and once at the start for a track that is open
  // already. A live track that is shown while none is open any more is stopped.
  const showOwn = () => {
    // The core tells of the crew's.
    if (saved.isInCrew) return;
    const { open } = saved;
    if (open) live.show(open.id, open.start);
    else if (live.id !== null) live.stop();
  };
  saved.onChange(showOwn);
  showOwn();
  positions.boat.steps.push({ name: "track-draw", run: ({ time: t, lat, lon }) => live.takeFix({ t, lat, lon }) });
  positions.intake.steps.push({
    name: "track-draw",
    run: ({ origin, time: t, lat, lon }) => {
      // If the boat spoke at 12:00:00, a device's position of 12:00:20 is left out and one of
      // 12:00:30 is taken. A boat never heard counts from time zero and so as silent.
      const isBoatHeard = t - (positions.boat.last?.time ?? 0) < BOAT_SILENT_MS;
      // The boat's own positions are left out here because the step above draws them already;
      // taking them twice would double them. While the crew is ashore, a device's way is not the
      // vessel's.
      if (origin !== "boat" && !isBoatHeard && !core.watchState?.aboard?.ashore) live.takeFix({ t, lat, lon });
    },
  });
}
