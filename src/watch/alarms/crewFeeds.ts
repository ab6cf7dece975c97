// Which crew devices the armed alarms rest on, kept through a feed's silence and a restart.
import type { CrewSources } from "../../crew/crewInstrumentStore.ts";
import { asText, isRecord } from "../../json.ts";
import type { InstrumentSnapshot } from "../../nmea/reading.ts";
import { type BoatPosition, isBoatGps } from "../../position/boatPosition.ts";
import { type AnchorSource, sourceKey } from "../anchor/anchorSource.ts";
import type { ArmedSection } from "./armedWatch.ts";

/** The crew device of each feed: null when it does not come through the crew, empty when nobody knows which it is. */
export interface InstrumentSources {
  readonly crewId: string | null;
  /** The boat's GPS. */
  readonly boat: string | null;
  /** The depth judges' fix: "boat" for a relayed boat GPS, else the device whose own GPS it is. */
  readonly position: string | null;
  readonly depth: string | null;
}

export const NO_FEEDS: InstrumentSources = { crewId: null, boat: null, position: null, depth: null };

/**
 * The feeds after a step's readings; the held record when nothing changed. Another crew starts with none. A feed that
 * falls silent keeps naming its device until another reading says otherwise.
 */
export function feedsAfter(
  held: InstrumentSources,
  crewId: string | null,
  snapshot: InstrumentSnapshot,
  sources: CrewSources,
  judged: BoatPosition | null,
): InstrumentSources {
  const base = crewId === held.crewId ? held : { ...NO_FEEDS, crewId };
  const boat = snapshot.position ? (sources.position?.deviceId ?? null) : base.boat;
  const depth = snapshot.depth ? (sources.depth?.deviceId ?? null) : base.depth;
  const position = judged && judged.kind !== "last-known" ? positionFeed(judged, sources) : base.position;
  const isSame = base === held && boat === held.boat && depth === held.depth && position === held.position;
  return isSame ? held : { crewId, boat, position, depth };
}

const positionFeed = ({ id }: BoatPosition, { position }: CrewSources): string | null =>
  id && isBoatGps(id) ? (position ? "boat" : null) : (id ?? null);

/** As the page is shown them. */
export const feedsView = ({ boat, position, depth }: InstrumentSources) => ({
  positionFromCrew: position === "" ? "boat" : position,
  boatFromCrew: boat,
  depthFromCrew: depth,
});

/** As a snapshot keeps them. */
export const feedsSnapshot = ({ crewId, boat, position, depth }: InstrumentSources) => ({
  crewId,
  ...{ boat: boat !== null, boatFrom: boat || null },
  ...{ position: position !== null, positionFrom: position || null },
  ...{ depth: depth !== null, depthFrom: depth || null },
});

export function readFeeds(stored: unknown): InstrumentSources {
  if (!isRecord(stored)) return NO_FEEDS;
  const feed = (on: unknown, from: unknown) => (on === true ? (asText(from) ?? "") : null);
  return {
    crewId: asText(stored.crewId),
    boat: feed(stored.boat, stored.boatFrom),
    position: feed(stored.position, stored.positionFrom),
    depth: feed(stored.depth, stored.depthFrom),
  };
}

/** Whether an armed depth alarm rests on that crew's feeds. */
export function restsOnCrew(feeds: InstrumentSources, crewId: string, { grounding, sounder }: ArmedSection): boolean {
  if (feeds.crewId !== crewId) return false;
  const hasPosition = feeds.position !== null;
  return (grounding && hasPosition) || (sounder && (hasPosition || feeds.depth !== null));
}

/** What each alarm rests on: "gps", "instruments", "boat", "network" or "device:" and a device's id. */
export type AlarmSources = Readonly<Record<"anchor" | "grounding" | "sounder" | "weather", readonly string[]>>;

export interface JudgedInputs {
  readonly snapshot: InstrumentSnapshot;
  readonly sources: CrewSources;
  readonly watch: ArmedSection;
  /** Null while no anchor is set, or its alarm is off. */
  readonly anchorSource: AnchorSource | null;
  /** Of the depth judges' fix: "self", "last-known", "boat-gps:…" or a crew device's id. */
  readonly fixSource: string;
}

/** The weather warning's own are the core's to fill in. */
export function alarmSources({ snapshot, sources, watch, anchorSource, fixSource }: JudgedInputs): AlarmSources {
  const read = (reading: "position" | "depth") => {
    const relay = sources[reading];
    if (relay) return `device:${relay.deviceId}`;
    return snapshot[reading] ? "instruments" : "boat";
  };
  const fix = fixInput(fixSource, read);
  return {
    anchor: anchorSource ? [anchorInput(anchorSource, read)] : [],
    grounding: watch.grounding ? fix : [],
    sounder: watch.sounder ? [...new Set([read("depth"), ...fix])] : [],
    weather: [],
  };
}

const anchorInput = (source: AnchorSource, read: (reading: "position") => string): string =>
  source.kind === "boat" ? read("position") : (sourceKey(source) ?? "gps");

function fixInput(source: string, read: (reading: "position") => string): string[] {
  if (source === "last-known") return [];
  if (source === "self") return ["gps"];
  return [isBoatGps(source) ? read("position") : `device:${source}`];
}
