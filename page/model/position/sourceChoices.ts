// Where a named source says that the boat is, and the sources that a user may choose from.
import { personsDevice } from "../../../src/deviceNames.ts";
import { durationText } from "../../../src/i18n/dateWords.ts";
import { t } from "../../../src/i18n/index.ts";
import { instrumentPositionAccuracy } from "../../../src/position/boatGpsFix.ts";
import type { CrewPosition } from "../../../src/position/boatPosition.ts";
import { FRESHNESS_MS, observationFresh } from "../../../src/time/freshness.ts";
import { fmtLen0 } from "../../../src/units.ts";
import { type AnchorSource, sameSource } from "../../../src/watch/anchor/anchorSource.ts";
import type { WatchState } from "../../../src/watch/watchState.ts";
import type { AnchoringFix, SourceOption } from "./anchoringFix.ts";
import type { ReceivedFix } from "./fixIntake.ts";

/**
 * Freshness goes by `ageMs`, which already includes the time since the crew's list was made;
 * `fixAt` is only passed on as the time of the fix.
 */
export interface CrewFixNow {
  readonly id: string;
  readonly name: string;
  readonly lat: number;
  readonly lon: number;
  readonly hdg: number | null;
  readonly spd: number | null;
  readonly acc: number | null;
  readonly ageMs: number;
  readonly fixAt: number;
}

/** A crew device's position counts for a while: its link may pause. */
export const CREW_FRESH_MS = 30_000;

export interface PositionSources {
  readonly state: () => WatchState | undefined;
  readonly own: () => ReceivedFix | null;
  readonly ownGpsNone: (now: number) => boolean;
  /** The user or the browser refuses its positions to the page. */
  readonly ownGpsBlocked: () => boolean;
}

const memberName = ({ name, label, kind }: CrewPosition): string => personsDevice(name, label, kind);

/**
 * Leaves out members without a fix but keeps old fixes: how old is too old is up to the caller. A
 * fix 3000 ms old in a list made 2000 ms ago comes out as 5000.
 */
export function crewFixes({ state }: Pick<PositionSources, "state">, now: number): CrewFixNow[] {
  const crew = state()?.crew;
  return (crew?.members ?? []).flatMap((member) => {
    const { id, fix } = member;
    if (!fix) return [];
    // A clock set back never makes a position newer than the crew said.
    const sinceMs = Math.max(0, now - (crew?.at ?? now));
    return [{ ...fix, id, name: memberName(member), ageMs: fix.ageMs + sinceMs }];
  });
}

/**
 * Null when the source has no position to give. Only the boat's is checked for age here: this
 * device's last fix and a crew device's are handed out with their time, however old they are.
 */
export function positionOfSource(
  sources: Pick<PositionSources, "state" | "own">,
  source: AnchorSource,
  now: number,
): AnchoringFix | null {
  if (source.kind === "self") {
    const own = sources.own();
    // An accuracy of 0 counts as unknown and becomes null.
    return own && { lat: own.lat, lon: own.lon, time: own.time, accuracy: own.accuracy || null };
  }
  if (source.kind === "boat") {
    const instruments = sources.state()?.instruments;
    const position = instruments?.position;
    if (!instruments || !position || !observationFresh(position, now, FRESHNESS_MS.position)) return null;
    const accuracy = instrumentPositionAccuracy(instruments, now, FRESHNESS_MS.position);
    const { lat, lon, time } = position;
    // Without a known accuracy, `accuracyFrom` and `hdop` are left out altogether, not set to
    // undefined.
    return {
      ...{ lat, lon, time, accuracy: accuracy?.m ?? null },
      ...(accuracy && { accuracyFrom: accuracy.from }),
      ...(accuracy?.hdop !== undefined && { hdop: accuracy.hdop }),
    };
  }
  const fix = crewFixes(sources, now).find(({ id }) => id === source.id);
  return fix ? { lat: fix.lat, lon: fix.lon, time: fix.fixAt, accuracy: fix.acc } : null;
}

/**
 * The two flags serve the choice of rows and the reason given; they are taken off before a row
 * leaves as an option.
 */
interface Row extends SourceOption {
  readonly isAshore: boolean;
  readonly fresh: boolean;
}

