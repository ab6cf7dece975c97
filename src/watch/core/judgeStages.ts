// The stages of the judges beside the anchor watch: depth and tide, other vessels, weather, hazards, batteries.
import { crewDeviceNames, personsDevice } from "../../deviceNames.ts";
import { t } from "../../i18n/index.ts";
import { sourceKey } from "../anchor/anchorSource.ts";
import type { CrewMemberView, InternetView } from "../crew/crewView.ts";
import { activeMembers } from "../crew/document/crewRoles.ts";
import type { HazardsAbout } from "../hazardRead/coreHazards.ts";
import type { CoreInput } from "../input.ts";
import { isLow, parseBattery } from "../power/battery.ts";
import { type BatteryDevice, batteryNeeds } from "../power/lowBattery.ts";
import type { CrewDocument } from "./crewContracts.ts";
import { commandOf } from "./inputFacts.ts";
import { always, clocked, type Stage } from "./stage.ts";
import type { StepFrame } from "./stepFrame.ts";

/**
 * Stands in while the hazard reader has no window. `complete: false` keeps the empty list from
 * passing for a full answer that found nothing.
 */
const NO_HAZARDS: HazardsAbout = { hazards: [], complete: false };

/**
 * Stages share results through the frame, which sets an order: hazardBasis must run before hazards
 * and hazardNotices, and alarmSources before lowBattery. `satisfies` checks each entry as a Stage
 * but keeps the exact key names in the type.
 */
