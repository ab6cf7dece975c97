// Joins everything that shows the boat herself: her shape on the chart, the camera that follows her, and the readouts.

import { chartAlarmOn, sounderAlarmOn } from "../../../src/compute/depthAlarmSettings.ts";
import { LOCAL_INSTRUMENTS } from "../../../src/nmea/reading.ts";
import { hullLoaM } from "../../../src/settings/boatParams.ts";
import { BoatStep } from "../../chart/frame/boatStep.ts";
import { calibrateWaterLevel } from "../../chart/frame/chartWater.ts";
import { refreshCrewMarks } from "../../chart/frame/crewPlaces.ts";
import { nextRedrawAt } from "../../chart/frame/nextRedraw.ts";
import { Hud } from "../../chart/hud/hud.ts";
import { HudSpot } from "../../chart/hud/hudSpot.ts";
import { speedLogOf } from "../../chart/hud/speedLog.ts";
import { CrewMarks } from "../../chart/people/crewMarks.ts";
import { reworded } from "../../elements/view.ts";
import { BoatSource } from "../../model/position/boatSource.ts";
import { newTideLookup } from "../../model/tide/newTideLookup.ts";
import { tideTimeOf } from "../../model/tide/tideTime.ts";
import { deviceTexts } from "../../platform/deviceTexts.ts";
import { CalibrationBox } from "../../screens/settings/calibrationBox.ts";
import { NoVesselBoard } from "../../screens/watchNotes/noVesselBoard.ts";
import { boardOrSay } from "../boats/joinVessels.ts";
import type { ChartScreen, PageParts } from "../pageParts.ts";

const CREW_EVERY_MS = 1000;

/** Which position the page draws the boat at. */
export function boatSourceOf({ positions, settings, watch: { core } }: PageParts): BoatSource {
  return new BoatSource({
    ...{
      state: positions.state,
      own: positions.own,
      ownGpsNone: positions.ownGpsNone,
      ownGpsBlocked: positions.ownGpsBlocked,
    },
    ownFilter: positions.ownFilter,
    drag: () => core.watchState?.drag ?? null,
    hasVessel: () => settings.vessels.active !== undefined,
    loa: () => settings.params.loa,
    ownFromBowM: () => settings.prefs.fromBow.set ?? hullLoaM(settings.params) / 2,
  });
}