/** What the source picker offers, those aboard first. `forMeasuring`: only a position that is there now will do. */
export function positionSourceRows(
  sources: PositionSources,
  preferred: AnchorSource,
  judged: AnchorSource | null,
  forMeasuring: boolean,
  now = Date.now(),
): SourceOption[] {
  const rows = rowsOf(sources, forMeasuring, now);
  const kept = rows.filter(({ fresh, isAshore }) => fresh && !isAshore);
  const options: SourceOption[] = kept.map(({ source, label, detail, group }) => {
    return { source, label, ...(detail && { detail }), ...(group && { group }) };
  });
  // Only one source is explained: the preferred one if it is not offered, else the judged one.
  // Others that dropped out are simply not listed.
  const missing = [preferred, judged].find((source) => source && !kept.some((row) => sameSource(row.source, source)));
  if (!missing) return options;
  // Finds no row when the device is no longer among the crew's members; then a general name has to
  // do, and it is called not heard rather than ashore.
  const row = rows.find(({ source }) => sameSource(source, missing));
  const label = row?.label ?? t("chart.anotherCrewDevice");
  return [...options, { source: missing, label, off: whyOff(sources, missing, label, row?.isAshore ?? false) }];
}

/**
 * Makes a row for the boat, this device and each crew member, heard or not, because a source that
 * drops out may still need its label and a reason. The order here is the order of the options.
 */
function rowsOf(sources: PositionSources, forMeasuring: boolean, now: number): Row[] {
  const state = sources.state();
  const own = sources.own();
  const boat = positionOfSource(sources, { kind: "boat" }, now);
  const detailOf = (ageMs: number | null, accuracy: number | null): string =>
    [
      ageMs === null ? "" : t("format.ago", { time: durationText(ageMs / 1000) }),
      accuracy === null ? "" : `± ${fmtLen0(accuracy)}`,
    ]
      .filter(Boolean)
      .join(" · ");
  // The age of the fix is not compared with a limit here: `ownGpsNone` has the say. A fix stamped
  // later than `now` counts as age 0.
  const self: Row = {
    source: { kind: "self" },
    label: t("core.source.self"),
    detail: detailOf(own && Math.max(0, now - own.time), own?.accuracy || null),
    isAshore: state?.aboard?.ashore ?? false,
    fresh: own !== null && !sources.ownGpsNone(now),
  };
  // For measuring, the boat needs a position that is still fresh. Otherwise it is enough that the
  // state holds one, and a stale one is listed without detail, because `boat` is null then.
  const gps: Row = {
    source: { kind: "boat" },
    label: t("core.source.boat"),
    detail: detailOf(boat && Math.max(0, now - boat.time), boat?.accuracy ?? null),
    isAshore: false,
    fresh: forMeasuring ? boat !== null : state?.instruments?.position !== undefined,
  };
  const fixes = new Map(crewFixes(sources, now).map((fix) => [fix.id, fix]));
  const crew = (state?.crew?.members ?? []).map((member): Row => {
    const fix = fixes.get(member.id);
    return {
      source: { kind: "device", id: member.id },
      label: memberName(member),
      group: t("chart.source.crewGroup"),
      detail: detailOf(fix?.ageMs ?? null, fix?.acc ?? null),
      isAshore: member.aboard?.ashore ?? false,
      fresh: fix !== undefined && fix.ageMs <= CREW_FRESH_MS,
    };
  });
  return [gps, self, ...crew];
}

/**
 * For this device, being ashore is named before a refused or missing GPS. The boat has a single
 * reason, since her row is never marked as ashore.
 */
function whyOff(sources: PositionSources, source: AnchorSource, name: string, isAshore: boolean): string {
  if (source.kind === "self") {
    if (isAshore) return t("anchorConsole.deviceAshore");
    return t(sources.ownGpsBlocked() ? "ops.geo.blockedShort" : "chart.source.noGps");
  }
  if (source.kind === "boat") return t("chart.source.noBoatGps");
  return isAshore ? t("chart.source.deviceAshore", { name }) : t("chart.source.deviceNotHeard", { name });
}

/** The source's name in the middle of a sentence or on the chart. */
export function sourceName(sources: PositionSources, source: AnchorSource): string {
  // The kind is part of the text's key, such as `core.source.boat`, so a new kind needs a text of
  // that name.
  if (source.kind !== "device") return t(`core.source.${source.kind}`);
  const member = sources.state()?.crew?.members.find(({ id }) => id === source.id);
  return member ? memberName(member) : t("chart.anotherCrewDevice");
}