export const judgeStages = {
  armed: clocked([], ({ alarms, anchor, position, track }, step, _, c) => {
    const { snapshot } = step.selection;
    const { source } = anchor;
    // A position counts as present when any one of three holds: the selected snapshot has one, the
    // device's own fix is still fresh at c.t, or this step has a judged one. The source's name is
    // null when the source is this device itself.
    step.sections.armed = alarms.armed(c, {
      anchor: anchor.circle !== null,
      source: source.kind === "self" ? null : step.sourceName,
      sourceKey: sourceKey(source),
      tracking: track.hosted(step.crew.doc),
      sim: position.sim,
      position: snapshot.position !== undefined || position.ownFixFresh(c.t) || step.judged !== null,
      depth: snapshot.depth !== undefined,
    });
  }),

  anchorInstruments: clocked([], ({ anchor, instruments, position }, { selection, positions }, _, c) => {
    const { view, mayHaveLeft } = position.aboard;
    // The last argument is true only when the device is neither ashore nor possibly gone from the
    // boat; either doubt is enough to make it false.
    anchor.boatAt(c, positions.boatPosition, !view.ashore && !mayHaveLeft);
    anchor.instruments(c, selection.snapshot, selection.sources, instruments.receivers);
  }),

  depthInstruments: clocked([], ({ alarms, position }, { selection, judged, crewView }, _, c) => {
    const { ashore, boat } = position.aboard.view;
    // All three must hold. A device ashore that still has a boat position, from the aboard view or
    // from this step's judgement, does not count as lacking the boat.
    const isBoatUnknown = ashore && boat === null && judged === null;
    const crewId = crewView?.crew?.crewId ?? null;
    alarms.instruments(c, selection.snapshot, selection.sources, judged, crewId, isBoatUnknown);
  }),

  tide: clocked(
    [],
    ({ tide, depth }, { coreInput, positions }, _, c) => {
      // step() must run in every clocked step to take in its input; its answer only decides
      // whether depth is told that the tide may have changed.
      if (tide.step(c, coreInput, positions.boatPosition)) depth.tideResolved(c);
    },
    { kind: "tide-error" },
  ),

  depthWindow: clocked(
    [],
    ({ depthWindow, depth }, { coreInput }, _, c) => {
      // Evaluated from the inside out: depth says what it needs, the window reader works on that
      // need, and depth takes the result in the same step.
      depth.depthWindowRead(c, depthWindow.step(c, coreInput, depth.depthNeed(c)));
    },
    { kind: "depth-read-error", withStack: true },
  ),

  collision: clocked([], ({ collision, clock, ...parts }, step, _, c) => {
    const { input, requests, logs } = step;
    // The command goes in before the judging, so it already counts in this step's result.
    if (input.kind === "command" && input.cmd) collision.command(input.cmd);
    // Taken once, so that the judging and the picture of heard vessels are reckoned from the same
    // time. The picture is asked for at the latest moment the uncertainty allows, gpsTime +
    // uncertaintyMs.
    const now = clock.nowOrDevice(c.t, c.m);
    const judged = collision.step(c, {
      clock: now,
      fix: step.positions.boatPosition,
      motion: parts.depth.collisionMotion,
      // A boat that left with the anchor still set, or that drags into a fairway, needs to be told most.
      anchored: parts.anchor.insideRing,
      loaM: parts.position.loaM,
      // Read only where vessels are judged: not every step makes a picture of what was heard.
      get local() {
        return parts.instruments.aisView(now.gpsTime + now.uncertaintyMs);
      },
      crew: step.crewView?.ais ?? [],
      fresh: bringsAis(input) || bringsAis(step.localInput),
    });
    requests.push(...judged.requests);
    logs.push(...judged.logs);
    // Without a view the section is not written at all.
    if (judged.view) step.sections.collision = judged.view;
  }),

  weather: clocked([], ({ weather, alarms, anchor }, step, _, c) => {
    const { requests, logs, dragFacts, crewFacts } = step;
    // Settled before the weather step, which needs to know whether another alarm outranks it.
    const isLouder = alarms.louderThanWeather(dragFacts);
    const { snapshot } = step.selection;
    const isAnchorSet = anchor.circle !== null;
    weather.step(c, step.coreInput, isLouder, crewFacts, snapshot, step.positions.boatPosition, isAnchorSet);
    requests.push(...weather.takeRequests());
    logs.push(...weather.takeLogs());
    // Comes after weather.step, so the alarms get the presentation as it stands at the end of this
    // step.
    alarms.step(c, { kind: "weather", ...weather.presentation(c), t: c.t, m: c.m });
  }),

  hazardBasis: clocked([], ({ depth }, step, _, c) => {
    step.hazardBasis = depth.hazardBasis(c);
  }),

  hazards: clocked(
    [],
    ({ hazards, depth }, { coreInput, hazardBasis }, _, c) => {
      // Notices switched off, no basis and a basis without a fix all end as a null place below.
      // The reader is still stepped then, so it goes on receiving its inputs.
      const fix = depth.hazardNotices ? hazardBasis?.fix : null;
      const speedMps = hazardBasis?.motion.speedMps ?? null;
      hazards.step(c, coreInput, fix ? { lon: fix.lon, lat: fix.lat, speedMps } : null);
    },
    { kind: "hazard-read-error", withStack: true },
  ),

  /** Every reader of the release has said by now what it needs. */
  releaseSend: clocked([], ({ release }, _step, _core, c) => {
    release.send(c);
  }),

  hazardNotices: clocked([], ({ hazardWatch, depth, anchor, hazards }, step, _, c) => {
    const { hazardBasis, requests, logs } = step;
    if (hazardBasis === null) return;
    const enabled = depth.hazardNotices && hazardBasis.fix !== null;
    // The window is handed over before the step that judges by it. With notices off the watch is
    // still stepped, only with `enabled` false.
    hazardWatch.window({ enabled, ...(hazards.window ?? NO_HAZARDS) });
    hazardWatch.step(c, hazardBasis, { hullM: anchor.hull }, requests, logs);
    const view = hazardWatch.view();
    if (view) step.sections.hazard = view;
  }),

  alarmSources: always([], ({ alarms, anchor, weather }, step) => {
    const { snapshot, sources } = step.selection;
    step.alarmSources = {
      ...alarms.sources(anchor.judgedSource, snapshot, sources),
      weather: weather.sources,
    };
  }),

  lowBattery: clocked(
    [],
    ({ lowBattery }, step, core, c) => {
      const { doc } = step.crew;
      // The same selfId is used for the needs and for the device list, so this device is matched
      // up even without a crew document, when it is the only entry.
      const selfId = doc ? step.crew.selfId : "";
      const members = doc ? otherAlarms(doc, selfId) : [];
      const needs = batteryNeeds([{ id: selfId, anchor: step.alarmSources.anchor }, ...members]);
      const devices: BatteryDevice[] = [];
      for (const device of [{ id: selfId, battery: core.battery }, ...members]) {
        // Devices that no anchor alarm depends on have no need and drop out here, however low
        // their battery is.
        const need = needs.get(device.id);
        if (need) devices.push({ id: device.id, need, name: "", battery: parseBattery(device.battery) });
      }
      const isAnyLow = devices.some((device) => isLow(device.battery));
      // The part is stepped with the list even when nothing is low; the names are then left blank.
      step.sections.lowBattery = lowBattery.step(c, isAnyLow ? named(devices, selfId, step) : devices);
    },
    { kind: "low-battery-error" },
  ),

  /** Where this device's own anchor alarm is off, its people rely on those of the others. */
  crewWatch: clocked([], ({ crewWatch, anchor, position }, { crew, crewView }, _, c) => {
    if (!crewView) return;
    const { members, internet } = crewView;
    // The ring is set, but no source is being judged on this device.
    const isRelying = anchor.circle !== null && anchor.judgedSource === null;
    // A member with no alarm sources recorded and one with an empty list are both left out.
    const watchers = isRelying ? members.filter(({ alarmSources }) => alarmSources?.anchor.length) : [];
    const heard = watchers.find(({ live }) => live) ?? null;
    const { ashore } = position.aboard.view;
    // Who has left the boat's network hears nobody there.
    if (!heard && !watchers.every(({ path }) => mayHear(internet, path, ashore))) return;
    // Reached when a live watcher is heard, or when each silent one could have been heard. With
    // two silent watchers, one of them on a relay that is down, the step is skipped, so that
    // silence is not held against them. An empty list passes too, since every() is true for it,
    // and gives areOff true.
    crewWatch.step(c, { isRelying, heard: heard?.id ?? null, areOff: watchers.length === 0 }, (id) => {
      // Also of one that has left.
      const device = crew.doc?.members[id];
      return personsDevice(device?.name.v, device?.label?.v, device?.deviceKind?.v);
    });
  }),

  weatherView: always([], ({ weather }, step, { lastWallMs, lastMonotonicMs }) => {
    // Uses the core's last known times, because this stage also runs in steps whose input carries
    // no clock.
    step.sections.weather = weather.view({ t: lastWallMs, m: lastMonotonicMs });
  }),
} satisfies Record<string, Stage>;

