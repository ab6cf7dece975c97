// What is armed, and which alarms a Raise ends.
import { chartAlarmOn, sounderAlarmOn, sounderWatchWanted } from "../../compute/depthAlarmSettings.ts";
import { asText, isRecord } from "../../json.ts";
import type { GroundAlarmMode } from "../../settings/boatParams.ts";

/** The section "armed" of the watch state. */
export interface ArmedSection {
  /** An anchor is set, its alarm on or off. */
  readonly anchor: boolean;
  /** The track is recorded on this device. */
  readonly tracking: boolean;
  readonly grounding: boolean;
  readonly sounder: boolean;
  /** The anchor alarm's position source in the user's words; null for this device's GPS, and without an anchor. */
  readonly source: string | null;
  /** "boat", or "device:" and a crew device's id; null like the source. */
  readonly sourceKey: string | null;
}

/** With what the host says of its watch. */
export interface ArmedWatch extends ArmedSection {
  /** The plain line of the watch's notification. */
  readonly body: string;
  /** The phone already tracks the GPS fully. */
  readonly fullTracking: boolean;
  /** What to do when the anchor watch has no position. */
  readonly anchorNoFixAction: string | null;
}

export const NO_WATCH: ArmedWatch = {
  anchor: false,
  tracking: false,
  grounding: false,
  sounder: false,
  source: null,
  sourceKey: null,
  body: "",
  fullTracking: false,
  anchorNoFixAction: null,
};

/** What the core knows when it asks what is armed. */
export interface WatchFacts {
  readonly anchor: boolean;
  /** Null for this device's own GPS. */
  readonly source: string | null;
  readonly sourceKey: string | null;
  readonly tracking: boolean;
  /** The simulated position in use: for everything, or only shown. */
  readonly sim: "gps" | "display" | null;
  /** The boat's position is at hand. */
  readonly position: boolean;
  readonly depth: boolean;
}

/** Whether the alarm of each depth judge sounds or is silenced. */
export interface DepthAlarmsHeld {
  readonly grounding: boolean;
  readonly sounder: boolean;
}

/** Once armed, a depth watch stays armed until its alarm is switched off or a simulated position bars it. */
export function nextWatch(
  held: ArmedSection,
  { anchor, tracking, sim, position, depth, ...facts }: WatchFacts,
  mode: GroundAlarmMode | null,
  inEpisode: DepthAlarmsHeld,
): ArmedSection {
  const setting = mode === null ? null : { groundAlarmMode: mode };
  const sounder = sounderWatchWanted({
    alarmOn: setting && sounderAlarmOn(setting),
    virtualGps: sim !== null,
    requested: held.sounder,
    episodeHeld: inEpisode.sounder,
    freshReading: depth,
  });
  const isBoatThere = held.grounding || anchor || sounder || tracking || position || inEpisode.grounding;
  const grounding = setting ? chartAlarmOn(setting) && sim !== "display" && isBoatThere : held.grounding;
  const source = anchor ? facts.source : null;
  return { anchor, tracking, grounding, sounder, source, sourceKey: anchor ? facts.sourceKey : null };
}

type NamedSource = Pick<ArmedSection, "source" | "sourceKey">;

/** A source under a new name but the same key is the same. */
export function sameNamedSource(a: NamedSource, b: NamedSource): boolean {
  if ((a.source === null) !== (b.source === null)) return false;
  return a.sourceKey !== null || b.sourceKey !== null ? a.sourceKey === b.sourceKey : a.source === b.source;
}

/** Whether a Raise of that wall time ends what began at the other; null: pressed here and now. */
export const raiseEnds = (raisedAt: number | null, sinceWall: number): boolean =>
  raisedAt === null || sinceWall <= raisedAt;

/** What the host says of its watch, over what it said before. Answers the same record when nothing changed. */
export function hostWords(watch: ArmedWatch, said: { readonly [field: string]: unknown }): ArmedWatch {
  const { anchorNoFixAction: action } = said;
  const anchorNoFixAction = action === null ? null : asText(action) || watch.anchorNoFixAction;
  const body = asText(said.body) ?? watch.body;
  const fullTracking = typeof said.fullTracking === "boolean" ? said.fullTracking : watch.fullTracking;
  const isSame =
    anchorNoFixAction === watch.anchorNoFixAction && body === watch.body && fullTracking === watch.fullTracking;
  return isSame ? watch : { ...watch, anchorNoFixAction, body, fullTracking };
}

export function readArmedWatch(stored: unknown): ArmedWatch {
  if (!isRecord(stored)) return NO_WATCH;
  return {
    anchor: stored.anchor === true,
    tracking: stored.tracking === true,
    grounding: stored.grounding === true,
    sounder: stored.sounder === true,
    source: asText(stored.source),
    sourceKey: asText(stored.sourceKey),
    body: asText(stored.body) ?? "",
    fullTracking: stored.fullTracking === true,
    anchorNoFixAction: asText(stored.anchorNoFixAction) || null,
  };
}
