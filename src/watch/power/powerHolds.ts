// What a phone must keep on for the watches: its GPS, Wi-Fi and processor, and the service that runs in the background.
import { t } from "../../i18n/index.ts";
import { asText } from "../../json.ts";
import { isFiniteNumber } from "../../numbers.ts";
import type { AlarmSources } from "../alarms/crewFeeds.ts";
import type { HostPower } from "../input.ts";

/** How long an idle service waits before it stops. */
const POWER_IDLE_MS = 60_000;

const ALARMS = ["anchor", "grounding", "sounder", "weather"] as const;

const any = (power: HostPower, ...fields: readonly string[]): boolean => fields.some((field) => power[field] === true);

/** The host runs a watch, or records the track. */
export const watches = (power: HostPower): boolean => any(power, "anchor", "tracking", "grounding", "sounder");

/** What is lost when the core falls silent. */
export interface LossSummary {
  readonly watching: boolean;
  /** A watch whose alarm is on. */
  readonly armed: boolean;
  readonly depth: boolean;
}

export function lossSummary(held: HostPower, anchorAlarmOn: boolean): LossSummary {
  const depth = any(held, "grounding", "sounder");
  const anchor = any(held, "anchor");
  return { watching: anchor || depth, armed: (anchor && anchorAlarmOn) || depth, depth };
}

/** What this device's GPS is held for. */
export function gpsHold(power: HostPower): "watch" | "crew" | null {
  if (watches(power)) return any(power, "gps") ? "watch" : null;
  return any(power, "crew") && any(power, "gpsAllowed") ? "crew" : null;
}

/** Why full GPS tracking is wanted. */
export function fullTrackingReason({ anchor, grounding }: AlarmSources): string | null {
  if (anchor.includes("gps")) return "anchor:own-gps";
  return grounding.includes("gps") ? "grounding:own-gps" : null;
}

/** Whether the processor must stay awake. `alarm`: a watch is set. */
export const cpuHold = (power: HostPower, alarm: boolean): boolean =>
  alarm || (any(power, "tracking") && !any(power, "gps")) || any(power, "audio", "call", "speech", "sound");

export interface WifiFacts {
  readonly networkInstruments: boolean;
  readonly localInstruments: boolean;
  /** The crew link relays readings. */
  readonly relaying: boolean;
  readonly sources: AlarmSources;
  readonly crew: WifiCrew | null;
}

/** What is read of the crew's view. */
export interface WifiCrew {
  readonly self: { readonly id: string };
  readonly members: readonly { readonly alarmSources?: Partial<AlarmSources> | null }[];
}

/** Why the Wi-Fi must be held. */
export function wifiHold({ networkInstruments, localInstruments, relaying, sources, crew }: WifiFacts): string | null {
  if (networkInstruments) return "network-instruments";
  if (relaying) return "crew-relay";
  const members = crew?.members ?? [];
  for (const alarm of ALARMS) {
    for (const source of sources[alarm]) {
      if (source === "network") return `${alarm}:network`;
      if (members.length > 0 && (source === "boat" || source.startsWith("device:"))) return `${alarm}:crew-source`;
    }
  }
  const selfId = crew?.self.id ?? "";
  if (selfId === "") return null;
  for (const { alarmSources } of members) {
    const judging = ALARMS.find((alarm) => {
      const judged = alarmSources?.[alarm] ?? [];
      return judged.includes(`device:${selfId}`) || (localInstruments && judged.includes("boat"));
    });
    if (judging) return `crew-judges-this-device:${judging}`;
  }
  return null;
}

/** On no vessel, with nothing watched, said or played. `coreAnchor`: the core holds an anchor, or has a watch set. */
const idleAshore = (power: HostPower, onVessel: boolean, coreAnchor: boolean): boolean =>
  !vesselRuns(power, onVessel, coreAnchor) && !any(power, "call", "speech", "sound");

/** Idle ashore, and known not to be in front: a host that does not say so never rests. */
export const resting = (power: HostPower, onVessel: boolean, coreAnchor: boolean): boolean =>
  power.front === false && idleAshore(power, onVessel, coreAnchor);