function bringsAis(input: CoreInput): boolean {
  // An instruments input with an empty list brings nothing new, so it does not count as fresh.
  if (input.kind === "instruments") return Array.isArray(input.ais) && input.ais.length > 0;
  return input.kind === "ais" || commandOf(input, "ais.picture") !== null;
}

/** `path`: the way on which a member was last heard. */
function mayHear(internet: InternetView, path: CrewMemberView["path"], ashore: boolean): boolean {
  // A relayed member can be heard from ashore too, as long as the relay works. Any other path
  // needs this device off the shore, and either an internet path that is neither "none" nor
  // "cellular", or local Wi-Fi that is marked offline.
  if (path === "relay") return internet.relaying;
  const isOnline = internet.internetPath !== "none" && internet.internetPath !== "cellular";
  return !ashore && (isOnline || internet.localWifiOffline);
}

/** The other members' anchor alarms, each with its device's battery as the crew's document holds it. */
const otherAlarms = (doc: CrewDocument, selfId: string) =>
  activeMembers(doc)
    .filter(({ id }) => id !== selfId)
    .map(({ id, alarmSources, battery }) => ({ id, anchor: alarmSources?.v.anchor ?? [], battery: battery?.v }));

/** Names are worded only when one is about to be shown. */
function named(devices: readonly BatteryDevice[], selfId: string, { crewView }: StepFrame): BatteryDevice[] {
  // This device gets a fixed wording. `||` rather than `??` gives a member with a blank name the
  // general crew wording as well.
  const names = crewDeviceNames(crewView?.members ?? [], selfId);
  return devices.map((device) => ({
    ...device,
    name: device.id === selfId ? t("core.source.self") : names.get(device.id) || t("core.source.crew"),
  }));
}