export function joinBoat(screen: ChartScreen): void {
  const { chart, compute, anchor, boat, vessel, positions, settings, follow, watch, layout, frames, status } = screen;
  const { boatSource: source } = screen;
  const { core } = watch;
  core.onWatchState(() => source.learnMotion(Date.now()));
  const spot = new HudSpot({
    probes: compute.probes,
    tide: newTideLookup(compute.tides, () => spot.probeHudSpot()),
    tideMs: tideTimeOf(core),
    params: () => settings.params,
    show: (answer) => boat.setDepth(answer),
    wake: () => frames.wake(),
  });
  /** It is this device that places her. */
  let isOwn = false;
  const step = new BoatStep({
    ...{ boat, vessel, source, positions, settings, follow },
    awaDeg: () => hud.wind?.awaDeg ?? null,
    isAnchored: () => core.watchState?.armed?.anchor === true && core.watchState.drag?.insideRing === true,
    isDrawnAlready: (at) => anchor.inSwingHeat(at),
    placedBy: (place, now) => {
      spot.setHudSpot(place, now);
      const wasOwn = isOwn;
      isOwn = boat.place !== null && place === null;
      // The fix that placed her was answered before she had a place, and a device at rest tells no other for long.
      if (isOwn && !wasOwn) compute.ownFix.probeAgain();
      // A depth without a boat would pass for hers. While an alarm sounds for it, it stays.
      if (!boat.place && boat.depth && !hud.chart.alarm && !hud.sounder.alarm) boat.setDepth(null);
    },
  });
  compute.ownFix.onResult((answer) => {
    if (source.pick?.kind === "self") boat.setDepth(answer);
  });
  boat.depthChanged.add((answer) => status.show("depth at the boat", answer?.warning ?? null, "error"));
  positions.intake.steps.push({
    name: "depth",
    run: (fix) => {
      if (fix.origin !== "boat") compute.ownFix.probeOwnFix(fix);
    },
  });

  const hud = new Hud({
    state: positions.state,
    params: () => settings.params,
    speed: (now) => speedLogOf(source.motion.filter, source.motion.reference, now),
    reference: () => source.motion.reference,
    position: (now) => ({
      hasPosition: boat.isHeard,
      isExpected: core.watchState?.armed?.anchor === true || core.watchState?.armed?.grounding === true,
      isBlocked: positions.gps.isRefused,
      hasNone: positions.ownGpsNone(now),
      lastAt: source.motion.reference?.time ?? null,
    }),
    silence: () => core.command({ type: "depth.silence" }),
    windChanged: (wind) => boat.setTrueWind(wind),
    openWind: () => screen.openPlots({ kind: "recent" }),
    board: boardOf(screen),
    resized: () => layout.queueFit("readouts"),
  });
  layout.mount("band", hud.root, "hud");
  boat.depthChanged.add((answer) => hud.showHudDepth(answer, boat.place !== null));
  core.onWatchState(() => hud.stateChanged());
  settings.onChange(() => {
    hud.stateChanged();
    spot.probeHudSpot();
  });
  const correct = (measuredM: number) => {
    const found = calibrateWaterLevel(measuredM, boat, settings.params);
    if ("problem" in found) return found.problem;
    // A second press must not correct by the same difference again.
    boat.setDepth(null);
    settings.setParams(found);
    return null;
  };
  screen.depthCorrections.push(new CalibrationBox(correct).root);
  screen.instruments.onSwitched.add((isOn) => {
    if (isOn) hud.windSource.include(LOCAL_INSTRUMENTS);
    else hud.windSource.forget(LOCAL_INSTRUMENTS);
  });

  let mates: readonly string[] = [];
  screen.crew.subscribe(({ members }) => {
    const now = members.map(({ id }) => id);
    for (const id of mates) if (!now.includes(id)) hud.windSource.forget(id);
    for (const id of now) if (!mates.includes(id)) hud.windSource.include(id);
    mates = now;
  });

  const crew = chart.add(new CrewMarks());
  let crewMs = Number.NEGATIVE_INFINITY;
  screen.frameSteps.push(step, {
    name: "crew",
    run: ({ timeMs, input }) => {
      if (!input && timeMs - crewMs < CREW_EVERY_MS) return false;
      crewMs = timeMs;
      return refreshCrewMarks(crew, positions, anchor, Date.now());
    },
  });
  screen.nextChanges.push((now) => nextRedrawAt(positions, source, [spot.nextAt], now));
  positions.intake.steps.push({ name: "draw", run: () => frames.wake() });
  // What was out of sight was not drawn anew.
  chart.settled.add(() => frames.wake());
  // The crew's devices and how old their positions are.
  reworded.add(() => frames.wake());
}

/** The vessel that this device was last aboard. */
const LAST_KEY = "quillomarn:last-vessel";

/** Shown while this device is aboard no vessel: the readouts would be nobody's. */
export function boardOf(screen: ChartScreen): () => HTMLElement | null {
  const { settings, tasks } = screen;
  const { core } = screen.watch;
  const { vessels } = settings;
  let lastId = deviceTexts.getItem(LAST_KEY);
  const board = new NoVesselBoard({
    board: (id) => void boardOrSay(screen, id),
    pick: () => void tasks.openPage("vessels"),
  });
  return () => {
    const { active } = vessels;
    if (active) {
      if (active.id !== lastId) deviceTexts.setItem(LAST_KEY, active.id);
      lastId = active.id;
      return null;
    }
    // Never another one: who boards the wrong boat sails by her draft.
    const last = lastId === null ? undefined : vessels.get(lastId);
    board.set({
      last: last ? { id: last.id, name: last.name } : null,
      // Also one whose alarm is off, and one that is just being set.
      anchoring: Boolean(core.watchState?.drag?.anchor) || screen.occupied.some((isGoingOn) => isGoingOn()),
      // Also while it waits for a position.
      depthAlarm: chartAlarmOn(settings.params) || sounderAlarmOn(settings.params),
    });
    return board.root;
  };
}
