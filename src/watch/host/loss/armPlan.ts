// Whether a phone can run the watches that it is asked for, and as which kind of background service.
import { isTextList, type JsonRecord } from "../../../json.ts";

export type ArmRefusal =
  "stale-anchor" | "nothing-asked" | "NO_GPS" | "GPS_OFF" | "gps-unusable" | "foreground-refused" | "gps-refused";

export interface ArmFacts {
  readonly anchor: boolean;
  readonly tracking: boolean;
  readonly grounding: boolean;
  readonly sounder: boolean;
  readonly coreAnswered: boolean;
  /** The core holds an anchor. */
  readonly coreAnchor: boolean;
  /** The anchor watch takes this phone's GPS. */
  readonly ownGps: boolean;
  readonly gpsPresent: boolean;
  readonly providerEnabled: boolean;
  /** The precise location is allowed. */
  readonly fineGranted: boolean;
  /** What the system refused: "location", "gps", "connectedDevice". */
  readonly refused: readonly string[];
}

export type ArmPlan =
  | { readonly refuse: ArmRefusal; readonly staleAnchor: boolean }
  | {
      readonly refuse: null;
      /** The anchor that was asked for is not the core's any more. */
      readonly staleAnchor: boolean;
      readonly anchor: boolean;
      readonly gps: boolean;
      readonly fgs: "location" | "connectedDevice";
    };

const FLAGS = [
  "anchor",
  "tracking",
  "grounding",
  "sounder",
  "coreAnswered",
  "coreAnchor",
  "ownGps",
  "gpsPresent",
  "providerEnabled",
  "fineGranted",
] as const;

/** Whatever is not told counts as not so. */
export function armFacts(told: JsonRecord): ArmFacts {
  const flags = Object.fromEntries(FLAGS.map((flag) => [flag, told[flag] === true]));
  return {
    ...(flags as Record<(typeof FLAGS)[number], boolean>),
    refused: isTextList(told.refused) ? told.refused : [],
  };
}

export function armPlan(facts: ArmFacts): ArmPlan {
  const staleAnchor = facts.anchor && facts.coreAnswered && !facts.coreAnchor;
  const anchor = facts.anchor && !staleAnchor;
  const refuse = refusal(facts, anchor, staleAnchor);
  if (refuse !== null) return { refuse, staleAnchor };
  const gps = isGpsUsable(facts);
  return { refuse: null, staleAnchor, anchor, gps, fgs: gps ? "location" : "connectedDevice" };
}

function refusal(facts: ArmFacts, anchor: boolean, staleAnchor: boolean): ArmRefusal | null {
  const isRefused = (what: string) => facts.refused.includes(what);
  if (!anchor && !facts.tracking && !facts.grounding && !facts.sounder) {
    return staleAnchor ? "stale-anchor" : "nothing-asked";
  }
  if (anchor && facts.ownGps) {
    if (!facts.gpsPresent) return "NO_GPS";
    if (!facts.providerEnabled) return "GPS_OFF";
    if (!facts.fineGranted) return "gps-unusable";
    if (isRefused("location")) return "foreground-refused";
    if (isRefused("gps")) return "gps-refused";
  }
  return !isGpsUsable(facts) && isRefused("connectedDevice") ? "foreground-refused" : null;
}

const isGpsUsable = ({ gpsPresent, providerEnabled, fineGranted, refused }: ArmFacts): boolean =>
  gpsPresent && providerEnabled && fineGranted && !refused.includes("location") && !refused.includes("gps");
