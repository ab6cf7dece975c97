// Joins the anchoring: the flow with its console, its placing screens and the notes about the watch.

import type { DropDepth } from "../../../src/anchoring/anchorPlacement.ts";
import { bowTrack } from "../../../src/anchoring/bowTrack.ts";
import { RECENT_MS } from "../../../src/anchoring/recentDrop.ts";
import { sounderWaterDepthM } from "../../../src/compute/sounderAlarm.ts";
import type { LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import { trueHeading } from "../../../src/nmea/heading.ts";
import { isPositiveNumber } from "../../../src/numbers.ts";
import { type BoatParams, hullLoaM, keelDraftM } from "../../../src/settings/boatParams.ts";
import { FRESHNESS_MS, observationFresh } from "../../../src/time/freshness.ts";
import {
  freshInstrumentAttitude,
  gpsAntennaFromBowM,
  gpsAntennaPositionSet,
  judgedBoatGps,
} from "../../../src/watch/anchor/hullStations.ts";
import { logAlarmRow } from "../../../storage/alarmLog/alarmLog.ts";
import { AnchoringMapCamera } from "../../chart/follow/anchoringMapCamera.ts";
import { logFixRow } from "../../model/anchor/fixRow.ts";
import { PageAnchorWatch } from "../../model/anchor/pageAnchorWatch.ts";
import type { AnchoringOverlay } from "../../model/anchor/placingPicture.ts";
import type { SpotServices } from "../../model/anchor/proposalDepth.ts";
import { RaiseUndo } from "../../model/anchor/raiseUndo.ts";
import type { PageSettings } from "../../model/pageSettings.ts";
import type { FixAnswer } from "../../model/position/anchoringFix.ts";
import type { PagePositions } from "../../model/position/pagePositions.ts";
import { recentObservations, recentPositions } from "../../model/position/recentTracks.ts";
import { CREW_FRESH_MS, positionOfSource, positionSourceRows, sourceName } from "../../model/position/sourceChoices.ts";
import { AnchorConsole, type AnchorConsoleCallbacks } from "../../screens/anchorConsole/anchorConsole.ts";
import { NoAlarmLine } from "../../screens/anchorConsole/noAlarmLine.ts";
import { PositionSourceChip } from "../../screens/anchorConsole/sourcePicker.ts";
import { openAnchorHelp } from "../../screens/anchorHelp/anchorHelpPage.ts";
import { AnchoringFlow } from "../../screens/anchoring/anchoringFlow.ts";
import type { AnchoringHost } from "../../screens/anchoring/anchoringState.ts";
import { chainOutOf } from "../../screens/anchoring/chainOutControl.ts";
import { AdjustDropTime } from "../../screens/anchoring/dropTime/adjustDropTime.ts";
import { AlreadySetAnchor } from "../../screens/anchoring/dropTime/alreadySetAnchor.ts";
import { PlacingByHand } from "../../screens/anchoring/placingByHand.ts";
import { ChainOut } from "../../screens/anchorPanels/chainOut.ts";
import type { SternToTool } from "../../screens/sternTo/sternToTool.ts";
import type { ChartScreen } from "../pageParts.ts";
import { joinWatchNotes } from "./joinWatchNotes.ts";
import { sternToOf } from "./sternToOf.ts";

/** Phones with dark screens speak seldom. */
const CREW_LOST_MS = 5 * 60_000;

/**
 * What the anchoring needs of its chart but does not build itself. The optional members may be
 * absent: without `chartDepthM` the drop depth comes from the sounder alone.
 */
export interface AnchoringServices {
  readonly overlay: AnchoringOverlay;
  /** What the chart says of a place that is proposed for the anchor. */
  readonly spot: SpotServices;
  /** The charted depth at a place, with the tide there. */
  readonly chartDepthAt: (at: LatLon, hear: (depthM: number | null) => void) => void;
  /** Ends what else is open on the chart: a measurement, a tapped spot. */
  readonly endHostTask: () => void;
  /** The charted depth where she is, now. */
  readonly chartDepthM?: () => number | null;
  readonly openTide?: (at: LatLon | "boat") => void;
  /** What the user chooses of the heat of past positions. */
  readonly swingHeat?: Pick<AnchorConsoleCallbacks, "onSwingHeat" | "onSwingHeatSource" | "onSwingHeatScale">;
}

/**
 * The parts that are handed back once all of them are joined, for the caller to work with further.
 */
export interface JoinedAnchoring {
  readonly watch: PageAnchorWatch;
  readonly flow: AnchoringFlow;
  readonly console: AnchorConsole;
  readonly placing: PlacingByHand;
  readonly sternTo: SternToTool;
}

/**
 * Builds the watch, the console, the flow and the tools around it, then hooks them to the events.
 * The parts refer to one another, some before their `const` is reached. That works because those
 * references stand inside callbacks; one that ran during the building would throw. Hence the
 * listeners and the first `undo.sync()` come last.
 */
export function joinAnchoring(screen: ChartScreen, services: AnchoringServices): JoinedAnchoring {
  const {
    layout,
    mainBar,
    chart,
    follow,
    positions,
    watch: pageWatch,
    settings,
    tasks,
    toaster,
    dropAudio,
    records,
  } = screen;
  const { core, audio } = pageWatch;
  const watch = new PageAnchorWatch(core);
  const host = hostOf(screen, services, watch, (words) => void toaster.show(words, { tone: "warn" }));

  const undo = new RaiseUndo({
    // A call with nothing undoable but with somebody named in `by` leaves `raised` out of what is
    // shown, so that note is not cleared. With `by` null and nothing undoable, `raised` is set to
    // null and the note goes.
    onChange: (available, undoable, by) => {
      const previous = available ? { place: null } : null;
      // What somebody else did stands until the user has seen it.
      if (undoable || by === null) console.show({ previous, raised: undoable ? { by } : null });
      else console.show({ previous });
    },
    reachable: (snapshot) => flow.isInReach(snapshot),
  });
  const measureChip = new PositionSourceChip((source) => flow.measure.choose(source), true);
  const chainOut = new ChainOut(chainOutOf(() => flow));
  // One object for both the console and the dialog of the anchor already set, so that both read
  // and write the same distances. The length is a function, as the boat's settings can change.
  const fromBow = { values: host.fromBow, boatLengthM: () => hullLoaM(settings.params), set: host.setFromBow };
  const console = new AnchorConsole(
    {
      onMain: () => flow.cycle(),
      onAnchorTaskToggle: () => flow.toggleTask(),
      onAnchorCancel: () => flow.cancel(),
      onSource: (source) => void watch.setSource(source),
      onRadius: (radius) => void watch.setRadius(radius),
      onAlarm: (on) => flow.switchAlarm(on),
      onSilence: () => void watch.silence(),
      // Begins the move at the boat's place. If that is unknown, `undefined` makes it the same
      // call as for moving the circle.
      onMoveToBoat: () => placing.move.enter(flow.boatPlace() ?? undefined),
      onMoveCircle: () => placing.move.enter(),
      onTryAgain: () => void watch.armAgain(),
      onActivity: () => flow.touchReview(),
      onAnchorContinue: () => flow.continueFolded(),
      onCancelAnchoring: () => flow.cancel(),
      // The flow restores through the same `undo` that showed the offer, so the two cannot speak
      // of different anchors.
      onReanchor: () => flow.restore(undo),
      onStartAnchoring: () => flow.cycle(),
      onAlreadyDown: () => void alreadySet.enter(),
      onAdjustDropTime: () => void dropTime.enter(),
      onSternTo: () => sternTo.start(),
      onHelp: () => openAnchorHelp(tasks),
      ...services.swingHeat,
    },
    {
      bar: mainBar,
      measureChip: measureChip.root,
      chainOut: chainOut.root,
      fromBow,
    },
  );
  // Takes the finished console and chain control, while their callbacks reach back to the flow
  // only once the user acts.
  const flow: AnchoringFlow = new AnchoringFlow({
    ...{ watch, console, layout, follow, tasks, audio, chainOut, measureChip, host, overlay: services.overlay },
    recorder: dropAudio.recording,
    camera: new AnchoringMapCamera(chart, (insets) => follow.pad(insets)),
    sourceChip: new PositionSourceChip((source) => flow.chooseSource(source)),
  });
  const placing: PlacingByHand = new PlacingByHand(flow, {
    ...services.spot,
    ...(services.openTide && { openTide: services.openTide }),
  });

  const dropTime = new AdjustDropTime(flow, {
    recording: dropAudio.recording,
    isOn: () => dropAudio.setting.isOn,
    whyNone: (at, kept) => dropAudio.whyNone(at, kept),
  });
  const alreadySet = new AlreadySetAnchor(flow, {
    // The device's own positions are passed on as recorded. The boat's are those of her GPS
    // antenna, so `bowTrack` carries them to the bow with the attitude frames of the same span;
    // hence the second read.
    tracks: async (from, to) => {
      const { own, boat } = await recentPositions(records, from, to);
      const { frames } = await recentObservations(records, from, to);
      return { own, boat: bowTrack(boat, frames, settings.params) };
    },
    depths: async (from, to) => (await recentObservations(records, from, to)).depths,
    chartDepthAt: services.chartDepthAt,
    sound: (now) => dropAudio.recent(now),
    recordsSound: () => dropAudio.setting.isOn,
    // No kept recording can be named here, hence the null; the dialog for the drop time passes its
    // own.
    whyNoSound: (at) => dropAudio.whyNone(at, null),
    fromBow,
    placeOnChart: (at) => placing.placeOnChart(at),
  });
  const sternTo: SternToTool = sternToOf(screen, flow, {
    // Sounder and heading are read from the core's latest state at each call, and give null when
    // they are missing or stale.
    sounderM: () => soundedDepth(core.watchState?.instruments, settings.params)?.depthM ?? null,
    headingDeg: () => boatHeading(core.watchState?.instruments, flow.boatPlace(), Date.now()),
  });
  const showDrops = () => {
    // The newer of the two sources counts. A source never heard counts as 0, so with neither the
    // age comes out as the whole time since 1970, and the drop is not taken to be on the track.
    const heardAt = Math.max(positions.own()?.time ?? 0, positions.boat.last?.time ?? 0);
    console.show({ isDropKnown: dropTime.isAvailable, isDropOnTrack: Date.now() - heardAt < RECENT_MS });
  };
  watch.onChange(showDrops);
  dropAudio.recording.changed.add(showDrops);

  layout.mount("alert", console.banner, "drag");
  // A tap opens or closes the anchor task, then puts the focus on the alarm's control, which is
  // why the two calls stand in this order.
  const noAlarm = new NoAlarmLine(() => {
    flow.toggleTask();
    console.focusAlarm();
  });
  layout.mount("alert", noAlarm.root, "no-alarm");
  const syncNoAlarm = () => {
    const { at, members } = screen.crew.view;
    // The members' silence was measured when the view was made, so the view's age is added. It is
    // held at 0 or more, in case the clock was set back.
    const sinceMs = Math.max(0, Date.now() - at);
    // Somebody counts as watching with at least one anchor alarm source and a known silence below
    // five minutes. Quiet for 240 s in a view 30 s old makes 270 s, which counts; in a view 90 s
    // old it makes 330 s, which does not.
    const crewWatches = members.some(
      ({ alarmSources, quietMs }) =>
        alarmSources?.anchor.length && quietMs !== null && quietMs + sinceMs < CREW_LOST_MS,
    );
    const { alarmOn, state } = watch;
    // Whatever task is open counts here, not only the anchoring.
    noAlarm.sync({ anchor: state.anchor, alarmOn, anchorTaskOpen: tasks.current !== null, crewWatches });
  };
  watch.onChange(syncNoAlarm);
  // Whoever falls silent tells nothing new.
  core.onWatchState(syncNoAlarm);
  watch.onEvent((event) => undo.note(event));
  // A first look at what can be undone, for no event may come for a while. It must follow the
  // building of flow and console, which the callbacks of `undo` use.
  undo.sync();
  settings.onChange(() => flow.paramsChanged());
  positions.intake.steps.push(
    { name: "anchor-log", run: (fix) => logFixRow(watch, fix.origin, fix, fix.receivedAt) },
    {
      name: "anchoring",
      // A new position can bring the raised anchor's place into reach or out of it, so the undo is
      // judged again after the flow has heard.
      run: () => {
        flow.positionsChanged();
        undo.sync();
      },
    },
  );
  // The boat's positions come by a path of their own; the measuring needs only the time at which
  // she was heard.
  positions.boat.steps.push({ name: "anchoring", run: ({ time }) => flow.measure.boatHeard(time) });
  // Not only with a new position: a source that falls silent tells none.
  core.onWatchState(() => flow.positionsChanged());
  joinWatchNotes(screen, watch);
  return { watch, flow, console, placing, sternTo };
}

/**
 * The flow's view of the page. Settings, positions and watch state are read at each call and
 * nothing is kept here, so a changed setting holds from the next question on.
 */
function hostOf(
  { settings, positions, dropAudio, watch: { core } }: ChartScreen,
  { chartDepthM, endHostTask }: AnchoringServices,
  watch: PageAnchorWatch,
  say: (words: string) => void,
): AnchoringHost {
  return {
    say,
    params: () => settings.params,
    fromBow: () => settings.prefs.fromBow,
    setFromBow: (kind, metres) => {
      // The old distances are spread first, so that only the given kind is replaced. The whole set
      // then goes to the settings and to the core; leaving out either would let the two differ.
      const fromBow = { ...settings.prefs.fromBow, [kind]: metres };
      settings.setPrefs({ fromBow });
      core.command({ type: "crew.from-bow", fromBow });
    },
    // A core that has told no state yet counts as no crew.
    inCrew: () => (core.watchState?.crew?.crew ?? null) !== null,
    lastFix: () => positionOfSource(positions, { kind: "self" }, Date.now()),
    // The phase of setting the anchor still counts as anchoring for the drop audio; every other
    // mode switches that off.
    modeChanged: (mode) => dropAudio.setting.setAnchoring(mode === "anchoring" || mode === "setting"),
    taskChanged: () => {},
    endHostTask,
    dropDepth: () => {
      const charted = chartDepthM?.() ?? null;
      const sounded = soundedDepth(core.watchState?.instruments, settings.params);
      // The sounder goes before the chart: 6.2 m sounded and 8 m charted give 6.2 from "sounder",
      // and with a stale sounder 8 from "chart". Only null means no charted depth, so 0 is kept.
      return sounded ?? (charted === null ? null : { depthM: charted, from: "chart" });
    },
    remote: {
      position: (source, now) => positionOfSource(positions, source, now),
      // The boat's GPS is held to the limit for instrument positions, every other remote source to
      // that for the crew.
      freshMs: ({ kind }) => (kind === "boat" ? FRESHNESS_MS.position : CREW_FRESH_MS),
      name: (source) => sourceName(positions, source),
      fromBowM: () => null,
      options: (preferred, forMeasuring) => {
        // The rows are told which source the alarm judges by; with the alarm off there is none.
        const judged = watch.alarmOn ? watch.state.source : null;
        return positionSourceRows(positions, preferred, judged, forMeasuring);
      },
    },
    boatGps: (now) => boatBow(positions, settings, now),
    observe: (kind, data) => logAlarmRow(kind, "web-ui", { ...data }),
  };
}

type Instruments = NonNullable<ReturnType<PagePositions["state"]>>["instruments"];

/** The depth of the water under the boat, from her sounder. */
function soundedDepth(instruments: Instruments, boat: BoatParams): DropDepth | null {
  // A reading that is missing or too old gives null, so that callers fall back or show nothing.
  const depth = instruments?.depth;
  if (!depth || !observationFresh(depth, Date.now(), FRESHNESS_MS.depth)) return null;
  // A sounder's figure may not be counted from the surface, so the draft and the transducer's
  // depth go along to turn it into the depth of the water.
  const depthM = sounderWaterDepthM(depth, { draft: keelDraftM(boat), transducerDepth: boat.transducerDepth });
  // A result of 0 or less is no usable depth and becomes null as well.
  return isPositiveNumber(depthM) ? { depthM, from: "sounder" } : null;
}

/** The boat's GPS position, carried from its antenna to her bow; without a heading nobody can tell where that is. */
function boatBow(positions: PagePositions, settings: PageSettings, now: number): FixAnswer {
  const fix = positionOfSource(positions, { kind: "boat" }, now);
  const instruments = positions.state()?.instruments;
  const position = instruments?.position;
  // Both are needed: the fix as judged by the sources, and the instrument position that the
  // attitude is matched with.
  if (!fix || !position) return { ok: false, error: t("anchorSetup.noPositionFromBoatGps") };
  const bow = judgedBoatGps(
    fix,
    boatHeading(instruments, fix, now),
    settings.params,
    freshInstrumentAttitude(instruments, position),
  );
  // The place is the bow only if the antenna's position has been entered and the judging left no
  // uncertainty in `withinM`.
  const isBow = gpsAntennaPositionSet(settings.params) && bow.withinM === undefined;
  // At the bow nothing is left to add, hence 0. Otherwise the distance from antenna to bow is
  // passed on; adding it in the first case too would count it twice.
  const fromBowM = isBow ? 0 : gpsAntennaFromBowM(settings.params);
  // The judged place has to come after the spread, or the antenna's own would overwrite it. Time
  // and the rest stay those of the fix.
  return { ok: true, fix: { ...fix, lat: bow.lat, lon: bow.lon, fromBowM } };
}

/** Degrees true, by her compass. */
function boatHeading(instruments: Instruments, at: LatLon | null, now: number): number | null {
  const { heading } = instruments ?? {};
  const isFresh = heading !== undefined && observationFresh(heading, now, FRESHNESS_MS.heading);
  // Place and date go along because the variation between magnetic and true north depends on both.
  // A missing or stale heading gives null, not 0, which would mean north.
  return isFresh ? trueHeading(heading, at, new Date(now)) : null;
}