export const vesselRuns = (power: HostPower, onVessel: boolean, coreAnchor: boolean): boolean =>
  onVessel || coreAnchor || any(power, "anchor", "grounding", "sounder");

/** The weather warning's host. */
export const weatherHost = (power: HostPower): { readonly active: boolean; readonly anchored: boolean } => ({
  active: watches(power) || any(power, "instruments", "audio", "crew", "call"),
  anchored: any(power, "anchor"),
});

/** Why this device keeps each part of itself on; null where it need not. */
export interface DeviceHolds {
  readonly wifi: string | null;
  readonly cpu: boolean;
  readonly fullTracking: string | null;
  readonly gps: ReturnType<typeof gpsHold>;
}

type ServiceType = "location" | "connectedDevice" | "microphone" | "phoneCall";

/** What the background service must hold and show, and when it may stop. */
export interface ServiceHolds {
  /** The number of the power record that this answers. */
  readonly n: number;
  readonly fgs: readonly ServiceType[];
  readonly title: string;
  readonly text: string;
  readonly keep: boolean;
  readonly stopAtM: number | null;
  /** The vessel's duties run. */
  readonly vessel: boolean;
  readonly aboard: boolean;
}

export interface ServiceFacts {
  readonly watchLine: string;
  readonly coreAnchor: boolean;
  readonly m: number;
  /** Since when the device has been resting, monotonic. */
  readonly restSinceM?: number | null;
  readonly onVessel?: boolean;
}

/** Each service that holds the notification while nothing is watched, the first before the next. */
const HOLDERS = ["instruments", "audio", "crew"] as const;

export function serviceHolds(power: HostPower, facts: ServiceFacts): ServiceHolds {
  const { coreAnchor, m, restSinceM = null, onVessel = true } = facts;
  const isWatching = watches(power);
  const isOpen = power.front === true && idleAshore(power, onVessel, coreAnchor);
  const isNeeded = isWatching || coreAnchor || any(power, "instruments", "audio", "crew", "call", "speech", "sound");
  const keep = isOpen || (restSinceM === null && isNeeded);
  const stopFrom = restSinceM ?? m;
  const isAtOnce = restSinceM === null && any(power, "foreground");
  const holder = isWatching ? undefined : HOLDERS.find((name) => any(power, name));
  return {
    n: isFiniteNumber(power.n) ? power.n : 0,
    fgs: isOpen ? [] : serviceTypes(power, isWatching),
    title: holder ? t(`crewCore.power.${holder}Title`) : (asText(power.title) ?? ""),
    text: serviceText(power, facts, holder && t(`crewCore.power.${holder}Line`)),
    keep,
    stopAtM: keep ? null : isAtOnce ? m : stopFrom + POWER_IDLE_MS,
    vessel: vesselRuns(power, onVessel, coreAnchor),
    aboard: onVessel,
  };
}

function serviceTypes(power: HostPower, isWatching: boolean): ServiceType[] {
  // A watch without this device's GPS takes its position from a connected device.
  const isConnected = isWatching && !any(power, "gps");
  const hasDevice = isConnected || Boolean(power.instrumentSource) || any(power, "instruments", "crew");
  return [
    ...(gpsHold(power) === null ? [] : (["location"] as const)),
    ...(hasDevice ? (["connectedDevice"] as const) : []),
    ...(any(power, "audio") ? (["microphone"] as const) : []),
    ...(any(power, "call") ? (["phoneCall"] as const) : []),
  ];
}

function serviceText(
  power: HostPower,
  { watchLine, coreAnchor }: ServiceFacts,
  holderLine: string | undefined,
): string {
  const line = holderLine !== undefined && !coreAnchor ? holderLine : watchLine || (holderLine ?? asText(power.body));
  const said = [line, any(power, "call") && t("crewCore.power.onCall")].filter((part) => part).join(" ");
  if (!any(power, "cameraNeedsApp")) return said;
  const camera = t("crewCore.power.cameraNeedsApp");
  return said.includes(camera) ? said : [said, camera].filter((part) => part !== "").join(" ");
}
